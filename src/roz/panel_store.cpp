// The file of a factor, and how much memory its panels may take.
#include "src/roz/panel_store.hpp"

#include <dod/roz.h>
#include <pthread.h>

#include <atomic>
#include <cstdlib>

#include "core/service/spin.hpp"
#include "src/roz/errors.hpp"

namespace dod::roz {
namespace {

std::atomic<double> chosen_megabytes{0};

// The bytes that the user wants a call to take; 0 if he leaves that to us.
int64_t chosen_bytes() {
  static const double from_environment = [] {
    char value[64];
    return dod_serv_getenv("DOD_ZAZIVE_MEMORY", value, sizeof value) > 0 ? std::atof(value) : 0;
  }();
  const double chosen = chosen_megabytes;
  const double bytes = (chosen > 0 ? chosen : from_environment) * 0x1p20;
  return int64_t(std::min(std::max(bytes, 0.0), 0x1p62));
}

// The memory that was free when the first of some simultaneous calls came, and what they have of
// it. Memory that a call has taken and not touched yet counts as free for the system.
int32_t lock = 0;
int64_t free_at_first = 0, taken = 0;

// The calls of other threads don't go on in a child of the process, nor give back what they have.
__attribute__((constructor)) void watch_forks() {
  pthread_atfork(nullptr, nullptr, [] {
    lock = 0;
    taken = 0;
  });
}

}  // namespace

PanelMemory::PanelMemory() : bytes_(chosen_bytes()) {
  if (bytes_ > 0) return;
  const LockGuard guard(lock);
  const int64_t free = free_memory();
  if (taken == 0) free_at_first = free;
  bytes_ = shared_ = std::max<int64_t>(std::min(free, free_at_first - taken) / 2, 0);
  taken += shared_;
}

void PanelMemory::keep(int64_t bytes) {
  if (bytes >= shared_) return;
  const LockGuard guard(lock);
  taken -= shared_ - bytes;
  shared_ = bytes;
}

template <class I>
int64_t PanelStore::provide(const Structure<I>& f, Kind kind, int64_t size) try {
  const int64_t l_bytes = f.l_values() * size;
  int64_t end = l_bytes;
  u_ = 0;
  if (kind.lu()) {
    u_ = round_to_aligned(l_bytes);
    end = round_to_aligned(u_ + f.u_values() * size);
    // Each block lies as it does in L.
    diagonals_.resize(f.nsuper + 1);
    for (int64_t s = 0; s < f.nsuper; ++s) {
      const int64_t column = f.xsuper[s] - 1, width = f.xsuper[s + 1] - f.xsuper[s];
      const int64_t height = f.xlnz[column + 1] - f.xlnz[column];
      diagonals_[s] = end + (f.xlnz[column] - 1) * size % kAligned;
      end = round_to_aligned(diagonals_[s] + width * shorter_distance(height, width, size) * size);
    }
    diagonals_[f.nsuper] = end;
  }
  if (kind.has_d() && pivots_bytes_ < 2 * f.n * size) {
    pivots_bytes_ = 0;
    pivots_ = nullptr;
    pivots_ = allocate<char>(2 * f.n * size);
    if (!pivots_) return kNoMemory;
    pivots_bytes_ = 2 * f.n * size;
  }
  return file_.reserve(end) ? kDone : kNotStored;
} catch (const std::bad_alloc&) {
  return kNoMemory;
}

#define INSTANTIATE(p, I) template int64_t PanelStore::provide(const Structure<I>&, Kind, int64_t);
DOD_ROZ_FOR_EACH_WIDTH(INSTANTIATE)

}  // namespace dod::roz

void dod_roz_set_panel_memory(double megabytes) { dod::roz::chosen_megabytes = megabytes; }
