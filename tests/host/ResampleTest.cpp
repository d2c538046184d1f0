#include "tests/Support.h"

namespace tovi::test {
namespace {

TEST(ResampleTest, KeepsFlatGroundFlat) {
  const auto lake = MakeRaster({.columns = 5, .rows = 5, .bands = {Values(25, 330.1)}});
  for (const auto method : {rstBilinear, rstCubic, rstCubicSpline}) {
    const auto finer = lake->Copy();
    finer->view.grid.columns = finer->view.grid.rows = 17;
    finer->view.resampling = method;
    EXPECT_EQ(Read(finer), Values(17 * 17, 330.1)) << method;
  }
}

}  // namespace
}  // namespace tovi::test
