// Arguments of the dodging function.
#pragma once

#include "platform/pelmora/arguments/TypedArguments.h"
#include "platform/pelmora/kernels/DodgingEngine.h"

namespace tovi {

struct IDodgingFunctionArguments : ArgumentsInterface {
  static constexpr GUID iid = "2B7F56F0-EFEE-4E30-8470-379D909BD622"_guid;
  ARGUMENT(IUnknown*, Raster)
  ARGUMENT(std::int32_t, RasterOID, .help = u"The number under which the table lists the raster.")
  // For hosts that put no engine: a table for one of the function's own, as IDodgingEngine::Initialize takes it.
  ARGUMENT_ROW(ITable*, Table, .columns = columnsOfTones, .need = Need::Always, .help = helpOfTones)
};

}  // namespace tovi
