// Clips a raster to an area.
#pragma once

#include "platform/host/geometry/PolygonRasterizer.h"
#include "platform/host/rasters/Raster.h"
#include "platform/parallel/PartCache.h"

namespace tovi {

enum toviClippingType : std::int32_t {
  toviClippingOutside = 1,  // drops pixels outside the area; also for any other value except 2
  toviClippingInside = 2,
};

// If the grid or the area has no spatial reference, their coordinates are taken as they are.
class GeometryClipFilter : public PixelFilter {
 public:
  GeometryClipFilter(ComPtr<IGeometry> area, std::int32_t type);

  HRESULT Transform(PixelBlock& block, const Place& place) const override;
  // Marks the pixels that the filter does not drop as valid. After a failure, these are all pixels.
  HRESULT Select(const Place& place, BitMask& remaining) const;
  // Marks the pixels inside the area as valid, and leaves the others unchanged.
  HRESULT MarkArea(const Place& place, BitMask& inside) const;

 private:
  struct Prepared {
    ComPtr<ISpatialReference> reference;
    std::optional<PolygonRasterizer> area;  // empty if the area cannot be projected to the reference
  };
  // Returns the area in the given reference; it is projected and prepared at first use.
  const std::optional<PolygonRasterizer>& AreaIn(ISpatialReference* reference) const;

  // The key of the caches: reads of the same cells share them.
  struct CellGrid {
    Grid grid;
    bool operator==(const CellGrid& other) const {
      return grid.HasCellsOf(other.grid) && IsSameSpatialReference(grid.reference, other.grid.reference);
    }
  };
  // An area from a large layer is not prepared as a whole: each tile reads the shapes that intersect it.
  HRESULT MarkByTiles(const Place& place, BitMask& inside) const;
  HRESULT FillTile(const Place& corner, BitMask& inside) const;

  ComPtr<IGeometry> m_area;
  std::int32_t m_type;
  mutable std::mutex m_mutex;
  mutable std::list<Prepared> m_preparedAreas;
  PartCacheByKey<CellGrid> m_areaInTiles;  // which cells of a tile lie in the area
  PartCacheByKey<CellGrid> m_largeShapes;  // prepared once for all tiles that they intersect
};

}  // namespace tovi
