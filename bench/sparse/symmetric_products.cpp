// The symmetric products A A^T and R A R^T, against general products and GraphBLAS.
#include "bench/sparse/products.hpp"

namespace {

using bench::Make;

// A matrix and its transpose, as handles.
struct Pair {
  // Nothing destroys these handles, and copies of a Pair share them, so a lambda can capture one
  // by value.
  sparse_handle *matrix, *turned = nullptr;

  // The number of columns is passed in because a Matrix tells just its rows. The transpose is made
  // here, during preparation, and so stays out of the timing.
  Pair(bench::Matrix made, int64_t columns) : matrix(bench::handle_of(std::move(made), columns)) {
    dod_sparse_convert_csr_i8(matrix, DOD_SPARSE_TRANSPOSED, &turned);
  }
};

// Returns a new handle, which the caller has to destroy. It is null if the call stores none.
sparse_handle* product(const sparse_handle* a, const sparse_handle* b) {
  sparse_handle* c = nullptr;
  dod_sparse_spmm_i8(DOD_SPARSE_PLAIN, a, b, &c);
  return c;
}

// Three ways to A A^T for a square A: a routine that needs A alone, a general product with a
// transpose made beforehand, and GraphBLAS. Each timed run creates its result and frees it again.
std::vector<bench::Subject> rank_k(Make make) {
  std::vector<bench::Subject> all = {{"ours", "",
                                      [=](int64_t entries) -> std::function<void()> {
                                        bench::Matrix made = make(entries);
                                        // Read before the matrix is moved into the handle, and
                                        // used as its number of columns too.
                                        const int64_t n = made.rows();
                                        // The capture is evaluated once, when the subject is
                                        // prepared, so building the handle is not timed.
                                        return [a = bench::handle_of(std::move(made), n)] {
                                          sparse_handle* c = nullptr;
                                          dod_sparse_syrk_i8(DOD_SPARSE_PLAIN, a, &c);
                                          dod_sparse_destroy_i8(c);
                                        };
                                      }},
                                     {"general", "", [=](int64_t entries) -> std::function<void()> {
                                        bench::Matrix made = make(entries);
                                        const int64_t n = made.rows();
                                        return [a = Pair(std::move(made), n)] {
                                          // The inner call makes the product and the outer one
                                          // destroys it, so both are timed, as with syrk.
                                          dod_sparse_destroy_i8(product(a.matrix, a.turned));
                                        };
                                      }}};
#ifdef HAS_GRAPHBLAS
  all.push_back({"graphblas", bench::kGraphBlas, [=](int64_t entries) -> std::function<void()> {
                   const bench::Matrix made = make(entries);
                   const GrB_Matrix a = bench::graphblas_matrix(made, made.rows());
                   return [=, n = GrB_Index(made.rows())] {
                     GrB_Matrix c = bench::graphblas_matrix(n, n);
                     // The descriptor transposes the second factor, so passing a twice gives A A^T
                     // without a transposed matrix at hand.
                     PEER(GrB_mxm)
                     (c, nullptr, nullptr,
                      bench::graphblas_object<GrB_Semiring>("GrB_PLUS_TIMES_SEMIRING_FP64"), a, a,
                      bench::graphblas_object<GrB_Descriptor>("GrB_DESC_T1"));
                     // GraphBLAS may put work off; waiting forces the product to be finished
                     // within the timed run.
                     PEER(GrB_Matrix_wait)(c, GrB_MATERIALIZE);
                     PEER(GrB_Matrix_free)(&c);
                   };
                 }});
#endif
  return all;
}

// Has the triple product take A as symmetric, from its upper triangle with the stored diagonal.
constexpr sparse_descr kUpper{DOD_SPARSE_SYMMETRIC, DOD_SPARSE_UPPER, DOD_SPARSE_STORED};

// R A R^T with the restriction as R, which has one row for eight columns, rounded up: n = 20 gives
// rows of 8, 8 and 4 entries, and so a result of 3 by 3.
std::vector<bench::Subject> triple_products(Make make) {
  std::vector<bench::Subject> all = {{"ours", "",
                                      [=](int64_t entries) -> std::function<void()> {
                                        bench::Matrix made = make(entries);
                                        const int64_t n = made.rows();
                                        // Moving the matrix away does not disturb the second
                                        // capture, as the restriction is built from n alone.
                                        return [a = bench::handle_of(std::move(made), n),
                                                r = bench::handle_of(bench::restriction(n), n)] {
                                          sparse_handle* c = nullptr;
                                          dod_sparse_sypr_i8(DOD_SPARSE_PLAIN, r, a, kUpper, &c);
                                          dod_sparse_destroy_i8(c);
                                        };
                                      }},
                                     {"general", "", [=](int64_t entries) -> std::function<void()> {
                                        bench::Matrix made = make(entries);
                                        const int64_t n = made.rows();
                                        return [a = bench::handle_of(std::move(made), n),
                                                r = Pair(bench::restriction(n), n)] {
                                          // R A comes first and is already small in its rows,
                                          // about n / 8 by n. It needs a name because it must live
                                          // through the second product and be destroyed
                                          // afterwards.
                                          sparse_handle* const once = product(r.matrix, a);
                                          dod_sparse_destroy_i8(product(once, r.turned));
                                          dod_sparse_destroy_i8(once);
                                        };
                                      }}};
#ifdef HAS_GRAPHBLAS
  // Its transpose of R is also made during preparation, as for the general products.
  all.push_back(bench::graphblas_triple_product(make));
#endif
  return all;
}

// Numbers of entries, from which the makers derive the rows: random_rows turns 10,000 into 1,250
// rows of eight.
const std::vector<int64_t> sizes = {10'000, 1'000'000, 10'000'000};
// The triple product is not run on random_rows: it takes A as symmetric, and entries placed
// anywhere in their rows do not give that.
const bench::Comparison comparisons[] = {
    {"rank_k_poisson", sizes, rank_k(bench::poisson)},
    {"rank_k_banded", sizes, rank_k(bench::banded)},
    {"rank_k_random", sizes, rank_k(bench::random_rows)},
    {"symmetric_triple_product_poisson", sizes, triple_products(bench::poisson)}};

}  // namespace
