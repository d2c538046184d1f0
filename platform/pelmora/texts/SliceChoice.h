// Which slices of a multidimensional raster are rendered.
#pragma once

#include "platform/host/gdal/RasterOpenOptions.h"
#include "platform/pelmora/texts/ValuesOfTexts.h"

namespace tovi::texts {

// Files that are opened from now on show only the variables that are chosen, where they have them. So
// functions see these variables' own pixel type, NoData and statistics.
void OpenChosenVariables(const std::vector<Assignment>& choices, RasterOpenOptions& options);
// Restricts the raster to the chosen slices; complains when there are none. `openedFiles` are those that it was made
// of.
void ChooseSlices(const std::vector<Assignment>& choices, const std::vector<String>& openedFiles, Raster& raster);
// As people write it.
std::string ShownValue(const CubeDimension& dimension, const DimensionValue& value);
// Says of which dimensions of an input the times cannot be understood.
void WarnOfUnknownTimes(const String& path, BasicRasterDataset& input);
// Says of which variables a function that computes on this input does not see their own cells.
void WarnOfOtherGrids(BasicRasterDataset& input, BasicRasterDataset& output);

}  // namespace tovi::texts
