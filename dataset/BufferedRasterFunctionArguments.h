// Arguments of the buffered raster function.
#pragma once

#include "platform/toolkit/arguments/TypedArguments.h"

namespace tovi {

struct IBufferedRasterFunctionArguments : ArgumentsInterface {
  static constexpr GUID iid = "A57DA0E2-F113-4EFB-A925-E3A78B31C3BD"_guid;
  ARGUMENT(IUnknown*, Raster)
  // If false, reads are only passed on. Within one read, a block of the input is computed only once anyway.
  ARGUMENT_WITHOUT_ACCESSORS(bool, KeepsBlocks, .fallback = true, .acceptsCatalogFields = false,
                             .help = u"Whether blocks stay in memory for later reads, and not only during a read.")
};
inline constexpr GUID CLSID_BufferedRasterFunction = "5D90799F-8EBB-46CE-84C9-17EDBD733D7E"_guid;
inline constexpr GUID CLSID_BufferedRasterFunctionArguments = "2DD7D878-9502-4689-AE13-74D68B75CAB5"_guid;

}  // namespace tovi
