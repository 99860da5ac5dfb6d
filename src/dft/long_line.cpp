#include "src/dft/long_line.hpp"

#include <cstring>
#include <new>

#include "core/dft/factors.hpp"
#include "core/dft/lines.hpp"
#include "core/dft/real_lines.hpp"
#include "core/service/arithmetic.hpp"
#include "src/dft/passes.hpp"
#include "src/dft/work_memory.hpp"

namespace dod {
namespace {

template <class R>
struct LongLine : Plan {
  std::unique_ptr<const SharedLine> line;
  // A length without factors to cut it by becomes a convolution of so many elements. The second
  // halves of its factors mirror the first ones: chirp[n - j] is chirp[j], or -chirp[j] if n is
  // odd.
  int64_t length, room = 0;
  Buffer<std::complex<R>> chirp, filter;
  PlanPointer halves;  // where the complex numbers are pairs of real ones
  mutable WorkMemory memory, signals, whole_lines;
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

// read(j) returns an element, and write(k, element) takes the first results. Backward as forward
// with the parts of all numbers exchanged.
template <class R, class Read, class Write>
int32_t convolve(const LongLine<R>& plan, int threads, Direction way, R scale, const Read& read,
                 int64_t results, const Write& write) {
  using T = std::complex<R>;
  const int64_t n = plan.length, room = plan.room;
  Buffer<char> memory = plan.signals.take(room * sizeof(T));
  if (!memory) return DOD_DFT_NO_MEMORY;
  T* const signal = reinterpret_cast<T*>(memory.get());
  const auto chirp = [n, first = plan.chirp.get()](int64_t j) {
    return 2 * j <= n ? first[j] : n % 2 ? -first[n - j] : first[n - j];
  };
  const auto turned = [=](T x) { return way == kForward ? x : T(x.imag(), x.real()); };
  for_all(room, threads,
          [&](int64_t j) { signal[j] = j < n ? times(turned(read(j)), chirp(j)) : T(); });
  int32_t status = transform_cut(plan, threads, kForward, R(1), signal, signal);
  if (!status) {
    for_all(room, threads, [=, filter = plan.filter.get()](int64_t k) {
      signal[k] = times(signal[k], filter[std::min(k, room - k)]);
    });
    status = transform_cut(plan, threads, kForward, R(1), signal, signal);
  }
  if (!status) {
    for_all(results, threads, [&](int64_t j) {
      write(j, scale * turned(times(signal[j ? room - j : 0], chirp(j))));
    });
  }
  plan.signals.give_back(std::move(memory));
  return status;
}

template <class R>
int32_t transform(const LongLine<R>& plan, int threads, Direction way, R scale,
                  const std::complex<R>* from, std::complex<R>* to) {
  if (!plan.room) return transform_cut(plan, threads, way, scale, from, to);
  return convolve(
      plan, threads, way, scale, [=](int64_t j) { return from[j]; }, plan.length,
      [=](int64_t j, std::complex<R> x) { to[j] = x; });
}

template <class R>
const LongLine<R>& plan_of(const dod_dft_node& node) {
  return *static_cast<const LongLine<R>*>(static_cast<const Plan*>(node.fourstep_plan));
}

// Returns whether there is a plan.
template <class R>
bool plan_complex_line(LongLine<R>& plan, int64_t n, int threads) {
  using T = std::complex<R>;
  plan.length = n;
  plan.line = plan_shared_line<R>(n, threads);
  const Factors factors(n);
  const bool short_factors =
      std::all_of(factors.begin(), factors.end(), [](int64_t f) { return f <= kLongestSum; });
  if (plan.line && short_factors) return true;
  const int64_t room = room_for_chirp(n);
  std::unique_ptr<const SharedLine> convolution = plan_shared_line<R>(room, threads);
  if (!convolution) return plan.line != nullptr;
  const double cost = 2 * convolution->cost + 30 * double(room);
  if (plan.line && plan.line->cost <= cost) return true;
  plan.chirp = allocate<T>(n / 2 + 1);
  plan.filter = allocate<T>(room / 2 + 1);
  Buffer<char> memory = plan.signals.take(room * sizeof(T));
  if (!plan.chirp || !plan.filter || !memory) return false;
  plan.line = std::move(convolution);
  plan.room = room;
  T *const chirp = plan.chirp.get(), *const signal = reinterpret_cast<T*>(memory.get());
  for_all(room, threads, [=](int64_t j) {
    const int64_t distance = std::min(j, room - j);
    signal[j] = 0;
    if (distance >= n) return;
    const std::complex<double> element = chirp_element(distance, n);
    if (2 * j <= n) chirp[j] = T(element);
    signal[j] = T(std::conj(element) / double(room));
  });
  if (transform_cut(plan, threads, kForward, R(1), signal, signal)) return false;
  std::copy_n(signal, room / 2 + 1, plan.filter.get());
  plan.signals.give_back(std::move(memory));
  return true;
}

}  // namespace

template <class R>
Plan* plan_long_line(const dod_dft_node& node) {
  if (node.rank != 1) return nullptr;
  const bool real = node.forward_domain == DOD_DFT_REAL;
  const int64_t length = node.dims[0].length;
  const int threads = threads_of(node);
  // The halves of a line exchange all of its numbers among the threads, which costs a team most of
  // what it gains: 8 threads caught up with one at 32,768 numbers, 4 threads at 65,536.
  constexpr int64_t kLeast = 1 << 18;
  if (threads < 2 || length * threads < kLeast) return nullptr;
  // With more transforms each thread has some of its own.
  if (2 * node.number_of_transforms > threads) return nullptr;
  if (real && node.number_of_transforms > 1) return nullptr;
  for (const Direction way : {kForward, kBackward}) {
    if (node.dims[0].input_stride[way] != 1 || node.dims[0].output_stride[way] != 1) return nullptr;
  }
  std::unique_ptr<LongLine<R>> plan(new (std::nothrow) LongLine<R>);
  if (!plan) return nullptr;
  const bool in_pairs = real && length % 2 == 0;
  if (in_pairs && !(plan->halves = plan_halves<R>(length))) return nullptr;
  return plan_complex_line(*plan, in_pairs ? length / 2 : length, threads) ? plan.release()
                                                                           : nullptr;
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

// Each number makes a complex one.
template <class R>
int32_t transform_odd_line(const dod_dft_node& node, Direction way, const void* input,
                           void* output) {
  using T = std::complex<R>;
  const LongLine<R>& plan = plan_of<R>(node);
  const int threads = threads_of(node);
  const int64_t n = plan.length;
  const R scale = R(scale_of(node, way));
  const auto through = [&](int64_t results, const auto& read, const auto& write) -> int32_t {
    if (plan.room) return convolve(plan, threads, way, scale, read, results, write);
    Buffer<char> memory = plan.whole_lines.take(n * sizeof(T));
    if (!memory) return DOD_DFT_NO_MEMORY;
    T* const line = reinterpret_cast<T*>(memory.get());
    for_all(n, threads, [&](int64_t j) { line[j] = read(j); });
    const int32_t status = transform_cut(plan, threads, way, scale, line, line);
    if (!status) for_all(results, threads, [&](int64_t j) { write(j, line[j]); });
    plan.whole_lines.give_back(std::move(memory));
    return status;
  };
  if (way == kForward) {
    return through(
        n / 2 + 1, [x = static_cast<const R*>(input)](int64_t j) { return T(x[j]); },
        [waves = static_cast<T*>(output)](int64_t k, T wave) { waves[k] = wave; });
  }
  return through(
      n,
      [n, waves = static_cast<const T*>(input)](int64_t k) {
        return k == 0 ? T(waves[0].real()) : 2 * k < n ? waves[k] : std::conj(waves[n - k]);
      },
      [x = static_cast<R*>(output)](int64_t j, T sum) { x[j] = sum.real(); });
}

}  // namespace

template <class R>
int32_t transform_long_real_line(const dod_dft_node& node, Direction way, const void* input,
                                 void* output) {
  using T = std::complex<R>;
  if (node.dims[0].length % 2) return transform_odd_line<R>(node, way, input, output);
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
