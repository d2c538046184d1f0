// A list of rasters as a catalog: one row each, with the raster, its outline and what a mosaic sorts by.
#pragma once

#include "platform/host/rasters/RasterInfo.h"
#include "platform/host/tables/BasicTable.h"
#include "platform/pelmora/binding/JoinedRasters.h"
#include "platform/pelmora/binding/Unplaced.h"

namespace tovi {

struct RasterListCatalog {
  ComPtr<BasicTable> table;  // null: there is none
  // The finest raster's cells, a type that holds all pixels, the first number for NoData that a raster states, and the
  // classes that they share.
  ComPtr<IRasterInfo3> info;
  std::vector<ComPtr<Raster>> cubes = {};  // those of the list that have slices
  std::vector<ComPtr<BasicRasterDataset>> chains = {};
  JoinedFacts facts = {};
  rstPixelType pictureType = rstUnknown;  // where one number has several colours: of a mosaic that shows these
  PlacesTogether places = {};
  double turn = 0;  // of directions on that map, in degrees
};

// In the reference of the first raster that has one. A failure is that of opening a raster; `failed` tells which.
// Slices of several variables are kept apart by a field for these.
HRESULT MakeRasterListCatalog(std::span<const Variant> rasters, bool hasVariables, RasterListCatalog& out,
                              std::size_t& failed);

// A file that keeps the catalog, so that the next Bind need not open all rasters. Nothing is done to a file that is no
// such cache.
class CatalogFile {
 public:
  // Rasters without a place of their own, like pixels in memory, cannot be found again and are not kept.
  CatalogFile(const String& path, std::span<const Variant> rasters);

  // Empty unless the file has a catalog of these rasters and none of them has changed since.
  RasterListCatalog Load() const;
  // A file that cannot be written is none. Cubes must be opened anyway to tell their slices, and are not kept.
  void Save(const RasterListCatalog& catalog) const;

 private:
  bool IsOurs() const;

  String m_path;  // empty: there is no cache
  std::vector<String> m_places;
};

}  // namespace tovi
