#include "platform/host/documents/Array.h"
#include "platform/host/geometry/GeometryArray.h"
#include "platform/host/geometry/Shape.h"
#include "platform/host/rasters/RasterInfo.h"
#include "platform/host/rasters/StatisticsLists.h"
#include "tests/Support.h"

namespace tovi::test {
namespace mergeRasters {

Variant ListOf(const std::vector<ComPtr<Raster>>& rasters) {
  const ComPtr<IArray> list = MakeObjectArray();
  for (const auto& raster : rasters) list->Add(static_cast<IRaster*>(raster));
  return list;
}

// Three cells each. The second raster begins at the last cell of the first one.
ComPtr<Raster> Left() { return MakeRaster({3, 1, rstU8, {{10, 20, 30}}}); }
ComPtr<Raster> Right() { return MakeRaster({3, 1, rstU8, {{100, 110, hole}}, 2}); }

TEST(MergeRasters, OperatorsDecideWhereRastersOverlap) {
  const struct {
    Variant merge;
    Values expected;
  } cases[] = {
      {{}, {10, 20, 30, 110, hole}},
      {Variant(u"Last"), {10, 20, 100, 110, hole}},
      {Variant(u"min"), {10, 20, 30, 110, hole}},
      {Variant(4), {10, 20, 100, 110, hole}},  // the maximum
      {Variant(u"Mean"), {10, 20, 65, 110, hole}},
      {Variant(u"Sum"), {10, 20, 130, 110, hole}},
  };
  for (const auto& [merge, expected] : cases) {
    Named values{{u"Rasters", ListOf({Left(), Right()})}};
    if (!IsEmpty(merge)) values.emplace_back(u"MosaicOperator", merge);
    ExpectValues(Read(Apply("MergeRastersFunction", values)), expected);
  }
}

// MergeRasters and MosaicRasters show the same raster on top, with blended edges or without.
TEST(MergeRasters, BlendsWithTheFirstRasterOnTop) {
  const auto even = [](double value) { return MakeRaster({9, 1, rstF64, {Values(9, value)}, 0, 0, 1, "EPSG:32633"}); };
  const Variant rasters = ListOf({even(1), even(2), even(3)});
  for (const char16_t* type : {u"First", u"Blend"}) {
    ExpectValues(Read(Apply("MergeRastersFunction", {{u"Rasters", rasters}, {u"MosaicOperator", type}})), Values(9, 1));
    ExpectValues(Read(Apply("MosaicRastersFunction", {{u"Rasters", rasters}, {u"MosaicType", type}})), Values(9, 1));
  }
}

TEST(MergeRasters, KeepsTheNumbersOfRastersOfOtherTypes) {
  const auto wide = MakeRaster({2, 1, rstF32, {{1000.5, -7}}, 2});
  const auto merged = Apply("MergeRastersFunction", {{u"Rasters", ListOf({Left(), wide})}});
  EXPECT_EQ(merged->view.pixelType, rstF32);
  ExpectValues(Read(merged), {10, 20, 30, -7});
  ExpectValues(Read(Apply("MergeRastersFunction", {{u"Rasters", ListOf({wide, Left()})}})), {10, 20, 1000.5, -7});
}

TEST(MergeRasters, CoversAllRastersInWholeCellsOfTheFirst) {
  const auto columns = [](double end) {
    const auto first = MakeRaster({10, 1, rstU8, {Values(10, 1)}});
    const auto second = MakeRaster({1, 1, rstU8, {{1}}, end - 1});
    return Apply("MergeRastersFunction", {{u"Rasters", ListOf({first, second})}})->view.grid.columns;
  };
  EXPECT_EQ(columns(20), 20);
  EXPECT_EQ(columns(10.005), 10);  // so small a part of a cell is ignored
  EXPECT_EQ(columns(10.02), 11);
}

TEST(MergeRasters, ReadsConsistently) {
  const auto speckled = MakeRandomRasterWithHoles(2, rstF32, 2);
  const auto shifted = MakeRaster({23, 17, rstF32, {Read(speckled), Read(speckled, 1)}, 7, -5});
  for (const char16_t* merge : {u"First", u"Mean", u"Blend"}) {
    const auto merged = Apply("MergeRastersFunction", {{u"Rasters", ListOf({MakeRandomRasterWithHoles(2), shifted})},
                                                       {u"MosaicOperator", Variant(merge)}});
    ExpectConsistentReads(merged);
  }
}

TEST(MergeRasters, CutsEachRasterToItsFootprint) {
  const ComPtr<IArray> footprints = MakeObjectArray();
  footprints->Add(MakeEnvelope({0, -1, 2, 0}).Query<IUnknown>());
  footprints->Add(nullptr);  // the second raster is not cut
  const auto merged =
      Apply("MergeRastersFunction", {{u"Rasters", ListOf({Left(), Right()})}, {u"Footprints", Variant(footprints)}});
  ExpectValues(Read(merged), {10, 20, 100, 110, hole});

  const ComPtr<IArray> one = MakeObjectArray();
  one->Add(MakeEnvelope({0, -1, 2, 0}).Query<IUnknown>());
  const auto function = CreateFunction("MergeRastersFunction");
  const Named arguments{{u"Rasters", ListOf({Left(), Right()})}, {u"Footprints", Variant(one)}};
  EXPECT_EQ(function->Bind(CreateArguments("MergeRastersFunction", arguments)), S_OK);
  const std::vector<String> warnings = function.Query<BasicFunction>()->Warnings();
  ASSERT_EQ(warnings.size(), 1u);
  EXPECT_NE(warnings[0].find(u"1 values, and needs 2"), String::npos) << ToUtf8(warnings[0]);
}

TEST(MergeRasters, ANoDataValueAppliesOnlyToItsOwnRaster) {
  const auto with = Left(), without = MakeRaster({2, 1, rstU8, {{10, 11}}, 3});
  with->view.noData = Variant(10);
  ExpectValues(Read(Apply("MergeRastersFunction", {{u"Rasters", ListOf({with, without})}})), {hole, 20, 30, 10, 11});
}

TEST(MergeRasters, HasTheStatisticsOfAllRastersOrNone) {
  enum Known { Nothing, Range, All };
  const auto with = [](const ComPtr<Raster>& raster, double low, double high, Known known) {
    const auto copy = Apply("IdentityFunction", {{u"Raster", ValueOf(raster)}});
    BasicRasterDataset& dataset = *copy->view.Dataset();
    const BandStatistics range{
        .isValid = true, .minimum = low, .maximum = high, .mean = (low + high) / 2, .standardDeviation = 1};
    if (known >= Range) EXPECT_EQ(dataset.PutStatistics(0, MakeStatistics(range)), S_OK);
    if (known == All) EXPECT_EQ(dataset.PutHistogram(0, MakeHistogram({low, high, {1, 1}})), S_OK);
    return copy;
  };
  const auto left = [&](Known known) { return with(Left(), 10, 30, known); };
  const auto right = [&](Known known) { return with(Right(), 100, 110, known); };
  const struct {
    const char* what;
    std::vector<ComPtr<Raster>> rasters;
    const char16_t* merge;
    std::optional<double> mean, maximum;
  } cases[] = {
      {"both rasters have statistics", {left(All), right(All)}, u"First", 62.5, 110},  // the mean of 20 and 105
      {"only the first has statistics", {left(All), right(Nothing)}, u"First", {}, {}},
      {"the first has no statistics", {left(Nothing), right(All), right(All)}, u"First", {}, {}},
      {"without a histogram, the number of pixels is unknown", {left(All), right(Range)}, u"First", {}, {}},
      {"sums of overlapping pixels are not in the statistics", {left(All), right(All)}, u"Sum", {}, {}},
      {"a single raster needs no histogram", {left(Range)}, u"First", 20, 30},
      {"sums, even of one raster", {left(All)}, u"Sum", {}, {}},
  };
  for (const auto& c : cases) {
    SCOPED_TRACE(c.what);
    const auto merged =
        Apply("MergeRastersFunction", {{u"Rasters", ListOf(c.rasters)}, {u"MosaicOperator", Variant(c.merge)}});
    const BandStatistics statistics = RecordOf(merged->view.Dataset()->Statistics(0).Get());
    ASSERT_EQ(statistics.isValid, c.mean.has_value());
    if (!c.mean) continue;
    EXPECT_EQ(statistics.mean, *c.mean);
    EXPECT_EQ(statistics.maximum, *c.maximum);
  }
}

TEST(MergeRasters, TheFirstBindAfterLoadingDoesNotOpenAllRasters) {
  const auto function = CreateFunction("MergeRastersFunction");
  const auto arguments = CreateArguments("MergeRastersFunction", {{u"Rasters", ListOf({Left(), Right()})}});
  ASSERT_EQ(function->Bind(arguments), S_OK);
  ComPtr<IUnknown> copy;
  ASSERT_EQ(CloneThroughStream(function, copy), S_OK);
  const auto loaded = copy.Query<IRasterFunction>();
  // The second element cannot be opened, but it is not needed.
  ASSERT_EQ(loaded->Bind(CreateArguments("MergeRastersFunction", {{u"Rasters", ListOf({Left(), Make<Raster>()})}})),
            S_OK);
  ComPtr<IRasterInfo3> info;
  std::int32_t width = 0;
  loaded->get_RasterInfo(&info);
  info->get_Width(&width);
  EXPECT_EQ(width, 5);
  // The next Bind opens the rasters itself.
  EXPECT_EQ(loaded->Bind(CreateArguments("MergeRastersFunction", {{u"Rasters", ListOf({Left()})}})), S_OK);
  loaded->get_RasterInfo(&info);
  info->get_Width(&width);
  EXPECT_EQ(width, 3);
}

TEST(MergeRasters, HasCodesIfALaterRasterHasCodesAlsoAfterLoading) {
  const auto remapped =
      Apply("RemapFunction", {{u"Raster", ValueOf(Right())},
                              {u"InputRanges", MakeDoubleArray(std::vector<double>{100, 150, 150, 200})},
                              {u"OutputValues", MakeDoubleArray(std::vector<double>{7, 8})}});
  const auto measured = MakeRaster({3, 1, rstF32, {{1, 2, 3}}});
  const auto arguments = CreateArguments("MergeRastersFunction", {{u"Rasters", ListOf({measured, remapped})}});
  const auto function = CreateFunction("MergeRastersFunction");
  ComPtr<BasicRasterDataset> direct, loaded;
  ASSERT_EQ(MakeFunctionDataset(function, arguments, direct), S_OK);
  ComPtr<IUnknown> copy;
  ASSERT_EQ(CloneThroughStream(function, copy), S_OK);
  ASSERT_EQ(MakeFunctionDataset(copy.Query<IRasterFunction>(), arguments, loaded), S_OK);
  EXPECT_EQ(direct->About().Kind(), NumberKind::Codes);
  EXPECT_EQ(loaded->About().Kind(), NumberKind::Codes);
}

TEST(MergeRasters, FootprintIsThatOfAllRasters) {
  ComPtr<IGeometry> footprint;
  ComPtr<IMapPoint> centre;
  const auto function = CreateFunction("MergeRastersFunction").Query<IRasterFunction2>();
  EXPECT_EQ(function->ComputeFootprintAndCenter(/*pointsOfSide=*/0, &footprint, &centre), E_PENDING);
  ASSERT_EQ(function.Query<IRasterFunction>()->Bind(
                CreateArguments("MergeRastersFunction", {{u"Rasters", ListOf({Left(), Right()})}})),
            S_OK);
  ASSERT_EQ(function->ComputeFootprintAndCenter(/*pointsOfSide=*/0, &footprint, &centre), S_OK);
  ComPtr<IEnvelope> bounds;
  footprint->get_Envelope(&bounds);
  EXPECT_EQ(CoordsOf(bounds).xmax, 5);
  double x = 0;
  centre->get_X(&x);
  EXPECT_DOUBLE_EQ(x, 2.5);
}

TEST(MergeRasters, ArgumentsKeepTheirListsInStreams) {
  const auto arguments = CreateArguments(
      "MergeRastersFunction", {{u"Rasters", Variant(u"/data/one.tif")}, {u"MosaicOperator", Variant(u"Max")}});
  Variant value;
  ASSERT_EQ(arguments->GetValue(u"rasters", &value), S_OK);
  EXPECT_EQ(ElementsOf(ObjectOf<IArray>(value).Get()).size(), 1u);
  ComPtr<IUnknown> copy;
  ASSERT_EQ(CloneThroughStream(arguments, copy), S_OK);
  const auto loaded = copy.Query<IRasterFunctionArguments>();
  ASSERT_EQ(loaded->GetValue(u"Rasters", &value), S_OK);
  EXPECT_EQ(ElementsOf(ObjectOf<IArray>(value).Get()).size(), 1u);
  loaded->GetValue(u"MosaicOperator", &value);
  EXPECT_EQ(To<String>(value), u"Max");
  loaded->GetValue(u"Footprints", &value);
  EXPECT_TRUE(value.vt == VT_UNKNOWN);  // an empty list
}

TEST(MergeRasters, ErrorsNameTheWrongArgument) {
  ComPtr<BasicRasterDataset> dataset;
  const auto refused = [&](const Named& values) {
    ClearErrors();
    return Bind("MergeRastersFunction", values, dataset);
  };
  EXPECT_EQ(refused({}), E_INVALIDARG);
  EXPECT_EQ(refused({{u"Rasters", Variant(MakeObjectArray())}}), E_INVALIDARG);
  EXPECT_NE(ErrorText().find(u"Rasters"), String::npos);
  EXPECT_EQ(refused({{u"Rasters", ListOf({MakeRandomRasterWithHoles(3), MakeRandomRasterWithHoles(4)})}}),
            E_BAND_COUNTS_DIFFER);
  EXPECT_NE(ErrorText().find(u"ExtractBand"), String::npos);
  EXPECT_EQ(refused({{u"Rasters", ListOf({MakeRandomRasterWithHoles(3), MakeRandomRasterWithHoles(1)})}}),
            E_BAND_COUNTS_DIFFER);
  EXPECT_NE(ErrorText().find(u"Colormap"), String::npos);
  EXPECT_EQ(refused({{u"Rasters", ListOf({Left()})}, {u"MosaicOperator", Variant(u"Best")}}), E_INVALIDARG);
  EXPECT_NE(ErrorText().find(u"MosaicOperator"), String::npos);
}

}  // namespace mergeRasters
}  // namespace tovi::test
