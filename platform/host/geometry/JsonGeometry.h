// Geometries and coordinate systems in JSON:
//   {"x", "y", "z"}, {"xmin", "ymin", "xmax", "ymax"}, {"points": [[x, y], …]}, {"paths": [[[x, y], …], …]},
//   {"rings": [[[x, y], …], …]}, {"geometries": […]}, each with "spatialReference": {"wkid": 4326} or {"wkt": "…"}.
// A third number of a vertex is z. Rings run in any direction: those inside an odd number of others are holes. GeoJSON
// is read too.
#pragma once

#include "platform/host/documents/Json.h"
#include "platform/host/geometry/Geometry.h"

namespace tovi {

// The system with this code of EPSG, or else of the first authority in PROJ's list that has it; null when none has.
ComPtr<ISpatialReference> SpatialReferenceOfCode(std::int32_t code);
// The system whose code is "wkid", or that "wkt" defines. Null when neither helps.
ComPtr<ISpatialReference> ParseSpatialReference(IJSONObject* json);
HRESULT WriteSpatialReference(ISpatialReference* reference, IJSONObject* json);

// E_FAIL and null unless the JSON is a geometry of that type.
HRESULT ReadGeometry(IJSONObject* json, toviGeometryType type, ComPtr<IGeometry>& out);
// Of the type that the members tell; null when they tell none.
ComPtr<IGeometry> ReadAnyGeometry(IJSONObject* json);
HRESULT WriteGeometry(IGeometry* geometry, IJSONObject* json);

// A pair of numbers is exactly {"x", "y"}: that is how it is known again.
HRESULT WritePair(IPnt* pair, IJSONObject* json);

}  // namespace tovi
