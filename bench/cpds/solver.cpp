// The distributed solver against MUMPS with the same order of the rows, in 1, 2 and 4 processes
// that share the cores of this machine, and against itself in one. Sizes are nodes in each
// direction of a grid.
#include <dod/cpds.h>
#include <dod/serv.h>
#include <fcntl.h>
#include <unistd.h>

#define OMPI_SKIP_MPICXX
#include <mpi.h>

#include "bench/roz/solvers.hpp"

namespace {

using namespace bench;

// MPI lives as long as a subject's process. The first one answers for all of them.
struct Mpi {
  Mpi() {
    MPI_Init(nullptr, nullptr);
    int rank;
    MPI_Comm_rank(MPI_COMM_WORLD, &rank);
    if (rank > 0) dup2(open("/dev/null", O_WRONLY), STDOUT_FILENO);
  }
  ~Mpi() { MPI_Finalize(); }
};

void share(void* data, int bytes) {
  static const Mpi mpi;
  MPI_Bcast(data, bytes, MPI_BYTE, 0, MPI_COMM_WORLD);
  MPI_Barrier(MPI_COMM_WORLD);  // some may still be waking up
}

class Distributed : public Ours {
 public:
  Distributed(SparseMatrix matrix, int threads, int64_t sides)
      : Ours(std::move(matrix), threads, sides) {
    zazive_ = [](auto... arguments) {
      const int32_t all = MPI_Comm_c2f(MPI_COMM_WORLD);
      dod_cpds_zazive(arguments..., &all);
    };
  }
};

#ifdef HAS_MUMPS
// The place of each row in our order, from 1.
class Places : public Ours {
 public:
  using Ours::Ours;
  std::vector<MUMPS_INT> find() {
    run(kAnalysis);
    const auto& c = *static_cast<const zazive_omp_ctx*>(handle_[1]);
    std::vector<MUMPS_INT> places(c.iperm, c.iperm + c.n);
    for (MUMPS_INT& place : places) ++place;
    return places;
  }
};

class DistributedMumps : public Mumps {
 public:
  DistributedMumps(SparseMatrix matrix, int threads, int64_t sides)
      : Mumps(matrix, threads, sides), places_(Places(std::move(matrix), 0, 1).find()) {
    id_.icntl[6] = 1;
    id_.icntl[13] = 100;  // its estimate of the memory for several processes can be too low
    id_.perm_in = places_.data();
  }
  void run(Phase phase) {
    Mumps::run(phase);
    if (id_.infog[0] < 0) throw std::runtime_error("error " + std::to_string(id_.infog[0]));
  }

 private:
  std::vector<MUMPS_INT> places_;
};
#endif

// A solver in some processes, of which each has its share of the cores.
template <class Solver>
Subject in_processes(int processes, const char* name, const char* library,
                     SparseMatrix (*make)(int64_t), Phase phase) {
  const int cores = dod_serv_get_ncpus() * dod_serv_get_ncorespercpu();
  Subject one = subject<Solver>(name, library, make, phase, std::max(1, cores / processes));
  one.processes = processes;
  one.share = share;
  return one;
}

Comparison compare(int processes, const std::string& name, SparseMatrix (*make)(int64_t),
                   std::vector<int64_t> nodes, Phase phase) {
  std::vector<Subject> all{in_processes<Distributed>(processes, "ours", "", make, phase)};
  if (processes > 1) {
    all.push_back(in_processes<Distributed>(1, "one_process", "", make, phase));
  }
#ifdef HAS_MUMPS
  all.push_back(in_processes<DistributedMumps>(processes, "mumps", "libdmumps.so", make, phase));
#endif
  return {name + "_" + std::to_string(processes), std::move(nodes), std::move(all)};
}

const std::vector<Comparison> kComparisons = [] {
  std::vector<Comparison> all;
  for (const int processes : {1, 2, 4}) {
    const auto add = [&](auto... arguments) { all.push_back(compare(processes, arguments...)); };
    const std::vector<int64_t> nodes{20, 50, 80}, fewer{20, 40};
    add("laplacian_factorization", laplacian, nodes, kFactorization);
    add("laplacian_solve", laplacian, nodes, kSolve);
    add("convection_factorization", convection, fewer, kFactorization);
    add("convection_solve", convection, fewer, kSolve);
  }
  return all;
}();

}  // namespace
