// For classes of arguments that do more with the row of a catalog than put its values in their places.
#pragma once

#include "platform/pelmora/function/Arguments.h"

namespace tovi {

// The value of the field that an argument refers to, by its variable or by a text like "@Field.Colours". Empty when it
// refers to no field of the row.
Variant ReferredField(IRasterFunctionArguments& arguments, const char16_t* name, IRow* row);

}  // namespace tovi
