// With a reproducibility mode, sums over the columns of A do not depend on where A lies.
#include "src/blas/threaded.hpp"
#include "tests/kit/data.hpp"
#include "tests/kit/threaded.hpp"
#include "tests/kit/types.hpp"

namespace {

using namespace test;
using dod::Threaded;

template <class T>
class ReproducibleTest : public ThreadedTest {};
TYPED_TEST_SUITE(ReproducibleTest, Precisions);

TYPED_TEST(ReproducibleTest, SumsDoNotDependOnAddresses) {
  using T = TypeParam;
  // Odd, so that no even vector width divides the columns evenly.
  constexpr int64_t n = 403;
  const auto matrix = random_vector<T>(n * n), x = random_vector<T>(n, 2);
  for (int32_t mode : {int32_t{dod::kBranchAuto}, int32_t{dod::kBranchAvx2}}) {
    dod::processor_profile().mode = mode;
    for (int threads : {1, 4}) {
      dod_serv_set_num_threads(threads);
      Vector<T> first;
      // One step for each element position within 64 bytes: 16 for float, 4 for double complex.
      for (int64_t offset = 0; offset < int64_t(64 / sizeof(T)); ++offset) {
        // One third each for gemv, trmv and symv. Complex types leave the last third at zero.
        Vector<T> memory(offset), results(3 * n);
        memory.insert(memory.end(), matrix.begin(), matrix.end());
        // Taken only after the insert, which may move the memory.
        const T* const a = memory.data() + offset;
        Threaded<T>::gemv('T', n, n, 1, a, n, x.data(), 1, 0, &results[0], 1);
        // trmv overwrites its vector, so it gets a fresh copy of x.
        std::copy(x.begin(), x.end(), &results[n]);
        Threaded<T>::trmv('U', 'T', 'N', n, a, n, &results[n], 1);
        if constexpr (!is_complex<T>) {
          Threaded<T>::symv('L', n, 1, a, n, x.data(), 1, 0, &results[2 * n], 1);
        }
        // The reference is kept for one mode and one thread count; results may differ between
        // those, but not between offsets.
        if (first.empty()) first = results;
        EXPECT_EQ(results, first) << "mode " << mode << " threads " << threads << " " << offset;
      }
    }
  }
}

}  // namespace
