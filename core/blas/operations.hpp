// The matrix operations of the BLAS on matrices as values, for algorithms that cut them into
// blocks: OneThread::gemm(T(-1), l, u, T(1), a.block(below, right)) calls the sequential kernel.
#pragma once

#include "core/blas/kernels.hpp"
#include "core/blas/matrix.hpp"
#include "core/service/arithmetic.hpp"

namespace dod {

// Routines<T> has the routines with their usual arguments.
template <template <class> class Routines>
struct Operations {
  // C = alpha A B + beta C.
  template <class T>
  static void gemm(Plain<T> alpha, const Operand<Plain<T>>& a, const Operand<Plain<T>>& b,
                   Plain<T> beta, const Matrix<T>& c) {
    Routines<T>::gemm(a.operation, b.operation, c.rows, c.columns, a.columns(), alpha,
                      a.stored.data, a.stored.ld, b.stored.data, b.stored.ld, beta, c.data, c.ld);
  }

  // C = alpha A B + beta C where A stands on the left, C = alpha B A + beta C on the right.
  template <class T>
  static void gemm(Side side, Plain<T> alpha, const Operand<Plain<T>>& a,
                   const Operand<Plain<T>>& b, Plain<T> beta, const Matrix<T>& c) {
    side == Side::kLeft ? gemm(alpha, a, b, beta, c) : gemm(alpha, b, a, beta, c);
  }

  // The same with a symmetric or Hermitian A, of which one triangle is stored.
  template <bool kHermitian, class T>
  static void symm(Side side, Triangle triangle, Plain<T> alpha, const Matrix<const Plain<T>>& a,
                   const Matrix<const Plain<T>>& b, Plain<T> beta, const Matrix<T>& c) {
    constexpr auto routine = [] {
      if constexpr (kHermitian) {
        return Routines<T>::hemm;
      } else {
        return Routines<T>::symm;
      }
    }();
    routine(side, triangle, c.rows, c.columns, alpha, a.data, a.ld, b.data, b.ld, beta, c.data,
            c.ld);
  }

  // C = alpha A B + beta C on one triangle of C.
  template <class T>
  static void gemmt(Triangle triangle, Plain<T> alpha, const Operand<Plain<T>>& a,
                    const Operand<Plain<T>>& b, Plain<T> beta, const Matrix<T>& c) {
    Routines<T>::gemmt(triangle, a.operation, b.operation, c.rows, a.columns(), alpha,
                       a.stored.data, a.stored.ld, b.stored.data, b.stored.ld, beta, c.data, c.ld);
  }

  // C = alpha A A^H + beta C on one triangle of C. A is plain or conjugated; for real numbers,
  // transposed.
  template <class T>
  static void herk(Triangle triangle, Real<T> alpha, const Operand<Plain<T>>& a, Real<T> beta,
                   const Matrix<T>& c) {
    Routines<T>::herk(triangle, a.operation, c.rows, a.columns(), alpha, a.stored.data, a.stored.ld,
                      beta, c.data, c.ld);
  }

  // B = alpha A^-1 B, or alpha B A^-1, with the stored triangle of A.
  template <class T>
  static void trsm(Side side, Triangle triangle, Diagonal diagonal, Plain<T> alpha,
                   const Operand<Plain<T>>& a, const Matrix<T>& b) {
    Routines<T>::trsm(side, triangle, a.operation, diagonal, b.rows, b.columns, alpha,
                      a.stored.data, a.stored.ld, b.data, b.ld);
  }

  // B = alpha A B, or alpha B A, with the stored triangle of A.
  template <class T>
  static void trmm(Side side, Triangle triangle, Diagonal diagonal, Plain<T> alpha,
                   const Operand<Plain<T>>& a, const Matrix<T>& b) {
    Routines<T>::trmm(side, triangle, a.operation, diagonal, b.rows, b.columns, alpha,
                      a.stored.data, a.stored.ld, b.data, b.ld);
  }
};

using OneThread = Operations<Kernels>;

}  // namespace dod
