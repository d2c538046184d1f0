// The phase of an interferogram, reference × conjugate of the secondary image, grows with the additional distance of
// the secondary image's satellite. These operators remove the part that comes from the orbits and the terrain, so that
// the part of movements remains.
//
//   RETURN_IF_FAILED(m_operator.Create(*m_reference.raster, *m_image.raster));
//   m_operator.ProcessBlock(RadarUtil::AdjustTLC(request, m_corner), out)
#pragma once

#include "platform/host/rasters/SensorTransform.h"
#include "platform/radar/RadarUtil.h"
#include "platform/radar/SARGeometry.h"

namespace tovi {

// Rotates complex samples back by one phase each, from pixel `first` on. Samples whose phase is NaN become invalid.
HRESULT RemovePhase(PixelBlock& block, std::int64_t first, std::span<const double> phases);

// Distance of the ground from the satellite of the secondary image, minus that from the satellite of the reference.
// Columns and rows are those of the reference.
class InterferogramDelays {
 public:
  // Returns E_FAIL if a product lacks metadata of its geometry, or if the secondary image has a copy of the reference's
  // orbit, like in files that were saved after the coregistration.
  HRESULT Create(const Raster& reference, const Raster& secondary);

  const SARGeometry& Reference() const { return m_reference; }
  double PhaseOf(double delay) const { return m_phasePerMetre * delay; }

  // Returns the difference in metres, or NaN if the line of sight does not meet the ground.
  double At(const SARGeometry::LineOfSight& sight, double height) const;
  // Computes the differences for a part of a row, on the ellipsoid.
  void AtSeaLevel(std::int64_t column, std::int64_t row, std::span<double> out) const;

 private:
  SARGeometry m_reference, m_secondary;
  double m_phasePerMetre = 0;
};

// Removes the phase of the ellipsoid.
class InterferogramFlatEarthPhaseGenOperator {
 public:
  HRESULT Create(const Raster& reference, const Raster& secondary) { return m_delays.Create(reference, secondary); }
  // `place` is the position of the block's first pixel in the whole image.
  HRESULT ProcessBlock(RadarUtil::ImagePlace place, PixelBlock& block) const;

 private:
  InterferogramDelays m_delays;
};

// Removes the phase that the heights of the terrain add to that of the ellipsoid.
class InterferogramTerrainPhaseGenOperator {
 public:
  // Missing elevations count as 0. `correctsGeoid`: they are above the geoid, and not above the ellipsoid.
  HRESULT Create(const Raster& reference, const Raster& secondary, ComPtr<Raster> elevation, bool correctsGeoid);
  HRESULT ProcessBlock(RadarUtil::ImagePlace place, PixelBlock& block) const;

 private:
  InterferogramDelays m_delays;
  Terrain m_terrain;
};

}  // namespace tovi
