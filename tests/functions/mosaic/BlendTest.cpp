#include "tests/functions/display/OneRow.h"

namespace tovi::test {
namespace {

// Makes a square with one valid pixel, the 10 at its centre.
ComPtr<Raster> Dot(std::int32_t size, rstPixelType type = rstF64) {
  Values values(static_cast<std::size_t>(size * size), hole);
  values[static_cast<std::size_t>(size * size / 2)] = 10;
  return MakeRaster({size, size, type, {values}});
}
ComPtr<Raster> Background(std::int32_t size, double value) {
  return MakeRaster({size, size, rstF64, {Values(static_cast<std::size_t>(size * size), value)}});
}
const Variant area(MakeEnvelope({0, -5, 5, 0}).Get());

TEST(Blend, FadesFromTheForegroundIntoTheBackground) {
  const auto blended = Apply("BlendFunction", {{u"Raster", ValueOf(Dot(5))},
                                               {u"BackgroundRaster", ValueOf(Background(5, 20))},
                                               {u"Radius", Variant(2)},
                                               {u"Extent", area}});
  // At a distance of d pixels, the dot has the weight 1 / d², and the background 1 / (3 - d)²: 12 next to the dot, and
  // 18 two pixels away.
  const double rest = 3 - std::sqrt(2.0), squared = rest * rest, diagonal = (20 / squared + 5) / (1 / squared + 0.5);
  // beyond the radius, the nearest pixel has the weight that it would have at the radius
  const double far = 18, corner = 18;
  ExpectValues(Read(blended), {corner, far,      far, far,      corner,  //
                               far,    diagonal, 12,  diagonal, far,     //
                               far,    12,       10,  12,       far,     //
                               far,    diagonal, 12,  diagonal, far,     //
                               corner, far,      far, far,      corner},
               1e-12);
  ExpectConsistentReads(blended);
}

TEST(Blend, TruncatesIntegersAndLeavesHolesOutOfReach) {
  const auto blendLine = [](rstPixelType type, std::int32_t radius, Variant background) {
    Named values{{u"Raster", ValueOf(MakeRaster({4, 1, type, {{10, hole, hole, hole}}}))},
                 {u"Radius", Variant(radius)}};
    if (!IsEmpty(background)) values.emplace_back(u"Raster2", background);  // another name of BackgroundRaster
    values.emplace_back(u"Extent", Variant(MakeEnvelope({0, -1, 4, 0}).Get()));
    return Read(Apply("BlendFunction", values));
  };
  ExpectValues(blendLine(rstF64, 1, {}), {10, 10, hole, hole});
  ExpectValues(blendLine(rstF64, 0, ValueOf(Background(4, 20))), {10, 20, 20, 20});  // a plain overlay
  ExpectValues(blendLine(rstF64, 1, ValueOf(Background(4, 20))), {10, 15, 20, 20});
  ExpectValues(blendLine(rstU8, 1, ValueOf(Background(4, 21))), {10, 15, 21, 21});  // 15.5 is truncated
}

TEST(Blend, ReachesAsFarInASmallerView) {
  Values line(12, hole);
  line[0] = line[1] = 10;
  const auto blended =
      Apply("BlendFunction", {{u"Raster", ValueOf(MakeRaster({12, 1, rstF64, {line}}))}, {u"Radius", Variant(4)}});
  ExpectValues(Read(blended), {10, 10, 10, 10, 10, 10, hole, hole, hole, hole, hole, hole});
  ExpectValues(Read(Resized(*blended, 6, 1)), {10, 10, 10, hole, hole, hole});
}

TEST(Blend, CoversTheForegroundAndWithABackgroundItsSurroundings) {
  const auto foreground =
      ValueOf(MakeRaster({3, 2, rstU8, {{1, 2, 3, 4, 5, 6}}, /*left=*/100, /*top=*/50, /*cellSize=*/2}));
  const auto grid = [&](Named more) {
    more.emplace_back(u"Raster", foreground);
    return Apply("BlendFunction", more)->view.grid;
  };
  EXPECT_EQ(grid({}).columns, 3);
  const Grid grown = grid({{u"BackgroundRaster", ValueOf(Background(9, 1))}, {u"Radius", Variant(4)}});
  EXPECT_EQ(grown.columns, 11);  // the radius of 4 cells is added on each side
  EXPECT_EQ(grown.rows, 10);
  EXPECT_EQ(grown.extent.xmin, 92);
  EXPECT_EQ(grown.extent.ymax, 58);
  // 10.3 cells are rounded to 10, and 10.45 to 11.
  EXPECT_EQ(grid({{u"Extent", Variant(MakeEnvelope({100, 30, 120.6, 50}).Get())}}).columns, 10);
  EXPECT_EQ(grid({{u"Extent", Variant(MakeEnvelope({100, 30, 120.9, 50}).Get())}}).columns, 11);
}

TEST(Blend, FillsHolesWithAnyNumber) {
  const auto raster = MakeRaster({3, 1, rstU8, {{5, 0, 5}}});
  raster->view.noData = Variant(0);
  const auto background = ValueOf(MakeRaster({3, 1, rstU8, {{0, 0, 0}}}));
  ExpectValues(Read(Apply("BlendFunction",
                          {{u"Raster", ValueOf(raster)}, {u"BackgroundRaster", background}, {u"Radius", Variant(0)}})),
               {5, 0, 5});
}

TEST(Blend, DoesNotInterpolateClassesBesideMeasurements) {
  const auto measured = ValueOf(MakeRaster({3, 1, rstF64, {{10, hole, 20}}}));
  const auto classes = Apply("ThresholdFunction", {{u"Raster", measured}, {u"Thresholds", one_row::Numbers({15})}});
  const auto stack = Apply("CompositeBandFunction", {{u"Rasters", one_row::Objects({ValueOf(classes), measured})}});
  const auto blended = Apply("BlendFunction", {{u"Raster", ValueOf(stack)}, {u"Radius", Variant(1)}});
  ExpectValues(Read(blended, 0), {0, hole, 1});
  ExpectValues(Read(blended, 1), {10, 15, 20});
}

TEST(Blend, ErrorsNameTheWrongArgument) {
  ComPtr<BasicRasterDataset> dataset;
  const Variant raster = ValueOf(Dot(3));
  EXPECT_EQ(Bind("BlendFunction", {}, dataset), E_INVALIDARG);
  for (const std::int32_t radius : {-1, 46341})  // the square of 46341 exceeds 32 bits
    EXPECT_EQ(Bind("BlendFunction", {{u"Raster", raster}, {u"Radius", Variant(radius)}}, dataset), E_INVALIDARG);
  EXPECT_NE(ErrorText().find(u"Radius"), String::npos);
  EXPECT_TRUE(
      Failed(Bind("BlendFunction", {{u"Raster", raster}, {u"BackgroundRaster", Variant(u"/no/such.tif")}}, dataset)));
}

}  // namespace
}  // namespace tovi::test
