// The coefficients of the tasseled cap transformation for the sensors that have them.
#pragma once

#include <span>

#include "platform/host/pixels/PixelType.h"

namespace tovi {

struct TasseledCap {
  struct Component {
    double weights[8];  // of the input's bands, as far as it has them
    double constant = 0;
  };
  std::int32_t bands;  // and the type, of the images that the coefficients are for
  rstPixelType pixelType;
  std::span<const Component> components;  // brightness, greenness, wetness, …
  bool isOfReflectance = false;           // so that they are also for reflectances, however these are packed
};

// Null for a sensor without coefficients.
const TasseledCap* FindTasseledCap(TextView sensor);

}  // namespace tovi
