#include <atomic>
#include <thread>

#include "platform/host/rasters/RasterBand.h"
#include "platform/parallel/Threads.h"
#include "tests/Support.h"

namespace tovi::test {
namespace {

ComPtr<Raster> ThreeBands() {
  return MakeRaster({.columns = 2, .rows = 1, .type = rstU8, .bands = {{1, 2}, {3, 4}, {5, hole}}});
}

TEST(FunctionRasterDatasetTest, ShowsTheBandsThatARasterAsksFor) {
  const auto output = Apply("ArithmeticFunction", {{u"Raster", ValueOf(ThreeBands())}, {u"Raster2", 0}});
  const auto picked = output->Copy();
  picked->view.bands = {output->view.bands[2], output->view.bands[0]};
  ExpectValues(Read(picked, 0), {5, hole});
  ExpectValues(Read(picked, 1), {1, 2});
}

TEST(FunctionRasterDatasetTest, ARasterCanAlsoHaveBandsOfOtherDatasets) {
  const auto source = ThreeBands();
  const auto output = Apply("ArithmeticFunction", {{u"Raster", ValueOf(source)}, {u"Raster2", 10}});
  const auto mixed = output->Copy();
  mixed->view.bands = {output->view.bands[0], source->view.bands[1], output->view.bands[2]};
  ExpectValues(Read(mixed, 0), {11, 12});
  ExpectValues(Read(mixed, 1), {3, 4});
  ExpectValues(Read(mixed, 2), {15, hole});
}

TEST(FunctionRasterDatasetTest, AFailedBindLeavesNothingBound) {
  const auto function = CreateFunction("ArithmeticFunction");
  ComPtr<BasicRasterDataset> dataset;
  const auto good = CreateArguments("ArithmeticFunction", {{u"Raster", ValueOf(ThreeBands())}, {u"Raster2", 1}});
  ASSERT_EQ(MakeFunctionDataset(function, good, dataset), S_OK);
  EXPECT_LT(function->Bind(CreateArguments("ArithmeticFunction", {{u"Raster", 1}})), 0);  // Raster2 is missing
  VARIANT_BOOL valid = VARIANT_TRUE;
  function->get_Valid(&valid);
  EXPECT_EQ(valid, VARIANT_FALSE);
  EXPECT_LT(dataset->FullRaster()->Read(0, 0, *PixelBlock::Create(1, 1, 3, rstU16)), 0);
  EXPECT_NE(ErrorText().find(u"Function Read Error"), String::npos);
}

TEST(FunctionRasterDatasetTest, ABandKeepsItsDatasetAliveUntilTheDatasetIsClosed) {
  ComPtr<IRasterBand> band;
  {
    const auto output = Apply("ArithmeticFunction", {{u"Raster", ValueOf(ThreeBands())}, {u"Raster2", 1}});
    ASSERT_EQ(output->Item(1, &band), S_OK);
    BString name;
    EXPECT_EQ(band->get_Bandname(&name), S_OK);
    EXPECT_EQ(name.Text(), u"Band_2");
  }
  ComPtr<IRasterDataset> dataset;
  ASSERT_EQ(band->get_RasterDataset(&dataset), S_OK);
  ExpectValues(Read(dataset.Query<BasicRasterDataset>()->FullRaster(), 1), {4, 5});
  ASSERT_EQ(dataset.Query<IRasterDataset4>()->Close(), S_OK);
  BString name;
  EXPECT_EQ(band->get_Bandname(&name), E_FAIL);
}

TEST(FunctionRasterDatasetTest, StopsIfTheHostCancels) {
  const auto output = Apply("ArithmeticFunction", {{u"Raster", ValueOf(ThreeBands())}, {u"Raster2", 1}});
  SetCancelCallback([](void*) { return true; }, nullptr);
  const HRESULT result = output->Read(0, 0, *PixelBlock::Create(1, 1, 3, rstU16));
  SetCancelCallback(nullptr, nullptr);
  EXPECT_EQ(result, E_CANCELLED);
  EXPECT_EQ(ErrorText(), u"The operation was cancelled.");
}

TEST(FunctionRasterDatasetTest, ThreadsShareAFunctionAndItsArguments) {
  const auto function = CreateFunction("ArithmeticFunction");
  const auto arguments = CreateArguments("ArithmeticFunction", {{u"Raster", ValueOf(ThreeBands())}, {u"Raster2", 1}});
  std::atomic<int> wrong{0};
  std::vector<std::thread> threads;
  for (int t = 0; t < 8; ++t)
    threads.emplace_back([&] {
      for (int i = 0; i < 500; ++i) {
        ComPtr<BasicRasterDataset> dataset;
        const auto block = PixelBlock::Create(2, 1, 3, rstU16);
        const bool done = MakeFunctionDataset(function, arguments, dataset) == S_OK &&
                          dataset->FullRaster()->Read(0, 0, *block) == S_OK;
        wrong += !done || block->Pixels<std::uint16_t>(1)[0] != 4;
      }
    });
  for (std::thread& thread : threads) thread.join();
  EXPECT_EQ(wrong, 0);
}

TEST(FunctionRasterDatasetTest, ServesManyThreads) {
  constexpr std::int32_t size = 64;
  Values values(size * size);
  for (std::size_t i = 0; i < values.size(); ++i) values[i] = static_cast<double>(i);
  auto chain = MakeRaster({.columns = size, .rows = size, .bands = {values}});
  for (int i = 0; i < 4; ++i) chain = Apply("ArithmeticFunction", {{u"Raster", ValueOf(chain)}, {u"Raster2", 1}});
  std::atomic<int> wrong{0};
  std::vector<std::thread> threads;
  for (int t = 0; t < 8; ++t)
    threads.emplace_back([&, t] {
      for (std::int32_t row = t; row < size; row += 8) {
        const auto block = PixelBlock::Create(size, 1, 1, rstF64);
        if (Failed(chain->Read(0, row, *block))) ++wrong;
        for (std::int32_t c = 0; c < size; ++c) wrong += block->Pixels<double>(0)[c] != row * size + c + 4;
      }
    });
  for (std::thread& thread : threads) thread.join();
  EXPECT_EQ(wrong, 0);
}

}  // namespace
}  // namespace tovi::test
