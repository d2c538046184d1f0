// Tests ExpectConsistentReads with rasters whose reads are not consistent, because the tests of all functions rely on
// it.
#include <gtest/gtest-spi.h>

#include <thread>

#include "tests/Support.h"

namespace tovi::test {
namespace {

// Returns a raster that applies `spoil` to each block after a read.
ComPtr<Raster> Spoiled(std::function<void(PixelBlock&)> spoil) {
  struct Filter final : PixelFilter {
    std::function<void(PixelBlock&)> change;
    HRESULT Transform(PixelBlock& block, const Place&) const override {
      change(block);
      return S_OK;
    }
  };
  const auto filter = std::make_shared<Filter>();
  filter->change = std::move(spoil);
  auto raster = MakeRandomRasterWithHoles(2, rstU8);
  raster->view.filter = filter;
  return raster;
}

TEST(ExpectConsistentReadsTest, FindsPixelsThatDependOnTheBlocks) {
  const auto raster = Spoiled([](PixelBlock& block) {
    for (std::int32_t band = 0; band < block.Bands(); ++band) block.Mask(band).SetInvalid(0);
  });
  EXPECT_NONFATAL_FAILURE(ExpectConsistentReads(raster), "is invalid when read in blocks of 7 x 5");
  ExpectConsistentReads(raster, Blocks::Matter);
}

TEST(ExpectConsistentReadsTest, FindsPixelsThatDependOnOtherBands) {
  const auto raster = Spoiled([](PixelBlock& block) { block.Mask(0).SetAllInvalid(); });
  EXPECT_NONFATAL_FAILURE(ExpectConsistentReads(raster), "as the only band");
}

TEST(ExpectConsistentReadsTest, FindsPixelsThatDependOnTheThread) {
  const auto raster = Spoiled([tester = std::this_thread::get_id()](PixelBlock& block) {
    if (std::this_thread::get_id() != tester) block.Clear();
  });
  EXPECT_NONFATAL_FAILURE(ExpectConsistentReads(raster), "by several threads");
}

}  // namespace
}  // namespace tovi::test
