/*
 * Checks that GCS360Function widens a raster of the whole world by half its width on each side,
 * repeating the columns from the opposite side. World makes the inputs, and the tests compare the
 * extents and pixels of the output, including odd column counts, projected worlds, empty outer
 * rows and inputs that do not span all longitudes.
 */
#include "tests/functions/bands/Bands.h"

namespace tovi::test {
namespace {

constexpr char wrap[] = "GCS360Function";

ComPtr<Raster> World(const std::vector<Values>& bands, std::int32_t rows, double left = -180, double width = 360,
                     const char* reference = "EPSG:4326") {
  // The size of a band must be a multiple of the rows. Cells are square, and the top is placed so
  // that the raster is centred on y = 0.
  const auto columns = static_cast<std::int32_t>(bands[0].size()) / rows;
  const double cell = width / columns;
  return MakeRaster({columns, rows, rstF32, bands, left, rows * cell / 2, cell, reference});
}

TEST(GCS360Test, ContinuesTheWorldOnBothSides) {
  for (const double left : {-180, 0}) {
    const auto output = Apply(wrap, With(World({{1, 2, 3, 4, 5, 6, 7, 8}, {9, 8, 7, 6, 5, 4, 3, 2}}, 2, left)));
    ExpectConsistentReads(output);
    EXPECT_EQ(output->view.grid.extent.xmin, left - 180);
    EXPECT_EQ(output->view.grid.extent.xmax, left + 540);
    // The first row 1, 2, 3, 4 gets 3, 4 on its left and 1, 2 on its right.
    ExpectValues(Read(output, 0), {3, 4, 1, 2, 3, 4, 1, 2, 7, 8, 5, 6, 7, 8, 5, 6});
    ExpectValues(Read(output, /*band=*/1, /*blockSize=*/3), {7, 6, 9, 8, 7, 6, 9, 8, 3, 2, 5, 4, 3, 2, 5, 4});
  }
}

TEST(GCS360Test, ExtendsAnOddNumberOfColumnsByWholeCells) {
  const auto output = Apply(wrap, With(World({{10, 20, 30}}, 1)));
  ExpectConsistentReads(output);
  // Half of three columns is rounded up to two. With cells of 120 degrees the extent grows by 240
  // on each side, from -180 to -420.
  EXPECT_EQ(output->view.grid.extent.xmin, -420);
  EXPECT_EQ(output->view.grid.extent.xmax, 420);
  ExpectValues(Read(output), {20, 30, 10, 20, 30, 10, 20});
}

TEST(GCS360Test, AProjectedWorldKeepsItsUnitsOrIsConvertedToDegrees) {
  constexpr double half = 20037508.342789244;  // of the width of the Mercator world, in metres
  Values columns;
  for (int column = 0; column < 72; ++column) columns.push_back(column);
  const auto input = World({columns}, 1, -half, 2 * half, "EPSG:3857");
  for (const bool inDegrees : {false, true}) {
    const auto output = Apply(wrap, With(input, {{u"WGS84", inDegrees}}));
    const Grid& grid = output->view.grid;
    EXPECT_EQ(IsGeographic(grid.reference), inDegrees);
    EXPECT_NEAR(grid.extent.xmax, inDegrees ? 360 : 2 * half, 1e-6);
    Values expected;
    // The output starts half a world, 36 columns, before the input, so its first column shows
    // column 36.
    for (int column = 0; column < 144; ++column) expected.push_back((column + 36) % 72);
    ExpectValues(Read(output), expected, 1e-3);
  }
}

TEST(GCS360Test, FillsOnlyTheOutermostRowsInAllBands) {
  // An outermost row takes its values from the row next to it and stays empty if that one is empty
  // too. Inner rows are not filled, as the third case shows.
  const std::pair<Values, Values> cases[] = {
      // the value of each row
      {{hole, 1, 2, hole}, {1, 1, 2, 2}},
      {{hole, hole, 1, hole}, {hole, hole, 1, 1}},
      {{hole, 1, hole, hole}, {1, 1, hole, hole}},
  };
  const auto widened = [](const Values& rows, std::size_t columns) {
    Values pixels;
    for (const auto& value : rows) pixels.insert(pixels.end(), columns, value);
    return pixels;
  };
  for (const auto& [given, expected] : cases) {
    const auto output = Apply(wrap, With(World({widened(given, 8), widened(given, 8)}, 4)));
    ExpectConsistentReads(output, Blocks::Matter);
    ExpectValues(Read(output, 1), widened(expected, 16));
  }
}

TEST(GCS360Test, NeedsAllLongitudesWithinHalfACell) {
  ExpectRefusal(wrap, With(World({Values(359, 1)}, 1, -179, 359)), E_INVALIDARG, "Raster");
  ComPtr<BasicRasterDataset> dataset;
  // The gap of 0.4 degrees is less than half a cell of 359.6 / 360 degrees. The raster refused
  // above lacks a whole cell.
  EXPECT_EQ(Bind(wrap, With(World({Values(360, 1)}, 1, -179.6, 359.6)), dataset), S_OK);
}

}  // namespace
}  // namespace tovi::test
