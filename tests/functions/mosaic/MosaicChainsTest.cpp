// A mosaic must have the same pixels below any other function, and in any window.
#include <random>

#include "platform/toolkit/arguments/Template.h"
#include "platform/toolkit/catalogs/MosaicFunction.h"
#include "tests/Folders.h"
#include "tests/functions/mosaic/Catalogs.h"

namespace tovi::test {
namespace {

// Rasters at the same place with missing pixels and smaller footprints.
std::vector<CatalogItem> ManyItems(int count) {
  std::mt19937 random(7);
  const auto among = [&](int first, int last) { return std::uniform_int_distribution(first, last)(random); };
  std::vector<CatalogItem> items;
  for (int i = 0; i < count; ++i) {
    Picture picture{.columns = 12, .rows = 12, .type = rstS16, .bands = {{}}};
    picture.left = among(0, 10);
    picture.top = among(-10, 0);
    for (int pixel = 0; pixel < 144; ++pixel)
      picture.bands[0].push_back(among(0, 99) < 97 ? hole : Values::value_type(among(0, 250)));
    const ComPtr<Raster> raster = MakeRaster(picture);
    WKSEnvelope box = raster->view.grid.extent;
    box.xmax -= among(0, 3);
    // CellSizeTolerance treats sizes as equal that differ by less than 80 %, like 1 and 1.5, but not 1 and 2.2.
    const Variant cellSizes[] = {Variant(1.0), Variant(1.5), Variant(2.2)};
    items.push_back({raster,
                     {{u"Rank", among(0, 9)},
                      {u"SOrder", among(0, 99)},
                      {u"LowPS", cellSizes[among(0, 2)]},
                      {u"CenterX", Variant((box.xmin + box.xmax) / 2)},
                      {u"CenterY", Variant((box.ymin + box.ymax) / 2)}},
                     MakePolygon(box, nullptr)});
  }
  return items;
}

// Reads all items, like writers of files.
ComPtr<Raster> WithAllItems(const ComPtr<Raster>& raster) {
  const ComPtr<Raster> whole = raster->Copy();
  whole->view.readsAllMosaicItems = true;
  return whole;
}

class MosaicChainsTest : public FolderTest {};

// A mosaic combines at most twenty rasters for display, but all of them for a file.
TEST_F(MosaicChainsTest, ShowTheSamePixelsInAnyWindowAndBelowOtherFunctions) {
  const Variant catalog = ValueOf(MakeCatalog(ManyItems(100)));
  for (int method = toviMosaicNone; method <= toviMosaicSeamline; ++method)
    for (const int type :
         {rstMosaicFirst, rstMosaicLast, rstMosaicMin, rstMosaicMax, rstMosaicMean, rstMosaicBlend, rstMosaicSum}) {
      if (method == toviMosaicSeamline && type != rstMosaicBlend) continue;
      SCOPED_TRACE("method " + std::to_string(method) + ", operator " + std::to_string(type));
      const Named settings{{u"Catalog", catalog},          {u"MosaicMethod", method},
                           {u"MosaicOperator", type},      {u"OrderField", u"Rank"},
                           {u"OrderBaseValue", 4.0},       {u"BlendWidth", 6},
                           {u"LockRasterIDs", u"9;70;33"}, {u"Viewpoint", Variant(MakePoint(11, -4))}};
      const ComPtr<Raster> mosaic = Apply("MosaicFunction", settings);
      const Values direct = Read(WithAllItems(mosaic));
      ExpectValues(Read(WithAllItems(mosaic), /*band=*/0, /*blockSize=*/5), direct);

      const ComPtr<Raster> sum =
          Apply("ArithmeticFunction", {{u"Raster", ValueOf(mosaic)}, {u"Raster2", 0}, {u"Operation", u"Sum"}});
      const ComPtr<Raster> outer = Apply("MosaicFunction", {{u"Catalog", ValueOf(MakeCatalog({{mosaic}}))}});
      for (const auto& above : {sum, outer})
        ExpectValues(Read(WithAllItems(above), /*band=*/0, /*blockSize=*/7), direct);
    }
}

TEST_F(MosaicChainsTest, ShowTheSamePixelsInAStoredChain) {
  std::vector<CatalogItem> items = ManyItems(30);
  for (std::size_t i = 0; i < items.size(); ++i) {
    const String path = PathOf(NumberToText(static_cast<std::int64_t>(i)) + u".tif");
    ASSERT_EQ(SaveRaster(*items[i].raster, path), S_OK);
    items[i].values.emplace_back(u"Raster", Variant(path));
  }
  for (const int type : {rstMosaicFirst, rstMosaicMax, rstMosaicBlend}) {
    const ComPtr<BasicRasterDataset> chain =
        Chain("MosaicFunction", {{u"Catalog", ValueOf(MakeCatalog(items))}, {u"MosaicOperator", type}});
    ExpectValues(Read(WithAllItems(SaveChain(chain, u"mosaic.zfr")->FullRaster())),
                 Read(WithAllItems(chain->FullRaster())));
  }
}

// With DRA, a stretch adapts to the range of the pixels that are written. These must not be a single block of the
// mosaic.
TEST_F(MosaicChainsTest, ItemsAdaptToTheWholeWrittenArea) {
  constexpr int minimumMaximum = 5;
  Values ramp;
  for (int i = 0; i < 100; ++i) ramp.emplace_back(i);
  const auto raster = MakeRaster({.columns = 100, .rows = 1, .type = rstU8, .bands = {ramp}});
  const auto item =
      Apply("StretchFunction", {{u"Raster", ValueOf(raster)}, {u"StretchType", minimumMaximum}, {u"DRA", true}});
  const auto mosaic = Apply("MosaicFunction", {{u"Catalog", ValueOf(MakeCatalog({{item}}))}})->Copy();
  mosaic->view.request = mosaic->view.grid.extent;
  const Values whole = Read(mosaic);
  EXPECT_EQ(whole.front(), 0);
  EXPECT_EQ(whole.back(), 255);
  ExpectValues(Read(mosaic, /*band=*/0, /*blockSize=*/10), whole);
}

// A host can lift the limit for all readers of a dataset, however deep the mosaic is nested.
TEST_F(MosaicChainsTest, ALiftedLimitReachesEveryMosaicBelow) {
  std::vector<CatalogItem> items;
  for (int i = 1; i <= 30; ++i) items.push_back({MakeRaster({.columns = 1, .rows = 1, .type = rstU8, .bands = {{i}}})});
  const auto mosaic =
      Apply("MosaicFunction", {{u"Catalog", ValueOf(MakeCatalog(items))}, {u"MosaicOperator", rstMosaicMax}});
  const auto sum = Apply("ArithmeticFunction",
                         {{u"Raster", ValueOf(mosaic)}, {u"Raster2", ValueOf(mosaic)}, {u"Operation", u"Sum"}});
  ExpectValues(Read(sum), {40});  // the maximum of the first 20 items, twice
  const auto limit = Query<IMultiresolutionRasterDataset>(sum->view.Dataset());
  ASSERT_EQ(limit->ReleaseRasterCountLimit(), S_OK);
  ExpectValues(Read(sum), {60});
  ASSERT_EQ(limit->RestoreRasterCountLimit(), S_OK);
  ExpectValues(Read(sum), {40});
}

}  // namespace
}  // namespace tovi::test
