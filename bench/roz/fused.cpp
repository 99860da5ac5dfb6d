// Factorizations and solves in one call against dod_roz_zazive, and a factorization after which one
// row in a thousand has changed against a complete one. Sizes are nodes in each direction of a
// grid.
#include <dod/roz_fused.h>

#include "bench/roz/solvers.hpp"

namespace {

using bench::SparseMatrix;

class Solver : public bench::Ours {
 public:
  explicit Solver(SparseMatrix matrix) : Ours(std::move(matrix), 0, 1) { call(12); }

  void fused(int64_t phase) {
    const int64_t one = 1, quiet = 0;
    const double scalar = 0;
    int64_t error = 0;
    (m_.mtype == 2 ? dod_roz_roz_sym_pos_fct_slv_real : dod_roz_roz_unsym_fct_slv_real)(
        &one, &phase, vazav_, m_.ia.data(), m_.ja.data(), m_.a.data(), &scalar, changes_.data(),
        x_.data(), b_.data(), handle_, &quiet, &error);
    check(error);
  }

  // Changes one row in a thousand, all in one part of the grid, and tells the solver if asked.
  void change_rows(bool tell) {
    vazav_[38] = tell;
    changes_ = {0};
    factor_ = 3 - factor_;
    for (int64_t row = m_.n / 3; row < m_.n / 3 + (m_.n + 999) / 1000; ++row) {
      for (int64_t k = m_.ia[row]; k < m_.ia[row + 1]; ++k) {
        if (m_.ja[k] == row) m_.a[k] *= factor_ == 2 ? 2 : 0.5;
      }
      ++changes_[0];
      changes_.insert(changes_.end(), {row, row});
    }
  }

 private:
  std::vector<int64_t> changes_{0};
  int factor_ = 1;
};

template <class Run>
bench::Subject subject(const char* name, SparseMatrix (*make)(int64_t), const Run& run) {
  return {name, "", [=](int64_t nodes) -> std::function<void()> {
            const auto solver = std::make_shared<Solver>(make(nodes));
            return [=] { run(*solver); };
          }};
}

bench::Comparison compare_calls(const char* name, SparseMatrix (*make)(int64_t), int64_t phase) {
  return {name,
          {10, 30, 50},
          {subject("ours", make, [=](Solver& s) { s.fused(phase); }),
           subject("zazive", make, [=](Solver& s) { s.call(phase); })}};
}

bench::Comparison compare_changes(const char* name, SparseMatrix (*make)(int64_t)) {
  const auto change = [](bool tell) {
    return [=](Solver& s) {
      s.change_rows(tell);
      s.fused(22);
    };
  };
  return {name,
          {30, 50},
          {subject("ours", make, change(true)), subject("complete", make, change(false))}};
}

const bench::Comparison kComparisons[] = {
    compare_calls("laplacian_factorization", bench::laplacian, 22),
    compare_calls("laplacian_solve", bench::laplacian, 33),
    compare_calls("convection_both", bench::convection, 23),
    compare_changes("laplacian_changed_rows", bench::laplacian),
    compare_changes("convection_changed_rows", bench::convection)};

}  // namespace
