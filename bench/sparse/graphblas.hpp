// The matrices of the benchmarks for SuiteSparse:GraphBLAS.
#pragma once

#include "bench/spblas/matrices.hpp"

#if __has_include(<GraphBLAS.h>)
#include <GraphBLAS.h>
#define HAS_GRAPHBLAS

namespace bench {

inline constexpr char kGraphBlas[] = "libgraphblas.so.7";

// Its functions and constants; found when they are first asked for, in the peer's own process.
#define PEER(name) (*bench::function<decltype(name)>(#name))
template <class Object>
Object graphblas_object(const char* name) {
  // For objects such as GrB_FP64 the lookup gives the address of a variable in the library;
  // reading through it yields the handle stored there.
  return *reinterpret_cast<Object*>(find_function(name));
}

struct GrbEntries {
  std::vector<GrB_Index> rows, columns;
  std::vector<double> values;
};

inline GrB_Matrix graphblas_matrix(GrB_Index rows, GrB_Index columns) {
  // A static local is initialized once per process, so GraphBLAS is started before the first
  // matrix and not again.
  static const GrB_Info started = PEER(GrB_init)(GrB_NONBLOCKING);
  (void)started;
  GrB_Matrix made;
  PEER(GrB_Matrix_new)(&made, graphblas_object<GrB_Type>("GrB_FP64"), rows, columns);
  return made;
}

inline void build(GrB_Matrix to, const GrbEntries& entries) {
  // Entries with the same row and column are added up by the operator passed last.
  PEER(GrB_Matrix_build_FP64)
  (to, entries.rows.data(), entries.columns.data(), entries.values.data(), entries.values.size(),
   graphblas_object<GrB_BinaryOp>("GrB_PLUS_FP64"));
  // Building may be put off in nonblocking mode; this forces it to finish here.
  PEER(GrB_Matrix_wait)(to, GrB_MATERIALIZE);
}

inline GrbEntries entries_of(const Matrix& a) {
  GrbEntries made{{}, {a.indx.begin(), a.indx.end()}, a.val};
  // Pads up to each row's end with its number: row ends 2, 5 give 0, 0, 1, 1, 1.
  for (int64_t row = 0; row < a.rows(); ++row) made.rows.resize(a.pntr[row + 1], row);
  return made;
}

inline GrB_Matrix graphblas_matrix(const Matrix& a, int64_t columns) {
  const GrB_Matrix made = graphblas_matrix(a.rows(), columns);
  build(made, entries_of(a));
  return made;
}

}  // namespace bench
#endif
