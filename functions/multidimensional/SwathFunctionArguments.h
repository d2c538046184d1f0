// Arguments of the swath function.
#pragma once

#include "platform/pelmora/function/RasterInfo.h"
#include "platform/pelmora/function/TypedArguments.h"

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
    {u"InverseDistanceWeighted", 5},  // the same
};

struct ISwathFunctionArguments : ArgumentsInterface {
  static constexpr GUID iid = "A4F356C3-AC77-410C-B9BB-BA49EABC0B4B"_guid;
  ARGUMENT(IUnknown*, Raster, .resolves = false)  // a variable, or a file that has some
  ARGUMENT(toviSwathMethod, InterpolationMethod, .choices = swathMethods, .putsAny = true)
  // Of the output: its cell size, its extent, or both; or a raster that is like it.
  ARGUMENT_ROW(Variant, RasterInfo, .kind = ArgumentKind::RasterInfo)
  ARGUMENT_GET(IRasterInfo*, get_RasterInfo, RasterInfo)
  ARGUMENT_PUT(IUnknown*, put_RasterInfo, RasterInfo)
  ARGUMENT_ROW(String, VariableName, .resolves = false, .inJson = false)  // of a file with several
  // False: the raster that is handed over is read, and not the numbers that its file holds now.
  ARGUMENT_ROW(bool, Reopen, .fallback = 1, .resolves = false, .inJson = false)
};

}  // namespace tovi
