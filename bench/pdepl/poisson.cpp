// Poisson's equation on a cube with fixed sides, against a solver written with FFTW's sine
// transforms along all three axes.
#include <dod/pdepl.h>

#include <numbers>
#include <thread>

#include "bench/dft/fftw.hpp"

namespace {

std::function<void()> prepare_ours(int64_t n) {
  const auto f = bench::random_array<double>((n + 1) * (n + 1) * (n + 1));
  // In a box of this size solutions neither grow nor vanish when they are solved for again.
  const double side = std::numbers::pi * std::numbers::sqrt3;
  const dod_pdepl_problem problem = {
      .to = {side, side, side}, .intervals = {n, n, n}, .ends = "dddddd"};
  dod_pdepl_solver* solver = nullptr;
  dod_pdepl_d_helmholtz_3d_init(&solver, &problem);
  dod_pdepl_d_helmholtz_3d_commit(solver);
  const std::shared_ptr<dod_pdepl_solver> owner(
      solver, [](dod_pdepl_solver* solver) { dod_pdepl_d_helmholtz_3d_free(&solver); });
  return [=] { dod_pdepl_d_helmholtz_3d(owner.get(), f.get(), nullptr); };
}

// Divides each wave by its eigenvalue, on all cores.
void divide(double* f, int64_t count, const std::vector<double>& eigenvalues) {
  const int threads = bench::all_threads();
  std::vector<std::jthread> team;
  for (int thread = 0; thread < threads; ++thread) {
    team.emplace_back([=, &eigenvalues] {
      for (int64_t k = count * thread / threads; k < count * (thread + 1) / threads; ++k) {
        for (int64_t j = 0; j < count; ++j) {
          const double others = eigenvalues[k] + eigenvalues[j];
          double* line = f + (k * count + j) * count;
          for (int64_t i = 0; i < count; ++i) line[i] /= others + eigenvalues[i];
        }
      }
    });
  }
}

std::function<void()> prepare_fftw(int64_t n) {
  constexpr int kSines = 7;
  const int64_t count = n - 1;
  const auto f = bench::random_array<double>(count * count * count);
  bench::use_fftw_threads<double>(bench::all_threads());
  const int lengths[] = {int(count), int(count), int(count)}, kinds[] = {kSines, kSines, kSines};
  void* const plan =
      bench::fftw_function<void*(int, const int*, double*, double*, const int*, unsigned), double>(
          "plan_r2r")(3, lengths, f.get(), f.get(), kinds, bench::kFftwMeasure);
  // There and back multiplies by 2 n along each axis.
  std::vector<double> eigenvalues(count);
  for (int64_t i = 0; i < count; ++i) {
    const double sine = std::sin(std::numbers::pi * double(i + 1) / double(2 * n));
    const double step = std::numbers::pi * std::numbers::sqrt3 / double(n);
    eigenvalues[i] = 4 * sine * sine / (step * step) * double(8 * n * n * n);
  }
  const auto execute = bench::fftw_function<void(void*), double>("execute");
  return [=] {
    execute(plan);
    divide(f.get(), count, eigenvalues);
    execute(plan);
  };
}

const bench::Comparison cube("poisson_cube", {64, 128, 256},
                             {{"ours", "", prepare_ours},
                              {"fftw", bench::kFftwLibrary<double>, prepare_fftw}});

}  // namespace
