// Slices as items of a catalog, for sources that no single grid holds: variables on uneven grids, or several files.
#pragma once

#include <map>
#include "platform/host/multidimensional/CubeInfo.h"

#include "platform/host/tables/BasicTable.h"

namespace tovi {

struct CatalogSources {
  std::vector<String> files;
  std::vector<String> variables;  // ignoring case; none: all
  String spatialReference;        // in place of the files' own
  std::int32_t method = 0;        // a toviSwathMethod, for variables on uneven grids
  double cellSize = 0;            // of theirs; 0: as their cells lie
};

// Physical values come from stored ones. Variables on uneven grids do that themselves.
struct Packing {
  double scale = 1, offset = 0;
  bool IsTrivial() const { return scale == 1 && offset == 0; }
};

// All that was found out about the sources. It never changes, so that many functions can share it.
class SliceCatalog {
 public:
  static HRESULT Build(const CatalogSources& sources, std::shared_ptr<const SliceCatalog>& out);
  // The one that this thread has built from the same sources before, unless it is wanted anew.
  static HRESULT BuildOnce(const CatalogSources& sources, bool anew, std::shared_ptr<const SliceCatalog>& out);

  const CubeInfo& Info() const { return m_cube; }
  Packing PackingOf(const String& variable) const;
  String FirstPathOf(const String& variable) const;  // of a slice on an even grid; empty when there is none
  rstPixelType PixelType() const { return m_type; }  // that holds the values of every variable
  ComPtr<BasicTable> MakeTable() const;              // a new one, with a row for each slice

 private:
  struct Item {
    String variable, group, path;
    ComPtr<IGeometry> footprint;
    ComPtr<IUnknown> raster;  // of an uneven grid: the name of what brings it to an even one
    std::vector<std::pair<String, DimensionValue>> dimensions;
  };

  HRESULT AddFile(const String& path, const CatalogSources& sources);
  HRESULT AddVariable(const class CubeFile& file, std::size_t variable, const CatalogSources& sources);

  struct Place {
    HRESULT result = E_SWATH_OPEN;
    WKSEnvelope extent = {};
    ComPtr<ISpatialReference> reference = {};
  };
  std::map<String, Place> m_places;  // of uneven grids, by their file and their longitudes

  String m_name;
  CubeInfo m_cube;
  std::map<String, Packing> m_packings;
  std::vector<Item> m_items;
  ComPtr<ISpatialReference> m_reference;  // of the footprints
  rstPixelType m_type = rstUnknown;
  bool m_hasUnevenGrids = false;
};

}  // namespace tovi
