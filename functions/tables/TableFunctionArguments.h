// Arguments of the table function.
#pragma once

#include "platform/pelmora/function/TypedArguments.h"

namespace tovi {

struct ITableFunctionArguments : ArgumentsInterface {
  static constexpr GUID iid = "02E11CA1-FA17-4BE1-A31A-C7C91DBD031A"_guid;
  ARGUMENT(IUnknown*, Raster)
  ARGUMENT(IUnknown*, AttributeTable, .kind = ArgumentKind::Table, .resolves = false)  // or a record set
  // The table's rows, when it is elsewhere.
  ARGUMENT_ROW(IUnknown*, AttributeTableAsRecordSet, .kind = ArgumentKind::Table, .resolves = false)
};

class TableFunctionArguments final : public FunctionArguments<ITableFunctionArguments> {
 public:
  using FunctionArguments::FunctionArguments;

  HRESULT PutValue(const char16_t* name, const VARIANT& value) override;
  HRESULT Remove(const char16_t* name) override;
  HRESULT FromJSON(IJSONObject* json, IRasterFunctionTemplateMapper* mapper) override;

 protected:
  HRESULT ConvertValues(bool inDocument, NamedValues& out) const override;
};

}  // namespace tovi
