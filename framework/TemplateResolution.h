// Connects the variables of a template to actual values.
#pragma once

#include "platform/pelmora/arguments/Template.h"

namespace tovi {

// Gives every variable in a template's arguments its value from a source: named values, or a raster. A variable that
// finds none keeps its own, and the function decides whether that is enough.
HRESULT ResolveTemplateArguments(IUnknown* arguments, IUnknown* source);

// A source of named values is a property set or an arguments object. The value is empty if the source lacks the name.
bool HoldsNamedValues(IUnknown* source);
Variant NamedValue(IUnknown* source, const char16_t* name);

// Raises `type` to the highest function type among the templates in the arguments.
HRESULT RaiseFunctionType(IUnknown* arguments, std::int32_t& type);

// Forms that cannot store which variables are public have a list of them as the template's only alias: "__tans__(A,B)".
// Returns this list; empty if no variable is public.
String PublicVariableList(IUnknown* arguments);
// Marks the variables in the list of the only alias as public.
HRESULT ApplyPublicVariableList(IStringArray* aliases, IUnknown* arguments);

}  // namespace tovi
