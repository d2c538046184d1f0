#include "platform/host/stored/ClassSample.h"

#include <gdal_priv.h>

#include <algorithm>
#include <cmath>
#include <limits>
#include <set>
#include <vector>

namespace tovi {
namespace {

// Pairs of pixels that lie beside each other in a row.
struct Neighbours {
  std::set<double> numbers;
  std::int64_t pairs = 0, equal = 0, jumps = 0;
  double steps = 0;  // their sum

  void Add(const double* row, std::int64_t count) {
    for (std::int64_t i = 0; i < count; ++i) {
      if (std::isnan(row[i])) continue;
      if (i == 0 || row[i] != row[i - 1]) numbers.insert(row[i]);
      if (i == 0 || std::isnan(row[i - 1])) continue;
      const double step = std::fabs(row[i] - row[i - 1]);
      ++pairs;
      if (step == 0) ++equal;
      if (step > 1) ++jumps;
      steps += step;
    }
  }
  bool AreFew() const { return numbers.size() <= 50; }
  bool AreWhole() const {
    return std::ranges::all_of(numbers, [](double number) { return number == std::trunc(number); });
  }
  bool ArePatches() const { return 4 * equal >= pairs && jumps > 0 && 4 * jumps >= pairs - equal; }
  // The keys of a survey are many. In larger patches than those of measurements, neighbours are as far apart as any
  // two.
  bool AreKeys() const {
    return !numbers.empty() && 4 * equal >= 3 * pairs &&
           8 * steps >= (*numbers.rbegin() - *numbers.begin()) * static_cast<double>(pairs - equal);
  }
};

// Nothing when the band cannot be read. The first of many numbers end it: a mosaic has many files.
Neighbours SampleRows(GDALRasterBand& band) {
  constexpr int places = 8, longestRow = 1024;
  const int width = std::min(band.GetXSize(), longestRow), left = (band.GetXSize() - width) / 2;
  std::vector<double> row(static_cast<std::size_t>(width));
  std::vector<GByte> valid(row.size());
  Neighbours neighbours;
  for (int i = 0; i < places && (neighbours.AreFew() || neighbours.AreKeys()); ++i) {
    const auto top = static_cast<int>(std::int64_t{band.GetYSize()} * (2 * i + 1) / (2 * places));
    const auto read = [&](GDALRasterBand& from, void* to, GDALDataType type) {
      return from.RasterIO(GF_Read, left, top, width, 1, to, width, 1, type, 0, 0, nullptr) == CE_None;
    };
    if (!read(band, row.data(), GDT_Float64) || !read(*band.GetMaskBand(), valid.data(), GDT_Byte)) return {};
    for (std::size_t pixel = 0; pixel < row.size(); ++pixel)
      if (!valid[pixel]) row[pixel] = std::numeric_limits<double>::quiet_NaN();
    neighbours.Add(row.data(), width);
  }
  return neighbours;
}

}  // namespace

bool LooksLikeClasses(GDALRasterBand& band) {
  const Neighbours sample = SampleRows(band);
  return (sample.AreFew() || sample.AreKeys()) && sample.AreWhole() && sample.ArePatches();
}

}  // namespace tovi
