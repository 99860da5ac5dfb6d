// Runs the loops of the statistics and data-fitting routines on all cores.
#include <dod/statistics.h>

#include <atomic>

#include "src/service/team.hpp"

namespace dod {
namespace {

// Spreads a loop's iterations over a team of threads and hands each one to the caller's callback,
// with the thread's index, the team's size and an untouched context. A loop can also be ordered:
// its iterations still run side by side, but a callback can pass a piece of work back in, which
// then runs in the order of the iterations. For that the team shares one counter, and each thread
// remembers its own iteration in a thread-local variable. The macro at the end exports all this
// under two prefixes.
int limit() { return dod_serv_domain_get_max_threads(DOD_DOMAIN_ELW); }

// With a limit of 8, a request for 0 or 12 threads gives 8, and one for 3 gives 3.
int team_size(int64_t threads) {
  const int most = limit();
  return threads < 1 || threads > most ? most : threads;
}

void for_each(int64_t n, int64_t threads, int64_t context, dod_threader_callback callback) {
  if (n <= 0) return;
  run_team(team_size(threads), [=](Member member) {
    const Range share = balanced_range(n, member.index, member.size);
    for (int64_t i = share.start; i < share.end(); ++i)
      callback(i, member.index, member.size, context);
  });
}

// The iteration of an ordered loop that the thread is in, and the one whose turn it is.
struct Turn {
  std::atomic<int64_t>* next;
  int64_t iteration;
};
thread_local Turn turn = {};

// Runs work once all earlier iterations have had their turn; at once outside such a loop, or when
// this iteration has had its own.
template <class Work>
void take_turn(Work work) {
  // A counter beyond this iteration means that its turn is over, so a second piece of work from
  // the same callback runs without waiting.
  if (!turn.next || turn.next->load(std::memory_order_acquire) > turn.iteration) return work();
  spin_until([] { return turn.next->load(std::memory_order_acquire) >= turn.iteration; });
  work();
  // The release pairs with the acquire above, so the next iteration sees what this one wrote in
  // its turn.
  turn.next->store(turn.iteration + 1, std::memory_order_release);
}

void for_each_ordered(int64_t n, int64_t threads, int64_t context, dod_threader_callback callback) {
  if (n <= 0) return;
  // It can live on this stack because run_team returns only when all members are done.
  std::atomic<int64_t> next = 0;
  run_team(team_size(threads), [&](Member member) {
    const Turn outer = turn;
    const Range share = member.share(n);
    for (int64_t i = share.start; i < share.end(); ++i) {
      turn = {&next, i};
      callback(i, member.index, member.size, context);
      // Without this, an iteration that skips its ordered work would leave all later ones
      // spinning.
      take_turn([] {});  // for iterations that have nothing to do in order
    }
    // Threads outlive the loop but its counter doesn't, and an enclosing ordered loop needs its
    // own turn back.
    turn = outer;
  });
}

void on_each_thread(int64_t threads, int64_t context, dod_threader_callback callback) {
  run_team(team_size(threads),
           [=](Member member) { callback(member.index, member.index, member.size, context); });
}

void in_order(int64_t a, int64_t b, int64_t c, int64_t d, dod_threader_callback callback) {
  take_turn([=] { callback(a, b, c, d); });
}

}  // namespace
}  // namespace dod

#define EXPORT(prefix)                                                                             \
  void prefix##for (int64_t n, int64_t threads, int64_t context, dod_threader_callback callback) { \
    dod::for_each(n, threads, context, callback);                                                  \
  }                                                                                                \
  void prefix##for_ordered(int64_t n, int64_t threads, int64_t context,                            \
                           dod_threader_callback callback) {                                       \
    dod::for_each_ordered(n, threads, context, callback);                                          \
  }                                                                                                \
  void prefix##sections(int64_t threads, int64_t context, dod_threader_callback callback) {        \
    dod::on_each_thread(threads, context, callback);                                               \
  }                                                                                                \
  void prefix##ordered(int64_t a, int64_t b, int64_t c, int64_t d,                                 \
                       dod_threader_callback callback) {                                           \
    dod::in_order(a, b, c, d, callback);                                                           \
  }                                                                                                \
  int64_t prefix##get_num_threads_limit() { return dod::limit(); }
EXPORT(dod_qst_serv_threader_)
EXPORT(dod_df_serv_threader_)
