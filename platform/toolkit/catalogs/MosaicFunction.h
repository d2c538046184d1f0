// The interfaces of the mosaic function for hosts and datasets. The class is in the class library.
#pragma once

#include "platform/host/tables/Table.h"
#include "platform/toolkit/catalogs/Composition.h"
#include "platform/toolkit/catalogs/MosaicLODInfos.h"

namespace tovi {

struct IIdentifierSet;
struct IRasterFunction;
struct IRasterFunctionArguments;

// The order in which items are used.
enum toviMosaicMethod : std::int32_t {
  toviMosaicNone = 0,        // by identifier
  toviMosaicCenter = 1,      // by the distance of their centres from the centre of the requested area
  toviMosaicNadir = 2,       // by the distance of the points below their sensors from this centre
  toviMosaicViewpoint = 3,   // by the distance from a point
  toviMosaicAttribute = 4,   // by the difference of a field from a base value
  toviMosaicLockRaster = 5,  // only the items in LockRasterIDs, in their order there
  toviMosaicNorthwest = 6,   // by the distance from the upper left corner of the mosaic
  toviMosaicSeamline = 7,    // by the field SOrder, blended along seamlines
};

// A persistable object with a single colour.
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

// Changes apply to reads that begin afterwards.
struct IMosaicFunction : Interface<> {
  static constexpr GUID iid = "2E7A3BB4-76E1-4B84-A359-68233D60450A"_guid;
  MOSAIC_TEXT(WhereClause)  // for the whole catalog
  MOSAIC_OBJECT(IGeometry, ClipGeometry)
  virtual HRESULT putref_FilterDefinition(IIdentifierSet* identifiers) = 0;  // only these items are used; it is saved
  virtual HRESULT get_FilterDefinition(IIdentifierSet** out) = 0;
  // Names of the catalog's fields; the defaults are the usual ones. LowPS is the cell size of an item; items are used
  // for cell sizes from MinPS to MaxPS.
  MOSAIC_TEXT(RasterFieldName)
  MOSAIC_TEXT(LowPSFieldName)
  MOSAIC_TEXT(MinPSFieldName)
  MOSAIC_TEXT(MaxPSFieldName)
  // If the catalog lacks MinPS or MaxPS, items are used for the cell sizes of the level in this field, which LODInfos
  // defines.
  MOSAIC_TEXT(LevelFieldName)
  MOSAIC_OBJECT(IMosaicLODInfos, LODInfos)
  // Hosts show the mosaic up to this cell size. Default: four times that of the mosaic.
  virtual HRESULT get_MaxCellSize(IPnt** out) = 0;
  virtual HRESULT put_MaxCellSize(IPnt* size) = 0;  // null is the same as 0 and 0
  MOSAIC_VALUE(VARIANT_BOOL, StoredFlag)            // only stored for the host
  MOSAIC_OBJECT(IUnknown, FootprintSymbol)          // an IFillStyle
  virtual HRESULT get_MosaicMethod(toviMosaicMethod* out) = 0;
  // S_FALSE and no change if a bound catalog lacks the field for seamlines.
  virtual HRESULT put_MosaicMethod(toviMosaicMethod method) = 0;
  MOSAIC_TEXT(OrderField)
  virtual HRESULT get_OrderBaseValue(VARIANT* out) = 0;
  virtual HRESULT put_OrderBaseValue(const VARIANT& value) = 0;
  MOSAIC_TEXT(LockFieldName)  // the field with the values that LockRasterIDs lists
  MOSAIC_TEXT(LockRasterIDs)  // separated by commas or semicolons
  MOSAIC_OBJECT(IMapPoint, Viewpoint)
  MOSAIC_VALUE(VARIANT_BOOL, Ascending)
  MOSAIC_VALUE(rstMosaicOperatorType, MosaicOperator)
  MOSAIC_OBJECT(IMosaicOperator, CustomMosaicOperator)  // setting one changes the operator to rstMosaicCustom
  // These apply in addition to WhereClause and FilterDefinition. Only the clause is saved.
  MOSAIC_TEXT(ExtraWhereClause)
  virtual HRESULT putref_ExtraFilterDefinition(IIdentifierSet* identifiers) = 0;
  virtual HRESULT get_ExtraFilterDefinition(IIdentifierSet** out) = 0;
  // Items whose MaxPS exceeds this limit are also shown at all larger cell sizes.
  virtual HRESULT put_MaxPSLimit(double cellSize) = 0;
  virtual HRESULT ResetMaxPSLimit() = 0;
  virtual HRESULT get_Catalog(ITable** out) = 0;
  // -1 and S_FALSE if there is no catalog; also for the next two
  virtual HRESULT get_RasterFieldIndex(std::int32_t* out) = 0;
  virtual HRESULT get_MinPSFieldIndex(std::int32_t* out) = 0;
  virtual HRESULT get_MaxPSFieldIndex(std::int32_t* out) = 0;
  virtual HRESULT IsBeyondMaxCellSize(double x, double y, VARIANT_BOOL* out) = 0;  // S_FALSE if it is not
  MOSAIC_VALUE(std::int32_t, MaxRastersPerMosaic)  // in one block; negative if there is no limit
};

// Some hosts use this identifier for the same methods.
struct IMosaicFunctionAlias : Interface<IMosaicFunction> {
  static constexpr GUID iid = "9BEAEF50-906F-4BB9-A693-92C9A63BAABC"_guid;
};

struct IMosaicFunction2 : Interface<IMosaicFunctionAlias> {
  static constexpr GUID iid = "5CABFE6C-7070-4567-A984-CDB229401EEC"_guid;
  MOSAIC_VALUE(VARIANT_BOOL, ClipToFootprint)
  MOSAIC_VALUE(VARIANT_BOOL, DodgingEnabled)  // adjusts the colours of neighbouring items
  // Returns the clause for searching items at a cell size, which is in the point's spatial reference; for any cell size
  // if it is null.
  virtual HRESULT GetWhereClause(IMapPoint* cellSize, BSTR* out) = 0;
  virtual HRESULT Search(IQueryFilter* filter, IMapPoint* cellSize, ICursor** out) = 0;
  MOSAIC_VALUE(VARIANT_BOOL, ClipToBoundary)
  MOSAIC_OBJECT(IRaster, FallbackRaster)  // shown where there is no item
};

struct IMosaicFunction3 : Interface<IMosaicFunction2> {
  static constexpr GUID iid = "9E80C295-EE39-4555-9D65-4AD5CCCA6A20"_guid;
  MOSAIC_VALUE(std::int32_t, BlendWidth)  // BlendWidthValue without its fraction
  // If false, items whose footprints add nothing are skipped without testing for invalid pixels.
  MOSAIC_VALUE(VARIANT_BOOL, CheckHoles)
  MOSAIC_VALUE(double, BlendWidthValue)
  MOSAIC_VALUE(std::int32_t, BlendWidthUnits)  // 1: pixels, otherwise map units
};

struct IMosaicFunctionImpl : Interface<> {
  static constexpr GUID iid = "A6E8318F-E0FA-4CB3-87F8-5BCCD63C21BE"_guid;
  virtual HRESULT ProjectCellSizeToCatalog(ISpatialReference* from, double* x, double* y) = 0;
  virtual HRESULT get_Boundary(IGeometry** out) = 0;  // the area that the mosaic covers
  virtual HRESULT putref_Boundary(IUnknown* geometryOrTable) = 0;
  MOSAIC_OBJECT(IUnknown, GeoTransformation)
  MOSAIC_VALUE(VARIANT_BOOL, DodgingEngineOption)  // computes values that the argument DodgingTable lacks
  virtual HRESULT CreateGeoTransformationHelper(IUnknown** out) = 0;  // an IDatumTransformHelper with GeoTransformation
  virtual HRESULT SetCellsizeLevels(IUnknown* levels) = 0;            // has no effect
  virtual HRESULT RefreshPixelTypeAndNoData() = 0;  // has no effect, because each read determines them
  MOSAIC_OBJECT(IUnknown, ItemFunction)             // a function or a template
  MOSAIC_OBJECT(IRasterFunctionArguments, ItemFunctionArguments)
  // Draws the footprints into a block of bytes that begins at pixel `origin`.
  virtual HRESULT RasterizeFootprints(IPnt* origin, IUnknown* symbol, IPixelBlock* block) = 0;
  virtual HRESULT GetItemRaster(const char16_t* whereClause, IRaster** out) = 0;  // of the first matching item
  virtual HRESULT GetRasterDataset(const char16_t* whereClause, IRasterDataset** out) = 0;
  // Whether items that are not images, but for example overviews, are clipped to their footprints.
  MOSAIC_VALUE(VARIANT_BOOL, ClipCategories2To4)
  virtual HRESULT GetSettingsDigest(BSTR* out) = 0;  // S_FALSE if pixels do not only depend on simple settings
  // The position from which Viewpoint is seen: images from a similar direction come first.
  MOSAIC_OBJECT(IMapPoint, ViewerPoint)
};

#undef MOSAIC_VALUE
#undef MOSAIC_TEXT
#undef MOSAIC_OBJECT

inline constexpr GUID CLSID_MosaicFunction = "7406B10E-6009-4366-85FF-5A067B54B2AD"_guid;

}  // namespace tovi
