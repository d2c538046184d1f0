// Connects the variables of a template to actual values.
#pragma once

#include "platform/pelmora/arguments/Template.h"

namespace tovi {

// Gives every variable in a template's arguments its value from a source: named values, or a raster. A variable that
// finds nothing keeps what it has; whether that will do is for the function to say.
HRESULT ResolveTemplateArguments(IUnknown* arguments, IUnknown* source);

// A source of named values is a set of properties or an arguments object; empty when it lacks the name.
bool HoldsNamedValues(IUnknown* source);
Variant NamedValue(IUnknown* source, const char16_t* name);

// The highest function type among the templates in the arguments, if above `type`.
HRESULT RaiseFunctionType(IUnknown* arguments, std::int32_t& type);

// Forms without a place for it carry the list of public variables as the template's only alias: "__tans__(A,B)".
// The list that arguments make; empty when no variable is public.
String PublicVariableList(IUnknown* arguments);
// Marks the variables that the only alias lists as public.
HRESULT ApplyPublicVariableList(IStringArray* aliases, IUnknown* arguments);

}  // namespace tovi
