// The rows that somebody selected, by their identifiers.
#pragma once

#include "platform/host/tables/QueryFilter.h"
#include "platform/host/tables/Table.h"

namespace tovi {

struct ISelectedRows : Interface<> {
  static constexpr GUID iid = "F7AD47D1-D55E-11D1-8882-0000F877762D"_guid;
  virtual HRESULT get_Table(ITable** out) = 0;
  virtual HRESULT get_Count(std::int64_t* out) = 0;
  virtual HRESULT get_Identifiers(IIdentifierSet** out) = 0;  // a copy
};

// Selects the rows that a cursor over the table yields.
HRESULT MakeSelection(ITable* table, ICursor* cursor, ISelectedRows** out);
HRESULT MakeSelection(ITable* table, IIdentifierSet* identifiers, ISelectedRows** out);

}  // namespace tovi
