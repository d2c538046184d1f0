// The functions that a mosaic applies to its items, and the values that they take from the items' rows.
#pragma once

#include "platform/toolkit/arguments/Resolving.h"
#include "platform/toolkit/arguments/Template.h"

namespace tovi {

struct TemplateVariable {
  String name;
  std::vector<String> aliases;
  bool isDataset;  // its value is a raster
  ComPtr<IRasterFunctionVariable> variable;
};
std::vector<TemplateVariable> VariablesOf(IRasterFunctionTemplate& itemTemplate);

// Returns the function for each item; null if there is none, or only one for groups.
ComPtr<IRasterFunction> FunctionForItems(IUnknown* itemFunction);
// Returns the template for groups of items. S_FALSE if there is none, E_UNEXPECTED for a template of an unknown type.
HRESULT GetGroupTemplate(IUnknown* itemFunction, ComPtr<IRasterFunctionTemplate>& out);

// Replaces each argument like "$" or "$$" by the items: by a single one, or by a list.
void BindItemPlaceholders(IRasterFunctionArguments& arguments, std::span<const Variant> items);
// Replaces references to fields by the values of the row, also in nested templates.
HRESULT ResolveItemTemplate(IRasterFunctionTemplate& itemTemplate, IRow* row);

}  // namespace tovi
