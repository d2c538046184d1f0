// A surface of triangles as an object that hosts are handed, and as a file.
#pragma once

#include "platform/host/geometry/Geometry.h"
#include "platform/pelmora/kernels/Triangulation.h"

namespace tovi {

// Places without a surface answer NaN and S_OK.
struct ITriangulationSurface : Interface<> {
  static constexpr GUID iid = "23FFD401-973F-11D5-8111-00C04FA0ADF8"_guid;
  virtual HRESULT GetNaturalValue(double x, double y, double* out) = 0;
  virtual HRESULT Save(const char16_t* folder, const VARIANT& replaces) = 0;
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
  ComPtr<IGeometry> area;  // a polygon outside of which there is no surface; null for no limit
  WKSEnvelope extent;      // whose points it has
  ComPtr<ISpatialReference> reference;
  String source;  // tells the points from others; may be empty
};
// An object over the surface, which nobody changes any more.
ComPtr<ITriangulationSurface> MakeSurfaceObject(std::shared_ptr<const Surface> surface);

// A stored surface is a folder with one file. Saving replaces an earlier one when it is complete; it fails where that
// is not wanted.
HRESULT SaveSurface(const Surface& surface, TextView folder, bool replaces);
HRESULT LoadSurface(TextView folder, Surface& out);  // E_FILE_NOT_FOUND when there is none
// Removes the stored surface, and its folder when nothing else is in it. S_FALSE for a folder that holds no surface.
HRESULT DeleteSurface(TextView folder);

}  // namespace tovi
