// The ways between the processes that a program's data lie on and process 0, where the solver takes
// them and leaves its results.
#include "src/cpds/input.hpp"

#include "src/cpds/assembler.hpp"
#include "src/cpds/mpi.hpp"

namespace dod::cpds {
namespace {

// Takes the rows that this process has.
template <class I>
int32_t take_rows(int64_t n, const I* vazav, Piece& piece) {
  // Both ends count from 1 and belong to the range: rows 3 to 7 give first = 2 and rows = 5.
  const int64_t first = vazav[kFirstRow], last = vazav[kLastRow];
  // A range that ends before it begins, such as 5 to 4, means that this process has no rows. That
  // is no error and leaves the piece as it was.
  if (last < first) return roz::kDone;
  if (first < 1 || last > n) return roz::kBadInput;
  piece.first = first - 1;
  piece.rows = last - first + 1;
  return roz::kDone;
}

// Counts the entries of a matrix that it has there.
template <class I>
int32_t take_entries(const I* ia, const I* ja, Piece& piece) {
  // Without rows the arrays are not looked at, and so a process that takes no part may pass null
  // for them.
  if (piece.rows == 0) return roz::kDone;
  // A row has rows + 1 bounds with its successors. Ascending bounds rule out rows of negative
  // length, and with them a negative count of entries.
  if (!ia || !std::is_sorted(ia, ia + piece.rows + 1)) return roz::kBadInput;
  // The difference is the same whether the bounds count from 0 or from 1: 1, 3, 6 and 0, 2, 5 both
  // give 5 entries.
  piece.entries = ia[piece.rows] - ia[0];
  return ja || piece.entries == 0 ? roz::kDone : roz::kBadInput;
}

// Whether this process has the arrays of a solve.
template <class I>
bool has_vectors(const roz::Call<I>& call, bool first, const Piece& own) {
  const I places = call.vazav[kPlaces];
  // Where the solution ends up: over the right-hand sides if solved in place, otherwise in x.
  const void* const target = call.vazav[roz::kInPlace] == 1 ? call.b : call.x;
  // Results go to every process, to the first one alone, or to those that own rows. Only a process
  // that gets some needs a target, while b is needed wherever there are rows.
  const bool gets = places == kToAll || (places == kToFirst ? first : own.rows > 0);
  return (call.b || own.rows == 0) && (target || !gets);
}

// Assembles the matrix from all pieces and points whole.call at the result. The values are handled
// as real numbers, width of them for each entry, so that complex matrices need no code of their
// own.
template <class R, class I>
int32_t gather_matrix(const roz::Call<I>& call, const Solver<I>& solver, int width, bool analysed,
                      Gathered<I>& whole) {
  const int64_t base = call.vazav[roz::kFromZero] == 1 ? 0 : 1;
  Assembled<R, I> matrix;
  int32_t error = Assembler<R, I>(whole.pieces, width)
                      .run(call.n, base, call.ia, call.ja, static_cast<const R*>(call.a), matrix);
  if (error != roz::kDone) return error;
  if (analysed) {
    // The values must come in the order in which the analysis found them.
    const auto same = [=](I own, I given) { return own == given - base; };
    // Only the first process compares, since it holds the pattern; the others answer kDone. The
    // solver's pattern counts from 0: with base 1, a given column 5 matches its 4. Columns are
    // compared only once the row starts agree.
    error = together(solver.everybody(), [&] {
      const bool known = !solver.everybody().first() ||
                         (std::equal(solver.ia.begin(), solver.ia.end(), matrix.ia.get(), same) &&
                          std::equal(solver.ja.begin(), solver.ja.end(), matrix.ja.get(), same));
      return known ? roz::kDone : roz::kBadInput;
    });
  }
  // The arrays now belong to whole, and the pointers in whole.call lead into them. So whole has to
  // live as long as the solver uses that call.
  whole.ia = std::move(matrix.ia);
  whole.ja = std::move(matrix.ja);
  whole.a.reset(reinterpret_cast<char*>(matrix.a.release()));
  whole.call.ia = whole.ia.get();
  whole.call.ja = whole.ja.get();
  whole.call.a = whole.a.get();
  return error;
}

// Views an array as columns that follow each other without gaps: column j begins at j * rows.
template <class R>
Matrix<R> vectors(void* data, int64_t rows, int64_t count) {
  return {static_cast<R*>(data), rows, count, rows};
}

// Collects the right-hand sides and, where needed, the solutions. Rows are counted in real numbers
// here, so a complex vector is one with twice as many rows.
template <class R, class I>
int32_t gather_vectors(const roz::Call<I>& call, const Solver<I>& solver, int width,
                       bool has_solutions, Gathered<I>& whole) {
  const bool in_place = call.vazav[roz::kInPlace] == 1;
  // Room for whole solutions is needed only if their owners are to get them in x. In the other
  // cases they go to b, or straight into the caller's x.
  const bool has_x = call.vazav[kPlaces] == kToOwners && !in_place;
  const int64_t rows = call.n * width, own = whole.pieces.own().rows * width;
  int32_t error = together(solver.everybody(), [&] {
    // Only the first process needs real room: n = 1000, width 2 and 3 right-hand sides of double
    // make 6000 numbers, or 48000 bytes, for each array.
    const int64_t count = solver.everybody().first() ? rows * call.nrhs : 0;
    whole.b = allocate<char>(count * sizeof(R));
    if (has_x) whole.x = allocate<char>(count * sizeof(R));
    return whole.b && (whole.x || !has_x) ? roz::kDone : roz::kNoMemory;
  });
  const auto collect = [&](void* from, void* to, bool adds) {
    return whole.pieces.template collect_vectors<R>(width, vectors<R>(from, own, call.nrhs),
                                                    vectors<R>(to, rows, call.nrhs), adds);
  };
  if (error == roz::kDone) error = collect(call.b, whole.b.get(), true);
  whole.call.b = whole.b.get();
  // whole.call.x is still the caller's pointer here, which distribute() later recognizes as its
  // own target.
  if (!has_x) return error;
  // Where only marked rows are solved for, the others keep what they have.
  const I part = call.vazav[roz::kPartial];
  if (error == roz::kDone && (has_solutions || part == 1 || part == 3)) {
    error = collect(call.x, whole.x.get(), false);
  }
  whole.call.x = whole.x.get();
  return error;
}

// Calls work(R(), width) with the real numbers that a solver's elements consist of.
template <class I, class Work>
auto with_parts(const Solver<I>& solver, const Work& work) {
  // The arguments R() and T only carry types. An element of complex double leads to work(double(),
  // 2), one of double to work(double(), 1).
  return with_element(solver, [&]<class T>(T) { return work(Real<T>(), kParts<T>); });
}

}  // namespace

// Prepares the call that the solver is to see. The pieces must be found first, as both the matrix
// and the vectors are gathered by them, and distribute() uses them again after the solve.
template <class I>
int32_t gather(const roz::Phases& phases, const roz::Call<I>& call, const Solver<I>& solver,
               Gathered<I>& whole, bool has_solutions) {
  whole.call = call;
  // Nothing is distributed then, and the solver works on the caller's own arrays through the
  // copied call.
  if (call.vazav[kPlaces] == 0) return roz::kDone;
  const Communicator& all = solver.everybody();
  // A call that only solves gathers no matrix, and so its ia and ja are not checked either.
  const bool reads = phases.first == 1 || phases.factorizes();
  const bool solves = phases.solves() && call.nrhs > 0;
  const int32_t error = whole.pieces.find(all, [&](Piece& own) {
    int32_t error = take_rows(call.n, call.vazav, own);
    if (error == roz::kDone && reads) error = take_entries(call.ia, call.ja, own);
    const bool possible = !solves || has_vectors(call, all.first(), own);
    return possible ? error : int32_t(roz::kBadInput);
  });
  if (error != roz::kDone) return error;
  return with_parts(solver, [&]<class R>(R, int width) {
    int32_t error = roz::kDone;
    // A first phase above 1 means that the analysis was done by an earlier call, whose pattern
    // this matrix has to match.
    if (reads) error = gather_matrix<R>(call, solver, width, phases.first > 1, whole);
    if (solves && error == roz::kDone)
      error = gather_vectors<R>(call, solver, width, has_solutions, whole);
    return error;
  });
}

// Brings the results from where the solver left them to where the caller wants them. It needs the
// pieces and pointers that gather() put into whole, and the same call.
template <class I>
void distribute(Gathered<I>& whole, const Solver<I>& solver, const roz::Call<I>& call) {
  const I places = call.vazav[kPlaces];
  if (places == 0 || call.nrhs == 0) return;
  const bool in_place = call.vazav[roz::kInPlace] == 1;
  void* const from = in_place ? whole.call.b : whole.call.x;
  void* const to = in_place ? call.b : call.x;
  const Communicator& all = solver.everybody();
  with_parts(solver, [&]<class R>(R, int width) {
    const int64_t rows = call.n * width, own = whole.pieces.own().rows * width;
    if (places == kToOwners) {
      return whole.pieces.template deal_vectors<R>(width, vectors<R>(from, rows, call.nrhs),
                                                   vectors<R>(to, own, call.nrhs));
    }
    const int64_t count = rows * call.nrhs;
    // The two are equal if the solver wrote into the caller's x itself. Solved in place, the
    // result lies in the gathered b and has to be copied.
    if (all.first() && from != to) std::copy_n(static_cast<R*>(from), count, static_cast<R*>(to));
    // Here each process passes an array for the whole solution, not just for its own rows.
    if (places == kToAll) all.broadcast(static_cast<R*>(to), count);
  });
}

// The templates are defined in this source file, so other files can link to them only if they are
// instantiated here for each index type.
#define INSTANTIATE(p, I)                                                                          \
  template int32_t gather(const roz::Phases&, const roz::Call<I>&, const Solver<I>&, Gathered<I>&, \
                          bool);                                                                   \
  template void distribute(Gathered<I>&, const Solver<I>&, const roz::Call<I>&);
DOD_ROZ_FOR_EACH_WIDTH(INSTANTIATE)

// ---- The same ways for callers

namespace {

// How many real numbers make up a value: 2 for the listed matrix types, 1 for any other number. So
// 6 gives 2 and 11 gives 1.
constexpr int parts_of(int64_t mtype) {
  constexpr int64_t kComplex[] = {-4, 3, 4, 6, 13};
  return std::count(std::begin(kComplex), std::end(kComplex), mtype) > 0 ? 2 : 1;
}

// The rows and columns of a block.
template <class I>
int64_t block_of(const I* vazav) {
  // Zero or a negative size counts as blocks of 1, that is, as a matrix without blocks.
  return std::max<int64_t>(vazav[roz::kBlocks], 1);
}

// Makes a matrix count from 1. Blocks whose rows follow each other then have columns that do.
template <class R, class I>
void count_from_one(int64_t n, int64_t block, int parts, const Assembled<R, I>& matrix) {
  const int64_t size = block * block * parts;
  // The count of entries is read while ia still counts from 0, which is why ia is changed last.
  // Each thread changes only the columns and values of its own slice.
  split(matrix.ia[n], thread_count(), [&](Slice entries) {
    for (int64_t k = entries.start; k < entries.start + entries.length; ++k) {
      ++matrix.ja[k];
      R* const values = matrix.a.get() + k * size;
      for (int64_t i = 0; i < block && matrix.a; ++i) {
        for (int64_t j = 0; j < i; ++j) {
          // Transposes the block in place by swapping each value below the diagonal with its
          // mirror image. In a block of 2, i = 1 and j = 0 swap values 2 and 1. The parts of a
          // complex value move together.
          std::swap_ranges(values + (i * block + j) * parts, values + (i * block + j + 1) * parts,
                           values + (j * block + i) * parts);
        }
      }
    }
  });
  // Includes the bound behind the last row, so n + 1 numbers change.
  for (int64_t i = 0; i <= n; ++i) ++matrix.ia[i];
}

// Assembles the pieces into one matrix on the first process, which hands the three arrays over to
// the caller. On the others, and after an error, the output pointers stay untouched.
template <class R, class I>
int32_t assemble_matrix(int64_t n, int64_t mtype, const I* vazav, const I* ia, const I* ja,
                        const R* a, I** ia_full, I** ja_full, R** a_full, int32_t comm) {
  Communicator all;
  if (!connect(comm, all)) return roz::kBadInput;
  const int64_t base = vazav[roz::kFromZero] == 1 ? 0 : 1, block = block_of(vazav);
  const int parts = parts_of(mtype);
  Pieces pieces;
  int32_t error = pieces.find(all, [&](Piece& own) {
    int32_t error = take_rows(n, vazav, own);
    if (error == roz::kDone) error = take_entries(ia, ja, own);
    // Returns before the pattern is looked at, as ia and ja may be null if there are no entries.
    if (error != roz::kDone || own.entries == 0) return error;
    // Equal entries meet only where columns ascend.
    const bool ascends = roz::Pattern<I>{own.rows, ia, ja, ia[0], false}.ascends();
    return ascends ? int32_t(roz::kDone) : int32_t(roz::kBadInput);
  });
  if (error != roz::kDone) return error;
  Assembled<R, I> matrix;
  // An entry is a whole block: of size 3 and complex, it has 3 * 3 * 2 = 18 real numbers.
  error = Assembler<R, I>(pieces, block * block * parts).run(n, base, ia, ja, a, matrix);
  if (error != roz::kDone || !all.first()) return error;
  // The result always counts from 1. Input that does so already keeps the order within its blocks.
  if (base == 0) count_from_one(n, block, parts, matrix);
  *ia_full = matrix.ia.release();
  *ja_full = matrix.ja.release();
  *a_full = matrix.a.release();
  return error;
}

template <class R, class I>
int32_t assemble_right_hand_sides(int64_t n, int64_t nrhs, int64_t mtype, const I* vazav,
                                  const R* own, R** full, int32_t comm) {
  Communicator all;
  if (!connect(comm, all)) return roz::kBadInput;
  // A row of blocks stands for this many real numbers in a vector: 6 for complex blocks of 3.
  const int64_t width = block_of(vazav) * parts_of(mtype), rows = n * width;
  nrhs = std::max<int64_t>(nrhs, 0);
  Pieces pieces;
  Buffer<R> whole;
  int32_t error = pieces.find(all, [&](Piece& own) {
    // Allocating inside the callback makes a lack of memory part of what find() returns, before
    // any vectors are collected.
    if (all.first()) whole = allocate<R>(rows * nrhs);
    return whole || !all.first() ? take_rows(n, vazav, own) : roz::kNoMemory;
  });
  if (error != roz::kDone) return error;
  const int64_t own_rows = pieces.own().rows * width;
  error = pieces.collect_vectors<R>(width, {own, own_rows, nrhs, own_rows},
                                    {whole.get(), rows, nrhs, rows});
  // Ownership passes to the caller only on success; otherwise whole frees the memory on return.
  if (error == roz::kDone && all.first()) *full = whole.release();
  return error;
}

// The reverse of assemble_right_hand_sides(): the same pieces and widths, but each process
// receives its rows of the full solution in an array of its own.
template <class R, class I>
int32_t deal_solution(int64_t n, int64_t nrhs, int64_t mtype, const I* vazav, const R* full, R* own,
                      int32_t comm) {
  Communicator all;
  if (!connect(comm, all)) return roz::kBadInput;
  const int64_t width = block_of(vazav) * parts_of(mtype), rows = n * width;
  Pieces pieces;
  const int32_t error = pieces.find(all, [&](Piece& own) { return take_rows(n, vazav, own); });
  if (error != roz::kDone) return error;
  const int64_t own_rows = pieces.own().rows * width;
  pieces.deal_vectors<R>(width, {full, rows, nrhs, rows}, {own, own_rows, nrhs, own_rows});
  return error;
}

}  // namespace
}  // namespace dod::cpds

// The entry points for callers take every argument by pointer, as Fortran passes them. Unnamed
// ones are accepted and ignored, and the result code is stored in error.
#define EXPORT(p, I, R)                                                                            \
  void dod_roz_##p##assemble_csr_full(const void*, const I* n, const I* mtype, const I* vazav,     \
                                      const I* ia, const I* ja, const R* a, I** ia_full,           \
                                      I** ja_full, R** a_full, const void*, const void*,           \
                                      const void*, const I*, const int32_t* comm, I* error) {      \
    *error =                                                                                       \
        dod::cpds::assemble_matrix(*n, *mtype, vazav, ia, ja, a, ia_full, ja_full, a_full, *comm); \
  }                                                                                                \
  void dod_roz_##p##assemble_rhs_full(const void*, const I* n, const I* nrhs, const I* mtype,      \
                                      const I* vazav, const void*, const R* b, R** b_full,         \
                                      const int32_t* comm, I* error) {                             \
    *error = dod::cpds::assemble_right_hand_sides(*n, *nrhs, *mtype, vazav, b, b_full, *comm);     \
  }                                                                                                \
  void dod_roz_##p##distr_sol(const void*, const I* n, const I* nrhs, const I* mtype,              \
                              const I* vazav, const R* x_full, R* x, const int32_t* comm,          \
                              I* error) {                                                          \
    *error = dod::cpds::deal_solution(*n, *nrhs, *mtype, vazav, x_full, x, *comm);                 \
  }
DOD_CPDS_FOR_EACH_COPY(EXPORT)
