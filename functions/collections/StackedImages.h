// Images of a catalog that lie on each other in one slice, like several of one day. The catalog's mosaic shows only the
// first of them, but who joins slices counts each.
#pragma once

#include "platform/host/multidimensional/CubeInfo.h"
#include "platform/pelmora/catalogs/ImageCatalog.h"

namespace tovi {

class StackedImages {
 public:
  using Identifiers = std::vector<std::int32_t>;

  // Among the items that the filter selects, which the slices show.
  HRESULT Find(IImageCatalog& catalog, IQueryFilter* filter, const CubeInfo& slices);
  // Sets of images that hide nothing of each other, as tiles do; none for a slice whose images all are like that.
  std::vector<Identifiers> Of(const CubeInfo& cube, const Slice& slice) const;
  // How many images the mosaic does not show.
  std::int64_t CountHidden() const;

 private:
  using Place = std::pair<String, std::vector<double>>;  // the variable, and a number on each dimension

  std::vector<String> m_fields;  // of the dimensions
  std::map<Place, std::vector<Identifiers>> m_sets;
};

}  // namespace tovi
