#include "functions/segmentation/MeanShift.h"

#include <array>

#include "platform/host/pixels/PixelRows.h"
#include "platform/parallel/Threads.h"
#include "platform/toolkit/kernels/ConnectedRegions.h"

namespace tovi {
namespace {

// A grey value, or a colour in CIE L*u*v*. The first value is the lightness.
template <int bands>
using Colour = std::array<float, bands>;

constexpr float lightAbove = 80;  // differences in lightness count double for lighter colours

// ---- Colours and bytes. Bytes are taken for linear intensities.

constexpr double whiteU = 0.19784977571475, whiteV = 0.46834507665248;

Colour<1> ColourOf(const std::array<double, 1>& grey) { return {static_cast<float>(grey[0])}; }

Colour<3> ColourOf(const std::array<double, 3>& rgb) {
  const auto [r, g, b] = rgb;
  const double x = 0.4125 * r + 0.3576 * g + 0.1804 * b;
  const double y = 0.2125 * r + 0.7154 * g + 0.0721 * b;
  const double z = 0.0193 * r + 0.1192 * g + 0.9502 * b;
  const double luminance = y / 255, sum = x + 15 * y + 3 * z;
  const auto lightness =
      static_cast<float>(luminance > 0.008856 ? 116 * std::pow(luminance, 1.0 / 3) - 16 : 903.3 * luminance);
  const float scale = 13 * lightness;
  return {lightness, static_cast<float>((4 * x / sum - whiteU) * scale),
          static_cast<float>((9 * y / sum - whiteV) * scale)};
}

// Never returns 0, which is NoData.
std::uint8_t ByteOf(double value) { return static_cast<std::uint8_t>(std::clamp(value + 0.5, 1.0, 255.0)); }

std::array<std::uint8_t, 1> BytesOf(const Colour<1>& grey) { return {ByteOf(grey[0])}; }

std::array<std::uint8_t, 3> BytesOf(const Colour<3>& luv) {
  const float lightness = luv[0], scale = 13 * lightness;
  if (lightness < 0.1) return {1, 1, 1};
  const double root = (lightness + 16.0) / 116, y = lightness >= 8 ? root * root * root : lightness / 903.3;
  const double u = luv[1] / scale + whiteU, v = luv[2] / scale + whiteV;
  const double x = 9 * u * y / (4 * v), z = (12 - 3 * u - 20 * v) * y / (4 * v);
  return {ByteOf((3.2405 * x - 1.5371 * y - 0.4985 * z) * 255), ByteOf((-0.9693 * x + 1.876 * y + 0.0416 * z) * 255),
          ByteOf((0.0556 * x - 0.204 * y + 1.0573 * z) * 255)};
}

// ---- The image as points in a space of columns, rows and values, in which the spatial and spectral radius are 1

// Points that are processed in parallel. The number is the same on every CPU, so that sums are always computed in the
// same order.
constexpr std::int32_t lanes = 4;
typedef double Numbers __attribute__((vector_size(lanes * sizeof(double))));
typedef std::int64_t Flags __attribute__((vector_size(lanes * sizeof(std::int64_t))));

template <int bands>
using Position = std::array<double, bands + 2>;  // column, row, values

template <int bands>
struct Points {
  Points(const PixelBlock& image, BitMask mask, const MeanShiftSettings& settings);

  Position<bands> PositionOf(std::int32_t point) const {
    const auto i = static_cast<std::size_t>(point);
    Position<bands> position{columns[i % static_cast<std::size_t>(width)], rows[i / static_cast<std::size_t>(width)]};
    for (std::size_t band = 0; band < bands; ++band) position[band + 2] = values[band][i];
    return position;
  }
  bool IsInvalid(std::int64_t point) const { return std::isnan(values[0][static_cast<std::size_t>(point)]); }
  // Returns the point nearest to a position, by column and row only.
  std::int32_t PointAt(const Position<bands>& position) const {
    return static_cast<std::int32_t>(position[1] * spatialRadius + 0.5) * width +
           static_cast<std::int32_t>(position[0] * spatialRadius + 0.5);
  }

  const double spatialRadius, spectralRadius;
  const std::int32_t width, height;   // with empty columns on the right, because `lanes` points are read at once
  std::vector<double> columns, rows;  // rounded to single precision
  std::array<std::vector<float>, bands> values;  // NaN for invalid pixels
};

template <int bands>
Points<bands>::Points(const PixelBlock& image, BitMask mask, const MeanShiftSettings& settings)
    : spatialRadius(settings.spatialRadius),
      spectralRadius(settings.spectralRadius),
      width(image.Width() + lanes),
      height(image.Height()),
      columns(static_cast<std::size_t>(width)),
      rows(static_cast<std::size_t>(height)) {
  const double perPixel = 1 / static_cast<float>(settings.spatialRadius), perUnit = 1 / settings.spectralRadius;
  for (std::size_t i = 0; i < columns.size(); ++i) columns[i] = static_cast<float>(static_cast<double>(i) * perPixel);
  for (std::size_t i = 0; i < rows.size(); ++i) rows[i] = static_cast<float>(static_cast<double>(i) * perPixel);
  for (std::vector<float>& band : values)
    band.assign(columns.size() * rows.size(), std::numeric_limits<float>::quiet_NaN());

  ParallelRows(height, width, [&](std::int32_t first, std::int32_t end) {
    for (std::int32_t row = first; row < end; ++row)
      for (std::int32_t column = 0; column < image.Width(); ++column) {
        const std::int64_t pixel = std::int64_t{row} * image.Width() + column;
        if (!mask.IsValid(pixel)) continue;
        std::array<double, bands> bytes;
        for (std::int32_t band = 0; band < bands; ++band)
          bytes[static_cast<std::size_t>(band)] = std::max<std::uint8_t>(image.Pixels(band)[pixel], 1);
        const Colour<bands> colour = ColourOf(bytes);
        const auto point = static_cast<std::size_t>(row) * columns.size() + static_cast<std::size_t>(column);
        for (std::size_t band = 0; band < bands; ++band)
          values[band][point] = static_cast<float>(colour[band] * perUnit);
      }
  });
}

// One step of mean shift: moves a position to the mean of all points that are less than 1 away, both by column and row
// and by values. Returns the squared length of this step, in pixels and in units of the values.
template <int bands>
[[gnu::flatten]] ALSO_FOR_AVX2 double Shift(const Points<bands>& points, Position<bands>& position) {
  constexpr double slack = 0.1;  // because columns and rows are rounded
  const double radius = points.spatialRadius, column = position[0] * radius, row = position[1] * radius;
  const double weight = position[2] > lightAbove / points.spectralRadius ? 2 : 1;
  const auto pixel = [](double coordinate, std::int32_t last) {
    return static_cast<std::int32_t>(std::clamp<double>(coordinate, 0, last));
  };
  const auto load = [](const float* from, Numbers& to) {
    for (std::int32_t i = 0; i < lanes; ++i) to[i] = from[i];
  };
  const std::int32_t lastRow = points.height - 1, lastColumn = points.width - lanes - 1;
  const std::int32_t endColumn = pixel(column + radius + slack, lastColumn);
  Numbers sums[bands + 2] = {};
  Flags counts = {};
  // Processes a few columns at a time, and of these only the rows that are near enough to the nearest column.
  for (std::int32_t x = pixel(column - radius, lastColumn); x <= endColumn; x += lanes) {
    const double* const columns = points.columns.data() + x;
    const double columnDistance = std::clamp(position[0], columns[0], columns[lanes - 1]) - position[0];
    const double rowReach = std::sqrt(std::max(0.0, 1 - columnDistance * columnDistance)) * radius;
    Numbers coordinates[bands + 2];
    std::memcpy(&coordinates[0], columns, sizeof coordinates[0]);
    const Numbers columnDifference = coordinates[0] - position[0], columnSquares = columnDifference * columnDifference;
    const std::int32_t endRow = pixel(row + rowReach + slack, lastRow);
    for (std::int32_t y = pixel(row - rowReach, lastRow); y <= endRow; ++y) {
      coordinates[1] = Numbers{} + points.rows[static_cast<std::size_t>(y)];
      for (std::size_t band = 0; band < bands; ++band)
        load(points.values[band].data() + std::int64_t{y} * points.width + x, coordinates[band + 2]);
      const double rowDifference = points.rows[static_cast<std::size_t>(y)] - position[1];
      Numbers difference = (coordinates[2] - position[2]) * weight, distance = difference * difference;
      for (std::size_t band = 1; band < bands; ++band) {
        difference = coordinates[band + 2] - position[band + 2];
        distance += difference * difference;
      }
      const Flags isNear = (columnSquares + rowDifference * rowDifference < 1.0) & (distance < 1.0);
      counts -= isNear;  // true is -1: all its bits are set, so that `&` keeps coordinates
      for (std::size_t i = 0; i < bands + 2; ++i) sums[i] += (Numbers)((Flags)coordinates[i] & isNear);
    }
  }
  const std::int64_t count = counts[0] + counts[1] + counts[2] + counts[3];
  if (count == 0) return 0;
  double inPixels = 0, inValues = 0;
  for (std::size_t i = 0; i < bands + 2; ++i) {
    const Numbers& sum = sums[i];
    const double movement = (sum[0] + sum[1] + sum[2] + sum[3]) / static_cast<double>(count) - position[i];
    position[i] += movement;
    (i < 2 ? inPixels : inValues) += movement * movement;
  }
  return inPixels * radius * radius + inValues * points.spectralRadius * points.spectralRadius;
}

// ---- The filter: each point gets the colour of the position to which the steps of mean shift move it

// The path of a position also sets the colour of other points close to it, and ends at a point that already has its
// colour. So the result depends on the paths of earlier points. Several threads compute the next paths in advance, and
// guess which points will have a colour by then. After that, one thread finishes the paths in order, and corrects them
// if a guess was wrong.
template <int bands>
class Filter {
 public:
  explicit Filter(const Points<bands>& points)
      : m_points(points), m_states(points.values[0].size()), m_colours(points.values[0].size()) {}

  HRESULT Run();
  std::vector<Colour<bands>>& Colours() { return m_colours; }

 private:
  enum State : std::uint8_t { Undecided, ExpectedDone, Done };  // done: the point has its colour
  struct Path {
    Position<bands> position;
    std::int32_t start = 0, steps = 0;
    bool hasConverged = false;
    std::vector<std::int32_t> closePoints;  // get the same colour as the start
  };

  State StateOf(std::int32_t point) const {
    return m_states[static_cast<std::size_t>(point)].load(std::memory_order_relaxed);
  }
  void SetState(std::int32_t point, State state) {
    m_states[static_cast<std::size_t>(point)].store(state, std::memory_order_relaxed);
  }
  void MarkExpected(std::int32_t point) {
    if (StateOf(point) == Undecided) SetState(point, ExpectedDone);
  }
  bool IsClose(std::int32_t point, const Position<bands>& position) const;
  void MoveUntil(Path& path, State requiredState) const;
  void ComputeInAdvance(Path& path, std::int32_t start);
  void FinishPath(Path& path);

  const Points<bands>& m_points;
  std::vector<std::atomic<State>> m_states;
  std::vector<Colour<bands>> m_colours;  // of the points that are done
};

template <int bands>
bool Filter<bands>::IsClose(std::int32_t point, const Position<bands>& position) const {
  double distance = 0;
  for (std::size_t band = 0; band < bands; ++band) {
    const double difference = m_points.values[band][static_cast<std::size_t>(point)] - position[band + 2];
    distance += difference * difference;
  }
  return distance < 0.5;
}

// Continues the path until it converges, or until it comes close to a point with at least this state.
template <int bands>
void Filter<bands>::MoveUntil(Path& path, State requiredState) const {
  constexpr double minimumMovement = 0.01;
  constexpr std::int32_t maximumSteps = 100;
  while (!path.hasConverged) {
    const double movement = Shift(m_points, path.position);
    path.hasConverged = !(movement >= minimumMovement) || ++path.steps == maximumSteps;
    if (path.hasConverged) return;
    const std::int32_t point = m_points.PointAt(path.position);
    if (point == path.start || !IsClose(point, path.position)) continue;
    path.closePoints.push_back(point);
    if (StateOf(point) >= requiredState) return;
  }
}

template <int bands>
void Filter<bands>::ComputeInAdvance(Path& path, std::int32_t start) {
  path.start = start;
  if (StateOf(start) == Done) return;
  path.position = m_points.PositionOf(start);
  path.steps = 0;
  path.hasConverged = false;
  path.closePoints.clear();
  if (m_points.IsInvalid(start)) SetState(start, Done);
  if (StateOf(start) != Undecided) return;
  MoveUntil(path, ExpectedDone);
  MarkExpected(start);
  for (const std::int32_t point : path.closePoints) MarkExpected(point);
}

template <int bands>
void Filter<bands>::FinishPath(Path& path) {
  if (StateOf(path.start) == Done) return;
  const auto findDone = [&] {
    return std::ranges::find_if(path.closePoints, [&](std::int32_t point) { return StateOf(point) == Done; });
  };
  auto firstDone = findDone();
  if (firstDone == path.closePoints.end()) {
    MoveUntil(path, Done);
    firstDone = findDone();
  }
  const auto radius = static_cast<float>(m_points.spectralRadius);
  Colour<bands> colour;
  for (std::size_t band = 0; band < bands; ++band) {
    double value = path.position[band + 2];
    if (firstDone != path.closePoints.end()) value = m_colours[static_cast<std::size_t>(*firstDone)][band] / radius;
    colour[band] = static_cast<float>(value * m_points.spectralRadius);
  }
  path.closePoints.erase(firstDone, path.closePoints.end());
  path.closePoints.push_back(path.start);
  for (const std::int32_t point : path.closePoints) {
    m_colours[static_cast<std::size_t>(point)] = colour;
    SetState(point, Done);
  }
}

template <int bands>
HRESULT Filter<bands>::Run() {
  // After each batch, one thread works alone. Waiting threads would keep their CPUs busy, so each batch starts new
  // threads.
  constexpr std::int64_t batch = 1 << 13;
  const auto count = static_cast<std::int64_t>(m_states.size());
  std::vector<Path> paths(static_cast<std::size_t>(std::min(batch, count)));
  for (std::int64_t first = 0; first < count; first += batch) {
    const std::span<Path> next(paths.data(), static_cast<std::size_t>(std::min(batch, count - first)));
    RETURN_IF_FAILED(ParallelWork(std::ssize(next), [&](std::int64_t begin, std::int64_t end) {
      for (std::int64_t i = begin; i < end; ++i)
        ComputeInAdvance(next[static_cast<std::size_t>(i)], static_cast<std::int32_t>(first + i));
      return S_OK;
    }));
    for (Path& path : next) FinishPath(path);
  }
  return S_OK;
}

// ---- Regions of nearly equal colour, which are then merged

template <int bands>
class Regions {
 public:
  Regions(const Points<bands>& points, const std::vector<Colour<bands>>& colours);

  void MergeSimilar(float spectralRadius);
  bool MergeSmall(float spectralRadius, std::int64_t minimumPixels);  // false if there was nothing to merge
  const Colour<bands>& ColourAt(std::size_t point) const { return ColourOfRegion(m_labels[point]); }

 private:
  const Colour<bands>& ColourOfRegion(std::int32_t region) const { return m_colours[static_cast<std::size_t>(region)]; }
  detail::LabelForest SingleRegions() const;
  template <class Visit>
  void ForEachBorder(const Visit& visit) const;
  void Merge(detail::LabelForest& joined);

  const std::int32_t m_width;
  std::vector<std::int32_t> m_labels;  // 0 for invalid pixels, and in an additional row below the image
  std::vector<std::int64_t> m_sizes;   // in pixels
  std::vector<Colour<bands>> m_colours;
};

template <int bands>
Regions<bands>::Regions(const Points<bands>& points, const std::vector<Colour<bands>>& colours)
    : m_width(points.width), m_labels(colours.size() + static_cast<std::size_t>(points.width)) {
  const auto isPoint = [&](std::int64_t point) { return !points.IsInvalid(point); };
  const auto areSimilar = [&](std::int64_t a, std::int64_t b) {
    constexpr float maximumDifference = 0.1f;
    for (std::size_t band = 0; band < bands; ++band)
      if (!(std::abs(colours[static_cast<std::size_t>(a)][band] - colours[static_cast<std::size_t>(b)][band]) <
            maximumDifference))
        return false;
    return true;
  };
  for (const LabelledRegion& region :
       LabelRegions(points.width, points.height, Neighbours::Eight, isPoint, areSimilar, m_labels.data())) {
    m_sizes.push_back(region.pixels);
    m_colours.push_back(colours[static_cast<std::size_t>(region.first)]);
  }
}

// Calls visit(a, b) for each pair of adjacent pixels in different regions.
template <int bands>
template <class Visit>
void Regions<bands>::ForEachBorder(const Visit& visit) const {
  const auto width = static_cast<std::size_t>(m_width);
  for (std::size_t point = 0; point + width < m_labels.size(); ++point) {
    const std::int32_t region = m_labels[point];
    if (region == 0) continue;
    for (const std::int32_t other : {m_labels[point + 1], m_labels[point + width]})
      if (other != region && other != 0) visit(region, other);
  }
}

// Replaces joined regions by one region with their mean colour.
template <int bands>
void Regions<bands>::Merge(detail::LabelForest& joined) {
  const auto count = static_cast<std::size_t>(joined.Number()) + 1;
  std::vector<Colour<bands>> colours(count);
  std::vector<std::int64_t> sizes(count);
  for (std::size_t region = 1; region < m_sizes.size(); ++region) {
    const auto whole = static_cast<std::size_t>(joined.Parent(static_cast<std::int32_t>(region)));
    for (std::size_t band = 0; band < bands; ++band)
      colours[whole][band] += static_cast<float>(m_sizes[region]) * m_colours[region][band];
    sizes[whole] += m_sizes[region];
  }
  for (std::size_t region = 1; region < count; ++region)
    for (float& value : colours[region]) value /= static_cast<float>(sizes[region]);
  for (std::int32_t& label : m_labels) label = joined.Parent(label);
  m_colours = std::move(colours);
  m_sizes = std::move(sizes);
}

// Returns a union-find structure in which no regions are joined yet.
template <int bands>
detail::LabelForest Regions<bands>::SingleRegions() const {
  detail::LabelForest forest;
  for (std::size_t region = 1; region < m_sizes.size(); ++region) forest.Add();
  return forest;
}

// Returns whether two colours are less than half a radius apart. The lightness counts double if the first one is light.
template <int bands>
bool AreClose(const Colour<bands>& a, const Colour<bands>& b, float radius) {
  double distance = 0;
  for (std::size_t band = 0; band < bands; ++band) {
    const double difference = (a[band] - b[band]) / radius;
    distance += (band == 0 && a[0] > lightAbove ? 4 : 1) * difference * difference;
  }
  return distance < 0.25;
}

template <int bands>
void Regions<bands>::MergeSimilar(float spectralRadius) {
  detail::LabelForest joined = SingleRegions();
  ForEachBorder([&](std::int32_t a, std::int32_t b) {
    const Colour<bands>&one = ColourOfRegion(a), &other = ColourOfRegion(b);
    if (AreClose<bands>(one, other, spectralRadius) || AreClose<bands>(other, one, spectralRadius)) joined.Join(a, b);
  });
  Merge(joined);
}

// Merges each small region with the neighbour of the most similar colour, the first of several.
template <int bands>
bool Regions<bands>::MergeSmall(float spectralRadius, std::int64_t minimumPixels) {
  struct Neighbour {
    float distance = std::numeric_limits<float>::infinity();
    std::int32_t region = 0;
  };
  std::vector<Neighbour> nearest(m_sizes.size());
  const auto compare = [&](std::int32_t region, std::int32_t other) {
    if (m_sizes[static_cast<std::size_t>(region)] >= minimumPixels) return;
    float distance = 0;
    for (std::size_t band = 0; band < bands; ++band) {
      const float difference = (ColourOfRegion(region)[band] - ColourOfRegion(other)[band]) / spectralRadius;
      distance += difference * difference;
    }
    Neighbour& best = nearest[static_cast<std::size_t>(region)];
    if (distance < best.distance || (distance == best.distance && other < best.region)) best = {distance, other};
  };
  ForEachBorder([&](std::int32_t a, std::int32_t b) {
    compare(a, b);
    compare(b, a);
  });
  detail::LabelForest joined = SingleRegions();
  bool isMerging = false;
  for (std::size_t region = 1; region < nearest.size(); ++region)
    if (nearest[region].region != 0) {
      joined.Join(static_cast<std::int32_t>(region), nearest[region].region);
      isMerging = true;
    }
  if (isMerging) Merge(joined);
  return isMerging;
}

template <int bands>
HRESULT Segment(const PixelBlock& image, const MeanShiftSettings& settings, PixelBlock& segments) {
  std::vector<BandOfBlock> all;
  for (std::int32_t band = 0; band < bands; ++band) all.push_back({image, band});
  segments.Clear();
  for (std::int32_t band = 0; band < bands; ++band) IntersectMasks(all, segments, band);
  const BitMask mask = segments.Mask(0);
  if (!mask.AnyValid()) return S_FALSE;

  const Points<bands> points(image, mask, settings);
  Filter<bands> filter(points);
  RETURN_IF_FAILED(filter.Run());
  std::vector<Colour<bands>>& colours = filter.Colours();
  if (settings.minimumPixels > 1) {
    Regions<bands> regions(points, colours);
    regions.MergeSimilar(settings.spectralRadius);
    regions.MergeSimilar(settings.spectralRadius);  // again, because the merged regions have other colours
    while (regions.MergeSmall(settings.spectralRadius, settings.minimumPixels))
      if (IsCancelled()) return E_CANCELLED;
    for (std::size_t point = 0; point < colours.size(); ++point) colours[point] = regions.ColourAt(point);
  }

  for (std::int64_t pixel = 0; pixel < image.Count(); ++pixel) {
    if (!mask.IsValid(pixel)) continue;
    const std::int64_t point = pixel / image.Width() * points.width + pixel % image.Width();
    const auto bytes = BytesOf(colours[static_cast<std::size_t>(point)]);
    for (std::int32_t band = 0; band < bands; ++band)
      segments.Pixels(band)[pixel] = bytes[static_cast<std::size_t>(band)];
  }
  return S_OK;
}

}  // namespace

HRESULT SegmentByMeanShift(const PixelBlock& image, const MeanShiftSettings& settings, PixelBlock& segments) {
  if (image.Height() > std::numeric_limits<std::int32_t>::max() / (std::int64_t{image.Width()} + lanes))
    return E_INVALIDARG;
  return image.Bands() == 3 ? Segment<3>(image, settings, segments) : Segment<1>(image, settings, segments);
}

}  // namespace tovi
