// Templates with values that users write as texts. Each variable and each value stands for an argument, whose
// declaration determines how the text is read.
#pragma once

#include "platform/toolkit/arguments/Template.h"
#include "platform/toolkit/texts/ValuesOfTexts.h"

namespace tovi::texts {

// Loads the template in a text, or in the file that it names. Warns about members that are ignored.
ComPtr<IRasterFunctionTemplate> LoadTemplate(const std::string& textOrPath);
// Same warnings for functions that are written as JSON in a value.
void WarnOfIgnoredMembers(const std::string& text);

// For each name of a variable, the arguments that it stands for; none if it is an element of a list.
using VariableRows = std::map<String, std::vector<const ArgumentRow*>, StringLess>;
VariableRows RowsOfVariables(IRasterFunctionTemplate& chain);
// Returns the default values of variables by name, as users may write them.
std::map<String, String, StringLess> DefaultsOfVariables(IRasterFunctionTemplate& chain);

// Returns the arguments for the template's Bind. Throws if a name is no variable, or if a value does not fit.
ComPtr<IRasterFunctionArguments> ValuesOfVariables(IRasterFunctionTemplate& chain,
                                                   const std::vector<Assignment>& assignments);

// Binds the function to these values. Also loads the colours for all arguments "ColormapFile", because the library does
// not read files that a document names in this way. `chain` contains the arguments of all functions: it is the
// template, or the arguments of a single function. `type` is the output's pixel type, or rstUnknown for the usual one.
ComPtr<BasicRasterDataset> Bind(IRasterFunction* function, IUnknown* values, IUnknown* chain, rstPixelType type);
// Binds a template, or opens a file with a saved chain, which contains its values and accepts no other ones.
ComPtr<BasicRasterDataset> BindTemplate(const std::string& textOrPath, const std::vector<Assignment>& values,
                                        rstPixelType type);

// For exact results: values that may be codes are not averaged, and mosaics show all of their items.
ComPtr<Raster> ExactView(BasicRasterDataset& dataset);

}  // namespace tovi::texts
