// Rows of a search in an order of their own.
#pragma once

#include "platform/host/tables/Table.h"

namespace tovi {

// Compares two rows by one field; the fields are asked in their order until one separates the rows. The comparison need
// not be transitive: rows that are nearly equal may pass for equal.
struct ITableSortCallBack : Interface<> {
  static constexpr GUID iid = "341943F3-9450-11D2-A087-0000F8775BF9"_guid;
  // 1: the row of `a` comes later, -1: earlier, 0: this field does not tell. `index` counts the sorted fields.
  virtual HRESULT Compare(const VARIANT& a, const VARIANT& b, std::int32_t field, std::int32_t index,
                          std::int32_t* out) = 0;
};

// Answered by a callback that compares what it has computed from a value, once for each row, in the value's place.
struct ITableSortValueCallBack : Interface<> {
  static constexpr GUID iid = "0AA61F10-C29D-415E-9B2F-6A2E9123CB6C"_guid;
  virtual HRESULT DescribeSortValue(const Field* field, std::int32_t* type, std::int32_t* size) = 0;  // S_FALSE: none
  virtual HRESULT ComputeSortValue(const VARIANT& value, std::int32_t field, std::int32_t* out) = 0;  // S_FALSE: empty
};

// The rows that the filter selects, sorted by fields whose names stand with commas between; names that the table lacks
// are passed over. Without a callback empty values come first, then numbers and dates by value and texts without regard
// to case. Equal rows keep the order of the search. All of that the other way round when it is reversed.
HRESULT SortRows(ITable* table, IQueryFilter* filter, TextView fields, ITableSortCallBack* callback, ICursor** out,
                 bool isReversed = false);

}  // namespace tovi
