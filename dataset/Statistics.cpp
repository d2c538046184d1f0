// Statistics, histograms and colormaps of a function dataset. They are computed from the chain's pixels, shown by the
// raster info, and kept with the dataset's properties, so that its file has them too.
#include <algorithm>

#include "dataset/FunctionRasterDataset.h"
#include "platform/host/pixels/PixelRows.h"
#include "platform/host/rasters/Colormap.h"
#include "platform/pelmora/kernels/BandSummaries.h"
#include "platform/runtime/ErrorInfo.h"

namespace tovi {
namespace {

constexpr const char16_t* infoProperty = u"RasterInfo";
constexpr double noNoData = -999999999.0;  // hosts write this number where there is no NoData

// A band's own value of one that may be an array, whose last element counts for all bands after it; empty for none.
Variant NoDataAt(const VARIANT& noData, std::int32_t band) {
  double value = 0;
  return NoDataOfBand(noData, band, value) && value != noNoData ? Variant(value) : Variant();
}

// A stored colormap without colours takes away the chain's.
bool HasColors(const ComPtr<IUnknown>& colormap) {
  Variant colors;
  const auto known = colormap.Query<IRasterColormap>();
  return !known || Failed(known->get_Colors(&colors)) || colors.parray->Count() > 0;
}

}  // namespace

ComPtr<IRasterInfo3> FunctionRasterDataset::StoredInfo(bool make) {
  if (auto stored = ObjectOf<IRasterInfo3>(PropertyOf(m_chain.properties, infoProperty))) return stored;
  if (!make) return nullptr;
  if (!m_chain.properties) m_chain.properties = MakePropertySet();
  auto made = Create<IRasterInfo3>(CLSID_RasterInfo);
  m_chain.properties->SetProperty(infoProperty, Variant(made));
  return made;
}

// What was kept with the properties counts for the output.
void FunctionRasterDataset::TakeStoredInfo() {
  const ComPtr<IRasterInfo3> stored = StoredInfo(false);
  if (!stored) return;
  std::int32_t bands = 0;
  m_info->get_BandCount(&bands);
  for (std::int32_t band = 0; band < bands; ++band) {
    ComPtr<IRasterStatistics> statistics;
    ComPtr<IRasterHistogram> histogram;
    if (Succeeded(stored->get_Statistics(band, &statistics)) && statistics) m_info->put_Statistics(band, statistics);
    if (Succeeded(stored->get_Histogram(band, &histogram)) && histogram) m_info->put_Histogram(band, histogram);
  }
  ComPtr<IUnknown> colormap;
  Variant noData;
  if (Succeeded(stored->get_Colormap(&colormap)) && colormap)
    m_info->put_Colormap(HasColors(colormap) ? colormap.Get() : nullptr);
  if (Succeeded(stored->get_NoData(&noData)) && !IsEmpty(noData)) m_info->put_NoData(noData);
  TakeStoredTransform(*stored);
}

ComPtr<IRasterStatistics> FunctionRasterDataset::Statistics(std::int32_t band) const {
  ComPtr<IRasterStatistics> statistics;
  if (m_info) m_info->get_Statistics(band, &statistics);
  return statistics;
}
ComPtr<IRasterHistogram> FunctionRasterDataset::Histogram(std::int32_t band) const {
  ComPtr<IRasterHistogram> histogram;
  if (m_info) m_info->get_Histogram(band, &histogram);
  return histogram;
}

ComPtr<IUnknown> FunctionRasterDataset::AttributeTable() const {
  ComPtr<IUnknown> table;
  if (m_info) m_info->get_AttributeTable(&table);
  return table;
}
ComPtr<IUnknown> FunctionRasterDataset::Colormap() const {
  ComPtr<IUnknown> colormap;
  if (m_info) m_info->get_Colormap(&colormap);
  return colormap;
}

// ---- computing

HRESULT FunctionRasterDataset::ComputeBands(std::span<const std::int32_t> bands, const Sampling& sampling) {
  const ComPtr<Raster> raster = FullRaster()->WithBands(bands);
  RasterView& view = raster->view;
  view.grid.columns = std::max(view.grid.columns / sampling.skipX, 1);
  view.grid.rows = std::max(view.grid.rows / sampling.skipY, 1);
  if (sampling.skipX > 1 || sampling.skipY > 1) view.resampling = rstNearest;  // a sample of pixels, not of means
  std::vector<BandSummary> summaries;
  const HRESULT result = ComputeSummaries(*raster, sampling.ignored, sampling.secondPass, summaries);
  if (result == E_CANCELLED) return result;
  if (Failed(result)) return ChainError(E_STATISTICS, m_about.path, {}, u"AlterStats Error");
  for (std::size_t i = 0; i < bands.size(); ++i) {
    BandStatistics& statistics = summaries[i].statistics;
    statistics.skipFactorX = sampling.skipX;
    statistics.skipFactorY = sampling.skipY;
    m_info->put_Statistics(bands[i], MakeStatistics(statistics));
    if (!summaries[i].histogram.counts.empty()) m_info->put_Histogram(bands[i], MakeHistogram(summaries[i].histogram));
  }
  return S_OK;
}

HRESULT FunctionRasterDataset::AlterStatistics(std::span<const std::int32_t> bands, const Sampling& sampling) {
  if (!m_info) return E_PENDING;
  return Guard([&]() -> HRESULT {
    std::vector<std::int32_t> known;
    for (const std::int32_t band : bands)
      if (band >= 0 && band < m_about.bandCount) known.push_back(band);
    if (!bands.empty() && (sampling.skipX < 1 || sampling.skipY < 1)) return E_INVALIDARG;
    if (!known.empty()) RETURN_IF_FAILED(ComputeBands(known, sampling));
    return KeepStatistics();
  });
}

// Statistics and histograms are kept twice, as the same objects: in the raster info and among the properties.
HRESULT FunctionRasterDataset::KeepStatistics() {
  const ComPtr<IRasterInfo3> stored = StoredInfo(true);
  for (std::int32_t band = 0; band < m_about.bandCount; ++band) {
    stored->put_Statistics(band, Statistics(band));
    stored->put_Histogram(band, Histogram(band));
  }
  return KeepProperties();
}

std::vector<std::int32_t> FunctionRasterDataset::AllBands() const {
  std::vector<std::int32_t> bands(static_cast<std::size_t>(m_about.bandCount));
  for (std::size_t i = 0; i < bands.size(); ++i) bands[i] = static_cast<std::int32_t>(i);
  return bands;
}

HRESULT FunctionRasterDataset::ComputeStatistics(std::int32_t level) {
  return AlterStatistics(AllBands(), SamplingOfLevel(level));
}
HRESULT FunctionRasterDataset::ComputeStatisticsForBands(const VARIANT& bands) {
  return Guard([&] {
    std::vector<std::int32_t> wanted;
    for (const double band : NumbersOf(bands))
      if (std::int32_t index = 0; To(Variant(band), index)) wanted.push_back(index);
    return wanted.empty() ? E_INVALIDARG : AlterStatistics(wanted, {});
  });
}
HRESULT FunctionRasterDataset::ComputeStatsHistograms(std::int32_t skipX, std::int32_t skipY, const VARIANT& ignored,
                                                      VARIANT_BOOL secondPass) {
  return AlterStatistics(AllBands(), {skipX, skipY, PlainNumbers(ignored), secondPass == VARIANT_TRUE});
}

HRESULT FunctionRasterDataset::DeleteStatsHistograms() {
  if (m_info) m_info->RemoveStatisticsAndHistograms();
  if (const ComPtr<IRasterInfo3> stored = StoredInfo(false)) stored->RemoveStatisticsAndHistograms();
  return RefreshEdited();
}

HRESULT FunctionRasterDataset::AlterColormap(IUnknown* colormap) {
  if (!m_info) return E_FAIL;
  return Guard([&] {
    StoredInfo(true)->put_Colormap(colormap);
    return RefreshEdited();
  });
}
HRESULT FunctionRasterDataset::DeleteColormap() { return AlterColormap(Create<IUnknown>(CLSID_RasterColormap)); }

// ---- of single bands

HRESULT FunctionRasterDataset::PutStatistics(std::int32_t band, IRasterStatistics* statistics) {
  if (!m_info) return E_PENDING;
  RETURN_IF_FAILED(m_info->put_Statistics(band, statistics));
  return KeepStatistics();
}
HRESULT FunctionRasterDataset::PutHistogram(std::int32_t band, IRasterHistogram* histogram) {
  if (!m_info) return E_PENDING;
  RETURN_IF_FAILED(m_info->put_Histogram(band, histogram));
  return KeepStatistics();
}

HRESULT FunctionRasterDataset::PutNoData(std::int32_t band, const VARIANT& value) {
  if (!m_info) return E_PENDING;
  if (!IsEmpty(value) && !IsNumeric(value)) return E_INVALIDARG;
  return Guard([&]() -> HRESULT {
    Variant wanted = NoDataAt(value, 0);
    if (IsEqual(wanted, NoDataAt(m_about.noData, band))) return S_OK;
    Variant all = MakeArray(VT_VARIANT, static_cast<std::size_t>(m_about.bandCount));
    for (std::int32_t i = 0; i < m_about.bandCount; ++i)
      ArrayElements<VARIANT>(all, VT_VARIANT)[static_cast<std::size_t>(i)] =
          (i == band ? wanted : NoDataAt(m_about.noData, i)).Detach();
    StoredInfo(true)->put_NoData(all);
    return RefreshEdited();
  });
}

}  // namespace tovi
