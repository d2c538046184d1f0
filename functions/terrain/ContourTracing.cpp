#include "functions/terrain/ContourTracing.h"

#include "platform/parallel/Threads.h"

namespace tovi {
namespace {

constexpr std::int32_t noZone = std::numeric_limits<std::int32_t>::min();
constexpr std::int16_t noValue = -1, thinLine = 1, boldLine = 2;

// Returns the zone of each pixel of the surface; noZone if the pixel is invalid.
std::vector<std::int32_t> FindZones(const PixelBlock& surface, const ContourLevels& levels) {
  std::vector<std::int32_t> zones(static_cast<std::size_t>(surface.Count()));
  const BitMask mask = surface.Mask(0);
  const double* heights = surface.Pixels<double>(0);
  const std::int64_t width = surface.Width();
  ParallelRows(surface, [&](std::int32_t first, std::int32_t end) {
    for (std::int64_t i = first * width; i < end * width; ++i) {
      const double zone = levels.ZoneOf(heights[i]);
      const bool found = std::fabs(zone) < std::numeric_limits<std::int32_t>::max() && mask.IsValid(i);
      zones[static_cast<std::size_t>(i)] = found ? static_cast<std::int32_t>(zone) : noZone;
    }
  });
  return zones;
}

void Write(const std::vector<std::int16_t>& values, PixelBlock& out) {
  out.Clear();
  BitMask mask = out.Mask(0);
  VisitPixelType(out.Type(), [&](auto tag) {
    auto* pixels = out.Pixels<decltype(tag)>(0);
    for (std::size_t i = 0; i < values.size(); ++i) {
      if (values[i] == noValue) continue;
      pixels[i] = static_cast<decltype(tag)>(values[i]);
      mask.SetValid(static_cast<std::int64_t>(i));
    }
  });
}

// The values of a pixel and its right and lower neighbours, if a contour passes between them.
struct Marks {
  std::int16_t here = noValue, right = noValue, below = noValue;
};

// Returns the lowest and the highest zone of a pixel and its right and lower neighbours. `below` is the offset of the
// lower one.
std::pair<std::int32_t, std::int32_t> ZonesAround(const std::int32_t* zone, std::ptrdiff_t below) {
  const auto at = [&](std::ptrdiff_t neighbour) { return zone[neighbour] == noZone ? *zone : zone[neighbour]; };
  return std::minmax({*zone, at(1), at(below)});
}

Marks Trace(const ContourLevels& levels, const double* height, const std::int32_t* zone, std::ptrdiff_t below) {
  Marks marks;
  const auto [low, high] = ZonesAround(zone, below);
  if (*zone == noZone || low == high) return marks;

  // If several levels lie between these zones, level k is drawn, which is nearest to the pixel's height.
  std::int32_t k = high;
  if (low < high - 1) {
    k = std::min(*zone, high - 1);
    const double down = std::fabs(*height - levels.Height(k)), up = std::fabs(*height - levels.Height(k + 1));
    // Level `low` is below all three heights, unless the pixel lies exactly on it.
    if (down > up || (k == low && down > 0)) ++k;
  }
  const double level = levels.Height(k), distance = std::fabs(*height - level);
  const auto cross = [&](std::ptrdiff_t neighbour, std::int16_t& there) {
    if (zone[neighbour] == noZone) return;
    const double other = height[neighbour];
    if (!(*height >= level && level > other) && !(*height <= level && level < other)) return;
    if (levels.IsBold(k)) marks.here = there = boldLine;  // two pixels wide
    else if (std::fabs(other - level) >= distance) marks.here = thinLine;
    else there = thinLine;
  };
  cross(1, marks.right);
  cross(below, marks.below);
  return marks;
}

}  // namespace

double ContourLevels::ChooseInterval(PixelRange range, std::int32_t count) {
  constexpr double intervals[] = {1,   2,    2.5,  5,    10,   20,    25,    50,    100,   200,   250,
                                  500, 1000, 2000, 2500, 5000, 10000, 20000, 25000, 50000, 100000};
  const double wanted = (range.high - range.low) / count;
  // Of two intervals that fit equally well, the smaller is taken.
  return *std::min_element(std::begin(intervals), std::end(intervals),
                           [&](double a, double b) { return std::fabs(wanted - a) < std::fabs(wanted - b); });
}

double ContourLevels::ZoneOf(double height) const {
  const double k = std::floor((height - base) / interval);  // rounding may make it off by one
  return Height(k) > height ? k - 1 : Height(k + 1) <= height ? k + 1 : k;
}

double ContourLevels::LowestLevelFrom(double height) const {
  const double zone = ZoneOf(height);
  return Height(zone) < height ? zone + 1 : zone;
}

bool ContourLevels::CanDivide(PixelRange range) const {
  const double lowest = std::floor((range.low - base) / interval), highest = std::ceil((range.high - base) / interval);
  return interval > 0 && lowest >= -1e6 && highest <= 1e6;
}

void DrawContourLines(const PixelBlock& surface, const ContourLevels& levels, PixelBlock& out) {
  const std::vector<std::int32_t> zones = FindZones(surface, levels);
  std::vector<std::int16_t> values(static_cast<std::size_t>(out.Count()));
  const std::ptrdiff_t width = surface.Width();
  const std::int32_t columns = out.Width();
  ParallelRows(out, [&](std::int32_t first, std::int32_t end) {
    // Includes the pixels above the block and to its left, because lines would otherwise have gaps between blocks.
    std::vector<Marks> above(static_cast<std::size_t>(columns) + 1), marks(above.size());
    const auto trace = [&](std::int32_t surfaceRow) {
      std::ptrdiff_t at = surfaceRow * width;
      for (Marks& pixel : marks) {
        pixel = Trace(levels, surface.Pixels<double>(0) + at, zones.data() + at, width);
        ++at;
      }
    };
    trace(first);
    for (std::int32_t row = first; row < end; ++row) {
      above.swap(marks);
      trace(row + 1);
      std::int16_t* value = values.data() + std::ptrdiff_t{row} * columns;
      for (std::size_t i = 1; i < marks.size(); ++i, ++value)
        *value = marks[i].here != noValue        ? marks[i].here
                 : marks[i - 1].right != noValue ? marks[i - 1].right
                                                 : above[i].below;
    }
  });
  Write(values, out);
}

void FillContours(const PixelBlock& surface, const ContourLevels& levels, double lowestHeight, PixelBlock& out) {
  const auto lowest = static_cast<std::int32_t>(levels.LowestLevelFrom(lowestHeight));
  const std::vector<std::int32_t> zones = FindZones(surface, levels);
  std::vector<std::int16_t> values(static_cast<std::size_t>(out.Count()));
  const std::ptrdiff_t width = surface.Width();
  const std::int32_t columns = out.Width();
  ParallelRows(out, [&](std::int32_t first, std::int32_t end) {
    for (std::int32_t row = first; row < end; ++row) {
      const std::int32_t* zone = zones.data() + (row + 1) * width + 1;  // the surface has a border of one pixel
      std::int16_t* value = values.data() + std::ptrdiff_t{row} * columns;
      for (std::int32_t column = 0; column < columns; ++column, ++zone, ++value) {
        *value = noValue;
        if (*zone == noZone) continue;
        const auto [low, high] = ZonesAround(zone, width);
        // A pixel at the border of two adjacent zones belongs to the lower one.
        const std::int64_t number = std::int64_t{low >= high - 1 ? low : *zone} - lowest;
        *value = static_cast<std::int16_t>(number < 0 ? 0 : number % numberedZones + 1);
      }
    }
  });
  Write(values, out);
}

}  // namespace tovi
