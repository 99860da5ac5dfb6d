// Factors in files against factors in memory, and MUMPS out of core. We have a tenth of the factor
// as memory, and MUMPS what it takes. Sizes are nodes in each direction of a grid.
#include <cstdlib>
#include <cstring>

#include "bench/roz/solvers.hpp"

namespace {

using namespace bench;

class FromFile : public Ours {
 public:
  FromFile(SparseMatrix matrix, int threads, int64_t sides)
      : Ours(std::move(matrix), threads, sides) {
    vazav_[59] = 1;
  }
  void run(Phase phase) {
    Ours::run(phase);
    if (phase != kAnalysis) return;
    const auto& c = *static_cast<const zazive_omp_ctx*>(handle_[1]);
    const int64_t values = c.l_ptr[c.n] + (c.store_u ? c.u_ptr[c.n] : 0);
    dod_roz_set_panel_memory(double(values * sizeof(double)) / 10 / (1 << 20));
  }
};

#ifdef HAS_MUMPS
class MumpsFromFile : public Mumps {
 public:
  MumpsFromFile(SparseMatrix matrix, int threads, int64_t sides)
      : Mumps(std::move(matrix), threads, sides) {
    id_.icntl[21] = 1;
    const char* const folder = std::getenv("TMPDIR");
    std::strncpy(id_.ooc_tmpdir, folder ? folder : "/tmp", sizeof id_.ooc_tmpdir - 1);
  }
};
#endif

Comparison compare(const std::string& name, SparseMatrix (*make)(int64_t),
                   std::vector<int64_t> nodes, Phase phase) {
  std::vector<Subject> all{subject<FromFile>("ours", "", make, phase),
                           subject<Ours>("in_memory", "", make, phase)};
#ifdef HAS_MUMPS
  all.push_back(subject<MumpsFromFile>("mumps", "libdmumps_seq.so", make, phase));
  all.push_back(subject<MumpsFromFile>("mumps_1", "libdmumps_seq.so", make, phase, 1));
#endif
  return {name, std::move(nodes), std::move(all)};
}

const Comparison kComparisons[] = {
    compare("laplacian_factorization", laplacian, {30, 80}, kFactorization),
    compare("laplacian_solve", laplacian, {30, 80}, kSolve),
    compare("convection_factorization", convection, {30, 50}, kFactorization),
    compare("convection_solve", convection, {30, 50}, kSolve)};

}  // namespace
