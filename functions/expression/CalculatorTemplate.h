// Turns an expression of map algebra into a template: a graph of functions whose leaves are the inputs and the numbers.
#pragma once

#include "functions/expression/CalculatorParser.h"
#include "platform/pelmora/arguments/Template.h"

namespace tovi::RasterCalculator {

// An input of this name describes the grid on which operations between numbers alone are computed.
inline constexpr const char16_t* defaultRasterInfoName = u"__defaultrasterinfo__";

// What a name in the expression stands for: a variable that gets its value when the template is bound, or that value.
struct NamedInput {
  String name;
  ComPtr<IUnknown> value;
};

// Equal parts of the expression become one node. The template's description holds the normalised expression and the
// names of the inputs that are read more than once, in `repeated`. After a failure `wrong` tells what is wrong:
// E_INVALIDARG for an expression that cannot be read, E_FAIL for one that cannot be computed.
HRESULT ExpressionAsTemplate(TextView expression, const std::vector<NamedInput>& inputs,
                             ComPtr<IRasterFunctionTemplate>& out, std::vector<String>& repeated, String& wrong);

// A buffer in front of a raster or a node that is read several times. It keeps nothing for the next block.
Call MakeCacheNode(const Variant& behind);

ComPtr<IRasterInfo> MakeDefaultRasterInfo(const Grid& grid);
ComPtr<IRasterFunctionVariable> MakeVariable(const char16_t* name);

}  // namespace tovi::RasterCalculator
