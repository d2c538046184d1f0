// How the pixels of a band lie. If its file declares nothing, this tells whether they may be interpolated and averaged.
#pragma once

namespace tovi {

enum class PixelPattern {
  Smooth,     // like heights and images: both make sense
  Scattered,  // whole numbers that do not tell which lie between them, like counts and years: not interpolated
  Mask,       // 0 and one other number: not interpolated, and averaged only to fractions
  Classes,    // whole numbers in patches, and two numbers without 0: neither
};

}  // namespace tovi
