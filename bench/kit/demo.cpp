/*
 * Collects rows through add_row in one shared list, then sorts them by routine, measures them and
 * prints them in main. Each problem is made just before its turn and timed on one thread, then on
 * the full count, so its difference is taken with all threads set. Rows have to be in the list
 * before main sorts it.
 */
#include "bench/kit/demo.hpp"

#include <dod/serv.h>

#include <algorithm>
#include <chrono>
#include <cstdio>
#include <vector>

namespace demo {
namespace {

struct Entry {
  std::string routine, size;
  std::unique_ptr<Problem> (*make)();
};

// Built on first use, so add_row also works from constructors of globals in other files, whatever
// their order of initialization.
std::vector<Entry>& entries() {
  static std::vector<Entry> all;
  return all;
}

// Milliseconds of the fastest run within half a second, after one that touches the memory.
double fastest(Problem& problem) {
  using Clock = std::chrono::steady_clock;
  using Milliseconds = std::chrono::duration<double, std::milli>;
  problem.run();
  double least = 1e300;
  // The clock is checked between runs, so a run of 2 s is timed once, to its end.
  for (const auto start = Clock::now(); Milliseconds(Clock::now() - start).count() < 500;) {
    const auto before = Clock::now();
    problem.run();
    least = std::min(least, Milliseconds(Clock::now() - before).count());
  }
  return least;
}

}  // namespace

void add_row(std::string routine, std::string size, std::unique_ptr<Problem> (*make)()) {
  entries().push_back({std::move(routine), std::move(size), make});
}

}  // namespace demo

int main() {
  const int threads = dod_serv_get_max_threads();
  std::printf("%-14s %-22s %12s %12s %9s %12s\n", "routine", "size", "1 thread",
              (std::to_string(threads) + " threads").c_str(), "speed-up", "difference");
  std::sort(demo::entries().begin(), demo::entries().end(),
            [](const auto& a, const auto& b) { return a.routine < b.routine; });
  for (const auto& entry : demo::entries()) {
    const auto problem = entry.make();
    dod_serv_set_num_threads(1);
    const double one = demo::fastest(*problem);
    dod_serv_set_num_threads(threads);
    const double all = demo::fastest(*problem);
    std::printf("%-14s %-22s %9.2f ms %9.2f ms %8.1fx %12.1e\n", entry.routine.c_str(),
                entry.size.c_str(), one, all, one / all, problem->difference());
    std::fflush(stdout);
  }
}
