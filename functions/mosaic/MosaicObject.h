// The mosaic function object for hosts, with its settings.
#pragma once

#include "functions/mosaic/MosaicReader.h"
#include "platform/host/tables/TableEvents.h"
#include "platform/toolkit/binding/RasterizingFunction.h"
#include "platform/toolkit/catalogs/ListedChains.h"
#include "platform/toolkit/catalogs/MultidimensionalRasterFunction.h"

namespace tovi {

// The bound function. Each read uses the settings that apply when it begins.
class MosaicFunction final : public RasterFunction {
 public:
  HRESULT Bind(Binding& binding) override;
  HRESULT Read(const Request& request, PixelBlock& out) const override;

  const MosaicSource& Source() const { return m_source; }
  const ComPtr<BasicTable>& Catalog() const { return m_source.items->Catalog(); }
  ComPtr<ISpatialReference> CatalogReference() const { return Catalog()->TableFields()->ReferenceOfShapes(); }
  ItemSearch SearchFor(const MosaicSettings& settings) const {
    return {Catalog(), settings, m_source.cellSizeInCatalogUnits, m_source.upperLeftCorner};
  }

 private:
  HRESULT OpenCatalog(const Binding& binding, bool reopens, ComPtr<BasicTable>& out) const;
  HRESULT CheckSettings(const Binding& binding, const MosaicSettings& settings) const;
  HRESULT SelectSlices(const SliceDefinition& slices, MosaicSettings& settings) const;
  HRESULT FindRanges(const SliceDefinition& slices, const CubeInfo*& out) const;

  std::shared_ptr<SharedSettings> m_settings;
  MosaicSource m_source;
  Lazy<CubeInfo> m_ranges;  // ranges of the items along dimensions
};

// CopyArguments copies arguments into the settings. UpdateArguments copies settings that a host has changed since into
// the given arguments, so that the next Bind does not restore the old values.
void CopyArguments(const BasicFunctionArguments& arguments, MosaicSettings& settings);
void UpdateArguments(BasicFunctionArguments& arguments, const MosaicSettings& settings);

// The state of the function object that is kept between calls of Bind.
struct MosaicMemory {
  virtual ~MosaicMemory() = default;
  std::shared_ptr<SharedSettings> settings = std::make_shared<SharedSettings>();
  ComPtr<IRasterInfo3> loadedInfo;  // describes the output until the first Bind after it was loaded
  ComPtr<IUnknown> boundaryOfHost;  // null if the host has set none
  bool reopensCatalog = false;      // whether the next Bind opens the catalog again, because the host called Update
};

class MosaicObject final
    : public FunctionObject<MosaicFunction, IMosaicFunction3, IMosaicFunctionImpl, IRasterizingRasterFunction,
                            IObjectClassEvents, IInternalCursorEvents, IMosaicEdits, IListedChains>,
      public MosaicMemory {
 public:
  using FunctionObject::FunctionObject;

  HRESULT Update() override;
  HRESULT Copy(ComPtr<BasicFunction>& out) override;
  const char16_t* ErrorSource() const noexcept override { return u"\"toviDataSourcesRaster.MosaicFunction\""; }
  const char16_t* ErrorHelpFile() const noexcept override { return u"\"raster.hlp\""; }

// Each of these macros defines the getter and the setter of one setting. "PS" (pixel size) stands for the cell size.
#define MOSAIC_VALUE(Type, Name, member)                                                              \
  HRESULT get_##Name(Type* out) override { return SetOut(static_cast<Type>(Current().member), out); } \
  HRESULT put_##Name(Type value) override {                                                           \
    return Put([&](MosaicSettings& changed) { changed.member = value; });                             \
  }
#define MOSAIC_FLAG(Name, member)                                                                         \
  HRESULT get_##Name(VARIANT_BOOL* out) override { return SetOut(ToVariantBool(Current().member), out); } \
  HRESULT put_##Name(VARIANT_BOOL value) override {                                                       \
    return Put([&](MosaicSettings& changed) { changed.member = value != VARIANT_FALSE; });                \
  }
#define MOSAIC_TEXT(Name, member)                                                           \
  HRESULT get_##Name(BSTR* out) override { return tovi::CopyToOut(Current().member, out); } \
  HRESULT put_##Name(const char16_t* text) override {                                       \
    return Put([&](MosaicSettings& changed) { changed.member = View(text); });              \
  }
#define MOSAIC_OBJECT(Type, Name, member)                                                    \
  HRESULT get_##Name(Type** out) override { return tovi::CopyToOut(Current().member, out); } \
  HRESULT putref_##Name(Type* object) override {                                             \
    return Put([&](MosaicSettings& changed) { changed.member = object; });                   \
  }
  MOSAIC_TEXT(WhereClause, whereClause)
  MOSAIC_OBJECT(IGeometry, ClipGeometry, clipGeometry)
  MOSAIC_OBJECT(IIdentifierSet, FilterDefinition, filterDefinition)
  MOSAIC_TEXT(RasterFieldName, rasterFieldName)
  MOSAIC_TEXT(LowPSFieldName, lowPSFieldName)
  MOSAIC_TEXT(MinPSFieldName, minPSFieldName)
  MOSAIC_TEXT(MaxPSFieldName, maxPSFieldName)
  MOSAIC_TEXT(LevelFieldName, levelFieldName)
  MOSAIC_OBJECT(IMosaicLODInfos, LODInfos, lodInfos)
  MOSAIC_FLAG(StoredFlag, storedFlag)
  MOSAIC_TEXT(OrderField, orderFieldName)
  MOSAIC_TEXT(LockFieldName, lockFieldName)
  MOSAIC_OBJECT(IMapPoint, Viewpoint, viewpoint)
  MOSAIC_FLAG(Ascending, isAscending)
  MOSAIC_TEXT(ExtraWhereClause, extraWhereClause)
  MOSAIC_OBJECT(IIdentifierSet, ExtraFilterDefinition, extraFilterDefinition)
  MOSAIC_VALUE(std::int32_t, MaxRastersPerMosaic, maxRastersPerMosaic)
  MOSAIC_FLAG(ClipToFootprint, clipsToFootprint)
  MOSAIC_FLAG(DodgingEnabled, isDodgingEnabled)
  MOSAIC_FLAG(ClipToBoundary, clipsToBoundary)
  MOSAIC_VALUE(std::int32_t, BlendWidth, blendWidth)  // BlendWidthValue without its fraction
  MOSAIC_FLAG(CheckHoles, checksHoles)
  MOSAIC_VALUE(double, BlendWidthValue, blendWidth)
  MOSAIC_VALUE(std::int32_t, BlendWidthUnits, blendWidthUnits)
  MOSAIC_OBJECT(IUnknown, GeoTransformation, geoTransformation)
  MOSAIC_FLAG(DodgingEngineOption, dodgingEngineOption)
  MOSAIC_OBJECT(IUnknown, ItemFunction, itemFunction)
  MOSAIC_OBJECT(IRasterFunctionArguments, ItemFunctionArguments, itemFunctionArguments)
  MOSAIC_FLAG(ClipCategories2To4, clipsCategories2To4)
  MOSAIC_OBJECT(IMapPoint, ViewerPoint, viewerPoint)
#undef MOSAIC_VALUE
#undef MOSAIC_FLAG
#undef MOSAIC_TEXT
#undef MOSAIC_OBJECT

  HRESULT get_MaxCellSize(IPnt** out) override;
  HRESULT put_MaxCellSize(IPnt* size) override;
  HRESULT get_FootprintSymbol(IUnknown** out) override { return CopyToOut(Current().footprintSymbol, out); }
  HRESULT putref_FootprintSymbol(IUnknown* symbol) override;
  HRESULT get_MosaicMethod(toviMosaicMethod* out) override { return SetOut(Current().method, out); }
  HRESULT put_MosaicMethod(toviMosaicMethod method) override;
  HRESULT get_OrderBaseValue(VARIANT* out) override { return VariantCopy(out, Current().orderBaseValue); }
  HRESULT put_OrderBaseValue(const VARIANT& value) override;
  HRESULT get_LockRasterIDs(BSTR* out) override { return CopyToOut(Current().lockRasterIds, out); }
  HRESULT put_LockRasterIDs(const char16_t* text) override;
  HRESULT get_MosaicOperator(rstMosaicOperatorType* out) override { return SetOut(Current().operatorType, out); }
  HRESULT put_MosaicOperator(rstMosaicOperatorType type) override;
  HRESULT get_CustomMosaicOperator(IMosaicOperator** out) override { return CopyToOut(Current().customOperator, out); }
  HRESULT putref_CustomMosaicOperator(IMosaicOperator* object) override;
  HRESULT put_MaxPSLimit(double cellSize) override;
  HRESULT ResetMaxPSLimit() override { return put_MaxPSLimit(-1); }  // -1: no limit
  HRESULT get_FallbackRaster(IRaster** out) override { return CopyToOut(Current().fallbackRaster, out); }
  HRESULT putref_FallbackRaster(IRaster* raster) override;

  HRESULT get_Catalog(ITable** out) override;
  HRESULT get_RasterFieldIndex(std::int32_t* out) override { return GetFieldIndex(&ItemFields::raster, out); }
  HRESULT get_MinPSFieldIndex(std::int32_t* out) override { return GetFieldIndex(&ItemFields::minPS, out); }
  HRESULT get_MaxPSFieldIndex(std::int32_t* out) override { return GetFieldIndex(&ItemFields::maxPS, out); }
  HRESULT IsBeyondMaxCellSize(double x, double y, VARIANT_BOOL* out) override;
  HRESULT GetWhereClause(IMapPoint* cellSize, BSTR* out) override;
  HRESULT Search(IQueryFilter* filter, IMapPoint* cellSize, ICursor** out) override;

  HRESULT ProjectCellSizeToCatalog(ISpatialReference* from, double* x, double* y) override;
  HRESULT get_Boundary(IGeometry** out) override;
  HRESULT putref_Boundary(IUnknown* geometryOrTable) override;
  HRESULT CreateGeoTransformationHelper(IUnknown** out) override;
  HRESULT SetCellsizeLevels(IUnknown* levels) override { return levels ? S_OK : E_INVALIDARG; }
  // Every read uses the pixel type and the NoData value of its reader, so there is nothing to refresh.
  HRESULT RefreshPixelTypeAndNoData() override { return S_OK; }
  HRESULT RasterizeFootprints(IPnt* origin, IUnknown* symbol, IPixelBlock* block) override;
  HRESULT GetItemRaster(const char16_t* whereClause, IRaster** out) override;
  HRESULT GetRasterDataset(const char16_t* whereClause, IRasterDataset** out) override;
  HRESULT GetSettingsDigest(BSTR* out) override;

  // A host calls these after it has changed rows of the catalog.
  HRESULT OnCreate(IRow*) override { return S_OK; }
  HRESULT OnChange(IRow*) override { return ForgetItems(); }
  HRESULT OnDelete(IRow*) override { return ForgetItems(); }
  HRESULT FirstReserved() override { return S_OK; }
  HRESULT OnRowsChanged() override { return ForgetItems(); }
  HRESULT SecondReserved() override { return S_OK; }
  HRESULT ThirdReserved() override { return S_OK; }
  HRESULT FourthReserved() override { return S_OK; }
  HRESULT FifthReserved() override { return S_OK; }

  // Returns the few items that Bind has opened.
  std::vector<ComPtr<BasicRasterDataset>> ListedChains() const override;

  HRESULT get_SourceTable(ITable** out) override { return get_Catalog(out); }
  bool IsEdited() const override { return settings->IsChanged() || boundaryOfHost || m_wasCatalogEdited; }

 protected:
  void PersistOwnFields(Archive& archive) override;

 private:
  MosaicSettings Current() const { return *settings->Current(); }
  template <class Edit>
  HRESULT Put(const Edit& edit) {
    return Guard([&] {
      settings->Change(edit);
      UpdateArguments();
    });
  }
  void UpdateArguments() const;
  HRESULT ForgetItems() {
    m_wasCatalogEdited = true;
    if (const auto bound = Bound()) bound->Source().items->CloseAll();
    return S_OK;
  }
  HRESULT GetFieldIndex(std::int32_t ItemFields::*field, std::int32_t* out) const;
  // Returns the size in the catalog's units; -1, which selects items for all cell sizes, if the point is null.
  NumberPair CellSizeIn(IMapPoint* cellSize) const;
  HRESULT FindRow(const char16_t* whereClause, ComPtr<Row>& out) const;

  std::atomic<bool> m_wasCatalogEdited{false};  // since the catalog was opened
};

}  // namespace tovi
