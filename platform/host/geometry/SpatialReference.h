// Spatial references and the transformations between them, based on PROJ. References never change, so they are shared;
// equal definitions are one object.
#pragma once

#include <memory>

#include "platform/runtime/Class.h"
#include "platform/runtime/Variant.h"

class OGRSpatialReference;
class OGRCoordinateTransformation;

namespace tovi {

struct ISpatialReference : Interface<> {
  static constexpr GUID iid = "4434D680-F4DA-11D1-BCA6-0000F875BCCE"_guid;
  virtual HRESULT get_Name(BSTR* out) = 0;
  virtual HRESULT get_FactoryCode(std::int32_t* out) = 0;  // the authority's code; 0 if there is none
  virtual HRESULT get_MetersPerUnit(double* out) = 0;      // S_FALSE except for projected systems
  virtual HRESULT get_WellKnownText(BSTR* out) = 0;
};

// Markers for the kinds of systems.
struct IGeographicSystem : Interface<> {
  static constexpr GUID iid = "40870D80-1DD2-11B2-BF4C-08002022F573"_guid;
};
struct IProjectedSystem : Interface<> {
  static constexpr GUID iid = "F94E4C00-1DD1-11B2-BF4E-08002022F573"_guid;
};
struct IUnknownSystem : Interface<> {
  static constexpr GUID iid = "B6EA1E3B-15E5-11D2-AACD-00C04FA33C20"_guid;
};

// Reads WKT, a code like "EPSG:4326" or a PROJ string; null if PROJ does not understand it.
ComPtr<ISpatialReference> MakeSpatialReference(const std::string& definition);
ComPtr<ISpatialReference> MakeSpatialReference(const OGRSpatialReference* source);
// Returns the "unknown coordinate system", which is treated as a missing reference everywhere.
ComPtr<ISpatialReference> MakeUnknownReference();
const OGRSpatialReference* OgrReference(ISpatialReference* reference);  // null if missing or unknown

bool IsValidSpatialReference(ISpatialReference* reference);
inline bool IsGeographic(ISpatialReference* reference) { return Query<IGeographicSystem>(reference) != nullptr; }
inline bool IsProjected(ISpatialReference* reference) { return Query<IProjectedSystem>(reference) != nullptr; }
// Whether the horizontal systems are equivalent, apart from names and axis order. Two missing references are the same,
// but a missing one differs from any other.
bool IsSameSpatialReference(ISpatialReference* a, ISpatialReference* b);

// Converts a cell size using only the units of both systems: metres, feet, or degrees at the equator.
void ProjectCellSize(ISpatialReference* from, ISpatialReference* to, double& width, double& height);

// Returns the transformation between two systems, which each thread creates once per pair; null if there is none.
OGRCoordinateTransformation* ThreadTransformation(ISpatialReference* from, ISpatialReference* to);
// Projects points in place. Those without a finite result become NaN. False if there is no transformation.
bool TransformPoints(ISpatialReference* from, ISpatialReference* to, std::span<double> x, std::span<double> y);

}  // namespace tovi
