// Connects the variables of a template to actual values.
#pragma once

#include "platform/toolkit/arguments/Template.h"

namespace tovi {

// Sets every variable in a template's arguments to its value in a source: named values, or a raster. If the source has
// no value for a variable, its old value stays.
HRESULT ResolveTemplateArguments(IUnknown* arguments, IUnknown* source);

// A source of named values is a property set or an arguments object. The value is empty if the source lacks the name.
bool HoldsNamedValues(IUnknown* source);
Variant NamedValue(IUnknown* source, const char16_t* name);

// Raises `type`, a toviFunctionType, to the highest one among the templates in the arguments: a template for a
// collection of rasters is higher than one for a single item.
HRESULT RaiseFunctionType(IUnknown* arguments, std::int32_t& type);

// XML documents and streams do not store for each variable whether it is public. Instead, the only alias of the
// template is a list of its public variables: "__tans__(A,B)". Returns this list; empty if no variable is public.
String PublicVariableList(IUnknown* arguments);
// Marks the variables in the list of the only alias as public.
HRESULT ApplyPublicVariableList(IStringArray* aliases, IUnknown* arguments);

}  // namespace tovi
