// What each way to transform complex lines costs, beside what core/dft/ways.hpp takes it for. Both
// are in the unit of core/dft/costs.hpp, so that another processor's numbers can be put there.
//
// A row is called <precision>/<length>/<bytes of a register>/<way>. `alone` is a line without gaps,
// by each of its cuts or as a convolution; `together` are the lines of a full and of a half group,
// one after the other, with gaps, and side by side.
#include <benchmark/benchmark.h>

#include <chrono>

#include "bench/dft/fftw.hpp"
#include "core/dft/lines_kernels.hpp"

namespace {

using dod::Choice;
using dod::Layout;
using dod::Lines;
using dod::Ways;

template <class R>
using Make = const dod::Plan*(int64_t, const Ways&);

// Adds a row for lines that all go the one way.
template <class R>
void add(const std::string& name, Make<R>* make, int64_t n, Ways ways, const Choice& only,
         int64_t count, Layout at, double modelled) {
  using T = std::complex<R>;
  for (auto& choices : ways.choices) std::fill_n(choices, 2, only);
  benchmark::RegisterBenchmark(name.c_str(), [=](benchmark::State& state) {
    const dod::PlanPointer plan(make(n, ways));
    const int64_t stride = at.side_by_side ? count + 1
                           : at.gaps       ? 2
                                           : 1,
                  distance = at.side_by_side ? 1 : n * stride;
    const auto x = bench::random_array<T>(stride * n * count),
               y = bench::random_array<T>(stride * n * count);
    const auto start = std::chrono::steady_clock::now();
    for (auto _ : state) {
      static_cast<const dod::LinePlan<R>&>(*plan).transform(
          dod::kForward, R(1), count, {x.get(), stride, distance}, {y.get(), stride, distance});
    }
    const std::chrono::duration<double, std::nano> all = std::chrono::steady_clock::now() - start;
    state.counters["measured"] = 10 * all.count() / double(state.iterations());
    state.counters["modelled"] = modelled;
  })->MinTime(0.005);
}

template <class R>
void add_all(const std::string& precision, int64_t n, int64_t bytes, Make<R>* make) {
  const std::string name =
      precision + "/" + std::to_string(n) + "/" + std::to_string(bytes) + "_bytes/";
  const int64_t lanes = bytes / sizeof(R);
  const auto add_alone = [&](const std::string& way, const dod::LineWay& alone) {
    const Ways ways(n, bytes, sizeof(R), alone);
    add<R>(name + "alone_" + way, make, n, ways, {INT64_MAX, 0, INT64_MAX}, 1, {},
           ways.cost_alone({}));
  };
  for (int64_t across = 1; across < std::max<int64_t>(n, 2); ++across) {
    if (n % across) continue;
    const dod::Cut cut = dod::cut_into(across, n / across, lanes, 1);
    add_alone(std::to_string(across) + "x" + std::to_string(n / across), {0, cut, cut.cost});
  }
  add_alone("convolution", dod::way_by_convolution(n, lanes));
  const Ways ways(n, bytes, sizeof(R));
  for (const auto& [layout, at] :
       {std::pair("", Layout{false, false}), {"_gaps", {true, false}}, {"_beside", {true, true}}}) {
    for (const int64_t count : {lanes, lanes / 2}) {
      add<R>(name + "together_" + std::to_string(count) + layout, make, n, ways, {0, 0, 1}, count,
             at, ways.cost_together(count, at));
    }
  }
}

template <class R>
bool add_precision(const std::string& precision) {
  for (const int64_t n : {4, 8, 13, 16, 30, 31, 32, 64, 97, 100, 211, 256, 360, 1000, 1024}) {
    if (dod::processor_profile().code_path >= dod::kAvx512) {
      add_all<R>(precision, n, 64, dod::avx512::LinesOfOneLength<R>::make);
      add_all<R>(precision, n, 32, dod::avx512_narrow::LinesOfOneLength<R>::make);
    } else if (dod::processor_profile().code_path >= dod::kAvx2) {
      add_all<R>(precision, n, 32, dod::avx2::LinesOfOneLength<R>::make);
    }
    add_all<R>(precision, n, 16, dod::sse2::LinesOfOneLength<R>::make);
  }
  return true;
}
const bool added = add_precision<double>("double") && add_precision<float>("single");

}  // namespace
