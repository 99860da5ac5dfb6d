// A single long line that a team transforms together: of complex numbers or of real ones. One
// thread takes the same way where the length has no factors to cut it by.
#pragma once

#include <dod/dft.h>

#include "core/dft/plan.hpp"

namespace dod {

// For a node's fourstep_plan: null where it would not help, or memory is short; the node then does
// without.
template <class R>
Plan* plan_long_line(const dod_dft_node& node);

// All transforms of a node that has such a plan, one after the other.
template <class R>
int32_t transform_long_lines(const dod_dft_node& node, Direction way, const std::complex<R>* input,
                             std::complex<R>* output);

// One line of real numbers and its transform, whichever of them is the input. It may lie in place.
template <class R>
int32_t transform_long_real_line(const dod_dft_node& node, Direction way, const void* input,
                                 void* output);

}  // namespace dod
