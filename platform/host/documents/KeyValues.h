// Converts key properties, which are named facts about a raster like "CloudCover", from and to the numbers and texts in
// files.
#pragma once

#include "platform/host/documents/PropertySet.h"

namespace tovi {

// Some key properties are sets of values, like "TrendParameters", which may contain further sets. Files store them as
// JSON texts.
bool IsKeyPropertySet(TextView name);
String TextOfKeyPropertySet(IPropertySet* set);
// Converts the value of a file's attribute to the type of the key property; empty if that fails.
Variant KeyPropertyFromAttribute(TextView name, const Variant& value);
// The same for a plain text, which may be null.
inline Variant KeyPropertyFromText(TextView name, const char* text) {
  return text ? KeyPropertyFromAttribute(name, Variant(FromUtf8(text))) : Variant();
}

}  // namespace tovi
