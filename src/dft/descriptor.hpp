// Descriptors as the drivers read them.
#pragma once

#include <dod/dft.h>

#include <array>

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

template <class R>
constexpr int32_t kPrecision = sizeof(R) == 4 ? DOD_DFT_SINGLE : DOD_DFT_DOUBLE;

// Whether a node is committed for the driver of a precision, a domain and, if it is real, a way to
// store the results.
template <class R>
bool fits(const dod_dft_node& node, int32_t domain, bool packed = false) {
  return node.committed && node.precision == kPrecision<R> && node.forward_domain == domain &&
         (domain == DOD_DFT_COMPLEX || packed == (node.storage_code != 0));
}

// The threads for all transforms of a node.
int threads_of(const dod_dft_node& node);

// Whether what a call writes lies like what it reads.
bool lies_alike(const dod_dft_node& node, Direction way);

// Calls compute(node) for a transform of data in place. Its results lie like its input, wherever
// those of other calls go.
template <class Compute>
int32_t in_place(const dod_dft_node& node, Direction way, const void* data,
                 const Compute& compute) {
  if (!data) return DOD_DFT_NULL_DATA;
  if (node.placement == DOD_DFT_IN_PLACE || lies_alike(node, way)) return compute(node);
  // These need more room than the numbers that they are made of.
  if (node.storage_code == DOD_DFT_PADDED && way == kForward) return DOD_DFT_BAD_SETTINGS;
  dod_dft_node alike = node;
  std::array<dod_dft_dimension, 64> dimensions;  // more than lengths that can be multiplied
  alike.dims = dimensions.data();
  alike.output_distance[way] = node.input_distance[way];
  for (int32_t d = 0; d < node.rank; ++d) {
    dimensions[d] = node.dims[d];
    dimensions[d].output_stride[way] = node.dims[d].input_stride[way];
  }
  return compute(alike);
}

}  // namespace dod
