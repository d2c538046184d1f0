// What is true of a raster's pixels wherever they are copied to: the light that they show, the way from their numbers
// to radiance, the sun. Files of any format keep it as plain items, which GDAL's tools copy along.
#pragma once

#include "platform/host/products/ProductFacts.h"
#include "platform/host/rasters/Raster.h"

namespace tovi {

// Marks a file that has such facts as items, and then all of them: what a product's document beside it says besides is
// no longer true of its pixels.
inline constexpr const char* pixelFactsItem = "PIXEL_FACTS";

void WritePixelFacts(const Raster& raster, GDALDataset& file);
// The same facts for formats in which bands have no items of their own: those of the raster, and for each name that all
// bands have one value. Scale, offset and unit are among them.
NamedValues PixelFactsOf(const Raster& raster);
std::vector<std::pair<String, std::vector<Variant>>> PixelFactsOfBands(const Raster& raster);
bool IsPixelFactOfBand(TextView name);
// None for a file without the mark.
std::optional<ProductFacts> ReadPixelFacts(GDALDataset& file);

}  // namespace tovi
