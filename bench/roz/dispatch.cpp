// Factorizations and solves with a factor's arrays against those of dod_roz_zazive, from whose
// solver the arrays come. Sizes are nodes in each direction of a grid; 8 and 100 are right-hand
// sides.
#include <dod/roz_dispatch.h>
#include <dod/roz_scheduled.h>

#include "bench/roz/solvers.hpp"
#include "src/roz/solver.hpp"

namespace {

using bench::SparseMatrix;

// Calls the routines that work on bare arrays with the arrays of a solver that dod_roz_zazive has
// set up. The constructor must finish phase 12 first, as dispatch() and factorize() both read the
// context that it leaves in handle_.
class Solver : public bench::Ours {
 public:
  Solver(SparseMatrix matrix, int64_t count) : Ours(std::move(matrix), 0, count), work_(m_.n) {
    call(12);
    const auto& context = dod::roz::solver_in<int64_t>(handle_)->context;
    perm_.assign(context.perm, context.perm + m_.n);
    // The copy counts rows from 1, so 0 becomes 1; the solver's own permutation stays as it is.
    for (int64_t& row : perm_) ++row;
  }

  // Solves for b_ into x_ with the factor where the solver keeps it, without copying it. The
  // braces zero the parameters that are not set here.
  void dispatch() {
    const auto& c = dod::roz::solver_in<int64_t>(handle_)->context;
    zazive_solve_params params{};
    params.n = m_.n;
    params.real_flag = params.block_size = 1;
    params.mtype = m_.mtype;
    params.num_threads = c.nthreads;
    params.nsuper = c.nsuper;
    const int64_t controls[61] = {};
    int64_t flags[2];
    dod_roz_sssslv_thr_zazive(&sides_, x_.data(), b_.data(), perm_.data(), nullptr, c.sn_start,
                              c.row_index_start, c.row_index, c.l_ptr, c.l_values_table[0], c.u_ptr,
                              c.u_values_table[0], c.sn_of_col, c.ipiv_table[0], nullptr, &params,
                              controls, work_.data(), nullptr, nullptr, nullptr, flags, nullptr,
                              nullptr, nullptr, nullptr);
    // The error comes back in the parameters, so it can be read only after the call.
    check(params.solve_error);
  }

  // Factors the values in m_.a once more, straight into the solver's own arrays for L, U and
  // pivots. The structure from the constructor's analysis is used again, so only numerical work is
  // repeated.
  void factorize() {
    const auto& solver = *dod::roz::solver_in<int64_t>(handle_);
    const auto& c = solver.context;
    const auto updates = solver.structure.updates();
    const auto entries = solver.entries.entries(m_.a.data());
    // 1 for the whole matrices of convection, whose mtype is 11, and 0 for the upper triangles of
    // laplacian, whose mtype is 2.
    const int64_t none = 0, one = 1, lu = m_.mtype == 11;
    const double least = 0;
    // One element for each of the nsuper supernodes, zeroed anew for every call.
    std::vector<int64_t> done(c.nsuper);
    int64_t counts[3], error;
    dod_roz_blkl_omp_zel_real(
        nullptr, nullptr, m_.a.data(), &c.nthreads, &m_.n, &c.nsuper, &none, nullptr,
        c.row_index_start, c.row_index, c.l_ptr, static_cast<double*>(c.l_values_table[0]), nullptr,
        nullptr, nullptr, nullptr, updates.nupd, updates.xupd, nullptr, c.sn_start, c.ipiv_table[0],
        entries.ia, entries.apos, entries.avpos, perm_.data(), nullptr, nullptr, &one, &none,
        &error, nullptr, c.u_ptr, static_cast<double*>(c.u_values_table[0]), entries.iau,
        entries.aposu, nullptr, &counts[0], &least, nullptr, &none, &none, &counts[1], &counts[2],
        nullptr, done.data(), nullptr, nullptr, updates.updsn, updates.updlen, &lu, &none, &one,
        nullptr, nullptr, &one);
    check(error);
  }

 private:
  std::vector<double> work_;
  std::vector<int64_t> perm_;
};

// ours names the member function to time, and phase the same work for dod_roz_zazive: 33 goes with
// dispatch() and 22 with factorize(). Keep the two in step, or the comparison is between different
// tasks.
bench::Comparison compare_calls(const char* name, SparseMatrix (*make)(int64_t), int64_t count,
                                void (Solver::*ours)(), int64_t phase) {
  const auto subject = [=](const char* who, const auto& run) {
    // Captures run by value, as the lambda behind the reference is a temporary that is gone when
    // the subject is used.
    return bench::Subject{who, "", [=](int64_t nodes) -> std::function<void()> {
                            // Building the solver includes analysis and a first factorization,
                            // which thus stay out of the runs. Copies of the returned function
                            // share this one solver, and the last of them frees it.
                            const auto solver = std::make_shared<Solver>(make(nodes), count);
                            return [=] { run(*solver); };
                          }};
  };
  return {name,
          {20, 40, 63},
          {subject("ours", [=](Solver& s) { (s.*ours)(); }),
           subject("zazive", [=](Solver& s) { s.call(phase); })}};
}

const bench::Comparison kComparisons[] = {
    compare_calls("solve", bench::laplacian, 1, &Solver::dispatch, 33),
    compare_calls("solve_8", bench::laplacian, 8, &Solver::dispatch, 33),
    compare_calls("solve_100", bench::laplacian, 100, &Solver::dispatch, 33),
    compare_calls("solve_whole", bench::convection, 1, &Solver::dispatch, 33),
    compare_calls("factorization", bench::laplacian, 1, &Solver::factorize, 22),
    compare_calls("factorization_whole", bench::convection, 1, &Solver::factorize, 22)};

}  // namespace
