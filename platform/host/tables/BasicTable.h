// Base classes of all tables and cursors. A table only has to implement Search: counting, selecting and the interface
// of a feature class use it. Editing fails unless a table overrides it.
#pragma once

#include "platform/host/datasets/Dataset.h"
#include "platform/host/tables/QueryFilter.h"
#include "platform/host/tables/Table.h"

namespace tovi {

// The rows that a user has selected, by their identifiers.
struct ISelectedRows : Interface<> {
  static constexpr GUID iid = "F7AD47D1-D55E-11D1-8882-0000F877762D"_guid;
  virtual HRESULT get_Table(ITable** out) = 0;
  virtual HRESULT get_Count(std::int64_t* out) = 0;
  virtual HRESULT get_Identifiers(IIdentifierSet** out) = 0;  // a copy
};
HRESULT MakeSelection(ITable* table, IIdentifierSet* identifiers, ISelectedRows** out);

// A table has the interface IFeatureClass only if it has a field for shapes, and IRasterItemTable only if it has one
// for rasters.
class BasicTable : public Object<ITable, IFeatureClass, IDataset, IRasterItemTable> {
 public:
  static constexpr GUID iid = "95D1D766-2E0E-4E84-A7A6-D0801F0CD9A8"_guid;

  const String& Name() const { return m_name; }
  const ComPtr<Fields>& TableFields() const { return m_fields; }
  // Returns the file that the rows come from, followed by the name of the table if necessary. Empty for other tables.
  const String& Path() const { return m_path; }
  void PutPath(TextView path) { m_path = path; }
  virtual HRESULT StoreRow(Row&) { return E_NOTIMPL; }  // replaces a row, or adds a new one, for Row::Store
  // Returns the extent of all shapes; empty if there are none. Override it if the extent is known without reading rows.
  virtual HRESULT QueryExtent(WKSEnvelope& out) { return FindExtent(/*filter=*/nullptr, out); }
  // Reads the rows that a filter selects, and returns the extent of their shapes.
  HRESULT FindExtent(IQueryFilter* filter, WKSEnvelope& out);

  HRESULT FindField(const char16_t* name, std::int32_t* out) override {
    return out ? m_fields->FindField(name, out) : E_POINTER;
  }
  HRESULT get_Fields(IFields** out) override { return CopyToOut(m_fields, out); }
  HRESULT get_Indexes(IUnknown** out) override { return SetOut(nullptr, out, E_NOTIMPL); }
  HRESULT AddField(const Field&) override { return E_NOTIMPL; }
  HRESULT DeleteField(const char16_t*) override { return E_NOTIMPL; }
  HRESULT AddIndex(IUnknown*) override { return E_NOTIMPL; }
  HRESULT DeleteIndex(IUnknown*) override { return E_NOTIMPL; }
  HRESULT get_HasOID(VARIANT_BOOL* out) override;
  HRESULT get_OIDFieldName(BSTR* out) override;
  HRESULT get_CLSID(GUID* out) override { return SetOut(GUID(), out); }
  HRESULT get_EXTCLSID(GUID* out) override { return SetOut(GUID(), out); }
  HRESULT get_Extension(IUnknown** out) override { return SetOut(nullptr, out); }
  HRESULT get_ExtensionProperties(IPropertySet** out) override { return SetOut(nullptr, out, E_NOTIMPL); }

  HRESULT CreateRow(IRow** out) override { return SetOut(nullptr, out, E_NOTIMPL); }
  HRESULT GetRow(std::int64_t identifier, IRow** out) override;  // S_FALSE when missing
  HRESULT GetRows(const VARIANT& identifiers, VARIANT_BOOL recycling, ICursor** out) override;
  HRESULT CreateRowBuffer(IRowValues** out) override { return SetOut(nullptr, out, E_NOTIMPL); }
  HRESULT UpdateSearchedRows(IQueryFilter*, IRowValues*) override { return E_NOTIMPL; }
  HRESULT DeleteSearchedRows(IQueryFilter*) override { return E_NOTIMPL; }
  HRESULT RowCount(IQueryFilter* filter, std::int64_t* out) override;
  HRESULT Update(IQueryFilter*, VARIANT_BOOL, ICursor** out) override { return SetOut(nullptr, out, E_NOTIMPL); }
  HRESULT Insert(VARIANT_BOOL, ICursor** out) override { return SetOut(nullptr, out, E_NOTIMPL); }
  HRESULT Select(IQueryFilter* filter, std::int32_t type, std::int32_t option, IWorkspace* workspace,
                 ISelectedRows** out) override;
  using ITable::Search;

  HRESULT get_ObjectClassID(std::int32_t* out) override { return SetOut(-1, out); }
  HRESULT get_RelationshipClasses(std::int32_t role, IEnumRelationshipClass** out) override;
  HRESULT get_AliasName(BSTR* out) override { return CopyToOut(m_name, out); }
  HRESULT get_ShapeType(toviGeometryType* out) override;
  HRESULT get_FeatureType(std::int32_t* out) override;
  HRESULT get_ShapeFieldName(BSTR* out) override;
  HRESULT get_AreaField(IUnknown** out) override { return SetOut(nullptr, out); }
  HRESULT get_LengthField(IUnknown** out) override { return SetOut(nullptr, out); }
  HRESULT get_FeatureDataset(IDataset** out) override { return SetOut(nullptr, out); }
  HRESULT CreateFeature(IFeatureRow** out) override;
  HRESULT GetFeature(std::int64_t identifier, IFeatureRow** out) override;
  HRESULT GetFeatures(const VARIANT& identifiers, VARIANT_BOOL recycling, IFeatureCursor** out) override;
  HRESULT get_FeatureClassID(std::int32_t* out) override { return SetOut(-1, out); }
  HRESULT CreateFeatureBuffer(IRowValues** out) override { return CreateRowBuffer(out); }
  HRESULT FeatureCount(IQueryFilter* filter, std::int64_t* out) override { return RowCount(filter, out); }
  HRESULT Search(IQueryFilter* filter, VARIANT_BOOL recycling, IFeatureCursor** out) override;
  HRESULT UpdateFeatures(IQueryFilter* filter, VARIANT_BOOL recycling, IFeatureCursor** out) override;
  HRESULT InsertFeatures(VARIANT_BOOL buffering, IFeatureCursor** out) override;

  HRESULT get_Name(BSTR* out) override { return CopyToOut(m_name, out); }
  HRESULT get_FullName(IName** out) override;  // E_FAIL for a table in memory, which has no path
  HRESULT get_BrowseName(BSTR* out) override { return CopyToOut(m_browseName, out); }
  HRESULT put_BrowseName(const char16_t* text) override { return SetMember(m_browseName, View(text)); }
  HRESULT get_Type(std::int32_t* out) override { return SetOut(HasShapes() ? toviFeatureClass : toviTable, out); }
  HRESULT get_Category(BSTR* out) override { return CopyToOut(HasShapes() ? u"Feature Class" : u"Table", out); }
  HRESULT get_Subsets(IEnumDataset** out) override { return SetOut(nullptr, out); }
  HRESULT get_Workspace(IWorkspace** out) override { return SetOut(nullptr, out); }
  HRESULT get_PropertySet(IPropertySet** out) override { return SetOut(nullptr, out); }
  HRESULT CanCopy(VARIANT_BOOL* out) override { return SetOut(VARIANT_TRUE, out); }
  // Copies all rows to a new table: to its own database file in a folder or, without a workspace, to memory.
  HRESULT Copy(const char16_t* name, IWorkspace* workspace, IDataset** out) override;
  HRESULT CanDelete(VARIANT_BOOL* out) override { return SetOut(VARIANT_FALSE, out, S_FALSE); }
  HRESULT Delete() override { return E_NOTIMPL; }
  HRESULT CanRename(VARIANT_BOOL* out) override { return SetOut(VARIANT_FALSE, out, S_FALSE); }
  HRESULT Rename(const char16_t*) override { return E_NOTIMPL; }
  HRESULT get_RasterFieldIndex(std::int32_t* out) override { return SetOut(m_fields->IndexOf(toviFieldRaster), out); }
  HRESULT get_RasterFieldName(BSTR* out) override {
    return CopyToOut((*m_fields)[m_fields->IndexOf(toviFieldRaster)].name, out);
  }

 protected:
  explicit BasicTable(ComPtr<Fields> fields = Make<Fields>(), TextView name = {})
      : m_fields(std::move(fields)), m_name(name), m_browseName(name) {}
  void* Find(const GUID& wanted) noexcept override;
  bool HasShapes() const { return m_fields->IndexOf(toviFieldGeometry) >= 0; }

  ComPtr<Fields> m_fields;
  String m_name, m_browseName, m_path;
};

// Base class of cursors, which only have to find the next row.
class BasicCursor : public Object<ICursor, IFeatureCursor> {
 public:
  explicit BasicCursor(ComPtr<BasicTable> table, IQueryFilter* filter = nullptr, bool recycles = false)
      : m_table(std::move(table)), m_outputReference(TermsOf(filter).outputReference), m_recycles(recycles) {}

  HRESULT FindField(const char16_t* name, std::int32_t* out) override {
    return out ? m_fields->FindField(name, out) : E_POINTER;
  }
  HRESULT get_Fields(IFields** out) override { return CopyToOut(m_fields, out); }
  HRESULT Next(IRow** out) override;
  HRESULT Next(IFeatureRow** out) override;
  HRESULT UpdateRow(IRow*) override { return E_READONLY_CURSOR; }
  HRESULT DeleteRow() override { return E_READONLY_CURSOR; }
  HRESULT InsertRow(IRowValues*, VARIANT*) override { return E_READONLY_CURSOR; }
  HRESULT Flush() override { return E_READONLY_CURSOR; }

 protected:
  // Puts the next row into `row`; S_FALSE after the last one.
  virtual HRESULT FindNext(Row&) { return S_FALSE; }

  ComPtr<BasicTable> m_table;

 private:
  const ComPtr<Fields> m_fields = m_table->TableFields();  // as they were when the search began
  ComPtr<ISpatialReference> m_outputReference;
  bool m_recycles;
  ComPtr<Row> m_row;
};

}  // namespace tovi
