// What is computed from a matrix and kept with it: its transpose, a row partition and the like.
#pragma once

#include <atomic>
#include <bit>
#include <cstdint>
#include <new>
#include <optional>
#include <utility>

#include "core/spblas/variant.hpp"

namespace dod::sparse {

// What a call makes of the stored lines of a matrix. Calls that come to the same have the same use:
// the product with the transpose of a CSC matrix is the plain product of its lines.
struct Use {
  Variant variant = {};
  bool whole_diagonal = false;  // diagonal blocks of a BSR matrix count as a whole

  bool operator==(const Use& other) const {
    return std::bit_cast<uint32_t>(variant) == std::bit_cast<uint32_t>(other.variant) &&
           whole_diagonal == other.whole_diagonal;
  }
};

// Each record is found by its type and the use that it serves; Use{} stands for all. Several
// threads may look for and make records at the same time.
class Derived {
 public:
  Derived() = default;
  Derived(Derived&& other) noexcept : first_(other.first_.exchange(nullptr)) {}
  Derived& operator=(Derived&& other) noexcept {
    if (this != &other) {
      clear();
      first_ = other.first_.exchange(nullptr);
    }
    return *this;
  }
  ~Derived() { clear(); }

  // The record, or null when nobody has made it.
  template <class Record>
  const Record* find(const Use& use = {}) const {
    return find<Record>(use, first_.load(std::memory_order_acquire), nullptr);
  }

  // The record, made where it is missing. make() returns std::optional<Record>: nothing without
  // memory, and so does get(). It runs without a lock; of two that do, the first one done stays.
  template <class Record, class Make>
  const Record* get(const Use& use, const Make& make) {
    Node* seen = first_.load(std::memory_order_acquire);
    if (const Record* kept = find<Record>(use, seen, nullptr)) return kept;
    Kept<Record>* node = nullptr;
    try {
      if (std::optional<Record> made = make()) node = new Kept<Record>(use, std::move(*made));
    } catch (const std::bad_alloc&) {
    }
    if (!node) return nullptr;
    for (Node* checked = seen;; checked = seen) {
      node->next = seen;
      if (first_.compare_exchange_strong(seen, node, std::memory_order_acq_rel)) break;
      if (const Record* earlier = find<Record>(use, seen, checked)) {
        delete node;
        return earlier;
      }
    }
    return &node->record;
  }

  // For those who change the matrix; nobody else may use it meanwhile. Records of the types named
  // stay: they hold nothing of it.
  template <class... Kept>
  void clear() {
    for (Node* node = first_.exchange(nullptr); node;) {
      Node* const next = node->next;
      if (((node->type == &kType<Kept>) || ...)) {
        node->next = first_;
        first_ = node;
      } else {
        delete node;
      }
      node = next;
    }
  }

 private:
  template <class Record>
  static constexpr char kType = 0;  // its address tells one type from another

  struct Node {
    const void* type;
    Use use;
    Node* next = nullptr;
    Node(const void* type, const Use& use) : type(type), use(use) {}
    virtual ~Node() = default;
  };
  template <class Record>
  struct Kept final : Node {
    Record record;
    Kept(const Use& use, Record&& made) : Node(&kType<Record>, use), record(std::move(made)) {}
  };

  template <class Record>
  static const Record* find(const Use& use, const Node* node, const Node* end) {
    for (; node != end; node = node->next) {
      if (node->type == &kType<Record> && node->use == use) {
        return &static_cast<const Kept<Record>*>(node)->record;
      }
    }
    return nullptr;
  }

  std::atomic<Node*> first_{nullptr};
};

}  // namespace dod::sparse
