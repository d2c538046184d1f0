// Arguments of the geometric function.
#pragma once

#include "platform/host/rasters/SensorTransform.h"
#include "platform/pelmora/function/TypedArguments.h"

namespace tovi {

struct IGeometricFunctionArguments : ArgumentsInterface {
  static constexpr GUID iid = "EE17FF50-4762-46B4-A1D0-E111FD7FFDE1"_guid;
  ARGUMENT(IUnknown*, Raster)
  // For sensor models: the ground lies at Z × factor + offset, with Z from the DEM, or else constant.
  ARGUMENT(IUnknown*, DEM)
  ARGUMENT(double, ConstantZ, .fallback = UndefinedElevation)
  ARGUMENT(double, ZFactor, .fallback = 1, .low = 0)
  ARGUMENT(double, ZOffset)
  ARGUMENT(bool, CorrectGeoid)  // those heights are above sea level
  // It replaces the raster's own transform, or is appended to it.
  ARGUMENT(IGeodataXform*, GeodataXform, .kind = ArgumentKind::Transforms, .alias = u"GeodataTransforms",
           .resolves = false)
  ARGUMENT(bool, AppendGeodataXform, .resolves = false)
};
struct IGeometricFunctionArguments2 : Interface<IGeometricFunctionArguments> {
  static constexpr GUID iid = "45B67479-E8E7-4C2F-B304-5A6FB0022D2E"_guid;
  // Both or none. With a 0 they are those of the input's pixels on the map.
  ARGUMENT(double, XCellsize, .fallback = -1, .low = 0, .resolves = false)
  ARGUMENT(double, YCellsize, .fallback = -1, .low = 0, .resolves = false)
};
struct IGeometricFunctionArguments3 : Interface<IGeometricFunctionArguments2> {
  static constexpr GUID iid = "0BF7B302-84CD-430C-8E9A-902A2CE9C3D7"_guid;
  ARGUMENT(double, MinimumZ, .fallback = UndefinedElevation, .resolves = false)
  ARGUMENT(double, MaximumZ, .fallback = UndefinedElevation, .resolves = false)
  ARGUMENT(double, Tolerance)  // by how many of the input's pixels places may be off, for speed
  ARGUMENT_ROW(bool, UseDEM, .fallback = 1, .resolves = false)  // or a raster, which then is the DEM
  ARGUMENT_ROW(IEnvelope*, Extent, .resolves = false)
  ARGUMENT_ROW(bool, asxy, .resolves = false)  // the output is not the pixels, but their native x and y
};

}  // namespace tovi
