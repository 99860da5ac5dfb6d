// Products with a matrix on all processes, where each of them has it.
#include <dod/cpds.h>

#include "src/cpds/mpi.hpp"
#include "src/cpds/solver.hpp"
#include "src/spblas/csr_product.hpp"
#include "src/spblas/partial_sums.hpp"

namespace dod::cpds {
namespace {

// The upper triangle stands for a symmetric or Hermitian matrix.
template <class T>
Variant variant_of(int64_t mtype) {
  // A negative odd type leaves -1, hence the comparison with 0. Of the even types, 6 and those of
  // real numbers are symmetric; -4 with complex numbers is Hermitian.
  if (mtype % 2 != 0) return {};
  const bool is_symmetric = kParts<T> == 1 || mtype == 6;
  return {is_symmetric ? Structure::kSymmetric : Structure::kHermitian, Part::kUpper};
}

// y = A x, of which each process finds what its rows of the matrix contribute.
template <class T, class I>
void multiply_by_rows(const Communicator& all, const Variant& variant, const Csr<T, I>& a, T* x,
                      T* y) {
  const auto rows_of_process = [&](int p) { return rows_of(a, {p, all.size()}); };
  // Only the row pointers move on. Values and columns stay whole because the pointers are offsets
  // into all of them.
  const auto some = [&](Range rows) {
    return Csr<T, I>{rows.length,          a.columns, a.val,  a.indx, a.pntrb + rows.start,
                     a.pntre + rows.start, a.base,    a.first};
  };
  const Range own = rows_of_process(all.rank());
  const Csr<T, I> part = some(own);
  const Dense<const T> from{x, a.columns, false, a.columns, 1};
  // Only process 0 needs to have `x` before; that of the others is overwritten.
  all.broadcast(x, a.columns);
  // With half of the matrix stored, an entry in row 2 and column 7 also adds to row 7, which may
  // belong to another process. So each process fills a `y` of full length, and the sum goes to
  // process 0.
  if (scatters(variant)) {
    scatter_product({part.entries(), is_scattered(part)}, from, T(0),
                    Dense<T>{y, a.rows, false, a.rows, 1},
                    [&](Worker worker, const Dense<const T>& b, const Dense<T>& sum, Range& reach) {
                      const Range rows = rows_of(part, worker);
                      // Row numbers must be those of the whole matrix, as the column numbers are:
                      // row 20 of a part that starts at 100 is row 120.
                      core::csr_scatter(a, variant, Range{own.start + rows.start, rows.length},
                                        T(1), b, sum, reach);
                    });
    return all.sum(y, a.rows, 0);
  }
  multiply<T, I>(variant, part, T(1), from, T(0),
                 {y + own.start, own.length, false, own.length, 1});
  if (!all.first()) return all.exchange(sent_to(0, y + own.start, own.length));
  for (int p = 1; p < all.size(); ++p) {
    const Range rows = rows_of_process(p);
    all.exchange(received_from(p, y + rows.start, rows.length));
  }
}

// The columns of a process other than the first have room for no more than these.
Range columns_of_process(int64_t count, int64_t rank, int64_t size) {
  // With 2 columns for 4 processes, the first two get one each and the others none.
  if (count < size) return {std::min(rank, count), rank < count};
  // The remainder goes to the processes from 1 on: 10 columns for 4 processes give the lengths 2,
  // 3, 3, 2 and the starts 0, 2, 5, 8.
  const int64_t each = count / size, more = count % size;
  return {rank * each + std::clamp<int64_t>(rank - 1, 0, more), each + (0 < rank && rank <= more)};
}

// Y = A X, of which each process finds some columns.
template <class T, class I>
void multiply_by_columns(const Communicator& all, const Variant& variant, const Csr<T, I>& a,
                         int64_t count, T* x, T* y) {
  const int64_t n = a.rows;
  const auto columns = [&](int p) { return columns_of_process(count, p, all.size()); };
  const int64_t own = columns(all.rank()).length;
  for (int p = 1; p < all.size() && all.first(); ++p) {
    all.exchange(sent_to(p, x + columns(p).start * n, columns(p).length * n));
  }
  // The others keep their columns at the front of `x` and `y`, not at their place in the whole, so
  // room for their own is enough. Both sides compute the same lengths, so the messages match.
  if (!all.first()) all.exchange(received_from(0, x, own * n));
  multiply<T, I>(variant, a, T(1), {x, n, false, n, own}, T(0), {y, n, false, n, own});
  if (!all.first()) return all.exchange(sent_to(0, y, own * n));
  for (int p = 1; p < all.size(); ++p) {
    all.exchange(received_from(p, y + columns(p).start * n, columns(p).length * n));
  }
}

template <class T, class I>
int32_t multiply_together(int64_t n, int64_t count, int64_t mtype, const I* ia, const I* ja,
                          const T* a, T* x, T* y, int32_t comm) {
  Communicator all;
  if (!connect(comm, all)) return roz::kBadInput;
  const Variant variant = variant_of<T>(mtype);
  const Csr<T, I> matrix{n, n, a, ja, ia, ia + 1, 1, 1};
  // A single column can't be dealt out by columns, so its work is split by rows.
  if (count == 1) {
    multiply_by_rows(all, variant, matrix, x, y);
  } else {
    multiply_by_columns(all, variant, matrix, count, x, y);
  }
  return roz::kDone;
}

}  // namespace
}  // namespace dod::cpds

// The unnamed arguments are not read; the outcome goes to `status`.
#define EXPORT_PRODUCT(name, I, T)                                                                \
  void dod_roz_##name##amuxy_czazive(I* status, const I* n, const I* nrhs, const I* mtype,        \
                                     const I*, const void*, const I* ia, const I* ja, const T* a, \
                                     T* x, T* y, T*, const int32_t* comm) {                       \
    *status = dod::cpds::multiply_together(*n, *nrhs, *mtype, ia, ja, a, x, y, *comm);            \
  }
#define EXPORT(p, I, R)   \
  EXPORT_PRODUCT(p, I, R) \
  EXPORT_PRODUCT(p##c_, I, std::complex<R>)
DOD_CPDS_FOR_EACH_COPY(EXPORT)
