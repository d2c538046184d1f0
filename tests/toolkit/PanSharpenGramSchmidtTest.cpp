#include "platform/toolkit/kernels/PanSharpenGramSchmidt.h"

#include "tests/Support.h"

namespace tovi::test {
namespace {

void ExpectMatrix(const BandMatrix& actual, const BandMatrix& expected) {
  ASSERT_EQ(actual.size(), expected.size());
  for (std::size_t row = 0; row < expected.size(); ++row)
    for (std::size_t column = 0; column < expected.size(); ++column)
      EXPECT_NEAR(actual[row][column], expected[row][column], 1e-12) << row << ", " << column;
}

// The diagonals have the variances of the components: the simulated panchromatic band, and what each colour band adds
// to the components before it.
TEST(PanSharpenGramSchmidtTest, ComponentsAreOrthogonal) {
  const double third = 1.0 / 3;
  ExpectMatrix(PanSharpenGramSchmidt::ComputeGramSchmidtMatrix({{1, 0, 0}, {0, 1, 0}, {0, 0, 1}},
                                                               std::vector{third, third, third}),
               {{third, 1, 1, 1}, {1, 2 * third, -0.5, -0.5}, {1, -0.5, 0.5, -1}, {1, -0.5, -1, 0}});
  // The second band is constant.
  ExpectMatrix(PanSharpenGramSchmidt::ComputeGramSchmidtMatrix({{4, 0}, {0, 0}}, std::vector{0.5, 0.5}),
               {{1, 2, 0}, {2, 0, 0}, {0, 0, 0}});
}

TEST(PanSharpenGramSchmidtTest, WeightsAreARegression) {
  const struct {
    BandMatrix covariance;
    std::vector<double> withPan;  // covariances with the panchromatic band
    Values weights;
  } cases[] = {
      {{{2, 1}, {1, 3}}, {0.25 * 2 + 0.75, 0.25 + 0.75 * 3}, {0.25, 0.75}},
      {{{1, 1}, {1, 1}}, {1, 1}, {0.5, 0.5}},  // equal bands have equal weights
      {{{0, 0}, {0, 0}}, {0, 0}, {0, 0}},
  };
  for (const auto& c : cases) {
    const std::vector<double> weights = PanSharpenGramSchmidt::ComputeMSToPanWeights(c.covariance, c.withPan);
    ExpectValues(Values(weights.begin(), weights.end()), c.weights, 1e-12);
  }
}

TEST(PanSharpenGramSchmidtTest, PanchromaticCellsAreAveragedOverColourCells) {
  const ComPtr<PixelBlock> pan = PixelBlock::Create(8, 2, 1, rstU8), images = PixelBlock::Create(4, 1, 2, rstF64);
  const std::uint8_t cells[] = {1, 9, 10, 20, 9, 9, 5, 5, 9, 3, 30, 40, 9, 9, 5, 5};
  std::copy(std::begin(cells), std::end(cells), pan->Pixels(0));
  for (const std::int64_t hole : {1, 4, 5, 8, 12, 13}) pan->Mask(0).SetInvalid(hole);
  const double colours[] = {1, 3, 100, 100};
  std::copy(std::begin(colours), std::end(colours), images->Pixels<double>(0));
  images->Mask(0).SetInvalid(3);
  Moments sums(2);
  PanSharpenGramSchmidt::AccumulatePanMSCovar(*pan, *images, sums);
  const Distribution found = sums.Summarise();  // of the pairs (1, 2) and (3, 25)
  EXPECT_EQ(found.means, (std::vector<double>{2, 13.5}));
  EXPECT_EQ(found.covariance, (BandMatrix{{1, 11.5}, {11.5, 132.25}}));
}

}  // namespace
}  // namespace tovi::test
