#include "framework/RasterInfo.h"

#include "module/ObjectMap.h"
#include "platform/host/rasters/SensorTransform.h"
#include "platform/toolkit/arguments/FunctionDataset.h"

namespace tovi {
namespace {

// Formats of tile caches, each of which implies a compression.
struct CacheFormat {
  const char16_t *format, *compression;
};
constexpr CacheFormat cacheFormats[] = {
    {u"CACHE/JPEG", u"JPEG"},     {u"CACHE/JPEGPlus", u"JPEG"}, {u"CACHE/PNG24", u"PNG"},
    {u"CACHE/PNG8", u"PNG"},      {u"CACHE/PNG", u"PNG"},       {u"CACHE/PNG32", u"PNG"},
    {u"CACHE/MIXED", u"JPEGPNG"}, {u"CACHE/*", u"JPEGPNG"},     {u"CACHE/JPEGPNG", u"JPEGPNG"},
    {u"CACHE/RAW", u""},          {u"CACHE/LERC", u"LERC"},     {u"CACHE/LERC2D", u"LERC"},
};

template <class T>
HRESULT PutElement(std::vector<ComPtr<T>>& list, std::int32_t band, T* element, ComPtr<T> (*makeEmpty)()) {
  if (band < 0) return E_INVALIDARG;
  return Guard([&] {
    while (list.size() <= static_cast<std::size_t>(band)) list.push_back(makeEmpty());
    list[static_cast<std::size_t>(band)] = element;
  });
}

template <class T>
HRESULT GetElement(const std::vector<ComPtr<T>>& list, std::int32_t band, T** out) {
  RETURN_IF_FAILED(SetOut(nullptr, out));
  if (band < 0 || static_cast<std::size_t>(band) >= list.size()) return E_INVALIDARG;
  return CopyToOut(list[static_cast<std::size_t>(band)], out);
}

// Returns the number of columns or rows on a side. The last cell counts if at least a fifth of it is covered.
HRESULT CellCount(const ComPtr<IEnvelope>& extent, double side, double cell, std::int32_t* out) {
  if (!extent || !(cell > 0)) return E_PENDING;
  const double count = std::trunc(side / cell + 0.8);
  if (!(count >= 0 && count <= INT32_MAX)) return E_FAIL;
  return SetOut(static_cast<std::int32_t>(count), out);
}

}  // namespace

// One for each document version; -1: not supported.
constexpr std::int16_t versions[] = {-1, -1, -1, -1, 6, 7, 7, 7, 8};
constexpr PersistedClass persisted{CLSID_RasterInfo, u"RasterInfo", versions};

RasterInfo::RasterInfo() : Persisted(persisted), m_nativeExtent(MakeEnvelope({})) {}
RasterInfo::~RasterInfo() = default;

HRESULT RasterInfo::get_Origin(IMapPoint** out) {
  if (!m_origin && m_extent) m_extent->get_UpperLeft(&m_origin);  // stored, so that a later extent does not change it
  return CopyToOut(m_origin, out);
}

HRESULT RasterInfo::get_SpatialReference(ISpatialReference** out) {
  if (!out) return E_POINTER;
  const bool hasNativeReference = IsValidSpatialReference(m_nativeReference);
  if (!m_transform) return CopyToOut(hasNativeReference ? m_nativeReference : ComPtr<ISpatialReference>(), out);
  ComPtr<ISpatialReference> reference = CallGetter(m_transform, &IGeodataXform::get_SpatialReference);
  if (!IsValidSpatialReference(reference) && hasNativeReference && !MovesPixels(m_transform))
    reference = m_nativeReference;
  return CopyToOut(reference, out);
}

HRESULT RasterInfo::get_Extent(IEnvelope** out) { return out ? CloneAs<IEnvelope>(m_extent.Get(), out) : E_POINTER; }
HRESULT RasterInfo::get_NativeExtent(IEnvelope** out) {
  return out ? CloneAs<IEnvelope>(m_nativeExtent.Get(), out) : E_POINTER;
}

HRESULT RasterInfo::get_CellSize(IPnt** out) { return CopyToOut(Make<Pnt>(m_cellSize.x, m_cellSize.y), out); }
HRESULT RasterInfo::put_CellSize(IPnt* size) {
  m_cellSize = CoordsOf(size);
  if (!MovesPixels(m_transform)) m_nativeCellSize = m_cellSize;  // the native size stays if a transform is set later
  return S_OK;
}

HRESULT RasterInfo::get_Width(std::int32_t* out) {
  return CellCount(m_extent, CoordsOf(m_extent).Width(), m_cellSize.x, out);
}
HRESULT RasterInfo::get_Height(std::int32_t* out) {
  return CellCount(m_extent, CoordsOf(m_extent).Height(), m_cellSize.y, out);
}

HRESULT RasterInfo::put_PixelType(rstPixelType value) {
  if (value < rstU1 || value > rstRecord22) return E_INVALIDARG;
  m_pixelType = value;
  return S_OK;
}
HRESULT RasterInfo::get_NoData(VARIANT* out) { return out ? VariantCopy(out, m_noData) : E_POINTER; }
HRESULT RasterInfo::put_NoData(const VARIANT& value) {
  return Guard([&] { m_noData = Variant(value); });
}

HRESULT RasterInfo::put_Format(const char16_t* text) {
  m_format = View(text);
  for (const CacheFormat& cache : cacheFormats)
    if (EqualNoCase(m_format, cache.format)) return put_CompressionType(cache.compression);
  return S_OK;
}

// Copies the storage properties of the first band, like the block size, if all bands have the same.
void RasterInfo::CopyStorageProperties(const RasterView& view) {
  BasicRasterDataset* const dataset = view.Dataset();
  put_AttributeTable(dataset ? dataset->AttributeTable().Get() : nullptr);
  put_Colormap(dataset ? dataset->Colormap().Get() : nullptr);
  if (view.bands.empty()) return;
  const auto& about = view.bands.front().dataset->About();
  const bool isUniform = std::all_of(view.bands.begin(), view.bands.end(), [&](const BandOf& band) {
    const auto& other = band.dataset->About();
    return other.blockWidth == about.blockWidth && other.blockHeight == about.blockHeight &&
           other.overviews.size() == about.overviews.size();
  });
  m_computesOnAnyGrid =
      ToVariantBool(dataset ? about.cells == Cells::OfReaderOnAnyMap : !isUniform && !ElevationSettingsOf(m_transform));
  if (!isUniform) return;
  m_blockWidth = about.blockWidth;
  m_blockHeight = about.blockHeight;
  const ComPtr<IRasterInfo3> computed =
      CallGetter(Query<IFunctionRasterDataset>(dataset), &IFunctionRasterDataset::get_RasterInfo);
  if (computed) {
    computed->get_FirstPyramidLevel(&m_firstPyramidLevel);
    computed->get_MaximumPyramidLevel(&m_maximumPyramidLevel);
    computed->get_PyramidResamplingType(&m_pyramidResamplingType);
    computed->get_LODInfos(&m_lodInfos);
    const ComPtr<IPnt> pair = CallGetter(computed, &IRasterInfo3::get_ValuePair);
    put_ValuePair(pair);
    return;
  }
  // This marks the pixels as codes. Thematic rasters count as codes anyway.
  if (about.Kind() == NumberKind::Codes && !about.isThematic) m_pyramidResamplingType = rstNearest;
  m_firstPyramidLevel = 1;
  m_maximumPyramidLevel = static_cast<std::int32_t>(about.overviews.size());
  std::vector<NumberPair> cellSizes{{about.native.CellWidth(), about.native.CellHeight()}};
  for (const auto& [columns, rows] : about.overviews)
    cellSizes.push_back({about.native.extent.Width() / columns, about.native.extent.Height() / rows});
  m_lodInfos = MakeRasterLODInfos(std::move(cellSizes));
}

HRESULT RasterInfo::InitFromRaster(IUnknown* source) {
  const ComPtr<Raster> raster = Query<Raster>(source);
  if (!raster) return E_INVALIDARG;
  return Guard([&]() -> HRESULT {
    const RasterView& view = raster->view;
    CopyStorageProperties(view);
    if (!view.HasMeans()) m_pyramidResamplingType = rstNearest;  // overviews of codes contain codes
    if (view.bands.empty() || !(view.grid.CellWidth() > 0 && view.grid.CellHeight() > 0)) return E_FAIL;
    m_extent = MakeEnvelope(view.grid.extent, view.grid.reference);
    m_nativeExtent = MakeEnvelope(view.grid.extent, view.grid.reference);
    m_nativeReference = view.grid.reference;
    m_bandCount = raster->BandCount();
    m_cellSize = m_nativeCellSize = {view.grid.CellWidth(), view.grid.CellHeight()};
    m_pixelType = view.pixelType;
    m_noData = view.noData;
    const ComPtr<MultidimensionalInfo> slices = raster->Slices();
    m_mdInfo = slices ? Make<MultidimensionalInfo>(slices->cube)->Identity() : nullptr;  // a copy, which can be edited
    // Appends to existing elements.
    auto nextStatistics = static_cast<std::int32_t>(m_statistics.size());
    auto nextHistogram = static_cast<std::int32_t>(m_histograms.size());
    for (const BandOf& band : view.bands) {
      if (const auto statistics = band.dataset->Statistics(band.index)) put_Statistics(nextStatistics, statistics);
      if (const auto histogram = band.dataset->Histogram(band.index)) put_Histogram(nextHistogram, histogram);
      ++nextStatistics;
      ++nextHistogram;
    }
    return S_OK;
  });
}

HRESULT RasterInfo::RemoveStatisticsAndHistograms() {
  m_statistics.clear();
  m_histograms.clear();
  return S_OK;
}
HRESULT RasterInfo::get_AttributeTable(IUnknown** out) {
  if (!out) return E_POINTER;
  ComPtr<ITable> stored;
  if (!m_attributeTable && m_tableInDocument) RETURN_IF_FAILED(m_tableInDocument->get_Table(&stored));
  RETURN_IF_FAILED(CopyToOut(stored ? stored.Query<IUnknown>() : m_attributeTable, out));
  return *out ? S_OK : S_FALSE;
}
HRESULT RasterInfo::get_AttributeTableRowCount(std::int32_t* out) {
  *out = m_rowCountInDocument;
  const auto table = m_attributeTable.Query<ITable>();
  if (!table) return S_OK;
  std::int64_t count = 0;
  RETURN_IF_FAILED(table->RowCount(/*filter=*/nullptr, &count));
  if (!std::in_range<std::int32_t>(count)) return E_VALUE_32BIT;
  return SetOut(static_cast<std::int32_t>(count), out);
}
HRESULT RasterInfo::get_Statistics(std::int32_t band, IRasterStatistics** out) {
  return GetElement(m_statistics, band, out);
}
HRESULT RasterInfo::put_Statistics(std::int32_t band, IRasterStatistics* statistics) {
  return PutElement<IRasterStatistics>(m_statistics, band, statistics, [] { return MakeStatistics(); });
}
HRESULT RasterInfo::get_Histogram(std::int32_t band, IRasterHistogram** out) {
  return GetElement(m_histograms, band, out);
}
HRESULT RasterInfo::put_Histogram(std::int32_t band, IRasterHistogram* histogram) {
  return PutElement<IRasterHistogram>(m_histograms, band, histogram, [] { return MakeHistogram(); });
}

HRESULT RasterInfo::get_ValuePair(IPnt** out) {
  RETURN_IF_FAILED(SetOut(nullptr, out));
  return m_valuePair ? CopyToOut(Make<Pnt>(m_valuePair->x, m_valuePair->y), out) : S_FALSE;
}
HRESULT RasterInfo::put_ValuePair(IPnt* pair) {
  return SetMember(m_valuePair, pair ? std::optional(CoordsOf(pair)) : std::nullopt);
}
HRESULT RasterInfo::put_PacketSize(std::int32_t value) {
  if (value < 1) return E_INVALIDARG;
  m_packetSize = value;
  return S_OK;
}
HRESULT RasterInfo::get_MdInfo(IUnknown** out) {
  VARIANT_BOOL isEmpty = VARIANT_TRUE;
  if (const auto info = m_mdInfo.Query<IMultidimensionalInfo3>()) info->get_IsEmpty(&isEmpty);
  return isEmpty ? SetOut(nullptr, out, S_FALSE) : CopyToOut(m_mdInfo, out);
}

HRESULT RasterInfo::GetNativeCellSize(double* x, double* y) {
  if (!x || !y) return E_POINTER;
  const NumberPair size = MovesPixels(m_transform) ? m_nativeCellSize : m_cellSize;
  *x = size.x;
  *y = size.y;
  return S_OK;
}

HRESULT RasterInfo::ReplacePaths(IStringArray* old, IStringArray* replacements) {
  const auto transform = m_transform.Query<IItemPaths>();
  return transform ? transform->ReplacePaths(old, replacements) : S_OK;
}

HRESULT RasterInfo::PassToTransformAndStatistics(HRESULT (IPersistProperties::*operation)(IPropertySet*),
                                                 IPropertySet* set) {
  if (!set) return E_INVALIDARG;
  if (const auto transform = m_transform.Query<IPersistProperties>())
    RETURN_IF_FAILED((transform.Get()->*operation)(set));
  for (const auto& statistics : m_statistics)
    if (const auto keeper = statistics.Query<IPersistProperties>()) (keeper.Get()->*operation)(set);
  return S_OK;
}

// ---- copies

HRESULT RasterInfo::Clone(IClone** out) { return CloneByAssign(*this, out); }

HRESULT RasterInfo::Assign(IClone* source) {
  const auto other = Query<IRasterInfo3>(source);
  if (!other) return E_INVALIDARG;
  if (IsSameObject(source, Identity())) return S_OK;
  return Guard([&]() -> HRESULT {
    BString format;
    ComPtr<IPnt> cellSize, valuePair;
    ComPtr<IUnknown> attributeTable, mdInfo;
    other->get_Origin(&m_origin);
    other->get_BlockWidth(&m_blockWidth);
    other->get_BlockHeight(&m_blockHeight);
    other->get_FirstPyramidLevel(&m_firstPyramidLevel);
    other->get_MaximumPyramidLevel(&m_maximumPyramidLevel);
    other->get_GeodataXform(&m_transform);
    other->get_Extent(&m_extent);
    other->get_NativeSpatialReference(&m_nativeReference);
    other->get_NativeExtent(&m_nativeExtent);
    other->get_BandCount(&m_bandCount);
    other->get_PixelType(&m_pixelType);
    other->get_NoData(&m_noData);
    other->get_CellSize(&cellSize);
    put_CellSize(cellSize);
    other->get_ComputesOnAnyGrid(&m_computesOnAnyGrid);
    other->get_ComputesOnlyRequestedBands(&m_computesOnlyRequestedBands);
    other->get_Format(&format);
    put_Format(format.Get());  // for cache formats, this sets the compression too
    other->get_LODInfos(&m_lodInfos);
    other->get_Colormap(&m_colormap);
    other->get_AttributeTable(&attributeTable);
    put_AttributeTable(attributeTable);
    // A dataset stores statistics of its bands in an info that does not state the number of bands.
    for (std::int32_t band = 0; m_bandCount < 1 || band < m_bandCount; ++band) {
      ComPtr<IRasterStatistics> statistics;
      ComPtr<IRasterHistogram> histogram;
      const bool hasStatistics = Succeeded(other->get_Statistics(band, &statistics));
      const bool hasHistogram = Succeeded(other->get_Histogram(band, &histogram));
      if (m_bandCount < 1 && !hasStatistics && !hasHistogram) break;
      if (statistics) put_Statistics(band, statistics);
      if (histogram) put_Histogram(band, histogram);
    }
    other->get_AttachedObject(&m_attachedObject);
    other->get_ValuePair(&valuePair);
    put_ValuePair(valuePair);
    other->get_PyramidResamplingType(&m_pyramidResamplingType);
    other->get_PacketSize(&m_packetSize);
    other->get_CompressionQuality(&m_compressionQuality);
    other->get_Properties(&m_properties);
    other->get_MdInfo(&mdInfo);
    return CloneAs<IUnknown>(mdInfo.Get(), &m_mdInfo);
  });
}

const ObjectMapEntry entry({CLSID_RasterInfo, u"RasterInfo", CreateObject<RasterInfo>});

}  // namespace tovi
