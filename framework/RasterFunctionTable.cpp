/*
 * Presents the features found by a bound function as a table. Init checks the function and its
 * fields, replaces all state and registers the table in a memory workspace; until then, most calls
 * answer E_PENDING or E_FAIL. Cursors get their own copies of the function from a pool, through
 * AcquireFunction and ReleaseFunction. Counts, selections and the copy of the rows use the one
 * function in m_functionWithQueries instead, and hold m_mutex meanwhile. The table's own where
 * clause is combined with the filter of each count, search and selection.
 */
#include "framework/RasterFunctionTable.h"

#include "module/ObjectMap.h"
#include "platform/host/tables/TableFile.h"
#include "platform/parallel/HeldLock.h"
#include "platform/runtime/Files.h"

namespace tovi {

// Init registers the plain this pointer, so the entry has to go before the object does.
RasterFunctionTable::~RasterFunctionTable() { UnregisterFromWorkspace(); }

HRESULT RasterFunctionTable::Init(const char16_t* name, IRasterFunction* function, IUnknown* arguments,
                                  IPropertySet* properties) {
  // Everything that can reject the input comes before the first change of a member, so a table
  // whose new function is refused keeps its former one.
  const auto vectorizer = Query<IVectorizationFunction>(function);
  if (!vectorizer) return E_INVALIDARG;
  return Guard([&]() -> HRESULT {
    ComPtr<IRasterInfo3> info;
    ComPtr<IFields> found;
    RETURN_IF_FAILED(function->Bind(arguments));
    RETURN_IF_FAILED(function->get_RasterInfo(&info));
    if (!info) return E_INVALIDARG;
    RETURN_IF_FAILED(vectorizer->GetFields(&found));
    const auto queries = Query<IVectorizationFunction2>(function);
    const Field identifiers{.name = c_name_ObjectIdField, .type = toviFieldOID, .length = 8};
    ComPtr<Fields> fields = found.Query<Fields>();
    if (!fields) {
      // A function that states no fields still gets a table, with identifiers only. The check for
      // a shape field below does not apply to it.
      fields = MakeFields({identifiers});
    } else {
      // The rows of a tile have identifiers, even if the function has no field for them.
      if (!queries && fields->IndexOf(toviFieldOID) < 0 && fields->IndexOf(identifiers.name) < 0) {
        // A new collection, so that the identifier field does not appear in the function's own
        // one.
        fields = MakeFields(fields->List());
        fields->Add(identifiers);
      }
      const std::int32_t shape = fields->IndexOf(toviFieldGeometry);
      // A function with queries must bring its own identifier field, since none was added for it
      // above. The test of shape < 0 has to precede the indexing.
      if (fields->IndexOf(toviFieldOID) < 0 || shape < 0 || (*fields)[shape].geometryType == toviGeometryNull)
        return E_INVALIDARG;
      // The identifier of the catalog item in which a feature was found. The function fills this field, too, so it is
      // added to the collection of the function, and not to a copy. Another table may have added it already.
      constexpr const char16_t* trajectory = u"TrajectoryID";
      if (Query<IMergeFunction>(function) && fields->IndexOf(trajectory) < 0)
        fields->Add({.name = trajectory, .type = toviFieldInteger});
    }
    ComPtr<IPropertySet> settings;
    // Only functions with queries are asked for settings, so COPY is not read for the others.
    // GetCopyOfRows relies on this, as it uses m_functionWithQueries without a check.
    if (queries) queries->GetVectorizationProperties(&settings);

    // Leaves the old workspace while m_workspace still refers to it; RegisterInWorkspace then
    // needs the new m_name.
    UnregisterFromWorkspace();
    m_fields = fields;
    m_name = View(name);
    m_function = function;
    m_arguments = arguments;
    m_properties = properties;
    m_info = info;
    m_functionWithQueries = queries;
    // The full name, both lists of functions and the copied rows were derived from the previous
    // function. With the list of borrowed functions empty, ReleaseFunction drops those that older
    // cursors still hold.
    m_fullName = nullptr;
    m_idleFunctions.clear();
    m_borrowedFunctions.clear();
    m_copyOfRows = nullptr;
    m_cursorsReadCopy = false;
    GetBoolProperty(settings, u"COPY", m_cursorsReadCopy);
    RegisterInWorkspace();
    return S_OK;
  });
}

// ---- functions for cursors

HRESULT RasterFunctionTable::AcquireFunction(IRasterFunction** out) {
  return GuardOut(out, [&]() -> HRESULT {
    if (!m_function) return E_PENDING;
    ComPtr<IRasterFunction> function;
    {
      // The lock covers only the lists, so that cursors do not wait while another one copies and
      // binds a function. If two cursors open at once on an empty pool, each makes a copy; when
      // both are closed, two functions are idle, and a third cursor takes the one returned last.
      const std::lock_guard lock(m_mutex);
      if (!m_idleFunctions.empty()) {
        function = std::move(m_idleFunctions.back());
        m_idleFunctions.pop_back();
      }
    }
    if (!function) {
      RETURN_IF_FAILED(CopyFunction(m_function, function));
      RETURN_IF_FAILED(function->Bind(m_arguments));
    }
    const std::lock_guard lock(m_mutex);
    // Entered only after a successful Bind, so that a function that failed to bind cannot get into
    // the pool. The set holds plain pointers; the borrower keeps the function alive.
    m_borrowedFunctions.insert(function);
    return CopyToOut(function, out);
  });
}

HRESULT RasterFunctionTable::ReleaseFunction(IRasterFunction* function) {
  return Guard([&] {
    const std::lock_guard lock(m_mutex);
    // A cursor from before the last Init returns a function that is no longer valid.
    if (m_borrowedFunctions.erase(function)) m_idleFunctions.push_back(function);
  });
}

// ---- rows

HRESULT RasterFunctionTable::put_WhereClause(const char16_t* clause) {
  if (!clause) return E_INVALIDARG;
  // An empty clause removes the restriction. Open cursors keep the filter they were opened with.
  m_whereClause = clause;
  return S_OK;
}

ComPtr<IQueryFilter> RasterFunctionTable::AddOwnWhereClause(IQueryFilter* filter) const {
  // Without an own clause the filter passes through unchanged, even if it is null.
  if (m_whereClause.empty()) return filter;
  QueryFilter::Terms terms = TermsOf(filter);
  terms.whereClause = CombineQueryExpression(m_whereClause, terms.whereClause);
  return MakeQueryFilter(std::move(terms));
}

HRESULT RasterFunctionTable::CreateRowBuffer(IRowValues** out) {
  if (!m_function) return SetOut(nullptr, out, E_PENDING);
  return Guard([&] { return CopyToOut(Make<Row>(m_fields, this), out); });
}

// The query stays active in the function, so that hosts can continue with it. Returns -1 if the number is unknown,
// because the function processes single tiles.
HRESULT RasterFunctionTable::RowCount(IQueryFilter* filter, std::int64_t* out) {
  if (!m_functionWithQueries || !out) return SetOut(-1, out, S_FALSE);
  *out = -1;
  return Guard([&] {
    const HeldLock lock(m_mutex);
    // If the query does not begin with S_OK, its result is passed on and the count stays -1.
    const HRESULT begun = m_functionWithQueries->BeginQuery(AddOwnWhereClause(filter), /*properties=*/nullptr);
    return begun == S_OK ? m_functionWithQueries->get_Count(out) : begun;
  });
}

HRESULT RasterFunctionTable::GetCopyOfRows(ComPtr<ITable>& out) {
  const HeldLock lock(m_mutex);
  if (!m_copyOfRows) {
    ComPtr<IRecordSet> records;
    // Read without a filter, because later cursors share this copy. Search applies the filter and
    // the own where clause to it, so the copy remains usable when put_WhereClause changes the
    // clause.
    RETURN_IF_FAILED(m_functionWithQueries->GetRecords(/*filter=*/nullptr, /*properties=*/nullptr, &records));
    if (!records) return E_FAIL;
    RETURN_IF_FAILED(records->get_Table(&m_copyOfRows));
  }
  out = m_copyOfRows;
  return S_OK;
}

HRESULT RasterFunctionTable::Search(IQueryFilter* filter, VARIANT_BOOL recycling, ICursor** out) {
  return GuardOut(out, [&]() -> HRESULT {
    const ComPtr<IQueryFilter> restricted = AddOwnWhereClause(filter);
    if (!m_cursorsReadCopy) return OpenFunctionCursor(this, restricted, recycling != VARIANT_FALSE, out);
    ComPtr<ITable> copy;
    RETURN_IF_FAILED(GetCopyOfRows(copy));
    return copy->Search(restricted, recycling, out);
  });
}

HRESULT RasterFunctionTable::Select(IQueryFilter* filter, std::int32_t type, std::int32_t option, IWorkspace* workspace,
                                    ISelectedRows** out) {
  constexpr std::int32_t bySearch = 3;  // an option for selections: reads the rows with a cursor
  if (!m_functionWithQueries || option == bySearch) return Extended::Select(filter, type, option, workspace, out);
  return GuardOut(out, [&] {
    // The identifiers belong to the query just begun, so the lock is held until they are fetched.
    // Otherwise a count on another thread could begin its own query in between.
    const HeldLock lock(m_mutex);
    ComPtr<IIdentifierSet> identifiers;
    HRESULT result = m_functionWithQueries->BeginQuery(AddOwnWhereClause(filter), /*properties=*/nullptr);
    if (result == S_OK) result = m_functionWithQueries->get_SelectedIdentifiers(&identifiers);
    return result == S_OK ? MakeSelection(this, identifiers, out) : result;
  });
}

// ---- the table as a dataset

HRESULT RasterFunctionTable::get_SpatialReference(ISpatialReference** out) {
  return m_info ? m_info->get_SpatialReference(out) : SetOut(nullptr, out, E_PENDING);
}
HRESULT RasterFunctionTable::get_Extent(IEnvelope** out) {
  return m_info ? m_info->get_Extent(out) : SetOut(nullptr, out, E_PENDING);
}

// The table is in a workspace of the same name, where it can be found as long as it exists.
void RasterFunctionTable::RegisterInWorkspace() {
  m_workspace = m_name.empty() ? nullptr : FindMemoryWorkspace(m_name);
  if (!m_workspace) m_workspace = MakeMemoryWorkspace(m_name);
  // The workspace decides the final name, so a table that was given an empty name takes that of
  // its new workspace.
  m_name = CallGetter(m_workspace, &IWorkspace::get_PathName).Text();
  m_workspace.Query<ITableRegistry>()->RegisterTable(m_name.c_str(), this);
}
void RasterFunctionTable::UnregisterFromWorkspace() {
  if (const auto registry = m_workspace.Query<ITableRegistry>()) registry->UnregisterTable(this);
  m_workspace = nullptr;
}

HRESULT RasterFunctionTable::get_FullName(IName** out) {
  if (!m_workspace) return SetOut(nullptr, out, E_FAIL);
  return Guard([&]() -> HRESULT {
    if (!m_fullName) {
      const auto name = Create<IRasterFunctionTableName>(CLSID_RasterFunctionTableName);
      if (!name) return REGDB_E_CLASSNOTREG;
      RETURN_IF_FAILED(name->Init(m_function, m_arguments, m_properties));
      const auto datasetName = name.Query<IDatasetName>();
      RETURN_IF_FAILED(datasetName->putref_WorkspaceName(MakeWorkspaceName(m_name)));
      RETURN_IF_FAILED(datasetName->put_Name(m_name.c_str()));
      // Kept only when each step has succeeded, so that a failed call leaves no half-filled name
      // and the next call starts afresh.
      m_fullName = name.Query<IName>();
    }
    return CopyToOut(m_fullName, out);
  });
}

HRESULT RasterFunctionTable::GetFootprintFeatureClass(IFeatureClass** out) {
  return GuardOut(out, [&]() -> HRESULT {
    // A merging function supplies its own footprints. For others, a class with a single polygon is
    // built below.
    if (const auto merge = m_function.Query<IMergeFunction>()) return merge->get_FootprintFeatureClass(out);
    const auto function = m_function.Query<IRasterFunction2>();
    if (!function) return S_FALSE;
    ComPtr<IGeometry> footprint;
    ComPtr<ISpatialReference> reference;
    RETURN_IF_FAILED(function->ComputeFootprint(/*pointsOfSide=*/500, &footprint));
    if (!footprint) return E_FAIL;
    RETURN_IF_FAILED(m_info->get_SpatialReference(&reference));
    RETURN_IF_FAILED(footprint->Project(reference));  // an input may have another reference
    // The footprint goes into a file that outlives this process, because hosts show it as a layer.
    String time, path;
    // Takes a new time until no file has that name. The same time goes into the name of the table,
    // so that file and table can be matched.
    do path = JoinPath(TempFolder(), (time = GetFormattedTime()) + u".zdb");
    while (FileExists(path));
    const String name = u"Trajectory" + time;
    const auto fields = MakeFields({{.name = c_name_ObjectIdField, .type = toviFieldOID},
                                    {.name = c_name_ShapeField,
                                     .type = toviFieldGeometry,
                                     .isRequired = true,
                                     .geometryType = toviGeometryPolygon,
                                     .reference = reference},
                                    {.name = u"Count", .type = toviFieldInteger, .isRequired = true}});
    // The rows are held in memory, and the function passed here writes them to the file. It
    // captures path and name by value, since the table keeps it beyond this call.
    const auto table = MakeMemoryTable(
        fields, name, /*rows=*/{},
        [path, name](const Fields& columns, const RowMap& rows) { return WriteTableFile(path, name, columns, rows); });
    ComPtr<ICursor> cursor;
    const auto row = Make<Row>(fields);
    RETURN_IF_FAILED(row->putref_Shape(footprint));
    RETURN_IF_FAILED(row->put_Value(fields->IndexOf(u"Count"), Variant(0)));
    RETURN_IF_FAILED(table->Insert(/*buffering=*/VARIANT_TRUE, &cursor));
    RETURN_IF_FAILED(cursor->InsertRow(row, /*identifier=*/nullptr));
    // The insert cursor buffers, so the row has to be flushed before the table is handed out.
    RETURN_IF_FAILED(cursor->Flush());
    return CopyToOut(table, out);
  });
}

const ObjectMapEntry entry({CLSID_RasterFunctionTable, u"RasterFunctionTable", CreateObject<RasterFunctionTable>});

}  // namespace tovi
