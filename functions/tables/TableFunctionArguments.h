// Arguments of the table function.
#pragma once

#include "platform/pelmora/arguments/TableArguments.h"

namespace tovi {

struct ITableFunctionArguments : ArgumentsInterface {
  static constexpr GUID iid = "02E11CA1-FA17-4BE1-A31A-C7C91DBD031A"_guid;
  ARGUMENT(IUnknown*, Raster, .help = u"A raster of classes: one band of whole numbers.")
  // Or a record set.
  ARGUMENT(IUnknown*, AttributeTable, .kind = ArgumentKind::Table, .resolves = false,
           .help = u"Table that describes the classes of the raster, a row for each value.")
  ARGUMENT_ROW(IUnknown*, AttributeTableAsRecordSet, .kind = ArgumentKind::Table, .resolves = false,
               .help = u"The rows themselves, for places where AttributeTable cannot be opened.")
};

class TableFunctionArguments final
    : public TableArguments<ITableFunctionArguments::AttributeTable, ITableFunctionArguments> {
 public:
  using TableArguments::TableArguments;

  HRESULT FromJSON(IJSONObject* json, IRasterFunctionTemplateMapper* mapper) override;

 protected:
  // "Values", "ClassNames" and "RGBAColors".
  HRESULT ReadRows(IJSONObject* json) override;
};

}  // namespace tovi
