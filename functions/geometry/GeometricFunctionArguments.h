// Arguments of the geometric function, and its interface for hosts.
#pragma once

#include "platform/host/rasters/SensorTransform.h"
#include "platform/toolkit/binding/SensorImages.h"

namespace tovi {

struct IGeometricFunction : Interface<> {
  static constexpr GUID iid = "381ACE7D-B284-4494-BC7A-0DDCFE466F24"_guid;
  // As in IRasterFunctionImpl: true if the function rectifies the pixels, false if its readers do.
  virtual HRESULT get_Resampling(std::int16_t* out) = 0;
  virtual HRESULT put_Resampling(std::int16_t value) = 0;
};

struct IGeometricFunctionArguments : ArgumentsInterface {
  static constexpr GUID iid = "EE17FF50-4762-46B4-A1D0-E111FD7FFDE1"_guid;
  ARGUMENT(IUnknown*, Raster,
           .help = u"An image with a sensor or camera model, with ground control points, or with GeodataXform.")
  ARGUMENT(IUnknown*, DEM, .need = Need::Never,
           .help = u"A DEM for the orthorectification of an image with a sensor model.")
  ARGUMENT(double, ConstantZ, .fallback = UndefinedElevation, .helpOmitsDefault = true,
           .help = u"The height of the ground where the DEM has no value. Default: the height in the sensor model.")
  ARGUMENT(double, ZFactor, .fallback = 1, .low = 0,
           .help = u"Factor that converts the heights to metres. 1 converts them from the unit that the DEM states.")
  ARGUMENT(double, ZOffset, .help = u"Number that is added to the heights after ZFactor, in metres.")
  ARGUMENT(bool, CorrectGeoid, .helpOmitsDefault = true, .help = helpOfCorrectGeoid)
  ARGUMENT(IGeodataXform*, GeodataXform, .kind = ArgumentKind::Transforms, .alias = u"GeodataTransforms",
           .acceptsCatalogFields = false,
           .help =
               u"The transform from pixels to map coordinates, instead of the image's own. Its nativePoints count from "
               u"the centre of the upper left pixel: (10, -5) is ten pixels to the right and five down.")
  ARGUMENT(bool, AppendGeodataXform, .acceptsCatalogFields = false, .onlyWith = {u"GeodataXform"},
           .help = u"Whether GeodataXform is applied after the image's own transform, instead of replacing it.")
};
struct IGeometricFunctionArguments2 : Interface<IGeometricFunctionArguments> {
  static constexpr GUID iid = "45B67479-E8E7-4C2F-B304-5A6FB0022D2E"_guid;
  static constexpr bool onlyRastersAcceptCatalogFields = true;
  // With negative sizes, the default, the whole image keeps its numbers of columns and rows.
  ARGUMENT(double, XCellsize, .fallback = -1, .low = 0, .onlyWith = {u"YCellsize"},
           .help = u"The cell width of the output, in map units. 0 is the size of the image's pixels on the map.")
  ARGUMENT(double, YCellsize, .fallback = -1, .low = 0, .onlyWith = {u"XCellsize"},
           .help = u"The cell height of the output, in map units. 0 is the size of the image's pixels on the map.")
};
struct IGeometricFunctionArguments3 : Interface<IGeometricFunctionArguments2> {
  static constexpr GUID iid = "0BF7B302-84CD-430C-8E9A-902A2CE9C3D7"_guid;
  static constexpr bool onlyRastersAcceptCatalogFields = false;  // unlike those of the parent
  ARGUMENT(double, MinimumZ, .fallback = UndefinedElevation, .acceptsCatalogFields = false, .helpOmitsDefault = true,
           .help = u"The lowest height of the ground, in metres. Lower heights are raised to it.")
  ARGUMENT(double, MaximumZ, .fallback = UndefinedElevation, .acceptsCatalogFields = false, .helpOmitsDefault = true,
           .help = u"The greatest height of the ground, in metres. Greater heights are lowered to it.")
  ARGUMENT(
      double, Tolerance,
      .help = u"The tolerance of positions, in pixels. Larger numbers are faster; 0 computes each position exactly.")
  ARGUMENT_WITHOUT_ACCESSORS(bool, UseDEM, .fallback = 1, .acceptsCatalogFields = false,
                             .help = u"Whether DEM is used. A raster in this argument is used instead of DEM.")
  ARGUMENT_WITHOUT_ACCESSORS(IEnvelope*, Extent, .acceptsCatalogFields = false,
                             .help = u"The extent of the output. Default: the whole image.")
  ARGUMENT_WITHOUT_ACCESSORS(
      bool, asxy, .acceptsCatalogFields = false,
      .help = u"Whether the output has two bands with the x and y coordinates in the image, instead of its values.")
};

}  // namespace tovi
