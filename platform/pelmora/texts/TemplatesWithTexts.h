// Templates get the same help as single functions: each variable and each written value stands for an argument, and
// that argument's row says how it is read.
#pragma once

#include "platform/pelmora/arguments/Template.h"
#include "platform/pelmora/texts/ValuesOfTexts.h"

namespace tovi::texts {

// The template in a text, or in the file that it names. Warns of what is passed over in it.
ComPtr<IRasterFunctionTemplate> LoadTemplate(const std::string& textOrPath);
// The same for functions that a value holds as JSON.
void WarnOfMembersIn(const std::string& text);

// For each name of a variable the arguments that it stands for: none where it is an element of a list.
using VariableRows = std::map<String, std::vector<const ArgumentRow*>, StringLess>;
VariableRows RowsOfVariables(IRasterFunctionTemplate& chain);
// What variables have without the user's word, as it may be written, by their names.
std::map<String, String, StringLess> DefaultsOfVariables(IRasterFunctionTemplate& chain);

// The values that a template is bound with. Complains of names that are no variable and of values that do not fit.
ComPtr<IRasterFunctionArguments> ValuesOfVariables(IRasterFunctionTemplate& chain,
                                                   const std::vector<Assignment>& assignments);

// The function with these values, and colours for all arguments that name a "ColormapFile": the library reads no file
// that a document names so. `chain` is where the arguments of all functions are found: the template, or the arguments
// of a single function.
ComPtr<BasicRasterDataset> Bind(IRasterFunction* function, IUnknown* values, IUnknown* chain, rstPixelType type);
// Also for a file that keeps a chain with its values, and takes no others.
ComPtr<BasicRasterDataset> BindTemplate(const std::string& textOrPath, const std::vector<Assignment>& values,
                                        rstPixelType type);

// For whoever takes the numbers at their word: what may be codes is not averaged, and mosaics show all of their items.
ComPtr<Raster> CarefulView(BasicRasterDataset& dataset);

}  // namespace tovi::texts
