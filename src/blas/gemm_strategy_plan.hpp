// How a team shares a general product on processors for which the core library has no kernel
// records: by the processor's class, the shape and the number of threads. Plain rules on numbers,
// without a product at hand.
#pragma once

#include <dod/core/serv.h>

#include "core/service/profile.hpp"
#include "src/blas/product.hpp"

namespace dod::strategy {

// make_plan switches on these classes. There, kOther, kBarcelona and kBulldozer all end in strips;
// the last two make a difference only with kernel interface 0, in plan_unpacked.
enum Processor {
  kOther,
  kSsse3,
  kSsse3Quad,
  kSse42,
  kSsse3QuadSmallCache,
  kAvxOnly,
  kBarcelona,
  kAvx2Fma,
  kBulldozer
};

// A detected path without a case here, such as one above kAvx2, becomes kOther and so gets strips.
// A cache size of exactly 3 << 20 still counts as small.
inline Processor processor() {
  constexpr int kSsse3Path = 2;
  constexpr int64_t kSmallCache = 3 << 20;
  if (dod_serv_corvane_cpu()) {
    switch (dod_serv_cpu_detect()) {
      case kSsse3Path:
        return !dod_serv_cpuhaswqt()                       ? kSsse3
               : dod_serv_get_cache_size(2) <= kSmallCache ? kSsse3QuadSmallCache
                                                           : kSsse3Quad;
      case kSse4:
        return kSse42;
      case kAvx:
        return kAvxOnly;
      case kAvx2:
        return kAvx2Fma;
      default:
        return kOther;
    }
  }
  if (dod_serv_cpuisitbarcelona()) return kBarcelona;
  return dod_serv_cpuisbulldozer() || dod_serv_cpuiszen() ? kBulldozer : kOther;
}

// ---- Whether a product deserves a team

// A thread's work (multiplications), traffic (elements of its three blocks) and depth; one of them
// must exceed its limit, which shrinks with the number of thread pairs.
struct Limits {
  // The shifts turn work and traffic into coarser units before the comparison, and the limits are
  // divided by the thread pairs in integers. For double on four threads, 36 / 2 = 18, so work >> 9
  // must reach 19, which is 9728 multiplications.
  int64_t least_m, least_k;
  int work_shift, work, traffic_shift, traffic, depth;
};
// Float keeps these zeros unread, because has_work has a separate rule for it.
template <class T>
constexpr Limits kLimits = {};
template <>
constexpr Limits kLimits<double>{0, 0, 9, 36, 7, 48, 512};
template <>
constexpr Limits kLimits<dod_complex_float>{6, 5, 7, 48, 7, 48, 256};
template <>
constexpr Limits kLimits<dod_complex_double>{6, 5, 7, 24, 6, 24, 256};

// Reckons with a grid of two rows and threads / 2 columns. Needs at least two threads, or pairs is
// zero and the division fails; deserves_team checks that first. For double with m = n = k = 40 on
// four threads, a block is 20 by 20 and the work 16000; 16000 >> 9 = 31 exceeds 18, so a team
// pays.
template <class T>
bool has_work(Shape s, int64_t threads) {
  const int64_t pairs = threads / 2, rows = s.m / 2, columns = s.n / pairs;
  const int64_t work = s.k * rows * columns, traffic = (rows + columns) * s.k + rows * columns;
  if constexpr (std::is_same_v<T, float>) {
    if (s.k < 5 || s.m < 10) return false;
    // A thread may be left with one column if the column is long and the product deep; otherwise
    // it needs two.
    const bool deep_column = columns == 1 && s.n >= 6 && s.k >= 256 && s.m >= 256;
    return (columns >= 2 || deep_column) && (work >= 9728 || traffic >= 6400 || s.k >= 257);
  } else {
    const Limits& limits = kLimits<T>;
    return s.m >= limits.least_m && s.k >= limits.least_k &&
           (work >> limits.work_shift > limits.work / pairs ||
            traffic >> limits.traffic_shift > limits.traffic / pairs || s.k > limits.depth / pairs);
  }
}

template <class T>
bool deserves_team(Shape s, int64_t threads) {
  if (threads < 2 || !has_work<T>(s, threads)) return false;
  // For double, two rows of threads need a column of C for each pair: eight threads want n of at
  // least 4.
  if (threads < 9) return !std::is_same_v<T, double> || threads / 2 <= s.n;

  // Many threads can be left with slivers.
  const int64_t rows = s.m / threads;
  // Tall products are judged as row strips, with rows as the height of one strip. On 16 threads, m
  // = 128 and n = 3 leave 8 rows each, which is refused.
  const bool tall = s.m >= s.n * threads && s.n <= 100;
  if (tall && ((s.n < 4 && rows < 9) || (rows + s.n) * s.k < 225)) return false;
  if constexpr (std::is_same_v<T, dod_complex_float>) {
    return !((s.m < threads && s.n < threads && s.k * s.m < 16400) ||
             (rows <= 2 && s.n <= 3 && rows * s.k < 8000) ||
             (rows <= 2 && s.n <= 5 && s.k * s.n < 2800));
  } else if constexpr (std::is_same_v<T, dod_complex_double>) {
    return !((s.m < threads && s.n < threads && s.k * s.m < 4000) ||
             (rows <= 2 && s.n <= 8 && s.k * s.n * rows < 1536) ||
             (rows <= 7 && s.n <= 10 && s.n * s.m * s.k < 12800));
  } else {
    if (rows <= 3 && s.n < threads) return false;
    if (tall) return true;
    const bool wide = s.n >= s.m * threads;
    // The block a thread would get: a column strip if C is wide, else its part of a two-row grid.
    // On 16 threads, m = 100 and n = 12 give one column of 50 rows, so k must be at least 49 to
    // reach 2450.
    const int64_t part_columns = s.n / (wide ? threads : threads / 2),
                  part_rows = wide ? s.m : s.m / 2;
    return part_columns > 1 || s.m > 300 || part_rows * s.k >= 2450;
  }
}

// ---- The grid

// Threads of a grid row can share one packed panel of A, those of a grid column one of B; the other
// operand is then packed by each thread for itself.
enum class Panels { kNone, kSharedA, kSharedB };

// A plan written with a grid alone keeps kNone, which sends it to run_grid without packing.
struct Plan {
  Grid grid;
  Panels panels = Panels::kNone;
};

// The longer side is cut; a square C is cut by columns.
inline Plan strips(Shape s, int threads) {
  return {s.m > s.n ? Grid{threads, 1} : Grid{1, threads}};
}
// An odd count would lose a thread, 7 giving 2 by 3, so callers round down to an even one first.
inline Grid two_rows(int threads) { return {2, threads / 2}; }
// With a single grid column, each row has one thread, so kSharedA here means that nobody shares:
// each thread packs both operands. The same grid with kSharedB would have all threads share B.
inline Plan own_panels(int threads) { return {{threads, 1}, Panels::kSharedA}; }

// Strips where one side dwarfs the other, else two rows.
inline Plan strips_or_two_rows(Shape s, int threads) {
  if (s.m > threads * s.n) return {{threads, 1}};
  if (s.n > threads * s.m) return {{1, threads}};
  return {two_rows(threads)};
}

// Four rows start at 16 threads: 12 become 2 by 6, 16 become 4 by 4, and 18 become 2 by 9.
inline Grid few_rows(int threads) {
  const int rows = threads % 4 == 0 && threads >= 13 ? 4 : 2;
  return {rows, threads / rows};
}
inline Grid few_rows_or_strips(Shape s, int threads) {
  if (s.m > 4 * s.n) return {threads, 1};
  return s.n > s.m * threads ? Grid{1, threads} : few_rows(threads);
}

inline bool all_at_least(Shape s, int64_t least) { return std::min({s.m, s.n, s.k}) >= least; }

template <class T>
Plan plan_ssse3(Shape s, int threads) {
  if constexpr (std::is_same_v<T, float>) return {two_rows(threads)};
  if constexpr (!std::is_floating_point_v<T>) return {two_rows(threads), Panels::kSharedB};
  // What reaches this point is double, since float and the complex types have returned. In these
  // row strips the whole team forms one grid column and shares each panel of B.
  if (s.m >= 8000 && s.k <= 512 && s.n >= 3000 && s.m > s.n)
    return {{threads, 1}, Panels::kSharedB};
  if (s.n > threads * s.m) return {{1, threads}};
  // Being over four times as tall as wide is not enough. With n = 20 and k = 60, m = 128 gets
  // strips, but m = 150 gets two rows.
  const bool tall = s.m > 4 * s.n && (s.m > 800 || (s.k > 50 && (s.m > 200 || s.m == 128)));
  return {tall ? Grid{threads, 1} : two_rows(threads)};
}

// On 24 threads of small caches, large products do better unpacked, except at sizes whose columns
// all meet in the same cache sets.
template <class T>
Plan plan_24_threads(Shape s) {
  constexpr int kThreads = 24;
  constexpr bool kDouble = std::is_same_v<T, double>;
  const bool large = s.m >= 7000 && s.n >= 3000, aliased = s.m % 5000 == 0 && s.n % 5000 == 0;
  const Plan plain = strips_or_two_rows(s, kThreads), packed = own_panels(kThreads);
  if (s.n > kThreads * s.m || std::min(s.m, s.n) < (kDouble ? 500 : 700)) return plain;
  if constexpr (kDouble) {
    // The tests go by rising depth and their order matters: later lines rely on the shallow cases
    // and extreme shapes having returned. For m = n = 5000 and k = 600, n >= 4001 speaks for
    // unpacked, but aliased turns it into own panels; 5001 would stay unpacked.
    if (s.k < 150) return large || (s.m >= 1200 && s.n >= 1200 && s.k > 127) ? packed : plain;
    if ((s.m >= 14000 && s.n < 513) || (s.m <= 600 && s.n > 1999)) return plain;
    if (s.k < 257 || (s.m >= 10000 && s.k < 513)) return packed;
    const bool unpacked = s.m < 4701 || s.n < 1000 || s.n >= 4001;
    return unpacked && !aliased ? Plan{two_rows(kThreads)} : packed;
  } else {
    if (s.k < 512) return s.k >= 120 && large ? packed : plain;
    if (s.m <= 800 && s.n >= 3000) return plain;
    const bool unpacked = !(large && s.k == 512) && (s.n < 4000 || s.m < 4800 || s.m > 5400);
    return unpacked && !aliased ? Plan{two_rows(kThreads)} : packed;
  }
}

template <class T>
Plan plan_ssse3_quad(Shape s, int threads, bool small_cache) {
  if constexpr (std::is_floating_point_v<T>) {
    if (small_cache && threads == 24) return plan_24_threads<T>(s);
    const bool large = s.m >= 7000 && s.n >= 3000;
    // Shallow products must be larger before packing pays: double at 1000 by 1000 packs from k =
    // 150, while below that 1200 by 1200 needs k of at least 128.
    const bool packed =
        std::is_same_v<T, double>
            ? s.m >= 1000 &&
                  (s.k >= 150 ? s.n >= 1000 : large || (s.m >= 1200 && s.n >= 1200 && s.k > 127))
            : s.m >= 2048 && (s.k >= 512 ? s.n >= 2048 : s.k >= 120 && large);
    return packed && s.n <= threads * s.m ? own_panels(threads) : strips_or_two_rows(s, threads);
  } else {
    constexpr bool kSingle = std::is_same_v<T, dod_complex_float>;
    constexpr int64_t kRows = kSingle ? 800 : 400, kDepth = kSingle ? 150 : 200,
                      kSquare = kSingle ? 1000 : 600;
    // This chooses between two packed plans, as complex products pack either way: own panels, or
    // two rows whose threads share B.
    const bool packed =
        (s.n >= 16 * threads && s.m > 2 * s.n) ||
        (s.m >= kRows && ((s.k < kDepth ? s.m >= 7000 && s.n >= 3000 : s.n >= kRows) ||
                          (s.m >= kSquare && s.n >= kSquare && s.k >= 128)));
    return packed ? own_panels(threads) : Plan{two_rows(threads), Panels::kSharedB};
  }
}

template <class T>
Plan plan_sse42_or_avx(Shape s, int threads, bool avx) {
  const int even = threads & ~1;
  if constexpr (std::is_same_v<T, double>) {
    const bool odd = threads % 2;
    if (threads < 8) {
      // Strips can use an odd count in full, where the grids would idle one thread. With seven
      // threads, that takes m < n or m >= 224, as 224 / 7 = 32.
      return odd && (s.m < s.n || s.m / threads >= 32) ? strips(s, threads)
                                                       : Plan{few_rows_or_strips(s, even)};
    }
    const bool shallow = s.k < 200 || 2 * s.m < s.k;
    const bool unpacked = s.m < 200 || (s.m <= 999 && threads != 8) || (s.m <= 1000 && shallow) ||
                          s.n < 128 || 5 * s.n <= s.k;
    // Zero means that no suitable grid exists, and the plan stays unpacked. 24 threads give 4,
    // hence 6 by 4 with AVX and 4 by 6 without; 40 give 5, hence 8 by 5 or 5 by 8.
    const int across = threads % 4 == 0 && threads < 33 ? 4 : threads % 8 == 0 ? threads / 8 : 0;
    if (unpacked || !across) return {few_rows_or_strips(s, even)};
    const int along = threads / across;
    return {avx ? Grid{along, across} : Grid{across, along}, Panels::kSharedA};
  } else {
    const bool lopsided = s.m >= threads * s.n || s.n >= threads * s.m ||
                          (std::max(s.m, s.n) > 80 * threads && s.k >= 1600 * threads);
    // Up to 11 threads, an odd count is kept whole in strips if C is lopsided or everything is
    // large; for seven threads, large means 161 * 7 = 1127. Otherwise one thread is dropped for
    // the grid.
    if (threads < 12 && threads % 2 && (lopsided || all_at_least(s, 161 * threads))) {
      return strips(s, threads);
    }
    if constexpr (std::is_same_v<T, float>) return {few_rows_or_strips(s, even)};
    const bool compact = all_at_least(s, 400) || (s.m <= 2 * s.n && s.n <= 2 * s.m);
    if (!compact) return strips(s, even);
    return {few_rows(even), avx ? Panels::kNone : Panels::kSharedB};
  }
}

template <class T>
Plan plan_avx2(Shape s, int threads) {
  // The 16-byte type is double complex, so both double-precision types need the greater depth
  // before a square grid replaces strips.
  constexpr int64_t kLeastDepth = std::is_same_v<T, double> || sizeof(T) == 16 ? 201 : 51;
  if (s.m > threads * s.n || s.m <= s.n || s.k < kLeastDepth) return strips(s, threads);
  return {square_grid(s, threads)};
}

// With kernel interface 0 the core library packs nothing for us.
template <class T>
Plan plan_unpacked(Processor processor, Shape s, int threads) {
  constexpr bool kDouble = std::is_same_v<T, double>;
  const bool grid = processor == kBulldozer ? dod_serv_cbwr_get(1) == kBranchOff
                                            : processor == kBarcelona && kDouble;
  if (!grid) return strips(s, threads);
  if (!kDouble) return {square_grid(s, threads)};
  if (threads % 2 || s.m > 2 * s.n || s.n > 2 * s.m) return strips(s, threads);
  // Here the count is even and the sides are within a factor of two: 8 threads form 4 by 2, 6 form
  // 2 by 3.
  const int rows = threads % 4 ? 2 : 4;
  return {{rows, threads / rows}};
}

// Expects at least two threads, which deserves_team ensures; one would round down to an even count
// of zero. The plan may use fewer threads than it was given, so callers must take the team's size
// from the grid.
template <class T>
Plan make_plan(int kernel_interface, Processor processor, Shape s, int threads) {
  if (kernel_interface == 0) return plan_unpacked<T>(processor, s, threads);
  const int even = threads & ~1;
  switch (processor) {
    case kSsse3:
      return plan_ssse3<T>(s, even);
    case kSsse3Quad:
    case kSsse3QuadSmallCache:
      if (std::is_same_v<T, double> && threads % 2 && threads < 8) return strips(s, threads);
      return plan_ssse3_quad<T>(s, even, processor == kSsse3QuadSmallCache);
    case kSse42:
    case kAvxOnly:
      // Gets the unrounded count, because it decides for itself whether an odd thread is worth
      // keeping.
      return plan_sse42_or_avx<T>(s, threads, processor == kAvxOnly);
    case kAvx2Fma:
      return plan_avx2<T>(s, threads);
    default:
      return strips(s, threads);
  }
}

}  // namespace dod::strategy
