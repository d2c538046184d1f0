// Functions that show something in place of pixels that they cannot have.
#pragma once

#include "platform/runtime/Text.h"
#include "platform/runtime/Unknown.h"

namespace tovi {

// A placeholder is for people who look at it: whoever writes files or finds features asks first whether there is one.
struct IPlaceholderFunction : Interface<> {
  static constexpr GUID iid = "88C66F66-817E-4F34-86E5-23845AE06517"_guid;
  virtual HRESULT get_Missing(BSTR* out) = 0;  // why the pixels are not there; an empty text when they are
};

}  // namespace tovi
