// Coordinate systems and the way between them, over PROJ. A reference is never changed after it was made, so references
// are shared; equal definitions are one object.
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
  virtual HRESULT get_FactoryCode(std::int32_t* out) = 0;  // the authority's code, else 0
  virtual HRESULT get_MetersPerUnit(double* out) = 0;      // S_FALSE but for projected systems
  virtual HRESULT get_WellKnownText(BSTR* out) = 0;
};

// Marks of the kinds of systems.
struct IGeographicSystem : Interface<> {
  static constexpr GUID iid = "40870D80-1DD2-11B2-BF4C-08002022F573"_guid;
};
struct IProjectedSystem : Interface<> {
  static constexpr GUID iid = "F94E4C00-1DD1-11B2-BF4E-08002022F573"_guid;
};
struct IUnknownSystem : Interface<> {
  static constexpr GUID iid = "B6EA1E3B-15E5-11D2-AACD-00C04FA33C20"_guid;
};

// From WKT, "EPSG:4326", a PROJ text; null for what PROJ does not understand.
ComPtr<ISpatialReference> MakeSpatialReference(const std::string& definition);
ComPtr<ISpatialReference> MakeSpatialReference(const OGRSpatialReference* source);
// The "unknown coordinate system", which counts as none everywhere.
ComPtr<ISpatialReference> MakeUnknownReference();
const OGRSpatialReference* OgrReference(ISpatialReference* reference);  // null for none and the unknown one

bool IsValidSpatialReference(ISpatialReference* reference);
inline bool IsGeographic(ISpatialReference* reference) { return Query<IGeographicSystem>(reference) != nullptr; }
inline bool IsProjected(ISpatialReference* reference) { return Query<IProjectedSystem>(reference) != nullptr; }
// Equivalent horizontal systems, names and axis order aside. Two missing ones are the same, one alone is not.
bool IsSameSpatialReference(ISpatialReference* a, ISpatialReference* b);

// Converts a cell size by the units of both systems alone: metres, feet, or degrees of the equator.
void ProjectCellSize(ISpatialReference* from, ISpatialReference* to, double& width, double& height);

// The way between two systems, made once a thread for each pair; null when there is none.
OGRCoordinateTransformation* ThreadTransformation(ISpatialReference* from, ISpatialReference* to);
// Carries points along it. Those without a finite image become NaN. False when there is no way.
bool TransformPoints(ISpatialReference* from, ISpatialReference* to, std::span<double> x, std::span<double> y);

}  // namespace tovi
