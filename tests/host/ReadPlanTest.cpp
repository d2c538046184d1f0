#include "platform/host/rasters/ReadPlan.h"

#include "tests/Support.h"

namespace tovi::test {
namespace {

struct DescribedDataset final : BasicRasterDataset {
  DescribedDataset(const Grid& native, Cells cells, PixelDecision decision) {
    m_about.PutMapGrid(native);
    m_about.bandCount = 1;
    m_about.pixelType = rstF32;
    m_about.isComputed = true;
    m_about.cells = cells;
    m_about.pixelDecision = decision;
  }
  HRESULT ReadPixels(std::int64_t, std::int64_t, const Raster&, PixelBlock&) override { return E_NOTIMPL; }
};

// The table in ARCHITECTURE.md.
TEST(ReadPlanTest, ComputesOnTheRequestedCellsOrOnItsOwn) {
  using enum ReadPlan::Step;
  const struct {
    Cells cells;
    PixelDecision decision;
    ReadPlan::Step same, larger, smaller, onOtherMap, setByChain;  // the last are larger cells, too
  } cases[] = {
      {Cells::Own, PixelDecision::Nothing, TakeCells, Resample, Resample, Resample, Resample},
      {Cells::OfReader, PixelDecision::Nothing, TakeCells, ComputeOnGrid, ComputeOnGrid, Resample, Resample},
      {Cells::OfReader, PixelDecision::Results, TakeCells, Resample, Resample, Resample, Resample},
      {Cells::OfZoomedOutReader, PixelDecision::Nothing, TakeCells, ComputeOnGrid, Resample, Resample, Resample},
      {Cells::OfCoarserReader, PixelDecision::Nothing, TakeCells, ComputeOnGrid, Resample, Resample, ComputeOnGrid},
      {Cells::OfReaderOnAnyMap, PixelDecision::Nothing, ComputeOnGrid, ComputeOnGrid, ComputeOnGrid, ComputeOnGrid,
       ComputeOnGrid},
  };
  const Grid native =
      MakeRaster({.columns = 4, .rows = 4, .bands = {Values(16)}, .reference = "EPSG:32633"})->view.grid;
  const Grid otherMap =
      MakeRaster({.columns = 4, .rows = 4, .bands = {Values(16)}, .left = 10, .reference = "EPSG:4326"})->view.grid;
  // WGS 84 and ETRS89 differ by a tenth of a millimetre.
  const Grid sameCoordinates =
      MakeRaster({.columns = 4, .rows = 4, .bands = {Values(16)}, .reference = "EPSG:25833"})->view.grid;
  for (const auto& c : cases) {
    const auto dataset = Make<DescribedDataset>(native, c.cells, c.decision);
    const auto stepFor = [&](const Grid& grid, std::int32_t side, bool isSetByChain = false) {
      RasterView view = dataset->FullRaster()->view;
      view.grid = grid;
      view.grid.columns = view.grid.rows = side;
      view.prefersFullResolution = isSetByChain;
      return PlanRead(view, *dataset).step;
    };
    SCOPED_TRACE(&c - cases);
    EXPECT_EQ(stepFor(native, 4), c.same);
    EXPECT_EQ(stepFor(sameCoordinates, 4), c.same);
    EXPECT_EQ(stepFor(sameCoordinates, 2), c.larger);
    EXPECT_EQ(stepFor(native, 2), c.larger);
    EXPECT_EQ(stepFor(native, 8), c.smaller);
    EXPECT_EQ(stepFor(otherMap, 4), c.onOtherMap);
    EXPECT_EQ(stepFor(native, 2, /*isSetByChain=*/true), c.setByChain);
  }
}

}  // namespace
}  // namespace tovi::test
