// What is made of a matrix and kept with it: other storages, schedules and the like.
//
// One rule says who keeps what, and until when. Records are made by those who may change a handle,
// and each of them begins with follow_values (prepare.hpp), which drops what was made of other
// values than the arrays have now. A call that only uses the handle finds what is there, and leaves
// nothing behind. So it follows the caller's arrays where nothing has been prepared, and the values
// of the last optimize where something has. What reads several forms of a matrix makes sure that
// all have values of one age.
#pragma once

#include <cstdint>
#include <memory>
#include <new>
#include <optional>
#include <utility>
#include <vector>

#include "core/spblas/variant.hpp"

namespace dod::sparse {

// What a call makes of the stored lines of a matrix. Calls that come to the same have the same use:
// the product with the transpose of a CSC matrix is the plain product of its lines.
struct Use {
  Variant variant = {};
  bool whole_diagonal = false;  // diagonal blocks of a BSR matrix count as a whole

  bool operator==(const Use&) const = default;
};

// Each record is found by its type and the use that it serves; Use{} stands for all. Copies share
// the records.
class Derived {
 public:
  // The record, or null when nobody has made it.
  template <class Record>
  const Record* find(const Use& use = {}) const {
    const Node* const node = look<Record>(use).get();
    return node ? &static_cast<const Kept<Record>*>(node)->record : nullptr;
  }

  // The same, or what make() returns for the length of a call, in own.
  template <class Record, class Make>
  const Record* find(const Use& use, std::optional<Record>& own, const Make& make) const {
    if (const Record* const kept = find<Record>(use)) return kept;
    own = make();
    return own ? &*own : nullptr;
  }

  // The record, made where it is missing. make() returns std::optional<Record>: nothing without
  // memory, and so does get().
  template <class Record, class Make>
  Record* get(const Use& use, const Make& make) {
    Node* node = look<Record>(use).get();
    try {
      if (!node) {
        std::optional<Record> made = make();
        if (!made) return nullptr;
        nodes_.push_back(std::make_shared<Kept<Record>>(use, std::move(*made)));
        node = nodes_.back().get();
      }
    } catch (const std::bad_alloc&) {
      return nullptr;
    }
    return &static_cast<Kept<Record>*>(node)->record;
  }

  // Puts a record in the place of the one that is there; copies keep theirs. False without memory.
  template <class Record>
  bool replace(const Use& use, const Record& record) {
    try {
      auto made = std::make_shared<Kept<Record>>(use, Record(record));
      nodes_.reserve(nodes_.size() + 1);
      const std::shared_ptr<Node> before = look<Record>(use);
      std::erase(nodes_, before);
      nodes_.push_back(std::move(made));
      return true;
    } catch (const std::bad_alloc&) {
      return false;
    }
  }

  // Whether these are the values that the records were made of.
  bool are_of(uint64_t values) const { return values == values_; }

  // Drops all records but those of the types named, unless they were made of the same values.
  template <class... Lasting>
  void follow(uint64_t values) {
    if (values == std::exchange(values_, values)) return;
    std::erase_if(nodes_,
                  [](const auto& node) { return !((node->type == &kType<Lasting>) || ...); });
  }

 private:
  template <class Record>
  static constexpr char kType = 0;  // its address tells one type from another

  struct Node {
    const void* type;
    Use use;
    Node(const void* type, const Use& use) : type(type), use(use) {}
    virtual ~Node() = default;
  };
  template <class Record>
  struct Kept final : Node {
    Record record;
    Kept(const Use& use, Record&& made) : Node(&kType<Record>, use), record(std::move(made)) {}
  };

  template <class Record>
  const std::shared_ptr<Node>& look(const Use& use) const {
    for (const auto& node : nodes_) {
      if (node->type == &kType<Record> && node->use == use) return node;
    }
    return none_;
  }

  inline static const std::shared_ptr<Node> none_;

  std::vector<std::shared_ptr<Node>> nodes_;
  uint64_t values_ = 0;  // tells those from others that the records were made of
};

}  // namespace dod::sparse
