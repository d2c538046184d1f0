/*
 * Checks the box that encloses the invalid pixels of a block while its masks change between calls.
 * One object is computed repeatedly on the same block, as its result has to follow holes that
 * close. Expected boxes are written out by hand or found by a plain search over the pixels.
 * Compute has to succeed before Holes is read, since S_FALSE reports that there are no holes.
 */
#include "platform/toolkit/kernels/BoundingBoxAroundHoles.h"

#include <gtest/gtest.h>

#include <random>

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

// Rows are exact. Columns are rounded outwards to whole bytes of the masks, so a hole in column 20 begins at 16.
TEST(BoundingBoxAroundHolesTest, ShrinksWithTheHoles) {
  const auto block = PixelBlock::Create(64, 64, 2, rstU8);
  BoundingBoxAroundHoles holes(*block, BoundingBoxAroundHoles::FirstBand);
  EXPECT_EQ(holes.Compute(block, /*lastColumn=*/63, /*lastRow=*/63), S_FALSE);
  BitMask mask = block->Mask(0);
  // Masks are addressed by pixel index, row × 64 + column, so these are column 20 of row 3 and
  // column 63 of row 40.
  mask.SetInvalid(3 * 64 + 20);
  mask.SetInvalid(40 * 64 + 63);
  EXPECT_EQ(holes.Compute(block, 63, 63), S_OK);
  ExpectHoles(holes, {16, 63, 3, 40});
  mask.SetValid(40 * 64 + 63);
  EXPECT_EQ(holes.Compute(block, 63, 63), S_OK);
  ExpectHoles(holes, {16, 23, 3, 3});
  // In another part of the block, the search starts again. It ends at the last row of the block.
  mask.SetInvalid(50 * 64);
  // The hole in column 20 now lies outside the searched columns 0 to 18, although its byte covers
  // columns 16 to 23. Only the hole in column 0 of row 50 remains, widened to columns 0 to 7.
  EXPECT_EQ(holes.Compute(block, 18, 1000), S_OK);
  ExpectHoles(holes, {0, 7, 50, 50});
  mask.SetAllValid();
  EXPECT_EQ(holes.Compute(block, 18, 1000), S_FALSE);
}

TEST(BoundingBoxAroundHolesTest, FollowsTheHolesUntilTheLastOneCloses) {
  std::mt19937 random(1);
  // Returns a number from 0 to most - 1, so most must be at least 1.
  const auto upTo = [&](std::int32_t most) {
    return static_cast<std::int32_t>(random() % static_cast<unsigned>(most));
  };
  for (int round = 0; round < 50; ++round) {
    const std::int32_t columns = 1 + upTo(30), rows = 1 + upTo(6);
    const auto block = PixelBlock::Create(columns, rows, 2, rstU8);
    for (const std::int32_t band : {0, 1}) block->Mask(band).SetAllInvalid();
    BoundingBoxAroundHoles holes(*block, BoundingBoxAroundHoles::AllBands);
    while (true) {
      // An empty box, with its first column and row beyond the block and its last ones at -1. If
      // lastRow is still negative after the search, there was no hole.
      Box exact{columns, -1, rows, -1};
      for (std::int32_t pixel = 0; pixel < columns * rows; ++pixel) {
        // With AllBands, a pixel is a hole if at least one of the two bands is invalid there.
        if (block->Mask(0).IsValid(pixel) && block->Mask(1).IsValid(pixel)) continue;
        const std::int32_t column = pixel % columns, row = pixel / columns;
        exact = {std::min(exact.firstColumn, column), std::max(exact.lastColumn, column), std::min(exact.firstRow, row),
                 row};
      }
      // The limits passed are one more than the last indices, so this also relies on Compute
      // ending at the borders of the block.
      ASSERT_EQ(holes.Compute(block, columns, rows), exact.lastRow < 0 ? S_FALSE : S_OK);
      if (exact.lastRow < 0) break;
      const Box& found = holes.Holes();
      ASSERT_TRUE(found.firstRow == exact.firstRow && found.lastRow == exact.lastRow);
      ASSERT_TRUE(found.firstColumn <= exact.firstColumn && exact.firstColumn < found.firstColumn + 8);
      ASSERT_TRUE(found.lastColumn >= exact.lastColumn && exact.lastColumn > found.lastColumn - 8);
      // The rectangle has at least one pixel and stays inside the block. It becomes valid in one
      // band only, so a hole closes once both bands have been covered there, and the loop ends
      // with the last one.
      const std::int32_t left = upTo(columns), top = upTo(rows);
      block->Mask(upTo(2)).SetValid(left, top, 1 + upTo(columns - left), 1 + upTo(rows - top));
    }
  }
}

TEST(BoundingBoxAroundHolesTest, StaysWithinRowsThatEndInsideAByte) {
  const auto block = PixelBlock::Create(5, 3, 2, rstU8);
  block->Mask(1).SetInvalid(7);  // column 2 of row 1, in the byte with the end of row 0
  BoundingBoxAroundHoles first(*block, BoundingBoxAroundHoles::FirstBand);
  EXPECT_EQ(first.Compute(block, 4, 2), S_FALSE);
  BoundingBoxAroundHoles all(*block, BoundingBoxAroundHoles::AllBands);
  EXPECT_EQ(all.Compute(block, 4, 2), S_OK);
  // Row 1 occupies bits 5 to 9 of the mask. Byte 0 ends at bit 7, so rounding to bytes gives
  // columns 0 to 2 and must not reach back into row 0.
  ExpectHoles(all, {0, 2, 1, 1});
}

TEST(BoundingBoxAroundHolesTest, RefusesBlocksOfAnotherSize) {
  const auto block = PixelBlock::Create(4, 4, 1, rstU8);
  BoundingBoxAroundHoles holes(*block, BoundingBoxAroundHoles::FirstBand);
  EXPECT_EQ(holes.Compute(nullptr, 3, 3), E_POINTER);
  EXPECT_EQ(holes.Compute(PixelBlock::Create(5, 4, 1, rstU8), 3, 3), E_INVALIDARG);
}

}  // namespace
}  // namespace tovi::test
