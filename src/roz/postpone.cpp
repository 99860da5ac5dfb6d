// The factorization with postponed pivots. Supernodes without small pivots and without such
// descendants keep what they have. All others are factorized once more from the bottom up, and each
// takes in what its children could not eliminate.
#include "src/roz/postpone.hpp"

#include <atomic>
#include <numeric>

#include "core/roz/assemble.hpp"
#include "src/roz/errors.hpp"
#include "src/roz/panel_update.hpp"
#include "src/roz/postponed_values.hpp"
#include "src/roz/scaling.hpp"
#include "src/service/team.hpp"

namespace dod::roz {
namespace {

// Eliminates chosen supernodes of a factor again, letting each leave columns with poor pivots to
// its parent, and writes the outcome into a new factor. postpone picks the supernodes and runs one
// Repetition, or a second one over everything if digits are still lost. Within it, run keeps or
// repeats supernodes in parallel, and a flag for each tells later ones that its values can be
// read. Only then may collect build the new structure, since that depends on how many columns each
// supernode has eliminated. Failures in threads become codes, which report_failure throws again
// and postpone returns.
struct TooLarge {};  // a factor that needs more than it may

// Marks the supernodes with small pivots, and all that depend on them. None are marked where values
// have not grown so far that refinement could fail, or where only roots have small pivots, which
// have nowhere to go. A Schur complement, which nothing refines, needs the best ones of roots, too.
template <class T, class I>
Array<char> find_repeated(const FactorizationTask<T, I>& task, const Array<Pivots>& outcomes,
                          const Array<I>& supernode_of, Real<T> largest) {
  // One pass in ascending order reaches every ancestor, because the first row below a supernode's
  // own columns belongs to its parent, which has a higher number.
  const Supernodes<T, I>& f = task.factor;
  const auto is_root = [&](int64_t s) { return f.row_count(s) == f.columns(s).length; };
  const auto spoils = [&](const Pivots& pivots) { return have_spoiled(pivots, largest); };
  const bool blocks = f.bs > 1 || f.xblk;  // which stay where they are
  if (blocks || std::none_of(outcomes.begin(), outcomes.end(), spoils)) return {};
  Array<char> repeated(f.nsuper, 0);
  bool can_wait = false;
  for (int64_t s = 0; s < f.nsuper; ++s) {
    const bool small = should_wait(outcomes[s].smallest, double(largest));
    repeated[s] |= small;
    // A small pivot in a root is a reason to start only if there is a Schur complement. The mark
    // stays all the same, so that such a root is repeated if another supernode gives the reason.
    can_wait |= small && (task.schur().length > 0 || !is_root(s));
    if (is_root(s)) continue;
    // Row numbers and supernode numbers count from 1 here, the arrays from 0; hence both
    // subtractions.
    if (repeated[s]) repeated[supernode_of[f.rows(s)[f.columns(s).length] - 1] - 1] = 1;
  }
  // An empty array tells postpone that this pass isn't needed.
  return can_wait ? repeated : Array<char>();
}

template <class T, class I>
class Repetition {
 public:
  // The task and `repeated` are held by reference and must outlive this object, while the outcomes
  // are copied, so that a second repetition can start from the first ones again. `most` counts
  // elements, not bytes.
  Repetition(const FactorizationTask<T, I>& task, const Array<Pivots>& outcomes,
             const Array<char>& repeated, double largest, bool grows, int64_t most)
      : task_(task),
        f_(task.factor),
        // What postponed rows meet may need blocks of 2.
        kind_(task.kind.has_d() ? Kind{Factorization::kBunchKaufman, task.kind.hermitian}
                                : task.kind),
        largest_(largest),
        least_(Limits<Real<T>>::least_sure_pivot(largest)),
        repeated_(repeated),
        grows_(grows),
        room_(most),
        values_(task, repeated),
        done_(f_.nsuper, 0),
        outcomes_(outcomes),
        supernodes_(f_.nsuper) {}

  void run() {
    // A supernode reads what earlier ones have left in supernodes_. The release here pairs with
    // the acquire in repeat: whoever sees the flag also sees the values and lists written before
    // it.
    run_team(task_.threads, [&](Member me) {
      Memory<T, I> work;
      for (int64_t i; (i = me.next_part()) < task_.schedule.count;) {
        const Range run = task_.schedule[i];
        for (int64_t s = run.start; s < run.end(); ++s) {
          attempt([&] { repeated_[s] ? repeat(s, work) : keep(s); });
          // Also after a failure, so that nobody waits for ever.
          flag(s).store(1, std::memory_order_release);
        }
      }
    });
    report_failure();
  }

  // Supernodes that were kept still count with their outcome from the first factorization;
  // eliminate has replaced that of the others.
  Pivots pivots() const {
    Pivots all;
    for (const Pivots& pivots : outcomes_) all += pivots;
    return all;
  }

  // Brings all into the structure that follows from it.
  void collect(const Pattern<I>& pattern, const Layout<I>& layout, PostponedFactor<I>& result) {
    // Call this only after run has returned without throwing: the new structure is derived from
    // the final counts, pivots and lists of all supernodes.
    const Structure<I>& before = layout.structure;
    const Rearrangement<I> places = rearrange(kind_, f_, supernodes_);
    Structure<I> structure = rebuild(kind_, f_, before.perm, supernodes_, places);
    Array<I> moved_to;
    // Only LU can order rows and columns differently, so the list stays empty for the other kinds.
    // Each entry goes through the earlier move, if there was one, then to the old place, the new
    // place and back through the new permutation.
    for (int64_t i = 0; kind_.lu() && i < f_.n; ++i) {
      const int64_t place = before.iperm[layout.moved_to.empty() ? i : int64_t(layout.moved_to[i])];
      moved_to.push_back(structure.perm[places.row[place]]);
    }
    result.layout = lay_out(pattern, std::move(structure), std::move(moved_to));
    // `structure` has been moved from, so from here on it is read through the layout.
    const Structure<I>& after = result.layout.structure;
    result.ipiv = allocate<I>(f_.n);
    if (values_.in_file()) {
      result.store = std::make_unique<PanelStore>();
      // provide returns kDone or an error. The error goes through error_ so that report_failure
      // turns it into the same exceptions as elsewhere.
      error_.set(result.store->provide(after, kind_, sizeof(T)));
      report_failure();
    } else {
      result.l = allocate<char>(after.l_values() * int64_t(sizeof(T)));
      if (kind_.lu()) result.u = allocate<char>(after.u_values() * int64_t(sizeof(T)));
      if (!result.l || (kind_.lu() && !result.u)) throw std::bad_alloc();
    }
    if (!result.ipiv) throw std::bad_alloc();
    result.pivots = pivots();

    // With a file, both value pointers are null here. move then works on a view whose pointers
    // lead into its own memory, while ipiv leads into the result in both cases.
    const Supernodes<T, I> to =
        after.supernodes(reinterpret_cast<T*>(result.l.get()), reinterpret_cast<T*>(result.u.get()),
                         result.ipiv.get());
    // Three integers for each row and thread: the rows of the new panel, and where the rest of a
    // piece goes in L and in U.
    Array<I> memory(task_.threads * 3 * f_.n);
    run_team(task_.threads, [&](Member me) {
      I* const place = memory.data() + me.index * 3 * f_.n;
      Memory<T, I> work;
      // Pieces can be moved in any order and without flags, since each one writes to its own panel
      // and only reads the old supernodes.
      for (int64_t p; (p = me.next_part()) < after.nsuper;) {
        attempt([&] { move(places, p, to, result.store.get(), place, work); });
      }
    });
    report_failure();
  }

 private:
  using Supernode = Elimination<T, I>;

  std::atomic_ref<int32_t> flag(int64_t s) { return std::atomic_ref<int32_t>(done_[s]); }

  // Threads go on after a failure, which is thrown when they are done.
  template <class Work>
  void attempt(const Work& work) {
    // After the first failure the work is skipped, but the loops run on and flags are still set.
    // An exception caught here never leaves the thread's function.
    try {
      if (error_.get() == kDone) work();
    } catch (const TooLarge&) {
      error_.set(kNotSolved);
    } catch (const std::bad_alloc&) {
      error_.set(kNoMemory);
    } catch (const FileFailure&) {
      error_.set(kNotStored);
    }
  }
  // The reverse of attempt. A code other than the first two counts as a failure of the file.
  void report_failure() const {
    const int64_t error = error_.get();  // another thread may set it meanwhile
    if (error == kNotSolved) throw TooLarge();
    if (error == kNoMemory) throw std::bad_alloc();
    if (error != kDone) throw FileFailure();
  }

  // ---- One supernode

  void take_own_rows(int64_t s) {
    // Lists start in the natural order. For LU, rows and columns are separate lists, because
    // interchanges and postponing can make them differ.
    const Range own = f_.columns(s);
    Supernode& e = supernodes_[s];
    for (int64_t k = own.start; k < own.end(); ++k) e.columns.push_back(I(k));
    if (kind_.lu()) e.rows = e.columns;
  }

  // The panel has been factored as a whole, with these interchanges.
  void take_all(Supernode& e, const I* ipiv) {
    // The interchanges end up in the lists, which then hold the order of elimination. The pivots
    // afterwards only tell blocks of 2 from single ones: with blocks at k = 0 and 1 they read -1,
    // -2, 3 and so on.
    take_all(e);
    // In a symmetric factorization rows and columns move together, so the list of columns serves
    // for both.
    Array<I>& rows = kind_.lu() ? e.rows : e.columns;
    each_interchange(ipiv, e.count, [&](int64_t k, int64_t p) { std::swap(rows[k], rows[p]); });
    for (int64_t k = 0; k < e.count; ++k) {
      if (ipiv[k] < 0) e.pivots[k] = I(-k - 1);
    }
  }
  void take_all(Supernode& e) {
    // All columns count as taken, so nothing is left for the parent. This also holds for
    // supernodes that the task doesn't eliminate.
    e.count = e.l.columns;
    e.pivots.resize(e.count);
    std::iota(e.pivots.begin(), e.pivots.end(), I(1));
  }

  // No descendant of such a supernode is marked, or it would be marked itself. So nothing
  // postponed can arrive, and the old panel stays valid.
  void keep(int64_t s) {
    const Panel<T, I> panel = f_.panel(s);
    Supernode& e = supernodes_[s];
    e.l = panel.l;
    e.u = panel.u;
    take_own_rows(s);
    task_.eliminates(s) ? take_all(e, panel.ipiv) : take_all(e);
    values_.keep(kind_, s, e);
  }

  void repeat(int64_t s, Memory<T, I>& work) {
    // The panel is built again from the entries of the matrix, and then takes all updates anew,
    // because its descendants may now have eliminated fewer columns or in another order.
    const Supernodes<T, I> f = values_.open(s, work.panel);
    const Panel<T, I> panel = f.panel(s);
    assemble(task_.kind, f, task_.entries, s, static_cast<T*>(nullptr));
    Workspace<T, I> update{};
    // The updater's constructor fills this with the panel's row for each row of the matrix.
    // take_postponed reads it again through work.place, so it must not be filled for another panel
    // in between.
    update.place = room(work.place, f_.n);
    update.rows = room(work.rows, panel.l.rows);
    // An update is applied in strips of at most kUpdateColumns columns, so the product never needs
    // more than this.
    update.product = room(work.product, panel.l.rows * kUpdateColumns);
    const PanelUpdater<T, I> updater(kind_, f, s, update);
    const Range updates{task_.updates.xupd[s], task_.updates.nupd[s]};
    for (int64_t i = updates.start; i < updates.end(); ++i) {
      const int64_t source = task_.updates.updsn[i] - 1, count = task_.updates.updlen[i];
      if (!task_.eliminates(source)) continue;
      // The source may be in another thread's hands. Its lists, count and values may be read only
      // after this.
      spin_until([&] { return flag(source).load(std::memory_order_acquire) != 0; });
      // A source that failed has set its flag, too, but its values may not be there.
      report_failure();  // the source's, too
      const Supernode& from = supernodes_[source];
      // All its columns have been postponed, so there is nothing to subtract; they arrive through
      // take_postponed.
      if (from.count == 0) continue;
      // The updater refers to `update` rather than copying it, so it sees this pointer although it
      // was made before. The size depends on the source and is therefore settled here.
      update.scaled = room(work.scaled, from.count * kUpdateColumns);
      // Only eliminated columns change others. The updater looks for its rows at the end of the
      // source's panel, which works for widened panels, too, since postponed rows are put before
      // those below.
      const auto [l, u] = values_.take(source, from, {0, from.count}, count, work);
      updater.update(source, count, {l, u, values_.d(source, from), from.pivots.data()});
    }
    take_own_rows(s);
    Supernode& e = supernodes_[s];
    e.l = panel.l;
    e.u = panel.u;
    if (task_.eliminates(s)) {
      const I *const rows = f_.rows(s), *const end = rows + f_.row_count(s);
      // The number of rows that belong to the Schur complement. The list ascends, so these are the
      // last ones.
      e.schur = end - std::lower_bound(rows, end, f_.xsuper[task_.schur().start]);
      // This comes after the updates, which know only the panel as the analysis made it, and
      // before the elimination, which has to choose among all columns.
      take_postponed(updates, e, work);
      eliminate(e, outcomes_[s], work);
    } else {
      take_all(e);
    }
    // This must be done before run sets the flag, since others take the values from then on.
    values_.put(kind_, s, e);
  }

  // Gives a supernode the rows and columns that its children have postponed, behind its own.
  void take_postponed(Range updates, Supernode& e, Memory<T, I>& work) {
    // A source is a child if this panel takes an update from all rows below its own columns. With
    // 3 own columns and 8 rows that means a length of 5; a length of 4 would belong to an ancestor
    // further up. repeat has already waited for these sources.
    const auto each_child = [&](auto&& run) {
      for (int64_t u = updates.start; u < updates.end(); ++u) {
        const int64_t source = task_.updates.updsn[u] - 1;
        const int64_t below = f_.row_count(source) - f_.columns(source).length;
        const Supernode& child = supernodes_[source];
        if (child.postponed() > 0 && task_.updates.updlen[u] == below) {
          run(child, source);
        }
      }
    };
    int64_t more = 0;
    each_child([&](const Supernode& child, int64_t) { more += child.postponed(); });
    if (more == 0) return;

    const Matrix<T> l = e.l, u = e.u;
    const int64_t own = l.columns, width = own + more, below = l.rows - own;
    const bool lu = kind_.lu();
    // L has width + below rows and U has below. With 4 own columns, 2 postponed ones and 10 rows
    // below, that makes (6 + 20) * 6 = 156 elements for LU and (6 + 10) * 6 = 96 otherwise.
    const int64_t size = (width + (lu ? 2 : 1) * below) * width;
    // All threads draw on the same allowance, and what has been drawn isn't given back during this
    // repetition.
    if ((room_ -= size) < 0) throw TooLarge();
    // Zeros are needed where a child has no row for a place in the wider panel.
    e.memory.assign(size, T(0));
    e.l = {e.memory.data(), width + below, width, width + below};
    e.u = {e.memory.data() + e.l.rows * width, lu ? below : 0, width, below};
    // Rows of the own columns stay on top, and those below move down by `more` to make room. U
    // starts below the diagonal block, so its rows keep their numbers.
    for (int64_t j = 0; j < own; ++j) {
      std::copy_n(l.at(0, j), own, e.l.at(0, j));
      std::copy_n(l.at(own, j), below, e.l.at(width, j));
      if (lu) std::copy_n(u.at(0, j), below, e.u.at(0, j));
    }
    const Conjugation<T> mirror(kind_.hermitian);
    int64_t first = own;
    each_child([&](const Supernode& child, int64_t source) {
      const I* const rows = f_.rows(source) + f_.columns(source).length;
      const Range postponed{child.count, child.postponed()};
      // The whole height of the child is needed here: its postponed columns have been updated by
      // the eliminated ones, but their rows still stand in the child's panel.
      const auto [all, above] = values_.take(source, child, postponed, child.l.rows, work);
      const Matrix<T> among = all.rows_of(postponed),
                      beside = all.rows_of({child.l.columns, all.rows - child.l.columns});
      for (int64_t j = 0; j < postponed.length; ++j) {
        const int64_t column = first + j;
        std::copy_n(among.at(0, j), among.rows, e.l.at(first, column));
        for (int64_t i = 0; i < beside.rows; ++i) {
          const int64_t row = work.place[rows[i] - 1];
          // A row below shifts by `more` in L, but not in U. A row among the own columns lands in
          // the diagonal block, where LU fills both triangles.
          if (row >= own) {
            e.l(row + more, column) = beside(i, j);
            if (lu) e.u(row - own, column) = above(i, j);
          } else if (lu) {
            e.l(row, column) = beside(i, j);
            e.l(column, row) = above(i, j);
          } else {
            // Only the lower triangle is kept, and the postponed column lies behind the own one.
            // So the element goes to its mirrored place, conjugated if the matrix is Hermitian.
            e.l(column, row) = mirror(beside(i, j));
          }
        }
        // The lists must grow in the same order as the columns of values. Each child's block
        // starts where the previous one ended.
        e.columns.push_back(child.columns[postponed.start + j]);
        if (lu) e.rows.push_back(child.rows[postponed.start + j]);
      }
      first += postponed.length;
    });
  }

  // Eliminates only as many columns as let U grow little. Where the pivots are small numbers of
  // ones and zeros, each of them can double what stands in another column.
  bool eliminate_slowly(Supernode& e, Pivots& pivots) const {
    // Only LU comes here, as postpone asks for bounded growth in no other case.
    const bool is_root = e.is_root();
    const int64_t n = e.l.columns;
    // Each attempt overwrites values and lists, so all four are copied to start again from the
    // same state.
    const Array<T> l(e.l.data, e.l.at(0, n)), u(e.u.data, e.u.at(0, n));
    const Array<I> columns = e.columns, rows = e.rows;
    const auto size = [&] {
      Real<T> largest = 0;
      for (const T* x = e.u.data; x < e.u.at(0, n); ++x) take_larger(largest, size_of(*x));
      return largest;
    };
    // Growth in one supernode goes on in those above it.
    const Real<T> bound = std::max(size(), Limits<Real<T>>::kGrowth * Real<T>(largest_));
    e.pivots.resize(n);
    // With 20 columns the attempts allow 20, 10, 5, 2 and at last 1. The last one is accepted
    // whatever the growth, so the loop ends.
    for (int64_t most = n;; most /= 2) {
      // A root can postpone nothing, so it gets no lower bounds and has to eliminate all columns
      // in the first attempt.
      e.least.assign(n, 0);
      if (!is_root) find_least_pivots(e, least_);
      eliminate_largest(e, most);
      // This must come before size(), which looks at U as it is after the elimination.
      finish_elimination(kind_, e);
      if (is_root ? e.count == n : most <= 1 || size() <= bound) break;
      std::copy(l.begin(), l.end(), e.l.data);
      std::copy(u.begin(), u.end(), e.u.data);
      e.columns = columns;
      e.rows = rows;
      // Values and lists have been restored, so eliminate can go on in the usual way.
      if (is_root) return false;  // it is singular
    }
    pivots = {};
    for (int64_t k = 0; k < e.count; ++k) pivots.see(std::abs(e.l(k, k)));
    return true;
  }

  // First tries the diagonal block as a whole, with all its columns. Only if a pivot is too small
  // for that does it choose columns one by one and leave the rest to the parent.
  void eliminate(Supernode& e, Pivots& pivots, Memory<T, I>& work) {
    // Enough for what the analysis makes and as many postponed columns. A wider supernode would
    // leave most of them to the next one, which would be wider still.
    constexpr int64_t kWide = 300;
    if (grows_ && e.l.columns <= kWide && eliminate_slowly(e, pivots)) return;
    const Matrix<T> a = e.diagonal();
    const int64_t n = a.columns;
    const Matrix<T> copy{room(work.diagonal, n * n), n, n, n};
    const auto copy_block = [n](const Matrix<T>& from, const Matrix<T>& to) {
      for (int64_t j = 0; j < n; ++j) std::copy_n(from.at(0, j), n, to.at(0, j));
    };
    // The trial works in place, so the block is saved. Rows below are touched only by finish_rows,
    // after the trial has been accepted, and need no copy.
    copy_block(a, copy);
    const double most_needed = find_least_pivots(e, least_);
    e.pivots.resize(n);
    const PanelScratch<T> scratch{room(work.factor, PanelScratch<T>::size(n)),
                                  room(work.pivots, n)};
    pivots = {};
    factor_diagonal(kind_, Panel<T, I>{e.l, e.u, 0, e.pivots.data(), nullptr}, task_.least_pivot,
                    scratch, pivots);
    // A root accepts the trial in any case, since it has no parent to leave columns to.
    if (e.is_root() || !(pivots.smallest < most_needed)) {
      finish_rows(kind_, a, e.pivots.data(), e.below(), e.u);
      // take_all overwrites e.pivots while it reads the interchanges, so it needs them from a
      // copy.
      const Array<I> ipiv = e.pivots;
      return take_all(e, ipiv.data());
    }
    copy_block(copy, a);
    // What the rejected trial has counted must not be mixed with the pivots that are finally used.
    pivots = {};
    if (kind_.lu()) {
      eliminate_largest(e, n);
    } else {
      eliminate_largest(kind_, e);
      count_eigenvalues(e.factored(), e.pivots.data(), pivots);
    }
    // A block of 2 is judged by its element off the diagonal, because its diagonal elements may be
    // tiny or zero although the block is a good pivot.
    each_block_of_d(
        e.factored(), e.pivots.data(), [&](int64_t, T d) { pivots.see(std::abs(d)); },
        [&](int64_t, T, T off, T) { pivots.see(std::abs(off)); });
    finish_elimination(kind_, e);
  }

  // ---- The new structure

  // Moves a piece to its new panel, which may lie in a file. `place` has room for three integers
  // for each row.
  void move(const Rearrangement<I>& places, int64_t p, const Supernodes<T, I>& f,
            const PanelStore* store, I* place, Memory<T, I>& work) {
    if (!store) return move(places, p, f, place, work);
    const StoredFactor<T, I> stored(f, *store);
    const Range one{p, 1};
    // One panel is put together in memory and then written, so a thread never needs more than its
    // largest panel.
    char* const memory = room(work.panel, stored.room(one, PanelPart::kAll));
    const Supernodes<T, I> here = stored.in(memory, one, PanelPart::kAll);
    move(places, p, here, place, work);
    const Panel<T, I> panel = here.panel(p);
    // D isn't read from the file later but stays in memory, so it is kept here while the panel is
    // at hand.
    if (kind_.has_d()) stored.keep_pivots(p, panel);
    if (!stored.write(p, panel, room(work.diagonal, stored.copy_size(p)))) throw FileFailure();
  }
  void move(const Rearrangement<I>& places, int64_t p, const Supernodes<T, I>& f, I* place,
            Memory<T, I>& work) {
    // A supernode may be split, so own.start tells where this piece begins within the old columns.
    const Piece& piece = places.pieces[p];
    const Supernode& e = supernodes_[piece.from];
    const Panel<T, I> to = f.panel(p);
    const I* const rows = f.rows(p);
    for (int64_t k = 0; k < to.l.rows; ++k) place[rows[k] - 1] = I(k);
    const Range own = piece.columns;
    // The second and third part of `place`. They are indexed from the end of the piece's own
    // columns.
    I *const to_l = place + f.n, *const to_u = to_l + f.n;
    each_beyond(
        kind_, f_, e, piece,
        [&](int64_t i, int64_t old) { to_l[i - own.end()] = place[places.rows()[old]]; },
        [&](int64_t i, int64_t old) {
          to_u[i - own.end()] = place[places.column[old]] - I(own.length);
        });
    const int64_t width = e.l.columns;
    // All columns are taken, not just those of the piece, because the U part beside it stands in
    // later columns of the diagonal block.
    const auto [l, u] = values_.take(piece.from, e, {0, width}, e.l.rows, work);
    for (int64_t j = 0; j < own.length; ++j) {
      const T* const from = l.at(0, own.start + j);
      // The new panel can have rows that this piece doesn't fill.
      std::fill_n(to.l.at(0, j), to.l.rows, T(0));
      std::copy_n(from + own.start, own.length, to.l.at(0, j));
      for (int64_t i = own.end(); i < e.l.rows; ++i) to.l(to_l[i - own.end()], j) = from[i];
      if (!kind_.lu()) continue;
      std::fill_n(to.u.at(0, j), to.u.rows, T(0));
      for (int64_t i = own.end(); i < e.l.rows; ++i) {
        // With a width of 6 and a piece of columns 2 to 4, i = 5 is still in the diagonal block
        // and comes from l(2 + j, 5), while i = 8 comes from u(2, 2 + j).
        to.u(to_u[i - own.end()], j) =
            i < width ? l(own.start + j, i) : u(i - width, own.start + j);
      }
    }
    if (!kind_.lu()) {
      for (int64_t k = 0; k < own.length; ++k) {
        // The order is already part of the new structure, so no interchange remains. Only the sign
        // is passed on, and numbers count from the start of the panel.
        to.ipiv[k] = I(e.pivots[own.start + k] < 0 ? -k - 1 : k + 1);
      }
      return;
    }
    // The interchanges that bring the rows into the order of elimination.
    I *const at = to_l, *const held = to_u;  // where each row is, and which one is in each place
    // to_l and to_u aren't needed any more, so their memory is used again. The two arrays stay
    // inverse to each other throughout.
    for (int64_t k = 0; k < own.length; ++k) at[k] = held[k] = I(k);
    for (int64_t k = 0; k < own.length; ++k) {
      // For rows that belong in places 2, 0, 1 the interchanges become 3, 3, 3: first 0 and 2 are
      // swapped, then 1 and 2, then nothing.
      const int64_t row = places.row[e.rows[own.start + k]] - to.first, other = at[row];
      to.ipiv[k] = I(other + 1);
      std::swap(held[k], held[other]);
      at[held[k]] = I(k);
      at[held[other]] = I(other);
    }
  }

  const FactorizationTask<T, I>& task_;
  const Supernodes<T, I>& f_;
  const Kind kind_;
  const double largest_;  // value of the matrix
  const double least_;    // what lies below it may be nothing but rounding errors
  const Array<char>& repeated_;
  const bool grows_;  // values grow so much that each supernode's part in it must be bounded
  std::atomic<int64_t> room_;  // that is left for values of supernodes with postponed rows
  Values<T, I> values_;
  Array<int32_t> done_;
  // Entry s is written only by the thread that eliminates s.
  Array<Pivots> outcomes_;
  // Written by one thread each; others may read an entry once its flag is set.
  Array<Supernode> supernodes_;
  FirstError error_;
};

}  // namespace

template <class T, class I>
int64_t postpone(const FactorizationTask<T, I>& task, const Array<Pivots>& outcomes,
                 const Pattern<I>& pattern, const Layout<I>& layout, Real<T> largest, int64_t most,
                 PostponedFactor<I>& result) try {
  // Must live as long as the repetitions below, which refer to it.
  Array<char> repeated = find_repeated(task, outcomes, layout.supernode_of, largest);
  const bool can_grow = task.kind.lu() && task.factor.bs == 1 && !task.factor.xblk;
  bool grows = can_grow && std::any_of(outcomes.begin(), outcomes.end(), [&](const Pivots& pivots) {
                 return have_lost_digits(pivots, largest);
               });
  if (!repeated.empty()) {
    Repetition<T, I> repetition(task, outcomes, repeated, double(largest), false, most);
    repetition.run();
    // The first repetition may have cured the growth or brought it about, so this is judged anew.
    // If digits are still lost, its outcome is dropped without being collected.
    grows = can_grow && have_lost_digits(repetition.pivots(), largest);
    if (!grows) repetition.collect(pattern, layout, result);
  }
  // Values can grow step by step, too, without a small pivot.
  if (grows) {
    // With everything marked, nothing is kept from the first factorization, and each supernode
    // bounds its own growth.
    repeated.assign(task.factor.nsuper, 1);
    Repetition<T, I> repetition(task, outcomes, repeated, double(largest), true, most);
    repetition.run();
    repetition.collect(pattern, layout, result);
  }
  // Also returned if nothing had to be repeated; `result` is then left as it came.
  return 0;
} catch (const TooLarge&) {
  // collect may have filled a part of it, which must not be taken for a factor.
  result = {};
  return kNotSolved;
} catch (const std::bad_alloc&) {
  result = {};
  return kNoMemory;
} catch (const FileFailure&) {
  result = {};
  return kNotStored;
}

#define INSTANTIATE(p, T)                                                                      \
  template int64_t postpone(const FactorizationTask<T, int32_t>&, const Array<Pivots>&,        \
                            const Pattern<int32_t>&, const Layout<int32_t>&, Real<T>, int64_t, \
                            PostponedFactor<int32_t>&);                                        \
  template int64_t postpone(const FactorizationTask<T, int64_t>&, const Array<Pivots>&,        \
                            const Pattern<int64_t>&, const Layout<int64_t>&, Real<T>, int64_t, \
                            PostponedFactor<int64_t>&);
DOD_FOR_EACH_TYPE(INSTANTIATE)

}  // namespace dod::roz
