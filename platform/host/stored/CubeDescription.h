// Finds out which arrays of a file are variables on a map, and what their dimensions mean.
#pragma once

#include "platform/host/stored/CubeFile.h"

class GDALDataset;

namespace tovi {

// All arrays of an open file, and what they tell about each other. To collect them takes longest of all, so whoever has
// the file open keeps them.
struct CubeArrays;
std::shared_ptr<const CubeArrays> CollectArrays(GDALDataset& file);  // null when it has none

struct CubeDescription {
  CubeInfo info;
  std::vector<CubeArray> arrays;  // one for each variable of the information
};
CubeDescription DescribeCube(const CubeArrays& arrays, const CubeOptions& options);

}  // namespace tovi
