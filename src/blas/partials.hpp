// Results that several threads compute as partial vectors and add up afterwards.
#pragma once

#include "core/service/arithmetic.hpp"
#include "core/service/buffer.hpp"
#include "src/service/team.hpp"

namespace dod {

template <class T>
class PartialVectors {
 public:
  // Room for count vectors; get() is null where there was none.
  PartialVectors(int64_t count, int64_t length)
      : length_(length),
        stride_((length + kLine - 1) / kLine * kLine),
        memory_(allocate<T>(count * stride_)) {}

  const T* get() const { return memory_.get(); }

  // A partial vector, all zeros.
  T* start(int64_t index) const { return start(index, {0, length_}); }

  // The same for one that several threads share, each with some elements of its own.
  T* start(int64_t index, Range own) const {
    T* const partial = memory_.get() + index * stride_;
    std::fill_n(partial + own.start, own.length, T{});
    return partial;
  }

  // y = beta y + the sum of the first count partial vectors, shared among the team once all of it
  // has arrived here. y is not read where beta is 0. The sum starts from the old element or ends
  // with it.
  void add_to(T beta, T* y, int64_t incy, int64_t count, bool start_from_old, Member member) const {
    member.meet();
    const Range share = balanced_range(length_, member.index, member.size);
    for (int64_t i = share.start; i < share.end(); ++i) {
      T& out = *Slice{i, 1, length_}.of(y, incy);
      const T old = beta == T{} ? T{} : scaled(beta, out);
      T sum = start_from_old ? old : T{};
      for (int64_t k = 0; k < count; ++k) sum += memory_[k * stride_ + i];
      out = start_from_old ? sum : old + sum;
    }
  }

 private:
  static constexpr int64_t kLine = 64 / sizeof(T);
  int64_t length_, stride_;
  Buffer<T> memory_;
};

}  // namespace dod
