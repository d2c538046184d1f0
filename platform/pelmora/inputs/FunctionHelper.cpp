#include "platform/pelmora/inputs/FunctionHelper.h"

#include "platform/host/rasters/Resample.h"

namespace tovi {

ComPtr<Raster> MatchBands(const ComPtr<Raster>& source, const Raster* bandSource) {
  if (!bandSource) return source;
  const std::vector<BandOf>& asked = bandSource->view.bands;
  bool same = asked.size() == source->view.bands.size();
  for (std::size_t i = 0; same && i < asked.size(); ++i) same = asked[i].index == static_cast<std::int32_t>(i);
  if (same) return source;
  std::vector<std::int32_t> bands;
  for (const BandOf& band : asked)
    if (band.index < source->BandCount()) bands.push_back(band.index);
  return source->WithBands(bands);
}

HRESULT ReadAligned(const Raster& source, const Raster* output, std::int64_t column, std::int64_t row,
                    PixelBlock& block, std::int32_t options, DoubtfulNumbers doubtful) {
  if (!output) return source.Read(column, row, block);
  const RasterView& reader = output->view;
  if (reader.grid.columns < 1 || reader.grid.rows < 1 || !(reader.grid.CellWidth() > 0)) {
    block.Clear();
    block.SetAllValid();
    return S_FALSE;
  }
  const ComPtr<Raster> aligned = source.Copy();
  RasterView& view = aligned->view;
  const std::optional<WKSEnvelope> request = view.request;
  view.Serve(reader);
  if (options & ReadPixelType) view.pixelType = reader.pixelType;
  else view.FillWithFractions(block);
  if (options & ReadNoData) view.noData = reader.noData;
  const bool measures =
      doubtful == DoubtfulNumbers::AsReader ? reader.takesMeasurements : doubtful == DoubtfulNumbers::Measurements;
  view.takesMeasurements = view.sparesCodes && measures;  // else it makes no difference
  if (options & ReadGrid) {
    view.grid = reader.grid;
    // A function on the pixels of an image reads these of all its inputs; its readers place the result.
    if (reader.Dataset() && IsRealTransform(reader.Dataset()->About().transform) && !IsRealTransform(reader.transform))
      view.transform = nullptr;
  } else {
    view.request = request;
  }
  // How a function wants its input resampled says nothing of what that is on its own cells, and is made of.
  const bool takesMethod = options & ReadResampling || (options & ReadChoice && ChoosesCell(reader.resampling));
  const bool takesNearest = doubtful == DoubtfulNumbers::AllCodes || (options & ReadNearest && reader.takesNearest);
  // Who has chosen means for codes gets them also of those that the result is made of.
  const bool mayAverage = doubtful == DoubtfulNumbers::AsReader || doubtful == DoubtfulNumbers::Measurements;
  view.averagesCodes = view.averagesCodes || (reader.averagesCodes && mayAverage);
  const rstResamplingTypes below = reader.methodBelow.value_or(reader.resampling);
  if (!takesMethod) view.methodBelow = below;
  if (view.HasOwnCells()) view.resampling = below;
  else if (takesMethod) view.resampling = reader.resampling;
  view.takesNearest = takesNearest && !view.HasOwnCells();
  if ((options & ReadSlices) && !view.slicesAreFixed && !reader.slices.entries.empty())
    view.slices = {.entries = reader.slices.entries};  // without the index, which is true for the reader only
  return aligned->Read(column, row, block, true);
}

}  // namespace tovi
