/*
 * Asks the dataset behind a raster for one variable and carries the raster's reader options over.
 * The variable's own raster is returned if the whole dataset is shown; otherwise a copy of the
 * given raster, with its bands pointed at the variable's dataset.
 */
#include "platform/host/rasters/VariableRasters.h"

namespace tovi {

ComPtr<Raster> OpenVariableRaster(const Raster& raster, const String& variable) {
  BasicRasterDataset* const dataset = raster.view.Dataset();
  const auto variables = dataset ? Query<IVariableRasters>(dataset->Identity()) : nullptr;
  ComPtr<IRaster> opened;
  // S_FALSE, for an unknown name, is a success code too, so only S_OK counts.
  if (!variables || variables->OpenVariable(variable.c_str(), &opened) != S_OK) return nullptr;
  const auto variableRaster = opened.Query<Raster>();
  variableRaster->view.ApplyReaderOptions(raster.view);
  if (raster.view.pixelType != dataset->About().pixelType) variableRaster->view.pixelType = raster.view.pixelType;
  const ComPtr<Raster> copy = raster.Copy();
  copy->view.slices = {};
  copy->view.readsAllMosaicItems = false;  // an option for mosaics, which functions always set
  if (copy->ShowsWholeDataset()) return variableRaster;
  for (BandOf& band : copy->view.bands) {
    // Band indexes start at 0, so index 3 fails for a variable of three bands.
    if (band.index >= variableRaster->BandCount()) return nullptr;
    band.dataset = variableRaster->view.Dataset();
  }
  copy->view.pixelType = variableRaster->view.pixelType;
  copy->view.noData = variableRaster->view.noData;
  return copy;
}

}  // namespace tovi
