// A hundred right-hand sides at once against one after the other, and against the peers of the
// other benchmarks. Sizes are nodes in each direction of a grid.
#include "bench/roz/solvers.hpp"

namespace {

using namespace bench;

constexpr int64_t kSides = 100;

class OneByOne : public Ours {
 public:
  OneByOne(SparseMatrix matrix, int threads, int64_t sides)
      : Ours(std::move(matrix), threads, 1), count_(sides) {}
  void run(Phase phase) {
    for (int64_t i = 0; i < (phase == kSolve ? count_ : 1); ++i) Ours::run(phase);
  }

 private:
  int64_t count_;
};

Comparison compare(const char* name, SparseMatrix (*make)(int64_t), std::vector<int64_t> nodes) {
  std::vector<Subject> all{subject<Ours>("ours", "", make, kSolve, 0, kSides),
                           subject<OneByOne>("one_by_one", "", make, kSolve, 0, kSides)};
  add_peers(all, make, kSolve, kSides);
  return {name, std::move(nodes), std::move(all)};
}

const Comparison kComparisons[] = {compare("laplacian", laplacian, {10, 30, 50}),
                                   compare("convection", convection, {10, 30}),
                                   compare("stokes", stokes, {14})};

}  // namespace
