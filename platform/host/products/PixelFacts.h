// What is true of a raster's pixels wherever they are copied to: the light that they show, the way from their numbers
// to radiance, the sun. Files of any format keep it as plain items, which GDAL's tools copy along.
#pragma once

#include <optional>

#include "platform/host/products/ProductFacts.h"
#include "platform/host/rasters/Raster.h"

namespace tovi {

// Marks a file that has such facts as items, and then all of them: what a product's document beside it says besides is
// no longer true of its pixels.
inline constexpr const char* pixelFactsItem = "PIXEL_FACTS";

void WritePixelFacts(const Raster& raster, GDALDataset& file);
// None for a file without the mark.
std::optional<ProductFacts> ReadPixelFacts(GDALDataset& file);

}  // namespace tovi
