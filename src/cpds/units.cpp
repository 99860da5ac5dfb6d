#include "src/cpds/units.hpp"

#include "src/roz/balance.hpp"
#include "src/roz/match.hpp"

namespace dod::cpds {
namespace {

// All processes know what comes of each attempt, and so they make the same ones.
template <class T, class I>
class UnitSearch {
 public:
  UnitSearch(Solver<I>& solver, const Attempt& attempt)
      : solver_(solver), factor_(solver.factors[solver.context.matrix_index]), attempt_(attempt) {}

  int32_t run(roz::Pivots& pivots) {
    factorize();  // in the units of the analysis or, where these lie far apart, in balanced ones
    if (factor_.begins_balanced && !factor_.schur) {
      // Either rows should have waited for better pivots, or solutions grow from row to row, as the
      // units of the analysis do.
      if (!serves()) let_rows_wait();
      if (!serves()) try_analysed_units();
    }
    // What looks singular may only be in other units than the analysis has seen. Pivots also look
    // good in units that grow from row to row; where solutions don't, rows wait in balanced ones.
    if (looks_singular() && try_own_units() && !serves()) try_balanced_units();
    let_rows_wait();
    solver_.context.bytes_now -= bytes_;
    pivots = pivots_;
    return error_;
  }

 private:
  // ---- Attempts

  void factorize() {
    factor_.on_first = false;  // solves are to try out this factor
    report_ = {};
    error_ = attempt_(report_);
    pivots_ = report_.pivots;
  }

  void let_rows_wait() {
    if (error_ != roz::kDone || factor_.on_first) return;
    error_ = postpone<T>(solver_, report_, pivots_);
    if (factor_.on_first) serves_.reset();
  }

  // They have served for the values of the analysis, and are tried out where balanced ones have
  // served for others. For a matrix that is nearly singular, neither do. Then the balanced ones
  // keep solutions from growing.
  void try_analysed_units() {
    factorize_in([&] { return leading_to(solver_.scaling); });
    if (error_ != roz::kDone) return;
    factor_.begins_balanced =
        pivots_.replaced > 0 || (factor_.balanced.value_or(false) && !serves());
    if (!factor_.begins_balanced) return;
    exchange();
    if (!factor_.on_first) factorize();
  }

  // False if they hardly differ.
  bool try_own_units() {
    return factorize_in([&] {
      const roz::Pattern<I> pattern = solver_.pattern();
      roz::Scaling own = match(pattern, solver_.columns, values(), false, thread_count()).scaling;
      return differ(pattern, {}, own) ? own : roz::Scaling();
    });
  }

  void try_balanced_units() {
    exchange();
    const bool are_taken = factorize_in([&] {
      roz::Scaling balanced = leading_to({});
      balance(solver_.pattern(), solver_.columns, values(), thread_count(), balanced);
      return balanced;
    });
    if (are_taken) factor_.begins_balanced = true;
  }

  // ---- What comes of them

  // Whether solves find what they should. After an error, there is nothing left to try either.
  bool serves() {
    if (error_ == roz::kDone && !serves_) {
      const int32_t result = pivots_.replaced > 0 ? int32_t(roz::kNotSolved) : try_out<T>(solver_);
      if (result != roz::kNotSolved) error_ = result;
      serves_ = result == roz::kDone;
    }
    return error_ != roz::kDone || *serves_;
  }
  bool looks_singular() const {
    return error_ == roz::kDone && !factor_.on_first && !factor_.schur && pivots_.replaced > 0;
  }

  // ---- Units

  // Factorizes the matrix in others, if find() gives process 0 a scaling that leads there.
  template <class Find>
  bool factorize_in(const Find& find) {
    const Communicator& all = solver_.everybody();
    const int64_t before = solver_.context.bytes_now,
                  count = all.first() ? int64_t(solver_.ja.size()) : 0;
    error_ = provide(solver_, {{&other_.values, count * int64_t(sizeof(T))}});
    bytes_ += solver_.context.bytes_now - before;
    if (error_ != roz::kDone) return false;
    int64_t found = 0;
    error_ = together(all, [&] {
      roz::Scaling more = all.first() ? find() : roz::Scaling();
      if (more.columns.empty()) return roz::kDone;
      other_.largest = scale(solver_.pattern(), solver_.columns, values(), thread_count(), more, {},
                             reinterpret_cast<T*>(other_.values.get()));
      other_.scaling = roz::neutral_scaling(solver_.pattern());
      add(factor_.scaling, 1, other_.scaling);
      add(more, 1, other_.scaling);
      found = 1;
      return roz::kDone;
    });
    all.broadcast(&found, 1);
    if (error_ != roz::kDone || !found) return false;
    exchange();
    factorize();
    return true;
  }
  const T* values() const { return reinterpret_cast<const T*>(factor_.values.get()); }

  // What changes the matrix's units into others; without any, into the caller's.
  roz::Scaling leading_to(const roz::Scaling& units) const {
    roz::Scaling more = roz::neutral_scaling(solver_.pattern());
    add(units, 1, more);
    add(factor_.scaling, -1, more);
    return more;
  }
  static void add(const roz::Scaling& some, int sign, roz::Scaling& sum) {
    for (size_t i = 0; i < some.columns.size(); ++i) sum.columns[i] += sign * some.columns[i];
    for (size_t i = 0; i < some.rows.size(); ++i) sum.rows[i] += sign * some.rows[i];
  }

  // Goes on with the matrix of the other attempt.
  void exchange() {
    std::swap(other_.scaling, factor_.scaling);
    std::swap(other_.values, factor_.values);
    std::swap(other_.largest, factor_.largest);
    std::swap(other_.on_first, factor_.on_first);
    std::swap(other_.pivots, pivots_);
    serves_.reset();
  }

  // The matrix of another attempt, and what came of it.
  struct Other {
    roz::Scaling scaling;
    Buffer<char> values;
    double largest = 0;
    bool on_first = false;
    roz::Pivots pivots;
  };

  Solver<I>& solver_;
  Factor<I>& factor_;
  const Attempt& attempt_;
  int32_t error_ = roz::kDone;
  PivotReport report_;
  roz::Pivots pivots_;
  std::optional<bool> serves_;  // once the factor has been tried out
  Other other_;
  int64_t bytes_ = 0;  // that it has
};

}  // namespace

template <class T, class I>
int32_t factorize_in_units(Solver<I>& solver, const Attempt& attempt, roz::Pivots& pivots) {
  return UnitSearch<T, I>(solver, attempt).run(pivots);
}

#define INSTANTIATE(p, T)                                                                 \
  template int32_t factorize_in_units<T>(Solver<int32_t>&, const Attempt&, roz::Pivots&); \
  template int32_t factorize_in_units<T>(Solver<int64_t>&, const Attempt&, roz::Pivots&);
DOD_FOR_EACH_TYPE(INSTANTIATE)

}  // namespace dod::cpds
