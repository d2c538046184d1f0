// Reads what the cameras of drones write into their images about the wavelengths of the band.
#pragma once

#include <pugixml.hpp>

#include "platform/host/products/ProductFacts.h"

namespace tovi {

// Returns nothing for an image without such data.
ProductFacts ReadCameraFacts(GDALDataset& image);

// Returns the image's XMP packet; empty if it has none. ValueOfXmp finds a value that is an element, the items of a
// list in an element, or an attribute. The items of a list are separated by ", ". `name` has no namespace prefix.
pugi::xml_document XmpOf(GDALDataset& image);
std::string ValueOfXmp(const pugi::xml_document& packet, std::string_view name);

}  // namespace tovi
