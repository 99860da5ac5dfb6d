// A matrix with the arrays of its factor, as the steps of the solver take them: of every kind, of
// single elements, of blocks of one size and of blocks that vary. Entries are placed here by plain
// search, not by the library's analysis.
#pragma once

#include <dod/roz.h>

#include <numeric>

#include "core/roz/symbolic.hpp"
#include "tests/kit/gemm.hpp"
#include "tests/roz/matrix.hpp"

namespace test {

enum class Layout { kScalar, kFixed, kVariable };
enum class Shape { kSymmetric, kHermitian, kUnsymmetric };

struct FactorOptions {
  Shape shape = Shape::kSymmetric;
  Layout layout = Layout::kScalar;
  // How much larger than their rows the elements on the diagonal are; negative ones alternate. 0:
  // they are like all others.
  double dominance = 2;
  bool by_rows = false;  // blocks of the matrix, unless they vary
  bool scaled = false;
};

template <class T, class I>
struct FactorArrays {
  FactorOptions options;
  int64_t blocks, bs, order;
  dod::roz::Structure<I> structure;
  Vector<T> dense;  // the matrix in the factor's order, scaled, by columns

  std::vector<int64_t> xblk{1}, xlnzv{1}, xunz{1}, lindx_off;
  Vector<T> lnz, unz;
  std::vector<I> ipiv, jpiv, snode;

  // The matrix as its caller has it, and where its entries go.
  Vector<T> a;
  std::vector<I> ia{1}, avpos, iau{1}, arow, val_col, perm;
  std::vector<int64_t> apos, aposu, avoff;
  std::vector<Real<T>> scale;

  // The pattern of the blocks is that of m, a triangle, in the order of `elimination` if given.
  FactorArrays(const SparseMatrix<double>& m, FactorOptions options,
               const std::vector<int64_t>& elimination = {})
      : options(options), blocks(m.n) {
    const bool unsymmetric = options.shape == Shape::kUnsymmetric;
    const bool values_alone =
        options.layout == Layout::kScalar || (options.layout == Layout::kVariable && unsymmetric);
    bs = values_alone ? 1 : 3;
    analyse(m, elimination);
    lay_out();

    std::vector<std::pair<int64_t, int64_t>> entries;  // in the factor's order
    for (int64_t row = 0; row < m.n; ++row) {
      for (int64_t k = m.ia[row] - 1; k < m.ia[row + 1] - 1; ++k) {
        const int64_t i = structure.iperm[row], j = structure.iperm[m.ja[k] - 1];
        entries.push_back({i, j});
        if (unsymmetric && i != j) entries.push_back({j, i});
      }
    }
    fill_dense(entries);
    if (options.scaled) choose_scale();
    store(entries);
  }

  int64_t start(int64_t block) const { return xblk[block] - 1; }
  int64_t size(int64_t block) const { return xblk[block + 1] - xblk[block]; }
  T& at(int64_t i, int64_t j) { return dense[i + j * order]; }
  // The caller's value on the diagonal of one of his rows, if the matrix is symmetric and scalar.
  T& on_diagonal(int64_t row) { return a[avpos[ia[structure.iperm[row]] - 1] - 1]; }

  dod::roz::Supernodes<T, I> view() {
    auto f = structure.supernodes(lnz.data(), unz.data(), ipiv.data());
    f.bs = bs;
    f.jpiv = jpiv.data();
    f.xunz = xunz.data();
    if (options.layout == Layout::kVariable) {
      f.xlnzv = xlnzv.data();
      f.lindx_off = lindx_off.data();
      f.xblk = xblk.data();
    }
    return f;
  }

  // The largest element of A - L U, or A - L D L^T, in units of the rounding that products of such
  // factors bring. Supernodes from `end` on have not been factored, and take no part.
  double error(bool has_d, int64_t end) {
    const auto f = view();
    const bool lu = options.shape == Shape::kUnsymmetric;
    const bool conjugate = options.shape == Shape::kHermitian;
    std::vector<Wide<T>> rest(dense.begin(), dense.end());
    std::vector<double> bound(order * order, 0);
    for (int64_t s = 0; s < end; ++s) {
      if (f.columns(s).length == 0) continue;
      const auto panel = f.panel(s);
      const int64_t width = panel.l.columns;
      std::vector<int64_t> rows;  // of the matrix, in the panel's order
      f.each_run(s, 0, [&](int64_t, int64_t row, int64_t length) {
        for (int64_t i = 0; i < length; ++i) rows.push_back(row + i);
      });
      std::vector<int64_t> places(width);  // the diagonal block's rows before their interchanges
      std::iota(places.begin(), places.end(), 0);
      for (int64_t k = 0; k < width && (lu || has_d); ++k) {
        if (panel.ipiv[k] < 0) ++k;
        std::swap(places[k], places[std::abs(panel.ipiv[k]) - 1]);
      }
      const auto l = [&](int64_t i, int64_t k) -> Wide<T> {
        if (i < k) return 0;
        return i == k && (lu || has_d) ? Wide<T>(1) : Wide<T>(panel.l(i, k));
      };
      const auto d = [&](int64_t i, int64_t j) -> Wide<T> {
        if (i == j) return has_d ? Wide<T>(panel.l(i, i)) : Wide<T>(1);
        const int64_t k = std::min(i, j);
        if (!has_d || std::abs(i - j) > 1 || panel.ipiv[k] > 0 || !starts_pair(panel.ipiv, k)) {
          return 0;
        }
        return conj_if(conjugate && i < j, Wide<T>(panel.l(k, k + 1)));
      };
      const int64_t height = panel.l.rows;
      const auto row_of = [&](int64_t i) { return rows[i < width ? places[i] : i]; };
      for (int64_t j = 0; j < height; ++j) {
        std::vector<Wide<T>> right(width, 0);  // column j of U, or of D L^T
        std::vector<double> sizes(width, 0);
        for (int64_t k = 0; k < width; ++k) {
          if (lu) {
            right[k] = j >= width ? Wide<T>(panel.u(j - width, k))
                       : k <= j   ? Wide<T>(panel.l(k, j))
                                  : Wide<T>(0);
            sizes[k] = size_of(right[k]);
            continue;
          }
          for (int64_t i = std::max<int64_t>(k - 1, 0); i < std::min(k + 2, width); ++i) {
            right[k] += d(k, i) * conj_if(conjugate, l(j, i));
            sizes[k] += size_of(d(k, i)) * size_of(l(j, i));
          }
        }
        const int64_t column = lu ? rows[j] : row_of(j);
        for (int64_t i = 0; i < height; ++i) {
          const int64_t place = row_of(i) + column * order;
          for (int64_t k = 0; k < std::min(i + 1, width); ++k) {
            rest[place] = multiply_add(rest[place], -l(i, k), right[k]);
            bound[place] += size_of(l(i, k)) * sizes[k];
          }
        }
      }
    }
    const int64_t first = f.first_row(f.columns(end - 1).end());
    double worst = 0;
    for (int64_t j = 0; j < order; ++j) {
      for (int64_t i = 0; i < order; ++i) {
        if (i >= first && j >= first) continue;
        const double size = bound[i + j * order] + double(std::abs(at(i, j)));
        const double error = double(std::abs(rest[i + j * order])) / (size + 1e-30);
        worst = error <= worst ? worst : error;
      }
    }
    remainder.assign(rest.begin(), rest.end());
    return worst / (std::sqrt(double(order)) * std::numeric_limits<Real<T>>::epsilon());
  }
  std::vector<Wide<T>>
      remainder;  // of the last error(): the Schur complement where none is factored

  // Puts supernodes without columns before every third one, and behind the last.
  void insert_empty_supernodes() {
    const dod::roz::Structure<I> before = structure;
    auto& s = structure;
    for (auto* const numbers : {&s.xsuper, &s.nupd}) numbers->clear();
    for (auto* const places : {&s.xlindx, &s.xupd}) places->clear();
    std::vector<I> number;  // of each supernode, from 1
    const auto add = [&](int64_t k, bool empty) {
      s.xsuper.push_back(before.xsuper[k]);
      s.xlindx.push_back(before.xlindx[k]);
      s.nupd.push_back(empty ? I(0) : before.nupd[k]);
      s.xupd.push_back(before.xupd[k]);
    };
    for (int64_t k = 0; k < before.nsuper; ++k) {
      if (k % 3 == 0) add(k, true);
      add(k, false);
      number.push_back(I(s.xsuper.size()));
    }
    add(before.nsuper, true);
    s.nsuper = int64_t(s.xsuper.size());
    add(before.nsuper, true);  // where the last one ends
    for (I& source : s.updsn) source = number[source - 1];
    for (I& one : snode) one = number[one - 1];
  }

  // Makes this the factor of another matrix, like an incomplete one: every third row below a
  // diagonal block is missing, so that supernodes have rows which those above them don't.
  void forget_rows(bool has_d) {
    FactorArrays before = *this;
    const auto old = before.view();
    structure = {};
    std::vector<std::vector<int64_t>> kept(old.nsuper);  // places in the old lists
    for (int64_t s = 0, below = 0; s < old.nsuper; ++s) {
      dod::roz::Array<I> rows;
      for (int64_t k = 0; k < old.row_count(s); ++k) {
        if (k >= old.columns(s).length) {
          if (++below % 3 == 0) continue;
          rows.push_back(old.rows(s)[k] - 1);
        }
        kept[s].push_back(k);
      }
      structure.add_supernode(old.columns(s).length, 0, rows);
    }
    structure.n = blocks;
    xlnzv = xunz = {1};
    lay_out();
    ipiv = before.ipiv;
    jpiv = before.jpiv;
    const auto now = view();
    for (int64_t s = 0; s < old.nsuper; ++s) {
      const auto from = old.panel(s), to = now.panel(s);
      for (size_t k = 0; k < kept[s].size(); ++k) {
        const int64_t row = now.panel_row(s, k), old_row = old.panel_row(s, kept[s][k]);
        for (int64_t i = 0; i < size(now.rows(s)[k] - 1); ++i) {
          for (int64_t j = 0; j < to.l.columns; ++j) {
            to.l(row + i, j) = from.l(old_row + i, j);
            if (k < size_t(now.columns(s).length) || options.shape != Shape::kUnsymmetric) continue;
            to.u(row + i - to.l.columns, j) = from.u(old_row + i - to.l.columns, j);
          }
        }
      }
    }
    error(has_d, old.nsuper);
    for (size_t i = 0; i < dense.size(); ++i) dense[i] -= T(remainder[i]);
  }

 private:
  static double size_of(Wide<T> x) {
    return double(std::abs(std::real(x))) + double(std::abs(std::imag(x)));
  }

  static bool starts_pair(const I* ipiv, int64_t k) {
    int64_t first = 0;
    while (first < k) first += ipiv[first] < 0 ? 2 : 1;
    return first == k;
  }

  void analyse(const SparseMatrix<double>& m, const std::vector<int64_t>& elimination) {
    const std::vector<I> rows(m.ia.begin(), m.ia.end()), columns(m.ja.begin(), m.ja.end());
    const auto graph =
        dod::roz::graph_of(dod::roz::Pattern<I>{m.n, rows.data(), columns.data(), 1, true});
    dod::roz::Array<I> sequence(m.n);
    std::iota(sequence.begin(), sequence.end(), I(0));
    if (!elimination.empty()) std::copy(elimination.begin(), elimination.end(), sequence.begin());
    structure = dod::roz::find_structure(graph, std::move(sequence));
    for (const I row : structure.perm) perm.push_back(row + 1);
  }

  void lay_out() {
    xblk = {1};
    for (int64_t b = 0; b < blocks; ++b) {
      const int64_t vary = 1 + b % 4;
      xblk.push_back(xblk.back() + (options.layout == Layout::kVariable ? vary : bs));
    }
    order = start(blocks);
    lindx_off.clear();
    snode.clear();
    ipiv.assign(order, 0);
    jpiv.assign(order, 0);
    const auto& s = structure;
    for (int64_t k = 0; k < s.nsuper; ++k) {
      int64_t height = 0, width = 0;
      for (int64_t p = s.xlindx[k] - 1; p < s.xlindx[k + 1] - 1; ++p) {
        lindx_off.push_back(height);
        height += size(s.lindx[p] - 1);
      }
      for (int64_t b = s.xsuper[k] - 1; b < s.xsuper[k + 1] - 1; ++b) width += size(b);
      for (int64_t b = s.xsuper[k] - 1; b < s.xsuper[k + 1] - 1; ++b) {
        snode.push_back(I(k + 1));
        xlnzv.push_back(xlnzv.back() + height * size(b));
        // Blocks of one size are counted whole.
        const int64_t unit = options.layout == Layout::kVariable ? 1 : bs * bs;
        xunz.push_back(xunz.back() + (height - width) * size(b) / unit);
      }
    }
    lnz.assign(xlnzv.back(), T(NAN));
    unz.assign(xunz.back() * bs * bs, T(NAN));
  }

  void fill_dense(const std::vector<std::pair<int64_t, int64_t>>& entries) {
    dense.assign(order * order, T(0));
    std::mt19937_64 random(3);
    const bool unsymmetric = options.shape == Shape::kUnsymmetric;
    for (const auto& [row, column] : entries) {
      for (int64_t j = start(column); j < start(column + 1); ++j) {
        for (int64_t i = start(row); i < start(row + 1); ++i) {
          at(i, j) = random_value<T>(random);
          if (!unsymmetric) at(j, i) = conj_if(options.shape == Shape::kHermitian, at(i, j));
        }
      }
    }
    for (int64_t i = 0; i < order; ++i) {
      if (options.shape == Shape::kHermitian) at(i, i) = std::real(at(i, i));
      double sum = 1;
      for (int64_t j = 0; j < order; ++j) sum += std::abs(at(i, j));
      if (options.dominance == 0) continue;
      at(i, i) = Real<T>(std::abs(options.dominance) * sum);
      if (options.dominance < 0 && i % 3 == 0) at(i, i) = -at(i, i);
    }
  }

  void choose_scale() {
    const bool unsymmetric = options.shape == Shape::kUnsymmetric;
    for (int64_t i = 0; i < blocks * (unsymmetric ? 2 : 1); ++i) {
      scale.push_back(Real<T>(std::ldexp(1, int(i % 7) - 3)));
    }
  }

  // Places one value or block of the matrix; `from_row` and `from_column` say which.
  void store(const std::vector<std::pair<int64_t, int64_t>>& entries) {
    struct Entry {
      int64_t row, column;  // its place in the factor, whose part of U is to be transposed
      int64_t i, j;         // its place in the matrix
    };
    std::vector<std::vector<Entry>> lower(blocks), upper(blocks);
    for (const auto& [i, j] : entries) {
      const bool in_l = i >= j || snode[i] == snode[j];
      if (options.shape != Shape::kUnsymmetric) {
        auto& list = lower[std::min(i, j)];
        list.insert(i == j ? list.begin() : list.end(), {std::max(i, j), std::min(i, j), i, j});
      } else {
        (in_l ? lower[j] : upper[i]).push_back(in_l ? Entry{i, j, i, j} : Entry{j, i, i, j});
      }
    }
    const auto f = view();
    const bool by_rows = options.by_rows && options.layout != Layout::kVariable;
    const auto place = [&](const Entry& e, bool in_u) {
      const int64_t s = snode[e.column] - 1;
      const I* const rows = f.rows(s);
      const int64_t k = std::find(rows, rows + f.row_count(s), I(e.row + 1)) - rows;
      const auto panel = f.panel(s);
      const int64_t column = start(e.column) - panel.first;
      const bool mirrored = !in_u && options.shape != Shape::kUnsymmetric && e.i < e.j;
      const auto add = [&](int64_t position) {
        (in_u ? aposu : apos).push_back(mirrored ? -position : position);
        avpos.push_back(I(val_col.size()) + 1);
        arow.push_back(perm[in_u ? e.i : e.row]);
        val_col.push_back(perm[e.j]);
        avoff.push_back(int64_t(a.size()));
      };
      if (bs > 1) {
        const int64_t width = f.columns(s).length;
        add(in_u ? xunz[e.column] + k - width : structure.xlnz[e.column] + k);
        for (int64_t n = 0; n < size(e.i) * size(e.j); ++n) {
          const int64_t i = by_rows ? n / size(e.j) : n % size(e.i);
          const int64_t j = by_rows ? n % size(e.j) : n / size(e.i);
          const bool unread = options.shape != Shape::kUnsymmetric && e.i == e.j && i > j;
          a.push_back(unread ? T(77) : at(start(e.i) + i, start(e.j) + j));
        }
        return;
      }
      const int64_t from = f.panel_row(s, k) - (in_u ? panel.l.columns : 0);
      for (int64_t j = 0; j < size(e.column); ++j) {
        for (int64_t i = 0; i < size(e.row); ++i) {
          add(in_u ? panel.u.at(from + i, column + j) - unz.data() + 1
                   : panel.l.at(from + i, column + j) - lnz.data() + 1);
          a.push_back(in_u       ? at(start(e.i) + j, start(e.j) + i)
                      : mirrored ? at(start(e.i) + j, start(e.j) + i)
                                 : at(start(e.i) + i, start(e.j) + j));
        }
      }
    };
    for (const auto& column : lower) {
      for (const Entry& e : column) place(e, false);
      ia.push_back(I(apos.size()) + 1);
    }
    for (const auto& row : upper) {
      for (const Entry& e : row) place(e, true);
      iau.push_back(I(aposu.size()) + 1);
    }
    if (!options.scaled) return;
    const int64_t behind = options.shape == Shape::kUnsymmetric ? blocks : 0;
    for (int64_t column = 0; column < blocks; ++column) {
      for (int64_t row = 0; row < blocks; ++row) {
        const Real<T> factor = scale[behind + perm[row] - 1] * scale[perm[column] - 1];
        for (int64_t j = start(column); j < start(column + 1); ++j) {
          for (int64_t i = start(row); i < start(row + 1); ++i) at(i, j) *= factor;
        }
      }
    }
  }
};

}  // namespace test
