// Files may mark a band as the opacity of the others although it is something else: GDAL does so with the fourth band
// of bytes, even if it shows near infrared.
#pragma once

#include "platform/host/rasters/Raster.h"

class GDALDataset;

namespace tovi {

struct MarkedBand {
  enum Kind {
    Opacity,
    Light,
    Empty,  // undecided: the image is transparent, or black there
  };
  Kind kind = Opacity;
  // The share of pixels that indicate light, if that was decisive.
  std::optional<double> variety = {};
};
MarkedBand LookAtMarkedBand(GDALDataset& dataset, int number);  // counted from 1

// Datasets return the variety under this name, but do not list it.
inline constexpr const char16_t* c_name_VarietyOfMarkedBand = u"VarietyOfMarkedBand";

// Inspects tiles of one image together: above snow, near infrared is 255 nearly everywhere, like opacity. Opens tiles
// again that were judged differently, and returns whether there were any.
bool JudgeTogether(std::span<ComPtr<Raster>> tiles);

}  // namespace tovi
