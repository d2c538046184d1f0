// The part of the world that a map projection shows, and where it is cut open. A geostationary image ends at the
// horizon, most projections are cut at the meridian opposite to their central one, and some have a pole at infinity.
#pragma once

#include "platform/host/geometry/Geometry.h"

namespace tovi {

// Returns the geographic system (longitude and latitude) on the ellipsoid of a projected one.
ComPtr<ISpatialReference> GeographicSystemOf(ISpatialReference* map);

class MapReach {
 public:
  // Null for geographic systems, and for a projection that shows nothing. The result lives as long as the process.
  static const MapReach* Of(ISpatialReference* map);

  // The geographic system on the map's ellipsoid.
  const ComPtr<ISpatialReference>& Degrees() const { return m_degrees; }
  // The area that the map shows, in Degrees(); a full turn wide if the map shows all longitudes.
  const ComPtr<IGeometry>& Area() const { return m_area; }
  // Projects positions from Degrees() to the map. Positions that the map does not show are moved to its edge.
  HRESULT ProjectToMap(std::span<WKSPoint> places) const;

 private:
  HRESULT TraceArea(ISpatialReference* map);

  ComPtr<ISpatialReference> m_map, m_degrees;
  WKSPoint m_middle;  // of the area, in degrees; the map always shows it
  ComPtr<IGeometry> m_area;
};

}  // namespace tovi
