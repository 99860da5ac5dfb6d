// The tuning values of the threaded routines, chosen by measurement.
#include <dod/core/lapack.h>

#include <cstring>

namespace {

struct Tuning {
  const char* routine;         // without its precision letter
  int64_t least_block, block;  // columns, at least and at most
  int64_t crossover;           // the order from which blocks and threads pay
};

constexpr Tuning kTuning[] = {
    {"GETRF", 16, 160, 128},
    {"GBTRF", 32, 32, 32},
};
// What a routine without a line of its own gets.
constexpr Tuning kOther = {"", 32, 32, 128};

const Tuning& tuning_of(const char* name) {
  for (const Tuning& line : kTuning) {
    if (std::strncmp(name + 1, line.routine, std::strlen(line.routine)) == 0) return line;
  }
  return kOther;
}

}  // namespace

int64_t dod_lapack_ilaenv(const int64_t* ispec, const char* name, const char*, const int64_t*,
                          const int64_t*, const int64_t*, const int64_t*) {
  const Tuning& tuning = tuning_of(name);
  switch (*ispec) {
    case 1:
      return tuning.block;
    case 2:
      return tuning.least_block;
    case 3:
      return tuning.crossover;
    default:
      return 1;
  }
}
