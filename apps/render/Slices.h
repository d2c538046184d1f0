// Which slices of a multidimensional raster are rendered.
#pragma once

#include "apps/render/CommandLine.h"
#include "platform/host/gdal/RasterOpenOptions.h"
#include "platform/host/rasters/Raster.h"

namespace tovi::render {

// Files that are opened from now on show only the variables that the settings choose, where they have them. So
// functions see these variables' own pixel type, NoData and statistics.
void OpenChosenVariables(const Settings& settings, RasterOpenOptions& options);
// Restricts the raster to the slices that the settings choose; complains when they choose none.
void ChooseSlices(const Settings& settings, Raster& raster);
// For a file that holds one slice only: the first, and a warning when there are others.
void TakeOneSlice(Raster& raster);
// Says of which dimensions of an input the times cannot be understood.
void WarnOfUnknownTimes(const String& path, BasicRasterDataset& input);
// Says of which variables a function that computes on this input does not see their own cells.
void WarnOfOtherGrids(BasicRasterDataset& input);

}  // namespace tovi::render
