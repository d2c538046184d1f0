#include "platform/host/tables/LargeTable.h"

namespace tovi {
namespace {

constexpr int mostSearchesOfSource = 8;

class LargeTable final : public BasicTable {
 public:
  using Save = std::function<HRESULT(const Fields&, const RowMap&)>;
  LargeTable(ComPtr<Fields> fields, std::unique_ptr<RowSource> source, TextView name, Save save)
      : BasicTable(std::move(fields), name), m_source(std::move(source)), m_save(std::move(save)) {}

  HRESULT StoreRow(Row& row) override {
    return WithAll([&](BasicTable& all) { return all.StoreRow(row); });
  }
  HRESULT CreateRow(IRow** out) override {
    return WithAll([&](BasicTable& all) { return all.CreateRow(out); });
  }
  HRESULT CreateRowBuffer(IRowValues** out) override {
    return WithAll([&](BasicTable& all) { return all.CreateRowBuffer(out); });
  }
  HRESULT GetRow(std::int64_t identifier, IRow** out) override {
    const HRESULT result = BasicTable::GetRow(identifier, out);
    return result == S_FALSE ? E_FAIL : result;
  }
  HRESULT RowCount(IQueryFilter* filter, std::int64_t* out) override {
    if (!filter && !m_hasAll) return out ? m_source->Count(*out) : E_POINTER;
    return WithAll([&](BasicTable& all) { return all.RowCount(filter, out); });
  }
  HRESULT Update(IQueryFilter* filter, VARIANT_BOOL recycling, ICursor** out) override {
    return WithAll([&](BasicTable& all) { return all.Update(filter, recycling, out); });
  }
  HRESULT Insert(VARIANT_BOOL buffering, ICursor** out) override {
    return WithAll([&](BasicTable& all) { return all.Insert(buffering, out); });
  }
  HRESULT Search(IQueryFilter* filter, VARIANT_BOOL recycling, ICursor** out) override;
  using BasicTable::Search;
  HRESULT QueryExtent(WKSEnvelope& out) override {
    return m_hasAll ? m_all->QueryExtent(out) : m_source->FindExtent(out);
  }

  RowSource& Source() const { return *m_source; }

 private:
  template <class Use>
  HRESULT WithAll(Use&& use) {
    RETURN_IF_FAILED(ReadAll());
    return use(*m_all);
  }
  HRESULT ReadAll() {
    const std::lock_guard lock(m_readingMutex);
    if (m_hasAll) return S_OK;
    return Guard([&]() -> HRESULT {
      RowMap rows;
      RETURN_IF_FAILED(m_source->ReadAll(rows));
      m_all = MakeMemoryTable(m_fields, m_name, std::move(rows), m_save);
      m_hasAll = true;
      return S_OK;
    });
  }

  const std::unique_ptr<RowSource> m_source;
  const Save m_save;
  std::atomic<int> m_searches{0};
  std::mutex m_readingMutex;
  std::atomic<bool> m_hasAll{false};
  ComPtr<BasicTable> m_all;
};

class SourceCursor final : public BasicCursor {
 public:
  SourceCursor(ComPtr<LargeTable> table, IQueryFilter* filter, bool recycles)
      : BasicCursor(table, filter, recycles), m_owner(std::move(table)) {}

  HRESULT Prepare(IQueryFilter* filter) {
    RETURN_IF_FAILED(m_rowFilter.Prepare(*m_owner, filter));
    return m_owner->Source().Search(m_rowFilter, m_walk);
  }
  HRESULT Next(IRow** out) override {
    *out = nullptr;
    return Guard([&]() -> HRESULT {
      std::int64_t identifier = 0;
      std::shared_ptr<const RowValues> values;
      do
        if (const HRESULT result = m_walk->Next(identifier, values); result != S_OK) return result;
      while (!m_rowFilter.Accepts(identifier, *values));
      const ComPtr<Row> row = NewRow();
      row->Show(identifier, values);
      return HandOut(row, out);
    });
  }
  using BasicCursor::Next;

 private:
  ComPtr<LargeTable> m_owner;
  RowFilter m_rowFilter;
  std::unique_ptr<RowWalk> m_walk;
};

HRESULT LargeTable::Search(IQueryFilter* filter, VARIANT_BOOL recycling, ICursor** out) {
  if (!out) return E_POINTER;
  *out = nullptr;
  if (m_hasAll || ++m_searches > mostSearchesOfSource)
    return WithAll([&](BasicTable& all) { return all.Search(filter, recycling, out); });
  return Guard([&]() -> HRESULT {
    const auto cursor = Make<SourceCursor>(this, filter, recycling != VARIANT_FALSE);
    RETURN_IF_FAILED(cursor->Prepare(filter));
    return HandOut(cursor, out);
  });
}

}  // namespace

ComPtr<BasicTable> MakeLargeTable(ComPtr<Fields> fields, std::unique_ptr<RowSource> source, TextView name,
                                  LargeTable::Save save) {
  return Make<LargeTable>(std::move(fields), std::move(source), name, std::move(save));
}

}  // namespace tovi
