#include "platform/host/documents/JsonConverter.h"
#include "platform/host/rasters/RasterInfo.h"
#include "platform/toolkit/catalogs/MosaicLODInfos.h"
#include "tests/Support.h"

namespace tovi::test {
namespace {

Variant LevelsOfDetail() {
  // The same 4 × 4 units with cell sizes 4, 1 and 2, each with a different value.
  const ComPtr<IArray> list = MakeObjectArray();
  list->Add(static_cast<IRaster*>(MakeRaster({1, 1, rstU8, {{40}}, 0, 0, 4})));
  list->Add(static_cast<IRaster*>(MakeRaster({4, 4, rstU8, {Values(16, 10)}})));
  list->Add(static_cast<IRaster*>(MakeRaster({2, 2, rstU8, {Values(4, 20)}, 0, 0, 2})));
  return list;
}

TEST(Pyramid, CoarseCellsComeFromTheRasterThatHasThem) {
  const auto raster = Apply("PyramidFunction", {{u"Rasters", LevelsOfDetail()}});
  EXPECT_EQ(raster->view.grid.columns, 4);
  ExpectConsistentReads(raster);
  ExpectValues(Read(raster), Values(16, 10));
  const auto coarse = raster->Copy();
  coarse->view.grid.columns = coarse->view.grid.rows = 2;
  ExpectValues(Read(coarse), Values(4, 20));
  // Explicit cell sizes replace those of the rasters.
  const auto withGivenSizes =
      Apply("PyramidFunction", {{u"Rasters", LevelsOfDetail()}, {u"LODInfos", MakeArray({{8, 1, 4}})}});
  withGivenSizes->view.grid.columns = withGivenSizes->view.grid.rows = 2;
  ExpectValues(Read(withGivenSizes), Values(4, 10));
}

TEST(Pyramid, NeedsRasters) {
  ComPtr<BasicRasterDataset> dataset;
  EXPECT_TRUE(Failed(Bind("PyramidFunction", {{u"Rasters", Variant(MakeObjectArray())}}, dataset)));
  EXPECT_NE(ErrorText().find(u"Rasters"), String::npos);
}

ComPtr<IMosaicLODInfos> MakeLevels() {
  const auto levels = Create<IMosaicLODInfos>(CLSID_MosaicLODInfos);
  for (const double size : {1, 2, 4, 8}) levels->Add(size, size * 10);
  return levels;
}

double Find(IMosaicLODInfos& levels, double size, std::int32_t mode) {
  double found = 0, value = 0;
  EXPECT_EQ(levels.FindLevel(size, mode, &found, &value), S_OK);
  EXPECT_EQ(value, found * 10);
  return found;
}

TEST(MosaicLODInfos, FindsTheLevelByTheRoundingMode) {
  const auto levels = MakeLevels();
  const struct {
    double size;
    std::int32_t mode;  // 0: the finer level, 1: the nearer one, 3: the coarser one
    double level;
  } cases[] = {{3, 1, 2}, {2.5, 1, 2}, {3, 3, 4},  {3, 0, 2},   {2.9, 0, 2},
               {4, 0, 4}, {4, 3, 4},   {10, 1, 8}, {0.5, 1, 1}, {2.005, 3, 2}};  // 2.005 counts as 2
  for (const auto& [size, mode, level] : cases) EXPECT_EQ(Find(*levels, size, mode), level) << size << ' ' << mode;
  double size = 0, value = 0;
  EXPECT_EQ(levels->FindLevel(3, 5, &size, &value), E_INVALIDARG);
  EXPECT_EQ(levels->put_ScaleDivisor(0), E_INVALIDARG);
  levels->put_ScaleDivisor(2);
  EXPECT_EQ(Find(*levels, 2, 1), 2);  // a divisor has no effect without a multiplier
  levels->put_ScaleMultiplier(4);
  EXPECT_EQ(Find(*levels, 2, 1), 4);
  levels->RemoveAll();
  EXPECT_EQ(levels->FindLevel(3, 1, &size, &value), E_FAIL);
}

TEST(MosaicLODInfos, PersistsInEveryForm) {
  const auto levels = MakeLevels();
  levels->put_ScaleDivisor(3);
  const std::string saved = Saved(levels.Query<IUnknown>());
  constexpr std::size_t record = 16 + 4;  // the class and the length stand before the object's own bytes
  // The version, the number of levels, their sizes and values, the divisor and the multiplier.
  ASSERT_EQ(saved.size(), record + 2 + 4 + 4 * 16 + 8 + 8);
  EXPECT_EQ(saved[record + 2], 4);
  ComPtr<IUnknown> copy, json;
  ASSERT_EQ(CloneThroughStream(levels.Query<IUnknown>(), copy), S_OK);
  EXPECT_EQ(Saved(copy), saved);
  ASSERT_EQ(ObjectToJSON(levels.Query<IUnknown>(), json), S_OK);
  ASSERT_EQ(ObjectFromJSON(json, /*typeName=*/nullptr, copy), S_OK);
  EXPECT_EQ(Saved(copy), saved);
}

}  // namespace
}  // namespace tovi::test
