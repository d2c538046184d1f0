// Functions that show a placeholder if their pixels are not available.
#pragma once

#include "platform/runtime/Text.h"
#include "platform/runtime/Unknown.h"

namespace tovi {

// Placeholders are only for display. Check for them before writing files or extracting features.
struct IPlaceholderFunction : Interface<> {
  static constexpr GUID iid = "88C66F66-817E-4F34-86E5-23845AE06517"_guid;
  virtual HRESULT get_Missing(BSTR* out) = 0;  // why the pixels are not available; empty if they are
};

}  // namespace tovi
