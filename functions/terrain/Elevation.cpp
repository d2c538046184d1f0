#include "functions/terrain/Elevation.h"

namespace tovi {

HRESULT OpenElevation(Binding& binding, const char16_t* argument, rstResamplingTypes resampling, Input& out) {
  return OpenElevation(binding, binding.arguments.Value(argument), argument, resampling, out);
}

HRESULT OpenElevation(Binding& binding, const Variant& value, const char16_t* argument, rstResamplingTypes resampling,
                      Input& out) {
  RETURN_IF_FAILED(binding.Open(argument, value, out, {.onlyFirstBand = true, .resampling = resampling}));
  RasterView& view = out.raster->view;
  if (IsFloating(view.pixelType) && IsEmpty(view.noData)) view.noData = Variant(missingHeight);
  return S_OK;
}

bool NeedsMapGrid(const Input& input) { return IsRealTransform(input.raster->view.transform); }

bool HasCells(const Input& input) {
  const Grid& grid = input.raster->view.grid;
  return grid.CellWidth() > 0 && grid.CellHeight() > 0;
}

}  // namespace tovi
