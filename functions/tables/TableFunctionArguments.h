// Arguments of the table function.
#pragma once

#include "platform/pelmora/function/Arguments.h"

namespace tovi {

struct ITableFunctionArguments : Interface<> {
  static constexpr GUID iid = "02E11CA1-FA17-4BE1-A31A-C7C91DBD031A"_guid;
  virtual HRESULT get_Raster(IUnknown** out) = 0;
  virtual HRESULT put_Raster(IUnknown* raster) = 0;
  virtual HRESULT get_AttributeTable(IUnknown** out) = 0;  // a table, or a record set
  virtual HRESULT put_AttributeTable(IUnknown* table) = 0;
};

}  // namespace tovi
