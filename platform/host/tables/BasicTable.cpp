/*
 * Derives operations that read a table from Search, which a concrete table supplies: fetching by
 * identifier, counting, selecting, copying and finding the extent go through the rows of a search.
 * The operations on features call their counterparts for rows and then ask the result for its
 * feature interface. Cursors divide the work in a similar way: Next prepares a row and lets the
 * derived class fill it through FindNext. Which optional interfaces a table offers depends on its
 * fields.
 */
#include "platform/host/tables/BasicTable.h"

#include "platform/host/tables/TableFile.h"
#include "platform/runtime/Files.h"

namespace tovi {
namespace {

// Calls an operation of the table's interface, and returns the result as an interface for features.
template <class Plain, class Feature, class Call>
HRESULT AsFeature(Feature** out, Call&& call) {
  RETURN_IF_FAILED(SetOut(nullptr, out));
  ComPtr<Plain> plain;
  const HRESULT result = call(&plain);
  // Anything but S_OK, such as S_FALSE at the end of a cursor, goes back unchanged while `out`
  // stays null.
  if (result != S_OK) return result;
  void* feature = nullptr;
  // QueryInterface counts a reference for the caller, so `out` takes the pointer as it is; `plain`
  // releases only its own.
  RETURN_IF_FAILED(plain->QueryInterface(Feature::iid, &feature));
  *out = static_cast<Feature*>(feature);
  return S_OK;
}

class NoRelationships final : public Object<IEnumRelationshipClass> {
 public:
  HRESULT Next(IUnknown** out) override { return SetOut(nullptr, out, S_FALSE); }
  HRESULT Reset() override { return S_OK; }
};

class SelectedRows final : public Object<ISelectedRows> {
 public:
  SelectedRows(ITable* table, ComPtr<IdentifierSet> identifiers)
      : m_table(table), m_identifiers(std::move(identifiers)) {}

  HRESULT get_Table(ITable** out) override { return CopyToOut(m_table, out); }
  HRESULT get_Count(std::int64_t* out) override {
    return SetOut(static_cast<std::int64_t>(m_identifiers->values.size()), out);
  }
  HRESULT get_Identifiers(IIdentifierSet** out) override { return CloneAs(m_identifiers.Get(), out); }

 private:
  ComPtr<ITable> m_table;
  ComPtr<IdentifierSet> m_identifiers;
};

}  // namespace

// Works on a copy of the identifiers, so the selection does not follow later changes to the
// caller's set. A null copy gives E_INVALIDARG.
HRESULT MakeSelection(ITable* table, IIdentifierSet* identifiers, ISelectedRows** out) {
  *out = nullptr;
  ComPtr<IdentifierSet> copy;
  RETURN_IF_FAILED(CloneAs(identifiers, &copy));
  return copy ? Guard([&] { return CopyToOut(Make<SelectedRows>(table, copy), out); }) : E_INVALIDARG;
}

// ---- tables

void* BasicTable::Find(const GUID& wanted) noexcept {
  // This identifier stands for the class itself, so a query with it gives the implementation and
  // not an interface.
  if (wanted == iid) return this;
  // get_RasterFieldName looks up the field at this index, so the interface has to be withheld when
  // it is -1.
  if (wanted == IRasterItemTable::iid && m_fields->IndexOf(toviFieldRaster) < 0) return nullptr;
  return wanted == IFeatureClass::iid && !HasShapes() ? nullptr : Object::Find(wanted);
}

HRESULT BasicTable::FindExtent(IQueryFilter* filter, WKSEnvelope& out) {
  out = {};
  return ForEachRow(*this, filter, [&](IRow& row) {
    const ComPtr<IGeometry> shape = CallGetter(Query<Row>(&row), &IFeatureRow::get_Shape);
    out = Union(out, CoordsOf(CallGetter(shape, &IGeometry::get_Envelope)));
  });
}

HRESULT BasicTable::get_FullName(IName** out) {
  if (m_path.empty()) return SetOut(nullptr, out, E_FAIL);
  return Guard([&] { return CopyToOut(MakeFeatureClassName(m_path), out); });
}

HRESULT BasicTable::get_HasOID(VARIANT_BOOL* out) {
  return SetOut(ToVariantBool(m_fields->IndexOf(toviFieldOID) >= 0), out);
}
HRESULT BasicTable::get_OIDFieldName(BSTR* out) {
  const std::int32_t field = m_fields->IndexOf(toviFieldOID);
  if (field < 0) return SetOut(nullptr, out, S_FALSE);
  return CopyToOut((*m_fields)[field].name, out);
}

HRESULT BasicTable::GetRow(std::int64_t identifier, IRow** out) {
  return GuardOut(out, [&]() -> HRESULT {
    auto wanted = Make<IdentifierSet>();
    wanted->values.insert(identifier);
    ComPtr<ICursor> cursor;
    // Asks for rows that are not recycled, because the row outlives this cursor. Next then gives
    // the row, or S_FALSE if the identifier is missing.
    RETURN_IF_FAILED(Search(MakeQueryFilter({.identifiers = wanted}), /*recycling=*/VARIANT_FALSE, &cursor));
    return cursor->Next(out);
  });
}

HRESULT BasicTable::GetRows(const VARIANT& identifiers, VARIANT_BOOL recycling, ICursor** out) {
  return GuardOut(out, [&]() -> HRESULT {
    ComPtr<IdentifierSet> wanted;
    RETURN_IF_FAILED(MakeIdentifierSet(identifiers, wanted));
    return Search(MakeQueryFilter({.identifiers = wanted}), recycling, out);
  });
}

HRESULT BasicTable::RowCount(IQueryFilter* filter, std::int64_t* out) {
  if (!out) return E_POINTER;
  *out = 0;
  return Guard([&] { return ForEachRow(*this, filter, [&](IRow&) { ++*out; }); });
}

HRESULT BasicTable::Select(IQueryFilter* filter, std::int32_t, std::int32_t, IWorkspace*, ISelectedRows** out) {
  return GuardOut(out, [&]() -> HRESULT {
    auto identifiers = Make<IdentifierSet>();
    RETURN_IF_FAILED(ForEachRow(*this, filter, [&](IRow& row) {
      std::int64_t identifier = 0;
      // Rows without an identifier are left out of the selection.
      if (row.get_OID(&identifier) == S_OK) identifiers->values.insert(identifier);
    }));
    return CopyToOut(Make<SelectedRows>(this, std::move(identifiers)), out);
  });
}

HRESULT BasicTable::Copy(const char16_t* name, IWorkspace* workspace, IDataset** out) {
  return GuardOut(out, [&]() -> HRESULT {
    // Stays empty without a workspace, and the copy then lives in memory only.
    std::function<HRESULT(const Fields&, const RowMap&)> save;
    if (workspace) {
      const String folder = FolderOf(workspace), table(View(name));
      if (folder.empty()) return E_NOTIMPL;  // not possible in an open database
      if (!IsPlainName(table)) return E_INVALIDARG;
      const String path = JoinPath(folder, table + u".zdb");
      if (FileExists(path)) return E_FILE_EXISTS;
      // Captures path and name by value, since the function goes to the new table and must not
      // refer to locals of this call.
      save = [=](const Fields& columns, const RowMap& rows) { return WriteTableFile(path, table, columns, rows); };
    }
    ComPtr<Fields> fields;
    // The copy gets its own fields, so changing the columns of one table does not affect the
    // other.
    RETURN_IF_FAILED(CloneAs(m_fields.Get(), &fields));
    const ComPtr<BasicTable> copy = MakeMemoryTable(fields, View(name), /*rows=*/{}, std::move(save));
    RETURN_IF_FAILED(CopyRows(this, /*filter=*/nullptr, /*limit=*/0, copy));  // 0: all rows
    return CopyToOut(copy, out);
  });
}

// ---- feature classes

HRESULT BasicTable::get_RelationshipClasses(std::int32_t, IEnumRelationshipClass** out) {
  return Guard([&]() -> HRESULT {
    // The caller gets an enumerator without elements along with S_FALSE, and can use it without a
    // null check.
    RETURN_IF_FAILED(CopyToOut(Make<NoRelationships>(), out));
    return S_FALSE;
  });
}

HRESULT BasicTable::get_ShapeType(toviGeometryType* out) {
  const std::int32_t field = m_fields->IndexOf(toviFieldGeometry);
  // Tests the index first, as -1 must not reach the list of fields.
  const toviGeometryType type = field < 0 ? toviGeometryNull : (*m_fields)[field].geometryType;
  return SetOut(type, out, type == toviGeometryNull ? E_FAIL : S_OK);
}
HRESULT BasicTable::get_FeatureType(std::int32_t* out) {
  const std::int32_t path = m_fields->IndexOf(u"ImagePath");
  // A raster field takes precedence: a table with both it and a text field ImagePath counts as
  // simple features.
  const bool holdsPaths =
      path >= 0 && (*m_fields)[path].type == toviFieldText && m_fields->IndexOf(toviFieldRaster) < 0;
  return SetOut(holdsPaths ? toviImagePathFeature : toviSimpleFeature, out);
}
HRESULT BasicTable::get_ShapeFieldName(BSTR* out) {
  const std::int32_t field = m_fields->IndexOf(toviFieldGeometry);
  return field < 0 ? SetOut(nullptr, out, E_FAIL) : CopyToOut((*m_fields)[field].name, out);
}

HRESULT BasicTable::CreateFeature(IFeatureRow** out) {
  return AsFeature<IRow>(out, [&](IRow** row) { return CreateRow(row); });
}
HRESULT BasicTable::GetFeature(std::int64_t identifier, IFeatureRow** out) {
  return AsFeature<IRow>(out, [&](IRow** row) { return GetRow(identifier, row); });
}
HRESULT BasicTable::GetFeatures(const VARIANT& identifiers, VARIANT_BOOL recycling, IFeatureCursor** out) {
  return AsFeature<ICursor>(out, [&](ICursor** cursor) { return GetRows(identifiers, recycling, cursor); });
}
HRESULT BasicTable::Search(IQueryFilter* filter, VARIANT_BOOL recycling, IFeatureCursor** out) {
  // The type of `cursor` selects the other overload of Search, the one for rows that each table
  // implements. This function therefore does not call itself.
  return AsFeature<ICursor>(out, [&](ICursor** cursor) { return Search(filter, recycling, cursor); });
}
HRESULT BasicTable::UpdateFeatures(IQueryFilter* filter, VARIANT_BOOL recycling, IFeatureCursor** out) {
  return AsFeature<ICursor>(out, [&](ICursor** cursor) { return Update(filter, recycling, cursor); });
}
HRESULT BasicTable::InsertFeatures(VARIANT_BOOL buffering, IFeatureCursor** out) {
  return AsFeature<ICursor>(out, [&](ICursor** cursor) { return Insert(buffering, cursor); });
}

// ---- cursors

HRESULT BasicCursor::Next(IRow** out) {
  return GuardOut(out, [&]() -> HRESULT {
    // A recycling cursor fills the same row again, which overwrites what the caller got from the
    // previous call. Otherwise each call makes a new row, which the caller may keep.
    if (!m_row || !m_recycles) m_row = Make<Row>(m_fields, m_table);
    m_row->outputReference = m_outputReference;
    const HRESULT result = FindNext(*m_row);
    return result == S_OK ? CopyToOut(m_row, out) : result;
  });
}
HRESULT BasicCursor::Next(IFeatureRow** out) {
  return AsFeature<IRow>(out, [&](IRow** row) { return Next(row); });
}

}  // namespace tovi
