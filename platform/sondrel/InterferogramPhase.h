// The phase of an interferogram, reference × conjugate of the secondary image, grows with the way that the secondary
// echo was longer. These operators turn back the part of it that comes from the orbits and from the terrain, so that
// what moved remains.
//
//   RETURN_IF_FAILED(m_operator.Create(*m_reference.raster, *m_image.raster));
//   m_operator.ProcessBlock(RadarUtil::AdjustTLC(request, m_corner), out)
#pragma once

#include "platform/host/rasters/SensorTransform.h"
#include "platform/sondrel/RadarUtil.h"
#include "platform/sondrel/SARGeometry.h"

namespace tovi {

// Turns complex samples back by a phase for each, from pixel `first` on. Where that is NaN they become invalid.
HRESULT TurnBack(PixelBlock& block, std::int64_t first, std::span<const double> phases);

// How much further away the ground was from the satellite of the secondary image. Columns and rows are the reference's.
class InterferogramDelays {
 public:
  // E_FAIL when a product lacks what its geometry needs, and when the secondary image only carries the orbit of the
  // reference, as a file does that was saved after the images were brought together.
  HRESULT Create(const Raster& reference, const Raster& secondary);

  const SARGeometry& Reference() const { return m_reference; }
  double PhaseOf(double delay) const { return m_phaseOfMetre * delay; }

  // In metres; NaN where nothing is seen.
  double At(const SARGeometry::Sight& sight, double height) const;
  // Of a part of a row, on the ellipsoid.
  void AtSeaLevel(std::int64_t column, std::int64_t row, std::span<double> out) const;

 private:
  SARGeometry m_reference, m_secondary;
  double m_phaseOfMetre = 0;
};

// Removes what the ellipsoid makes.
class InterferogramFlatEarthPhaseGenOperator {
 public:
  HRESULT Create(const Raster& reference, const Raster& main) { return m_delays.Create(reference, main); }
  // The block's first pixel is at that place in the whole image.
  HRESULT ProcessBlock(RadarUtil::ImagePlace place, PixelBlock& main) const;

 private:
  InterferogramDelays m_delays;
};

// Removes what the heights of the terrain add to it.
class InterferogramTerrainPhaseGenOperator {
 public:
  // Ground that the elevation raster does not know counts as level, at 0.
  HRESULT Create(const Raster& reference, const Raster& main, ComPtr<Raster> elevation, bool correctsGeoid);
  HRESULT ProcessBlock(RadarUtil::ImagePlace place, PixelBlock& main) const;

 private:
  InterferogramDelays m_delays;
  Terrain m_terrain;
};

}  // namespace tovi
