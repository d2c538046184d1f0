// Facts about pixels that stay true if the pixels are copied: their wavelengths, the conversion of their values to
// radiance, and the sun. Files of any format store them as metadata items, which GDAL's tools copy, too.
#pragma once

#include "platform/host/products/ProductFacts.h"
#include "platform/host/rasters/Raster.h"

namespace tovi {

// Marks a file that states its facts itself. A product's metadata file beside it is not valid for its pixels, and is
// not read.
inline constexpr const char* pixelFactsItem = "PIXEL_FACTS";

void WritePixelFacts(const Raster& raster, GDALDataset& file);
// The same facts for formats whose bands have no metadata items: those of the raster, and a list for each fact of the
// bands, also for scale, offset and unit. A list of numbers exists only if all bands have one.
NamedValues PixelFactsOf(const Raster& raster);
std::vector<std::pair<String, std::vector<Variant>>> PixelFactsOfBands(const Raster& raster);
bool IsPixelFactOfBand(TextView name);
// Returns none for a file without the mark.
std::optional<ProductFacts> ReadFactsInFile(GDALDataset& file);

}  // namespace tovi
