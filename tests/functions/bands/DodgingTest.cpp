/*
 * Checks how DodgingFunction maps a pixel x to (x - mean) * target deviation / deviation + target
 * mean, clamped to the range of the pixel type. Tones builds the table of figures in memory, and a
 * test passes it on either in an engine that it initialises itself or as the Table argument. The
 * other tests cover cubes, NoData, warnings and refused arguments.
 */
#include "platform/host/tables/MemoryTable.h"
#include "platform/toolkit/kernels/DodgingEngine.h"
#include "tests/Cubes.h"
#include "tests/functions/display/OneRow.h"

namespace tovi::test {
namespace {

// Dodging adjusts the mean and standard deviation of each image (item) to common targets.

// Makes a table with rows of item, band, mean and standard deviation. The rows of item -1 are the targets.
ComPtr<ITable> Tones(std::initializer_list<RowValues> rows) {
  const auto fields = Make<Fields>();
  for (const char16_t* name : {u"RasterOID", u"Band", u"Mean", u"Deviation"})
    fields->AddField({.name = name, .type = toviFieldDouble});
  RowMap map;
  // The size is read before the row goes in, so the keys run from 1 in the order of the rows.
  for (const RowValues& row : rows) map.emplace(map.size() + 1, std::make_shared<RowValues>(row));
  return MakeMemoryTable(fields, {}, map).Query<ITable>();
}

TEST(DodgingTest, BringsEachItemToTheTargetsTone) {
  const auto engine = Create<IDodgingEngine>(CLSID_DodgingEngine);
  // All rows are for band 0 although the engine is set up for two bands, so band 1 has neither a
  // target nor figures.
  ASSERT_EQ(engine->Initialize(Tones({{-1, 0, 100, 20}, {1, 0, 20, 5}, {2, 0, 50, 0}}), rstU8, /*bands=*/2), S_OK);
  const auto input = MakeRaster({4, 1, rstU8, {{10, 30, hole, 200}, {1, 2, 3, 4}}});
  // Each call makes a new function around the same engine, so an option put on the engine affects
  // all later calls. Item 3 must therefore be read before put_Option, or it would be measured.
  const auto dodge = [&](std::int32_t item, const ComPtr<Raster>& raster) {
    const auto function = CreateFunction("DodgingFunction");
    function.Query<IDodgingFunction>()->put_DodgingEngine(engine);
    ComPtr<BasicRasterDataset> dataset;
    EXPECT_EQ(MakeFunctionDataset(
                  function, CreateArguments("DodgingFunction", {{u"Raster", ValueOf(raster)}, {u"RasterOID", item}}),
                  dataset),
              S_OK);
    return dataset->FullRaster();
  };
  // The gain is 20 / 5 = 4: 10 becomes (10 - 20) * 4 + 100 = 60, 30 becomes 140, and 200 would be
  // 820, which is clamped to 255.
  ExpectValues(Read(dodge(1, input)), {60, 140, hole, 255});
  ExpectValues(Read(dodge(1, input), 1), {1, 2, 3, 4});      // the band has no target
  ExpectValues(Read(dodge(2, input)), {60, 80, hole, 250});  // only shifted if there is no deviation
  ExpectValues(Read(dodge(3, input)), {10, 30, hole, 200});  // not in the table
  EXPECT_EQ(View(dodge(1, input)->Property(u"DataType").bstrVal), u"Processed");
  ExpectConsistentReads(dodge(1, MakeRandomRasterWithHoles(2, rstU8)));

  engine->put_Option(VARIANT_TRUE);  // measures items that are not in the table
  // The pixels 7 and 9 have mean 8 and deviation 1, so they land 20 below and above the target
  // mean.
  ExpectValues(Read(dodge(4, MakeRaster({2, 1, rstU8, {{7, 9}}}))), {80, 120});
  engine->put_SigmoidLevel(2);  // 255 (L(6 (x / 255 - 0.5)) - L(-3)) / (L(3) - L(-3)) with the logistic function L
  // The curve applies to the dodged values: 80 gives L(-1.118) = 0.246 and so 56, and 120 gives
  // 115.
  ExpectValues(Read(dodge(4, MakeRaster({2, 1, rstU8, {{7, 9}}}))), {56, 115});
  constexpr std::int32_t unprepared = 9;  // an item
  EXPECT_EQ(engine->DodgeBlock(/*reader=*/nullptr, unprepared, /*topLeft=*/nullptr, PixelBlock::Create(1, 1, 1, rstU8)),
            E_FAIL);
}

// The slices have means 8 and 60 and deviations 1 and 10, so each gives 80 and 120 by itself.
// Figures taken over both slices together would turn the 9 into about 81.
TEST(DodgingTest, MeasuresEachSliceOfAnItem) {
  const auto cube = MakeCube({MakeRaster({2, 1, rstU8, {{7, 9}}}), MakeRaster({2, 1, rstU8, {{50, 70}}})});
  const auto dodged = Apply("DodgingFunction", {{u"Raster", ValueOf(cube)}, {u"Table", Tones({{-1, 0, 100, 20}})}});
  for (const double day : {1, 2}) ExpectValues(Read(At(dodged, u"StdTime", day)), {80, 120});
}

// Without the NoData pixel, the mean is 5 and the deviation 4, a gain of 2.5. The 1 becomes -5 and
// is clamped to 0, which is also the NoData value, yet it must stay a valid pixel.
TEST(DodgingTest, DarkPixelsDoNotBecomeNoData) {
  const auto input = MakeRaster({3, 1, rstU8, {{0, 1, 9}}});
  input->view.noData = Variant(0);
  ExpectValues(Read(Apply("DodgingFunction", {{u"Raster", ValueOf(input)}, {u"Table", Tones({{-1, 0, 5, 10}})}})),
               {hole, 0, 15});
}

TEST(DodgingTest, WarnsOfBandsWithoutATarget) {
  const Variant input = ValueOf(MakeRaster({2, 1, rstU8, {{7, 9}, {7, 9}, {7, 9}}}));
  const auto warnings = [&](std::initializer_list<RowValues> rows) {
    return one_row::WarningsOf("DodgingFunction", {{u"Raster", input}, {u"Table", Tones(rows)}});
  };
  EXPECT_EQ(warnings({{-1, 0, 5, 1}, {-1, 1, 5, 1}, {-1, 2, 5, 1}}), "");
  // The row of item 0 is no target, so band 0 is reported along with band 2, which has no row.
  EXPECT_NE(warnings({{-1, 1, 5, 1}, {0, 0, 5, 1}}).find("bands 0, 2 "), std::string::npos);
  EXPECT_NE(warnings({{0, 0, 5, 1}}).find("corrects nothing"), std::string::npos);
}

TEST(DodgingTest, NeedsAnEngineOrATable) {
  const Variant input = ValueOf(MakeRaster({2, 1, rstF32, {{7, 9}}}));
  ComPtr<BasicRasterDataset> dataset;
  EXPECT_EQ(Bind("DodgingFunction", {{u"Raster", input}}, dataset), E_PENDING);
  const auto noFields = MakeMemoryTable(Make<Fields>()).Query<ITable>();
  EXPECT_EQ(Bind("DodgingFunction", {{u"Raster", input}, {u"Table", noFields}}, dataset), E_INVALIDARG);
  // Floating-point pixels keep their fractions: (7 - 8) * 0.25 + 0.5 = 0.25.
  ExpectValues(Read(Apply("DodgingFunction", {{u"Raster", input}, {u"Table", Tones({{-1, 0, 0.5, 0.25}})}})),
               {0.25, 0.75});
}

}  // namespace
}  // namespace tovi::test
