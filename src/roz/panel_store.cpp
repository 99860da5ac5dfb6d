// The file of a factor, and how much memory its panels may take.
#include "src/roz/panel_store.hpp"

#include <dod/roz.h>

#include <atomic>
#include <cstdlib>

namespace dod::roz {
namespace {

std::atomic<double> chosen_megabytes{0};

}  // namespace

int64_t panel_memory() {
  static const double from_environment = [] {
    char value[64];
    return dod_serv_getenv("DOD_ZAZIVE_MEMORY", value, sizeof value) > 0 ? std::atof(value) : 0;
  }();
  const double chosen = chosen_megabytes;
  const double bytes = (chosen > 0 ? chosen : from_environment) * 0x1p20;
  return bytes > 0 ? int64_t(std::min(bytes, 0x1p62)) : free_memory() / 2;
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
    if (!pivots_) return -2;
    pivots_bytes_ = 2 * f.n * size;
  }
  return file_.reserve(end) ? 0 : -11;
} catch (const std::bad_alloc&) {
  return -2;
}

#define INSTANTIATE(p, I) template int64_t PanelStore::provide(const Structure<I>&, Kind, int64_t);
DOD_ROZ_FOR_EACH_WIDTH(INSTANTIATE)

}  // namespace dod::roz

void dod_roz_set_panel_memory(double megabytes) { dod::roz::chosen_megabytes = megabytes; }
