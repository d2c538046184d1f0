#include "platform/host/rasters/Look.h"

#include "platform/host/pixels/PixelRows.h"
#include "platform/host/rasters/Raster.h"
#include "platform/runtime/ErrorInfo.h"

namespace tovi {
namespace {

// Two pixels each, like all neighbours. The background is the most frequent number, like the ground around woods.
struct Pairs {
  double background, side;                   // 1 where most other numbers are larger, else -1
  double count = 0, unequal = 0, steps = 0;  // without the background
  double shores = 0, jumps = 0;  // of others on that side beside the background, so that a -2 for water does not count

  void Add(double a, double b) {
    if (std::isnan(a + b) || (a == background && b == background)) return;
    if (a == background || b == background) {
      const double jump = side * (a + b - 2 * background);
      if (jump < 0) return;
      ++shores;
      jumps += jump;
      return;
    }
    ++count;
    if (a != b) ++unequal;
    steps += std::fabs(a - b);
  }
};

// Dates of fires and clearings lie in a wide background with many shores, where they begin with the same numbers as
// anywhere, and rain fades. So do heights of woods, but only dates are as close together as 2001 and 2023 are, seen
// from 0, or nearly equal in each fire and far from those of others.
bool AreDates(const Pairs& neighbours, const Pairs& any) {
  return any.shores > any.count && neighbours.shores > 0.08 * neighbours.unequal &&
         neighbours.jumps * any.shores > 0.92 * any.jumps * neighbours.shores &&
         (any.steps * any.shores < 0.05 * any.jumps * any.count ||
          50 * neighbours.steps * any.count < any.steps * neighbours.count);
}

using Edges = std::vector<std::pair<double, double>>;  // unequal neighbours in rows, or in columns

// Plains have nearly every height between their lowest and highest: how many, or 0. Rare ones are of single roofs.
int CountHeightsOfPlain(const std::map<double, int>& counts, std::size_t pixels) {
  int levels = 0, runs = 0;
  double before = std::nan("");
  for (const auto& [level, count] : counts) {
    if (static_cast<std::size_t>(count) * 1000 < pixels) continue;
    ++levels;
    if (level != before + 1) ++runs;
    before = level;
  }
  return 4 * runs <= levels ? levels : 0;
}

// Whether so many of ten unequal neighbours differ by 1. Parcels that are numbered in the order of their places do so
// in one direction.
bool DifferByOne(const std::array<Edges, 2>& edges, int ofTen) {
  return std::ranges::all_of(edges, [&](const Edges& some) {
    const auto isByOne = [](auto edge) { return std::fabs(edge.first - edge.second) == 1; };
    return 10 * std::ranges::count_if(some, isByOne) >= ofTen * std::ssize(some);
  });
}

using SingleCells = std::map<std::int64_t, double>;  // by their places

// Sums insured stand in single cells, and hardly any two are equal. Alerts with their dates are closer together, seen
// from 0, and days, stations and postal codes have at most five digits.
bool AreAmounts(const SingleCells& single, std::size_t levels) {
  constexpr std::size_t fewest = 8;
  constexpr double highestCode = 99999;
  std::set<double> numbers;
  for (const auto& [place, number] : single) numbers.insert(number);
  if (numbers.size() < fewest || 4 * numbers.size() < 3 * single.size() || 2 * numbers.size() < levels) return false;
  const auto tenth = static_cast<std::ptrdiff_t>(numbers.size() / 10);
  return *numbers.rbegin() > highestCode &&
         *std::next(numbers.rbegin(), tenth) > 2 * *std::next(numbers.begin(), tenth);
}

// How much the numbers look like codes: near 1 for these, and near 0 for measurements.
double FindPatches(const std::vector<double>& lines, const std::map<double, int>& counts, bool arePlain,
                   bool haveGaps) {
  constexpr std::size_t prime = 7919;
  // Ones beside gaps are a mask. Other even ground was measured, like a dry month.
  if (counts.size() < 2) return haveGaps && counts.contains(1) ? 1 : 0;
  const auto most = std::ranges::max_element(counts, {}, [](const auto& each) { return each.second; });
  const bool areMostLarger = 2 * std::distance(counts.begin(), most) < std::ssize(counts);
  Pairs neighbours{most->first, areMostLarger ? 1.0 : -1.0}, any = neighbours;
  for (std::size_t i = 1; i < lines.size(); ++i) {
    neighbours.Add(lines[i - 1], lines[i]);
    any.Add(lines[i], lines[i * prime % lines.size()]);
  }
  if (neighbours.unequal == 0 || any.unequal == 0 || AreDates(neighbours, any)) return 1;
  if (arePlain) return 0;
  const double step = neighbours.steps / neighbours.unequal;
  // From one parcel to the next nothing lies between.
  if (neighbours.unequal < 0.4 * neighbours.count && step > 3) return 1;
  // In patches, neighbours are equal far more often than any two pixels. Where codes meet, they differ as much as any
  // two, and measurements less.
  return (1 - neighbours.unequal / neighbours.count * any.count / any.unequal) * (step * any.unequal / any.steps);
}

// Measurements with fractions are often rounded, like to halves of a degree, and these are neighbours, too.
void CountLevels(std::vector<double>& lines, std::map<double, int>& counts, std::array<Edges, 2>& edges) {
  std::map<double, double> places;
  std::map<double, int> ofPlaces;
  for (const auto& [level, count] : counts) ofPlaces[places[level] = static_cast<double>(ofPlaces.size())] = count;
  for (double& number : lines)
    if (!std::isnan(number)) number = places[number];
  for (Edges& some : edges)
    for (auto& [a, b] : some) {
      a = places[a];
      b = places[b];
    }
  counts = std::move(ofPlaces);
}

bool MayBeAngles(const std::map<double, int>& counts) {
  return !counts.empty() && counts.begin()->first >= -1 && counts.rbegin()->first <= 360;  // -1 where it is flat
}

// Directions go on from 359 to 1, where sun and shadow only jump from 335 to 35. Of any two numbers, fewer lie that far
// apart than a little nearer. Zeros may be gaps.
bool GoAround(const std::array<Edges, 2>& edges) {
  constexpr int fewest = 8;
  int norths = 0, turns = 0;
  for (const Edges& some : edges)
    for (const auto& [a, b] : some)
      if (const double way = std::fabs(a - b); way > 180 && std::min(a, b) > 0) {
        norths += way > 340;
        turns += way > 270 ? 1 : -1;
      }
  return std::min(norths, turns) > fewest;
}

// Snow, trees and the like in percent have numbers far above them for water and clouds, which lie in patches. White
// alone is an edge or a gap.
class Flags {
 public:
  void Add(const std::vector<double>& pixels) {
    for (std::size_t i = 1; i < pixels.size(); ++i) {
      const double before = pixels[i - 1], number = pixels[i];
      if (std::isnan(before + number)) continue;
      const double higher = std::max(before, number);
      m_levels.insert(higher);
      if (higher > mostPercent) ++(before == number ? m_inside : m_shores);
    }
  }

  bool Exist() const {
    constexpr double mostShown = 70, first = 200, white = 255;
    constexpr std::ptrdiff_t fewestShares = 20;
    const auto above = m_levels.upper_bound(mostPercent);
    const std::ptrdiff_t shares = std::distance(m_levels.begin(), above), flags = std::ssize(m_levels) - shares;
    return flags > 0 && *above >= first && *above < white && shares >= std::max(fewestShares, flags) &&
           *std::prev(above) >= mostShown && 4 * m_inside > m_shores;
  }

 private:
  static constexpr double mostPercent = 100;
  std::set<double> m_levels;
  std::int64_t m_inside = 0, m_shores = 0;  // pairs of neighbours
};

}  // namespace

Look::Look(BasicRasterDataset& dataset, std::size_t variable)
    : serial(dataset.About().serial),
      m_dataset(dataset),
      m_variable(variable),
      m_found(static_cast<std::size_t>(dataset.About().bandCount) + 1) {}

bool Look::IsUnseen(std::int32_t band) const {
  return m_dataset.About().QuantityOf(band, m_variable).kind == NumberKind::Unseen;
}

HRESULT Look::ReadRows(std::size_t band, Found& found) const {
  constexpr std::int32_t fewestBlocks = 6, mostBlocks = 48, longestRow = 1024, mostRows = 64, linesApart = 16;
  constexpr std::size_t mostClasses = 100;
  constexpr std::size_t enoughEdges = 100;  // a map that is almost empty has them in few places
  constexpr double leastOfCodes = 0.2;      // land cover has 0.5 to 1, heights and images have less than 0.1
  const BasicRasterDataset::Description& about = m_dataset.About();
  RasterView view = m_dataset.FullRaster()->view;
  view.grid = about.native;
  view.transform = nullptr;
  view.pixelType = rstF64;
  view.sparesCodes = true;
  view.look = std::make_shared<Look>(m_dataset);
  std::vector<BandOf> bands = std::exchange(view.bands, {});
  if (band < bands.size()) bands = {bands[band]};
  std::erase_if(bands, [&](const BandOf& one) { return !IsUnseen(one.index); });
  const CubeInfo cube = about.slices ? about.slices->cube : CubeInfo();
  std::vector<Slice> slices(1);
  if (about.slices) slices = MatchSlices(cube, {.entries = {{.variable = cube.variables[m_variable].name}}}).Slices();
  const auto tell = [&](Seen seen) {
    found.seen = seen;
    return S_OK;
  };
  if (const std::optional<Seen> inInputs = m_dataset.SeenInInputs(static_cast<std::int32_t>(band)))
    return tell(*inInputs);
  bool haveFractions = false, haveGaps = false;
  std::vector<double> lines;  // rows and columns, with NaN at their ends
  std::map<double, int> counts;
  std::array<Edges, 2> edges;
  Flags flags;
  SingleCells single;  // between two equal ones
  const auto hasEnoughEdges = [&] { return edges[0].size() + edges[1].size() >= enoughEdges; };
  for (int i = 0; i < (hasEnoughEdges() ? fewestBlocks : mostBlocks) && !slices.empty() && !bands.empty(); ++i) {
    // Multiples of these steps cover a cube evenly, however many there are.
    const auto place = [i](double step, std::int64_t size) {
      return static_cast<std::int32_t>(std::fmod(0.5 + i * step, 1) * static_cast<double>(size));
    };
    // All of a small raster, or a part of a single block, which may have to be fetched or computed.
    const auto partOf = [&](double step, std::int32_t size, std::int32_t block, std::int32_t most) {
      if (size <= most) return std::pair(0, size);
      const std::int32_t first = place(step, size);
      return std::pair(first, std::min({most, size - first, block - first % block}));
    };
    const auto [left, width] = partOf(0.8192, view.grid.columns, std::max(about.blockWidth, 1), longestRow);
    const auto [top, height] = partOf(0.671, view.grid.rows, std::max(about.blockHeight, mostRows), mostRows);
    if (about.slices)
      view.slices = cube.DefinitionOf(slices[static_cast<std::size_t>(place(0.5497, std::ssize(slices)))]);
    view.bands = {bands[static_cast<std::size_t>(i) % bands.size()]};
    const auto block = PixelBlock::ForReading(width, height, 1, rstF64);
    const HRESULT read = Make<Raster>(view)->Read(left, top, *block);
    if (read == E_CANCELLED) return read;
    if (Failed(read)) ClearErrors();  // whoever wants these pixels will be told
    if (Failed(read)) continue;
    std::vector<double> pixels(static_cast<std::size_t>(block->Count()));
    LoadPixelsOrNaN(*block, 0, 0, block->Count(), pixels.data());
    if (about.pixelType == rstU8 && about.bandCount == 1) flags.Add(pixels);
    haveFractions = haveFractions || std::ranges::any_of(pixels, [](double number) {
                      return !std::isnan(number) && number != std::trunc(number);
                    });
    haveGaps = haveGaps || std::ranges::any_of(pixels, [](double number) { return std::isnan(number); });
    const bool hasRoomForAmounts = PixelSize(about.pixelType) > 2;
    for (std::size_t pixel = 1; hasRoomForAmounts && pixel + 1 < pixels.size(); ++pixel) {
      const double number = pixels[pixel], before = pixels[pixel - 1], after = pixels[pixel + 1];
      const bool isBetweenEqual = before == after || (std::isnan(before) && std::isnan(after));
      if (isBetweenEqual && number != before && !std::isnan(number))
        single[(top + static_cast<std::int64_t>(pixel) / width) * view.grid.columns + left +
               static_cast<std::int64_t>(pixel) % width] = number;
    }
    const auto takeLine = [&](Edges& own, std::int32_t from, std::int32_t step, std::int32_t length) {
      lines.push_back(std::nan(""));
      for (std::int32_t pixel = 0; pixel < length; ++pixel) {
        const double number = pixels[static_cast<std::size_t>(from + pixel * step)], before = lines.back();
        lines.push_back(number);
        if (std::isnan(number)) continue;
        ++counts[number];
        if (!std::isnan(before) && before != number) own.emplace_back(before, number);
      }
    };
    for (std::int32_t row = i % linesApart; row < height; row += linesApart) takeLine(edges[0], row * width, 1, width);
    for (std::int32_t column = i % linesApart; column < width; column += linesApart)
      takeLine(edges[1], column, width, height);
    if (haveFractions && counts.size() > mostClasses && !MayBeAngles(counts)) break;
  }
  if ((MayBeAngles(counts) && GoAround(edges)) || flags.Exist()) return tell(Seen::Codes);
  if (AreAmounts(single, counts.size())) return tell(Seen::Shares);
  if (haveFractions && counts.size() > mostClasses) return S_OK;
  const Seen ofClasses = haveFractions ? Seen::Shares : Seen::Codes;
  // A table or a condition gives them in any order. More numbers are those that it left.
  if (about.hasNewNumbers && about.judges != Judges::Nothing && !counts.empty() && counts.size() <= mostClasses)
    return tell(ofClasses);
  if (haveFractions) CountLevels(lines, counts, edges);
  const int heights = CountHeightsOfPlain(counts, lines.size());
  const int fewestHeights = about.pixelType <= rstU8 ? 12 : 7;  // severities and other steps are bytes, and fewer
  const bool arePlain = heights >= fewestHeights && DifferByOne(edges, 4);  // whatever woods and houses stand there
  const double patches = FindPatches(lines, counts, arePlain, haveGaps);
  const bool isClear = hasEnoughEdges() && (patches < leastOfCodes / 2 || patches > leastOfCodes * 2);
  const std::size_t all = m_found.size() - 1;
  const bool tellsItself = isClear || band == all || all == 1;
  found.seen = !tellsItself ? At(all).seen : patches >= leastOfCodes ? ofClasses : Seen::Measurements;
  found.areSteps = heights > 0 && DifferByOne(edges, 9);
  return S_OK;
}

Look::Found Look::At(std::size_t band) const {
  const Found* known = nullptr;  // stays so in a read that was cancelled
  m_found[band].Get(known, [&](Found& found) { return ReadRows(band, found); });
  return known ? *known : Found();
}

std::optional<Seen> Look::FindsInAll(const BasicRasterDataset& part) const {
  constexpr std::int32_t mostBands = 8;
  if (m_found.empty()) return &part == &m_dataset ? std::optional(Seen::Codes) : std::nullopt;
  std::set<Seen> found;
  for (std::int32_t band = 0; band < std::min(m_dataset.About().bandCount, mostBands); ++band)
    if (IsUnseen(band)) found.insert(Finds(band));
  return found.size() == 1 ? std::optional(*found.begin()) : std::nullopt;
}

}  // namespace tovi
