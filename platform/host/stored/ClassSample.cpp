#include "platform/host/stored/ClassSample.h"

#include <algorithm>
#include <array>
#include <cmath>
#include <set>

#include "platform/host/pixels/PixelRows.h"

namespace tovi {
namespace {

// Pairs of pixels that lie beside each other in a row.
struct Neighbours {
  std::set<double> numbers;
  std::int64_t pairs = 0, equal = 0, jumps = 0;

  void Add(const double* row, std::int64_t count) {
    for (std::int64_t i = 0; i < count; ++i) {
      if (std::isnan(row[i])) continue;
      if (i == 0 || row[i] != row[i - 1]) numbers.insert(row[i]);
      if (i == 0 || std::isnan(row[i - 1])) continue;
      const double step = std::fabs(row[i] - row[i - 1]);
      ++pairs;
      if (step == 0) ++equal;
      if (step > 1) ++jumps;
    }
  }
  bool AreClasses() const {
    constexpr std::size_t mostClasses = 50;
    return numbers.size() <= mostClasses && 4 * equal >= pairs && jumps > 0 && 4 * jumps >= pairs - equal;
  }
};

}  // namespace

bool LooksLikeClasses(const BasicRasterDataset& dataset) {
  constexpr std::int32_t places = 8, longestRow = 1024;
  const Grid& native = dataset.About().native;
  const std::int32_t width = std::min(native.columns, longestRow);
  const auto row = PixelBlock::Create(width, 1, 1, dataset.About().pixelType);
  std::vector<double> pixels(static_cast<std::size_t>(width));
  Neighbours neighbours;
  for (std::int32_t i = 0; i < places; ++i) {
    const std::int64_t top = std::int64_t{native.rows} * (2 * i + 1) / (2 * places);
    if (Failed(dataset.ReadNative({0, (native.columns - width) / 2, top}, std::array{0}, *row))) return false;
    LoadPixelsOrNaN(*row, 0, 0, width, pixels.data());
    neighbours.Add(pixels.data(), width);
  }
  return neighbours.AreClasses();
}

}  // namespace tovi
