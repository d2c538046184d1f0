// Persistence of rasters in streams.
#include "platform/host/geometry/Transforms.h"
#include "platform/host/multidimensional/MultidimensionalDefinition.h"
#include "platform/host/rasters/Raster.h"

namespace tovi {

// This bit is set in the number of datasets if options follow. Older streams have none.
constexpr std::uint32_t optionsFlag = std::uint32_t{1} << 31;

static bool NeedsOptions(const RasterView& view) {
  return !view.slices.entries.empty() || view.slicesAreFixed ||
         view.overviewThreshold != ReaderPreferences().overviewThreshold;
}

static HRESULT WriteOptions(const RasterView& view, IStream* stream) {
  RETURN_IF_FAILED(Write(stream, view.overviewThreshold));
  RETURN_IF_FAILED(Write(stream, static_cast<std::uint8_t>(view.slicesAreFixed)));
  return SaveObject(MakeDefinition(view.slices), stream);
}

static HRESULT ReadOptions(IStream* stream, RasterView& view) {
  std::uint8_t isFixed = 0;
  ComPtr<IUnknown> slices;
  RETURN_IF_FAILED(Read(stream, view.overviewThreshold));
  RETURN_IF_FAILED(Read(stream, isFixed));
  RETURN_IF_FAILED(LoadObject(slices, stream));
  view.slicesAreFixed = isFixed != 0;
  view.slices = ValueOf(slices.Query<IMultidimensionalDefinition>());
  return S_OK;
}

static std::vector<BasicRasterDataset*> DatasetsOf(const RasterView& view) {
  std::vector<BasicRasterDataset*> datasets;
  for (const BandOf& band : view.bands)
    if (std::ranges::find(datasets, band.dataset.Get()) == datasets.end()) datasets.push_back(band.dataset);
  return datasets;
}

HRESULT WriteView(const RasterView& view, IStream* stream) {
  RETURN_IF_FAILED(Write(stream, view.grid.extent));
  RETURN_IF_FAILED(Write(stream, view.grid.columns));
  RETURN_IF_FAILED(Write(stream, view.grid.rows));
  RETURN_IF_FAILED(SaveObject(view.grid.reference, stream));
  RETURN_IF_FAILED(Write(stream, view.pixelType));
  RETURN_IF_FAILED(WriteVariant(stream, view.noData));
  RETURN_IF_FAILED(Write(stream, view.Method()));
  // If the transform is that of the first dataset, it is restored together with that dataset.
  const bool hasTransformOfDataset =
      !view.bands.empty() && IsSameTransform(view.transform, view.bands.front().dataset->About().transform);
  RETURN_IF_FAILED(Write(stream, static_cast<std::uint8_t>(hasTransformOfDataset)));
  if (!hasTransformOfDataset) RETURN_IF_FAILED(SaveObject(view.transform, stream));
  return NeedsOptions(view) ? WriteOptions(view, stream) : S_OK;
}

HRESULT Raster::Save(IStream* stream, bool clearDirty) {
  if (view.filter) return E_NOINTERFACE;  // filters cannot be saved
  return Guard([&]() -> HRESULT {
    const std::vector<BasicRasterDataset*> datasets = DatasetsOf(view);
    const auto count = static_cast<std::uint32_t>(datasets.size());
    RETURN_IF_FAILED(Write(stream, NeedsOptions(view) ? count | optionsFlag : count));
    for (BasicRasterDataset* dataset : datasets) {
      ComPtr<IName> name;
      const HRESULT named = dataset->NameInDocuments(name);
      // Pixels in memory have no name: the dataset persists itself, if it can.
      RETURN_IF_FAILED(SaveObject(Failed(named) ? dataset->Identity() : name, stream, clearDirty));
    }
    RETURN_IF_FAILED(Write(stream, static_cast<std::uint32_t>(view.bands.size())));
    for (const BandOf& band : view.bands) {
      const auto dataset = std::ranges::find(datasets, band.dataset.Get()) - datasets.begin();
      RETURN_IF_FAILED(Write(stream, static_cast<std::uint32_t>(dataset)));
      RETURN_IF_FAILED(Write(stream, band.index));
    }
    return WriteView(view, stream);
  });
}

HRESULT Raster::Load(IStream* stream) {
  return Guard([&]() -> HRESULT {
    RasterView read;
    std::vector<ComPtr<BasicRasterDataset>> datasets;
    std::uint32_t countAndFlag = 0, count = 0;
    RETURN_IF_FAILED(tovi::Read(stream, countAndFlag));
    for (std::uint32_t i = 0; i < (countAndFlag & ~optionsFlag); ++i) {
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
    std::uint8_t hasTransformOfDataset = 0;
    RETURN_IF_FAILED(tovi::Read(stream, read.grid.extent));
    RETURN_IF_FAILED(tovi::Read(stream, read.grid.columns));
    RETURN_IF_FAILED(tovi::Read(stream, read.grid.rows));
    RETURN_IF_FAILED(LoadObject(read.grid.reference, stream));
    RETURN_IF_FAILED(tovi::Read(stream, read.pixelType));
    RETURN_IF_FAILED(ReadVariant(stream, read.noData));
    rstResamplingTypes method{};
    RETURN_IF_FAILED(tovi::Read(stream, method));
    RETURN_IF_FAILED(tovi::Read(stream, hasTransformOfDataset));
    if (!IsKnown(read.pixelType) || method < rstNearest || method > rstCubicSpline) return E_FAIL;
    if (hasTransformOfDataset && !datasets.empty()) read.transform = datasets.front()->About().transform;
    else RETURN_IF_FAILED(LoadObject(read.transform, stream));
    if (countAndFlag & optionsFlag) RETURN_IF_FAILED(ReadOptions(stream, read));
    read.readerNeedsCodes = !read.bands.empty() && read.HoldsOnlyCodes();
    if (method != read.Method()) read.ChooseMethod(method);
    read.PutPixelType(read.pixelType);
    view = std::move(read);
    return S_OK;
  });
}

}  // namespace tovi
