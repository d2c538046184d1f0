#include "platform/radar/OceanWindExtractionOperator.h"

#include <numbers>

#include "platform/host/geometry/Projecting.h"
#include "platform/host/geometry/Transforms.h"
#include "platform/parallel/Threads.h"
#include "platform/radar/SARUtilCoordSys.h"
#include "platform/radar/WindModel.h"
#include "platform/runtime/ErrorInfo.h"

namespace tovi {
namespace {

constexpr double degrees = 180 / std::numbers::pi;

// Streaks are searched within this many cells on each side of a cell. The differences between neighbours need one more.
constexpr std::int32_t reach = 16, side = 2 * reach + 1, margin = reach + 1;

// Returns the first pixel of a cell. Edges of cells are at the nearest edges of pixels.
std::int64_t FirstPixelOf(std::int64_t cell, std::int64_t cells, std::int64_t pixels) {
  return (cell * pixels + cells / 2) / cells;
}

// ---- on the ground, where x is east and y is north

// The centre of a cell, and the vectors to the right and down across the area of its streaks, in the same unit of
// length. Vectors across the cell alone would be too short: neighbouring lines of a product may be georeferenced by
// different conversions, some metres apart.
struct CellGeometry {
  WKSPoint centre;  // in degrees
  NumberPair right, down;
};

CellGeometry CellGeometryOf(const WKSPoint& upperLeft, const WKSPoint& upperRight, const WKSPoint& lowerLeft,
                            const WKSPoint& lowerRight) {
  constexpr double wholeTurn = 360;
  const auto meanVector = [](const WKSPoint& a, const WKSPoint& toA, const WKSPoint& b, const WKSPoint& toB) {
    return NumberPair{(std::remainder(toA.x - a.x, wholeTurn) + std::remainder(toB.x - b.x, wholeTurn)) / 2,
                      (toA.y - a.y + toB.y - b.y) / 2};
  };
  const NumberPair right = meanVector(upperLeft, upperRight, lowerLeft, lowerRight);
  const NumberPair down = meanVector(upperLeft, lowerLeft, upperRight, lowerRight);
  const WKSPoint centre{upperLeft.x + (right.x + down.x) / 2, upperLeft.y + (right.y + down.y) / 2};

  // Converts degrees to the same unit of length, because degrees of latitude and longitude differ on the ellipsoid.
  const double cosine = std::cos(centre.y / degrees), sine = std::sin(centre.y / degrees);
  const double latitudeScale =
      (1 - SARUtilCoordSys::squaredEccentricity) / (1 - SARUtilCoordSys::squaredEccentricity * sine * sine);
  return {centre, {right.x * cosine, right.y * latitudeScale}, {down.x * cosine, down.y * latitudeScale}};
}

// The geometry of the line of sight to a point.
struct LineOfSight {
  double cosine = unknownNumber;  // of the incidence angle
  NumberPair toSatellite;         // of length 1
};

LineOfSight LineOfSightTo(const WKSPoint& place, const SARGeometry& geometry) {
  const Vector3 point = ToEarthFixed(place.x, place.y, /*height=*/0);
  const SARGeometry::LineOfSight sight = geometry.LineOfSightTo(point);
  StateVector state;
  if (!std::isfinite(sight.time) || !geometry.Path().At(sight.time, state)) return {};
  const double cosLon = std::cos(place.x / degrees), sinLon = std::sin(place.x / degrees);
  const double cosLat = std::cos(place.y / degrees), sinLat = std::sin(place.y / degrees);
  const Vector3 look = state.position - point;
  const double east = Dot(look, {-sinLon, cosLon, 0});
  const double north = Dot(look, {-sinLat * cosLon, -sinLat * sinLon, cosLat});
  const double up = Dot(look, {cosLat * cosLon, cosLat * sinLon, sinLat});
  const double level = std::hypot(east, north);
  return {up / Length(look), {east / level, north / level}};
}

// ---- streaks

// Sobel gradients with doubled angles, so that opposite gradients do not cancel each other in the sum over an area.
struct Gradients {
  SAROceanUtil::TwoDimStorage<double> cosines, sines;

  explicit Gradients(const SAROceanUtil::TwoDimStorage<double>& cells)
      : cosines(cells.width - 2, cells.height - 2, 0), sines(cosines) {
    ParallelRows(cosines.height, cosines.width, [&](std::int32_t firstRow, std::int32_t endRow) {
      for (std::int64_t row = firstRow; row < endRow; ++row)
        for (std::int64_t column = 0; column < cosines.width; ++column) {
          const auto at = [&](int right, int down) { return cells.At(column + 1 + right, row + 1 + down); };
          const double x = at(1, -1) + 2 * at(1, 0) + at(1, 1) - at(-1, -1) - 2 * at(-1, 0) - at(-1, 1);
          const double y = at(-1, 1) + 2 * at(0, 1) + at(1, 1) - at(-1, -1) - 2 * at(0, -1) - at(1, -1);
          if (std::isnan(x + y + at(0, 0))) continue;
          cosines.At(column, row) = x * x - y * y;
          sines.At(column, row) = 2 * x * y;
        }
    });
  }
};

// Sums the cosines or the sines of the gradients around each cell in a row of the block.
void SumAround(const SAROceanUtil::TwoDimStorage<double>& gradients, std::int64_t row, std::span<double> out) {
  std::vector<double> columns(static_cast<std::size_t>(gradients.width));
  for (std::int64_t line = row; line < row + side; ++line) {
    const double* const values = &gradients.data[static_cast<std::size_t>(line * gradients.width)];
    for (std::size_t i = 0; i < columns.size(); ++i) columns[i] += values[i];
  }
  std::ranges::fill(out, 0);
  for (std::size_t column = 0; column < side; ++column)
    for (std::size_t i = 0; i < out.size(); ++i) out[i] += columns[column + i];
}

// Returns the direction across the strongest gradients, as a vector of length 1. Of the two opposite directions, it
// takes the eastward one or, if both are on the meridian, north. NaN if there are no gradients.
NumberPair DirectionOf(double cosines, double sines, const CellGeometry& place) {
  if (cosines == 0 && sines == 0) return {unknownNumber, unknownNumber};
  const double steepest = std::atan2(sines, cosines) / 2;  // angle from the right, downwards
  const double right = -std::sin(steepest), down = std::cos(steepest);
  const double east = right * place.right.x + down * place.down.x, north = right * place.right.y + down * place.down.y;
  const bool isOpposite = east < 0 || (east == 0 && north < 0);
  const double length = isOpposite ? -std::hypot(east, north) : std::hypot(east, north);
  return {east / length, north / length};
}

double ValueOfChannel(NumberPair wind, OceanWindExtractionOperator::OutputChannel channel) {
  constexpr double rightAngle = 90;
  switch (channel) {
    case OceanWindExtractionOperator::Magnitude: return std::hypot(wind.x, wind.y);
    case OceanWindExtractionOperator::U: return wind.x;
    case OceanWindExtractionOperator::V: return wind.y;
    case OceanWindExtractionOperator::Direction: return rightAngle - std::atan2(wind.y, wind.x) * degrees;
  }
  return unknownNumber;
}

}  // namespace

const char16_t* OceanWindExtractionOperator::ChannelName(OutputChannel channel) {
  switch (channel) {
    case Magnitude: return u"Magnitude";
    case U: return u"U";
    case V: return u"V";
    case Direction: return u"Direction";
  }
  return u"";
}

HRESULT OceanWindExtractionOperator::Create(Settings settings) {
  m_settings = std::move(settings);
  const auto refuse = [](const char16_t* reason) { return ChainError(E_FAIL, {}, {}, reason); };
  const Raster& image = *m_settings.image;
  const Grid& pixels = image.view.grid;
  BasicRasterDataset* const dataset = image.view.Dataset();
  const SARProperties keys(image);
  const bool isGeoreferenced = m_settings.transform || IsValidSpatialReference(pixels.reference);
  if (!dataset || !keys || Failed(ReadSARGeometry(keys, SARRows::OfImage, m_geometry)) ||
      (!isGeoreferenced && !RadarUtil::HasPixelsOfProduct(*dataset)))
    return refuse(u"The product does not state the position of these pixels on the ground.");
  if (!m_geometry.Image().bursts.empty()) return refuse(u"The bursts of the image have to be joined first.");
  // x = column and y = -row, with the centres of pixels at whole numbers.
  if (!isGeoreferenced) m_settings.cells.extent = {-0.5, 0.5 - pixels.rows, pixels.columns - 0.5, 0.5};

  constexpr double lowest = 4e9, highest = 8e9;  // C band, in hertz
  const double frequency = keys.Number(u"SAR_Product_RadarFrequency").value_or(lowest);
  if (frequency < lowest || frequency > highest) return refuse(u"Wind needs an image in C band.");

  m_holdsPowers = HoldsPowers(image);
  m_calibrationOfImage = RadarUtil::CalibrationInHistory(*dataset);
  if (m_calibrationOfImage != toviNoCalibration) return S_OK;
  HRESULT result = m_calibrator.Init(image);
  if (Succeeded(result)) result = m_calibrator.PutRadiometricCalibType(toviSigmaNought);
  return Failed(result) ? refuse(u"The image has to be calibrated first.") : S_OK;
}

HRESULT OceanWindExtractionOperator::ReadPower(const Raster* reader, std::int64_t column, std::int64_t row,
                                               PixelBlock& power) const {
  const Raster& image = *m_settings.image;
  const auto samples = PixelBlock::Create(power.Width(), power.Height(), /*bands=*/1, image.view.pixelType);
  RETURN_IF_FAILED(ReadAligned(image, reader, column, row, *samples, ReadSlices));
  if (m_calibrationOfImage == toviNoCalibration)
    return m_calibrator.ProcessBlock({column, row, /*reader=*/nullptr, image.view.grid}, *samples, power);
  return MapPower(*samples, m_holdsPowers, power, Store::RoundClamp, [](const PowerRun&) { return S_OK; });
}

// Computes the mean power of each cell that has at least half of its pixels. `means` begins with the cell at `place`,
// from which rows are counted.
HRESULT OceanWindExtractionOperator::ReadMeans(const Raster* reader, RadarUtil::ImagePlace place, std::int32_t firstRow,
                                               std::int32_t endRow, Cells& means) const {
  const Grid& cells = m_settings.cells;
  const Grid& image = m_settings.image->view.grid;
  const auto columnOf = [&](std::int64_t cell) { return FirstPixelOf(cell, cells.columns, image.columns); };
  const auto rowOf = [&](std::int64_t cell) { return FirstPixelOf(cell, cells.rows, image.rows); };
  const std::int64_t left = std::clamp<std::int64_t>(place.column, 0, cells.columns);
  const std::int64_t right = std::clamp<std::int64_t>(place.column + means.width, left, cells.columns);
  const std::int64_t end = std::min<std::int64_t>(place.row + endRow, cells.rows);
  const std::int64_t firstColumn = columnOf(left), width = columnOf(right) - firstColumn;
  if (width == 0) return S_OK;

  constexpr std::int64_t pixelsOfStrip = std::int64_t{1} << 20;
  const std::int64_t pixelsOfRow = width * (image.rows / cells.rows + 1);  // rounded up
  const std::int64_t rowsOfStrip = std::max<std::int64_t>(pixelsOfStrip / pixelsOfRow, 1);
  for (std::int64_t top = std::max<std::int64_t>(place.row + firstRow, 0); top < end; top += rowsOfStrip) {
    if (IsCancelled()) return E_CANCELLED;
    const std::int64_t bottom = std::min(top + rowsOfStrip, end), firstLine = rowOf(top);
    const auto power = PixelBlock::Create(static_cast<std::int32_t>(width),
                                          static_cast<std::int32_t>(rowOf(bottom) - firstLine), /*bands=*/1, rstF32);
    RETURN_IF_FAILED(ReadPower(reader, firstColumn, firstLine, *power));
    const BitMask mask = power->Mask(0);
    const float* const values = power->Pixels<float>(0);
    const bool allValid = mask.AllValid();
    for (std::int64_t row = top; row < bottom; ++row)
      for (std::int64_t column = left; column < right; ++column) {
        const std::int64_t from = columnOf(column) - firstColumn, to = columnOf(column + 1) - firstColumn;
        double sum = 0;
        std::int64_t count = 0;
        for (std::int64_t line = rowOf(row); line < rowOf(row + 1); ++line)
          for (std::int64_t i = (line - firstLine) * width + from; i < (line - firstLine) * width + to; ++i) {
            if (!allValid && !mask.IsValid(i)) continue;
            sum += static_cast<double>(values[i]);
            ++count;
          }
        if (2 * count >= (to - from) * (rowOf(row + 1) - rowOf(row)))
          means.At(column - place.column, row - place.row) = sum / static_cast<double>(count);
      }
  }
  return S_OK;
}

// Computes the upper left corners of cells as longitudes and latitudes, beginning with the cell at `place`.
HRESULT OceanWindExtractionOperator::FindCorners(RadarUtil::ImagePlace place, Corners& corners) const {
  static const ComPtr<ISpatialReference> world = MakeSpatialReference("EPSG:4326");
  const Grid& cells = m_settings.cells;
  const ComPtr<IGeodataXform>& transform = m_settings.transform;
  const ComPtr<ISpatialReference> reference = transform ? MapReferenceOf(transform) : cells.reference;
  const bool isOtherMap = NeedProjecting(reference, world);
  return ParallelRows(corners.height, corners.width, [&](std::int32_t first, std::int32_t end) -> HRESULT {
    for (std::int64_t row = first; row < end; ++row) {
      const std::span points(&corners.At(0, row), static_cast<std::size_t>(corners.width));
      double column = static_cast<double>(place.column);
      for (WKSPoint& point : points)
        point = {cells.extent.xmin + column++ * cells.CellWidth(),
                 cells.extent.ymax - static_cast<double>(place.row + row) * cells.CellHeight()};
      if (transform)
        RETURN_IF_FAILED(
            transform->TransformPoints(toviNativeToMap, static_cast<std::int32_t>(points.size()), points.data()));
      else if (!IsValidSpatialReference(reference))
        m_geometry.ToGround(points, /*heights=*/std::vector<double>(points.size()));
      if (isOtherMap) RETURN_IF_FAILED(Project(points, reference, world));
    }
    return S_OK;
  });
}

// Returns NaN if the wind model has no speed for this power.
double OceanWindExtractionOperator::SpeedOf(double power, NumberPair direction, const WKSPoint& place) const {
  const LineOfSight view = LineOfSightTo(place, m_geometry);
  const double squaredSine = 1 - view.cosine * view.cosine;
  if (m_calibrationOfImage == toviBetaNought) power *= std::sqrt(squaredSine);
  if (m_calibrationOfImage == toviGammaNought) power *= view.cosine;
  if (m_settings.isHH) {  // HH is weaker than VV, for which the model holds: ratio by Thompson et al. 1998
    const double squaredTangent = squaredSine / (view.cosine * view.cosine);
    const double ratio = (1 + 0.6 * squaredTangent) / (1 + 2 * squaredTangent);
    power /= ratio * ratio;
  }
  const double towardsSatellite = direction.x * view.toSatellite.x + direction.y * view.toSatellite.y;
  return WindModel(std::acos(view.cosine) * degrees).SpeedOf(power, towardsSatellite);
}

HRESULT OceanWindExtractionOperator::Read(RadarUtil::ImagePlace place, const Raster* reader, PixelBlock& out) const {
  if (!IsReal(out.Type()) || out.Bands() > std::ssize(m_settings.bands)) return E_NOTIMPL;
  Cells means(out.Width() + 2 * margin, out.Height() + 2 * margin, unknownNumber);
  const RadarUtil::ImagePlace first{place.column - margin, place.row - margin};
  const Grid& cells = m_settings.cells;
  const Grid& image = m_settings.image->view.grid;
  const std::int64_t pixelsOfCell = std::int64_t{image.columns / cells.columns} * (image.rows / cells.rows);
  RETURN_IF_FAILED(ParallelRows(means.height, means.width * pixelsOfCell, [&](std::int32_t row, std::int32_t endRow) {
    return ReadMeans(reader, first, row, endRow, means);
  }));
  const Gradients gradients(means);
  Corners corners(out.Width() + side, out.Height() + side, {});
  RETURN_IF_FAILED(FindCorners({place.column - reach, place.row - reach}, corners));

  for (std::int32_t band = 0; band < out.Bands(); ++band) out.Mask(band).SetAllValid();
  RETURN_IF_FAILED(ParallelRows(out, [&](std::int32_t firstRow, std::int32_t endRow) -> HRESULT {
    const auto width = static_cast<std::size_t>(out.Width());
    std::vector<double> cosines(width), sines(width), values(width);
    std::vector<NumberPair> winds(width);
    for (std::int32_t row = firstRow; row < endRow; ++row) {
      if (IsCancelled()) return E_CANCELLED;
      SumAround(gradients.cosines, row, cosines);
      SumAround(gradients.sines, row, sines);
      for (std::size_t i = 0; i < width; ++i) {
        const auto column = static_cast<std::int64_t>(i);
        const double power = means.At(column + margin, row + margin);
        winds[i] = {unknownNumber, unknownNumber};
        if (!(power > 0)) continue;
        const CellGeometry cell = CellGeometryOf(corners.At(column, row), corners.At(column + side, row),
                                                 corners.At(column, row + side), corners.At(column + side, row + side));
        const NumberPair direction = DirectionOf(cosines[i], sines[i], cell);
        const double speed = SpeedOf(power, direction, cell.centre);
        winds[i] = {speed * direction.x, speed * direction.y};
      }
      for (std::int32_t band = 0; band < out.Bands(); ++band) {
        const OutputChannel channel = m_settings.bands[static_cast<std::size_t>(band)];
        std::ranges::transform(winds, values.begin(), [&](NumberPair wind) { return ValueOfChannel(wind, channel); });
        StorePixels(values.data(), out, band, std::int64_t{row} * out.Width(), out.Width(),
                    Store::RoundClamp.With(Store::NaN::Invalid));
      }
    }
    return S_OK;
  }));
  WriteRadarNoData(out);
  return S_OK;
}

}  // namespace tovi
