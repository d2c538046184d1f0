#include "platform/host/rasters/Raster.h"
#include "platform/host/rasters/UprightGrid.h"
#include "platform/host/stored/RasterFiles.h"
#include "platform/runtime/Files.h"

namespace tovi {

// The band keeps a plain pointer, because the dataset keeps the band; it is cleared when the dataset lets go of it.
class BasicRasterDataset::BandObject final : public Object<IRasterBand, IRasterBandImpl, IRasterBandEdit2> {
 public:
  BandObject(BasicRasterDataset& dataset, std::int32_t index) : m_dataset(&dataset), m_index(index) {}
  void Detach() noexcept { m_dataset = nullptr; }

  HRESULT get_HasStatistics(VARIANT_BOOL* out) override {
    if (!m_dataset) return E_FAIL;
    BandStatistics values;
    const auto statistics = m_dataset->Statistics(m_index);
    return Answer(ToVariantBool(statistics && statistics->get_Values(&values) == S_OK), out);
  }
  HRESULT get_Statistics(IRasterStatistics** out) override {
    return m_dataset ? HandOut(m_dataset->Statistics(m_index), out) : E_FAIL;
  }
  HRESULT get_Histogram(IRasterHistogram** out) override {
    return m_dataset ? HandOut(m_dataset->Histogram(m_index), out) : E_FAIL;
  }
  HRESULT get_RasterDataset(IRasterDataset** out) override {
    return m_dataset ? HandOut(static_cast<IRasterDataset*>(m_dataset), out) : E_FAIL;
  }
  HRESULT get_Bandname(BSTR* out) override { return m_dataset ? HandOut(m_dataset->BandName(m_index), out) : E_FAIL; }
  HRESULT get_RepresentationType(std::int32_t* out) override {
    if (!m_dataset) return E_FAIL;
    return Answer(m_dataset->About().isThematic ? 0 : 1, out);
  }
  HRESULT get_HasHistogram(VARIANT_BOOL* out) override {
    if (!m_dataset) return E_FAIL;
    BandHistogram values;
    const auto histogram = m_dataset->Histogram(m_index);
    return Answer(ToVariantBool(histogram && histogram->get_Values(&values) == S_OK && !values.counts.empty()), out);
  }
  HRESULT get_BandIndex(std::int32_t* out) override { return Answer(m_index, out); }

  HRESULT SetStatistics(IRasterStatistics* statistics) override {
    return m_dataset ? m_dataset->PutStatistics(m_index, statistics) : E_FAIL;
  }
  HRESULT SetHistogram(IRasterHistogram* histogram) override {
    return m_dataset ? m_dataset->PutHistogram(m_index, histogram) : E_FAIL;
  }
  HRESULT ComputeStatistics(std::int32_t level) override { return Compute(SamplingOfLevel(level)); }
  HRESULT ComputeStatsHistograms(std::int32_t skipX, std::int32_t skipY, const VARIANT& ignored,
                                 VARIANT_BOOL secondPass) override {
    return Guard([&] { return Compute({skipX, skipY, PlainNumbers(ignored), secondPass == VARIANT_TRUE}); });
  }
  HRESULT put_NoDataValue(const VARIANT& value) override {
    return m_dataset ? m_dataset->PutNoData(m_index, value) : E_FAIL;
  }

 private:
  HRESULT Compute(const Sampling& sampling) {
    return m_dataset ? m_dataset->AlterStatistics({&m_index, 1}, sampling) : E_FAIL;
  }

  BasicRasterDataset* m_dataset;
  std::int32_t m_index;
};

Sampling SamplingOfLevel(std::int32_t level) {
  const std::int32_t skip = level < 0 || level > 30 ? 0 : 1 << level;
  return {.skipX = skip, .skipY = skip};
}

BasicRasterDataset::BasicRasterDataset() = default;
BasicRasterDataset::~BasicRasterDataset() { ReleaseBands(); }

std::uint64_t BasicRasterDataset::NewSerial() noexcept {
  static std::atomic<std::uint64_t> last{0};
  return ++last;
}

void BasicRasterDataset::ReleaseBands() noexcept {
  const std::lock_guard lock(m_bandsMutex);
  for (const auto& band : m_bands)
    if (band) band->Detach();
  m_bands.clear();
}

ComPtr<IRasterBand> BasicRasterDataset::Band(std::int32_t index) {
  if (index < 0 || index >= m_about.bandCount) return nullptr;
  const std::lock_guard lock(m_bandsMutex);
  if (m_bands.size() <= static_cast<std::size_t>(index)) m_bands.resize(static_cast<std::size_t>(index) + 1);
  auto& band = m_bands[static_cast<std::size_t>(index)];
  if (!band) band = Make<BandObject>(*this, index);
  return band;
}

String BasicRasterDataset::BandName(std::int32_t index) const { return FormatString(u"Band_%ld", index + 1); }

ComPtr<Raster> BasicRasterDataset::FullRaster() {
  RasterView view;
  for (std::int32_t band = 0; band < m_about.bandCount; ++band) view.bands.push_back({this, band});
  view.grid = UprightGrid(m_about);
  view.transform = m_about.transform;
  view.pixelType = m_about.pixelType;
  view.noData = m_about.noData;
  view.resampling = m_about.hasMeans ? rstBilinear : rstNearest;
  return Make<Raster>(std::move(view));
}

HRESULT BasicRasterDataset::CreateFullRaster(IRaster** out) {
  return Guard([&] { return HandOut(FullRaster(), out); });
}
HRESULT BasicRasterDataset::CreateDefaultRaster(IRaster** out) {
  return Guard([&] {
    const ComPtr<Raster> raster = FullRaster();
    if (raster->BandCount() > 3) raster->view.bands.resize(3);
    return HandOut(raster, out);
  });
}

HRESULT BasicRasterDataset::get_IsEmpty(VARIANT_BOOL* out) {
  return Answer(ToVariantBool(m_about.bandCount < 1 || m_about.native.columns < 1 || m_about.native.rows < 1), out);
}
HRESULT BasicRasterDataset::get_Extent(IEnvelope** out) {
  return Guard([&] { return HandOut(MakeEnvelope(m_about.extent, m_about.reference), out); });
}
HRESULT BasicRasterDataset::get_NativeExtent(IEnvelope** out) {
  return Guard([&] { return HandOut(MakeEnvelope(m_about.native.extent, m_about.native.reference), out); });
}

// ---- a dataset among others

HRESULT BasicRasterDataset::get_FullName(IName** out) {
  return Guard([&]() -> HRESULT {
    *out = nullptr;
    return m_about.path.empty() ? E_FAIL : HandOut(MakeRasterDatasetName(m_about.path), out);
  });
}
HRESULT BasicRasterDataset::get_BrowseName(BSTR* out) {
  return m_browseName.empty() ? get_Name(out) : HandOut(m_browseName, out);
}
HRESULT BasicRasterDataset::get_Workspace(IWorkspace** out) {
  return Guard([&] {
    ComPtr<IWorkspace> workspace;
    if (IsFolder(FolderOf(m_about.path))) OpenFolderWorkspace(FolderOf(m_about.path), workspace);
    return HandOut(workspace, out);
  });
}
HRESULT BasicRasterDataset::AnswerWhetherFile(VARIANT_BOOL* out) const {
  const bool isFile = FileExists(m_about.path);
  *out = ToVariantBool(isFile);
  return isFile ? S_OK : S_FALSE;
}
HRESULT BasicRasterDataset::Copy(const char16_t* name, IWorkspace* workspace, IDataset** out) {
  return Guard([&]() -> HRESULT {
    *out = nullptr;
    const String folder = FolderOf(workspace);
    if (!IsPlainName(View(name)) || folder.empty()) return E_INVALIDARG;
    const String target = JoinPath(folder, name);
    RETURN_IF_FAILED(CopyRasterFiles(m_about.path, target));
    ComPtr<BasicRasterDataset> copy;
    RETURN_IF_FAILED(OpenRasterDataset(target, copy));
    return HandOut(copy, out);
  });
}
HRESULT BasicRasterDataset::Delete() {
  return Guard([&] { return DeleteRasterFiles(m_about.path); });
}

// ---- metadata

HRESULT BasicRasterDataset::get_Metadata(IMetadataDocument** out) {
  if (!out) return E_POINTER;
  *out = nullptr;
  return Guard([&]() -> HRESULT {
    const String path = m_about.path + u".xml";
    std::vector<char> text;
    if (m_about.path.empty() || !FileExists(path)) return S_OK;
    RETURN_IF_FAILED(ReadFile(path, text));
    const ComPtr<IMetadataDocument> document = MakeMetadataDocument();
    RETURN_IF_FAILED(document->SetXml(FromUtf8({text.data(), text.size()}).c_str()));
    return HandOut(document, out);
  });
}
HRESULT BasicRasterDataset::put_Metadata(IMetadataDocument* document) {
  if (!document) return E_INVALIDARG;
  if (!FileExists(m_about.path)) return E_FAIL;
  return Guard([&]() -> HRESULT {
    BString xml;
    RETURN_IF_FAILED(document->GetXml(&xml));
    return WriteFile(m_about.path + u".xml", ToUtf8(xml));
  });
}
HRESULT BasicRasterDataset::Synchronize() {
  return Guard([&]() -> HRESULT {
    ComPtr<IMetadataDocument> document;
    RETURN_IF_FAILED(get_Metadata(&document));
    if (!document) document = MakeMetadataDocument();
    RETURN_IF_FAILED(Describe(*document));
    return put_Metadata(document);
  });
}

HRESULT BasicRasterDataset::ReadPixels(IPnt* topLeft, IRaster* raster, IPixelBlock* block) {
  const ComPtr<Raster> view = Query<Raster>(raster);
  const ComPtr<PixelBlock> pixels = Query<PixelBlock>(block);
  if (!view || !pixels || !topLeft) return E_INVALIDARG;
  const PointPair at = CoordsOf(topLeft);
  return Guard(
      [&] { return ReadPixels(static_cast<std::int64_t>(at.x), static_cast<std::int64_t>(at.y), *view, *pixels); });
}

HRESULT BasicRasterDataset::ReadNative(const NativeWindow&, std::span<const std::int32_t>, PixelBlock&) const {
  return E_NOTIMPL;
}

HRESULT BasicRasterDataset::Item(std::int32_t index, IRasterBand** out) {
  return Guard([&]() -> HRESULT {
    const ComPtr<IRasterBand> band = Band(index);
    return band ? HandOut(band, out) : E_INVALIDARG;
  });
}

HRESULT BasicRasterDataset::GetProperty(const char16_t*, VARIANT* out) {
  VariantClear(out);
  return S_FALSE;
}
HRESULT BasicRasterDataset::GetAllProperties(IStringArray** names, IVariantArray** values) {
  return HandOut(NamedValues(), names, values);
}
HRESULT BasicRasterDataset::GetBandProperty(const char16_t*, std::int32_t, VARIANT* out) {
  VariantClear(out);
  return S_FALSE;
}

bool IsFunctionDatasetFile(TextView path) {
  return HasExtension(path, u"zfr") || HasExtension(path, u"zmd") || HasExtension(path, u"zfrx");
}

HRESULT OpenRasterDataset(const String& path, ComPtr<BasicRasterDataset>& out) {
  if (!IsFunctionDatasetFile(path)) return OpenStoredRasterDataset(path, out);
  out = nullptr;
  const auto dataset = Create<BasicRasterDataset>(CLSID_FunctionRasterDataset);
  if (!dataset) return REGDB_E_CLASSNOTREG;
  RETURN_IF_FAILED(dataset->OpenFromPath(path.c_str()));
  out = dataset;
  return S_OK;
}

}  // namespace tovi
