// Tables in memory, including those that were read from a file.
#pragma once

#include "platform/host/tables/RowFilter.h"

namespace tovi {

// Rows by their identifiers. New rows get identifiers from 1 on, which are never reused.
using RowMap = std::map<std::int64_t, std::shared_ptr<const RowValues>>;

// Writes a table back to its file. Called when an insert or update cursor is flushed.
using SaveRows = std::function<HRESULT(const Fields&, const RowMap&)>;
ComPtr<BasicTable> MakeMemoryTable(ComPtr<Fields> fields, TextView name = {}, RowMap rows = {}, SaveRows save = {});

// The source of the rows of a large table, so that a reader of a few rows does not wait for all of them. Thread-safe.
class RowSource {
 public:
  // Each call returns the next row; S_FALSE at the end.
  using ReadNext = std::function<HRESULT(std::int64_t& identifier, std::shared_ptr<const RowValues>& values)>;

  explicit RowSource(ComPtr<Fields> fields) : m_fields(std::move(fields)) {}
  virtual ~RowSource() = default;
  const ComPtr<Fields>& TableFields() const { return m_fields; }
  virtual HRESULT Count(std::int64_t& out) = 0;
  virtual HRESULT FindExtent(WKSEnvelope& out) = 0;
  // `out` returns at least the rows that the filter accepts. The caller keeps `filter` alive.
  virtual HRESULT Search(const RowFilter& filter, ReadNext& out) = 0;

 protected:
  const ComPtr<Fields> m_fields;
};
constexpr std::int64_t mostRowsReadAtOnce = 2000;
// Creates a table that reads rows from the source when they are needed. It loads all rows into memory if there are few,
// after several searches, and before a row is modified.
HRESULT MakeTable(TextView name, std::unique_ptr<RowSource> source, SaveRows save, ComPtr<BasicTable>& out);

// Inserts the rows that the filter selects into another table, matching fields by name. A limit of 0 means all rows.
HRESULT CopyRows(ITable* source, IQueryFilter* filter, std::int64_t limit, ITable* target);

}  // namespace tovi
