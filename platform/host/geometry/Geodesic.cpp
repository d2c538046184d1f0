/*
 * Measures distances between pairs of points on the ellipsoid of their spatial reference. The
 * constructor reads the ellipsoid and the angular unit through GDAL, and Measure then projects its
 * own copies of the points to longitude and latitude and has PROJ solve each pair. If the
 * constructor returns early, the geographic reference stays null, and Measure fails on that.
 */
#include "platform/host/geometry/Geodesic.h"

#include <geodesic.h>
#include <ogr_spatialref.h>

#include <numbers>

#include "platform/host/geometry/Projecting.h"

namespace tovi {

GeodesicDistance::GeodesicDistance(ISpatialReference* reference) : m_reference(reference) {
  if (!IsGeographic(reference) && !IsProjected(reference)) return;
  // GDAL's references are not thread-safe, so this one is private.
  const BString definition = CallGetter(reference, &ISpatialReference::get_WellKnownText);
  OGRSpatialReference whole, geographic;
  if (whole.importFromWkt(ToUtf8(definition).c_str()) != OGRERR_NONE ||
      geographic.CopyGeogCSFrom(&whole) != OGRERR_NONE)
    return;
  m_geographicReference = IsGeographic(reference) ? m_reference : MakeSpatialReference(&geographic);
  m_radius = geographic.GetSemiMajor();
  const double inverseFlattening = geographic.GetInvFlattening();  // 0 for a sphere
  m_flattening = inverseFlattening == 0 ? 0 : 1 / inverseFlattening;
  // GetAngularUnits gives radians per unit, so this is 1 for degrees and 0.9 for gradians.
  m_degreesPerUnit = geographic.GetAngularUnits() / (std::numbers::pi / 180);
}

HRESULT GeodesicDistance::Measure(std::vector<WKSPoint> from, std::vector<WKSPoint> to, std::span<double> out) const {
  if (from.size() != out.size() || to.size() != out.size()) return E_INVALIDARG;
  if (!m_geographicReference) return E_FAIL;
  RETURN_IF_FAILED(Project(from, m_reference, m_geographicReference));
  RETURN_IF_FAILED(Project(to, m_reference, m_geographicReference));
  geod_geodesic earth;
  geod_init(&earth, m_radius, m_flattening);
  const double scale = m_degreesPerUnit;
  for (std::size_t i = 0; i < out.size(); ++i) {
    out[i] = noCoordinate;
    if (from[i].IsEmpty() || to[i].IsEmpty()) continue;
    // PROJ expects latitude before longitude, both in degrees, hence y before x.
    geod_inverse(&earth, from[i].y * scale, from[i].x * scale, to[i].y * scale, to[i].x * scale, &out[i], nullptr,
                 nullptr);
  }
  return S_OK;
}

}  // namespace tovi
