// What the documents of a radar product tell about its images: the annotation of Sentinel-1, the tables of
// RADARSAT-2, and for other satellites the items of GDAL's metadata domain "SAR", whose names are the keys.
#pragma once

#include "platform/host/geometry/Grid.h"
#include "platform/host/products/ProductFacts.h"

namespace tovi {

inline constexpr const char* radarDomain = "SAR";

// False when the image belongs to no radar product.
bool ReadRadarFacts(GDALDataset& dataset, ProductFacts& facts);

// The readers behind it.
bool ReadSentinel1(GDALDataset& dataset, ProductFacts& facts);
bool ReadRadarsat2(GDALDataset& dataset, ProductFacts& facts);

// In which coordinates the pixels of a file without a place on the map are counted: columns and rows of the file,
// unless it is a part of a radar image, or has coarser cells, and remembers those of the image.
WKSEnvelope PixelSpaceOf(GDALDataset& file);
void KeepPixelSpace(const WKSEnvelope& space, GDALDataset& file);

// The unit of the pixels. GDAL calibrates those that it calls like RADARSAT_2_CALIB:SIGMA0:/data/product.xml: their
// history says so, lest it be done twice.
void PutMeaningOfPixels(const String& path, bool isComplex, NamedValues& values);

}  // namespace tovi
