#include "platform/host/tables/MemoryTable.h"

#include <cpl_conv.h>
#include <cpl_quad_tree.h>

#include "platform/host/tables/Attachments.h"

namespace tovi {
namespace {

WKSEnvelope EnvelopeOf(const Variant& shape) {
  const ComPtr<IGeometry> geometry = ObjectOf<IGeometry>(shape);
  // there may be millions of points, so avoid creating an envelope object for each
  if (const auto point = geometry.Query<IMapPoint>()) {
    const double x = CallGetter(point, &IMapPoint::get_X), y = CallGetter(point, &IMapPoint::get_Y);
    return {x, y, x, y};
  }
  return CoordsOf(CallGetter(geometry, &IGeometry::get_Envelope));
}

// Finds rows by their extent. The tree is only built if a search can exclude some rows.
class ExtentIndex {
 public:
  ExtentIndex(const RowMap& rows, std::int32_t shapeField) : m_rows(rows), m_shapeField(shapeField) {
    for (const auto& row : rows) m_all = Union(m_all, ExtentOf(row));
  }

  // Adds the rows in an extent to `found`. Returns true, without adding any, if it contains all rows.
  bool Find(const WKSEnvelope& extent, RowMap& found) {
    if (extent.Contains(m_all)) return true;
    if (extent.IsEmpty() || m_all.IsEmpty()) return false;
    if (!m_tree) MakeTree();
    const CPLRectObj rectangle = Rectangle(extent);
    int count = 0;
    void** const rows = CPLQuadTreeSearch(m_tree.get(), &rectangle, &count);
    const bool hasAll = static_cast<std::size_t>(count) == m_rows.size();
    for (int i = 0; i < count && !hasAll; ++i) found.insert(*static_cast<const RowMap::value_type*>(rows[i]));
    CPLFree(rows);
    return hasAll;
  }

 private:
  static CPLRectObj Rectangle(const WKSEnvelope& box) { return {box.xmin, box.ymin, box.xmax, box.ymax}; }
  WKSEnvelope ExtentOf(const RowMap::value_type& row) const {
    return EnvelopeOf((*row.second)[static_cast<std::size_t>(m_shapeField)]);
  }
  void MakeTree() {
    const CPLRectObj bounds = Rectangle(m_all);
    m_tree.reset(CPLQuadTreeCreate(&bounds, nullptr));
    for (const auto& row : m_rows) {
      const WKSEnvelope extent = ExtentOf(row);
      if (extent.IsEmpty()) continue;
      const CPLRectObj rectangle = Rectangle(extent);
      CPLQuadTreeInsertWithBounds(m_tree.get(), const_cast<RowMap::value_type*>(&row), &rectangle);
    }
  }

  struct Destroy {
    void operator()(CPLQuadTree* tree) const { CPLQuadTreeDestroy(tree); }
  };
  const RowMap& m_rows;
  std::int32_t m_shapeField;
  WKSEnvelope m_all;
  std::unique_ptr<CPLQuadTree, Destroy> m_tree;
};

class MemoryTable final : public Extended<BasicTable, IAttachmentTable> {
 public:
  MemoryTable(ComPtr<Fields> fields, TextView name, RowMap rows, SaveRows save)
      : Extended(std::move(fields), name), m_save(std::move(save)) {
    SetRows(std::move(rows));
  }
  MemoryTable(TextView name, std::unique_ptr<RowSource> source, SaveRows save)
      : Extended(source->TableFields(), name), m_save(std::move(save)), m_source(std::move(source)) {}

  HRESULT StoreRow(Row& row) override;
  HRESULT Remove(std::int64_t identifier);
  HRESULT Flush() {
    RETURN_IF_FAILED(Load());
    return m_save ? m_save(*m_fields, *Rows()) : S_OK;
  }
  HRESULT Load();  // reads all rows of the source, unless this was done before
  // Returns the rows that the filter may accept, in their current state.
  HRESULT FindRows(const RowFilter& test, RowSource::ReadNext& out) const;

  HRESULT CreateRow(IRow** out) override {
    return Guard([&] { return CopyToOut(Make<Row>(m_fields, this), out); });
  }
  HRESULT CreateRowBuffer(IRowValues** out) override {
    return Guard([&] { return CopyToOut(Make<Row>(m_fields), out); });
  }
  HRESULT GetRow(std::int64_t identifier, IRow** out) override {
    const HRESULT result = BasicTable::GetRow(identifier, out);
    return result == S_FALSE ? E_FAIL : result;
  }
  HRESULT RowCount(IQueryFilter* filter, std::int64_t* out) override {
    if (filter || !out) return BasicTable::RowCount(filter, out);
    return m_isLoaded ? SetOut(std::ssize(*Rows()), out) : m_source->Count(*out);
  }
  HRESULT QueryExtent(WKSEnvelope& out) override {
    return m_isLoaded ? BasicTable::QueryExtent(out) : m_source->FindExtent(out);
  }
  HRESULT Search(IQueryFilter* filter, VARIANT_BOOL recycling, ICursor** out) override {
    return Open(filter, recycling, /*edits=*/false, out);
  }
  HRESULT Update(IQueryFilter* filter, VARIANT_BOOL recycling, ICursor** out) override {
    return Open(filter, recycling, /*edits=*/true, out);
  }
  HRESULT Insert(VARIANT_BOOL buffering, ICursor** out) override;
  using BasicTable::Search;
  HRESULT get_HasAttachments(VARIANT_BOOL* out) override {
    ComPtr<IEnumAttachment> all;
    ComPtr<IAttachment> first;
    RETURN_IF_FAILED(m_attachments->GetAttachments(/*rows=*/nullptr, /*informationOnly=*/VARIANT_TRUE, &all));
    return SetOut(ToVariantBool(all->Next(&first) == S_OK), out);
  }
  HRESULT get_AttachmentManager(IAttachmentManager** out) override { return CopyToOut(m_attachments, out); }

 private:
  HRESULT Open(IQueryFilter* filter, VARIANT_BOOL recycling, bool edits, ICursor** out);
  std::shared_ptr<const RowMap> Rows() const {
    const std::lock_guard lock(m_mutex);
    return m_rows;
  }
  RowMap& RowsToEdit();
  void SetRows(RowMap rows) {
    m_nextIdentifier = rows.empty() ? 1 : rows.rbegin()->first + 1;
    m_rows = std::make_shared<RowMap>(std::move(rows));
    m_isLoaded = true;
  }
  std::shared_ptr<const RowMap> Candidates(const RowFilter& test) const;

  const ComPtr<IAttachmentManager> m_attachments = MakeAttachmentManager();
  mutable std::mutex m_mutex;
  std::shared_ptr<RowMap> m_rows;                      // copied before it is modified if a cursor is reading it
  mutable std::unique_ptr<ExtentIndex> m_extentIndex;  // built by the first search by extent after a change
  std::int64_t m_nextIdentifier = 1;
  const SaveRows m_save;
  const std::unique_ptr<RowSource> m_source;
  std::atomic<bool> m_isLoaded{false};
  std::atomic<int> m_searchesOfSource{0};
};

class SearchCursor final : public BasicCursor {
 public:
  SearchCursor(ComPtr<MemoryTable> table, IQueryFilter* filter, bool recycles, bool edits)
      : BasicCursor(table, filter, recycles), m_memoryTable(std::move(table)), m_edits(edits) {}

  HRESULT Prepare(IQueryFilter* filter) {
    RETURN_IF_FAILED(m_rowFilter.Prepare(*m_memoryTable, filter));
    return m_memoryTable->FindRows(m_rowFilter, m_readNext);
  }

  HRESULT UpdateRow(IRow* row) override {
    if (!m_edits) return E_READONLY_CURSOR;
    const ComPtr<Row> changed = Query<Row>(row);
    return changed && changed->identifier == m_lastIdentifier ? m_memoryTable->StoreRow(*changed) : E_INVALIDARG;
  }
  HRESULT DeleteRow() override { return m_edits ? m_memoryTable->Remove(m_lastIdentifier) : E_READONLY_CURSOR; }
  HRESULT Flush() override { return m_edits ? m_memoryTable->Flush() : E_READONLY_CURSOR; }

 private:
  HRESULT FindNext(Row& row) override {
    std::shared_ptr<const RowValues> values;
    do
      if (const HRESULT result = m_readNext(m_lastIdentifier, values); result != S_OK) return result;
    while (!m_rowFilter.Accepts(m_lastIdentifier, *values));
    row.SetRow(m_lastIdentifier, values);
    return S_OK;
  }

  ComPtr<MemoryTable> m_memoryTable;
  bool m_edits;
  RowFilter m_rowFilter;
  RowSource::ReadNext m_readNext;
  std::int64_t m_lastIdentifier = -1;
};

class InsertCursor final : public BasicCursor {
 public:
  explicit InsertCursor(ComPtr<MemoryTable> table) : BasicCursor(table), m_memoryTable(std::move(table)) {}

  HRESULT InsertRow(IRowValues* values, VARIANT* identifier) override {
    return Guard([&]() -> HRESULT {
      const ComPtr<Row> source = Query<Row>(values);
      if (!source) return E_INVALIDARG;
      const auto row = Make<Row>(m_memoryTable->TableFields());
      RETURN_IF_FAILED(row->CopyValuesOf(*source));
      row->identifier = -1;
      RETURN_IF_FAILED(m_memoryTable->StoreRow(*row));
      if (identifier) {
        VariantClear(identifier);
        *identifier = IdentifierValue(row->identifier).Detach();
      }
      return S_OK;
    });
  }
  HRESULT Flush() override { return m_memoryTable->Flush(); }

 private:
  ComPtr<MemoryTable> m_memoryTable;
};

RowMap& MemoryTable::RowsToEdit() {
  if (m_rows.use_count() > 1) m_rows = std::make_shared<RowMap>(*m_rows);
  m_extentIndex = nullptr;
  return *m_rows;
}

HRESULT MemoryTable::Load() {
  return Guard([&]() -> HRESULT {
    const std::lock_guard lock(m_mutex);
    if (m_isLoaded) return S_OK;
    RowMap rows;
    RowSource::ReadNext next;
    RETURN_IF_FAILED(m_source->Search(/*filter=*/{}, next));
    std::int64_t identifier = 0;
    std::shared_ptr<const RowValues> values;
    HRESULT result = S_OK;
    while ((result = next(identifier, values)) == S_OK) rows.emplace_hint(rows.end(), identifier, std::move(values));
    if (Succeeded(result)) SetRows(std::move(rows));
    return Failed(result) ? result : S_OK;
  });
}

HRESULT MemoryTable::StoreRow(Row& row) {
  return Guard([&]() -> HRESULT {
    RETURN_IF_FAILED(Load());
    const std::lock_guard lock(m_mutex);
    if (row.identifier < 0) {
      RowsToEdit().emplace(m_nextIdentifier, row.ShareValues());
      row.identifier = m_nextIdentifier++;
      return S_OK;
    }
    if (!m_rows->contains(row.identifier)) return E_FAIL;
    RowsToEdit()[row.identifier] = row.ShareValues();
    return S_OK;
  });
}

HRESULT MemoryTable::Remove(std::int64_t identifier) {
  return Guard([&]() -> HRESULT {
    const std::lock_guard lock(m_mutex);
    return RowsToEdit().erase(identifier) ? S_OK : E_FAIL;
  });
}

std::shared_ptr<const RowMap> MemoryTable::Candidates(const RowFilter& test) const {
  const std::lock_guard lock(m_mutex);
  if (const IdentifierSet* identifiers = test.Identifiers()) {
    auto listed = std::make_shared<RowMap>();
    for (const std::int64_t identifier : identifiers->values)
      if (const auto row = m_rows->find(identifier); row != m_rows->end()) listed->insert(listed->end(), *row);
    return listed;
  }
  if (!test.HasGeometry()) return m_rows;
  if (!m_extentIndex) m_extentIndex = std::make_unique<ExtentIndex>(*m_rows, m_fields->IndexOf(toviFieldGeometry));
  auto found = std::make_shared<RowMap>();
  for (const WKSEnvelope& extent : test.GeometryEnvelopes())
    if (m_extentIndex->Find(extent, *found)) return m_rows;
  return found;
}

HRESULT MemoryTable::FindRows(const RowFilter& test, RowSource::ReadNext& out) const {
  if (!m_isLoaded) return m_source->Search(test, out);
  const std::shared_ptr<const RowMap> rows = Candidates(test);
  out = [rows, next = rows->begin()](std::int64_t& identifier, std::shared_ptr<const RowValues>& values) mutable {
    if (next == rows->end()) return S_FALSE;
    std::tie(identifier, values) = *next++;
    return S_OK;
  };
  return S_OK;
}

HRESULT MemoryTable::Open(IQueryFilter* filter, VARIANT_BOOL recycling, bool edits, ICursor** out) {
  constexpr int mostSearchesOfSource = 8;  // before the next one, all rows are loaded
  RETURN_IF_FAILED(SetOut(nullptr, out));
  if (!m_isLoaded && (edits || ++m_searchesOfSource > mostSearchesOfSource)) RETURN_IF_FAILED(Load());
  return Guard([&]() -> HRESULT {
    const auto cursor = Make<SearchCursor>(this, filter, recycling != VARIANT_FALSE, edits);
    RETURN_IF_FAILED(cursor->Prepare(filter));
    return CopyToOut(cursor, out);
  });
}

HRESULT MemoryTable::Insert(VARIANT_BOOL, ICursor** out) {
  return Guard([&] { return CopyToOut(Make<InsertCursor>(this), out); });
}

}  // namespace

ComPtr<BasicTable> MakeMemoryTable(ComPtr<Fields> fields, TextView name, RowMap rows, SaveRows save) {
  return Make<MemoryTable>(std::move(fields), name, std::move(rows), std::move(save));
}

HRESULT MakeTable(TextView name, std::unique_ptr<RowSource> source, SaveRows save, ComPtr<BasicTable>& out) {
  std::int64_t count = 0;
  RETURN_IF_FAILED(source->Count(count));
  const auto table = Make<MemoryTable>(name, std::move(source), std::move(save));
  if (count <= mostRowsReadAtOnce) RETURN_IF_FAILED(table->Load());
  out = table;
  return S_OK;
}

HRESULT CopyRows(ITable* source, IQueryFilter* filter, std::int64_t limit, ITable* target) {
  ComPtr<ICursor> read, write;
  RETURN_IF_FAILED(source->Search(filter, /*recycling=*/VARIANT_TRUE, &read));
  RETURN_IF_FAILED(target->Insert(/*buffering=*/VARIANT_TRUE, &write));
  ComPtr<IRow> row;
  HRESULT result = S_OK;
  for (std::int64_t count = 0; limit == 0 || count < limit; ++count) {
    if ((result = read->Next(&row)) != S_OK) break;
    RETURN_IF_FAILED(write->InsertRow(row, /*identifier=*/nullptr));
  }
  return Failed(result) ? result : write->Flush();
}

}  // namespace tovi
