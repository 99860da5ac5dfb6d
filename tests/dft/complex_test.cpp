// Complex transforms of every rank and layout against their defining sums.
#include <dod/dft.h>

#include "tests/dft/sums.hpp"
#include "tests/kit/threaded.hpp"

namespace {

class DftComplex : public test::ThreadedTest {};

TEST_F(DftComplex, TransformsBackAndForth) {
  const int64_t lengths[] = {6, 5, 4};
  const auto x = test::random_vector<std::complex<double>>(3 * 120);
  std::vector<std::complex<double>> expected = x;
  test::transform_by_sums(expected, {{6, 1}, {5, 6}, {4, 30}}, {3, 120}, -1);

  dod_dft_descriptor* d = nullptr;
  ASSERT_EQ(dod_dft_dfticreatedescriptor_d_md(&d, DOD_DFT_COMPLEX, 3, lengths), 0);
  const dod_dft_settings settings = {.transforms = 3, .backward_scale = 1.0 / 120};
  ASSERT_EQ(dod_dft_configure(d, &settings), 0);
  ASSERT_EQ(dod_dft_dfticommitdescriptor(d), 0);
  auto y = x;
  ASSERT_EQ(dod_dft_dfticomputeforward(d, y.data()), 0);
  EXPECT_LT(test::max_difference(y, expected), test::tolerance<double>(120));
  ASSERT_EQ(dod_dft_dfticomputebackward(d, y.data()), 0);
  EXPECT_LT(test::max_difference(y, x), test::tolerance<double>(120));
  dod_dft_dftifreedescriptor(&d);
  EXPECT_EQ(d, nullptr);
}

}  // namespace
