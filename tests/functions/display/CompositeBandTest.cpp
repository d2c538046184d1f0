/*
 * Checks a function that stacks the bands of several rasters into one raster. The tests build tiny
 * inputs, apply the function by name and compare the cells read back with values worked out by
 * hand. They follow what the inputs have to agree on, namely pixel type, extent, cell size and
 * alignment, and what stays separate for a band, such as how it is resampled. The last test is
 * about the forms in which the list of inputs may be passed.
 */
#include "platform/host/rasters/RasterBand.h"
#include "tests/Folders.h"
#include "tests/functions/display/OneRow.h"

namespace tovi::test::one_row {
namespace {

constexpr char composite[] = "CompositeBandFunction";

TEST(CompositeBand, StacksBandsInOrderInATypeThatHoldsAll) {
  const auto bytes = Line(rstU8, {{1, 200}, {hole, 4}}), signs = Line(rstS8, {{-5, 6}});
  const auto output = Apply(composite, {{u"Rasters", Objects({ValueOf(bytes), ValueOf(signs)})}});
  ExpectConsistentReads(output);
  // Unsigned bytes cannot hold -5 and signed bytes cannot hold 200, so the next type that holds
  // both is S16.
  EXPECT_EQ(output->view.pixelType, rstS16);
  ASSERT_EQ(output->BandCount(), 3);
  ExpectValues(Read(output, 0), {1, 200});
  ExpectValues(Read(output, 1), {hole, 4});
  ExpectValues(Read(output, 2), {-5, 6});

  // Bands may be repeated and reordered: position 2 of the new raster shows band 0, and position 3
  // shows band 1.
  const std::int32_t mixed[] = {1, 2, 0, 1};
  ExpectValues(Read(output->WithBands(mixed), 2), {1, 200});
  ExpectValues(Read(output->WithBands(mixed), 3), {hole, 4});
}

class CompositeBandFiles : public FolderTest {};

// A composite of classes and measurements, read on cells half as wide. Classes are not interpolated.
TEST_F(CompositeBandFiles, ResampleMeasurementsAndClassesDifferently) {
  const auto measured = Line(rstF32, {{10, 20}});
  // The threshold 15 splits the measurements 10 and 20 into the classes 0 and 1.
  const auto classes = Apply("ThresholdFunction", On(measured, {{u"Thresholds", Numbers({15})}}));
  ASSERT_EQ(SaveRaster(*classes, PathOf(u"classes.tif")), S_OK);
  const auto stack =
      Apply(composite, {{u"Rasters", Objects({ValueOf(Open(u"classes.tif")->FullRaster()), ValueOf(measured)})}});
  std::vector<ComPtr<Raster>> stacks{stack};
  // Saving and reopening shows whether the difference between the two bands survives in a file of
  // this format.
  for (const char16_t* name : {u"stack.tif", u"stack.img", u"stack.nc"}) {
    ASSERT_EQ(SaveRaster(*stack, PathOf(name)), S_OK) << ToUtf8(ErrorText());
    stacks.push_back(Open(name)->FullRaster());
  }
  // stacks[1] is the reopened TIFF, so these two outputs show that the difference also passes
  // through other functions.
  stacks.push_back(Apply("IdentityFunction", On(stacks[1])));
  stacks.push_back(Apply("MergeRastersFunction", {{u"Rasters", Objects({ValueOf(stacks[1])})}}));
  for (const ComPtr<Raster>& raster : stacks) {
    // The trace is the position in the list. It is computed from the address, so the loop has to
    // take references, not copies.
    SCOPED_TRACE(&raster - stacks.data());
    const auto finer = Resized(*raster, 4, 1);
    // The new cell centres are 0.25, 0.75, 1.25 and 1.75, the old ones 0.5 and 1.5. Interpolation
    // gives 10 + 0.25 · 10 = 12.5 at 0.75, while a class takes the nearest cell.
    ExpectValues(Read(finer, 0), {0, 0, 1, 1});
    ExpectValues(Read(finer, 1), {10, 12.5, 17.5, 20});
  }
}

TEST(CompositeBand, CoversAllInputsWithTheChosenCells) {
  const auto fine = Line(rstU8, {{1, 2}});
  const auto coarse = MakeRaster({.columns = 1, .rows = 1, .type = rstU8, .bands = {{9}}, .left = 2, .cellSize = 2});
  const Variant both = Objects({ValueOf(fine), ValueOf(coarse)});
  const auto output = Apply(composite, {{u"Rasters", both}});
  ExpectConsistentReads(output);
  // Together the inputs are 4 wide and 2 high, listed row by row in cells of size 1. The coarse
  // cell therefore appears as four cells of 9.
  ExpectValues(Read(output, 0), {1, 2, hole, hole, hole, hole, hole, hole});
  ExpectValues(Read(output, 1), {hole, hole, 9, 9, hole, hole, 9, 9});
  EXPECT_EQ(Apply(composite, {{u"Rasters", both}, {u"CellsizeType", 2}})->view.grid.columns, 2);  // the largest cells
  EXPECT_EQ(Output(CreateFunction(composite), both.punkVal)->view.grid.columns, 2)
      << "if only a list is passed, the largest cells are used";
}

TEST(CompositeBand, KeepsTheCellsOfTheFirstInput) {
  const auto shifted = MakeRaster({.columns = 1, .rows = 1, .type = rstU8, .bands = {{9}}, .left = -0.75});
  const auto output = Apply(composite, {{u"Rasters", Objects({ValueOf(Line(rstU8, {{10, 20}})), ValueOf(shifted)})}});
  // The second input begins at -0.75, but the extent grows by a whole cell to -1, so 10 and 20
  // keep their places without resampling.
  EXPECT_EQ(output->view.grid.extent.xmin, -1);
  ExpectValues(Read(output, 0), {hole, 10, 20});
}

TEST(CompositeBand, TakesBandsAndSingleRastersUnderAnyNameOfTheArgument) {
  const auto two = Line(rstU8, {{1, 2}, {3, 4}});
  // A single band counts as one input band and the raster as two, which makes three.
  const Variant list = Objects({Variant(two->view.Dataset()->Band(1)), ValueOf(two)});
  const auto output = Output(CreateFunction(composite), list.punkVal);
  ASSERT_EQ(output->BandCount(), 3);
  ExpectValues(Read(output, 0), {3, 4});
  for (const char16_t* name : {u"$$RasterValue", u"Rasters", u"Rasters[]", u"Raster", u"Raster[]"})
    EXPECT_EQ(Apply(composite, {{name, ValueOf(two)}})->BandCount(), 2) << ToUtf8(name);

  Variant stored;
  // A list stored under another of its names is found under "Rasters".
  FromJson<IRasterFunctionArguments>(composite, uR"({"Raster[]": ["a.tif", "b.tif"]})")->GetValue(u"Rasters", &stored);
  EXPECT_EQ(ElementsOf(ObjectOf<IArray>(stored).Get()).size(), 2u);
  ExpectRefused(composite, {{u"Rasters", Objects({})}}, "Rasters");
}

}  // namespace
}  // namespace tovi::test::one_row
