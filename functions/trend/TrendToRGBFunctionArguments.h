// Arguments of the function that shows trends in colour.
#pragma once

#include "platform/pelmora/arguments/TypedArguments.h"

namespace tovi {

// ModelType holds one of these numbers, and HSV below depends on the second.
enum toviTrendModelType : std::int32_t { toviTrendModelTrend = 0, toviTrendModelHarmonic = 1 };
// ModelType takes its choices from this table, so a value added to the enum needs a row here to be
// among them.
inline constexpr Choice trendModelTypes[] = {{u"Trend", toviTrendModelTrend}, {u"Harmonic", toviTrendModelHarmonic}};

// HSV is tied to ModelType: it goes with toviTrendModelHarmonic, 1, and not with
// toviTrendModelTrend, 0, since only the harmonic result is described by hue and saturation.
struct ITrendToRGBFunctionArguments : ArgumentsInterface {
  static constexpr GUID iid = "956C8EDB-09F9-46DE-9009-4A11B36A8B1B"_guid;
  ARGUMENT(IUnknown*, Raster, .help = u"Trends as the trend analysis gives them, or the output of CCDC.")
  ARGUMENT(toviTrendModelType, ModelType, .choices = trendModelTypes, .putsAny = true, .resolves = false,
           .whenAbsent = S_OK,
           .help =
               u"Trend shows how much pixels rise and fall; Harmonic shows strength and time of the first wave as "
               u"saturation and hue, with the strongest one in full colour.")
  ARGUMENT_ROW(bool, HSV, .onlyWith = {u"ModelType", {toviTrendModelHarmonic}},
               .help = u"Whether to give hue, saturation and value themselves, in place of red, green and blue.")
};

}  // namespace tovi
