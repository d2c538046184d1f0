// Arguments of the table function.
#pragma once

#include "platform/pelmora/function/TableArguments.h"

namespace tovi {

struct ITableFunctionArguments : ArgumentsInterface {
  static constexpr GUID iid = "02E11CA1-FA17-4BE1-A31A-C7C91DBD031A"_guid;
  ARGUMENT(IUnknown*, Raster)
  ARGUMENT(IUnknown*, AttributeTable, .kind = ArgumentKind::Table, .resolves = false)  // or a record set
  // The table's rows, when it is elsewhere.
  ARGUMENT_ROW(IUnknown*, AttributeTableAsRecordSet, .kind = ArgumentKind::Table, .resolves = false)
};

class TableFunctionArguments final
    : public TableArguments<ITableFunctionArguments::AttributeTable, ITableFunctionArguments> {
 public:
  using TableArguments::TableArguments;

  HRESULT FromJSON(IJSONObject* json, IRasterFunctionTemplateMapper* mapper) override;
};

}  // namespace tovi
