// What radar functions share.
#pragma once

#include "platform/pelmora/RasterInfo.h"

namespace tovi {

// The value that stands for NoData in radar rasters of the info's pixel type.
void SetRadarNoDataValue(IRasterInfo3* info);

}  // namespace tovi
