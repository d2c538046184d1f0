// Slopes that face a radar look bright to it, since more ground sends its echo at the same moment. Terrain flattening
// takes that away, by an elevation model.
//
// Small, "Flattening Gamma: Radiometric Terrain Correction for SAR Imagery", 2011: beta nought is divided by the area
// of ground in a pixel, as the radar sees it.
#pragma once

#include "platform/host/rasters/SensorTransform.h"
#include "platform/sondrel/RadarUtil.h"
#include "platform/sondrel/SARGeometry.h"

namespace tovi {

class RadiometricTerrainFlatteningOperator {
 public:
  struct Parameters {
    ComPtr<Raster> elevation;
    bool correctsGeoid = false;                      // heights are above the geoid, not the ellipsoid
    toviRadarCalibration product = toviGammaNought;  // or sigma nought
  };
  // E_FAIL when the product lacks what its geometry needs.
  HRESULT Create(const SARProperties& keys, Parameters parameters);

  // Turns samples of beta nought, the first of them at that place in the whole image, into the product. The output is
  // invalid, with the radar NoData, in shadow and where there is no elevation.
  HRESULT ProcessBlock(RadarUtil::ImagePlace place, const PixelBlock& samples, bool arePowers, PixelBlock& out) const;

 private:
  struct Tile;
  struct Cells;
  struct Vertex;
  HRESULT CoarsenElevation();
  HRESULT FindAreas(const Tile& tile) const;
  HRESULT FindCells(const Tile& tile, double lowest, double highest, Cells& out) const;
  HRESULT FindVertices(const Cells& cells, std::vector<double> heights, std::vector<Vertex>& out) const;
  double ColumnOf(const SARGeometry::Sight& sight) const;
  void See(Vertex& vertex) const;

  SARGeometry m_geometry;
  Parameters m_parameters;
  Terrain m_terrain;
  double m_middleTime = 0;
};

}  // namespace tovi
