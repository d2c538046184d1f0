// Key properties as files hold them: numbers and texts.
#pragma once

#include "platform/host/documents/PropertySet.h"

namespace tovi {

// Some key properties are sets of values, like "TrendParameters", which may hold sets too. Files hold them as JSON
// texts.
bool IsKeyPropertySet(TextView name);
String TextOfKeyPropertySet(IPropertySet* set);
// The value that a file's attribute stands for, of the kind that belongs to its name; empty when it does not convert.
Variant FromAttribute(TextView name, const Variant& value);
// The same for a plain text, which may be missing.
inline Variant FromItem(TextView name, const char* text) {
  return text ? FromAttribute(name, Variant(FromUtf8(text))) : Variant();
}

}  // namespace tovi
