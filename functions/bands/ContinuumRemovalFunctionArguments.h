// Arguments of the continuum removal function.
#pragma once

#include "platform/pelmora/arguments/TypedArguments.h"

namespace tovi {

struct IContinuumRemovalFunctionArguments : ArgumentsInterface {
  static constexpr GUID iid = "FB0D9F2B-064C-40EA-96D3-A1FEC88832CA"_guid;
  ARGUMENT(IUnknown*, Raster, .help = u"An image whose bands all have wavelengths.")
};

}  // namespace tovi
