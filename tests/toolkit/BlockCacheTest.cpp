/*
 * Checks which reads a block cache answers itself and which ones reach the callback that computes
 * the pixels. Both tests record the runs of that callback. Reads of one cache build on each other,
 * so their order matters.
 */
#include "platform/toolkit/inputs/BlockCache.h"

#include "tests/Support.h"

namespace tovi::test {
namespace {

TEST(BlockCache, EvictsTheLeastRecentlyUsedAndKeepsNoFailure) {
  const ComPtr<Raster> raster = MakeRaster({.columns = 1, .rows = 1, .bands = {{1}}});
  const BlockCache cache(250);  // two blocks of 10 × 10 bytes with their masks
  // Returns whether the callback ran, which means that the cache had no block to offer. After a
  // failure, pixel 0 of the output must be 0, although the callback has written the column to its
  // block.
  const auto computes = [&](std::uint8_t column, std::int32_t size = 10, HRESULT result = S_OK) {
    bool computed = false;
    const auto compute = [&](PixelBlock& block) {
      computed = true;
      *block.Pixels(0) = column;
      return result;
    };
    const auto out = PixelBlock::Create(size, size, 1, rstU8);
    EXPECT_EQ(cache.Read({column, 0, raster, raster->view.grid}, *out, compute), result);
    EXPECT_EQ(*out->Pixels(0), Succeeded(result) ? column : 0);
    return computed;
  };
  EXPECT_TRUE(computes(10));
  EXPECT_TRUE(computes(20));
  // This hit makes 20 the least recently used block, so that 30 replaces it and not 10.
  EXPECT_FALSE(computes(10));
  EXPECT_TRUE(computes(30));  // replaces 20
  EXPECT_TRUE(computes(40, 10, E_CANCELLED));
  EXPECT_TRUE(computes(50, 20));  // too large for the cache, and evicts nothing
  EXPECT_FALSE(computes(10));
  EXPECT_FALSE(computes(30));
  for (const int column : {20, 40, 50}) EXPECT_TRUE(computes(static_cast<std::uint8_t>(column)));
}

TEST(BlockCache, ReturnsPartsOfALargerBlock) {
  const ComPtr<Raster> raster = MakeRaster({.columns = 1, .rows = 1, .bands = {{1}}});
  const BlockCache cache(1000);
  std::string sizes;
  // A stored block of 2 × 2 cannot answer a request for 3 × 3, which is computed. The last request
  // adds nothing to the text.
  for (const std::int32_t size : {2, 3, 2}) {
    const auto out = PixelBlock::Create(size, size, 1, rstU8);
    const auto compute = [&](PixelBlock&) {
      sizes += std::to_string(size);
      return S_OK;
    };
    EXPECT_EQ(cache.Read({0, 0, raster, raster->view.grid}, *out, compute), S_OK);
  }
  EXPECT_EQ(sizes, "23");
}

}  // namespace
}  // namespace tovi::test
