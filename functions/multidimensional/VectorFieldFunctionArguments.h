// Arguments of the vector field function.
#pragma once

#include "platform/pelmora/function/TypedArguments.h"
#include "platform/vorlish/Names.h"

namespace tovi {

enum toviAngleReferenceSystem : std::int32_t {
  toviAngleGeographic = 0,  // degrees from V towards U, like a compass; other numbers too
  toviAngleArithmetic = 1,  // degrees from U towards V
};
inline constexpr Choice angleReferenceSystems[] = {{u"Geographic", toviAngleGeographic},
                                                   {u"Arithmetic", toviAngleArithmetic}};

inline constexpr const char16_t* vectorDataTypes[] = {c_value_Vector_UV, c_value_Vector_MagDir};

struct IVectorFieldFunctionArguments : ArgumentsInterface {
  static constexpr GUID iid = "ABA79741-1401-4508-A1C9-5C3B0F05E161"_guid;
  ARGUMENT(IUnknown*, Raster1, .alias = u"Raster")
  ARGUMENT(IUnknown*, Raster2)
  ARGUMENT(String, InputDataType, .texts = vectorDataTypes)   // absent: as the rasters say themselves
  ARGUMENT(String, OutputDataType, .texts = vectorDataTypes)  // absent: the input's
  // Of the input's directions. Those that are computed are always geographic.
  ARGUMENT(toviAngleReferenceSystem, AngleReferenceSystem, .choices = angleReferenceSystems, .putsAny = true,
           .whenAbsent = S_OK)
};

}  // namespace tovi
