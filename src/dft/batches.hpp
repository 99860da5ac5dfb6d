// How a team shares the transforms of a batch: small ones as a whole, large ones by their lines.
#pragma once

#include "core/service/buffer.hpp"
#include "src/dft/passes.hpp"

namespace dod {

// Calls transform(member, steps, run, work) until all transforms of a node are done. A run is some
// neighbouring transforms that the member's team does together. They have so many bytes each, and
// as much work memory unless `memory` is null.
template <class Transform>
int32_t each_transform(const dod_dft_node& node, Direction way, int64_t bytes, WorkMemory* memory,
                       Transform transform) {
  // A block of transforms may fill a second-level cache.
  constexpr int64_t kBlockBytes = 1 << 20;
  const Axis batch = batch_axis(node, way);
  const int threads = threads_of(node);
  // Single real numbers are the smallest that a transform writes.
  const bool writes_real =
      node.forward_domain == DOD_DFT_REAL && (way == kBackward || node.storage_code);
  const int64_t neighbours = writes_real && node.precision == DOD_DFT_SINGLE ? 16 : 8;
  Steps steps;
  if (node.rank == 1 || balances(batch.length, threads)) {
    Axes axes;
    axes.add(batch);
    run_team(int(std::min<int64_t>(threads, batch.length)), [&](Member me) {
      const auto visit = [&](const Run& run) {
        const Buffer<char> work = memory ? allocate<char>(run.count * bytes) : nullptr;
        if (memory && !work) return int32_t(DOD_DFT_NO_MEMORY);
        Steps own;
        run_team(1, [&](Member alone) { transform(alone, own, run, work.get()); });
        return own.status();
      };
      const int64_t most = std::max<int64_t>(kBlockBytes / bytes, 1);
      steps.take_last([&] { return walk(me, axes, most, visit, neighbours); });
    });
    return steps.status();
  }
  Buffer<char> work = memory ? memory->take(bytes) : nullptr;
  if (memory && !work) return DOD_DFT_NO_MEMORY;
  run_team(threads, [&](Member me) {
    for (int64_t t = 0; t < batch.length; ++t) {
      const Run run = {1, t * batch.input_stride, t * batch.output_stride, 0, 0};
      transform(me, steps, run, work.get());
    }
  });
  if (memory) memory->give_back(std::move(work));
  return steps.status();
}

}  // namespace dod
