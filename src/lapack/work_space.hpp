// The work arrays of LAPACK's interfaces.
#pragma once

#include <dod/core/serv.h>

#include <cmath>
#include <complex>
#include <cstdint>
#include <limits>
#include <type_traits>

#include "core/service/arithmetic.hpp"
#include "core/service/buffer.hpp"

namespace dod {

// The length of a work array as its first element tells it: never less than the length.
template <class T>
T as_work_size(int64_t length) {
  if constexpr (std::is_same_v<Real<T>, float>) {
    return T(dod_serv_int2f_ceil(&length));
  } else {
    return T(dod_serv_int2d_ceil(&length));
  }
}

// The length that a kernel tells so. It may have been rounded down to fit into a number.
template <class T>
int64_t told_work_size(T first) {
  return int64_t(std::nextafter(std::real(first), std::numeric_limits<Real<T>>::infinity()));
}

// The caller's work array where it is long enough, otherwise memory of our own; null when that is
// short.
template <class T>
class WorkSpace {
 public:
  WorkSpace(T* work, int64_t length, int64_t needed)
      : own_(length < needed ? allocate<T>(needed) : nullptr),
        data_(length < needed ? own_.get() : work) {}
  T* get() const { return data_; }

 private:
  Buffer<T> own_;
  T* data_;
};

}  // namespace dod
