// For classes of arguments that do more with the row of a catalog than put its values in their places.
#pragma once

#include "platform/pelmora/arguments/Arguments.h"

namespace tovi {

// "@Field.Date" stands for a field of the row, "@Field.Date[Pan]" for a member of what it holds, "@Field.Date[]" for
// all of it.
struct FieldReference {
  String field, key;
  bool collects = false;
};
std::optional<FieldReference> ParseFieldReference(TextView text);  // none for any other text

// The value of the field that an argument refers to, by its variable or by a text like "@Field.Colours". Empty when it
// refers to no field of the row.
Variant ReferredField(IRasterFunctionArguments& arguments, const char16_t* name, IRow* row);

// While the properties hold this name, whatever its value, a number passes for a raster.
inline constexpr const char16_t* acceptsScalarProperty = u"acceptsScalar";

// Replaces the argument by what it refers to in the row or the properties, as a value of the kind that `argument`
// states. An argument that refers to nothing, or to something else, stays.
void ResolveArgument(BasicFunctionArguments& arguments, const ArgumentRow& argument, IRow* row,
                     IPropertySet* properties);

}  // namespace tovi
