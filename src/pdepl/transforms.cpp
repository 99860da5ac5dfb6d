// The transforms of a grid's lines into waves that suit their ends, and back.
#include <new>
#include <tuple>

#include "core/dft/real_lines.hpp"
#include "src/pdepl/frame.hpp"

namespace dod {

// A plan fits one combination of ends, intervals and extension, and transform needs the plan for
// its own. With 8 intervals, sines cover the 7 inner points; an extension adds both ends, which
// makes 9 points or 10 intervals, hence 2 * extension. Quarter cosines go from 8 points to 9, and
// nn ignores the extension.
template <class R>
PlanPointer plan_transform(Ends ends, int64_t intervals, int64_t extension) {
  switch (ends) {
    case dd:
      return plan_waves<R>(kSines, intervals + 2 * extension);
    case nn:
      return plan_waves<R>(kCosines, intervals);
    case pp:
      return plan_real_lines<R>(intervals + extension);
    default:
      return plan_waves<R>(kQuarterCosines, intervals + extension);
  }
}

namespace {

// Some lines of a grid.
template <class R>
struct Block {
  R* first;
  int64_t stride, distance, count;

  R& at(int64_t point, int64_t line) const { return first[point * stride + line * distance]; }

  template <class Change>
  void change(int64_t point, Change change) const {
    for (int64_t line = 0; line < count; ++line) change(at(point, line));
  }
  // Exchanges the points 0 to n with n to 0.
  void turn(int64_t n) const {
    // The middle stays where it is: n = 4 exchanges 0 with 4 and 1 with 3.
    for (int64_t i = 0; i < n - i; ++i) {
      for (int64_t line = 0; line < count; ++line) std::swap(at(i, line), at(n - i, line));
    }
  }
};

template <class R>
void twice(R& x) {
  x += x;
}

template <class R>
int32_t transform_waves(const Plan& plan, Direction direction, Ends ends, int64_t n,
                        int64_t extension, const Block<R>& block) {
  const int64_t start = ends == dd ? 1 - extension : 0;
  if (direction == kForward) {
    // The quarter cosines want the level end first, so dn is turned before point 0 is doubled. The
    // coefficients are not turned back, which is why the backward pass turns after its transform
    // and not before.
    if (ends == dn) block.turn(n);
    // Level ends are doubled on the way forward only. The half rows of the sweeps take f there as
    // it stands.
    if (ends != dd) block.change(0, twice<R>);
    if (ends == nn) block.change(n, twice<R>);
  }
  const int32_t status =
      core::waves(plan, direction, block.count,
                  Lines<R>{block.first + start * block.stride, block.stride, block.distance});
  if (direction == kBackward && ends == dn) {
    // Without an extension the plan covers points 0 to n - 1, and point n still holds what it held
    // before. It is the fixed end and must be 0 before the turn takes it to the front.
    if (!extension) block.change(n, [](R& x) { x = 0; });
    block.turn(n);
  }
  return status;
}

// A periodic line is the sum of its coefficients times cosines at the points up to n / 2, and times
// sines from the end backwards. room holds count * (n / 2 + 1) elements.
template <class R>
int32_t transform_period(const Plan& plan, Direction direction, int64_t n, bool repeated,
                         const Block<R>& block, std::complex<R>* room) {
  using T = std::complex<R>;
  const int64_t half = n / 2 + 1;
  const bool beside = block.distance == 1;
  // Lines side by side in the grid keep their waves side by side, others have the waves of a line
  // in one piece. Both layouts fill count * half elements.
  const Block<T> waves = {room, beside ? block.count : 1, beside ? 1 : half, block.count};
  const Lines<T> complex = {room, waves.stride, waves.distance};
  const Lines<R> real = {block.first, block.stride, block.distance};
  const auto for_each_pair = [&](auto visit) {
    // n = 8 pairs 1, 2, 3 with 7, 6, 5 and leaves 0 and 4 single; n = 7 pairs 1, 2, 3 with 6, 5, 4
    // and leaves 0 alone.
    for (int64_t k = 1; k < n - k; ++k) {
      for (int64_t line = 0; line < block.count; ++line) {
        visit(waves.at(k, line), block.at(k, line), block.at(n - k, line));
      }
    }
  };
  // The waves that have no sine.
  const auto for_each_single = [&](auto visit) {
    for (int64_t line = 0; line < block.count; ++line) {
      visit(waves.at(0, line), block.at(0, line));
      if (n % 2 == 0) visit(waves.at(n / 2, line), block.at(n / 2, line));
    }
  };
  if (direction == kForward) {
    for (int64_t line = 0; repeated && line < block.count; ++line) {
      // The two copies of the shared point may differ on the way in; their mean counts.
      block.at(0, line) = (block.at(0, line) + block.at(n, line)) / 2;
    }
    if (core::from_real(plan, R(1) / R(n), block.count,
                        Lines<const R>{real.first, real.stride, real.distance}, complex)) {
      return 1;
    }
    for_each_single([](T& wave, R& x) { x = wave.real(); });
    for_each_pair([](T& wave, R& cosine, R& sine) {
      cosine = 2 * wave.real();
      sine = -2 * wave.imag();
    });
  } else {
    for_each_single([](T& wave, R& x) { wave = x; });
    for_each_pair([](T& wave, R& cosine, R& sine) { wave = {cosine / 2, -sine / 2}; });
    if (core::to_real(plan, R(1), block.count,
                      Lines<const T>{complex.first, complex.stride, complex.distance}, real)) {
      return 1;
    }
  }
  // Done in both directions, so after a forward pass point n repeats the coefficient at 0.
  for (int64_t line = 0; repeated && line < block.count; ++line) {
    block.at(n, line) = block.at(0, line);
  }
  return 0;
}

// The plans of the latest passes that came without one, the last one first: who transforms a grid
// does it again, and to plan takes longer than to transform a small one.
class KeptPlans {
 public:
  struct Kept {
    Ends ends;
    int64_t intervals, extension;
    PlanPointer plan;
  };

  ~KeptPlans() {
    for (std::atomic<Kept*>& place : places_) delete place.exchange(nullptr);
  }

  // Null when memory is short. Passes at the same time get plans of their own.
  template <class R>
  std::unique_ptr<Kept> take(Ends ends, int64_t intervals, int64_t extension) {
    for (std::atomic<Kept*>& place : places_) {
      // A plan leaves its place while it is looked at, so no two threads can hold the same one.
      std::unique_ptr<Kept> kept(place.exchange(nullptr));
      if (!kept) continue;
      if (std::tie(kept->ends, kept->intervals, kept->extension) ==
          std::tie(ends, intervals, extension)) {
        return kept;
      }
      // Another pass may have filled the place meanwhile. Its plan then comes out here and is
      // deleted before the next place is tried.
      kept.reset(place.exchange(kept.release()));
    }
    PlanPointer plan = plan_transform<R>(ends, intervals, extension);
    return std::unique_ptr<Kept>(
        plan ? new (std::nothrow) Kept{ends, intervals, extension, std::move(plan)} : nullptr);
  }
  void give_back(std::unique_ptr<Kept> kept) {
    for (std::atomic<Kept*>& place : places_) {
      // Each plan pushes the former one to the next place, until a place was empty; what drops out
      // of the fourth is deleted. B given back to A, empty, C, D makes B, A, C, D.
      if (kept) kept.reset(place.exchange(kept.release()));
    }
  }

 private:
  std::atomic<Kept*> places_[4] = {};  // for all axes of a box, and some more
};
// One set for each precision, because Kept doesn't record the R of its plan.
template <class R>
constinit KeptPlans kept_plans;

GridLines lines_of(const dod_pdepl_block& block, const Transform& how) {
  return lines_along(how.axis, block.nx, block.ny, how.dimensions == 2 ? 0 : block.nz);
}
template <class R>
int64_t extension_of(const dod_pdepl_block& block, const Transform& how) {
  return std::is_same_v<R, float> && how.dimensions == 3 && block.ext_s;
}

// A transform without a solver.
template <class R>
void pass(dod_pdepl_block& block, const Transform& how, Ends ends) {
  if (block.status < 0) return;
  std::unique_ptr<KeptPlans::Kept> kept = kept_plans<R>.template take<R>(
      ends, lines_of(block, how).intervals, extension_of<R>(block, how));
  if (!kept) {
    block.status = DOD_PDEPL_NO_MEMORY;
    return;
  }
  transform<R>(block, how, ends, *kept->plan);
  kept_plans<R>.give_back(std::move(kept));
}

}  // namespace

template <class R>
void transform(dod_pdepl_block& block, const Transform& how, Ends ends, const Plan& plan) {
  if (block.status < 0) return;
  const GridLines grid = lines_of(block, how);
  const int64_t extended = extension_of<R>(block, how);
  const int64_t n = grid.intervals, period = n + extended;
  // Enough neighbours for the registers of a few steps, few enough to stay in the cache.
  constexpr int64_t kWidth = 64;
  const double points = double(grid.points());
  // Adding 2 keeps the logarithm at 1 or more, even without intervals.
  const Cost cost = {.multiplications = 2 * points * std::log2(double(n + 2)),
                     .bytes = 2 * points * sizeof(R)};
  // Only rings need the room, for their waves: a period of 8 takes 64 * 5 elements.
  const int32_t status = for_blocks<std::complex<R>>(
      grid, kWidth, cost, ends == pp ? kWidth * (period / 2 + 1) : 1,
      [&](int64_t offset, int64_t, int64_t count, std::complex<R>* room) {
        const Block<R> lines = {grid_of<R>(block) + offset, grid.stride, grid.distance, count};
        const int32_t failure =
            ends == pp ? transform_period(plan, how.direction, period, !extended, lines, room)
                       : transform_waves(plan, how.direction, ends, n, extended, lines);
        return failure ? DOD_PDEPL_NO_MEMORY : DOD_PDEPL_OK;
      });
  if (status) block.status = status;
}

#define INSTANTIATE(p, R)                                         \
  template PlanPointer plan_transform<R>(Ends, int64_t, int64_t); \
  template void transform<R>(dod_pdepl_block&, const Transform&, Ends, const Plan&);
DOD_FOR_EACH_REAL(INSTANTIATE)

namespace {
// Axis, dimensions and direction. One axis is left to the sweep: y in two dimensions, and in three
// z or, with uneven intervals, x.
constexpr Transform ft_2d = {0, 2, kForward}, inv_ft_2d = {0, 2, kBackward};
constexpr Transform ft_3d_x = {0, 3, kForward}, inv_ft_3d_x = {0, 3, kBackward};
constexpr Transform ft_3d_y = {1, 3, kForward}, inv_ft_3d_y = {1, 3, kBackward};
constexpr Transform ft_3d_z = {2, 3, kForward}, inv_ft_3d_z = {2, 3, kBackward};
}  // namespace

}  // namespace dod

// Callers of these bring no plan, so pass takes a kept one or makes it.
#define EXPORT(p, R, how, ends)                                 \
  void dod_pdepl_##p##_##how##_##ends(dod_pdepl_block* block) { \
    dod::pass<R>(*block, dod::how, dod::ends);                  \
  }
DOD_PDEPL_FOR_EACH_TRANSFORM(EXPORT)
