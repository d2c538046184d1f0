// Arguments of the GSD function, and its interface for single points.
#pragma once

#include "platform/host/rasters/SensorTransform.h"
#include "platform/toolkit/binding/SensorImages.h"

namespace tovi {

struct IGSDFunctionArguments : ArgumentsInterface {
  static constexpr GUID iid = "7C00FE21-67FE-406B-877B-896279506BBE"_guid;
  ARGUMENT(IUnknown*, Raster, .help = u"The image whose pixel size is measured.")
  // These five only apply to an image with a sensor model.
  ARGUMENT(IUnknown*, DEM, .need = Need::Never, .help = u"A DEM of the ground, for an image with a sensor model.")
  ARGUMENT(double, ConstantZ, .fallback = UndefinedElevation, .helpOmitsDefault = true,
           .help = u"The height of the ground where the DEM has no value. Default: the height in the sensor model.")
  ARGUMENT(double, ZFactor, .fallback = 1, .low = 0,
           .help = u"Factor that converts the heights to metres. 1 converts them from the unit that the DEM states.")
  ARGUMENT(double, ZOffset, .help = u"Number that is added to the heights, in metres.")
  ARGUMENT(bool, CorrectGeoid, .helpOmitsDefault = true, .help = helpOfCorrectGeoid)
  ARGUMENT(bool, Geodetic, .fallback = true,
           .help = u"Whether lengths are measured in metres on the ellipsoid, instead of in map units.")
};

struct IGSDFunction : Interface<> {
  static constexpr GUID iid = "78CFE1BD-113A-4F14-941B-DD06388A771A"_guid;
  // Returns the size of the pixel at a place on the map, along its row and its column: in metres if `geodetic`, else in
  // the unit of the point's spatial reference. Empty outside the image.
  virtual HRESULT ComputeGSD(IMapPoint* point, VARIANT_BOOL geodetic, WKSPoint* out) = 0;
};

}  // namespace tovi
