// One operand of every problem in a batch.
#pragma once

#include <cstdint>

namespace dod {

// Found by the number of its problem: through an array of addresses, or at equal distances.
template <class T>
class Batched {
 public:
  Batched(T* const* addresses) : addresses_(addresses) {}
  Batched(T* first, int64_t stride) : first_(first), stride_(stride) {}

  T* operator[](int64_t problem) const {
    return addresses_ ? addresses_[problem] : first_ + problem * stride_;
  }
  // The same counted from this problem on.
  Batched from(int64_t problem) const {
    Batched rest = *this;
    if (addresses_) {
      rest.addresses_ += problem;
    } else {
      rest.first_ += problem * stride_;
    }
    return rest;
  }

 private:
  T* const* addresses_ = nullptr;
  T* first_ = nullptr;
  int64_t stride_ = 0;
};

}  // namespace dod
