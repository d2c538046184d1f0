#include "platform/host/rasters/BandSummaries.h"
#include "platform/toolkit/kernels/MergedStatistics.h"
#include "tests/Support.h"

namespace tovi::test {
namespace {

std::vector<BandSummary> Describe(const std::vector<Values>& bands) {
  constexpr bool withHistograms = true;
  std::vector<BandSummary> summaries;
  const auto columns = static_cast<std::int32_t>(bands[0].size());
  EXPECT_EQ(ComputeSummaries(*MakeRaster({columns, 1, rstU8, bands}), /*ignored=*/{}, withHistograms, summaries), S_OK);
  return summaries;
}

TEST(MergedStatistics, AreThoseOfAllPixelsTogether) {
  const auto merged = MergeStatistics(Describe({{1, 2, 3}, {5, 5, 8}}), Describe({{10, 14}, {0, 7}}));
  ASSERT_EQ(merged.size(), 2u);
  const BandStatistics& first = merged[0].statistics;
  EXPECT_TRUE(first.isValid);
  EXPECT_EQ(first.pixelCount, 5);
  EXPECT_EQ(first.minimum, 1);
  EXPECT_EQ(first.maximum, 14);
  EXPECT_DOUBLE_EQ(first.mean, 6);
  EXPECT_DOUBLE_EQ(first.standardDeviation, std::sqrt(26));
  // numpy.cov([1, 2, 3, 10, 14], [5, 5, 8, 0, 7], bias=True)
  ASSERT_EQ(first.covariances.size(), 2u);
  EXPECT_DOUBLE_EQ(first.covariances[0], 26);
  EXPECT_DOUBLE_EQ(first.covariances[1], -2.6);
  EXPECT_DOUBLE_EQ(merged[1].statistics.covariances[0], -2.6);
  const BandHistogram& histogram = merged[0].histogram;
  ASSERT_EQ(histogram.counts.size(), 256u);
  for (const std::size_t value : {1u, 2u, 3u, 10u, 14u}) EXPECT_EQ(histogram.counts[value], 1) << value;
}

TEST(MergedStatistics, AreUnknownIfThoseOfOneRasterAre) {
  const std::vector<BandSummary> known = Describe({{1, 2, 3}}), unknown(1);
  EXPECT_FALSE(MergeStatistics(known, unknown)[0].statistics.isValid);
  EXPECT_FALSE(MergeStatistics(MergeStatistics(unknown, known), known)[0].statistics.isValid);
}

}  // namespace
}  // namespace tovi::test
