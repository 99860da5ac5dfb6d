// The processes that solve one system together, and what they tell each other. Everything here is
// called by one thread of each of them; what isn't a message between two is called by all.
#pragma once

#include <algorithm>
#include <type_traits>
#include <utility>

#include "core/mpi/library.h"
#include "core/service/arithmetic.hpp"

namespace dod::cpds {

using Message = dod_mpi_message;

template <class T>
Message sent_to(int process, const T* data, int64_t count) {
  return {const_cast<T*>(data), count * int64_t(sizeof(T)), process, 1, 0};
}
template <class T>
Message received_from(int process, T* data, int64_t count) {
  return {data, count * int64_t(sizeof(T)), process, 0, 0};
}

// Without MPI, or with one process, nothing here does anything.
class Communicator {
 public:
  Communicator() = default;
  // The number of one that the library has made, which ends with this if it is owned.
  Communicator(const dod_mpi& mpi, int64_t number, bool owned)
      : mpi_(&mpi),
        number_(number),
        owned_(owned),
        rank_(mpi.rank(handle())),
        size_(mpi.size(handle())) {}
  Communicator(Communicator&& other) noexcept { *this = std::move(other); }
  Communicator& operator=(Communicator&& other) noexcept {
    std::swap(mpi_, other.mpi_);
    std::swap(number_, other.number_);
    std::swap(owned_, other.owned_);
    std::swap(rank_, other.rank_);
    std::swap(size_, other.size_);
    return *this;
  }
  // A program may end MPI before it releases its solver.
  ~Communicator() {
    if (owned_ && mpi_->running()) mpi_->release(handle());
  }

  // Tells copies of a program's communicators from each other.
  int64_t number() const { return number_; }
  int rank() const { return rank_; }
  int size() const { return size_; }
  bool first() const { return rank_ == 0; }

  // Those of the same color, in the order in which they stand here.
  Communicator split(int color) const {
    if (size_ == 1) return {};
    return {*mpi_, mpi_->split(handle(), color, rank_), true};
  }

  // Begins to send and receive. Between two processes, messages keep their order. They must stay
  // where they are until `finish` has returned.
  void start(Message* messages, int64_t count) const {
    if (count > 0) mpi_->start(handle(), messages, count);
  }
  void finish(Message* messages, int64_t count) const {
    if (count > 0) mpi_->finish(messages, count);
  }
  void exchange(Message message) const {
    start(&message, 1);
    finish(&message, 1);
  }

  template <class T>
  void broadcast(T* data, int64_t count, int root = 0) const {
    if (size_ > 1 && count > 0) {
      mpi_->broadcast(handle(), data, count * int64_t(sizeof(T)), root);
    }
  }

  // The sum over all processes replaces what everybody has, or what `root` has.
  template <class T>
  void sum(T* data, int64_t count, int root = kEverybody) const {
    reduce(data, count, DOD_MPI_SUM, root);
  }
  template <class T>
  void least(T* data, int64_t count) const {
    reduce(data, count, DOD_MPI_MIN, kEverybody);
  }
  template <class T>
  T least(T value) const {
    least(&value, 1);
    return value;
  }

 private:
  static constexpr int kEverybody = -1;

  int32_t handle() const { return int32_t(number_); }

  template <class T>
  void reduce(T* data, int64_t count, dod_mpi_operation operation, int root) const {
    if (size_ == 1 || count == 0) return;
    constexpr dod_mpi_type type = std::is_same_v<T, int32_t>       ? DOD_MPI_INT32
                                  : std::is_same_v<T, int64_t>     ? DOD_MPI_INT64
                                  : std::is_same_v<Real<T>, float> ? DOD_MPI_FLOAT
                                                                   : DOD_MPI_DOUBLE;
    static_assert(type != DOD_MPI_DOUBLE || std::is_same_v<Real<T>, double>);
    mpi_->reduce(handle(), data, count * kParts<T>, type, operation, root);
  }

  const dod_mpi* mpi_ = nullptr;
  int64_t number_ = -1;
  bool owned_ = false;
  int rank_ = 0, size_ = 1;
};

}  // namespace dod::cpds
