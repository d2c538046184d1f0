// Rasters in streams.
#include <algorithm>

#include "platform/host/geometry/Transforms.h"
#include "platform/host/rasters/Raster.h"

namespace tovi {

HRESULT Raster::Save(IStream* stream, bool clearDirty) {
  if (view.filter) return E_NOINTERFACE;
  return Guard([&]() -> HRESULT {
    std::vector<BasicRasterDataset*> datasets;
    for (const BandOf& band : view.bands)
      if (std::find(datasets.begin(), datasets.end(), band.dataset.Get()) == datasets.end())
        datasets.push_back(band.dataset);
    RETURN_IF_FAILED(Write(stream, static_cast<std::uint32_t>(datasets.size())));
    for (BasicRasterDataset* dataset : datasets) {
      ComPtr<IName> name;
      const HRESULT named = dataset->NameInDocuments(name);
      // Pixels in memory have no name; they persist themselves or not at all.
      RETURN_IF_FAILED(SaveObject(Failed(named) ? dataset->Identity() : name, stream, clearDirty));
    }
    RETURN_IF_FAILED(Write(stream, static_cast<std::uint32_t>(view.bands.size())));
    for (const BandOf& band : view.bands) {
      const auto dataset = std::find(datasets.begin(), datasets.end(), band.dataset.Get()) - datasets.begin();
      RETURN_IF_FAILED(Write(stream, static_cast<std::uint32_t>(dataset)));
      RETURN_IF_FAILED(Write(stream, band.index));
    }
    RETURN_IF_FAILED(Write(stream, view.grid.extent));
    RETURN_IF_FAILED(Write(stream, view.grid.columns));
    RETURN_IF_FAILED(Write(stream, view.grid.rows));
    RETURN_IF_FAILED(SaveObject(view.grid.reference, stream, clearDirty));
    RETURN_IF_FAILED(Write(stream, view.pixelType));
    RETURN_IF_FAILED(WriteVariant(stream, view.noData));
    RETURN_IF_FAILED(Write(stream, view.resampling));
    // The transform of the first dataset comes back with that.
    const bool own = !datasets.empty() && IsSameTransform(view.transform, datasets.front()->About().transform);
    RETURN_IF_FAILED(Write(stream, static_cast<std::uint8_t>(own)));
    return own ? S_OK : SaveObject(view.transform, stream, clearDirty);
  });
}

HRESULT Raster::Load(IStream* stream) {
  return Guard([&]() -> HRESULT {
    RasterView read;
    std::vector<ComPtr<BasicRasterDataset>> datasets;
    std::uint32_t count = 0;
    RETURN_IF_FAILED(tovi::Read(stream, count));
    for (std::uint32_t i = 0; i < count; ++i) {
      ComPtr<IUnknown> object;
      RETURN_IF_FAILED(LoadObject(object, stream));
      if (const auto name = object.Query<IName>()) RETURN_IF_FAILED(name->Open(&object));
      datasets.push_back(object.Query<BasicRasterDataset>());
      if (!datasets.back()) return E_FAIL;
    }
    RETURN_IF_FAILED(tovi::Read(stream, count));
    for (std::uint32_t i = 0; i < count; ++i) {
      std::uint32_t dataset = 0;
      std::int32_t band = 0;
      RETURN_IF_FAILED(tovi::Read(stream, dataset));
      RETURN_IF_FAILED(tovi::Read(stream, band));
      if (dataset >= datasets.size() || band < 0 || band >= datasets[dataset]->About().bandCount) return E_FAIL;
      read.bands.push_back({datasets[dataset], band});
    }
    std::uint8_t ownTransform = 0;
    RETURN_IF_FAILED(tovi::Read(stream, read.grid.extent));
    RETURN_IF_FAILED(tovi::Read(stream, read.grid.columns));
    RETURN_IF_FAILED(tovi::Read(stream, read.grid.rows));
    RETURN_IF_FAILED(LoadObject(read.grid.reference, stream));
    RETURN_IF_FAILED(tovi::Read(stream, read.pixelType));
    RETURN_IF_FAILED(ReadVariant(stream, read.noData));
    RETURN_IF_FAILED(tovi::Read(stream, read.resampling));
    RETURN_IF_FAILED(tovi::Read(stream, ownTransform));
    if (!IsKnown(read.pixelType) || read.resampling < rstNearest || read.resampling > rstCubicSpline) return E_FAIL;
    if (ownTransform && !datasets.empty()) read.transform = datasets.front()->About().transform;
    else RETURN_IF_FAILED(LoadObject(read.transform, stream));
    view = std::move(read);
    return S_OK;
  });
}

}  // namespace tovi
