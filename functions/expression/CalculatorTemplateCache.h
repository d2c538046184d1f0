// The arguments of the calculator keep the template of their expression, for programs that look for it there.
#pragma once

#include "platform/pelmora/arguments/Template.h"

namespace tovi::RasterCalculator {

// The argument that holds it. It is stored with the others.
inline constexpr const char16_t* cachedTemplateName = u"__prevcomputeprops__";

// The value of the argument: a copy of the template, with hashes that tell what it was made from.
HRESULT PackTemplate(IRasterFunctionTemplate& algebra, TextView expression, std::span<const String> inputNames,
                     Variant& out);

}  // namespace tovi::RasterCalculator
