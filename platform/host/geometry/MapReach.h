// How much of the world a map shows, and where it is cut open. The disk of a geostationary image ends at the horizon,
// most maps part at the meridian opposite to their middle, and some show a pole infinitely far away.
#pragma once

#include "platform/host/geometry/Geometry.h"

namespace tovi {

// Longitudes and latitudes on the ellipsoid of a map.
ComPtr<ISpatialReference> DegreesOf(ISpatialReference* map);

class MapReach {
 public:
  // Null for longitudes and latitudes, and for a map that shows nothing. It lives as long as the process.
  static const MapReach* Of(ISpatialReference* map);

  // Longitudes and latitudes on the map's own ellipsoid.
  const ComPtr<ISpatialReference>& Degrees() const { return m_degrees; }
  // What the map shows of them; a whole turn wide where it shows all longitudes.
  const ComPtr<IGeometry>& Area() const { return m_area; }
  // Puts places in degrees on the map; what lies just beyond its edge comes onto that.
  HRESULT Show(std::span<WKSPoint> places) const;

 private:
  HRESULT Find(ISpatialReference* map);

  ComPtr<ISpatialReference> m_map, m_degrees;
  WKSPoint m_middle;
  ComPtr<IGeometry> m_area;
};

}  // namespace tovi
