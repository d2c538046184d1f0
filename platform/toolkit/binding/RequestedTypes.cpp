#include "platform/toolkit/binding/RequestedTypes.h"

#include "platform/host/pixels/PixelRows.h"
#include "platform/toolkit/arguments/Chain.h"
#include "platform/toolkit/arguments/FunctionDataset.h"
#include "platform/toolkit/arguments/OpenedInputs.h"
#include "platform/toolkit/arguments/Opening.h"
#include "platform/toolkit/binding/RasterFunction.h"

namespace tovi {
static bool DependsOnPixelType(BasicRasterDataset& dataset) {
  const ComPtr<BasicFunction> function = dataset.About().isComputed ? FunctionOfDataset(dataset) : nullptr;
  return function && function->RequestedType() == rstUnknown && function->GetOutputDescription().dependsOnPixelType;
}

static HRESULT RequestPixelType(ComPtr<BasicRasterDataset>& dataset, rstPixelType type) {
  const auto open = [&](ComPtr<Raster>& out) -> HRESULT {
    FunctionParts parts;
    ComPtr<IRasterFunction> copy;
    ComPtr<BasicRasterDataset> made;
    GetFunctionParts(dataset->Identity(), parts);
    RETURN_IF_FAILED(CopyFunction(parts.function, copy));
    RETURN_IF_FAILED(copy->put_PixelType(type));
    RETURN_IF_FAILED(MakeFunctionDataset(copy, parts.arguments, made, parts.properties));
    out = made->FullRaster();
    return S_OK;
  };
  ComPtr<Raster> typed;
  RETURN_IF_FAILED(OpenOnce(Variant(dataset->Identity()), open, typed, type));
  dataset = typed->view.Dataset();
  return S_OK;
}

bool DependsOnPixelType(const Raster& raster) {
  return std::ranges::any_of(raster.view.bands, [](const BandOf& band) { return DependsOnPixelType(*band.dataset); });
}

HRESULT RequestPixelType(Raster& raster, rstPixelType type) {
  RasterView& view = raster.view;
  std::map<ComPtr<BasicRasterDataset>, ComPtr<BasicRasterDataset>> typedDatasets;
  std::vector<Variant> noData;
  rstPixelType common = rstUnknown;
  for (BandOf& band : view.bands) {
    const auto [known, isNew] = typedDatasets.emplace(band.dataset, band.dataset);
    if (isNew && DependsOnPixelType(*band.dataset)) RETURN_IF_FAILED(RequestPixelType(known->second, type));
    band.dataset = known->second;
    const BasicRasterDataset::Description& about = band.dataset->About();
    common = common == rstUnknown ? about.pixelType : CommonPixelType(common, about.pixelType);
    noData.push_back(NoDataElement(about.noData, band.index));  // the old NoData value may be valid in the new type
  }
  view.pixelType = common;
  view.noData = JoinNoData(std::move(noData));
  return S_OK;
}

}  // namespace tovi
