// Files mark a band as the opacity of the others that may be something else: GDAL does so with the fourth band of
// bytes, also where that sees near infrared.
#pragma once

#include "platform/host/rasters/Raster.h"

class GDALDataset;

namespace tovi {

struct MarkedBand {
  enum Kind {
    Opacity,
    Light,
    Empty,  // it tells neither: the image is transparent, or it is black there
  };
  Kind kind = Opacity;
  // The share of pixels that speak for light, where they have decided.
  std::optional<double> variety = {};
};
MarkedBand LookAtMarkedBand(GDALDataset& dataset, int number);  // the first one is 1

// Datasets answer the variety under this name, but do not list it.
inline constexpr const char16_t* c_name_VarietyOfMarkedBand = u"VarietyOfMarkedBand";

// Tiles of one image are judged together: above snow, near infrared is 255 nearly everywhere, as opacity is. Those that
// were taken for something else than all together are opened anew; whether there were any.
bool JudgeTogether(std::span<ComPtr<Raster>> tiles);

}  // namespace tovi
