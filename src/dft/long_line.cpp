#include "src/dft/long_line.hpp"

#include <cstring>
#include <new>

#include "core/dft/lines.hpp"
#include "core/dft/real_lines.hpp"
#include "src/dft/passes.hpp"
#include "src/dft/work_memory.hpp"

namespace dod {
namespace {

struct LongLine : Plan {
  std::unique_ptr<const SharedLine> line;
  mutable WorkMemory memory;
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
int32_t transform(const LongLine& plan, int threads, Direction way, R scale,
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

const LongLine& plan_of(const dod_dft_node& node) {
  return *static_cast<const LongLine*>(static_cast<const Plan*>(node.fourstep_plan));
}

}  // namespace

template <class R>
Plan* plan_long_line(const dod_dft_node& node) {
  if (node.rank != 1) return nullptr;
  const bool real = node.forward_domain == DOD_DFT_REAL;
  const int64_t length = node.dims[0].length;
  if (real && (length % 2 || node.storage_code)) return nullptr;
  const int threads = threads_of(node);
  // The halves of a line exchange all of its numbers among the threads, which costs a team most of
  // what it gains: 8 threads caught up with one at 32,768 numbers, 4 threads at 65,536.
  constexpr int64_t kLeast = 1 << 18;
  if (threads < 2 || length * threads < kLeast) return nullptr;
  // With more transforms each thread has some of its own.
  if (2 * node.number_of_transforms > threads) return nullptr;
  for (const Direction way : {kForward, kBackward}) {
    if (node.dims[0].input_stride[way] != 1 || node.dims[0].output_stride[way] != 1) return nullptr;
  }
  std::unique_ptr<LongLine> plan(new (std::nothrow) LongLine);
  if (!plan) return nullptr;
  plan->line = plan_shared_line<R>(real ? length / 2 : length, threads);
  return plan->line ? plan.release() : nullptr;
}

template <class R>
int32_t transform_long_lines(const dod_dft_node& node, Direction way, const std::complex<R>* input,
                             std::complex<R>* output) {
  const LongLine& plan = plan_of(node);
  for (int64_t i = 0; i < node.number_of_transforms; ++i) {
    const int32_t status =
        transform(plan, threads_of(node), way, R(scale_of(node, way)),
                  input + i * node.input_distance[way], output + i * node.output_distance[way]);
    if (status) return status;
  }
  return DOD_DFT_OK;
}

template <class R>
int32_t transform_long_real_line(const dod_dft_node& node, Direction way, const void* input,
                                 void* output) {
  using T = std::complex<R>;
  const Plan& real = *static_cast<const Plan*>(node.dims[0].real_plan);
  const int threads = threads_of(node);
  const int64_t twins = node.dims[0].length / 4 + 1;
  const R scale = R(scale_of(node, way));
  T* to = static_cast<T*>(output);
  if (way == kForward) {
    const T* from = static_cast<const T*>(input);
    if (const int32_t status = transform(plan_of(node), threads, way, scale, from, to)) {
      return status;
    }
    run_team(threads, [&](Member me) { core::part_halves(real, me.share(twins, 8), to, to); });
    return DOD_DFT_OK;
  }
  run_team(threads, [&](Member me) {
    core::join_halves(real, me.share(twins, 8), static_cast<const T*>(input), to);
  });
  return transform<R>(plan_of(node), threads, way, scale, to, to);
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
