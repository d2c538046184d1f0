// Geometries and coordinate systems in JSON:
//   {"x", "y", "z"}, {"xmin", "ymin", "xmax", "ymax"}, {"points": [[x, y], …]}, {"paths": [[[x, y], …], …]},
//   {"rings": [[[x, y], …], …]}, {"geometries": […]}, each with "spatialReference": {"wkid": 4326} or {"wkt": "…"}.
// A third number of a vertex is z. Rings run in any direction: those inside an odd number of others are holes. GeoJSON
// is read too.
#pragma once

#include "platform/host/documents/Json.h"
#include "platform/host/geometry/Geometry.h"

namespace tovi {

// Returns the system with this EPSG code, or else of the first authority in PROJ's list that has it; null if none has.
ComPtr<ISpatialReference> SpatialReferenceOfCode(std::int32_t code);
// Returns the system for "wkid" or, without that, for "wkt". Null if it is unknown.
ComPtr<ISpatialReference> ParseSpatialReference(IJSONObject* json);
HRESULT WriteSpatialReference(ISpatialReference* reference, IJSONObject* json);

// E_FAIL and null unless the JSON is a geometry of that type.
HRESULT ReadGeometry(IJSONObject* json, toviGeometryType type, ComPtr<IGeometry>& out);
// Detects the type from the members. Null if they fit none.
ComPtr<IGeometry> ReadAnyGeometry(IJSONObject* json);
HRESULT WriteGeometry(IGeometry* geometry, IJSONObject* json);

// Writes exactly {"x", "y"}, because readers recognise a pair of numbers by that.
HRESULT WritePair(IPnt* pair, IJSONObject* json);

}  // namespace tovi
