// Converts the input of a function to a raster and its description, and reads blocks of it.
#include "module/ObjectMap.h"
#include "platform/host/rasters/AxisAlignedGrid.h"
#include "platform/host/rasters/SensorTransform.h"
#include "platform/toolkit/arguments/Opening.h"
#include "platform/toolkit/chains/TileCache.h"

namespace tovi {
namespace {

constexpr std::int32_t synthesizedLevels = 8;  // after 8 different cell sizes, the level numbers begin again
constexpr std::int32_t firstSynthesizedLevel = 42, defaultBaseLevel = 30;

// Returns the levels of detail (LOD) of an input. If `makesUpLevels` is set, makes up a level number for each new cell
// size that a reader requests instead, so that a reader that caches by level does not confuse the sizes.
class SimpleRasterLODInfos final : public Object<IRasterLODInfos3, ISimpleRasterLODInfoImpl, IClone> {
 public:
  static constexpr GUID iid = "6A1B0C5E-2F43-4E0D-8E57-93D2C4A7B816"_guid;

  SimpleRasterLODInfos(IUnknown* source, bool makesUpLevels, double x, double y)
      : m_source(makesUpLevels ? nullptr : Query<IRasterLODInfos3>(source)),
        m_makesUpLevels(makesUpLevels),
        m_smallestCellSize{x, y} {}

  HRESULT get_BaseLevel(std::int32_t* out) override {
    if (m_source) return m_source->get_BaseLevel(out);
    return SetOut(m_makesUpLevels ? firstSynthesizedLevel : defaultBaseLevel, out);
  }
  HRESULT GetLevel(double x, double y, std::int32_t* out) override { return GetLevelEx(x, y, /*reserved=*/0, out); }
  HRESULT GetCellSize(std::int32_t level, double* x, double* y) override {
    if (!x || !y) return E_POINTER;
    if (m_source) return m_source->GetCellSize(level, x, y);
    if (!m_makesUpLevels || level != firstSynthesizedLevel + m_changesOfCellSize) return E_FAIL;
    *x = m_lastCellSize.x;
    *y = m_lastCellSize.y;
    return S_OK;
  }
  HRESULT GetLevelEx(double x, double y, std::int32_t reserved, std::int32_t* out) override {
    if (m_source) return m_source->GetLevelEx(x, y, reserved, out);
    if (!out) return E_POINTER;
    if (!m_makesUpLevels) return E_FAIL;
    const NumberPair requested{std::max(m_smallestCellSize.x, x), std::max(m_smallestCellSize.y, y)};
    const auto isNear = [](double current, double wanted) { return !(std::fabs(current - wanted) / wanted > 1e-10); };
    if (!isNear(m_lastCellSize.x, requested.x) || !isNear(m_lastCellSize.y, requested.y)) {
      m_lastCellSize = requested;
      m_changesOfCellSize = (m_changesOfCellSize + 1) % synthesizedLevels;
    }
    return SetOut(firstSynthesizedLevel + m_changesOfCellSize, out);
  }
  HRESULT Reproject(ISpatialReference* reference, IEnvelope* extent) override {
    return m_source ? m_source->Reproject(reference, extent) : S_FALSE;
  }
  // Only a host's own kind of levels defines the next two.
  HRESULT FirstHostOperation(VARIANT* value) override {
    return m_source ? m_source->FirstHostOperation(value) : S_FALSE;
  }
  HRESULT SecondHostOperation(VARIANT* value) override {
    return m_source ? m_source->SecondHostOperation(value) : S_FALSE;
  }
  HRESULT SetSourceValue(double value) override {
    const auto source = m_source.Query<ILODSourceValue>();
    return source ? source->put_SourceValue(value) : S_FALSE;
  }

  HRESULT Clone(IClone** out) override {
    return CloneByAssign(*this, out, /*source=*/nullptr, m_makesUpLevels, m_smallestCellSize.x, m_smallestCellSize.y);
  }
  HRESULT Assign(IClone* source) override {
    const auto other = Query<SimpleRasterLODInfos>(source);
    if (!other) return E_INVALIDARG;
    RETURN_IF_FAILED(CloneAs<IRasterLODInfos3>(other->m_source.Get(), &m_source));
    m_makesUpLevels = other->m_makesUpLevels;
    m_smallestCellSize = other->m_smallestCellSize;
    m_lastCellSize = other->m_lastCellSize;
    m_changesOfCellSize = other->m_changesOfCellSize;
    return S_OK;
  }
  HRESULT IsEqual(IClone* other, VARIANT_BOOL* out) override {
    if (!out) return E_POINTER;
    *out = VARIANT_FALSE;
    const auto source = m_source.Query<IClone>();
    return source ? source->IsEqual(other, out) : S_FALSE;
  }

 protected:
  void* Find(const GUID& wanted) noexcept override { return wanted == iid ? this : Object::Find(wanted); }

 private:
  ComPtr<IRasterLODInfos3> m_source;
  bool m_makesUpLevels;
  NumberPair m_smallestCellSize, m_lastCellSize;
  std::int32_t m_changesOfCellSize = 0;
};

constexpr std::int32_t allOptions = -1;  // all ReadOptions

class RasterFunctionHelper final : public Object<IRasterFunctionHelper2> {
 public:
  HRESULT Init(IUnknown* input) override {
    if (!input) return E_INVALIDARG;
    m_raster = nullptr;
    m_info = nullptr;
    return Guard([&]() -> HRESULT {
      ComPtr<Raster> raster;
      if (Failed(OpenRaster(Variant(input), raster))) return E_INVALIDARG;
      raster = raster->Copy();  // the caller's object never changes
      return Describe(*raster);
    });
  }

  HRESULT get_RasterInfo(IRasterInfo3** out) override {
    RETURN_IF_FAILED(SetOut(nullptr, out));
    if (!m_info) m_info = Create<IRasterInfo3>(CLSID_RasterInfo);
    return m_info ? CopyToOut(m_info, out) : REGDB_E_CLASSNOTREG;
  }

  HRESULT Read(IPnt* topLeft, IRaster* source, IRaster* output, IPixelBlock* block) override {
    const ComPtr<Raster> raster = source ? Query<Raster>(source) : m_raster;
    const ComPtr<Raster> reader = Query<Raster>(output);
    const ComPtr<PixelBlock> pixels = Query<PixelBlock>(block);
    if (!raster || !pixels || !topLeft) return E_INVALIDARG;
    const NumberPair at = CoordsOf(topLeft);
    return Guard([&] {
      return ReadAligned(*raster, reader, static_cast<std::int64_t>(at.x), static_cast<std::int64_t>(at.y), *pixels,
                         m_options);
    });
  }

  HRESULT get_ComputesOnAnyGrid(VARIANT_BOOL* out) override { return SetOut(ToVariantBool(ComputesOnAnyGrid()), out); }
  HRESULT put_ComputesOnAnyGrid(VARIANT_BOOL value) override { return SetMember(m_computesOnAnyGrid, value); }
  HRESULT get_PropertyMask(std::int32_t* out) override { return SetOut(m_options, out); }
  HRESULT put_PropertyMask(std::int32_t options) override { return SetMember(m_options, options); }
  HRESULT get_ComputesOnlyRequestedBands(VARIANT_BOOL* out) override {
    return SetOut(m_computesOnlyRequestedBands, out);
  }
  HRESULT put_ComputesOnlyRequestedBands(VARIANT_BOOL value) override {
    return SetMember(m_computesOnlyRequestedBands, value);
  }

  HRESULT MatchBands(IRaster* source, IRaster* bandSource, ILongArray** indices, IRaster** out) override {
    const ComPtr<Raster> raster = source ? Query<Raster>(source) : m_raster;
    const ComPtr<Raster> selected = Query<Raster>(bandSource);
    return GuardOut(out, [&]() -> HRESULT {
      if (!raster) return E_FAIL;
      const ComPtr<Raster> matched = tovi::MatchBands(raster, selected);
      CopyToOut(matched, out);
      if (matched == raster) return S_FALSE;
      if (indices) CopyToOut(MakeLongArray(ListOf(selected->view.bands, &BandOf::index)), indices);
      return S_OK;
    });
  }

  HRESULT get_Raster(IRaster** out) override { return CopyToOut(m_raster, out); }

  HRESULT Reset() override {
    m_raster = nullptr;
    m_info = nullptr;
    m_computesOnAnyGrid = m_computesOnlyRequestedBands = VARIANT_FALSE;
    m_options = allOptions;
    return S_OK;
  }

  HRESULT GetClassID(GUID* out) override { return SetOut(CLSID_RasterFunctionHelper, out); }
  const char16_t* ErrorSource() const noexcept override { return u"\"toviDataSourcesRaster.RasterFunctionHelper\""; }
  const char16_t* ErrorHelpFile() const noexcept override { return u"\"raster.hlp\""; }

 private:
  bool ComputesOnAnyGrid() const { return m_computesOnAnyGrid == VARIANT_TRUE; }
  HRESULT Describe(Raster& raster);

  ComPtr<IRasterInfo3> m_info;
  ComPtr<Raster> m_raster;
  VARIANT_BOOL m_computesOnAnyGrid = VARIANT_FALSE, m_computesOnlyRequestedBands = VARIANT_FALSE;
  std::int32_t m_options = allOptions;
};

// Whether functions read the image resampled to the map, instead of its native pixels. They do so if the image was
// resampled to a common grid, or if its rows only run from south to north. They always read the native pixels of images
// with a sensor model.
bool IsReadOnMap(const RasterView& view) {
  const BasicRasterDataset::Description& about = view.bands.front().dataset->About();
  if (!MovesPixels(view.transform) || view.transform != about.transform || ElevationSettingsOf(view.transform))
    return false;
  const Grid shown = AxisAlignedGrid(about);
  if (!view.grid.HasCellsOf(shown)) return true;
  if (WithoutTolerance(view.transform).Query<IControlPointXform>()) return false;
  const WKSEnvelope& box = about.native.extent;
  WKSPoint leftEdge[] = {{box.xmin, box.ymax}, {box.xmin, box.ymin}};  // its upper and its lower end
  const double cell = shown.CellHeight();
  return shown.columns == about.native.columns && shown.rows == about.native.rows &&
         Succeeded(view.transform->TransformPoints(toviNativeToMap, std::size(leftEdge), leftEdge)) &&
         std::fabs(leftEdge[0].y - shown.extent.ymin) < cell / 2 &&
         std::fabs(leftEdge[1].y - shown.extent.ymax) < cell / 2 && std::fabs(leftEdge[0].x - leftEdge[1].x) < cell / 2;
}

HRESULT RasterFunctionHelper::Describe(Raster& raster) {
  RasterView& view = raster.view;
  if (view.bands.empty() || !(view.grid.CellWidth() > 0 && view.grid.CellHeight() > 0)) return E_FAIL;
  BasicRasterDataset& first = *view.bands.front().dataset;
  const Grid mapGrid = view.grid;
  const ComPtr<IGeodataXform> transform = view.transform;
  const bool movesPixels = MovesPixels(transform);
  // If an input computes on its reader's grid, so do the functions above it. Images with a sensor model keep their
  // native pixels.
  if (first.About().cells == Cells::OfReaderOnAnyMap && !ElevationSettingsOf(transform))
    m_computesOnAnyGrid = VARIANT_TRUE;

  const bool isOnMap = !movesPixels || ComputesOnAnyGrid() || IsReadOnMap(view);
  if (!isOnMap) {  // the native grid; rasters made over the function apply the transform
    view.grid = first.About().native;
    view.transform = nullptr;
  }

  const auto info = Create<IRasterInfo3>(CLSID_RasterInfo);
  if (!info) return REGDB_E_CLASSNOTREG;
  RETURN_IF_FAILED(info->InitFromRaster(raster.Identity()));
  // The dataset's identity transform has the dataset's reference. The view may have another one.
  info->put_GeodataXform(isOnMap ? MakeIdentityTransform(mapGrid.reference) : transform);
  info->put_Format(first.About().format.c_str());
  info->put_ComputesOnAnyGrid(ToVariantBool(ComputesOnAnyGrid()));
  info->put_ComputesOnlyRequestedBands(m_computesOnlyRequestedBands);
  const double cellWidth = view.grid.CellWidth(), cellHeight = view.grid.CellHeight();
  // Extent and cell size are in the info's reference, that of the map, even if the function works in native space.
  info->put_Extent(MakeEnvelope(mapGrid.extent, mapGrid.reference));
  info->put_CellSize(Make<Pnt>(mapGrid.CellWidth(), mapGrid.CellHeight()));
  ComPtr<IMapPoint> origin;
  if (const auto tiles = Query<ITileCacheTiles>(first.Identity()); tiles && tiles->get_Origin(&origin) == S_OK)
    info->put_Origin(origin);
  if (movesPixels && isOnMap) {
    view.grid =
        SnapGrid(mapGrid.extent, mapGrid.CellWidth(), mapGrid.CellHeight(), mapGrid.reference, /*rounding=*/0.6);
    info->put_NativeSpatialReference(mapGrid.reference);
    info->put_NativeExtent(MakeEnvelope(mapGrid.extent, mapGrid.reference));
  }
  ComPtr<IRasterLODInfos> levels;
  if (ComputesOnAnyGrid()) m_options |= ReadGrid;
  else info->get_LODInfos(&levels);
  info->put_LODInfos(Make<SimpleRasterLODInfos>(levels, ComputesOnAnyGrid(), cellWidth, cellHeight));
  m_info = info;
  m_raster = &raster;
  return S_OK;
}

const ObjectMapEntry entry({CLSID_RasterFunctionHelper, u"RasterFunctionHelper", CreateObject<RasterFunctionHelper>});

}  // namespace
}  // namespace tovi
