// Statistics and histograms that are written into the side file of a raster.
#include "platform/host/rasters/StatisticsLists.h"
#include "tests/Folders.h"

namespace tovi::test {
namespace {

class StoredStatistics : public FolderTest {
 protected:
  StoredStatistics() {
    Store(u"a.tif", {.columns = 4, .rows = 1, .type = rstS16, .bands = {{-1, 1, 1, 3}, {5, 5, 9, 9}}});
  }
  // What the next one to open the file finds.
  BandStatistics Statistics(std::int32_t band) const { return RecordOf(Open(u"a.tif")->Statistics(band).Get()); }
  BandHistogram Histogram(std::int32_t band) const { return RecordOf(Open(u"a.tif")->Histogram(band).Get()); }
};

TEST_F(StoredStatistics, AreComputedReplacedAndDeleted) {
  const auto dataset = Open(u"a.tif");
  const auto edit = dataset.Query<IRasterDatasetEdit3>();
  ASSERT_EQ(dataset->ComputeStatisticsForBands(Variant(0)), S_OK);
  EXPECT_EQ(Statistics(0).mean, 1);
  EXPECT_NEAR(Statistics(0).standardDeviation, std::sqrt(2), 1e-12);
  EXPECT_EQ(Histogram(0).low, -1);
  EXPECT_EQ(Histogram(0).counts, (std::vector<double>{1, 0, 2, 0, 1}));
  EXPECT_FALSE(Statistics(1).isValid);

  ASSERT_EQ(edit->ComputeStatsHistograms(2, 1, Variant(9), VARIANT_TRUE), S_OK);
  EXPECT_EQ(Statistics(1).maximum, 5);
  EXPECT_EQ(Statistics(1).skipFactorX, 2);

  const auto band = dataset->Band(1).Query<IRasterBandEdit2>();
  ASSERT_EQ(band->SetStatistics(MakeStatistics({.isValid = true, .minimum = 0, .maximum = 100})), S_OK);
  EXPECT_EQ(Statistics(1).maximum, 100);
  EXPECT_EQ(Histogram(1).counts, std::vector{1.0});

  ASSERT_EQ(edit->DeleteStatsHistograms(), S_OK);
  EXPECT_FALSE(dataset->Statistics(0));
  EXPECT_FALSE(Statistics(0).isValid);
  EXPECT_TRUE(Histogram(1).counts.empty());
  EXPECT_EQ(edit->ComputeStatsHistograms(0, 1, Variant(), VARIANT_TRUE), E_INVALIDARG);
  EXPECT_EQ(dataset->ComputeStatisticsForBands(Variant(2)), E_INVALIDARG);
}

TEST_F(StoredStatistics, ThatCannotBeWrittenAreAFailureButServeMeanwhile) {
  const auto dataset = Open(u"a.tif");
  std::filesystem::remove(ToNative(PathOf(u"a.tif.aux.xml")));
  MakeFolder(PathOf(u"a.tif.aux.xml"));
  EXPECT_EQ(dataset.Query<IRasterDatasetEdit3>()->ComputeStatistics(0), E_FAIL);
  EXPECT_EQ(RecordOf(dataset->Statistics(1).Get()).mean, 7);
}

}  // namespace
}  // namespace tovi::test
