/*
 * Checks the box around the invalid pixels of a block, which Compute finds for one band or for all
 * bands and Holes returns. Compute gives S_OK if there are holes and S_FALSE if not. Rows are
 * exact, but columns are widened to whole bytes of the mask. The same object is used again after
 * the mask changes, so results of an earlier search must not remain.
 */
#include "platform/pelmora/BoundingBoxAroundHoles.h"

#include <gtest/gtest.h>

namespace tovi::test {
namespace {

using Box = BoundingBoxAroundHoles::Box;

void ExpectHoles(const BoundingBoxAroundHoles& holes, const Box& box) {
  const Box& found = holes.Holes();
  EXPECT_EQ(found.firstColumn, box.firstColumn);
  EXPECT_EQ(found.lastColumn, box.lastColumn);
  EXPECT_EQ(found.firstRow, box.firstRow);
  EXPECT_EQ(found.lastRow, box.lastRow);
}

TEST(BoundingBoxAroundHolesTest, ShrinksWithTheHoles) {
  const auto block = PixelBlock::Create(64, 64, 2, rstU8);
  BoundingBoxAroundHoles holes(*block, BoundingBoxAroundHoles::FirstBand);
  EXPECT_EQ(holes.Compute(block, 63, 63), S_FALSE);
  BitMask mask = block->Mask(0);
  mask.SetInvalid(3 * 64 + 20);
  mask.SetInvalid(40 * 64 + 63);
  EXPECT_EQ(holes.Compute(block, 63, 63), S_OK);
  // Column 20 lies in the byte of columns 16 to 23, so the box starts at 16.
  ExpectHoles(holes, {16, 63, 3, 40});
  mask.SetValid(40 * 64 + 63);
  EXPECT_EQ(holes.Compute(block, 63, 63), S_OK);
  ExpectHoles(holes, {16, 23, 3, 3});
  // Another part of the block is searched from the start.
  mask.SetInvalid(50 * 64);
  // The hole in column 20 is beyond the last column, 18, and no longer counts. The last row may
  // exceed the block.
  EXPECT_EQ(holes.Compute(block, 18, 1000), S_OK);
  ExpectHoles(holes, {0, 7, 50, 50});
  mask.SetAllValid();
  EXPECT_EQ(holes.Compute(block, 18, 1000), S_FALSE);
}

TEST(BoundingBoxAroundHolesTest, StaysWithinRowsThatEndInsideAByte) {
  const auto block = PixelBlock::Create(5, 3, 2, rstU8);
  // Rows follow each other without padding bits: 1 · 5 + 2 = 7. The byte also holds columns 3 and
  // 4 of row 1's predecessor, so the box must be cut at column 0.
  block->Mask(1).SetInvalid(7);  // column 2 of row 1, in the byte with the end of row 0
  BoundingBoxAroundHoles first(*block, BoundingBoxAroundHoles::FirstBand);
  EXPECT_EQ(first.Compute(block, 4, 2), S_FALSE);
  BoundingBoxAroundHoles all(*block, BoundingBoxAroundHoles::AllBands);
  EXPECT_EQ(all.Compute(block, 4, 2), S_OK);
  ExpectHoles(all, {0, 2, 1, 1});
}

TEST(BoundingBoxAroundHolesTest, RefusesOtherBlocks) {
  const auto block = PixelBlock::Create(4, 4, 1, rstU8);
  BoundingBoxAroundHoles holes(*block, BoundingBoxAroundHoles::FirstBand);
  EXPECT_EQ(holes.Compute(nullptr, 3, 3), E_POINTER);
  EXPECT_EQ(holes.Compute(PixelBlock::Create(5, 4, 1, rstU8), 3, 3), E_INVALIDARG);
}

}  // namespace
}  // namespace tovi::test
