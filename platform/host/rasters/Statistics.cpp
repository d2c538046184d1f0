#include "platform/host/rasters/Statistics.h"

#include "platform/host/documents/Persist.h"
#include "platform/host/rasters/StatedSummaries.h"

namespace tovi {
namespace {

constexpr std::int16_t versions[] = {1};
constexpr std::int16_t statisticsVersions[] = {2};  // 2 adds covariances and ignored values
constexpr PersistedClass aboutStatistics{CLSID_RasterStatistics, u"RasterStatistics", statisticsVersions};
constexpr PersistedClass aboutHistogram{CLSID_RasterHistogram, u"RasterHistogram", versions};

// Older streams and other programs write 0 for values that were not computed. If minimum and maximum differ, the
// deviation cannot be 0, and the median is between them.
void RemoveUncomputed(BandStatistics& values) {
  if (!(values.minimum < values.maximum)) return;
  if (values.mean == 0 && values.standardDeviation == 0) values.mean = unknownNumber;
  if (values.standardDeviation == 0) values.standardDeviation = unknownNumber;
  if (values.median < values.minimum || values.median > values.maximum) values.median = unknownNumber;
}

// Statistics or a histogram, which users may have stated instead of computed.
template <class Summary>
class PersistedSummary : public Persisted<Summary, IStatedSummary> {
 public:
  using Persisted<Summary, IStatedSummary>::Persisted;
  bool IsStated() override { return m_isStated; }
  void MarkAsStated() override { m_isStated = true; }

 private:
  bool m_isStated = false;
};

class RasterStatistics final : public PersistedSummary<IRasterStatistics> {
 public:
  RasterStatistics() : PersistedSummary(aboutStatistics) {}

  HRESULT get_Values(BandStatistics* out) override {
    *out = m_values;
    return m_values.isValid ? S_OK : S_FALSE;
  }
  HRESULT put_Values(const BandStatistics& values) override {
    m_values = values;
    RemoveUncomputed(m_values);
    return S_OK;
  }

  // In documents, statistics are valid if they have a range; without one, none are written.
  void Persist(Archive& archive) override {
    if (archive.reads) m_values = {.minimum = unknownNumber, .maximum = unknownNumber};
    if (archive.form == Archive::Stream) archive(u"IsValid", m_values.isValid);
    else if (!archive.reads && !m_values.isValid) return;
    archive(u"Min", m_values.minimum);
    archive(u"Max", m_values.maximum);
    PersistIfKnown(archive, u"Mean", m_values.mean);
    PersistIfKnown(archive, u"StandardDeviation", m_values.standardDeviation);
    PersistIfKnown(archive, u"Median", m_values.median);
    archive(u"Count", m_values.pixelCount);
    archive(u"SkipX", m_values.skipFactorX);
    archive(u"SkipY", m_values.skipFactorY);
    PersistNumbers(archive, u"Covariances", m_values.covariances);
    PersistNumbers(archive, u"IgnoreValues", m_values.ignoredValues);
    if (!archive.reads) return;
    if (archive.form != Archive::Stream)
      m_values.isValid = !std::isnan(m_values.minimum) && !std::isnan(m_values.maximum);
    if (!m_values.isValid) m_values = {};
    RemoveUncomputed(m_values);
  }

 private:
  // Streams have a place for each number; documents contain only known ones.
  static void PersistIfKnown(Archive& archive, const char16_t* name, double& number) {
    if (archive.reads || archive.form == Archive::Stream || !std::isnan(number)) archive(name, number);
  }

  // Documents omit an empty list.
  static void PersistNumbers(Archive& archive, const char16_t* name, std::vector<double>& numbers) {
    const bool isStream = archive.form == Archive::Stream;
    if (isStream ? archive.version < 2 : !archive.reads && numbers.empty()) return;
    ComPtr<IDoubleArray> list = MakeDoubleArray(numbers);
    archive(name, list, u"ArrayOfDouble");
    if (archive.reads) numbers = ElementsOf(list.Get());
  }

  BandStatistics m_values;
};

class RasterHistogram final : public PersistedSummary<IRasterHistogram> {
 public:
  RasterHistogram() : PersistedSummary(aboutHistogram) {}

  HRESULT get_Values(BandHistogram* out) override { return SetOut(m_values, out); }
  HRESULT put_Values(const BandHistogram& values) override { return SetMember(m_values, values); }

  void Persist(Archive& archive) override {
    archive(u"Min", m_values.low);
    archive(u"Max", m_values.high);
    ComPtr<IDoubleArray> counts = MakeDoubleArray(m_values.counts);
    archive(u"Counts", counts, u"ArrayOfDouble");
    if (archive.reads) m_values.counts = ElementsOf(counts.Get());
  }

 private:
  BandHistogram m_values;
};

}  // namespace

ComPtr<IRasterStatistics> MakeStatistics(const BandStatistics& values) {
  auto statistics = Make<RasterStatistics>();
  statistics->put_Values(values);
  return statistics;
}
ComPtr<IRasterHistogram> MakeHistogram(const BandHistogram& values) {
  auto histogram = Make<RasterHistogram>();
  histogram->put_Values(values);
  return histogram;
}

const ClassRegistration RasterStatisticsClass{CLSID_RasterStatistics, u"RasterStatistics",
                                              CreateObject<RasterStatistics>};
const ClassRegistration RasterHistogramClass{CLSID_RasterHistogram, u"RasterHistogram", CreateObject<RasterHistogram>};

}  // namespace tovi
