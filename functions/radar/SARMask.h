// Which pixels of a radar image stay when its sea is masked, or what lies outside or inside the areas of a feature
// class.
#pragma once

#include "platform/host/geometry/PolygonRasterizer.h"
#include "platform/host/tables/Table.h"
#include "platform/sondrel/RadarUtil.h"
#include "platform/sondrel/S1Bursts.h"
#include "platform/sondrel/SAROceanUtil.h"

namespace tovi {

// What a mask is made of.
struct SARMaskSources {
  ComPtr<Raster> image;  // on its own pixels
  RadarUtil::S1Bursts bursts;
  bool isGeocoded = false;           // its pixels lie on the map already
  ComPtr<ISpatialReference> ground;  // of that map, or the one on which the image's transform places it
  ComPtr<Raster> elevation;          // or null
  bool correctsGeoid = false;        // its heights are above sea level, else above the ellipsoid
  ComPtr<IFeatureClass> features;    // or null; areas in place of the land that the elevation shows
  bool dropsInside = false;          // of these areas
};

class SARMask {
 public:
  HRESULT Build(const SARMaskSources& sources);
  // Makes those pixels of a block valid that stay.
  HRESULT Select(const Request& request, BitMask& staying) const;

  // Land and sea in cells of the elevation's map.
  struct Cells {
    Grid grid;
    SAROceanUtil::MaskCells values;
  };
  // An image with bursts sees some ground twice. Areas lie in the lines of a continuous image, where the rows of each
  // burst are so many further down than in the stack.
  struct BurstLines {
    std::int32_t linesPerBurst = 0;
    std::vector<std::int64_t> offsets;  // none in a continuous image

    std::size_t BurstOf(std::int64_t row) const;
  };

 private:
  void SelectInBursts(const Request& request, BitMask& staying) const;
  HRESULT SelectByCells(const Request& request, BitMask& staying) const;

  std::optional<Cells> m_cells;             // for a geocoded image, in place of the area
  std::optional<PolygonRasterizer> m_area;  // in the image's own coordinates
  bool m_dropsInside = false;
  ComPtr<ISpatialReference> m_ground;
  BurstLines m_lines;
  WKSPoint m_corner;  // of the whole image
};

}  // namespace tovi
