// The groups by which a routine with teams of several sizes hands out its threads.
#include <dod/lapack.h>

#include <numeric>

int64_t dod_lapack_common_block_factor(int64_t threads, int64_t least_panel, int64_t least_update,
                                       int64_t panel, int64_t update) {
  int64_t common = threads;
  for (int64_t size : {least_panel, least_update, panel, update}) common = std::gcd(common, size);
  for (int64_t group : {32, 24, 18, 16, 12, 8, 6, 4, 2}) {
    if (common % group == 0) return group;
  }
  return 1;
}
