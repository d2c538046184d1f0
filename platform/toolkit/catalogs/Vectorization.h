// Functions that extract features from a raster.
#pragma once

#include "platform/host/tables/RecordSet.h"
#include "platform/toolkit/binding/RasterFunction.h"

namespace tovi {

// A rectangle of pixels, counted from the upper left corner of the raster; the ends are exclusive.
struct PixelRectangle {
  double firstColumn, firstRow, endColumn, endRow;
};

struct IVectorizationFunction : Interface<> {
  static constexpr GUID iid = "9CB8B633-EF20-4103-8B28-2EDCE02AF3ED"_guid;
  virtual HRESULT GetFields(IFields** out) = 0;  // of the features; may be null
  // May be null. "tx", "ty": columns and rows of the tiles that the function needs; "COPY": the function runs once, and
  // all cursors read a copy of its rows.
  virtual HRESULT GetVectorizationProperties(IPropertySet** out) = 0;
  virtual HRESULT Vectorize(const PixelRectangle& window, IRaster* raster, IRecordSet** out) = 0;  // null: no features
};

// Functions that find features by a query.
struct IVectorizationFunction2 : Interface<IVectorizationFunction> {
  static constexpr GUID iid = "D7E55510-8182-40C9-8C03-29F3210E2652"_guid;
  virtual HRESULT GetRecords(IQueryFilter* filter, IPropertySet* properties, IRecordSet** out) = 0;  // all at once
  // Begins a query, to which the next three methods refer until EndQuery.
  virtual HRESULT BeginQuery(IQueryFilter* filter, IPropertySet* properties) = 0;
  virtual HRESULT NextRow(IRowValues* row) = 0;  // fills `row`; S_FALSE at the end
  virtual HRESULT get_Count(std::int64_t* out) = 0;
  virtual HRESULT get_SelectedIdentifiers(IIdentifierSet** out) = 0;
  virtual HRESULT EndQuery() = 0;
};

struct IEnumRecordSet;

// Implemented by functions that merge the features of all items of a catalog.
struct IMergeFunction : Interface<> {
  static constexpr GUID iid = "BEAE9BA1-9F81-478D-A24C-32B9AE964A7C"_guid;
  // Returns the features of one item after the other.
  virtual HRESULT GetRecordSets(IQueryFilter* filter, IPropertySet* properties, IEnumRecordSet** out) = 0;
  // A text and an object that the host stores here.
  virtual HRESULT get_Text(BSTR* out) = 0;
  virtual HRESULT put_Text(const char16_t* text) = 0;
  virtual HRESULT get_Object(IUnknown** out) = 0;
  virtual HRESULT putref_Object(IUnknown* object) = 0;
  // Returns the lowest StartTime and the highest EndTime, or else StartTime, in the table of the items; 0 if unknown.
  virtual HRESULT GetTimeExtent(IUnknown* unused, double* start, double* end) = 0;
  virtual HRESULT get_FootprintFeatureClass(IFeatureClass** out) = 0;  // its rows are the items
};

// A property of an IRasterFunctionTable: a raster with the slices in which the function searches for features.
inline constexpr const char16_t* slicesOfFeatures = u"Slices";

// The features of a function as a table. The class is in the class library.
struct IRasterFunctionTable : Interface<> {
  static constexpr GUID iid = "00623FED-9F1F-4236-B6B4-0372E01C1F65"_guid;
  // Binds the function. E_INVALIDARG if it does not return features.
  virtual HRESULT Init(const char16_t* name, IRasterFunction* function, IUnknown* arguments,
                       IPropertySet* properties) = 0;
  virtual HRESULT get_Function(IRasterFunction** out) = 0;
  virtual HRESULT get_Arguments(IUnknown** out) = 0;
  virtual HRESULT get_Properties(IPropertySet** out) = 0;
  // Returns a bound function for one cursor, so that cursors share no state.
  virtual HRESULT AcquireFunction(IRasterFunction** out) = 0;
  virtual HRESULT ReleaseFunction(IRasterFunction* function) = 0;
  // Returns a table with one feature: the area in which the function finds features.
  virtual HRESULT GetFootprintFeatureClass(IFeatureClass** out) = 0;
  virtual HRESULT put_WhereClause(const char16_t* clause) = 0;  // for all searches, in addition to their own
  virtual HRESULT get_WhereClause(BSTR* out) = 0;
};
inline constexpr GUID CLSID_RasterFunctionTable = "5C6142F2-A09E-43D1-AAD0-D144F038B192"_guid;

// Names such a table. It is created when the name is opened, unless it exists.
struct IRasterFunctionTableName : Interface<> {
  static constexpr GUID iid = "3BF2D355-4DBA-44F4-89FA-2711D2A7CFAE"_guid;
  virtual HRESULT Init(IRasterFunction* function, IUnknown* arguments, IPropertySet* properties) = 0;
};
inline constexpr GUID CLSID_RasterFunctionTableName = "22DAB0AE-B857-43B4-B25B-66E7A5699350"_guid;

}  // namespace tovi
