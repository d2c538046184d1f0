// Files mark a band as the opacity of the others that may be something else: GDAL does so with the fourth band of
// bytes, also where that sees near infrared.
#pragma once

class GDALDataset;

namespace tovi {

enum class MarkedBand {
  Opacity,
  Light,
  Empty,  // it tells neither: the image is transparent, or it is black there
};
MarkedBand LookAtMarkedBand(GDALDataset& dataset, int number);  // the first one is 1

}  // namespace tovi
