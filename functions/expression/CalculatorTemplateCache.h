// The template of an expression stays in the calculator's arguments, so that whoever binds them again need not build
// it.
#pragma once

#include "platform/pelmora/arguments/Template.h"

namespace tovi::RasterCalculator {

// The argument that holds it. It is stored with the others.
inline constexpr const char16_t* cachedTemplateName = u"__prevcomputeprops__";

// The value of the argument: a copy of the template, and what it was made from.
HRESULT PackTemplate(IRasterFunctionTemplate& algebra, TextView expression, std::span<const String> inputNames,
                     Variant& out);
// A failure when the value was made from another expression or other names, or is damaged.
HRESULT FindCachedTemplate(const VARIANT& packed, TextView expression, std::span<const String> inputNames,
                           ComPtr<IRasterFunctionTemplate>& out);

// They compare entries that other machines have written.
double HashExpression(TextView expression);
double HashVariableNames(std::span<const String> names);  // in any order

}  // namespace tovi::RasterCalculator
