#include "platform/host/rasters/VariableRasters.h"

namespace tovi {

ComPtr<Raster> OpenOwnRaster(const Raster& raster, const String& variable) {
  BasicRasterDataset* const dataset = raster.view.Dataset();
  const auto variables = dataset ? Query<IVariableRasters>(dataset->Identity()) : nullptr;
  ComPtr<IRaster> own;
  if (!variables || variables->OpenVariable(variable.c_str(), &own) != S_OK) return nullptr;
  const auto whole = own.Query<Raster>();
  whole->view.ApplyReaderOptions(raster.view);
  if (raster.view.pixelType != dataset->About().pixelType) whole->view.pixelType = raster.view.pixelType;
  const ComPtr<Raster> all = raster.Copy();
  all->view.slices = {};
  all->view.showsAllItems = false;  // an option for mosaics, which functions always set
  if (all->ShowsWholeDataset()) return whole;
  for (BandOf& band : all->view.bands) {
    if (band.index >= whole->BandCount()) return nullptr;
    band.dataset = whole->view.Dataset();
  }
  all->view.pixelType = whole->view.pixelType;
  all->view.noData = whole->view.noData;
  return all;
}

}  // namespace tovi
