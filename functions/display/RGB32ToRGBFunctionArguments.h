// Arguments of the RGB32 to RGB function.
#pragma once

#include "platform/pelmora/arguments/TypedArguments.h"

namespace tovi {

struct IRGB32ToRGBFunctionArguments : ArgumentsInterface {
  static constexpr GUID iid = "AE92B353-B8F9-4866-A06E-0B0F5A3D23EB"_guid;
  ARGUMENT(IUnknown*, Raster, .help = u"A raster of one band whose numbers pack a colour into 32 bits each.")
  ARGUMENT(bool, UseAlpha, .help = u"Whether opacity becomes a fourth band.")
};

}  // namespace tovi
