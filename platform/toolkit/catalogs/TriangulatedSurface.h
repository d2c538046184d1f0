// A triangulated surface as an object for hosts, and as a file.
#pragma once

#include "platform/host/geometry/Geometry.h"
#include "platform/toolkit/kernels/Triangulation.h"

namespace tovi {

// The values at a position are interpolated by natural neighbours, or linearly in each triangle. Outside the surface,
// they are NaN, and the result is S_OK.
struct ITriangulationSurface : Interface<> {
  static constexpr GUID iid = "23FFD401-973F-11D5-8111-00C04FA0ADF8"_guid;
  virtual HRESULT GetNaturalValue(double x, double y, double* out) = 0;
  virtual HRESULT Save(const char16_t* folder, const VARIANT& replaces) = 0;  // see SaveSurface
};
struct ITriangulationLinearValue : Interface<> {
  static constexpr GUID iid = "2DBEAB99-6542-11D3-AB37-0008C73FD50C"_guid;
  virtual HRESULT GetLinearValue(double x, double y, double* out) = 0;
};
struct ITriangulationStore : Interface<> {
  static constexpr GUID iid = "A8523EE8-7B16-11D2-9F4B-00C04F8ECE27"_guid;
  virtual HRESULT get_NodeCount(std::int32_t* out) = 0;
  virtual HRESULT Load(const char16_t* folder) = 0;
};

struct Surface {
  Triangulation triangles;
  ComPtr<IGeometry> area;  // a polygon that limits the surface; null if there is none
  WKSEnvelope extent;      // the part of the map for which the surface was made, from points in it and around it
  ComPtr<ISpatialReference> reference;
  String source;  // identifies the source of the points; may be empty
};
// Creates an object for the surface, which must not be modified afterwards.
ComPtr<ITriangulationSurface> MakeSurfaceObject(std::shared_ptr<const Surface> surface);

// A stored surface is a folder with one file. An existing one is replaced after the new one is complete; if `replaces`
// is false, saving fails.
HRESULT SaveSurface(const Surface& surface, TextView folder, bool replaces);
HRESULT LoadSurface(TextView folder, Surface& out);  // E_FILE_NOT_FOUND if there is none
// Deletes the stored surface, and its folder if that is empty then. S_FALSE if the folder contains no surface.
HRESULT DeleteSurface(TextView folder);

}  // namespace tovi
