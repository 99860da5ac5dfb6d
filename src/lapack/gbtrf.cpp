// Band LU with partial pivoting. One thread factors a panel of columns, all update the columns that
// its rows reach.
#include <dod/lapack.h>

#include <algorithm>

#include "core/lapack/kernels.hpp"
#include "core/service/buffer.hpp"
#include "src/lapack/arguments.hpp"
#include "src/service/team.hpp"

namespace dod {
namespace {

constexpr int64_t kStopped = -1002;

template <class T>
class BandLu {
 public:
  // work has room for four times (kl + block) x block elements: three panels, and what the band
  // does not hold of the columns that they reach.
  BandLu(int64_t m, int64_t n, int64_t kl, int64_t ku, T* ab, int64_t ldab, int64_t* ipiv,
         int64_t block, T* work)
      : m_(m),
        n_(n),
        kl_(kl),
        ku_(ku),
        band_(ab + kl + ku),
        ld_(ldab - 1),
        ipiv_(ipiv),
        block_(block),
        room_((kl + block) * block),
        panels_(work),
        far_(work + 3 * room_) {}

  // stop(columns) is asked after each panel, outside of all teams.
  template <class Stop>
  int64_t factor(int threads, Stop stop) {
    run_team(threads, [&](Member me) { clear_fill(me.share(n_)); });
    int64_t reached = 0;  // columns that the interchanges so far can have filled
    Step before{}, step = step_at(0), next;
    for (make_panel(step); step.width > 0; before = step, step = next) {
      const int64_t done = step.end();
      if (stop(done)) {
        store_panel(before);
        store_panel(step);
        return kStopped;
      }
      next = step_at(done);
      const int64_t lowest = *std::max_element(ipiv_ + step.j, ipiv_ + done);
      reached = std::min(n_, std::max(reached, step.j + lowest + ku_));
      update_all(threads, before, step, next, reached);
    }
    store_panel(before);
    return info_;
  }

 private:
  // Columns j to end(), the rows from j on that they can have entries in, and where the panel is
  // factored.
  struct Step {
    int64_t j, width, height;
    T* panel;
    int64_t end() const { return j + width; }
  };

  Step step_at(int64_t j) const {
    const int64_t width = std::min(block_, std::min(m_, n_) - j);
    return {j, width, std::min(kl_ + width, m_ - j), panels_ + j / block_ % 3 * room_};
  }

  void make_panel(const Step& step) {
    load_panel(step);
    const int64_t zero =
        Lapack<T>::getrf(step.height, step.width, step.panel, step.height, ipiv_ + step.j);
    if (zero && !info_) info_ = step.j + zero;
  }

  // Brings a panel to all columns that it reaches. So that nobody waits for the next panel, the
  // first thread sees to its columns and factors it meanwhile; the last one stores the panel
  // before.
  void update_all(int threads, const Step& before, const Step& step, const Step& next,
                  int64_t reached) {
    const int64_t others = std::min(next.end(), reached);
    const int64_t chunk = std::max<int64_t>(16, (reached - others) / (3 * threads));
    run_team(threads, [&](Member me) {
      if (me.index == 0 && next.width > 0) {
        update(step, step.end(), others);
        make_panel(next);
      }
      if (me.index == me.size - 1) store_panel(before);
      for (int64_t j; (j = others + me.next_part() * chunk) < reached;) {
        update(step, j, std::min(reached, j + chunk));
      }
    });
  }

  // A rectangle inside the band is a matrix with the leading dimension ld_.
  T* at(int64_t i, int64_t j) const { return band_ + i + j * ld_; }
  int64_t top(int64_t j) const { return std::max<int64_t>(0, j - kl_ - ku_); }

  void clear_fill(Range columns) {
    for (int64_t j = columns.start; j < columns.end(); ++j) {
      for (int64_t i = top(j); i < std::min(j - ku_, m_); ++i) *at(i, j) = T{};
    }
  }

  // The interchanges within a panel leave the band, so that it is factored in a place of its own.
  void load_panel(const Step& step) {
    for (int64_t c = 0; c < step.width; ++c) {
      T* const column = step.panel + c * step.height;
      T* const end =
          std::copy_n(at(step.j, step.j + c), std::min(step.height, c + kl_ + 1), column);
      std::fill(end, column + step.height, T{});
    }
  }

  // The multipliers of a column stand in the band as if later columns had not interchanged them.
  void store_panel(const Step& step) {
    for (int64_t c = step.width - 1; c >= 0; --c) {
      const int64_t row = ipiv_[step.j + c] - 1;
      ipiv_[step.j + c] += step.j;
      if (row != c) Kernels<T>::swap(c, step.panel + c, step.height, step.panel + row, step.height);
    }
    for (int64_t c = 0; c < step.width; ++c) {
      std::copy_n(step.panel + c * step.height, std::min(step.height, c + kl_ + 1),
                  at(step.j, step.j + c));
    }
  }

  void update(const Step& step, int64_t first, int64_t end) {
    const int64_t near = std::clamp(step.j + kl_ + ku_ + 1, first, end);
    update(step, near - first, at(step.j, first), ld_);
    if (near == end) return;
    // The upper rows of the columns beyond are zeros that the band does not hold.
    T* const copy = far_ + (near - (step.j + kl_ + ku_ + 1)) * step.height;
    for (int64_t j = near; j < end; ++j) {
      T* const column = copy + (j - near) * step.height;
      const int64_t absent = top(j) - step.j;
      std::fill_n(column, absent, T{});
      std::copy_n(at(top(j), j), step.height - absent, column + absent);
    }
    update(step, end - near, copy, step.height);
    for (int64_t j = near; j < end; ++j) {
      const int64_t absent = top(j) - step.j;
      std::copy_n(copy + (j - near) * step.height + absent, step.height - absent, at(top(j), j));
    }
  }

  // Applies the panel to columns whose row j stands at b.
  void update(const Step& step, int64_t columns, T* b, int64_t ldb) {
    Lapack<T>::laswp(columns, b, ldb, 1, step.width, ipiv_ + step.j, 1);
    Kernels<T>::trsm('L', 'L', 'N', 'U', step.width, columns, 1, step.panel, step.height, b, ldb);
    Kernels<T>::gemm('N', 'N', step.height - step.width, columns, step.width, -1,
                     step.panel + step.width, step.height, b, ldb, 1, b + step.width, ldb);
  }

  int64_t m_, n_, kl_, ku_;
  T* band_;
  int64_t ld_;
  int64_t* ipiv_;
  int64_t block_, room_;
  T *panels_, *far_;
  int64_t info_ = 0;
};

template <class T>
int64_t gbtrf(const RoutineName& name, int64_t m, int64_t n, int64_t kl, int64_t ku, T* ab,
              int64_t ldab, int64_t* ipiv) {
  if (m == 0 || n == 0) return 0;
  const auto stop = [&](int64_t done) {
    const int64_t thread = 0;
    return dod_serv_progress(&thread, &done, name.text, name.length) != 0;
  };
  const int64_t block = tuning(1, name, m, n);
  // Narrow bands and short matrices do not keep a second thread busy.
  const bool by_panels = kl >= block && std::min(m, n) >= 4 * block;
  const Buffer<T> work = by_panels ? allocate<T>(4 * (kl + block) * block) : nullptr;
  if (work) {
    const int threads = choose_for_long(
        [=] { return threads_for({.multiplications = double(block) * kl * (kl + ku)}); });
    return BandLu<T>(m, n, kl, ku, ab, ldab, ipiv, block, work.get()).factor(threads, stop);
  }
  const int64_t info = Lapack<T>::gbtrf(m, n, kl, ku, ab, ldab, ipiv);
  return stop(std::min(m, n)) ? kStopped : info;
}

}  // namespace
}  // namespace dod

#define EXPORT(p, T)                                                                       \
  void dod_lapack_##p##gbtrf(const int64_t* m, const int64_t* n, const int64_t* kl,        \
                             const int64_t* ku, T* ab, const int64_t* ldab, int64_t* ipiv, \
                             int64_t* info) {                                              \
    *info = dod::check_arguments(#p "gbtrf", {{1, *m >= 0},                                \
                                              {2, *n >= 0},                                \
                                              {3, *kl >= 0},                               \
                                              {4, *ku >= 0},                               \
                                              {6, *ldab >= 2 * *kl + *ku + 1}});           \
    if (*info == 0) *info = dod::gbtrf(#p "gbtrf", *m, *n, *kl, *ku, ab, *ldab, ipiv);     \
  }
DOD_FOR_EACH_TYPE(EXPORT)
