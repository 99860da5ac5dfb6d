// Small matrices like those of real programs: without good pivots on the diagonal, or with units
// many powers of ten apart.
#pragma once

#include <gtest/gtest.h>

#include <bit>
#include <functional>
#include <map>

#include "tests/roz/matrix.hpp"

namespace test {

// Entries by row and column; a symmetric matrix has those of its upper triangle.
struct HardMatrix {
  int64_t n;
  bool symmetric = true;
  std::map<std::pair<int64_t, int64_t>, double> entries = {};

  void add(int64_t i, int64_t j, double value) {
    if (symmetric && i > j) std::swap(i, j);
    entries[{i, j}] += value;
  }
  // Stores zeros on the diagonal, too.
  void add_diagonal(const std::function<double(int64_t)>& value) {
    for (int64_t i = 0; i < n; ++i) add(i, i, value(i));
  }
};

// Calls edge(i, j) for the neighbours in a lattice.
template <class Edge>
void each_edge(int64_t width, int64_t height, const Edge& edge) {
  for (int64_t i = 0; i < width * height; ++i) {
    if (i % width + 1 < width) edge(i, i + 1);
    if (i + width < width * height) edge(i, i + width);
  }
}

inline HardMatrix lattice(int64_t width, int64_t height, double link, double diagonal) {
  HardMatrix m{width * height};
  m.add_diagonal([=](int64_t i) { return i * 7 % 3 == 0 ? -diagonal : diagonal; });
  each_edge(width, height, [&](int64_t i, int64_t j) { m.add(i, j, link); });
  return m;
}

// A slow flow; stabilised, the pressures have a small diagonal.
inline HardMatrix flow(double stabilisation) {
  const auto given = stokes<double>(12);
  HardMatrix m{given.n};
  for (int64_t i = 0; i < m.n; ++i) {
    for (int64_t k = given.ia[i] - 1; k < given.ia[i + 1] - 1; ++k) {
      m.add(i, given.ja[k] - 1, given.a[k]);
    }
    if (i % 3 == 2) m.add(i, i, -stabilisation);
  }
  return m;
}

// An interior-point method's system: weights that go to zero or infinity, and constraints.
inline HardMatrix interior_point(double spread, double regularisation) {
  constexpr int64_t kVariables = 240, kConstraints = 90;
  HardMatrix m{kVariables + kConstraints};
  std::mt19937_64 random(5);
  for (int64_t i = 0; i < kVariables; ++i) {
    m.add(i, i, std::pow(spread, random_value<double>(random)));
  }
  for (int64_t i = 0; i + 1 < kVariables; i += 3) {
    m.add(i, i, 1), m.add(i + 1, i + 1, 1), m.add(i, i + 1, 0.5);
  }
  for (int64_t i = 0; i < kConstraints; ++i) {
    const int64_t row = kVariables + i;
    m.add(row, row, -regularisation);
    m.add(2 * i, row, 1);
    for (int k = 0; k < 3; ++k) {
      m.add(int64_t(random() % kVariables), row, random_value<double>(random));
    }
  }
  return m;
}

// The same at its end, with constraints that follow from each other but for a regularisation.
inline HardMatrix redundant(double spread, double regularisation) {
  constexpr int64_t kWidth = 5, kConstraints = kWidth * kWidth, kVariables = 2 * kConstraints;
  HardMatrix m{kVariables + kConstraints};
  std::mt19937_64 random(1);
  m.add_diagonal([&](int64_t i) {
    return i < kVariables ? -std::pow(spread, random_value<double>(random)) : regularisation;
  });
  const auto constrain = [&](int64_t i, int64_t variable) {
    m.add(variable, kVariables + i, 1);
    m.add(kVariables - 1 - variable, kVariables + i, 1);
  };
  for (int64_t i = 0; i < kConstraints; ++i) constrain(i, i);
  each_edge(kWidth, kWidth, [&](int64_t i, int64_t j) { constrain(i, j), constrain(j, i); });
  return m;
}

// Conductances of many sizes, and voltage sources, whose rows have no diagonal.
inline HardMatrix circuit(double spread) {
  constexpr int64_t kNodes = 200, kSources = 60;
  HardMatrix m{kNodes + kSources};
  std::mt19937_64 random(6);
  const auto connect = [&](int64_t i, int64_t j) {
    const double conductance = std::pow(spread, random_value<double>(random));
    m.add(i, i, conductance), m.add(j, j, conductance), m.add(i, j, -conductance);
  };
  m.add(0, 0, 1);
  for (int64_t i = 1; i < kNodes; ++i) {
    connect(i, i - 1);
    connect(i, i == 1 ? 2 : int64_t(random() % (i - 1)));
  }
  for (int64_t s = 0; s < kSources; ++s) {
    m.add(3 * s, kNodes + s, 1);
    if (s % 4) m.add(3 * s + 1, kNodes + s, -1);
  }
  return m;
}

// Two fields with units far apart, such as displacements and voltages.
inline HardMatrix two_fields(double apart) {
  constexpr int64_t kWidth = 13;
  HardMatrix m{2 * kWidth * kWidth};
  for (int field = 0; field < 2; ++field) {
    const double unit = field ? -1 / std::sqrt(apart) : std::sqrt(apart);
    for (int64_t i = 0; i < m.n / 2; ++i) m.add(2 * i + field, 2 * i + field, 4.1 * unit);
    each_edge(kWidth, kWidth,
              [&](int64_t i, int64_t j) { m.add(2 * i + field, 2 * j + field, -unit); });
  }
  each_edge(kWidth, kWidth, [&](int64_t i, int64_t j) { m.add(2 * i, 2 * j + 1, 0.7); });
  return m;
}

// Diffusion with a strong wind, by central differences; without diffusion it is skew-symmetric.
inline HardMatrix wind(double diffusion, double speed, double diagonal) {
  constexpr int64_t kWidth = 14, kHeight = 16;
  HardMatrix m{kWidth * kHeight, false};
  m.add_diagonal([=](int64_t) { return 4 * diffusion + diagonal; });
  each_edge(kWidth, kHeight, [&](int64_t i, int64_t j) {
    const double along = j == i + 1 ? speed : 0.6 * speed;
    m.add(i, j, along - diffusion);
    m.add(j, i, -along - diffusion);
  });
  return m;
}

// The same matrix with rows in units of their own, and columns in others. A symmetric one stays so.
// Units are powers of two, which leave it as singular as it is.
inline HardMatrix in_units(const HardMatrix& m, double spread) {
  std::mt19937_64 random(7);
  const auto units = [&] {
    std::vector<double> all(m.n);
    for (double& unit : all) {
      unit = std::exp2(std::round(std::log2(spread) * random_value<double>(random)));
    }
    return all;
  };
  const std::vector<double> of_rows = units(), of_columns = m.symmetric ? of_rows : units();
  HardMatrix scaled{m.n, m.symmetric};
  for (const auto& [place, value] : m.entries) {
    scaled.add(place.first, place.second, value * of_rows[place.first] * of_columns[place.second]);
  }
  return scaled;
}

inline HardMatrix whole(const HardMatrix& m) {
  HardMatrix all{m.n, false};
  for (const auto& [place, value] : m.entries) {
    all.entries[place] = all.entries[{place.second, place.first}] = value;
  }
  return all;
}

inline HardMatrix badly_scaled(double spread, bool symmetric) {
  HardMatrix m = lattice(15, 15, -1, 0);
  m.add_diagonal([](int64_t) { return 4; });
  return in_units(symmetric ? m : whole(m), std::sqrt(spread));
}

// Deflections and slopes of a thin beam that is held at one end. It bends as if its stiffness E I
// were the cube of an element's length.
inline HardMatrix beam(int64_t elements, double length) {
  HardMatrix m{2 * elements};
  const double h = length / double(elements);
  const double stiffness[4][4] = {{12, 6 * h, -12, 6 * h},
                                  {6 * h, 4 * h * h, -6 * h, 2 * h * h},
                                  {-12, -6 * h, 12, -6 * h},
                                  {6 * h, 2 * h * h, -6 * h, 4 * h * h}};
  for (int64_t e = 0; e < elements; ++e) {
    for (int64_t i = 0; i < 4; ++i) {
      for (int64_t j = i; j < 4; ++j) {
        if (2 * e + i >= 2) m.add(2 * e + i - 2, 2 * e + j - 2, stiffness[i][j]);
      }
    }
  }
  return m;
}

// x' = M x for 8 unknowns by multiple shooting with so many steps, and a condition for the sum of
// the first and the last x, or the same one twice. Eliminated in this order, values grow from step
// to step without a small pivot.
inline HardMatrix shooting(int64_t steps, bool twice) {
  constexpr int64_t kSize = 8;
  HardMatrix m{(steps + 1) * kSize, false};
  double step[kSize] = {};  // the matrix of a step has step[i ^ j] in row i and column j
  for (unsigned k = 0; k < kSize; ++k) {
    for (unsigned mode = 0; mode < kSize; ++mode) {
      const double rate = (mode % 2 ? -1 : 1) * (1 + mode / 2 * 0.5);
      step[k] += (std::popcount(k & mode) % 2 ? -1 : 1) * std::exp(0.5 * rate) / kSize;
    }
  }
  m.add_diagonal([](int64_t) { return 1; });
  for (int64_t i = 0; i < kSize; ++i) m.add(i, steps * kSize + i, 1);
  for (int64_t i = kSize; i < m.n; ++i) {
    for (int64_t j = 0; j < kSize; ++j)
      m.add(i, i / kSize * kSize - kSize + j, -step[i % kSize ^ j]);
  }
  if (twice) {
    m.entries.erase({1, 1}), m.entries.erase({1, steps * kSize + 1});
    m.add(1, 0, 1), m.add(1, steps * kSize, 1);
  }
  return m;
}

// Two fields with y'' = c^2 y by multiple shooting, and y given at both ends. From step to step,
// one part of each field grows 2 `growth` times, and the other one shrinks as much. The unknowns of
// a step are sums of both fields.
inline HardMatrix boundary_values(int64_t steps, int first_growth, int second_growth) {
  constexpr int kSums[2][2] = {{2, 1}, {1, 1}}, kFields[2][2] = {{1, -1}, {-1, 2}};
  HardMatrix m{4 * steps + 4, false};
  for (int64_t i = 0; i < 4; i += 2) m.add(i / 2, i, 1), m.add(m.n - 2 + i / 2, m.n - 4 + i, 1);
  for (int64_t i = 0; i < m.n - 4; ++i) {
    const int64_t row = i % 4, before = i - row;
    m.add(i + 2, i + 4, 1);
    for (int64_t column = 0; column < 4; ++column) {
      for (int field = 0; field < 2; ++field) {
        const int growth = field ? second_growth : first_growth,
                  step = growth + int(row % 2) - int(column % 2);  // whose determinant is 1
        m.add(i + 2, before + column, -kSums[row / 2][field] * step * kFields[field][column / 2]);
      }
    }
  }
  return m;
}

// Amplifiers in a row, from the last one to the first, whose number tells their gain.
template <class Gain>
HardMatrix amplifiers(int64_t count, const Gain& gain) {
  HardMatrix m{count, false};
  for (int64_t i = count - 1; i >= 0; --i) {
    m.add(count - 1 - i, i, 1);
    if (i > 0) m.add(count - 1 - i, i - 1, -gain(i));
  }
  return m;
}

// How likely a queue has each length, over how likely it is empty.
inline HardMatrix queue(double arriving, double leaving) {
  HardMatrix m{200, false};
  for (int64_t i = 0; i + 1 < m.n; ++i) {
    if (i > 0) m.add(i, i - 1, arriving);
    m.add(i, i, -arriving - (i > 0 ? leaving : 0));
    m.add(i, i + 1, leaving);
  }
  m.add(m.n - 1, 0, 1);
  return m;
}

// A row and column of zeros, or rows whose sums are all zero.
inline HardMatrix singular(bool empty_row) {
  HardMatrix m{12 * 12};
  const auto weight = [=](int64_t i) { return empty_row && i == 77 ? 0.0 : 1.0; };
  each_edge(12, 12, [&](int64_t i, int64_t j) {
    const double link = weight(i) * weight(j);
    m.add(i, i, link), m.add(j, j, link), m.add(i, j, -link);
  });
  if (empty_row) m.add(0, 0, 1);
  return m;
}

// Only just not singular. Rounding errors alone leave a visible residual.
inline HardMatrix almost_singular(double diagonal) {
  HardMatrix m = singular(false);
  m.add_diagonal([=](int64_t) { return diagonal; });
  return m;
}

inline HardMatrix with_nan() {
  HardMatrix m = lattice(8, 8, -1, 5);
  m.entries[{20, 21}] = NAN;
  return m;
}

struct HardCase {
  const char* name;
  // epsilon is that of the precision, from which the hardest sizes follow.
  HardMatrix (*make)(double epsilon);
  int64_t negative = -1;  // eigenvalues, where they are known
  bool solvable = true;
};
inline const HardCase kHardCases[] = {
    {"flow", [](double) { return flow(0); }, 144},
    {"stabilised flow", [](double epsilon) { return flow(std::sqrt(epsilon)); }, 144},
    {"interior point", [](double epsilon) { return interior_point(1 / std::sqrt(epsilon), 0); },
     90},
    {"regularised interior point",
     [](double epsilon) { return interior_point(1 / std::sqrt(epsilon), std::sqrt(epsilon)); }, 90},
    {"redundant constraints",
     [](double epsilon) { return redundant(1 / std::sqrt(epsilon), std::pow(epsilon, 0.55)); }, 50},
    {"circuit", [](double epsilon) { return circuit(std::pow(epsilon, -0.3)); }, 60},
    {"two fields", [](double epsilon) { return two_fields(0.02 / epsilon); }, 169},
    {"lattice with zeros", [](double) { return lattice(20, 21, -1, 0); }, 210},
    {"lattice with almost zeros",
     [](double epsilon) { return lattice(20, 21, -1, 1e7 * epsilon); }},
    {"large lattice with almost zeros",
     [](double epsilon) { return lattice(60, 61, -1, 5e6 * epsilon); }},
    {"badly scaled symmetric", [](double) { return badly_scaled(1e10, true); }, 0},
    {"badly scaled rows", [](double) { return badly_scaled(1e10, false); }},
    {"flow in many units",
     [](double epsilon) { return in_units(flow(0), std::pow(epsilon, -0.6)); }, 144},
    {"flow in units of rows and columns",
     [](double epsilon) { return in_units(whole(flow(0)), std::pow(epsilon, -0.6)); }},
    {"beam in units of rows and columns",
     [](double epsilon) { return in_units(whole(beam(60, 0.1)), std::pow(epsilon, -0.6)); }},
    {"central differences", [](double) { return wind(1, 1e3, 0); }},
    {"skew-symmetric", [](double epsilon) { return wind(0, 1, 1e7 * epsilon); }},
    {"multiple shooting", [](double) { return shooting(60, false); }},
    {"boundary values",
     [](double epsilon) {
       return epsilon < 1e-10 ? boundary_values(100, 10'000, 99'999) : boundary_values(40, 2, 9);
     }},
    {"almost singular", [](double epsilon) { return almost_singular(40 * epsilon); }, 0},
    {"empty row", [](double) { return singular(true); }, -1, false},
    {"rows without sum", [](double) { return singular(false); }, -1, false},
    {"singular in units of rows and columns",
     [](double epsilon) { return in_units(whole(singular(false)), std::pow(epsilon, -0.6)); }, -1,
     false},
    {"not a number", [](double) { return with_nan(); }, -1, false},
};

// The matrix for a type of dod_roz_zazive, or without rows if the type can't have it. Complex ones
// have the same eigenvalues as the real one or the same singular values.
template <class T, class I = int64_t>
SparseMatrix<T, I> matrix_of(const HardMatrix& hard, int mtype) {
  using M = SparseMatrix<T, I>;
  M m;
  m.shape = mtype == 6 || mtype == -2 ? M::kSymmetric : mtype == -4 ? M::kHermitian : M::kWhole;
  const bool whole = m.shape == M::kWhole;
  if (!whole && !hard.symmetric) return m;
  const auto phase = [](double angle) {
    if constexpr (is_complex<T>) return T(std::polar(Real<T>(1), Real<T>(angle)));
    return T(1);
  };
  std::map<std::pair<int64_t, int64_t>, T> entries;
  for (const auto& [place, value] : hard.entries) {
    const auto [i, j] = place;
    const double of_column = m.shape == M::kHermitian ? -1 : 1, size = value;
    const auto add = [&](int64_t row, int64_t column) {
      const double angle = double(row) + of_column * double(column);
      entries[{row, column}] = T(Real<T>(size)) * (angle == 0 ? T(1) : phase(angle));
    };
    add(i, j);
    if (whole && hard.symmetric) add(j, i);
  }
  m.n = hard.n;
  m.ia.assign(m.n + 1, 0);
  for (const auto& [place, value] : entries) {
    ++m.ia[place.first + 1];
    m.ja.push_back(I(place.second + 1));
    m.a.push_back(value);
  }
  m.ia[0] = 1;
  for (int64_t i = 0; i < m.n; ++i) m.ia[i + 1] += m.ia[i];
  return m;
}

// The largest |b - A x| of a row over the sizes of what it comes from; where these vanish, over
// what a row of its size could have.
template <class T, class I>
double backward_error(const SparseMatrix<T, I>& m, const T* x, const T* b) {
  std::vector<double> size(m.n), largest(m.n);
  double solution = 0;
  for (int64_t i = 0; i < m.n; ++i) solution = std::max(solution, double(std::abs(x[i])));
  m.each([&](int64_t i, int64_t j, Wide<T> value) {
    size[i] += double(std::abs(value)) * double(std::abs(x[j]));
    largest[i] = std::max(largest[i], double(std::abs(value)));
  });
  const auto product = m.times(x);
  double worst = 0;
  for (int64_t i = 0; i < m.n; ++i) {
    const double difference = double(std::abs(product[i] - Wide<T>(b[i])));
    const double rounding = 1000 * std::numeric_limits<Real<T>>::epsilon() * largest[i] * solution;
    const double scale = size[i] + double(std::abs(b[i]));
    const double error = difference / (scale > rounding ? scale : scale + largest[i] * solution);
    if (difference != 0 && !(error <= worst)) worst = error;
  }
  return worst;
}

template <class T, class I>
void expect_solved(const SparseMatrix<T, I>& m, const Vector<T>& x, const Vector<T>& b) {
  // For double precision 1e-11.
  const double most = 1e-11 / 0x1p-52 * std::numeric_limits<Real<T>>::epsilon();
  ASSERT_EQ(x.size(), b.size());
  for (size_t at = 0; at < b.size(); at += m.n) {
    ASSERT_LT(backward_error(m, &x[at], &b[at]), most) << "right-hand side " << at / m.n;
  }
}

// Calls check(matrix, b, solution) for chains. Some solutions are of one size, although others grow
// from step to step, and some do that themselves. Units that serve for the ones make a poor system
// of the others.
template <class Check>
void for_each_chain(const Check& check) {
  const auto with = [&]<class T>(const HardMatrix& hard, double gain, T) {
    const auto m = matrix_of<T>(hard, 11);
    SCOPED_TRACE(testing::Message()
                 << m.n << " rows, gain " << gain << ", " << sizeof(T) << " bytes");
    Vector<T> x(m.n);
    for (int64_t i = 0; i < m.n; ++i) x[i] = T(std::pow(gain, i) * double(1 + i % 3));
    const auto product = m.times(x.data());
    check(m, Vector<T>(product.begin(), product.end()), x);
  };
  for (const int64_t steps : {20, 40, 80, 400}) {
    with(boundary_values(steps, 2, 99), 1, double());
    with(boundary_values(steps, 9, 99), 1, double());
    with(boundary_values(steps, 2, 9), 1, float());
  }
  with(boundary_values(1000, 500, 900), 1, double());
  const auto twice = [](int64_t) { return 2.; };
  with(amplifiers(60, twice), 2, double());
  with(amplifiers(60, twice), 2, float());
  // A signal of 1 comes in at each of them.
  const auto amplify = [&](int64_t count, const auto& gain) {
    SCOPED_TRACE(testing::Message() << count << " amplifiers");
    Vector<double> x(count, 1);
    for (int64_t i = 1; i < count; ++i) x[i] += gain(i) * x[i - 1];
    check(matrix_of<double>(amplifiers(count, gain), 11), Vector<double>(count, 1), x);
  };
  amplify(60, twice);
  amplify(20, [](int64_t i) { return 4. * double(i); });
}
template <class T>
void expect_elements(const Vector<T>& x, const Vector<T>& expected) {
  for (size_t i = 0; i < x.size(); ++i) {
    ASSERT_NEAR(x[i] / expected[i], 1, sizeof(T) == 4 ? 1e-2 : 1e-8) << "element " << i;
  }
}

// Small whole numbers in units far apart. Beside the largest entries, the small ones look like
// rounding errors, without which the matrix would be singular.
constexpr int kUnitRows = 3;
struct UnitCase {
  int exponents[kUnitRows], rows[kUnitRows][kUnitRows];

  HardMatrix make(int times) const {
    HardMatrix hard{kUnitRows};
    for (int i = 0; i < kUnitRows; ++i) {
      for (int j = i; j < kUnitRows; ++j) {
        hard.add(i, j, std::ldexp(rows[i][j], times * (exponents[i] + exponents[j])));
      }
    }
    return hard;
  }
};
constexpr UnitCase kUnitCases[] = {{{-14, -15, 14}, {{2, 0, -3}, {0, 1, -2}, {-3, -2, 0}}},
                                   {{14, -16, -10}, {{0, 3, 1}, {3, 1, -1}, {1, -1, -3}}},
                                   {{7, -18, -17}, {{0, 2, -3}, {2, 1, -1}, {-3, -1, 1}}},
                                   {{-10, 12, -16}, {{3, -1, 3}, {-1, 0, -2}, {3, -2, 3}}},
                                   {{-20, -18, 20}, {{2, 3, 1}, {3, -3, 2}, {1, 2, 0}}}};

}  // namespace test
