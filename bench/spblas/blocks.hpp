// Each entry of a benchmark's matrix as a block of three rows.
#pragma once

#include "bench/spblas/matrices.hpp"

namespace bench {

// indx and pntr count blocks, not single elements, and are those of the given matrix narrowed to
// 32 bits, so its sizes must fit.
struct Blocks {
  static constexpr int64_t kSize = 3, kElements = kSize * kSize;
  std::vector<double> val;  // by rows
  std::vector<int32_t> indx, pntr;

  explicit Blocks(const Matrix& of)
      : indx(of.indx.begin(), of.indx.end()), pntr(of.pntr.begin(), of.pntr.end()) {
    for (const double value : of.val) {
      // Spreads one value over its block: 6 becomes 6, 3, 2 in the first row and 1.5, 1.2, 1 in
      // the second.
      for (int64_t i = 0; i < kElements; ++i) val.push_back(value / double(i + 1));
    }
  }
  int32_t rows() const { return kSize * (pntr.size() - 1); }

  struct Elements {
    std::vector<double> val;
    std::vector<int32_t> indx, pntr{0};
  };
  Elements by_elements() const {
    Elements made;
    for (size_t row = 0; row + 1 < pntr.size(); ++row) {
      for (int64_t i = 0; i < kSize; ++i) {
        for (int64_t block = pntr[row]; block < pntr[row + 1]; ++block) {
          for (int64_t j = 0; j < kSize; ++j) {
            // For block 2, i = 1 and j = 2 this reads val[18 + 3 + 2] and writes column 3 *
            // indx[2] + 2.
            made.val.push_back(val[block * kElements + i * kSize + j]);
            made.indx.push_back(indx[block] * kSize + j);
          }
        }
        made.pntr.push_back(made.val.size());
      }
    }
    return made;
  }
};

}  // namespace bench
