// Templates get the same help as single functions: each variable and each written value stands for an argument, and
// that argument's row says how it is read.
#pragma once

#include <map>

#include "apps/render/CommandLine.h"
#include "platform/pelmora/function/Arguments.h"
#include "platform/pelmora/function/Template.h"

namespace tovi::render {

// The template in a file. Warns of what the library passes over in it.
ComPtr<IRasterFunctionTemplate> LoadTemplate(const std::string& path);
// The same for functions that a value holds as JSON.
void WarnOfMembersIn(const std::string& text);

// For each name of a variable the arguments that it stands for: none where it is an element of a list.
using VariableRows = std::map<String, std::vector<const ArgumentRow*>, StringLess>;
VariableRows RowsOfVariables(IRasterFunctionTemplate& chain);

// The values that a template is bound with. Complains of names that are no variable and of values that do not fit.
ComPtr<IRasterFunctionArguments> ValuesOfVariables(IRasterFunctionTemplate& chain,
                                                   const std::vector<Assignment>& assignments);

// Gives all arguments that name a "ColormapFile" its colours. The library reads no file that a document names so.
void LoadColormapFiles(IUnknown* chain);

}  // namespace tovi::render
