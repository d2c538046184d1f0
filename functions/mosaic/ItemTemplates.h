// Functions that a mosaic applies to its items, and how they take values from the items' rows.
#pragma once

#include "platform/pelmora/arguments/Resolving.h"
#include "platform/pelmora/arguments/Template.h"

namespace tovi {

struct TemplateVariable {
  String name;
  std::vector<String> aliases;
  bool isDataset;
  ComPtr<IRasterFunctionVariable> variable;
};
std::vector<TemplateVariable> VariablesOf(IRasterFunctionTemplate& itemTemplate);

// The function for each item: null when there is none, or only one for groups.
ComPtr<IRasterFunction> FunctionForItems(IUnknown* itemFunction);
// The template for groups of items. S_FALSE when there is none, E_UNEXPECTED for a template of an unknown type.
HRESULT GetGroupTemplate(IUnknown* itemFunction, ComPtr<IRasterFunctionTemplate>& out);

// Puts the item in place of texts like "$", and a list of it in place of "$,$$".
void BindItemPlaceholders(IRasterFunctionArguments& arguments, std::span<const Variant> items);
// Puts the values that a row has in the places that refer to them, also in templates within the template.
HRESULT ResolveItemTemplate(IRasterFunctionTemplate& itemTemplate, IRow* row);

}  // namespace tovi
