// The georeferencing of a chain, and its operations on the rasters that it reads.
#include "platform/toolkit/arguments/Chain.h"
#include "tests/Folders.h"
#include "tests/dataset/Interruption.h"

namespace tovi::test {
namespace {

// Takes the reference from the grid of a one-pixel raster, so that the code is interpreted the
// same way as for the stored test files.
ComPtr<ISpatialReference> ReferenceOfCode(const char* code) {
  return MakeRaster({.columns = 1, .rows = 1, .bands = {{1}}, .reference = code})->view.grid.reference;
}

class Placement : public FolderTest {
 protected:
  // Four columns and two rows of size 10 from the corner (100, 50) give an extent of x 100 to 140
  // and y 30 to 50. The tests below rely on these numbers.
  Placement() {
    Store(u"a.tif", {.columns = 4,
                     .rows = 2,
                     .type = rstU8,
                     .bands = {{1, 2, 3, 4, 5, 6, 7, 8}},
                     .left = 100,
                     .top = 50,
                     .cellSize = 10,
                     .reference = "EPSG:32633"});
    chain = SaveChain(Chain("IdentityFunction", {{u"Raster", PathOf(u"a.tif")}}), u"chain.zfr");
  }
  ComPtr<BasicRasterDataset> chain;
};

TEST_F(Placement, ChangesOfReferenceAndTransformAreSaved) {
  const auto edit = chain.Query<IGeoDatasetSchemaEdit2>();
  ASSERT_EQ(edit->AlterSpatialReference(ReferenceOfCode("EPSG:32634")), S_OK);
  // Opens the file again instead of asking the edited object, which shows that the edit itself has
  // written the change.
  const auto opened = Open(u"chain.zfr");
  EXPECT_TRUE(IsSameSpatialReference(opened->About().reference, ReferenceOfCode("EPSG:32634")));
  // The reference is replaced without projecting the coordinates, so the left edge stays at 100.
  // The input keeps its own reference.
  EXPECT_EQ(opened->About().extent.xmin, 100);
  EXPECT_TRUE(IsSameSpatialReference(Open(u"a.tif")->About().reference, ReferenceOfCode("EPSG:32633")));
  ExpectValues(Read(opened->FullRaster()), {1, 2, 3, 4, 5, 6, 7, 8});

  // Maps the 40 by 20 extent to 8 by 4, a factor of 0.2, so the cells shrink from 10 to 2 while
  // the pixels stay as they were.
  ASSERT_EQ(edit->AlterGeodataXform(MakeRectangleTransform({100, 30, 140, 50}, {0, 0, 8, 4}, nullptr)), S_OK);
  const Grid grid = Open(u"chain.zfr")->FullRaster()->view.grid;
  EXPECT_EQ(grid.extent.xmax, 8);
  EXPECT_EQ(grid.CellWidth(), 2);
  ExpectValues(Read(Open(u"chain.zfr")->FullRaster()), {1, 2, 3, 4, 5, 6, 7, 8});
}

TEST_F(Placement, FootprintIsTheExtent) {
  ComPtr<IGeometry> outline;
  ComPtr<IMapPoint> center;
  const auto dataset = chain.Query<IFunctionRasterDataset>();
  ASSERT_EQ(dataset->ComputeFootprintAndCenter(/*pointsOfSide=*/24, &outline, &center), S_OK);
  ComPtr<IEnvelope> box;
  outline->get_Envelope(&box);
  const WKSEnvelope bounds = CoordsOf(box);
  EXPECT_EQ(bounds.xmin, 100);
  EXPECT_EQ(bounds.ymax, 50);
  EXPECT_EQ(bounds.xmax, 140);
  EXPECT_EQ(bounds.ymin, 30);
  double x = 0, y = 0;
  center->get_X(&x);
  center->get_Y(&y);
  EXPECT_EQ(x, 120);
  EXPECT_EQ(y, 40);
}

// With blocks of 3 by 1, block (1, 1) starts at column 3 of row 1, which holds the value 8. The
// raster has only four columns, so the rest of the block lies outside and is masked.
TEST_F(Placement, ReadBlockCountsInBlocksOfTheRequestedSize) {
  const auto blocks = chain.Query<IRawBlocks>();
  const auto block = PixelBlock::Create(3, 1, 1, rstU8);
  ASSERT_EQ(blocks->ReadBlock(1, 1, /*level=*/0, block), S_OK);
  EXPECT_EQ(block->Pixels<std::uint8_t>(0)[0], 8);
  EXPECT_FALSE(block->Mask(0).IsValid(1));
  EXPECT_EQ(blocks->ReadBlock(0, 0, /*level=*/1, block), E_INVALIDARG);
}

// Simplify removes functions that change nothing. It keeps the other ones, and datasets with their own file.
TEST_F(Placement, SimplerChainsGiveTheSamePixels) {
  const auto identity = [](const Variant& raster) { return ValueOf(Apply("IdentityFunction", {{u"Raster", raster}})); };
  const auto sum = [](const Variant& raster) {
    return Chain("ArithmeticFunction", {{u"Raster", raster}, {u"Raster2", 1}});
  };
  // Counts the identity functions in the whole chain, including those in datasets that serve as
  // input to others.
  const auto count = [](const ComPtr<BasicRasterDataset>& dataset) {
    ComPtr<IArray> found;
    FindMemberFunctionsByCLSID(dataset->Identity(), CLSID_IdentityFunction, &found);
    return ElementsOf(found).size();
  };
  // The inner chain has two identities, and the outer one adds a third around it. Both also add 1,
  // so 1 becomes 3 at the end.
  const auto inner = sum(identity(identity(Variant(PathOf(u"a.tif")))));
  const auto outer = sum(identity(ValueOf(inner->FullRaster())));
  EXPECT_EQ(count(outer), 3u);
  ASSERT_EQ(outer.Query<IFunctionRasterDataset>()->Simplify(), S_OK) << ToUtf8(ErrorText());
  EXPECT_EQ(count(outer), 0u);
  // The inner dataset still has both of its identities, so simplifying the outer chain must not
  // alter a dataset that it reads.
  EXPECT_EQ(count(inner), 2u);
  ExpectValues(Read(outer->FullRaster()), {3, 4, 5, 6, 7, 8, 9, 10});
  // S_FALSE means that there was nothing to remove, here because the first call removed it all.
  EXPECT_EQ(outer.Query<IFunctionRasterDataset>()->Simplify(), S_FALSE);
  // The identity in chain.zfr stays, because that dataset has its own file.
  EXPECT_EQ(sum(ValueOf(chain->FullRaster())).Query<IFunctionRasterDataset>()->Simplify(), S_FALSE);
}

TEST_F(Placement, PyramidsOfItsInputsAreCompleteOrMissingAfterAnInterruption) {
  Values ramp(600 * 300);
  // Two neighbouring columns share a value and all rows are equal: columns 0 and 1 hold 0, columns
  // 2 and 3 hold 1. At half the resolution, column i is therefore i % 100, whichever neighbour is
  // picked.
  for (std::size_t i = 0; i < ramp.size(); ++i) ramp[i] = static_cast<double>(i % 600 / 2 % 100);
  Store(u"big.tif", {.columns = 600, .rows = 300, .type = rstU8, .bands = {ramp}});
  const std::string before = BytesOf(u"big.tif");
  const auto sum = Chain("ArithmeticFunction", {{u"Raster", PathOf(u"big.tif")}, {u"Raster2", 0}});
  const auto pyramids = sum.Query<IRasterPyramid3>();
  const auto levels = [&] { return Open(u"big.tif")->About().overviews; };
  // Accepts any success code, since a run that was disturbed early may have left no pyramids to
  // delete.
  const int runs = InterruptEachWrite([&] { EXPECT_GE(pyramids->DeletePyramids(), 0); },
                                      [&] { return pyramids->Build(/*levels=*/-1, rstNearest) == S_OK; },
                                      [&](Outcome outcome) {
                                        // A failed build must leave no levels at all. After a
                                        // kill, either none or the complete set is accepted.
                                        EXPECT_TRUE(outcome != Outcome::Failure || levels().empty());
                                        if (levels().empty()) return;
                                        // The two levels of a 600 by 300 raster are 300 by 150 and
                                        // 150 by 75.
                                        ASSERT_EQ(levels().size(), 2u);
                                        EXPECT_EQ(levels()[1], std::pair(150, 75));
                                        const auto coarse = Open(u"big.tif")->FullRaster();
                                        // Asking for half the columns and rows over the same
                                        // extent makes the read use the coarse resolution. The
                                        // first 300 values are its first row.
                                        coarse->view.grid.columns = 300;
                                        coarse->view.grid.rows = 150;
                                        const Values pixels = Read(coarse);
                                        for (std::size_t i = 0; i < 300; ++i) EXPECT_EQ(pixels[i], i % 100);
                                      });
  EXPECT_GT(runs, 5);
  // The file itself must keep its bytes, so the pyramids have to be stored outside it.
  EXPECT_EQ(BytesOf(u"big.tif"), before);
}

TEST_F(Placement, InputsOfAnInnerChainFileAreListedAndGetPyramids) {
  Values ramp(600 * 2);
  for (std::size_t i = 0; i < ramp.size(); ++i) ramp[i] = static_cast<double>(i % 600 / 2 % 100);
  // Replaces the input of chain.zfr, which refers to it by path, with one wide enough for a
  // pyramid level.
  Store(u"a.tif", {.columns = 600, .rows = 2, .type = rstU8, .bands = {ramp}});
  const auto sum = Chain("ArithmeticFunction", {{u"Raster", PathOf(u"chain.zfr")}, {u"Raster2", 0}});
  ComPtr<IStringArray> files;
  ASSERT_EQ(sum.Query<IFunctionRasterDataset>()->GetFiles(/*area=*/nullptr, &files), S_OK);
  // The list names the inner chain file first and then the raster that it reads in turn.
  EXPECT_EQ(ElementsOf(files), (std::vector{PathOf(u"chain.zfr"), PathOf(u"a.tif")}));
  ASSERT_EQ(sum.Query<IRasterPyramid3>()->Build(1, rstNearest), S_OK);
  // Opened while the level exists and kept open over the deletion below, unlike the datasets that
  // are opened afresh for each check.
  const auto stored = Open(u"a.tif");
  ASSERT_EQ(stored->About().overviews.size(), 1u);

  // A raster that is open can still be read after its pyramids have been deleted.
  ASSERT_EQ(sum.Query<IRasterPyramid3>()->DeletePyramids(), S_OK);
  EXPECT_TRUE(Open(u"a.tif")->About().overviews.empty());
  ASSERT_EQ(stored->SetProperty(u"Sensor", Variant(u"eye")), S_OK);  // reopens the file
  const auto coarse = stored->FullRaster();
  coarse->view.grid.columns = 300;
  coarse->view.grid.rows = 1;
  const Values pixels = Read(coarse);
  for (std::size_t i = 0; i < pixels.size(); ++i) EXPECT_EQ(pixels[i], i % 100);
}

}  // namespace
}  // namespace tovi::test
