// Slices that are so many steps away from others.
#pragma once

#include "platform/host/rasters/Raster.h"

namespace tovi {

// Steps are along time, or else along the dimension that runs fastest. The ends stand for what lies beyond them: a
// series does not go on in the next variable, member or depth.
SliceDefinition StepFrom(const CubeInfo& cube, Slice slice, std::int32_t steps);

// The series with that slice in the place of each.
HRESULT StepAlongSeries(const ComPtr<Raster>& series, std::int32_t steps, ComPtr<Raster>& out);

}  // namespace tovi
