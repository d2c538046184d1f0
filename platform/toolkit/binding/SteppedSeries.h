// Series that are shifted by a number of slices. Negative steps lead to previous slices.
#pragma once

#include "platform/host/rasters/Raster.h"

namespace tovi {

// Returns the slice that is `steps` away along time or, if there is none, along the dimension that varies fastest.
// Beyond the ends of the dimension, returns its first or last slice, never one of the next variable, member or depth.
SliceDefinition StepFrom(const CubeInfo& cube, Slice slice, std::int32_t steps);

// Replaces each slice of the series by the one that is `steps` away.
HRESULT StepAlongSeries(const ComPtr<Raster>& series, std::int32_t steps, ComPtr<Raster>& out);

}  // namespace tovi
