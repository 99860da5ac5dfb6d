// The steps of a factorization for callers who take them one by one.
#include "src/cpds/solver.hpp"

namespace dod::cpds {
namespace {

// Whether a caller may go on with a context.
template <class I>
int32_t check(const roz::Context<I>* c) {
  return c && c->solver ? roz::kDone : roz::kBadInput;
}

}  // namespace
}  // namespace dod::cpds

#define EXPORT(p, I, Context, kind, T, R)                                                      \
  int32_t dod_cpds_##p##copy_a2l_value_##kind(Context* c) {                                    \
    return dod::cpds::run_step<T, I>(c, [](auto& s) { return dod::cpds::take_values<T>(s); }); \
  }                                                                                            \
  int32_t dod_cpds_##p##fct_omp_driver_##kind(Context* c) {                                    \
    return dod::cpds::run_step<T, I>(c, [](auto& s) { return dod::cpds::factorize<T>(s); });   \
  }
DOD_ROZ_FOR_EACH(EXPORT)
#undef EXPORT

#define EXPORT(p, I, Context)                                                               \
  int32_t dod_cpds_##p##create_vbsr_omp(Context* c) { return dod::cpds::check<I>(c); }      \
  int32_t dod_cpds_##p##for_parallel_fct_omp(Context* c) { return dod::cpds::check<I>(c); } \
  int32_t dod_cpds_##p##matrix2factor_omp(Context* c) { return dod::cpds::check<I>(c); }    \
  int32_t dod_cpds_##p##matrix2factor_nonsym_omp(Context* c) { return dod::cpds::check<I>(c); }
DOD_ROZ_FOR_EACH_COPY(EXPORT)
