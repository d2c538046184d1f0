// Arguments of the create color composite function.
#pragma once

#include "platform/pelmora/function/TypedArguments.h"

namespace tovi {

// How the expressions refer to bands.
enum toviColorCompositeMethod : std::int32_t {
  toviCompositeByName = 0,
  toviCompositeByID = 1,  // B1, B2, …; other values too
};
inline constexpr Choice colorCompositeMethods[] = {{u"BandNames", toviCompositeByName},
                                                   {u"BandIDs", toviCompositeByID}};

struct ICreateColorCompositeFunctionArguments : ArgumentsInterface {
  static constexpr GUID iid = "F1DBA2B9-C1A8-4214-8570-BE3C09B54A42"_guid;
  ARGUMENT(IUnknown*, Raster)
  // Expressions of band arithmetic: "B1 / B2".
  ARGUMENT(String, BandIndexesR)
  ARGUMENT(String, BandIndexesG)
  ARGUMENT(String, BandIndexesB)
  ARGUMENT_ROW(toviColorCompositeMethod, Method, .fallback = toviCompositeByID, .choices = colorCompositeMethods,
               .resolves = false)
};

}  // namespace tovi
