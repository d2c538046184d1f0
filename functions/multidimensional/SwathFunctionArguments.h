// Arguments of the swath function.
#pragma once

#include "platform/pelmora/arguments/TypedArguments.h"

namespace tovi {

enum toviSwathMethod : std::int32_t {
  toviSwathNearest = 0,
  toviSwathBilinear = 1,  // between the four cells around a pixel
  toviSwathLinear = 2,    // on a surface of triangles
  toviSwathNaturalNeighbor = 3,
  toviSwathInverseDistance = 4,
};
inline constexpr Choice swathMethods[] = {
    {u"Nearest", toviSwathNearest},
    {u"Bilinear", toviSwathBilinear},
    {u"Linear", toviSwathLinear},
    {u"NaturalNeighbor", toviSwathNaturalNeighbor},
    {u"InverseDistance", toviSwathInverseDistance},
    {u"InverseDistanceWeighted", 5},  // the same method as InverseDistance
};

struct ISwathFunctionArguments : ArgumentsInterface {
  static constexpr GUID iid = "A4F356C3-AC77-410C-B9BB-BA49EABC0B4B"_guid;
  ARGUMENT(IUnknown*, Raster, .resolves = false,
           .help = u"Variable whose cells have longitudes and latitudes of their own, or a file with such variables.")
  ARGUMENT(toviSwathMethod, InterpolationMethod, .choices = swathMethods, .putsAny = true,
           .help = u"How a pixel gets its value from the cells around it.")
  ARGUMENT_ROW(Variant, RasterInfo, .kind = ArgumentKind::RasterInfo,
               .form =
                   uR"({"dx": 0.1, "dy": 0.1, "extent": {"xmin": 6, "ymin": 46, "xmax": 9, "ymax": 48, )"
                   uR"("spatialReference": {"wkid": 4326}}})",
               .help =
                   u"Extent and cell size of the output in degrees, or a raster that has them; missing: they follow "
                   u"from where the cells lie.")
  ARGUMENT_GET(IRasterInfo*, get_RasterInfo, RasterInfo)
  ARGUMENT_PUT(IUnknown*, put_RasterInfo, RasterInfo)
  ARGUMENT_ROW(
      String, VariableName, .resolves = false,
      .help = u"Which variable of a file is shown; missing: the first one whose cells have longitudes and latitudes.")
  ARGUMENT_ROW(bool, Reopen, .fallback = 1, .resolves = false,
               .help = u"Reads the file anew; false uses the raster that was handed over.")
};

}  // namespace tovi
