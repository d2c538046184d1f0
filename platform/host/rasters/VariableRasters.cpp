#include "platform/host/rasters/VariableRasters.h"

namespace tovi {

ComPtr<Raster> OpenOwnRaster(const Raster& raster, const String& variable) {
  const ComPtr<Raster> all = raster.Copy();
  all->view.slices = {};
  all->view.showsAllItems = false;  // of mosaics; functions ask for them on principle
  BasicRasterDataset* const dataset = all->ShowsWholeDataset() ? all->view.Dataset() : nullptr;
  const auto variables = dataset ? Query<IVariableRasters>(dataset->Identity()) : nullptr;
  ComPtr<IRaster> own;
  if (!variables || variables->OpenVariable(variable.c_str(), &own) != S_OK) return nullptr;
  const auto shown = own.Query<Raster>();
  if (raster.view.pixelType != dataset->About().pixelType) shown->view.pixelType = raster.view.pixelType;
  return shown;
}

}  // namespace tovi
