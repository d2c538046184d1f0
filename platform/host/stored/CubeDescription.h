// Finds out which arrays of a file are variables on a map, and what their dimensions mean.
#pragma once

#include "platform/host/stored/CubeFile.h"

class GDALGroup;

namespace tovi {

struct CubeDescription {
  CubeInfo info;
  std::vector<CubeArray> arrays;  // one for each variable of the information
};
CubeDescription DescribeCube(const GDALGroup& root, const CubeOptions& options);

}  // namespace tovi
