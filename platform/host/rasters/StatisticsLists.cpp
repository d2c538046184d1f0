#include "platform/host/rasters/StatisticsLists.h"

#include "platform/host/documents/Persist.h"
#include "platform/host/rasters/StatedSummaries.h"

namespace tovi {
namespace {

constexpr std::int16_t versions[] = {1};
constexpr PersistedClass aboutHolder{"BA3027C1-49CA-4788-8B5A-3A6B387DE78C"_guid, u"BandStatisticsHolder", versions};

class BandStatisticsHolder final : public Persisted<IBandStatisticsResult> {
 public:
  explicit BandStatisticsHolder(IRasterStatistics* statistics = nullptr, IRasterHistogram* histogram = nullptr)
      : Persisted(aboutHolder), m_statistics(statistics), m_histogram(histogram) {}

  HRESULT get_Statistics(IRasterStatistics** out) override { return CopyToOut(m_statistics, out); }
  HRESULT get_Histogram(IRasterHistogram** out) override { return CopyToOut(m_histogram, out); }

  void Persist(Archive& archive) override {
    archive(u"Statistics", m_statistics, u"RasterStatistics");
    archive(u"Histogram", m_histogram, u"RasterHistogram");
  }

 private:
  ComPtr<IRasterStatistics> m_statistics;
  ComPtr<IRasterHistogram> m_histogram;
};

template <class Summary>
Summary MarkAsStated(Summary made) {
  made.template Query<IStatedSummary>()->MarkAsStated();
  return made;
}

}  // namespace

ComPtr<IBandStatisticsResult> MakeBandStatisticsHolder(IRasterStatistics* statistics, IRasterHistogram* histogram) {
  return Make<BandStatisticsHolder>(statistics, histogram);
}

BandStatistics RecordOf(IRasterStatistics* statistics) {
  BandStatistics record;
  return statistics && statistics->get_Values(&record) == S_OK ? record : BandStatistics();
}

BandHistogram RecordOf(IRasterHistogram* histogram) {
  BandHistogram record;
  return histogram && Succeeded(histogram->get_Values(&record)) ? record : BandHistogram();
}

ComPtr<IRasterStatistics> UnpackSummary(IRasterStatistics* statistics, const Packing& packing) {
  BandStatistics record = RecordOf(statistics);
  for (double* number : {&record.minimum, &record.maximum, &record.mean, &record.median})
    *number = packing.Unpack(*number);
  for (double& ignored : record.ignoredValues) ignored = packing.Unpack(ignored);
  if (packing.scale < 0) std::swap(record.minimum, record.maximum);
  record.standardDeviation *= std::fabs(packing.scale);
  if (packing.NeedsUnpacking()) record.covariances.clear();  // other bands may have another scale
  return MarkAsStated(MakeStatistics(record));
}

ComPtr<IRasterHistogram> UnpackSummary(IRasterHistogram* histogram, const Packing& packing) {
  BandHistogram record = RecordOf(histogram);
  record.low = packing.Unpack(record.low);
  record.high = packing.Unpack(record.high);
  if (packing.scale < 0) {
    std::swap(record.low, record.high);
    std::ranges::reverse(record.counts);
  }
  return MarkAsStated(MakeHistogram(record));
}

const ClassRegistration BandStatisticsHolderClass{aboutHolder.clsid, aboutHolder.name,
                                                  CreateObject<BandStatisticsHolder>};
const ClassRegistration RasterStatisticsArrayClass{IRasterStatisticsArray::clsid, u"RasterStatisticsArray",
                                                   CreateObject<TypedList<IRasterStatisticsArray>>};
const ClassRegistration RasterHistogramArrayClass{IRasterHistogramArray::clsid, u"RasterHistogramArray",
                                                  CreateObject<TypedList<IRasterHistogramArray>>};

}  // namespace tovi
