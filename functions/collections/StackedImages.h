// Images of a catalog that overlap within one slice, like several of the same day. The catalog's mosaic shows only the
// first one, but functions that join slices use all.
#pragma once

#include "platform/host/multidimensional/CubeInfo.h"
#include "platform/toolkit/catalogs/ImageCatalog.h"

namespace tovi {

class StackedImages {
 public:
  using Identifiers = std::vector<std::int32_t>;

  // Searches the items that the filter selects for images that overlap within one of these slices.
  HRESULT Find(IImageCatalog& catalog, IQueryFilter* filter, const CubeInfo& slices);
  // Returns sets of images that do not overlap within a set, like tiles. Empty if none of the slice's images overlap.
  std::vector<Identifiers> SetsWithoutOverlap(const CubeInfo& cube, const Slice& slice) const;
  std::int64_t CountHiddenImages() const;

 private:
  using SliceKey = std::pair<String, std::vector<double>>;  // the variable, and a value on each dimension

  std::vector<String> m_fields;  // the catalog's field for each dimension
  std::map<SliceKey, std::vector<Identifiers>> m_sets;
};

}  // namespace tovi
