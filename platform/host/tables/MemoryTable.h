// Tables in memory, also those that come from a file.
#pragma once

#include "platform/host/tables/RowFilter.h"

namespace tovi {

// Rows by their identifiers. New ones get identifiers from 1 on, which are never used again.
using RowMap = std::map<std::int64_t, std::shared_ptr<const RowValues>>;

// Writes a table where it came from. It is called when an insert or update cursor is flushed.
using SaveRows = std::function<HRESULT(const Fields&, const RowMap&)>;
ComPtr<BasicTable> MakeMemoryTable(ComPtr<Fields> fields, TextView name = {}, RowMap rows = {}, SaveRows save = {});

// Where the rows of a large table come from: who wants only a few does not wait for all. Serves any number of threads.
class RowSource {
 public:
  // Gives one row after the other; S_FALSE at the end.
  using Walk = std::function<HRESULT(std::int64_t& identifier, std::shared_ptr<const RowValues>& values)>;

  explicit RowSource(ComPtr<Fields> fields) : m_fields(std::move(fields)) {}
  virtual ~RowSource() = default;
  const ComPtr<Fields>& TableFields() const { return m_fields; }
  virtual HRESULT Count(std::int64_t& out) = 0;
  virtual HRESULT FindExtent(WKSEnvelope& out) = 0;
  // Through at least those rows that the filter accepts.
  virtual HRESULT Search(const RowFilter& filter, Walk& out) = 0;

 protected:
  const ComPtr<Fields> m_fields;
};
constexpr std::int64_t mostRowsReadAtOnce = 2000;
// The first searches read what they need. After some, before anything is changed, or when there are few, all rows are
// taken into memory.
HRESULT MakeTable(TextView name, std::unique_ptr<RowSource> source, SaveRows save, ComPtr<BasicTable>& out);

// Inserts the rows that the filter selects into another table, matched by the names of its fields; the limit 0 is none.
HRESULT CopyRows(ITable* source, IQueryFilter* filter, std::int64_t limit, ITable* target);

}  // namespace tovi
