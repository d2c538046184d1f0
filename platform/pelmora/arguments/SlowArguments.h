// Arguments that load something for a Bind.
#pragma once

#include "platform/runtime/Unknown.h"

namespace tovi {

// A Bind keeps everybody from reading. What takes long and changes nothing that others read comes before it.
struct ISlowArguments : Interface<> {
  static constexpr GUID iid = "EDBEF2C6-F24B-443C-B3FE-EE7A78BB3E1B"_guid;
  virtual HRESULT Prepare() = 0;
};

}  // namespace tovi
