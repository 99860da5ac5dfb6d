// A vector for kernels that want its elements side by side.
#pragma once

#include "core/blas/kernels.hpp"
#include "core/service/buffer.hpp"

namespace dod {

// The caller's vector where it suits, else a copy; get() is null where there was no room for one.
template <class T>
class ContiguousVector {
 public:
  ContiguousVector(int64_t n, const T* x, int64_t incx) : vector_(x) {
    if (incx == 1) return;
    copy_ = allocate<T>(n);
    if (copy_) Kernels<T>::copy(n, x, incx, copy_.get(), 1);
    vector_ = copy_.get();
  }

  const T* get() const { return vector_; }

 private:
  const T* vector_;
  Buffer<T> copy_;
};

}  // namespace dod
