// Converts an expression of map algebra into a function template: a graph of functions whose leaves are inputs and
// numbers.
#pragma once

#include "functions/expression/CalculatorParser.h"
#include "platform/toolkit/arguments/Template.h"

namespace tovi::RasterCalculator {

// The input with this name defines the grid for operations between numbers.
inline constexpr const char16_t* defaultRasterInfoName = u"__defaultrasterinfo__";

// A name in the expression. `value` is its value, or a variable that gets the value when the template is bound.
struct NamedInput {
  String name;
  ComPtr<IUnknown> value;
};

// Equal subexpressions share one node. The template's description contains the normalised expression. After a failure,
// `errorText` describes the error: E_INVALIDARG for an expression that cannot be parsed, E_FAIL for one that cannot be
// computed.
HRESULT ExpressionAsTemplate(TextView expression, const std::vector<NamedInput>& inputs,
                             ComPtr<IRasterFunctionTemplate>& out, String& errorText);
// Returns the names of inputs that the template reads more than once, according to its description.
std::vector<String> RepeatedInputs(IRasterFunctionTemplate& algebra);

// Creates a node that caches the pixels of `source`: a raster or a node that is read several times. The cache is
// emptied after each block.
Call MakeCacheNode(const Variant& source);

ComPtr<IRasterInfo> MakeDefaultRasterInfo(const Grid& grid);
ComPtr<IRasterFunctionVariable> MakeVariable(const char16_t* name);

}  // namespace tovi::RasterCalculator
