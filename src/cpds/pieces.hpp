// Rows of which every process has some, in any ranges: the ways between these and process 0, which
// has them all.
#pragma once

#include <span>

#include "core/cpds/communicator.hpp"
#include "src/cpds/solver.hpp"

namespace dod::cpds {

// Rows from `first` on, and how many entries of a matrix they have.
struct Piece {
  int64_t first = 0, rows = 0, entries = 0;

  int64_t end() const { return first + rows; }
};

class Pieces {
 public:
  // Tells process 0 which rows everybody has: take(piece) says it for this process, or returns an
  // error. All return the worst one.
  template <class Take>
  int32_t find(const Communicator& all, const Take& take) {
    all_ = &all;
    const int32_t error = together(all, [&]() -> int32_t {
      if (all.first()) pieces_.resize(all.size());
      if (all.first()) messages_.resize(all.size());
      return take(own_);
    });
    if (error == roz::kDone) {
      collect(&own_, 1, [&](int p) { return std::span(&pieces_[p], 1); });
    }
    return error;
  }

  const Communicator& everybody() const { return *all_; }
  const Piece& own() const { return own_; }
  // On process 0: everybody's.
  const Array<Piece>& all() const { return pieces_; }

  // Brings elements of every process to where to(process) wants them on process 0.
  template <class T, class To>
  void collect(const T* own, int64_t count, const To& to) {
    if (!all_->first()) return all_->exchange(sent_to(0, own, count));
    for (int p = 1; p < all_->size(); ++p) {
      messages_[p] = received_from(p, to(p).data(), int64_t(to(p).size()));
    }
    all_->start(messages_.data() + 1, all_->size() - 1);
    std::copy_n(own, count, to(0).data());
    all_->finish(messages_.data() + 1, all_->size() - 1);
  }

  // Brings vectors of `width` numbers for each row to process 0. Rows of several processes are
  // added, or are those of the last one; rows of none are zero. All return the worst error.
  template <class R>
  int32_t collect_vectors(int64_t width, const Matrix<const R>& own, const Matrix<R>& whole,
                          bool adds = true) {
    Array<R> room;
    Array<int64_t> place;
    const int32_t error = together(*all_, [&] {
      place.assign(pieces_.size() + 1, 0);
      for (size_t p = 0; p < pieces_.size(); ++p) place[p + 1] = place[p] + pieces_[p].rows * width;
      room.resize(place.back());
      return roz::kDone;
    });
    for (int64_t j = 0; j < own.columns && error == roz::kDone; ++j) {
      collect(own.at(0, j), own_.rows * width,
              [&](int p) { return std::span(room.data() + place[p], pieces_[p].rows * width); });
      if (!all_->first()) continue;
      std::fill_n(whole.at(0, j), whole.rows, R(0));
      for (size_t p = 0; p < pieces_.size(); ++p) {
        R* const to = whole.at(pieces_[p].first * width, j);
        const R* const from = room.data() + place[p];
        for (int64_t i = 0; i < pieces_[p].rows * width; ++i)
          to[i] = adds ? to[i] + from[i] : from[i];
      }
    }
    return error;
  }

  // Gives everybody his rows of the vectors that process 0 has.
  template <class R>
  void deal_vectors(int64_t width, const Matrix<const R>& whole, const Matrix<R>& own) {
    for (int64_t j = 0; j < own.columns; ++j) {
      if (!all_->first()) {
        all_->exchange(received_from(0, own.at(0, j), own.rows));
        continue;
      }
      const auto part = [&](int p) { return whole.at(pieces_[p].first * width, j); };
      for (int p = 1; p < all_->size(); ++p) {
        messages_[p] = sent_to(p, part(p), pieces_[p].rows * width);
      }
      all_->start(messages_.data() + 1, all_->size() - 1);
      std::copy_n(part(0), own.rows, own.at(0, j));
      all_->finish(messages_.data() + 1, all_->size() - 1);
    }
  }

 private:
  const Communicator* all_ = nullptr;
  Piece own_;
  Array<Piece> pieces_;
  Array<Message> messages_;
};

}  // namespace dod::cpds
