// The tuning values of the threaded routines, chosen by measurement.
#include <dod/core/lapack.h>

#include <cstring>
#include <iterator>
#include <limits>

namespace {

struct Tuning {
  const char* routine;         // without its precision letter
  int64_t least_block, block;  // columns, at least and at most
  int64_t crossover;           // the order from which blocks and threads pay
};

constexpr Tuning kTuning[] = {
    {"GETRF", 16, 160, 192}, {"GBTRF", 32, 32, 32}, {"GEQRF", 16, 64, 128},
    {"POTRF", 48, 256, 256}, {"ORG", 48, 48, 48},   {"ORM", 48, 48, 48},
    {"UNG", 48, 48, 48},     {"UNM", 48, 48, 48},   {"GEMTSQR", 48, 48, 48},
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
    case 7:
      return std::numeric_limits<int32_t>::max();  // all threads are of use
    default:
      return 1;
  }
}

int64_t dod_lapack_ilaenv_dt(int64_t, int64_t routine, int64_t key, int64_t m, int64_t n) {
  constexpr const char* kNames[] = {" COMPACT", " GETSQR", " GEQRF", " GETRF", " POTRF"};
  constexpr int64_t kBlock = 1, kLeastBlock = 2, kNone = -1;
  const char* const name = uint64_t(routine) < std::size(kNames) ? kNames[routine] : " ";
  switch (key) {
    case 4:
      return dod_lapack_ilaenv(&kBlock, name, " ", &m, &n, &kNone, &kNone);
    case 5:
      return dod_lapack_ilaenv(&kLeastBlock, name, " ", &m, &n, &kNone, &kNone);
    case 9:
      return -2;
    default:
      return 1;
  }
}
