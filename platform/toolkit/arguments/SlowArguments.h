// Arguments that load data for Bind.
#pragma once

#include "platform/runtime/Unknown.h"

namespace tovi {

// During Bind, all reads are blocked. So `Prepare` is called before it, for slow work that does not affect reads, like
// loading a Python class.
struct ISlowArguments : Interface<> {
  static constexpr GUID iid = "EDBEF2C6-F24B-443C-B3FE-EE7A78BB3E1B"_guid;
  virtual HRESULT Prepare() = 0;
};

}  // namespace tovi
