// What analyses leave for solves.
#pragma once

#include "src/sparse/schedule.hpp"
#include "src/sparse/use.hpp"

namespace dod::sparse {

// Says that a symmetric matrix was analysed for solves with the triangle that its descriptor names.
struct NamedTriangle {};

// Where that is kept.
inline Use named_triangle(int32_t operation, const sparse_descr& descr) {
  return {{"ntc"[operation - 10], descr.type == 21 ? 's' : 'h', descr.fill == 40 ? 'l' : 'u',
           descr.diag == 50 ? 'n' : 'u'}};
}

// The same triangle, or the diagonal, of a matrix that is not symmetric.
inline sparse_descr as_triangle(sparse_descr descr) {
  if (is_symmetric(descr)) descr.type = 23;
  return descr;
}

}  // namespace dod::sparse
