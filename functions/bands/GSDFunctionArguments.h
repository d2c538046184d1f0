// Arguments of the GSD function, and what the function answers about single points.
#pragma once

#include "platform/host/rasters/SensorTransform.h"
#include "platform/pelmora/function/TypedArguments.h"

namespace tovi {

struct IGSDFunctionArguments : ArgumentsInterface {
  static constexpr GUID iid = "7C00FE21-67FE-406B-877B-896279506BBE"_guid;
  ARGUMENT(IUnknown*, Raster)
  // The ground of an image with a sensor model, as in IElevationSettings. Other images ignore these five.
  ARGUMENT(IUnknown*, DEM)
  ARGUMENT(double, ConstantZ, .fallback = UndefinedElevation)
  ARGUMENT(double, ZFactor, .fallback = 1, .low = 0)
  ARGUMENT(double, ZOffset)
  ARGUMENT(bool, CorrectGeoid)
  ARGUMENT(bool, Geodetic, .fallback = true)  // metres on the ellipsoid, in place of units of the reader's map
};

struct IGSDFunction : Interface<> {
  static constexpr GUID iid = "78CFE1BD-113A-4F14-941B-DD06388A771A"_guid;
  // The lengths of the pixel at a place on the map, along a row and along a column; empty where the image has no place.
  virtual HRESULT ComputeGSD(IMapPoint* point, VARIANT_BOOL geodetic, WKSPoint* out) = 0;
};

}  // namespace tovi
