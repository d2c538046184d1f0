// Reads what the documents of a radar product declare about its images: the annotation of Sentinel-1, the tables of
// RADARSAT-2 and, for other satellites, the items of GDAL's metadata domain "SAR", whose names are the keys.
#pragma once

#include "platform/host/geometry/Grid.h"
#include "platform/host/products/ProductFacts.h"

namespace tovi {

inline constexpr const char* radarDomain = "SAR";

// Returns false if the image belongs to no radar product.
bool ReadRadarFacts(GDALDataset& dataset, ProductFacts& facts);

// The parts of ReadRadarFacts for these products.
bool ReadSentinel1(GDALDataset& dataset, ProductFacts& facts);
bool ReadRadarsat2(GDALDataset& dataset, ProductFacts& facts);

// Returns the extent of a file that is not georeferenced: the centre of a pixel has x = column and y = -row. If the
// file is a part of a radar image, or has coarser cells, it stores its extent in the original image, and this is used.
WKSEnvelope PixelSpaceOf(GDALDataset& file);
void StorePixelSpace(const WKSEnvelope& space, GDALDataset& file);

// Sets the unit of the pixels. If GDAL has calibrated them, as in RADARSAT_2_CALIB:SIGMA0:/data/product.xml, adds this
// to the processing history, so that they are not calibrated again.
void PutUnitAndCalibration(const String& path, bool isComplex, NamedValues& values);

}  // namespace tovi
