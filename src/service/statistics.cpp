// Runs the loops of the statistics and data-fitting routines on all cores.
#include <dod/statistics.h>

#include "src/blas/team.hpp"

namespace dod {
namespace {

int limit() { return dod_serv_domain_get_max_threads(DOD_DOMAIN_ELW); }

int team_size(int64_t threads) {
  const int most = limit();
  return threads < 1 || threads > most ? most : threads;
}

void for_each(int64_t n, int64_t threads, int64_t context, dod_threader_callback callback) {
  if (n <= 0) return;
  run_team(team_size(threads), [=](Member member) {
    const Range share = balanced_range(n, member.index, member.size);
    for (int64_t i = share.start; i < share.end(); ++i) callback(i, member.index, member.size, context);
  });
}

void for_each_ordered(int64_t n, int64_t threads, int64_t context, dod_threader_callback callback) {
  if (n <= 0) return;
  run_region(team_size(threads), [=](Member member) {
#pragma omp for ordered schedule(static)
    for (int64_t i = 0; i < n; ++i) callback(i, member.index, member.size, context);
  });
}

void on_each_thread(int64_t threads, int64_t context, dod_threader_callback callback) {
  run_team(team_size(threads), [=](Member member) {
    callback(member.index, member.index, member.size, context);
  });
}

// Binds to the ordered loop whose callback calls it.
void in_order(int64_t a, int64_t b, int64_t c, int64_t d, dod_threader_callback callback) {
#pragma omp ordered
  callback(a, b, c, d);
}

}  // namespace
}  // namespace dod

#define EXPORT(prefix)                                                                               \
  void prefix##for(int64_t n, int64_t threads, int64_t context, dod_threader_callback callback) {    \
    dod::for_each(n, threads, context, callback);                                                    \
  }                                                                                                  \
  void prefix##for_ordered(int64_t n, int64_t threads, int64_t context,                              \
                           dod_threader_callback callback) {                                         \
    dod::for_each_ordered(n, threads, context, callback);                                            \
  }                                                                                                  \
  void prefix##sections(int64_t threads, int64_t context, dod_threader_callback callback) {          \
    dod::on_each_thread(threads, context, callback);                                                 \
  }                                                                                                  \
  void prefix##ordered(int64_t a, int64_t b, int64_t c, int64_t d, dod_threader_callback callback) { \
    dod::in_order(a, b, c, d, callback);                                                             \
  }                                                                                                  \
  int64_t prefix##get_num_threads_limit() { return dod::limit(); }
EXPORT(dod_qst_serv_threader_)
EXPORT(dod_df_serv_threader_)
