// Cuts the pixels of a raster to an area.
#pragma once

#include "platform/host/geometry/PolygonRasterizer.h"
#include "platform/host/rasters/Raster.h"
#include "platform/parallel/KeptParts.h"

namespace tovi {

enum toviClippingType : std::int32_t {
  toviClippingOutside = 1,  // what lies outside the area goes; any other value but 2 means the same
  toviClippingInside = 2,
};

// Where the grid or the area has no reference, the coordinates of both are taken for the same.
class GeometryClipFilter : public PixelFilter {
 public:
  GeometryClipFilter(ComPtr<IGeometry> area, std::int32_t type);

  HRESULT Transform(PixelBlock& block, const Place& place) const override;
  // Makes the mask of a block valid where its pixels stay.
  HRESULT Select(const Place& place, BitMask& staying) const;
  // Makes the mask of a block valid where its pixels lie in the area, and leaves it as it is elsewhere.
  HRESULT MarkArea(const Place& place, BitMask& inside) const;

 private:
  struct Prepared {
    ComPtr<ISpatialReference> reference;
    std::optional<PolygonRasterizer> area;  // none when there is no way to the reference
  };
  // The area in the coordinates of a reference, prepared when it is first asked for.
  const std::optional<PolygonRasterizer>& AreaIn(ISpatialReference* reference) const;

  struct Cells {
    Grid grid;
    bool operator==(const Cells& other) const {
      return grid.HasCellsOf(other.grid) && IsSameSpatialReference(grid.reference, other.grid.reference);
    }
  };
  // An area of a large layer is not prepared as a whole: each tile reads the shapes that touch it.
  HRESULT MarkByTiles(const Place& place, BitMask& inside) const;
  HRESULT FillTile(const Place& corner, BitMask& inside) const;

  ComPtr<IGeometry> m_area;
  std::int32_t m_type;
  mutable std::mutex m_mutex;
  mutable std::list<Prepared> m_prepared;
  KeptPartsByKey<Cells> m_tiles;        // which of their cells lie in the area
  KeptPartsByKey<Cells> m_largeShapes;  // prepared for the tiles that they touch
};

}  // namespace tovi
