// Arguments of the geometric function, and its interface for hosts.
#pragma once

#include "platform/host/rasters/SensorTransform.h"
#include "platform/pelmora/binding/SensorImages.h"

namespace tovi {

struct IGeometricFunction : Interface<> {
  static constexpr GUID iid = "381ACE7D-B284-4494-BC7A-0DDCFE466F24"_guid;
  // Like in IRasterFunctionImpl. True if the function rectifies the pixels, false if its readers do.
  virtual HRESULT get_Resampling(std::int16_t* out) = 0;
  virtual HRESULT put_Resampling(std::int16_t value) = 0;
};

struct IGeometricFunctionArguments : ArgumentsInterface {
  static constexpr GUID iid = "EE17FF50-4762-46B4-A1D0-E111FD7FFDE1"_guid;
  ARGUMENT(IUnknown*, Raster,
           .help =
               u"An image that knows where its pixels lie: by a sensor or camera model, by control points, or by "
               u"GeodataXform.")
  ARGUMENT(IUnknown*, DEM, .need = Need::Never,
           .help = u"Heights of the ground, over which an image with a sensor model is rectified.")
  ARGUMENT(
      double, ConstantZ, .fallback = UndefinedElevation, .isUnset = true,
      .help =
          u"Height of the ground where the DEM has none; missing: the height that the image's sensor model assumes.")
  ARGUMENT(double, ZFactor, .fallback = 1, .low = 0,
           .help = u"Multiplies the heights, to bring them into metres; 1 does so by the unit that the DEM states.")
  ARGUMENT(double, ZOffset, .help = u"Metres that are added to the heights after ZFactor.")
  ARGUMENT(bool, CorrectGeoid, .isUnset = true, .help = helpOfCorrectGeoid)
  ARGUMENT(IGeodataXform*, GeodataXform, .kind = ArgumentKind::Transforms, .alias = u"GeodataTransforms",
           .resolves = false,
           .help =
               u"Transform from the image's pixels to the map, in place of the image's own transform. Its nativePoints "
               u"count from the centre of the upper left pixel: (10, -5) is ten pixels to the right and five down.")
  ARGUMENT(bool, AppendGeodataXform, .resolves = false, .onlyWith = {u"GeodataXform"},
           .help = u"Applies GeodataXform after the image's own transform, instead of in its place.")
};
struct IGeometricFunctionArguments2 : Interface<IGeometricFunctionArguments> {
  static constexpr GUID iid = "45B67479-E8E7-4C2F-B304-5A6FB0022D2E"_guid;
  ARGUMENT(double, XCellsize, .fallback = -1, .low = 0, .resolves = false, .onlyWith = {u"YCellsize"},
           .help =
               u"Width of the output's cells in map units, given together with YCellsize; 0 takes the size that the "
               u"image's pixels have on the map.")
  ARGUMENT(double, YCellsize, .fallback = -1, .low = 0, .resolves = false, .onlyWith = {u"XCellsize"},
           .help =
               u"Height of the output's cells in map units, given together with XCellsize; 0 takes the size that the "
               u"image's pixels have on the map.")
};
struct IGeometricFunctionArguments3 : Interface<IGeometricFunctionArguments2> {
  static constexpr GUID iid = "0BF7B302-84CD-430C-8E9A-902A2CE9C3D7"_guid;
  ARGUMENT(double, MinimumZ, .fallback = UndefinedElevation, .resolves = false, .isUnset = true,
           .help = u"Lowest height of the ground in metres; lower ones are raised to it.")
  ARGUMENT(double, MaximumZ, .fallback = UndefinedElevation, .resolves = false, .isUnset = true,
           .help = u"Greatest height of the ground in metres; greater ones are lowered to it.")
  ARGUMENT(double, Tolerance,
           .help =
               u"By how many pixels of the image places may be off, which makes reading faster; 0 computes each place "
               u"exactly.")
  ARGUMENT_ROW(bool, UseDEM, .fallback = 1, .resolves = false,
               .help = u"False ignores the DEM; a raster that is given here takes its place.")
  ARGUMENT_ROW(IEnvelope*, Extent, .resolves = false, .help = u"Area that the output covers; missing: the whole image.")
  ARGUMENT_ROW(
      bool, asxy, .resolves = false,
      .help = u"Gives the image's own x and y coordinates under each pixel as two bands, in place of its values.")
};

}  // namespace tovi
