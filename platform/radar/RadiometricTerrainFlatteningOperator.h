// Radiometric terrain flattening with an elevation model. Slopes that face the radar look bright, because the echoes of
// more ground arrive at the same moment.
//
// Small, "Flattening Gamma: Radiometric Terrain Correction for SAR Imagery", 2011: beta nought is divided by the area
// of ground in a pixel, as seen by the radar.
#pragma once

#include "platform/host/rasters/SensorTransform.h"
#include "platform/radar/RadarUtil.h"
#include "platform/radar/SARGeometry.h"

namespace tovi {

class RadiometricTerrainFlatteningOperator {
 public:
  struct Parameters {
    ComPtr<Raster> elevation;
    bool correctsGeoid = false;                      // heights are above the geoid, not the ellipsoid
    toviRadarCalibration product = toviGammaNought;  // calibration of the result: gamma nought or sigma nought
  };
  // Returns E_FAIL if the product lacks metadata of its geometry.
  HRESULT Create(const SARProperties& keys, Parameters parameters);

  // Converts samples of beta nought to `product`. Real samples are powers (`arePowers`) or amplitudes. `place` is the
  // position of the first sample in the whole image. Pixels in shadow or without an elevation become invalid and get
  // the NoData value of radar rasters.
  HRESULT ProcessBlock(RadarUtil::ImagePlace place, const PixelBlock& samples, bool arePowers, PixelBlock& out) const;

 private:
  struct Tile;
  struct Cells;
  struct Vertex;
  HRESULT CoarsenElevation();
  HRESULT FindAreas(const Tile& tile) const;
  HRESULT FindCells(const Tile& tile, double lowest, double highest, Cells& out) const;
  HRESULT FindVertices(const Cells& cells, std::vector<double> heights, std::vector<Vertex>& out) const;
  double ColumnOf(const SARGeometry::LineOfSight& sight) const;
  void ComputeView(Vertex& vertex) const;  // how the radar sees the ground at the vertex

  SARGeometry m_geometry;
  Parameters m_parameters;
  Terrain m_terrain;
  double m_middleTime = 0;
};

}  // namespace tovi
