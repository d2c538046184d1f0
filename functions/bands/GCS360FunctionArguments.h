// Arguments of the GCS 360 function.
#pragma once

#include "platform/pelmora/arguments/TypedArguments.h"

namespace tovi {

// Pairs a raster with a switch for the output's coordinates, which are either degrees of WGS 84 or
// the raster's own.
struct IGCS360FunctionArguments : ArgumentsInterface {
  static constexpr GUID iid = "794FCA51-4EF8-4955-9F6C-2AE6FF618155"_guid;
  ARGUMENT(IUnknown*, Raster)
  ARGUMENT(bool, WGS84, .resolves = false,
           .help = u"Whether the output is in degrees of WGS 84, instead of the raster's own coordinates.")
};

}  // namespace tovi
