// Finds out by some pixels whether a band may be interpolated and averaged, if its file declares nothing about it.
#pragma once

#include "platform/host/rasters/RasterDataset.h"

namespace tovi {

enum class PixelPattern {
  Smooth,     // like heights and images: both make sense
  Scattered,  // whole numbers that do not tell which lie between them, like counts and years: not interpolated
  Mask,       // 0 and one other number: not interpolated, and averaged only to fractions
  Classes,    // whole numbers in patches, and two numbers without 0: neither
};

class PixelPatterns {
 public:
  Variant Find(BasicRasterDataset& file, std::int32_t band);  // only the first call reads pixels

 private:
  std::mutex m_mutex;
  std::map<std::int32_t, PixelPattern> m_found;
};

// Returns the pattern of a file's band, also through functions that pass on its values.
PixelPattern PatternOf(const BandOf& band);

}  // namespace tovi
