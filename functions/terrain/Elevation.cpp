#include "functions/terrain/Elevation.h"

#include "platform/host/geometry/Projecting.h"
#include "platform/host/pixels/PixelRows.h"
#include "platform/toolkit/binding/GeoreferenceCheck.h"

namespace tovi {

void MaskMissingHeights(Input& input) {
  RasterView& view = input.raster->view;
  if (!IsFloating(view.pixelType) || view.bands.empty()) return;
  // An infinite NoData value masks all numbers beyond 1e30. It may replace the NoData value of the dataset, which is
  // masked anyway, but not a value that a host has set.
  const BandOf& band = view.bands.front();
  if (IsEqual(NoDataElement(view.noData, /*band=*/0), NoDataElement(band.dataset->About().noData, band.index)))
    view.noData = Variant(-std::numeric_limits<double>::infinity());
}

HRESULT OpenElevation(Binding& binding, const char16_t* argument, rstResamplingTypes resampling, Input& out) {
  return OpenElevation(binding, binding.arguments.Value(argument), argument, resampling, out);
}

HRESULT OpenElevation(Binding& binding, const Variant& value, const char16_t* argument, rstResamplingTypes resampling,
                      Input& out) {
  RETURN_IF_FAILED(binding.Open(argument, value, out, {.onlyFirstBand = true, .resampling = resampling}));
  MaskMissingHeights(out);
  return S_OK;
}

// Warns if cells are measured in degrees, because slopes need the same unit for cells and heights.
static void WarnOfDegrees(const Binding& binding, const Input& input) {
  const Grid& grid = input.raster->view.grid;
  if (IsGeographic(grid.reference))
    binding.Warn(
        FormatString(u"Slopes are wrong, because cells are in degrees. Reproject the heights first, with "
                     u"SpatialReference=EPSG:%d --type F32 (in JSON, \"outputPixelType\": \"F32\").",
                     EpsgCodeOfUtmZone(grid.extent)));
}

Cells ChooseSlopeCells(const Binding& binding, const Input& input, Depths depths) {
  WarnOfDegrees(binding, input);
  if (depths == Depths::WithWarning && HoldsDepths(*input.raster))
    binding.Warn(
        u"The raster holds depths, so slopes face the wrong way. Convert it to heights: LocalOperation with "
        u"Operation=Negate.");
  return MovesPixels(input.raster->view.transform) ? Cells::OfReaderOnAnyMap : Cells::OfZoomedOutReader;
}

bool HasCellSize(const Input& input) {
  const Grid& grid = input.raster->view.grid;
  return grid.CellWidth() > 0 && grid.CellHeight() > 0;
}

}  // namespace tovi
