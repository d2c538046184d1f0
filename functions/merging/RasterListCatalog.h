// Creates a catalog from a list of rasters: each row has a raster, its outline and the fields by which a mosaic sorts.
#pragma once

#include "platform/host/rasters/RasterInfo.h"
#include "platform/host/tables/BasicTable.h"
#include "platform/toolkit/binding/GeoreferenceCheck.h"
#include "platform/toolkit/binding/JoinedRasters.h"

namespace tovi {

struct RasterListCatalog {
  ComPtr<BasicTable> table;  // null if CatalogFile has not found a catalog
  // The cell size of the finest raster, a pixel type that can hold all pixels, the NoData value and the classes
  // that all share.
  ComPtr<IRasterInfo3> info;
  std::vector<ComPtr<Raster>> cubes = {};               // the rasters of the list that have slices
  std::vector<ComPtr<BasicRasterDataset>> chains = {};  // the rasters of the list that are function chains
  JoinedFacts facts = {};
  rstPixelType pictureType = rstUnknown;  // of a mosaic in colours, if rasters use different colours for the same value
  GeoreferenceCheck georeferences = {};
  double northRotation = 0;  // the largest difference between north on the catalog's map and in a raster, in degrees
};

// The catalog is in the spatial reference of the first raster that has one. If a raster cannot be opened, returns its
// error and its index. If there are slices of several variables, a field contains their names.
HRESULT MakeRasterListCatalog(std::span<const Variant> rasters, bool hasVariables, RasterListCatalog& out,
                              std::size_t& index);

// A file that stores the catalog, so that the next Bind need not open all rasters. Files that are not such a cache are
// never changed.
class CatalogFile {
 public:
  // Rasters that are not stored anywhere, like pixels in memory, cannot be opened again, and are not saved.
  CatalogFile(const String& path, std::span<const Variant> rasters);

  // Empty unless the file has a catalog of these rasters, and none of them has changed since. A loaded catalog
  // has no `chains`, `georeferences` and `northRotation`.
  RasterListCatalog Load() const;
  // Ignores errors when writing. Multidimensional rasters are not saved, because they must always be opened to read
  // their slices.
  void Save(const RasterListCatalog& catalog) const;

 private:
  bool IsCatalogFile() const;

  String m_path;  // empty if there is no cache
  std::vector<String> m_locations;
};

}  // namespace tovi
