/*
 * Wraps band statistics and band histograms in objects that can be handed out through interfaces
 * and stored in streams. The Make functions create an object and fill it through put_Values, while
 * a stored object gets its values from Load. The formats carry neither a version nor field names,
 * so Load must read exactly what Save writes, in the same order and with the same types.
 */
#include "platform/host/Statistics.h"

#include <array>

namespace tovi {
namespace {

class RasterStatistics final : public Object<IRasterStatistics, IPersistStream> {
 public:
  // The values are copied out even when they are not valid; S_FALSE, which still counts as
  // success, tells the caller so.
  HRESULT get_Values(BandStatistics* out) override { return *out = m_values, m_values.isValid ? S_OK : S_FALSE; }
  HRESULT put_Values(const BandStatistics& values) override { return m_values = values, S_OK; }
  HRESULT GetClassID(GUID* out) override { return *out = CLSID_RasterStatistics, S_OK; }
  HRESULT IsDirty() override { return S_OK; }
  HRESULT Load(IStream* stream) override {
    // Reads into a local first, so a stream that ends early leaves the old values untouched.
    BandStatistics read;
    std::uint8_t isValid = 0;
    RETURN_IF_FAILED(Read(stream, isValid));
    for (double* value : NumbersOf(read)) RETURN_IF_FAILED(Read(stream, *value));
    RETURN_IF_FAILED(Read(stream, read.skipFactorX));
    RETURN_IF_FAILED(Read(stream, read.skipFactorY));
    RETURN_IF_FAILED(Read(stream, read.pixelCount));
    read.isValid = isValid != 0;
    return m_values = read, S_OK;
  }
  HRESULT Save(IStream* stream, bool) override {
    // The flag is stored as one byte, whatever the size of bool.
    RETURN_IF_FAILED(Write(stream, static_cast<std::uint8_t>(m_values.isValid)));
    for (const double* value : NumbersOf(m_values)) RETURN_IF_FAILED(Write(stream, *value));
    RETURN_IF_FAILED(Write(stream, m_values.skipFactorX));
    RETURN_IF_FAILED(Write(stream, m_values.skipFactorY));
    return Write(stream, m_values.pixelCount);
  }
  HRESULT GetSizeMax(std::uint64_t*) override { return E_NOTIMPL; }

 private:
  // Load and Save both go through this list, so its order is the order in the stream. The pointers
  // refer into `values`, which must outlive them.
  static std::array<double*, 5> NumbersOf(BandStatistics& values) {
    return {&values.minimum, &values.maximum, &values.mean, &values.standardDeviation, &values.median};
  }

  BandStatistics m_values;
};

class RasterHistogram final : public Object<IRasterHistogram, IPersistStream> {
 public:
  HRESULT get_Values(BandHistogram* out) override { return *out = m_values, S_OK; }
  HRESULT put_Values(const BandHistogram& values) override { return m_values = values, S_OK; }
  HRESULT GetClassID(GUID* out) override { return *out = CLSID_RasterHistogram, S_OK; }
  HRESULT IsDirty() override { return S_OK; }
  HRESULT Load(IStream* stream) override {
    BandHistogram read;
    Variant counts;
    RETURN_IF_FAILED(Read(stream, read.low));
    RETURN_IF_FAILED(Read(stream, read.high));
    // The counts travel as a Variant that holds an array of doubles, as Save writes it.
    RETURN_IF_FAILED(ReadVariant(stream, counts));
    const auto elements = ArrayElements<double>(counts, VT_R8);
    read.counts.assign(elements.begin(), elements.end());
    m_values = std::move(read);
    return S_OK;
  }
  HRESULT Save(IStream* stream, bool) override {
    RETURN_IF_FAILED(Write(stream, m_values.low));
    RETURN_IF_FAILED(Write(stream, m_values.high));
    return WriteVariant(stream, MakeArray(m_values.counts));
  }
  HRESULT GetSizeMax(std::uint64_t*) override { return E_NOTIMPL; }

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

const Class RasterStatisticsClass{CLSID_RasterStatistics, u"RasterStatistics", CreateObject<RasterStatistics>};
const Class RasterHistogramClass{CLSID_RasterHistogram, u"RasterHistogram", CreateObject<RasterHistogram>};

}  // namespace tovi
