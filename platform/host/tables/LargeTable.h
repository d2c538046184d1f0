// Tables of many rows, which are made when somebody asks for them: who wants only a few does not wait for all.
#pragma once

#include "platform/host/tables/MemoryTable.h"
#include "platform/host/tables/RowFilter.h"

namespace tovi {

// One row after the other.
class RowWalk {
 public:
  virtual ~RowWalk() = default;
  virtual HRESULT Next(std::int64_t& identifier, std::shared_ptr<const RowValues>& values) = 0;  // S_FALSE at the end
};

// Where the rows come from. Serves any number of threads.
class RowSource {
 public:
  virtual ~RowSource() = default;
  virtual HRESULT Count(std::int64_t& out) = 0;
  virtual HRESULT FindExtent(WKSEnvelope& out) = 0;
  virtual HRESULT ReadAll(RowMap& out) = 0;
  // At least those that the filter accepts. It outlives the walk, as the source does.
  virtual HRESULT Search(const RowFilter& filter, std::unique_ptr<RowWalk>& out) = 0;
};

constexpr std::int64_t mostRowsReadAtOnce = 2000;  // larger tables are worth a source

// The first searches read what they need. After some, or before anything is changed, all rows are read, and the table
// is one in memory.
ComPtr<BasicTable> MakeLargeTable(ComPtr<Fields> fields, std::unique_ptr<RowSource> source, TextView name,
                                  std::function<HRESULT(const Fields&, const RowMap&)> save);

}  // namespace tovi
