// Arguments of the vector field function.
#pragma once

#include "platform/pelmora/arguments/TypedArguments.h"
#include "platform/vorlish/Names.h"

namespace tovi {

// Declares what a caller can set for a function that takes a vector field from two rasters, as U
// and V or as magnitude and direction. The choices and texts come first because the arguments
// below refer to them. One direction has a different number in each system: 30 degrees Geographic
// is 60 Arithmetic, as both add up to 90, apart from full turns. The fixed underlying type lets
// the enum hold any 32-bit number, which unnamed values need.
enum toviAngleReferenceSystem : std::int32_t {
  toviAngleGeographic = 0,  // degrees from V towards U, like a compass; other numbers too
  toviAngleArithmetic = 1,  // degrees from U towards V
};
inline constexpr Choice angleReferenceSystems[] = {{u"Geographic", toviAngleGeographic},
                                                   {u"Arithmetic", toviAngleArithmetic}};

// InputDataType and OutputDataType share this list, so a text added here is offered for both.
inline constexpr const char16_t* vectorDataTypes[] = {c_value_Vector_UV, c_value_Vector_MagDir};

struct IVectorFieldFunctionArguments : ArgumentsInterface {
  static constexpr GUID iid = "ABA79741-1401-4508-A1C9-5C3B0F05E161"_guid;
  ARGUMENT(IUnknown*, Raster1, .alias = u"Raster",
           .help = u"The part towards the east (U), or the magnitude; of several bands the first.")
  ARGUMENT(
      IUnknown*, Raster2,
      .help =
          u"The part towards the north (V), or the direction in degrees; of a file with both parts the second band.")
  ARGUMENT(String, InputDataType, .texts = vectorDataTypes,
           .help = u"Whether the rasters hold U and V or magnitude and direction; missing: as they say themselves.")
  ARGUMENT(String, OutputDataType, .texts = vectorDataTypes,
           .help = u"Whether the output holds U and V or magnitude and direction; missing: what the input holds.")
  ARGUMENT(
      toviAngleReferenceSystem, AngleReferenceSystem, .choices = angleReferenceSystems, .putsAny = true,
      .whenAbsent = S_OK,
      .help =
          u"Input directions count clockwise from north (Geographic) or counter-clockwise from east (Arithmetic); "
          u"computed ones always from north, from -90 to 270. North is the way up the raster, which on many maps is "
          u"not quite that to the pole.")
};

}  // namespace tovi
