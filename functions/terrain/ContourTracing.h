// Contours over a surface of heights.
#pragma once

#include "platform/host/pixels/PixelBlock.h"

namespace tovi {

inline constexpr std::int32_t numberedZones = 256;  // the next one is 1 again

// The levels base + k · interval, for whole numbers k. A height belongs to the zone above the highest level that it
// reaches, and the zone has that level's number.
struct ContourLevels {
  double base = 0, interval = 100;
  std::int32_t nthInBold = 0;  // 0: none

  // The interval that puts about `count` levels into a range, out of a list of round ones.
  static double ChooseInterval(PixelRange range, std::int32_t count);

  double Height(double k) const { return k * interval + base; }
  double ZoneOf(double height) const;
  double FirstFrom(double height) const;  // the number of the lowest level that is not below it
  bool IsBold(std::int32_t k) const { return nthInBold > 0 && k % nthInBold == 0; }
  // False when the interval is no distance, or so short that nobody can mean it.
  bool CanDivide(PixelRange range) const;
};

// The surface is one band of doubles that is one pixel larger on each side than the output: contours show at a pixel or
// beside it. What carries no contour becomes invalid.

// Lines become 1, bold lines 2.
void DrawContourLines(const PixelBlock& surface, const ContourLevels& levels, PixelBlock& out);
// Zones are counted from 1 at the lowest level above the lowest height, and from 1 again after 256; all below that
// level are 0.
void FillContours(const PixelBlock& surface, const ContourLevels& levels, double lowestHeight, PixelBlock& out);

}  // namespace tovi
