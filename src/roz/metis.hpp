// METIS, opened by itself behind the library that core/roz/metis.h describes.
#pragma once

#include "core/roz/metis.h"

namespace dod::roz {

struct Metis {
  decltype(&dod_metis_order) order = nullptr;  // null when it could not be opened
  decltype(&dod_metis_separate) separate = nullptr;
  decltype(&dod_metis_refine) refine = nullptr;
  bool shared = false;  // with somebody else: then only one thread may call it at a time

  static const Metis& get();
};

}  // namespace dod::roz
