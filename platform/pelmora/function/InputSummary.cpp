/*
 * Finds out what the values of an input's band are like, cheaply where possible. Stored statistics
 * and histograms count only if the view shows the dataset's values unchanged and they describe the
 * slices that are read. Otherwise the slice is sampled on a coarser grid and the result is kept in
 * m_sample, so that later requests for any band of that slice are answered from there.
 */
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
  // Stored numbers stay true in a pixel type that can hold each stored value. In a narrower one,
  // values may change on the way, so they don't count.
  return stored == raster.view.pixelType || Holds(raster.view.pixelType, stored) ? &source : nullptr;
}

bool HasSeveralVariables(const BandOf& band) {
  const ComPtr<MultidimensionalInfo>& slices = band.dataset->About().slices;
  return slices && slices->cube.variables.size() > 1;
}

// Statistics are stored for all slices of a variable together.
bool ShowsOneOfMany(const Raster& raster, const BandOf& band) {
  const ComPtr<MultidimensionalInfo>& slices = band.dataset->About().slices;
  return slices && raster.view.slicesAreFixed &&
         MatchSlices(slices->cube, {{{raster.view.slices.VariableName()}}}).Slices(2).size() > 1;
}

}  // namespace

bool GetStoredStatistics(const Raster& raster, std::int32_t band, BandStatistics& out) {
  const BandOf* source = UnchangedBand(raster, band);
  if (!source || ShowsOneOfMany(raster, *source)) return false;
  // With several variables, the variable's name selects the statistics; otherwise the band's index
  // in its dataset does, which may differ from its index in the view.
  const ComPtr<IRasterStatistics> stored = HasSeveralVariables(*source)
                                               ? source->dataset->StatisticsOf(raster.view.slices.VariableName())
                                               : source->dataset->Statistics(source->index);
  return stored && stored->get_Values(&out) == S_OK;
}

bool GetCountedStatistics(const Raster& raster, std::int32_t band, BandStatistics& out) {
  BandStatistics stored;
  // A skip factor of 0 is the mark that PutPossibleRange leaves. The local copy keeps `out`
  // untouched when such a range is refused.
  if (!GetStoredStatistics(raster, band, stored) || stored.skipFactorX == 0) return false;
  out = std::move(stored);
  return true;
}

bool GetStoredHistogram(const Raster& raster, std::int32_t band, BandHistogram& out) {
  const BandOf* source = UnchangedBand(raster, band);
  // Histograms are looked up by band index alone, so with several variables it would be unclear
  // whose pixels were counted.
  if (!source || HasSeveralVariables(*source) || ShowsOneOfMany(raster, *source)) return false;
  const ComPtr<IRasterHistogram> stored = source->dataset->Histogram(source->index);
  return stored && Succeeded(stored->get_Values(&out)) && !out.counts.empty();
}

HRESULT InputSummary::Statistics(const Input& input, const Request& request, std::int32_t band,
                                 BandStatistics& out) const {
  const Input slice = input.SliceOf(request);
  return slice.raster && GetCountedStatistics(*slice.raster, band, out) ? S_OK : SampleSlice(slice, band, out);
}

HRESULT InputSummary::Sample(const Input& input, const Request& request, std::int32_t band, BandStatistics& out) const {
  return SampleSlice(input.SliceOf(request), band, out);
}

HRESULT InputSummary::SampleSlice(const Input& slice, std::int32_t band, BandStatistics& out) const {
  // This also catches an input without a raster, whose band count is 0, before the raster is
  // copied below.
  if (band < 0 || band >= slice.BandCount()) return E_INVALIDARG;
  std::shared_ptr<const std::vector<BandSummary>> all;
  const HRESULT result = m_sample.Get({slice.raster}, all, [&](std::vector<BandSummary>& fresh) {
    const ComPtr<Raster> sample = slice.raster->Copy();
    RasterView& view = sample->view;
    // A grid of 5000 by 800 becomes 1000 by 800. The comparison must come before the grid shrinks.
    // Nearest keeps real pixel values, where interpolation could blend them and narrow the range.
    if (std::max(view.grid.columns, view.grid.rows) > sampleSide) view.resampling = rstNearest;
    view.grid.columns = std::min(view.grid.columns, sampleSide);
    view.grid.rows = std::min(view.grid.rows, sampleSide);
    return ComputeSummaries(*sample, {}, false, fresh);
  });
  if (Failed(result)) return ChainError(result, {}, slice.argument, u"The raster's statistics cannot be computed.");
  out = all->at(static_cast<std::size_t>(band)).statistics;
  return S_OK;
}

}  // namespace tovi
