// How hosts and datasets set up a function that shows a catalog of rasters as one. The class belongs to the class
// library.
#pragma once

#include "platform/host/tables/Table.h"
#include "platform/pelmora/catalogs/Composition.h"
#include "platform/pelmora/catalogs/MosaicLODInfos.h"

namespace tovi {

struct IIdentifierSet;
struct IRasterFunction;
struct IRasterFunctionArguments;

// The order in which items take part.
enum toviMosaicMethod : std::int32_t {
  toviMosaicNone = 0,        // of their identifiers
  toviMosaicCenter = 1,      // those first whose centres are nearest to that of the requested area
  toviMosaicNadir = 2,       // the same by the point that the sensor stood above
  toviMosaicViewpoint = 3,   // nearest to a point
  toviMosaicAttribute = 4,   // whose field is nearest to a base value
  toviMosaicLockRaster = 5,  // only the listed items, in the order of the list
  toviMosaicNorthwest = 6,   // nearest to the upper left corner of the mosaic
  toviMosaicSeamline = 7,    // by the field SOrder, blended along seamlines
};

// Persists one colour.
struct IFillStyle : Interface<> {
  static constexpr GUID iid = "F3435802-5779-11D0-98BF-00805F7CED21"_guid;
  virtual HRESULT get_Color(std::uint32_t* out) = 0;  // 0xRRGGBB
  virtual HRESULT put_Color(std::uint32_t color) = 0;
};

#define MOSAIC_VALUE(Type, Name)             \
  virtual HRESULT get_##Name(Type* out) = 0; \
  virtual HRESULT put_##Name(Type value) = 0;
#define MOSAIC_TEXT(Name)                    \
  virtual HRESULT get_##Name(BSTR* out) = 0; \
  virtual HRESULT put_##Name(const char16_t* text) = 0;
#define MOSAIC_OBJECT(Type, Name)             \
  virtual HRESULT get_##Name(Type** out) = 0; \
  virtual HRESULT putref_##Name(Type* object) = 0;

inline constexpr GUID CLSID_FillStyle = "5F7120DD-F3BC-43DA-BBC0-F8273F71F789"_guid;

// What is put counts for the reads that begin afterwards.
struct IMosaicFunction : Interface<> {
  static constexpr GUID iid = "2E7A3BB4-76E1-4B84-A359-68233D60450A"_guid;
  MOSAIC_TEXT(WhereClause)  // of the whole catalog
  MOSAIC_OBJECT(IGeometry, ClipGeometry)
  virtual HRESULT putref_FilterDefinition(IIdentifierSet* identifiers) = 0;  // only these items; persists
  virtual HRESULT get_FilterDefinition(IIdentifierSet** out) = 0;
  // Fields of the catalog, by default those with the usual names.
  MOSAIC_TEXT(RasterFieldName)
  MOSAIC_TEXT(LowPSFieldName)
  MOSAIC_TEXT(MinPSFieldName)
  MOSAIC_TEXT(MaxPSFieldName)
  MOSAIC_TEXT(LevelFieldName)
  MOSAIC_OBJECT(IMosaicLODInfos, LODInfos)
  virtual HRESULT get_MaxCellSize(IPnt** out) = 0;
  virtual HRESULT put_MaxCellSize(IPnt* size) = 0;  // null: 0 and 0
  MOSAIC_VALUE(VARIANT_BOOL, StoredFlag)            // kept for the host
  MOSAIC_OBJECT(IUnknown, FootprintSymbol)          // an IFillStyle
  virtual HRESULT get_MosaicMethod(toviMosaicMethod* out) = 0;
  // S_FALSE, and no change, when a bound catalog lacks the field that seamlines need.
  virtual HRESULT put_MosaicMethod(toviMosaicMethod method) = 0;
  MOSAIC_TEXT(OrderField)
  virtual HRESULT get_OrderBaseValue(VARIANT* out) = 0;
  virtual HRESULT put_OrderBaseValue(const VARIANT& value) = 0;
  MOSAIC_TEXT(LockFieldName)
  MOSAIC_TEXT(LockRasterIDs)  // with commas or semicolons between
  MOSAIC_OBJECT(IMapPoint, Viewpoint)
  MOSAIC_VALUE(VARIANT_BOOL, Ascending)
  MOSAIC_VALUE(rstMosaicOperatorType, MosaicOperator)
  MOSAIC_OBJECT(IMosaicOperator, CustomMosaicOperator)  // putting one makes the operator rstMosaicCustom
  MOSAIC_TEXT(ExtraWhereClause)
  virtual HRESULT putref_ExtraFilterDefinition(IIdentifierSet* identifiers) = 0;
  virtual HRESULT get_ExtraFilterDefinition(IIdentifierSet** out) = 0;
  virtual HRESULT put_MaxPSLimit(double cellSize) = 0;
  virtual HRESULT ResetMaxPSLimit() = 0;
  virtual HRESULT get_Catalog(ITable** out) = 0;
  virtual HRESULT get_RasterFieldIndex(std::int32_t* out) = 0;  // -1 and S_FALSE without a catalog, as below
  virtual HRESULT get_MinPSFieldIndex(std::int32_t* out) = 0;
  virtual HRESULT get_MaxPSFieldIndex(std::int32_t* out) = 0;
  virtual HRESULT IsBeyondMaxCellSize(double x, double y, VARIANT_BOOL* out) = 0;  // S_FALSE when not
  MOSAIC_VALUE(std::int32_t, MaxRastersPerMosaic)                                  // in one block; below 0: no limit
};

// Some hosts know the same operations by this identifier.
struct IMosaicFunctionTwin : Interface<IMosaicFunction> {
  static constexpr GUID iid = "9BEAEF50-906F-4BB9-A693-92C9A63BAABC"_guid;
};

struct IMosaicFunction2 : Interface<IMosaicFunctionTwin> {
  static constexpr GUID iid = "5CABFE6C-7070-4567-A984-CDB229401EEC"_guid;
  MOSAIC_VALUE(VARIANT_BOOL, ClipToFootprint)
  MOSAIC_VALUE(VARIANT_BOOL, DodgingEnabled)
  // The clause by which items are searched at a cell size, whose reference is the point's; without one, at any.
  virtual HRESULT GetWhereClause(IMapPoint* cellSize, BSTR* out) = 0;
  virtual HRESULT Search(IQueryFilter* filter, IMapPoint* cellSize, ICursor** out) = 0;
  MOSAIC_VALUE(VARIANT_BOOL, ClipToBoundary)
  MOSAIC_OBJECT(IRaster, FallbackRaster)  // shown where no item is
};

struct IMosaicFunction3 : Interface<IMosaicFunction2> {
  static constexpr GUID iid = "9E80C295-EE39-4555-9D65-4AD5CCCA6A20"_guid;
  MOSAIC_VALUE(std::int32_t, BlendWidth)  // the whole part of BlendWidthValue
  // False: items are passed over whose footprints add nothing, instead of looking at pixels.
  MOSAIC_VALUE(VARIANT_BOOL, CheckHoles)
  MOSAIC_VALUE(double, BlendWidthValue)
  MOSAIC_VALUE(std::int32_t, BlendWidthUnits)  // 1: pixels, others: units of the map
};

struct IMosaicFunctionImpl : Interface<> {
  static constexpr GUID iid = "A6E8318F-E0FA-4CB3-87F8-5BCCD63C21BE"_guid;
  virtual HRESULT ProjectCellSizeToCatalog(ISpatialReference* from, double* x, double* y) = 0;
  virtual HRESULT get_Boundary(IGeometry** out) = 0;
  virtual HRESULT putref_Boundary(IUnknown* geometryOrTable) = 0;
  MOSAIC_OBJECT(IUnknown, GeoTransformation)
  MOSAIC_VALUE(VARIANT_BOOL, DodgingEngineOption)
  virtual HRESULT CreateGeoTransformationHelper(IUnknown** out) = 0;
  virtual HRESULT SetCellsizeLevels(IUnknown* levels) = 0;
  virtual HRESULT RefreshPixelTypeAndNoData() = 0;
  MOSAIC_OBJECT(IUnknown, ItemFunction)  // a function or a template
  MOSAIC_OBJECT(IRasterFunctionArguments, ItemFunctionArguments)
  // Draws the footprints into a block of bytes that begins at the pixel `origin`.
  virtual HRESULT RasterizeFootprints(IPnt* origin, IUnknown* symbol, IPixelBlock* block) = 0;
  virtual HRESULT GetItemRaster(const char16_t* whereClause, IRaster** out) = 0;  // of the first item that qualifies
  virtual HRESULT GetRasterDataset(const char16_t* whereClause, IRasterDataset** out) = 0;
  MOSAIC_VALUE(VARIANT_BOOL, ClipCategories2To4)
  virtual HRESULT GetSettingsDigest(BSTR* out) = 0;  // S_FALSE when pixels depend on more than plain settings
  MOSAIC_OBJECT(IMapPoint, ViewerPoint)
};

#undef MOSAIC_VALUE
#undef MOSAIC_TEXT
#undef MOSAIC_OBJECT

inline constexpr GUID CLSID_MosaicFunction = "7406B10E-6009-4366-85FF-5A067B54B2AD"_guid;

}  // namespace tovi
