#include "src/dft/long_line.hpp"

#include <cstring>
#include <new>

#include "core/dft/factors.hpp"
#include "core/dft/lines.hpp"
#include "core/dft/real_lines.hpp"
#include "core/service/arithmetic.hpp"
#include "src/dft/convolution.hpp"
#include "src/dft/passes.hpp"
#include "src/dft/work_memory.hpp"

namespace dod {
namespace {

template <class R>
struct LongLine : Plan {
  // One of these two.
  std::unique_ptr<const SharedLine> line;
  std::unique_ptr<const Convolution<R>> convolution;
  PlanPointer halves;  // where the complex numbers are pairs of real ones
  mutable WorkMemory memory, whole_lines;
};

// Other threads have read what the last call left in the shared work memory. There each store waits
// until a cache line has been taken from them, while a plain copy has many lines on their way. So a
// thread does a part in memory of its own first, unless that is too large for its cache.
class FirstHalf {
 public:
  explicit FirstHalf(const SharedLine& line)
      : line_(line), part_bytes_(line.work_bytes / line.parts[0]), apart_(part_bytes_ <= kMost) {}

  // What a thread needs.
  int64_t scratch_bytes() const { return line_.scratch_bytes + (apart_ ? part_bytes_ : 0); }

  template <class R>
  void run(Range parts, const std::complex<R>* from, char* work, char* scratch) const {
    if (!apart_) return core::first_half(line_, parts, from, work, scratch);
    char* own = scratch + line_.scratch_bytes;
    for (int64_t part = parts.start; part < parts.end(); ++part) {
      // Each part fills its own place in the work memory, one after the other.
      const int64_t place = part * part_bytes_;
      core::first_half(line_, {part, 1}, from, own - place, scratch);
      std::memcpy(work + place, own, part_bytes_);
    }
  }

 private:
  static constexpr int64_t kMost = 1 << 19;

  const SharedLine& line_;
  int64_t part_bytes_;
  bool apart_;
};

template <class R>
int32_t transform_cut(const LongLine<R>& plan, int threads, Direction way, R scale,
                      const std::complex<R>* from, std::complex<R>* to) {
  const SharedLine& line = *plan.line;
  Buffer<char> work = plan.memory.take(line.work_bytes);
  if (!work) return DOD_DFT_NO_MEMORY;
  const FirstHalf first_half(line);
  Steps steps;
  run_team(threads, [&](Member me) {
    const Buffer<char> scratch = allocate<char>(first_half.scratch_bytes());
    steps.take(me, [&]() -> int32_t {
      if (!scratch) return DOD_DFT_NO_MEMORY;
      first_half.run(me.share(line.parts[0]), from, work.get(), scratch.get());
      return 0;
    });
    steps.take(me, [&] {
      core::second_half(line, me.share(line.parts[1]), way, scale, work.get(), to, scratch.get());
      return 0;
    });
  });
  plan.memory.give_back(std::move(work));
  return steps.status();
}

// Calls work(j) for all j from 0 to n - 1.
template <class Work>
void for_all(int64_t n, int threads, const Work& work) {
  run_team(threads, [&](Member me) {
    const Range mine = me.share(n, 8);
    for (int64_t j = mine.start; j < mine.end(); ++j) work(j);
  });
}

// What a convolution reads, n numbers. In place it is a copy, because all of it is needed until the
// last results are there.
template <class T>
class Input {
 public:
  Input(WorkMemory& copies, int threads, const void* input, const void* output, int64_t n)
      : copies_(copies), numbers_(static_cast<const T*>(input)) {
    if (input != output) return;
    copy_ = copies.take(n * sizeof(T));
    T* const copy = reinterpret_cast<T*>(copy_.get());
    if (copy) {
      split(n, threads, [=, from = numbers_](Slice s) {
        std::copy_n(from + s.start, s.length, copy + s.start);
      });
    }
    numbers_ = copy;
  }
  ~Input() {
    if (copy_) copies_.give_back(std::move(copy_));
  }
  // Null when memory is short.
  const T* numbers() const { return numbers_; }

 private:
  WorkMemory& copies_;
  Buffer<char> copy_;
  const T* numbers_;
};

template <class R>
int32_t transform(const LongLine<R>& plan, int threads, Direction way, R scale,
                  const std::complex<R>* from, std::complex<R>* to) {
  using T = std::complex<R>;
  if (!plan.convolution) return transform_cut(plan, threads, way, scale, from, to);
  const int64_t n = plan.convolution->size();
  const Input<T> input(plan.whole_lines, threads, from, to, n);
  if (!input.numbers()) return DOD_DFT_NO_MEMORY;
  // Backward as forward between the conjugates.
  const R sign = way == kForward ? 1 : -1;
  const auto turned = [=](const T& x) DOD_INLINED { return T(x.real(), sign * x.imag()); };
  return plan.convolution->run(
      threads, scale, n,
      [=, x = input.numbers()](int64_t j, auto, const T& factor)
          DOD_INLINED { return product(factor, turned(x[j])); },
      turned, to);
}

template <class R>
const LongLine<R>& plan_of(const dod_dft_node& node) {
  return *static_cast<const LongLine<R>*>(static_cast<const Plan*>(node.fourstep_plan));
}

// Whether a length is cut by its factors. The lines of a long one are transformed together, so
// there should be enough of them to fill most lanes of each thread. As long as they stay in the
// second-level cache, two for each thread will do.
template <class R>
bool has_good_factors(int64_t n, int threads) {
  constexpr int64_t kNear = 1 << 13, kMostLanes = 48 / sizeof(R);
  const Factors factors(n);
  const int64_t longest = *std::max_element(factors.begin(), factors.end());
  return longest <= kLongestSum || n / longest >= (longest <= kNear ? 2 : kMostLanes) * threads;
}

}  // namespace

template <class R>
Plan* plan_long_line(const dod_dft_node& node) {
  if (node.rank != 1) return nullptr;
  const bool real = node.forward_domain == DOD_DFT_REAL;
  const int64_t length = node.dims[0].length;
  const int threads = choose_for_long([&] { return threads_of(node); });
  const bool in_pairs = real && length % 2 == 0;
  const int64_t numbers = in_pairs ? length / 2 : length;
  // The halves of a line exchange all of its numbers among the threads, which costs a team most of
  // what it gains: 8 threads caught up with one at 32,768 numbers, and took two thirds of its time
  // for 65,536. One thread by itself takes this way only for a convolution, from where that leaves
  // the cache.
  constexpr int64_t kLeast = 1 << 19, kLeastAlone = (1 << 20) / sizeof(std::complex<R>);
  if (threads > 1 ? length * threads < kLeast : numbers < kLeastAlone) return nullptr;
  // With more transforms each thread has some of its own.
  if (node.number_of_transforms > std::max(threads / 2, 1)) return nullptr;
  if (real && node.number_of_transforms > 1) return nullptr;
  for (const Direction way : {kForward, kBackward}) {
    if (node.dims[0].input_stride[way] != 1 || node.dims[0].output_stride[way] != 1) return nullptr;
  }
  std::unique_ptr<LongLine<R>> plan(new (std::nothrow) LongLine<R>);
  if (!plan) return nullptr;
  if (!has_good_factors<R>(numbers, threads)) {
    plan->convolution = Convolution<R>::make(numbers, threads);
  } else if (threads > 1) {
    plan->line = plan_shared_line<R>(numbers, threads);
  }
  if (in_pairs) plan->halves = plan_halves<R>(length);
  const bool complete = (plan->convolution || plan->line) && (!in_pairs || plan->halves);
  return complete ? plan.release() : nullptr;
}

template <class R>
int32_t transform_long_lines(const dod_dft_node& node, Direction way, const std::complex<R>* input,
                             std::complex<R>* output) {
  const LongLine<R>& plan = plan_of<R>(node);
  for (int64_t i = 0; i < node.number_of_transforms; ++i) {
    const int32_t status =
        transform(plan, threads_of(node), way, R(scale_of(node, way)),
                  input + i * node.input_distance[way], output + i * node.output_distance[way]);
    if (status) return status;
  }
  return DOD_DFT_OK;
}

namespace {

// A line of odd length that is cut: each number makes a complex one.
template <class R>
int32_t transform_odd_cut(const dod_dft_node& node, Direction way, const void* input,
                          void* output) {
  using T = std::complex<R>;
  const LongLine<R>& plan = plan_of<R>(node);
  const int threads = threads_of(node);
  const int64_t n = node.dims[0].length;
  Buffer<char> memory = plan.whole_lines.take(n * sizeof(T));
  if (!memory) return DOD_DFT_NO_MEMORY;
  T* const line = reinterpret_cast<T*>(memory.get());
  if (way == kForward) {
    for_all(n, threads, [=, x = static_cast<const R*>(input)](int64_t j) { line[j] = x[j]; });
  } else {
    for_all(n, threads, [=, waves = static_cast<const T*>(input)](int64_t k) {
      line[k] = k == 0 ? waves[0].real() : 2 * k < n ? waves[k] : std::conj(waves[n - k]);
    });
  }
  const int32_t status = transform_cut(plan, threads, way, R(scale_of(node, way)), line, line);
  if (status == 0 && way == kForward) {
    for_all(n / 2 + 1, threads,
            [=, waves = static_cast<T*>(output)](int64_t k) { waves[k] = line[k]; });
  } else if (status == 0) {
    for_all(n, threads, [=, x = static_cast<R*>(output)](int64_t j) { x[j] = line[j].real(); });
  }
  plan.whole_lines.give_back(std::move(memory));
  return status;
}

// One that is a convolution.
template <class R>
int32_t transform_odd_convolved(const dod_dft_node& node, Direction way, const void* input,
                                void* output) {
  using T = std::complex<R>;
  const LongLine<R>& plan = plan_of<R>(node);
  const int threads = threads_of(node);
  const int64_t n = node.dims[0].length;
  const R scale = R(scale_of(node, way));
  if (way == kForward) {
    const Input<R> line(plan.whole_lines, threads, input, output, n);
    if (!line.numbers()) return DOD_DFT_NO_MEMORY;
    return plan.convolution->run(
        threads, scale, n / 2 + 1,
        [x = line.numbers()](int64_t j, auto, const T& factor)
            DOD_INLINED { return T(x[j] * factor.real(), x[j] * factor.imag()); },
        [](const T& wave) DOD_INLINED { return T(wave.real(), wave.imag()); },
        static_cast<T*>(output));
  }
  const Input<T> line(plan.whole_lines, threads, input, output, n / 2 + 1);
  if (!line.numbers()) return DOD_DFT_NO_MEMORY;
  return plan.convolution->run(
      threads, scale, n,
      [n, waves = line.numbers()](int64_t k, auto mirrored, const T& factor) DOD_INLINED {
        const T& wave = waves[mirrored ? n - k : k];
        const R imaginary = k > 0 ? wave.imag() : 0;
        return product(factor, T(wave.real(), mirrored ? imaginary : -imaginary));
      },
      [](const T& sum) DOD_INLINED { return sum.real(); }, static_cast<R*>(output));
}

}  // namespace

template <class R>
int32_t transform_long_real_line(const dod_dft_node& node, Direction way, const void* input,
                                 void* output) {
  using T = std::complex<R>;
  if (node.dims[0].length % 2) {
    return plan_of<R>(node).convolution ? transform_odd_convolved<R>(node, way, input, output)
                                        : transform_odd_cut<R>(node, way, input, output);
  }
  const Plan& halves = *plan_of<R>(node).halves;
  const int threads = threads_of(node);
  const int64_t twins = node.dims[0].length / 4 + 1;
  const R scale = R(scale_of(node, way));
  T* to = static_cast<T*>(output);
  if (way == kForward) {
    const T* from = static_cast<const T*>(input);
    if (const int32_t status = transform(plan_of<R>(node), threads, way, scale, from, to)) {
      return status;
    }
    run_team(threads, [&](Member me) { core::part_halves(halves, me.share(twins, 8), to, to); });
    return DOD_DFT_OK;
  }
  run_team(threads, [&](Member me) {
    core::join_halves(halves, me.share(twins, 8), static_cast<const T*>(input), to);
  });
  return transform(plan_of<R>(node), threads, way, scale, to, to);
}

namespace {

template <class R>
int32_t transform_node(const std::complex<R>* input, std::complex<R>* output,
                       const dod_dft_node* node, Direction way) {
  if (!fits<R>(*node, DOD_DFT_COMPLEX) || !node->fourstep_plan) return DOD_DFT_BAD_SETTINGS;
  if (node->placement == DOD_DFT_IN_PLACE) output = const_cast<std::complex<R>*>(input);
  return transform_long_lines(*node, way, input, output);
}

}  // namespace
}  // namespace dod

#define EXPORT(p, T, R)                                                                          \
  template dod::Plan* dod::plan_long_line<R>(const dod_dft_node&);                               \
  template int32_t dod::transform_long_lines(const dod_dft_node&, Direction, const T*, T*);      \
  template int32_t dod::transform_long_real_line<R>(const dod_dft_node&, Direction, const void*, \
                                                    void*);                                      \
  int32_t dod_dft_##p##1d_via_2d_f(const T* input, T* output, const dod_dft_node* node) {        \
    return dod::transform_node(input, output, node, dod::kForward);                              \
  }                                                                                              \
  int32_t dod_dft_##p##1d_via_2d_b(const T* input, T* output, const dod_dft_node* node) {        \
    return dod::transform_node(input, output, node, dod::kBackward);                             \
  }
DOD_FOR_EACH_COMPLEX_AND_REAL(EXPORT)
