// A camera (RPC sensor model) whose results can be checked by hand.
#pragma once

#include "platform/host/rasters/SensorTransform.h"

namespace tovi::test {

// At height 0 the centre of the first pixel lies at 2° east, 49° north, and pixels are 0.001° apart:
//   column = 1000 (longitude - 2) + height / 100,  row = 1000 (49 - latitude).
// `height` is the HEIGHT_OFF of the model. The formulas hold for any value of it.
inline std::vector<String> TiltedCamera(double height = 0) {
  const String noMore = u" 0 0 0 0 0 0 0 0 0 0 0 0 0 0 0 0";
  return {u"LINE_OFF=0",
          FormatString(u"SAMP_OFF=%g", height / 100),
          u"LAT_OFF=49",
          u"LONG_OFF=2",
          FormatString(u"HEIGHT_OFF=%g", height),
          u"LINE_SCALE=1000",
          u"SAMP_SCALE=1000",
          u"LAT_SCALE=1",
          u"LONG_SCALE=1",
          u"HEIGHT_SCALE=1000",
          u"LINE_NUM_COEFF=0 0 -1 0" + noMore,
          u"LINE_DEN_COEFF=1 0 0 0" + noMore,
          u"SAMP_NUM_COEFF=0 1 0 0.01" + noMore,
          u"SAMP_DEN_COEFF=1 0 0 0" + noMore};
}

}  // namespace tovi::test
