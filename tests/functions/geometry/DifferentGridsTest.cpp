// Rasters without a spatial reference combined with others that have one, heights above different levels, and cells of
// different sizes.
#include "platform/toolkit/kernels/CommonGrid.h"
#include "tests/functions/display/OneRow.h"
#include "tests/functions/geometry/Grids.h"

namespace tovi::test {
namespace {

ComPtr<Raster> Square(double left, double top, double cell, const char* reference) {
  return MakeRaster({10, 10, rstF32, {Values(100, 1)}, left, top, cell, reference});
}
Variant ListOf(const std::vector<ComPtr<Raster>>& rasters) {
  const ComPtr<IArray> list = MakeObjectArray();
  for (const ComPtr<Raster>& raster : rasters) list->Add(static_cast<IRaster*>(raster));
  return Variant(list);
}

TEST(RastersWithoutSpatialReference, CauseWarningsOrErrorsIfTheyAreCombined) {
  // Without a reference, `beside` may be on the same map as `georeferenced`, but `elsewhere` cannot.
  const auto georeferenced = Square(500000, 5000000, 10, "EPSG:32633"), beside = Square(500050, 5000000, 10, nullptr);
  const auto elsewhere = Square(0, 0, 1, nullptr), other = Square(500050, 5000000, 10, "EPSG:32633");
  const auto pair = [](const ComPtr<Raster>& first, const ComPtr<Raster>& second) {
    constexpr std::int32_t sum = 1;
    return Named{{u"Raster", ValueOf(first)},
                 {u"Raster2", ValueOf(second)},
                 {u"Operation", sum},
                 {u"ExtentType", toviExtentUnion}};
  };
  const auto list = [](const std::vector<ComPtr<Raster>>& rasters) { return Named{{u"Rasters", ListOf(rasters)}}; };
  const auto to = [](const ComPtr<Raster>& raster, const char* reference) {
    return Named{{u"Raster", ValueOf(raster)}, {u"SpatialReference", Reference(reference)}};
  };
  const Variant area = MakeEnvelope({500000, 4999950, 500050, 5000000}, MakeSpatialReference("EPSG:32633"));
  enum Answer { Silent, Warned, Refused };
  const struct {
    const char* function;
    Named values;
    Answer answer;
  } cases[] = {
      {"ArithmeticFunction", pair(georeferenced, other), Silent},
      {"ArithmeticFunction", pair(beside, elsewhere), Silent},  // neither has a spatial reference
      {"ArithmeticFunction", pair(georeferenced, beside), Warned},
      {"ArithmeticFunction", pair(beside, georeferenced), Warned},
      {"ArithmeticFunction", pair(georeferenced, elsewhere), Refused},
      {"MergeRastersFunction", list({georeferenced, beside}), Warned},
      {"MergeRastersFunction", list({elsewhere, georeferenced}), Refused},
      {"MosaicRastersFunction", list({georeferenced, beside}), Warned},
      {"MosaicRastersFunction", list({georeferenced, elsewhere}), Refused},
      {"CompositeBandFunction", list({georeferenced, elsewhere}), Refused},
      {"ReprojectFunction", to(georeferenced, "EPSG:4326"), Silent},
      {"ReprojectFunction", to(beside, "EPSG:32633"), Warned},
      {"ReprojectFunction", to(beside, "EPSG:4326"), Refused},  // metres are not degrees
      {"ClipFunction", {{u"Raster", ValueOf(beside)}, {u"ClippingGeometry", area}}, Warned},
      {"ClipFunction", {{u"Raster", ValueOf(georeferenced)}, {u"ClippingGeometry", area}}, Silent},
      {"ClipFunction", {{u"Raster", ValueOf(beside)}, {u"ClippingRaster", ValueOf(georeferenced)}}, Warned},
      {"BlendFunction", {{u"Raster", ValueOf(beside)}, {u"BackgroundRaster", ValueOf(georeferenced)}}, Warned},
  };
  for (const auto& c : cases) {
    SCOPED_TRACE(std::string(c.function) + " " + std::to_string(&c - cases));
    constexpr const char* advice = "has no spatial reference";
    ComPtr<BasicRasterDataset> dataset;
    ClearErrors();
    EXPECT_EQ(Failed(Bind(c.function, c.values, dataset)), c.answer == Refused) << ToUtf8(ErrorText());
    EXPECT_EQ(ToUtf8(ErrorText()).find(advice) != std::string::npos, c.answer == Refused) << ToUtf8(ErrorText());
    if (c.answer == Refused) continue;
    const std::string warnings = one_row::WarningsOf(c.function, c.values);
    EXPECT_EQ(warnings.find(advice) != std::string::npos, c.answer == Warned) << warnings;
  }
}

TEST(HeightsAboveDifferentLevels, CauseAWarningIfTheyAreCombined) {
  const auto heights = [](const char* reference) { return Square(15, 45, 1e-3, reference); };
  const auto sea = heights("EPSG:4326+5773"), ellipsoid = heights("EPSG:4979"), undeclared = heights("EPSG:4326");
  const auto mask = MakeRaster({10, 10, rstU8, {Values(100, 1)}, 15, 45, 1e-3, "EPSG:4979"});
  const auto navd88 = heights("EPSG:4326+5703"), ngvd29 = heights("EPSG:4326+7968"), depths = heights("EPSG:4326+6357");
  const struct {
    ComPtr<Raster> first, second;
    bool isWarningExpected;
  } cases[] = {{sea, ellipsoid, true}, {ellipsoid, sea, true}, {sea, sea, false},     {undeclared, sea, false},
               {sea, mask, false},     {navd88, ngvd29, true}, {depths, navd88, true}};
  for (const auto& [first, second, isWarningExpected] : cases) {
    const Named pair{{u"Raster", ValueOf(first)}, {u"Raster2", ValueOf(second)}},
        list{{u"Rasters", ListOf({first, second})}};
    constexpr std::int32_t difference = 2;
    const std::pair<const char*, Named> functions[] = {
        {"ArithmeticFunction", pair + Named{{u"Operation", difference}}},
        {"ComputeChangeFunction", pair},
        {"RasterCalculatorFunction",
         list + Named{{u"Expression", u"A - B"},
                      {u"InputNames", Variant(MakeStringArray(std::vector<String>{u"A", u"B"}))}}},
        {"MergeRastersFunction", list},
        {"MosaicRastersFunction", list},
    };
    for (const auto& [function, values] : functions) {
      const std::string warnings = one_row::WarningsOf(function, values);
      EXPECT_EQ(warnings.find("state the vertical systems") != std::string::npos, isWarningExpected)
          << function << &first - &cases[0].first << warnings;
    }
  }
}

// Degrees of longitude are shorter than those of latitude. The finest raster is the one with the smallest cells on the
// ground.
TEST(MixedCells, AreSquareAndAsSmallAsThoseOfTheFinestRaster) {
  const auto metres = Square(500000, 5000000, 10, "EPSG:32633"), degrees = Square(15, 45.153, 1.1e-4, "EPSG:4326");
  const auto coarse = Square(500000, 5000000, 30, "EPSG:32633");
  const auto cellOf = [](const char* function, const std::vector<ComPtr<Raster>>& rasters) {
    const Grid grid = Apply(function, {{u"Rasters", ListOf(rasters)}})->view.grid;
    EXPECT_NEAR(grid.CellWidth(), grid.CellHeight(), 1e-6);
    return grid.CellWidth();
  };
  // The cells of `degrees` are 8.7 by 12.2 m, so square ones of the same area have sides of 10.3 m.
  EXPECT_NEAR(cellOf("MosaicRastersFunction", {metres, degrees}), 10, 1e-6);
  EXPECT_NEAR(cellOf("MosaicRastersFunction", {coarse, degrees}), 10.3, 0.1);
  EXPECT_NEAR(cellOf("CompositeBandFunction", {coarse, degrees}), 10.3, 0.1);

  const auto warnings = [&](const std::vector<ComPtr<Raster>>& rasters) {
    return one_row::WarningsOf("MergeRastersFunction", {{u"Rasters", ListOf(rasters)}});
  };
  // The first raster sets the cell size. Here, its cells have 9 times the area of the finest.
  EXPECT_NE(warnings({coarse, metres}).find("9 times"), std::string::npos) << warnings({coarse, metres});
  EXPECT_EQ(warnings({metres, coarse}), "");
  EXPECT_EQ(warnings({metres, degrees}), "");
}

}  // namespace
}  // namespace tovi::test
