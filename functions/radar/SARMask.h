// Selects the pixels of a radar image that stay valid when the sea is masked, or the outside or inside of polygons.
#pragma once

#include "platform/host/geometry/PolygonRasterizer.h"
#include "platform/host/tables/Table.h"
#include "platform/radar/RadarUtil.h"
#include "platform/radar/S1Bursts.h"
#include "platform/radar/SAROceanUtil.h"

namespace tovi {

struct SARMaskSources {
  ComPtr<Raster> image;  // with native pixels
  RadarUtil::S1Bursts bursts;
  bool isGeocoded = false;                 // the image's pixels are on the map
  ComPtr<ISpatialReference> mapReference;  // spatial reference of the image on the map
  ComPtr<Raster> elevation;                // or null
  bool areHeightsAboveSea = false;         // of the elevation; else they are above the ellipsoid
  ComPtr<IFeatureClass> features;          // or null; polygons that replace the land
  bool masksInside = false;                // masks the inside of the polygons
};

class SARMask {
 public:
  HRESULT Build(const SARMaskSources& sources);
  // Makes the pixels of a block valid that are not masked, and all others invalid.
  HRESULT Select(const Request& request, BitMask& validPixels) const;

  // Land and sea in cells of the elevation's map.
  struct Cells {
    Grid grid;
    SAROceanUtil::MaskCells values;
  };
  // The rows of an image with bursts are those of one burst after another, and some of them show the same ground. The
  // mask's area is stored in lines of a continuous image: line = row + offset of the row's burst.
  struct BurstLines {
    std::int32_t linesPerBurst = 0;
    std::vector<std::int64_t> offsets;  // empty for a continuous image

    std::size_t BurstOf(std::int64_t row) const;
  };

 private:
  void SelectInBursts(const Request& request, BitMask& validPixels) const;
  HRESULT SelectByCells(const Request& request, BitMask& validPixels) const;

  std::optional<Cells> m_cells;             // land and sea for a geocoded image, in place of m_area
  std::optional<PolygonRasterizer> m_area;  // the land or the polygons, in the image's own coordinates
  bool m_masksInside = false;
  ComPtr<ISpatialReference> m_mapReference;
  BurstLines m_burstLines;
  WKSPoint m_cornerOfImage;  // the upper left one
};

}  // namespace tovi
