// Arguments of the masking of radar images.
#pragma once

#include "functions/radar/RadarFunction.h"
#include "platform/host/rasters/GeometryClipFilter.h"

namespace tovi {

inline constexpr Choice maskedSides[] = {{u"Outside", toviClippingOutside}, {u"Inside", toviClippingInside}};

struct ISARMaskingFunctionArguments : ArgumentsInterface {
  static constexpr GUID iid = "86E43BE4-6176-4B08-A806-EA06EE1600E5"_guid;
  ARGUMENT(IUnknown*, Raster)
  ARGUMENT(IUnknown*, DEM)      // land and sea; it also tells where the image lies
  ARGUMENT(bool, CorrectGeoid)  // its heights are above sea level
  ARGUMENT(ITable*, PolygonFeatureClass, .alias = u"Table", .resolves = false)  // areas in place of the land
  ARGUMENT(toviClippingType, ClippingType, .fallback = toviClippingOutside, .choices = maskedSides, .putsAny = true,
           .whenAbsent = S_OK)  // what is masked of them
};

}  // namespace tovi
