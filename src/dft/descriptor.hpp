// Descriptors as the drivers read them.
#pragma once

#include <dod/dft.h>

#include "core/dft/plan.hpp"
#include "src/dft/work_memory.hpp"
#include "src/service/team.hpp"

// Its first word leads to the node.
struct dod_dft_descriptor {
  dod_dft_node* node = &own_node;
  dod_dft_node own_node = {};
  dod_dft_services services = {};
  mutable dod::WorkMemory work;
};

namespace dod {

// One way through an array: as many steps as length, each of them that far in the input and in the
// output.
struct Axis {
  int64_t length, input_stride, output_stride;
};

// A dimension of one transform, and the way from transform to transform.
inline Axis axis(const dod_dft_node& node, Direction way, int32_t dimension) {
  const dod_dft_dimension& d = node.dims[dimension];
  return {d.length, d.input_stride[way], d.output_stride[way]};
}
inline Axis batch_axis(const dod_dft_node& node, Direction way) {
  return {node.number_of_transforms, node.input_distance[way], node.output_distance[way]};
}

inline double scale_of(const dod_dft_node& node, Direction way) {
  return way == kForward ? node.forward_scale : node.backward_scale;
}

// The threads for all transforms of a node.
int threads_of(const dod_dft_node& node);

}  // namespace dod
