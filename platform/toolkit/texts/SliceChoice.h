// Which slices of a multidimensional raster are rendered.
#pragma once

#include "platform/host/gdal/RasterOpenOptions.h"
#include "platform/toolkit/texts/ValuesOfTexts.h"

namespace tovi::texts {

// Makes files that are opened from now on show only the chosen variables, if they have these. Functions then get the
// pixel type, NoData value and statistics of these variables.
void OpenChosenVariables(const std::vector<Assignment>& choices, RasterOpenOptions& options);
// Restricts the raster to the chosen slices; throws if there are none. `openedFiles` are the files that it reads.
void ChooseSlices(const std::vector<Assignment>& choices, const std::vector<String>& openedFiles, Raster& raster);
std::string ShownValue(const CubeDimension& dimension, const DimensionValue& value);  // as users write it

}  // namespace tovi::texts
