// Solves with a whole factor on all threads.
#include "src/roz/solve.hpp"

#include "core/service/buffer.hpp"
#include "src/service/team.hpp"

namespace dod::roz {

template <class T, class I>
int64_t solve(const SolveTask<T, I>& task) {
  const Supernodes<T, I>& f = task.factor;
  int64_t highest = 1;
  for (int64_t s = 0; s < f.nsuper; ++s) highest = std::max(highest, f.panel(s).l.rows);
  const auto work = allocate<T>(highest * task.x.columns);
  if (!work) return -2;

  run_team(int(std::min<int64_t>(task.threads, task.x.columns)), [&](Member me) {
    const Range share = me.share(task.x.columns);
    const Matrix<T> x = task.x.columns_of(share);
    const auto below = [&](const Panel<T, I>& panel) {
      return Matrix<T>{work.get() + highest * share.start, panel.below().rows, x.columns, highest};
    };
    for (int64_t s = 0; s < f.nsuper; ++s) {
      const Panel<T, I> panel = f.panel(s);
      const Matrix<T> own = x.rows_of({panel.first, panel.l.columns}), rest = below(panel);
      solve_diagonal_forward(task.kind, panel, own);
      OneThread::gemm(T(1), panel.below(), own, T(0), rest);
      f.each_run(s, f.columns(s).length, [&](int64_t from, int64_t to, int64_t length) {
        for (int64_t j = 0; j < x.columns; ++j) {
          for (int64_t i = 0; i < length; ++i) x(to + i, j) -= rest(from - panel.l.columns + i, j);
        }
      });
    }
    for (int64_t s = f.nsuper; s-- > 0;) {
      const Panel<T, I> panel = f.panel(s);
      const Matrix<T> own = x.rows_of({panel.first, panel.l.columns}), rest = below(panel);
      f.each_run(s, f.columns(s).length, [&](int64_t to, int64_t from, int64_t length) {
        for (int64_t j = 0; j < x.columns; ++j) {
          std::copy_n(x.at(from, j), length, rest.at(to - panel.l.columns, j));
        }
      });
      OneThread::gemm(T(-1), Operand<T>(panel.below(), task.kind.mirror()), rest, T(1), own);
      solve_diagonal_backward(task.kind, panel, own);
    }
  });
  return 0;
}

#define INSTANTIATE(p, T)                                    \
  template int64_t solve(const SolveTask<T, int32_t>& task); \
  template int64_t solve(const SolveTask<T, int64_t>& task);
DOD_FOR_EACH_TYPE(INSTANTIATE)

}  // namespace dod::roz
