// Routines that take every argument by its address, called with plain values:
//
//   constexpr ByValue gemm{dod_blas_dgemm};
//   gemm('N', 'T', m, n, k, 1, a, lda, b, ldb, 0, c, ldc);
//
// What is a matrix and what a number follows from the argument, its type from the routine's own.
#pragma once

#include <cstdint>
#include <type_traits>

namespace dod {

// An argument as the routine wants it: an address stays, a value is converted and lives until the
// call is over.
template <class P, class A>
struct Argument {
  static constexpr bool kAddress = std::is_convertible_v<A, P> && !std::is_arithmetic_v<A>;
  using Held = std::conditional_t<kAddress || !std::is_pointer_v<P>, P,
                                  std::remove_const_t<std::remove_pointer_t<P>>>;
  Held held;

  explicit Argument(const A& a) : held(static_cast<Held>(a)) {}
  operator P() const {
    if constexpr (std::is_same_v<Held, P>) {
      return held;
    } else {
      return &held;
    }
  }
};

template <class R, class... P>
struct ByValue {
  R (*routine)(P...);

  // The last argument of many LAPACK routines is the address of their info. Left out, it is
  // returned.
  template <class... A>
  auto operator()(const A&... a) const {
    if constexpr (sizeof...(A) + 1 == sizeof...(P)) {
      int64_t info = 0;
      call(a..., &info);
      return info;
    } else {
      return call(a...);
    }
  }

 private:
  template <class... A>
  R call(const A&... a) const {
    static_assert(sizeof...(A) == sizeof...(P), "wrong number of arguments");
    return routine(Argument<P, A>(a)...);
  }
};
template <class R, class... P>
ByValue(R (*)(P...)) -> ByValue<R, P...>;

}  // namespace dod
