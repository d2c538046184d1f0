// Rasters and datasets as collections of bands. A dataset returns the bands of its full raster.
#include "platform/host/pixels/PixelRows.h"
#include "platform/host/rasters/RasterBand.h"

namespace tovi {
namespace {

class BandEnumerator final : public Object<IEnumRasterBand> {
 public:
  explicit BandEnumerator(ComPtr<Raster> raster) : m_raster(std::move(raster)) {}

  HRESULT Next(IRasterBand** out) override {
    return m_next < m_raster->BandCount() ? m_raster->Item(m_next++, out) : SetOut(nullptr, out, S_FALSE);
  }
  HRESULT Reset() override { return SetMember(m_next, 0); }

 private:
  const ComPtr<Raster> m_raster;
  std::int32_t m_next = 0;
};

}  // namespace

HRESULT Raster::Item(std::int32_t index, IRasterBand** out) {
  if (index < 0 || index >= BandCount()) return SetOut(nullptr, out, E_INVALIDARG);
  const BandOf& band = view.bands[static_cast<std::size_t>(index)];
  return band.dataset->Item(band.index, out);
}

HRESULT Raster::get_BandIndex(const char16_t* name, std::int32_t* out) {
  return Guard([&] {
    const auto found = std::ranges::find_if(
        view.bands, [&](const BandOf& band) { return band.dataset->BandName(band.index) == View(name); });
    return SetOut(found == view.bands.end() ? -1 : static_cast<std::int32_t>(found - view.bands.begin()), out);
  });
}

HRESULT Raster::get_BandByName(const char16_t* name, IRasterBand** out) {
  std::int32_t index = -1;
  RETURN_IF_FAILED(get_BandIndex(name, &index));
  return Item(index, out);
}

HRESULT Raster::get_Bands(IEnumRasterBand** out) {
  return Guard([&] { return CopyToOut(Make<BandEnumerator>(Copy()), out); });
}

HRESULT Raster::Add(IRasterBand* band, std::int32_t index) {
  return Guard([&]() -> HRESULT {
    const ComPtr<IRasterBandImpl> impl = Query<IRasterBandImpl>(band);
    ComPtr<IRasterDataset> owner;
    if (index < 0 || index > BandCount() || !impl || Failed(band->get_RasterDataset(&owner))) return E_INVALIDARG;
    const ComPtr<BasicRasterDataset> dataset = owner.Query<BasicRasterDataset>();
    if (!dataset) return E_INVALIDARG;
    BandOf added{dataset, /*index=*/0};
    impl->get_BandIndex(&added.index);
    auto noData = ListOf(BandCount(), [this](std::int32_t i) { return NoDataElement(view.noData, i); });
    noData.insert(noData.begin() + index, NoDataElement(dataset->About().noData, added.index));
    if (view.bands.empty()) {  // the first band determines the grid
      RasterView fullView = dataset->FullRaster()->view;
      fullView.bands.clear();
      view = std::move(fullView);
    } else {
      view.pixelType = CommonPixelType(view.pixelType, dataset->About().pixelType);
    }
    view.bands.insert(view.bands.begin() + index, std::move(added));
    view.noData = JoinNoData(std::move(noData));
    return S_OK;
  });
}

HRESULT Raster::AppendBands(IRasterBandCollection* bands) {
  if (!bands) return E_INVALIDARG;
  std::int32_t count = 0;
  RETURN_IF_FAILED(bands->get_Count(&count));
  for (std::int32_t i = 0; i < count; ++i) {
    ComPtr<IRasterBand> band;
    RETURN_IF_FAILED(bands->Item(i, &band));
    RETURN_IF_FAILED(AppendBand(band));
  }
  return S_OK;
}

HRESULT Raster::Remove(std::int32_t index) {
  if (index < 0 || index >= BandCount()) return E_INVALIDARG;
  if (BandCount() == 1) return Clear();
  return Guard([&] {
    std::vector<std::int32_t> kept = ListOf(BandCount(), std::identity());
    kept.erase(kept.begin() + index);
    view = view.WithBands(kept);
  });
}

HRESULT Raster::Clear() { return SetMember(view, {}); }

HRESULT Raster::SaveAs(const char16_t* name, IWorkspace* workspace, const char16_t* format, IDataset** out) {
  return GuardOut(out, [&]() -> HRESULT {
    const String folder = FolderOf(workspace);
    // Users would not expect pixels in the file of a function chain.
    if (folder.empty() || !IsPlainName(View(name)) || IsFunctionDatasetFile(View(name))) return E_INVALIDARG;
    if (view.bands.empty()) return E_FAIL;
    const String path = JoinPath(folder, name);
    ComPtr<BasicRasterDataset> saved;
    RETURN_IF_FAILED(saveRasterAt(*this, path, View(format), saved));
    return CopyToOut(saved, out);
  });
}

// ---- datasets

HRESULT BasicRasterDataset::Item(std::int32_t index, IRasterBand** out) {
  return Guard([&] {
    const ComPtr<IRasterBand> band = Band(index);
    return band ? CopyToOut(band, out) : SetOut(nullptr, out, E_INVALIDARG);
  });
}
HRESULT BasicRasterDataset::get_BandIndex(const char16_t* name, std::int32_t* out) {
  return Guard([&] { return FullRaster()->get_BandIndex(name, out); });
}
HRESULT BasicRasterDataset::get_BandByName(const char16_t* name, IRasterBand** out) {
  return Guard([&] { return FullRaster()->get_BandByName(name, out); });
}
HRESULT BasicRasterDataset::get_Bands(IEnumRasterBand** out) {
  return Guard([&] { return FullRaster()->get_Bands(out); });
}
HRESULT BasicRasterDataset::SaveAs(const char16_t* name, IWorkspace* workspace, const char16_t* format,
                                   IDataset** out) {
  return Guard([&] { return FullRaster()->SaveAs(name, workspace, format, out); });
}

}  // namespace tovi
