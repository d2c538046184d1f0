// Arguments of the masking of radar images.
#pragma once

#include "functions/radar/RadarFunction.h"
#include "platform/host/rasters/GeometryClipFilter.h"
#include "platform/host/tables/Table.h"

namespace tovi {

// The text names the side of the polygons whose pixels are masked, so Outside keeps the pixels
// within them and Inside keeps the rest.
inline constexpr Choice maskedSides[] = {{u"Outside", toviClippingOutside}, {u"Inside", toviClippingInside}};

// Land is told from sea by the heights of DEM unless PolygonFeatureClass supplies areas to use in
// its place. ClippingType is tied to that table through onlyWith, and falls back to
// toviClippingOutside.
struct ISARMaskingFunctionArguments : ArgumentsInterface {
  static constexpr GUID iid = "86E43BE4-6176-4B08-A806-EA06EE1600E5"_guid;
  ARGUMENT(IUnknown*, Raster)
  ARGUMENT(IUnknown*, DEM, .need = Need::Depends,
           .help = u"Heights of the ground in metres, which tell land from sea and where the image lies.")
  ARGUMENT(bool, CorrectGeoid, .isUnset = true, .help = helpOfCorrectGeoid)
  ARGUMENT(ITable*, PolygonFeatureClass, .alias = u"Table", .resolves = false,
           .help = u"Polygons that take the place of the land.")
  ARGUMENT(toviClippingType, ClippingType, .fallback = toviClippingOutside, .choices = maskedSides, .putsAny = true,
           .whenAbsent = S_OK, .onlyWith = {u"PolygonFeatureClass"},
           .help = u"Whether pixels outside or inside the areas of PolygonFeatureClass are masked.")
};

}  // namespace tovi
