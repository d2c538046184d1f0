/*
 * Checks how a raster's view steers reading: which slices reach the source, when a read is
 * refused, and when two views may share pixels. Most tests build a small raster, change its view
 * and then read it or compare keys made from it. Slices travel from the outermost raster through
 * nested functions to a dataset that records them. Keys must be equal only if the pixels are, and
 * otherwise tell whether one view is a shift of the other by whole cells.
 */
#include <functional>

#include "platform/host/rasters/PixelKey.h"
#include "tests/Support.h"

namespace tovi::test {
namespace {

const Picture square{.columns = 2, .rows = 2, .bands = {{1, 2, 3, 4}, {5, 6, 7, 8}}, .reference = "EPSG:32633"};

// The index selects nothing: it is only a label of the slice.
SliceDefinition Day(double day, std::int32_t index = SliceDefinition::noIndex) {
  // The range begins and ends at the same day, so Day(2, 7) selects only day 2 and carries the
  // label 7.
  return {.entries = {{u"sst", u"StdTime", {{day, day}}}}, .index = index};
}

TEST(ViewTest, RefusesASeriesThatIsNotAsLongAsItsSlices) {
  const auto own = MakeRaster(square);
  const auto finer = own->Copy();
  // Asks for 4 × 4 cells where the dataset has 2 × 2, so that the check is also tested for a view
  // that does not match the dataset's own cells.
  finer->view.grid.columns = finer->view.grid.rows = 4;
  const auto computed = Apply("ArithmeticFunction", {{u"Raster", ValueOf(own)}, {u"Raster2", Variant(1)}});
  // Blocks for 50 slices of rasters that have none.
  for (const auto& raster : {own, finer, computed})
    EXPECT_EQ(raster->Read(0, 0, *PixelBlock::Create(2, 2, 2, raster->view.pixelType, 50)), E_INVALIDARG);
  const auto series = PixelBlock::Create(2, 2, 2, computed->view.pixelType, 50);
  // Calls the dataset directly, so it has to refuse the block itself and cannot rely on a check in
  // Raster::Read.
  EXPECT_EQ(computed->view.Dataset()->ReadPixels(0, 0, *computed, *series), E_INVALIDARG);
}

// Records the slices of the last read.
struct SliceWitness final : BasicRasterDataset {
  // The witness has no pixels, but FullRaster needs a description, so it borrows that of a real
  // dataset.
  SliceWitness() {
    m_about = MakeRaster(square)->view.Dataset()->About();
    m_about.isComputed = true;
  }
  // Leaves the block untouched and reports success, so the values of such a read mean nothing;
  // only the recorded slices count.
  HRESULT ReadPixels(std::int64_t, std::int64_t, const Raster& raster, PixelBlock&) override {
    asked = raster.view.slices;
    return S_OK;
  }
  SliceDefinition asked;
};

TEST(ViewTest, SlicesPassThroughFunctionsToTheirSource) {
  const struct {
    const char* what;
    SliceDefinition ofReader;
    bool isFixed;
    SliceDefinition expected;
  } cases[] = {
      {"the slices of the reader, without their index", Day(2, 7), false, Day(2)},
      {"a reader without slices", {}, false, Day(1, 0)},
      {"fixed slices of the input", Day(2, 7), true, Day(1, 0)},
  };
  for (const auto& c : cases) {
    // A new witness for each case, so that slices recorded in an earlier case cannot satisfy a
    // later one.
    const auto witness = Make<SliceWitness>();
    const auto input = witness->FullRaster();
    input->view.slices = Day(1, 0);
    input->view.slicesAreFixed = c.isFixed;
    const auto inner = Apply("ArithmeticFunction", {{u"Raster", ValueOf(input)}, {u"Raster2", Variant(1)}});
    // Two nested functions show that slices pass through more than one level.
    const auto outer = Apply("ArithmeticFunction", {{u"Raster", ValueOf(inner)}, {u"Raster2", Variant(1)}});
    outer->view.slices = c.ofReader;
    Read(outer);
    EXPECT_TRUE(witness->asked == c.expected) << c.what;
    // The index is compared separately, so a label that was wrongly kept or lost shows up even if
    // == ignores it.
    EXPECT_EQ(witness->asked.index, c.expected.index) << c.what;
  }
}

TEST(PixelKeyTest, DiffersIfPixelsMayDiffer) {
  const auto raster = MakeRaster(square);
  raster->view.slices = Day(1);
  // NaN is not equal to itself, so a key that compared NoData with a plain == would already fail
  // the case "nothing".
  raster->view.noData = Variant(std::nan(""));
  const struct {
    const char* what;
    std::function<void(RasterView&)> change;
    bool isSame;
  } cases[] = {
      {"nothing", [](RasterView&) {}, true},
      {"slice index", [](RasterView& v) { v.slices.index = 3; }, true},
      {"letter case of a dimension", [](RasterView& v) { v.slices.entries[0].dimension = u"stdtime"; }, true},
      {"no transform for an identity", [](RasterView& v) { v.transform = nullptr; }, true},
      {"slice", [](RasterView& v) { v.slices = Day(2); }, false},
      {"variable", [](RasterView& v) { v.slices.entries[0].variable = u"SST"; }, false},
      {"order of bands", [](RasterView& v) { std::swap(v.bands[0], v.bands[1]); }, false},
      {"dataset", [](RasterView& v) { v.bands = MakeRaster(square)->view.bands; }, false},
      {"type", [](RasterView& v) { v.pixelType = rstU8; }, false},
      {"NoData", [](RasterView& v) { v.noData = Variant(2.0); }, false},
      {"resampling", [](RasterView& v) { v.resampling = rstCubic; }, false},
      {"overviews", [](RasterView& v) { v.overviewThreshold = 0.5; }, false},
      {"cell size", [](RasterView& v) { v.grid.columns = 3; }, false},
      {"reference", [](RasterView& v) { v.grid.reference = nullptr; }, false},
      {"shift by half a cell",
       [](RasterView& v) {
         // Cells are 1 wide, so this moves the grid by 0.5 cells, which no whole CellOffset can
         // express.
         v.grid.extent = {0.5, -2, 2.5, 0};
       },
       false},
  };
  for (const auto& c : cases) {
    RasterView changed = raster->view;
    c.change(changed);
    EXPECT_EQ(PixelKey(raster->view) == PixelKey(changed), c.isSame) << c.what;
    EXPECT_EQ(PixelKey(raster->view).OffsetOf(PixelKey(changed)).has_value(), c.isSame) << c.what;
  }
}

TEST(PixelKeyTest, FindsAnotherWindowOnTheSameCells) {
  const RasterView whole = MakeRaster(square)->view;
  RasterView window = whole;
  window.grid.extent = {1, -1, 3, 1};
  EXPECT_FALSE(PixelKey(whole) == PixelKey(window));
  // The window starts one column to the right and one row higher. Rows count downwards, hence the
  // offset of -1.
  EXPECT_EQ(PixelKey(whole).OffsetOf(PixelKey(window)), (CellOffset{1, -1}));
}

TEST(PixelKeyTest, ChangesWhenTheDatasetIsBoundAgain) {
  const auto raster = Apply("ArithmeticFunction", {{u"Raster", ValueOf(MakeRaster(square))}, {u"Raster2", Variant(1)}});
  // The key must hold its own state from before the refresh. If it only referred to the view, both
  // sides would change together and stay equal.
  const PixelKey before(raster->view);
  ASSERT_EQ(raster->view.Dataset()->RefreshFromFunction(), S_OK);
  EXPECT_FALSE(before == PixelKey(raster->view));
}

// Errors of an earlier read on the same thread must not appear in a later one.
TEST(View, ReadsDoNotReportEarlierErrors) {
  const auto raster = MakeRaster({.columns = 2, .rows = 1, .bands = {{1, 2}}});
  // Comes after MakeRaster, so that only the read can remove the leftover error.
  ChainError(E_FAIL, u"secret.tif", {});
  ExpectValues(Read(raster), {1, 2});
  EXPECT_TRUE(ErrorText().empty());
}

}  // namespace
}  // namespace tovi::test
