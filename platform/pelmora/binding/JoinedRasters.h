// Rasters whose pixels are joined as they are, band by band.
#pragma once

#include <set>

#include "platform/host/rasters/Raster.h"

namespace tovi {

// A mosaic joins opacity with nothing else, whatever number its band has.
ComPtr<Raster> WithoutOpacity(const Raster& raster);

inline constexpr TextView lightOfBands = u"light";  // a subject
// What users are told of two such rasters. One sentence about each subject is enough, however many rasters there are.
struct Difference {
  TextView subject;
  String sentence;
};
std::vector<Difference> DifferencesToTell(const Raster& first, const Raster& other);

// What to say where bands of the same number see other light; else empty.
String BandsOfOtherLight(const Raster& first, const Raster& other);

// Adds the names of properties that both state, but not alike.
void AddDifferences(const Raster& first, const Raster& other, std::set<String>& names);

}  // namespace tovi
