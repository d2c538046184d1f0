// Arguments of the swath function.
#pragma once

#include "platform/toolkit/arguments/TypedArguments.h"

namespace tovi {

// Defines what a caller can set on the swath function: the source, the way of interpolating, the
// output grid and how a file is read. The table of names supplies the choices of the
// InterpolationMethod argument, and its numbers are those of the enumeration except for one alias.
enum toviSwathMethod : std::int32_t {
  toviSwathNearest = 0,
  toviSwathBilinear = 1,  // between the four cells around a pixel
  toviSwathLinear = 2,    // on a surface of triangles
  toviSwathNaturalNeighbor = 3,
  toviSwathInverseDistance = 4,
};
// The alias has its own number, 5, without an enumerator. The fixed underlying type makes 5 a
// valid toviSwathMethod, but a comparison with toviSwathInverseDistance (4) alone does not match
// it.
inline constexpr Choice swathMethods[] = {
    {u"Nearest", toviSwathNearest},
    {u"Bilinear", toviSwathBilinear},
    {u"Linear", toviSwathLinear},
    {u"NaturalNeighbor", toviSwathNaturalNeighbor},
    {u"InverseDistance", toviSwathInverseDistance},
    {u"InverseDistanceWeighted", 5},  // the same method as InverseDistance
};

// RasterInfo is held as a Variant because it can be a description or a raster, so its accessors
// are declared separately: the getter hands out IRasterInfo, while the setter takes any IUnknown.
struct ISwathFunctionArguments : ArgumentsInterface {
  static constexpr GUID iid = "A4F356C3-AC77-410C-B9BB-BA49EABC0B4B"_guid;
  ARGUMENT(IUnknown*, Raster, .acceptsCatalogFields = false,
           .help = u"A variable whose cells have their own longitudes and latitudes, or a file with such variables.")
  ARGUMENT(toviSwathMethod, InterpolationMethod, .choices = swathMethods, .settersAcceptAnyNumber = true,
           .help = u"The interpolation method.")
  ARGUMENT_WITHOUT_ACCESSORS(
      Variant, RasterInfo, .kind = ArgumentKind::RasterInfo,
      .form =
          uR"({"dx": 0.1, "dy": 0.1, "extent": {"xmin": 6, "ymin": 46, "xmax": 9, "ymax": 48, )"
          uR"("spatialReference": {"wkid": 4326}}})",
      .help =
          u"The extent and cell size of the output in degrees, or a raster that has them. Default: they "
          u"follow from the cells of the swath.")
  ARGUMENT_GET(IRasterInfo*, get_RasterInfo, RasterInfo)
  ARGUMENT_PUT(IUnknown*, put_RasterInfo, RasterInfo)
  ARGUMENT_WITHOUT_ACCESSORS(
      String, VariableName, .acceptsCatalogFields = false,
      .help = u"The variable to read. Default: the first one whose cells have longitudes and latitudes.")
  ARGUMENT_WITHOUT_ACCESSORS(bool, Reopen, .fallback = 1, .acceptsCatalogFields = false,
                             .help = u"Whether the file is opened again. Otherwise, the given raster is used.")
};

}  // namespace tovi
