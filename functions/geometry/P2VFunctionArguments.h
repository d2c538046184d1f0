// Arguments of the pixel-to-vector function.
#pragma once

#include "platform/pelmora/arguments/TypedArguments.h"

namespace tovi {

inline constexpr Choice shapesOfPixels[] = {{u"Point", toviGeometryPoint}, {u"Polygon", toviGeometryPolygon}};

struct IP2VFunctionArguments : ArgumentsInterface {
  static constexpr GUID iid = "4EB1D1C9-2A37-4B2C-89A7-30E392E64C98"_guid;
  ARGUMENT(IUnknown*, Raster,
           .help =
               u"Each of its valid pixels becomes a feature with the pixel's value. A file like out.gpkg or "
               u"out.geojson holds them.")
  ARGUMENT(toviGeometryType, GeometryType, .fallback = toviGeometryPoint, .choices = shapesOfPixels, .whenAbsent = S_OK,
           .help = u"Whether the feature of a pixel is the point at its centre or the polygon of its outline.")
};

using P2VFunctionArguments = FunctionArguments<IP2VFunctionArguments>;

}  // namespace tovi
