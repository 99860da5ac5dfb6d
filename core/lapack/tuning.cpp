// The tuning values of the threaded routines, chosen by measurement.
#include <dod/core/lapack.h>
#include <dod/core/serv.h>

#include <cstring>

namespace {

struct Tuning {
  const char* routine;  // without its precision letter
  int64_t block, least_block, crossover;
};

constexpr Tuning kTuning[] = {
    {"GETRF", 128, 16, 0},
    {"GBTRF", 32, 2, 0},
};
// What a routine without a line of its own gets.
constexpr Tuning kOther = {"", 32, 2, 128};

const Tuning& tuning_of(const char* name) {
  for (const Tuning& line : kTuning) {
    if (std::strncmp(name + 1, line.routine, std::strlen(line.routine)) == 0) return line;
  }
  return kOther;
}

}  // namespace

int64_t dod_lapack_ilaenv(const int64_t* ispec, const char* name, const char*, const int64_t*,
                          const int64_t*, const int64_t*, const int64_t*) {
  if (std::strncmp(name, "CPU", 3) == 0) return dod_serv_cpu_detect();
  const Tuning& tuning = tuning_of(name);
  switch (*ispec) {
    case 1: return tuning.block;
    case 2: return tuning.least_block;
    case 3: return tuning.crossover;
    default: return 1;
  }
}
