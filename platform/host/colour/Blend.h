// Interpolates between two colours.
#pragma once

#include "platform/host/colour/Colour.h"

namespace tovi {

enum toviRampAlgorithm : std::int32_t {
  toviRGBAlgorithm = 0,     // linear in red, green and blue
  toviCIELabAlgorithm = 1,  // linear in CIELab, where equal steps look about equal
  toviLabLChAlgorithm = 2,  // linear in lightness and chroma, with the shorter way around the hue circle
};

// One section of a ramp.
struct RampPart {
  ColourEntry from = MakeEntry(0, 0, 0), to = MakeEntry(0, 0, 0);
  toviRampAlgorithm algorithm = toviRGBAlgorithm;
  double proportion = 1;  // length, relative to that of the other parts
};

// Appends `count` colours at equal steps, including both ends. A single colour is the first end.
void AppendBlend(const RampPart& part, std::int32_t count, std::vector<ColourEntry>& colours);

}  // namespace tovi
