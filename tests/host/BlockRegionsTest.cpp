#include "platform/host/pixels/BlockRegions.h"
#include "tests/Support.h"

namespace tovi::test {
namespace {

ComPtr<PixelBlock> BlockOf(const Picture& picture) {
  const auto raster = MakeRaster(picture);
  auto block = PixelBlock::Create(picture.columns, picture.rows, raster->BandCount(), picture.type);
  EXPECT_EQ(raster->Read(0, 0, *block), S_OK);
  return block;
}

Values SecondBand(const ComPtr<PixelBlock>& block) {
  return Read(MakeMemoryDataset({{0, 0, 1, 1}, block->Width(), block->Height(), nullptr}, block)->FullRaster(), 1);
}

TEST(BlockRegionsTest, CopiesPixelsOfAllBandsWithTheFirstMask) {
  const auto source = BlockOf({3, 2, rstU16, {{1, 1, hole, 1, 1, 1}, {1, 2, 3, 4, 5, 65535}}});
  source->Mask(1).SetInvalid(4);
  const struct {
    std::int32_t row, column;  // of the copied region: in the source for Crop, in the destination for Paste
    RegionCopy mode;
    std::int32_t bands;
    bool isDone;
    Values expected;
  } cases[] = {
      {0, 1, RegionCopy::Crop, 2, true, {2, hole, 5, -1}},  // 65535 as a signed number
      {1, 0, RegionCopy::Crop, 2, true, {4, 5, hole, hole}},
      {0, 7, RegionCopy::Crop, 2, true, {hole, hole, hole, hole}},
      {0, 1, RegionCopy::Paste, 2, true, {9, 1, hole, 4}},
      {0, 0, RegionCopy::Crop, 1, true, {9, 9, hole, 9}},
      {0, -1, RegionCopy::Crop, 2, false, {9, 9, hole, 9}},
      {0, 0, RegionCopy::Crop, 0, false, {9, 9, hole, 9}},
      {0, 0, RegionCopy::Crop, 3, false, {9, 9, hole, 9}},
  };
  for (const auto& [row, column, mode, bands, isDone, expected] : cases) {
    const auto destination = BlockOf({2, 2, rstS16, std::vector<Values>(3, {9, 9, hole, 9})});
    EXPECT_EQ(CopyPixelBlockRegion(*source, *destination, row, column, mode, bands), isDone);
    ExpectValues(SecondBand(destination), expected);
  }
  EXPECT_FALSE(CopyPixelBlockRegionAt(*source, 0, 0, *PixelBlock::Create(2, 2, 2, rstU8)));  // smaller pixels
}

}  // namespace
}  // namespace tovi::test
