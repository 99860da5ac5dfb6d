// Sparse matrices of three-dimensional grids and long chains, as the direct solvers take them.
#pragma once

#include <array>
#include <cmath>
#include <cstdint>
#include <map>
#include <vector>

namespace bench {

// Rows from 0; of symmetric matrices the upper triangle. mtype is that of dod_roz_zazive.
struct SparseMatrix {
  int64_t mtype = 2, n = 0;
  std::vector<int64_t> ia{0}, ja;
  std::vector<double> a;

  void add(int64_t column, double value) {
    ja.push_back(column);
    a.push_back(value);
  }
  void end_row() {
    ia.push_back(int64_t(ja.size()));
    ++n;
  }
};

// Calls row(node, neighbour(dx, dy, dz)) for the nodes of a grid; neighbour gives -1 outside it.
template <class Row>
void each_node(int64_t nodes, const Row& row) {
  for (int64_t z = 0; z < nodes; ++z) {
    for (int64_t y = 0; y < nodes; ++y) {
      for (int64_t x = 0; x < nodes; ++x) {
        const auto neighbour = [=](int64_t dx, int64_t dy, int64_t dz) -> int64_t {
          const std::array<int64_t, 3> place{x + dx, y + dy, z + dz};
          for (const int64_t p : place) {
            if (p < 0 || p >= nodes) return -1;
          }
          return place[0] + nodes * (place[1] + nodes * place[2]);
        };
        row(neighbour(0, 0, 0), neighbour);
      }
    }
  }
}

inline SparseMatrix laplacian(int64_t nodes) {
  SparseMatrix m;
  each_node(nodes, [&](int64_t node, const auto& neighbour) {
    m.add(node, 6);
    for (const int64_t j : {neighbour(1, 0, 0), neighbour(0, 1, 0), neighbour(0, 0, 1)}) {
      if (j >= 0) m.add(j, -1);
    }
    m.end_row();
  });
  return m;
}

// Three unknowns in each node, which its neighbours' share, as in mechanics.
inline SparseMatrix three_in_a_node(int64_t nodes) {
  SparseMatrix m;
  each_node(nodes, [&](int64_t node, const auto& neighbour) {
    for (int64_t i = 0; i < 3; ++i) {
      for (int64_t j = i; j < 3; ++j) m.add(3 * node + j, i == j ? 20 : 1);
      for (const int64_t other : {neighbour(1, 0, 0), neighbour(0, 1, 0), neighbour(0, 0, 1)}) {
        for (int64_t j = 0; other >= 0 && j < 3; ++j) m.add(3 * other + j, i == j ? -2 : -0.5);
      }
      m.end_row();
    }
  });
  return m;
}

// Diffusion with a wind along x, taken from where it comes.
inline SparseMatrix convection(int64_t nodes) {
  SparseMatrix m;
  m.mtype = 11;
  each_node(nodes, [&](int64_t node, const auto& neighbour) {
    const auto add = [&](int64_t column, double value) {
      if (column >= 0) m.add(column, value);
    };
    constexpr double kWind = 20;
    add(neighbour(0, 0, -1), -1);
    add(neighbour(0, -1, 0), -1);
    add(neighbour(-1, 0, 0), -1 - kWind);
    add(node, 6 + kWind);
    add(neighbour(1, 0, 0), -1);
    add(neighbour(0, 1, 0), -1);
    add(neighbour(0, 0, 1), -1);
    m.end_row();
  });
  return m;
}

// A slow flow: velocities on the faces of cells, which the pressure in the cells keeps free of
// sources. The pressures have no diagonal.
inline SparseMatrix stokes(int64_t nodes) {
  SparseMatrix m;
  m.mtype = -2;
  const int64_t cells = nodes * nodes * nodes;
  each_node(nodes, [&](int64_t node, const auto& neighbour) {
    for (int64_t direction = 0; direction < 3; ++direction) {
      std::map<int64_t, double> row{{4 * node + direction, 6}};
      for (const int64_t other : {neighbour(1, 0, 0), neighbour(0, 1, 0), neighbour(0, 0, 1)}) {
        if (other >= 0) row[4 * other + direction] = -1;
      }
      const int64_t next = neighbour(direction == 0, direction == 1, direction == 2);
      row[4 * node + 3] = 1;
      if (next >= 0) row[4 * next + 3] = -1;
      for (const auto& [column, value] : row) m.add(column, value);
      m.end_row();
    }
    // The pressure's level is free; one cell holds it.
    m.add(4 * node + 3, node == cells - 1 ? -1 : 0);
    m.end_row();
  });
  return m;
}

// Two fields with y'' = c^2 y by multiple shooting, and y given at both ends. The unknowns of a
// node are sums of both fields, and of their slopes.
inline SparseMatrix boundary_values(int64_t nodes) {
  constexpr double kSums[2][2] = {{2, 1}, {1, 1}}, kFields[2][2] = {{1, -1}, {-1, 2}};
  SparseMatrix m;
  m.mtype = 11;
  const auto give = [&](int64_t column) {
    m.add(column, 1);
    m.end_row();
  };
  give(0);
  give(2);
  for (int64_t i = 0; i < 4 * (nodes - 1); ++i) {
    const int64_t row = i % 4;
    for (int64_t column = 0; column < 4; ++column) {
      const int64_t derivatives = row % 2 - column % 2;
      double value = 0;
      for (int field = 0; field < 2; ++field) {
        const double c = 1 + field,
                     step = derivatives ? std::sinh(c) * std::pow(c, derivatives) : std::cosh(c);
        value -= kSums[row / 2][field] * step * kFields[field][column / 2];
      }
      m.add(i - row + column, value);
    }
    m.add(i + 4, 1);
    m.end_row();
  }
  give(4 * nodes - 4);
  give(4 * nodes - 2);
  return m;
}

}  // namespace bench
