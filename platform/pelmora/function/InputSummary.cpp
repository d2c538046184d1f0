#include "platform/pelmora/function/InputSummary.h"

#include "platform/host/pixels/PixelRows.h"
#include "platform/runtime/ErrorInfo.h"

namespace tovi {
namespace {

// The band of a dataset whose values a band of the view shows unchanged.
const BandOf* UnchangedBand(const Raster& raster, std::int32_t band) {
  if (band < 0 || band >= raster.BandCount() || raster.view.filter) return nullptr;
  const BandOf& source = raster.view.bands[static_cast<std::size_t>(band)];
  const rstPixelType stored = source.dataset->About().pixelType;
  return stored == raster.view.pixelType || Holds(raster.view.pixelType, stored) ? &source : nullptr;
}

}  // namespace

bool GetStoredStatistics(const Raster& raster, std::int32_t band, BandStatistics& out) {
  const BandOf* source = UnchangedBand(raster, band);
  const ComPtr<IRasterStatistics> stored = source ? source->dataset->Statistics(source->index) : nullptr;
  return stored && stored->get_Values(&out) == S_OK;
}

bool GetStoredHistogram(const Raster& raster, std::int32_t band, BandHistogram& out) {
  const BandOf* source = UnchangedBand(raster, band);
  const ComPtr<IRasterHistogram> stored = source ? source->dataset->Histogram(source->index) : nullptr;
  return stored && Succeeded(stored->get_Values(&out)) && !out.counts.empty();
}

HRESULT InputSummary::Statistics(const Input& input, std::int32_t band, BandStatistics& out) const {
  if (input.raster && GetStoredStatistics(*input.raster, band, out)) return S_OK;
  const BandSummary* sampled = nullptr;
  RETURN_IF_FAILED(Sample(input, band, sampled));
  out = sampled->statistics;
  return S_OK;
}

HRESULT InputSummary::Histogram(const Input& input, std::int32_t band, BandHistogram& out) const {
  if (input.raster && GetStoredHistogram(*input.raster, band, out)) return S_OK;
  const BandSummary* sampled = nullptr;
  RETURN_IF_FAILED(Sample(input, band, sampled));
  out = sampled->histogram;
  return S_OK;
}

HRESULT InputSummary::Sample(const Input& input, std::int32_t band, const BandSummary*& out) const {
  if (band < 0 || band >= input.BandCount()) return E_INVALIDARG;
  const std::vector<BandSummary>* all = nullptr;
  const HRESULT result = m_sample.Get(all, [&](std::vector<BandSummary>& fresh) {
    const ComPtr<Raster> sample = input.raster->Copy();
    RasterView& view = sample->view;
    if (std::max(view.grid.columns, view.grid.rows) > sampleSide) view.resampling = rstNearest;
    view.grid.columns = std::min(view.grid.columns, sampleSide);
    view.grid.rows = std::min(view.grid.rows, sampleSide);
    return ComputeSummaries(*sample, {}, true, fresh);
  });
  if (Failed(result)) return ChainError(result, {}, input.argument, u"The raster's statistics cannot be computed.");
  out = &all->at(static_cast<std::size_t>(band));
  return S_OK;
}

bool MayAverageToNoData(const Raster& raster) {
  if (!IsInteger(raster.view.pixelType)) return false;
  for (std::int32_t band = 0; band < raster.BandCount(); ++band) {
    PixelRange range = QueryMinMax(raster.view.pixelType);
    if (BandStatistics stored; GetStoredStatistics(raster, band, stored)) range = {stored.minimum, stored.maximum};
    double noData = 0;
    if (NoDataOfBand(raster.view.noData, band, noData) && noData > range.low && noData < range.high) return true;
  }
  return false;
}

}  // namespace tovi
