// Prepares a matrix for repeated products with a vector: rows that the threads can share, and the
// storage from which a product is likely the fastest.
#include <dod/sparse_mv.h>

#include "src/service/settings.hpp"
#include "src/sparse/entries.hpp"
#include "src/sparse/partition.hpp"
#include "src/sparse/prepare.hpp"
#include "src/sparse/sliced.hpp"
#include "src/sparse/use.hpp"

namespace dod::sparse {
namespace {

template <class T, class I>
Status make_storage(Matrix<T, I>& rows, Slicing slicing) {
  const Csr<T, I> csr = rows.csr();
  const auto keep = [&]<class Record>(std::optional<Record> (*make)(const Csr<T, I>&)) {
    return rows.derived.template get<Record>({}, [&] { return make(csr); }) ? kDone : kNoMemory;
  };
  switch (slicing) {
    case Slicing::kByRows:
      return keep(sliced<T, I, false>);
    case Slicing::kByDiagonals:
      return keep(sliced<T, I, true>);
    case Slicing::kNone:
      return keep(+[](const Csr<T, I>& csr) {
        // Later products may have more threads than there are now.
        const int processors = read_settings().logical_processors;
        const int parts = parts_of(csr, std::max(dod_serv_get_max_threads(), processors));
        return partition_of(csr.rows, parts, [&](int64_t i) { return csr.length(i); });
      });
  }
}

// Some numbers of expected calls stand for a storage.
std::optional<Slicing> named_slicing(int64_t count) {
  switch (count) {
    case DOD_SPARSE_IN_SLICES:
      return Slicing::kByRows;
    case DOD_SPARSE_IN_DIAGONAL_SLICES:
      return Slicing::kByDiagonals;
    case DOD_SPARSE_AS_IT_IS:
      return Slicing::kNone;
  }
  return std::nullopt;
}

}  // namespace

template <class T, class I>
Status prepare_mv(Matrix<T, I>& a, const Hint& hint, bool keeps_copies) {
  if (!a.has_values()) return kInvalid;
  if (a.format == Format::kBsr) return kDone;
  if (a.format == Format::kCoo) {
    Matrix<T, I>* const copy = get_csr_copy(a);
    return copy ? prepare_mv(*copy, hint, keeps_copies) : kNoMemory;
  }
  const Variant variant = use_of<T>(a.format, hint.operation, hint.meaning).variant;
  if (is_indirect(variant)) {
    if (mirrors(variant) && a.rows != a.columns) return kInvalid;
    if (!keeps_copies) return kDone;
  } else if (variant.structure != Structure::kGeneral) {
    return kDone;  // a triangle or a diagonal is walked through as it stands
  }
  Matrix<T, I>* const rows = get_rows(a, variant);
  if (!rows) return kNoMemory;

  // A hint that is given again may name another storage, or none any more.
  const auto named = keeps_copies ? named_slicing(hint.count) : Slicing::kNone;
  const ChosenSlicing* const before = rows->derived.template find<ChosenSlicing>();
  if (before && (named ? before->slicing == *named : !before->is_named)) return kDone;
  const Csr<T, I> csr = rows->csr();
  // A product with fewer entries is done before a kept storage pays: with 350 it takes 0.18 us, and
  // 0.25 us from slices.
  constexpr int64_t kFewEntries = 600;
  if (!named_slicing(hint.count) && !before && csr.entries() < kFewEntries) return kDone;
  const ChosenSlicing choice{named ? *named : best_slicing(csr), named.has_value()};
  const Status status = make_storage(*rows, choice.slicing);
  if (status) return status;
  // Prepared sweeps may share the record, but not the storage that it now names.
  return rows->derived.replace({}, choice) ? kDone : kNoMemory;
}

#define INSTANTIATE(w, I, p, T) template Status prepare_mv<T, I>(Matrix<T, I>&, const Hint&, bool);
DOD_FOR_EACH_TYPE_AND_INDEX(INSTANTIATE)

}  // namespace dod::sparse
