// Sorts the rows of a search.
#pragma once

#include "platform/host/tables/Table.h"

namespace tovi {

// Compares two rows by one field. The fields are compared in their order, until one of them differs. The comparison
// need not be transitive: it may treat nearly equal values as equal.
struct ITableSortCallBack : Interface<> {
  static constexpr GUID iid = "341943F3-9450-11D2-A087-0000F8775BF9"_guid;
  // 1: row `a` comes later, -1: earlier, 0: the values are equal. `index` is the field's position among the sorted
  // ones.
  virtual HRESULT Compare(const VARIANT& a, const VARIANT& b, std::int32_t field, std::int32_t index,
                          std::int32_t* out) = 0;
};

// Implemented by a callback that computes a sort key from each value once, and compares these keys instead.
struct ITableSortValueCallBack : Interface<> {
  static constexpr GUID iid = "0AA61F10-C29D-415E-9B2F-6A2E9123CB6C"_guid;
  // `type` and `size` are ignored, because keys are 32-bit integers.
  virtual HRESULT DescribeSortValue(const Field* field, std::int32_t* type, std::int32_t* size) = 0;  // S_FALSE: none
  virtual HRESULT ComputeSortValue(const VARIANT& value, std::int32_t field, std::int32_t* out) = 0;  // S_FALSE: empty
};

// Returns the rows that the filter selects, sorted by these fields. Their names are separated by commas; missing fields
// are ignored. Without a callback, empty values come first, then numbers and dates by value, and texts without regard
// to case. Equal rows keep the order of the search. `isReversed` reverses the result.
HRESULT SortRows(ITable* table, IQueryFilter* filter, TextView fields, ITableSortCallBack* callback, ICursor** out,
                 bool isReversed = false);

}  // namespace tovi
