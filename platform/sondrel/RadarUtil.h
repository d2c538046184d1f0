// What radar functions share.
#pragma once

#include "platform/pelmora/function/RasterInfo.h"

namespace tovi {

// The value that stands for NoData in radar rasters of the info's pixel type.
void SetRadarNoDataValue(IRasterInfo3* info);

}  // namespace tovi
