// What the documents of a satellite's product tell about its images: Landsat's MTL file, as text or XML, and the XML
// files of Sentinel-2. Users open a single band, beside or below which these lie.
#pragma once

#include "platform/host/documents/PropertySet.h"

class GDALDataset;

namespace tovi {

// Under the names by which functions ask for them, in the kind that belongs to each name.
struct ProductFacts {
  NamedValues dataset;
  std::vector<NamedValues> bands;  // none when the documents do not tell which bands these are
};

// Nothing for an image that belongs to no product.
ProductFacts ReadProductFacts(GDALDataset& dataset, const String& path);

// Satellites under the names that functions compare with.
String SensorNameOf(std::string_view satellite, bool isMultispectralScanner);

}  // namespace tovi
