#include "platform/host/rasters/StatisticsLists.h"

#include "platform/host/documents/Persist.h"

namespace tovi {
namespace {

constexpr std::int16_t versions[] = {1};
constexpr PersistedClass aboutHolder{"BA3027C1-49CA-4788-8B5A-3A6B387DE78C"_guid, u"BandStatisticsHolder", versions};

class BandStatisticsHolder final : public Persisted<IBandStatisticsResult> {
 public:
  explicit BandStatisticsHolder(IRasterStatistics* statistics = nullptr, IRasterHistogram* histogram = nullptr)
      : Persisted(aboutHolder), m_statistics(statistics), m_histogram(histogram) {}

  HRESULT get_Statistics(IRasterStatistics** out) override { return HandOut(m_statistics, out); }
  HRESULT get_Histogram(IRasterHistogram** out) override { return HandOut(m_histogram, out); }

  void Persist(Archive& archive) override {
    archive(u"Statistics", m_statistics, u"RasterStatistics");
    archive(u"Histogram", m_histogram, u"RasterHistogram");
  }

 private:
  ComPtr<IRasterStatistics> m_statistics;
  ComPtr<IRasterHistogram> m_histogram;
};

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

const LayerClass BandStatisticsHolderClass{aboutHolder.clsid, aboutHolder.name, CreateObject<BandStatisticsHolder>};
const LayerClass RasterStatisticsArrayClass{IRasterStatisticsArray::clsid, u"RasterStatisticsArray",
                                            CreateObject<TypedList<IRasterStatisticsArray>>};
const LayerClass RasterHistogramArrayClass{IRasterHistogramArray::clsid, u"RasterHistogramArray",
                                           CreateObject<TypedList<IRasterHistogramArray>>};

}  // namespace tovi
