// Arguments of the label bad bands function.
#pragma once

#include "platform/pelmora/arguments/TypedArguments.h"

namespace tovi {

enum toviLabelBadBandsMethod : std::int32_t {
  toviLabelByID = 0,  // counted from 0
  toviLabelByWavelength = 1,
};
inline constexpr Choice labelBadBandsMethods[] = {{u"BandIDs", toviLabelByID},
                                                  {u"BandWavelengths", toviLabelByWavelength}};

struct ILabelBadBandsFunctionArguments : ArgumentsInterface {
  static constexpr GUID iid = "9AC2CFD8-FC1B-4967-8F71-18623EF5757D"_guid;
  ARGUMENT(IUnknown*, Raster)
  ARGUMENT(toviLabelBadBandsMethod, Method, .choices = labelBadBandsMethods, .whenAbsent = S_OK,
           .help = u"Whether Bands holds numbers of bands or wavelengths.")
  ARGUMENT(String, Bands, .whenAbsent = S_OK, .need = Need::Always,
           .help =
               u"The bad bands, as numbers and ranges like \"0; 5-7\", counted from 0, or as wavelengths in the unit "
               u"that the image states them in.")
};

}  // namespace tovi
