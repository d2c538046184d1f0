#include "functions/terrain/Elevation.h"

#include "platform/pelmora/function/Opening.h"

namespace tovi {

HRESULT OpenElevation(Binding& binding, const Variant& value, const char16_t* argument, rstResamplingTypes resampling,
                      Input& out) {
  out.argument = argument;
  if (const HRESULT result = OpenRaster(value, out.raster); Failed(result)) return binding.Refuse(argument, result);
  out.raster = out.raster->Copy();
  RasterView& view = out.raster->view;
  if (view.bands.size() > 1) view.bands.resize(1);
  view.resampling = resampling;
  ChooseGrid(binding, out);
  return S_OK;
}

void ChooseGrid(Binding& binding, const Input& input) {
  binding.computesOnAnyGrid = IsRealTransform(input.raster->view.transform);
}

bool HasCells(const Input& input) {
  const Grid& grid = input.raster->view.grid;
  return grid.CellWidth() > 0 && grid.CellHeight() > 0;
}

}  // namespace tovi
