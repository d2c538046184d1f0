// Finds out which arrays of a file are variables on a map, and what their dimensions mean.
#pragma once

#include "platform/host/stored/CubeFile.h"

class GDALDataset;

namespace tovi {

// All arrays of an open file, and how they describe each other. Collecting them is the slowest step, so callers keep
// them as long as the file is open.
struct CubeArrays;
std::shared_ptr<const CubeArrays> CollectArrays(GDALDataset& file);  // null if it has none

struct CubeDescription {
  CubeInfo info;
  std::vector<CubeArray> arrays;  // one for each variable of the information
};
CubeDescription DescribeCube(const CubeArrays& arrays, const CubeOptions& options);

}  // namespace tovi
