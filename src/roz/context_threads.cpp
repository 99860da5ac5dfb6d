// What the solver asks about threads, and the counters from which they draw panels.
#include <dod/roz.h>
#include <dod/serv.h>
#include <omp.h>

#include <atomic>

namespace {

// A region inside another one gets one thread, unless the program allows several levels.
int32_t solver_threads() {
  // With one active level, an inner region would run on one thread anyway. Inside a region of 8
  // threads the answer is then 1, not 8.
  if (omp_in_parallel() && omp_get_max_active_levels() < 2) return 1;
  return dod_serv_domain_get_max_threads(DOD_DOMAIN_ZAZIVE);
}

// Gives out the counter's value from before the step, so threads that draw at once get different
// numbers. From 5, two draws give 5 and 6 with step 1, or 5 and 4 with step -1.
void draw(int64_t* out, int64_t* counter, int32_t flag, int64_t step) {
  // With other flags, neither out nor the counter is touched, so the caller must not rely on out.
  if (flag == 0 || flag == 1) *out = std::atomic_ref<int64_t>(*counter).fetch_add(step);
}

}  // namespace

// The first two answer alike. The last one multiplies cores by processors, whatever OpenMP's
// settings are.
#define EXPORT(p, I)                                                                     \
  void dod_roz_##p##roz_get_num_threads(I* threads) { *threads = solver_threads(); }     \
  void dod_roz_##p##roz_get_omp_num_threads(I* threads) { *threads = solver_threads(); } \
  I dod_roz_##p##get_dynamic_zazive() { return dod_serv_get_dynamic(); }                 \
  int32_t dod_roz_##p##zazive_max_threads() {                                            \
    return dod_serv_get_ncorespercpu() * dod_serv_get_ncpus();                           \
  }
DOD_ROZ_FOR_EACH_WIDTH(EXPORT)
#undef EXPORT

#define EXPORT(p, I, Context)                                                     \
  void dod_roz_##p##get_panel(int64_t* out, int64_t* counter, int32_t flag) {     \
    draw(out, counter, flag, 1);                                                  \
  }                                                                               \
  void dod_roz_##p##get_inv_panel(int64_t* out, int64_t* counter, int32_t flag) { \
    draw(out, counter, flag, -1);                                                 \
  }
DOD_ROZ_FOR_EACH_COPY(EXPORT)
