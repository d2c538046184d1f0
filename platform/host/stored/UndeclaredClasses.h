// Recognises classes by their pixels, in files that declare nothing about the values of a band.
#pragma once

#include "platform/host/rasters/RasterDataset.h"

namespace tovi {

class UndeclaredClasses {
 public:
  // Whether the band has whole numbers that lie in patches, and jump between these, or only two different ones. Only
  // the first call reads pixels.
  bool AreIn(BasicRasterDataset& file, std::int32_t band);

 private:
  std::mutex m_mutex;
  std::map<std::int32_t, bool> m_found;  // whether each tested band has classes
};

}  // namespace tovi
