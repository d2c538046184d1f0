// Writing the features that a function makes, in place of its pixels.
#pragma once

#include "apps/render/CommandLine.h"
#include "platform/pelmora/arguments/FunctionDataset.h"

namespace tovi::render {

// Whether the dataset's function makes features and the output's format holds them.
bool AsksForFeatures(const Settings& settings, BasicRasterDataset& dataset);
// Before pixels are written in a format that holds either: other programs give contour lines as shapes.
void WarnOfMissingShapes(const Settings& settings, BasicRasterDataset& dataset);
// The features in what the raster shows of the dataset; `inputFiles` are not replaced.
void WriteFeatures(const Settings& settings, BasicRasterDataset& dataset, const ComPtr<Raster>& shown,
                   const std::vector<String>& inputFiles);

}  // namespace tovi::render
