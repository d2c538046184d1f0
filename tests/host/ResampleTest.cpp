#include "platform/host/pixels/PixelRows.h"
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

// The same place has several numbers: 190 degrees east is 170 west.
TEST(ResampleTest, FollowsMeridiansAroundTheEarth) {
  const auto world = MakeRaster(
      {.columns = 8, .rows = 1, .bands = {{1, 2, 3, 4, 5, 6, 7, 8}}, .cellSize = 45, .reference = "EPSG:4326"});
  const auto west = world->Copy();
  west->view.grid.extent = {-180, -45, 180, 0};
  ExpectValues(Read(west), {5, 6, 7, 8, 1, 2, 3, 4});
  ExpectValues(Read(west, 0, 3), {5, 6, 7, 8, 1, 2, 3, 4});
  // A strip across the date line, from the west's point of view.
  const auto strip =
      MakeRaster(
          {.columns = 4, .rows = 1, .bands = {{1, 2, 3, 4}}, .left = 160, .cellSize = 10, .reference = "EPSG:4326"})
          ->Copy();
  strip->view.grid.extent = {-190, -10, -150, 0};
  ExpectValues(Read(strip), {2, 3, 4, hole});
}

TEST(RasterTest, BandsKeepTheirOwnNoData) {
  const auto raster = MakeRaster({.columns = 3, .rows = 1, .bands = {{1, 2, 3}, {1, 2, 3}}})->Copy();
  raster->view.noData = JoinNoData({Variant(1.0), Variant(2.0)});
  const std::int32_t order[] = {1, 0};
  const auto swapped = raster->WithBands(order);
  ExpectValues(Read(swapped, 0), {1, hole, 3});
  ExpectValues(Read(swapped, 1), {hole, 2, 3});
  ExpectValues(Read(raster->WithBands({order, 1})), {1, hole, 3});
}

}  // namespace
}  // namespace tovi::test
