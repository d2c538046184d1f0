// What drones' cameras write into their frames about the light of the band.
#pragma once

#include <pugixml.hpp>

#include "platform/host/products/ProductFacts.h"

namespace tovi {

// Nothing for an image without such data.
ProductFacts ReadCameraFacts(GDALDataset& frame);

// The frame's XMP packet; empty when it has none. A value in it is an element, with a list in it or without, or an
// attribute. Lists are texts with ", " between the items.
pugi::xml_document XmpOf(GDALDataset& frame);
std::string ValueOfXmp(const pugi::xml_document& packet, std::string_view name);

}  // namespace tovi
