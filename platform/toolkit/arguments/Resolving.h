// Replaces references to a catalog's row, for classes of arguments with special rules for this.
#pragma once

#include "platform/toolkit/arguments/Arguments.h"

namespace tovi {

// "@Field.Date" refers to a field of the row, and "@Field.Date[Pan]" to an element of its value. In a template for
// groups of items, "[Pan]" selects the item with this tag, and "[]" returns a list with the values of all items.
struct FieldReference {
  String field, key;
  bool collects = false;  // ends with "[]"
};
std::optional<FieldReference> ParseFieldReference(TextView text);  // empty for any other text

// Returns the value of the field to which an argument refers, by its variable or by a text like "@Field.Colours". Empty
// if it does not refer to a field of the row.
Variant ReferredField(IRasterFunctionArguments& arguments, const char16_t* name, IRow* row);

// If the properties contain this name, with any value, a number is accepted instead of a raster.
inline constexpr const char16_t* acceptsScalarProperty = u"acceptsScalar";

// Replaces the value of the argument by the one to which it refers in the row or the properties, converted to the kind
// of `argument`. Arguments without such a reference are not changed.
void ResolveArgument(BasicFunctionArguments& arguments, const ArgumentRow& argument, IRow* row,
                     IPropertySet* properties);

}  // namespace tovi
