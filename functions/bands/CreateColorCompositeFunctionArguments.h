// Arguments of the create color composite function.
#pragma once

#include "platform/pelmora/arguments/TypedArguments.h"

namespace tovi {

// How the expressions refer to bands.
enum toviColorCompositeMethod : std::int32_t {
  toviCompositeByName = 0,
  // This is the fallback of Method, so expressions are searched for band names only if the caller
  // chooses BandNames.
  toviCompositeByID = 1,  // B1, B2, …; other values too
};
inline constexpr Choice colorCompositeMethods[] = {{u"BandNames", toviCompositeByName},
                                                   {u"BandIDs", toviCompositeByID}};

// Bind of the function evaluates the three expressions separately, each to its own input, and
// stacks the results in the order red, green, blue. A lone band is extracted and keeps its
// statistics; anything else goes through band arithmetic.
struct ICreateColorCompositeFunctionArguments : ArgumentsInterface {
  static constexpr GUID iid = "F1DBA2B9-C1A8-4214-8570-BE3C09B54A42"_guid;
  // All three expressions read this one raster. Bind refuses it if its pixel type is beyond
  // rstF64.
  ARGUMENT(IUnknown*, Raster)
  ARGUMENT(String, BandIndexesR, .need = Need::Always,
           .help = u"The band shown in red, or an expression of bands like \"B4 / B3\"; B1 is the first band.")
  ARGUMENT(String, BandIndexesG, .need = Need::Always, .help = u"The band shown in green, or an expression of bands.")
  ARGUMENT(String, BandIndexesB, .need = Need::Always, .help = u"The band shown in blue, or an expression of bands.")
  ARGUMENT_ROW(toviColorCompositeMethod, Method, .fallback = toviCompositeByID, .choices = colorCompositeMethods,
               .resolves = false,
               .help = u"Whether the expressions call bands by their names or by their numbers, B1, B2 and so on.")
};

}  // namespace tovi
