// How the pixels of a band lie. If nothing is declared, this tells whether they may be interpolated and averaged.
#pragma once

namespace tovi {

enum class PixelPattern {
  Smooth,     // like heights and images: both make sense
  Scattered,  // whole numbers that jump from cell to cell, like counts and years: not interpolated
  Mask,       // 0 and 1: not interpolated, and only averaged in formulas like P * M
  Classes,    // whole numbers in patches, any other two numbers, or one beside NoData: neither
};

}  // namespace tovi
