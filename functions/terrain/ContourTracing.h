// Contours over a surface of heights.
#pragma once

#include "platform/host/pixels/PixelBlock.h"

namespace tovi {

inline constexpr std::int32_t numberedZones = 256;  // after this many zones, numbers start at 1 again

// The levels base + k · interval, for integers k. Zone k reaches from level k (inclusive) to level k + 1.
struct ContourLevels {
  double base = 0, interval = 100;
  std::int32_t nthInBold = 0;  // 0: none

  // Returns the round interval that divides the range into about `count` levels.
  static double ChooseInterval(PixelRange range, std::int32_t count);

  double Height(double k) const { return k * interval + base; }
  double ZoneOf(double height) const;
  double LowestLevelFrom(double height) const;  // the number of the lowest level at or above the height
  bool IsBold(std::int32_t k) const { return nthInBold > 0 && k % nthInBold == 0; }
  // False if the interval is not positive, or so small that level numbers exceed a million.
  bool CanDivide(PixelRange range) const;
};

// For both functions, the surface is one band of doubles that is one pixel larger on each side than the output, because
// a contour may be drawn at an adjacent pixel. Pixels without a line or a zone become invalid.

// Lines become 1, bold lines 2.
void DrawContourLines(const PixelBlock& surface, const ContourLevels& levels, PixelBlock& out);
// Numbers zones from 1, beginning at the lowest level at or above the lowest height, and from 1 again after 256. The
// zone below that level is 0.
void FillContours(const PixelBlock& surface, const ContourLevels& levels, double lowestHeight, PixelBlock& out);

}  // namespace tovi
