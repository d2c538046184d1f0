// Tables, and feature classes, which are tables with a shape in each row. A filter selects the same rows, whatever
// their source is.
#pragma once

#include "platform/host/documents/PropertySet.h"
#include "platform/host/tables/Row.h"

namespace tovi {

struct IDataset;
struct IQueryFilter;
struct ISelectedRows;
struct IWorkspace;

// A cursor over the rows as they were when it was created. A recycling cursor returns the same row object again and
// again, so keep its values, not the row.
template <class RowInterface>
struct CursorInterface : Interface<> {
  virtual HRESULT FindField(const char16_t* name, std::int32_t* out) = 0;
  virtual HRESULT get_Fields(IFields** out) = 0;
  virtual HRESULT Next(RowInterface** out) = 0;  // at the end null and S_FALSE; any other code is an error
  // A cursor that only searches returns E_READONLY_CURSOR.
  virtual HRESULT UpdateRow(IRow* row) = 0;
  virtual HRESULT DeleteRow() = 0;  // the row that Next has returned last
  virtual HRESULT InsertRow(IRowValues* row, VARIANT* identifier) = 0;
  virtual HRESULT Flush() = 0;  // writes a table's file

 protected:
  ~CursorInterface() = default;
};
struct ICursor : CursorInterface<IRow> {
  static constexpr GUID iid = "D4803EE7-79F4-11D0-97FC-0080C7F79481"_guid;
};
struct IFeatureCursor : CursorInterface<IFeatureRow> {
  static constexpr GUID iid = "D4803EF8-79F4-11D0-97FC-0080C7F79481"_guid;
};

struct IClass : Interface<> {
  static constexpr GUID iid = "1AFCDB31-AC09-11D2-8A1E-006097AFF44E"_guid;
  virtual HRESULT FindField(const char16_t* name, std::int32_t* out) = 0;  // -1 when absent
  virtual HRESULT get_Fields(IFields** out) = 0;
  virtual HRESULT get_Indexes(IUnknown** out) = 0;  // tables of this library have no indexes
  virtual HRESULT AddField(const Field& field) = 0;
  virtual HRESULT DeleteField(const char16_t* name) = 0;
  virtual HRESULT AddIndex(IUnknown* index) = 0;
  virtual HRESULT DeleteIndex(IUnknown* index) = 0;
  virtual HRESULT get_HasOID(VARIANT_BOOL* out) = 0;
  virtual HRESULT get_OIDFieldName(BSTR* out) = 0;  // null and S_FALSE without one
  // For hosts whose tables have classes and extensions of their own. Tables of this library have none.
  virtual HRESULT get_CLSID(GUID* out) = 0;
  virtual HRESULT get_EXTCLSID(GUID* out) = 0;
  virtual HRESULT get_Extension(IUnknown** out) = 0;
  virtual HRESULT get_ExtensionProperties(IPropertySet** out) = 0;
};

struct ITable : Interface<IClass> {
  static constexpr GUID iid = "FCB01CB5-9F0B-11D0-BEC7-00805F7C4268"_guid;
  virtual HRESULT CreateRow(IRow** out) = 0;  // the row's Store inserts it
  virtual HRESULT GetRow(std::int64_t identifier, IRow** out) = 0;
  // Accepts only an array of 32-bit or 64-bit integers. Returns each listed row once, in ascending order.
  virtual HRESULT GetRows(const VARIANT& identifiers, VARIANT_BOOL recycling, ICursor** out) = 0;
  virtual HRESULT CreateRowBuffer(IRowValues** out) = 0;  // for an insert cursor
  virtual HRESULT UpdateSearchedRows(IQueryFilter* filter, IRowValues* values) = 0;
  virtual HRESULT DeleteSearchedRows(IQueryFilter* filter) = 0;
  virtual HRESULT RowCount(IQueryFilter* filter, std::int64_t* out) = 0;  // null: all rows
  virtual HRESULT Search(IQueryFilter* filter, VARIANT_BOOL recycling, ICursor** out) = 0;
  virtual HRESULT Update(IQueryFilter* filter, VARIANT_BOOL recycling, ICursor** out) = 0;
  virtual HRESULT Insert(VARIANT_BOOL buffering, ICursor** out) = 0;  // `buffering` has no effect
  // Returns the identifiers of the rows that the filter finds. `type` and `workspace` have no effect. With the option
  // 3, the rows are found by Search, even if the table has a faster way.
  virtual HRESULT Select(IQueryFilter* filter, std::int32_t type, std::int32_t option, IWorkspace* workspace,
                         ISelectedRows** out) = 0;
};

struct IEnumRelationshipClass : Interface<> {
  static constexpr GUID iid = "22B00697-8895-11D2-8A0D-006097AFF44E"_guid;
  virtual HRESULT Next(IUnknown** out) = 0;
  virtual HRESULT Reset() = 0;
};

struct IObjectClass : Interface<IClass> {
  static constexpr GUID iid = "1AFCDB32-AC09-11D2-8A1E-006097AFF44E"_guid;
  virtual HRESULT get_ObjectClassID(std::int32_t* out) = 0;                                      // always -1
  virtual HRESULT get_RelationshipClasses(std::int32_t role, IEnumRelationshipClass** out) = 0;  // always none
  virtual HRESULT get_AliasName(BSTR* out) = 0;
};

// The second type has the paths of images in a field "ImagePath".
enum toviFeatureType : std::int32_t { toviSimpleFeature = 1, toviImagePathFeature = 16 };

struct IFeatureClass : Interface<IObjectClass> {
  static constexpr GUID iid = "D4803EE6-79F4-11D0-97FC-0080C7F79481"_guid;
  virtual HRESULT get_ShapeType(toviGeometryType* out) = 0;
  virtual HRESULT get_FeatureType(std::int32_t* out) = 0;  // toviFeatureType
  virtual HRESULT get_ShapeFieldName(BSTR* out) = 0;
  virtual HRESULT get_AreaField(IUnknown** out) = 0;  // null, because there are no such fields
  virtual HRESULT get_LengthField(IUnknown** out) = 0;
  virtual HRESULT get_FeatureDataset(IDataset** out) = 0;  // the dataset that contains the class, or null
  // Same as the operations of ITable, but with features.
  virtual HRESULT CreateFeature(IFeatureRow** out) = 0;
  virtual HRESULT GetFeature(std::int64_t identifier, IFeatureRow** out) = 0;
  virtual HRESULT GetFeatures(const VARIANT& identifiers, VARIANT_BOOL recycling, IFeatureCursor** out) = 0;
  virtual HRESULT get_FeatureClassID(std::int32_t* out) = 0;
  virtual HRESULT CreateFeatureBuffer(IRowValues** out) = 0;
  virtual HRESULT FeatureCount(IQueryFilter* filter, std::int64_t* out) = 0;
  virtual HRESULT Search(IQueryFilter* filter, VARIANT_BOOL recycling, IFeatureCursor** out) = 0;
  virtual HRESULT UpdateFeatures(IQueryFilter* filter, VARIANT_BOOL recycling, IFeatureCursor** out) = 0;
  virtual HRESULT InsertFeatures(VARIANT_BOOL buffering, IFeatureCursor** out) = 0;
  virtual HRESULT Select(IQueryFilter* filter, std::int32_t type, std::int32_t option, IWorkspace* workspace,
                         ISelectedRows** out) = 0;
};

// Calls `use` for each remaining row, until it or the cursor fails.
template <class RowInterface, class Use>
HRESULT ForEachRow(CursorInterface<RowInterface>& rows, const Use& use) {
  HRESULT result = S_OK;
  for (ComPtr<RowInterface> row; (result = rows.Next(&row)) == S_OK;)
    if constexpr (std::is_void_v<std::invoke_result_t<const Use&, RowInterface&>>) use(*row);
    else RETURN_IF_FAILED(use(*row));
  return Failed(result) ? result : S_OK;
}
// Same for the rows that a filter selects; null selects all.
template <class Use>
HRESULT ForEachRow(ITable& table, IQueryFilter* filter, const Use& use) {
  ComPtr<ICursor> rows;
  RETURN_IF_FAILED(table.Search(filter, /*recycling=*/VARIANT_TRUE, &rows));
  return ForEachRow(*rows, use);
}
template <class Use>
HRESULT ForEachFeature(IFeatureClass& features, IQueryFilter* filter, const Use& use) {
  ComPtr<IFeatureCursor> rows;
  RETURN_IF_FAILED(features.Search(filter, /*recycling=*/VARIANT_TRUE, &rows));
  return ForEachRow(*rows, use);
}

// Information that the name of a feature class has.
struct IFeatureClassName : Interface<> {
  static constexpr GUID iid = "3C5BBE8F-C9C3-11D1-AA7C-00C04FA33A15"_guid;
  virtual HRESULT get_ShapeType(toviGeometryType* out) = 0;
  virtual HRESULT get_ShapeFieldName(BSTR* out) = 0;
  virtual HRESULT get_FeatureType(std::int32_t* out) = 0;
};

// Has no operations. The names of feature classes implement it.
struct IObjectClassName : Interface<> {
  static constexpr GUID iid = "7FC83CFA-09C4-11D4-A05E-00C04F6BDD84"_guid;
};

}  // namespace tovi
