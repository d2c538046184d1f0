/*
 * Removes from a complex interferogram the phase that follows from the geometry of its two radar
 * images. InterferogramDelays reads both geometries in Create and then tells, for a pixel of the
 * reference image, how much farther the ground is from the secondary sensor. One operator removes
 * this for ground at height zero, the other only what the terrain adds to it, so the two
 * complement each other. Both turn metres into radians with PhaseOf and rotate the samples with
 * RemovePhase. Create must succeed before ProcessBlock runs.
 */
#include "platform/radar/InterferogramPhase.h"

#include <numbers>

#include "platform/host/rasters/BasicSensorTransform.h"
#include "platform/parallel/Threads.h"

namespace tovi {
namespace {

// NaN passes through the arithmetic that follows, so RemovePhase finally marks the pixel invalid.
// AtSeaLevel also uses that it differs from every number.
constexpr double noDelay = std::numeric_limits<double>::quiet_NaN();

// Returns whether the second orbit is a copy of the first one with other times.
bool IsSameOrbitShifted(const SARGeometry& a, const SARGeometry& b, double shift) {
  constexpr double samePlace = 1e-3, sameTime = 1e-5;  // metres and seconds
  const double last = b.Image().rows * b.Image().lineInterval;
  for (const double time : {0.0, last}) {
    StateVector there;
    if (!b.Path().At(time, there)) return false;
    const double guess = a.LineOfSightTo(/*column=*/0, a.Image().rows / 2).time;
    const Orbit::ClosestApproach passing = a.Path().FindClosestApproach(there.position, guess);
    // The negated comparison also rejects NaN. If the times differ by just `shift`, both orbits
    // describe the same pass. For images 12 days apart, `shift` is 1036800 s; a passing.time equal
    // to `time` is off by all of that, which gives away a copy.
    if (!(passing.range < samePlace) || std::fabs(passing.time - time - shift) < sameTime) return false;
  }
  return true;
}

// Sensor model of a radar image, with which FindGround intersects the lines of sight with the terrain.
class ImageModel final : public SensorModel {
 public:
  // Keeps a reference, so the geometry must outlive the model.
  explicit ImageModel(const SARGeometry& geometry) : m_geometry(geometry) {}
  HRESULT ProjectAtHeights(toviTransformDirection direction, std::span<WKSPoint> points,
                           std::span<const double> heights) const override {
    if (direction == toviNativeToMap) m_geometry.ToGround(points, heights);
    else m_geometry.ToImage(points, heights);
    return S_OK;
  }
  double AssumedGroundHeight() const override { return m_geometry.Image().groundHeight; }

 private:
  const SARGeometry& m_geometry;
};

// Multiplies each sample by cos - i sin of its phase, which keeps its magnitude: 0 + 1i with a
// phase of pi/2 becomes 1 + 0i. `first` is the index in the block of the pixel that phases[0]
// belongs to.
template <class T>
void RemovePhase(PixelBlock& block, std::int64_t first, std::span<const double> phases) {
  for (std::int32_t band = 0; band < block.Bands(); ++band) {
    BitMask mask = block.Mask(band);
    T* sample = block.Pixels<T>(band) + 2 * first;  // a real and an imaginary part
    for (std::size_t i = 0; i < phases.size(); ++i, sample += 2) {
      if (!std::isfinite(phases[i])) {
        mask.SetInvalid(first + static_cast<std::int64_t>(i));
        continue;
      }
      const double c = std::cos(phases[i]), s = std::sin(phases[i]);
      // Both parts are read before either is written, because each result needs both.
      const auto real = static_cast<double>(sample[0]), imaginary = static_cast<double>(sample[1]);
      sample[0] = static_cast<T>(real * c + imaginary * s);
      sample[1] = static_cast<T>(imaginary * c - real * s);
    }
  }
}

}  // namespace

HRESULT RemovePhase(PixelBlock& block, std::int64_t first, std::span<const double> phases) {
  if (block.Type() == rstComplexF32) RemovePhase<float>(block, first, phases);
  else if (block.Type() == rstComplexF64) RemovePhase<double>(block, first, phases);
  else return E_NOTIMPL;
  return S_OK;
}

HRESULT InterferogramDelays::Create(const Raster& reference, const Raster& secondary) {
  auto *const referenceDataset = reference.view.Dataset(), *const secondaryDataset = secondary.view.Dataset();
  if (!referenceDataset || !secondaryDataset) return E_FAIL;
  const SARProperties keys(*referenceDataset), acquisition = RadarUtil::GetAcquisitionProperties(*secondaryDataset);
  if (!keys || !acquisition) return E_FAIL;
  const std::optional<double> frequency = keys.Number(u"SAR_Product_RadarFrequency");
  if (!frequency || !(*frequency > 0)) return E_FAIL;
  RETURN_IF_FAILED(ReadSARGeometry(keys, SARRows::OfImage, m_reference));
  RETURN_IF_FAILED(ReadSARGeometry(acquisition, SARRows::Continuous, m_secondary));
  const double shift = acquisition.Time(u"SAR_Product_FirstLineUtcTime").value_or(0) -
                       keys.Time(u"SAR_Product_FirstLineUtcTime").value_or(0);
  // With a copied orbit both sensors would be in the same place and the delays close to zero, so
  // hardly any phase would be removed.
  if (IsSameOrbitShifted(m_reference, m_secondary, shift)) return E_FAIL;
  // The wave travels there and back, so a metre of delay counts twice: at 6 GHz the wavelength is
  // about 0.05 m, which gives about 251 radians per metre.
  m_phasePerMetre = 4 * std::numbers::pi * *frequency / speedOfLight;
  return S_OK;
}

// `sight` must come from the reference image, since its range is subtracted. The result is
// positive if the secondary sensor is farther away.
double InterferogramDelays::At(const SARGeometry::LineOfSight& sight, double height) const {
  Vector3 ground;
  if (!m_reference.FindGround(sight, height, ground)) return noDelay;
  return m_secondary.LineOfSightTo(ground).range - sight.range;
}

// Interpolates with a cubic through exact values, 256 columns apart. This is as good as computing each value, because
// they change smoothly along a row.
void InterferogramDelays::AtSeaLevel(std::int64_t column, std::int64_t row, std::span<double> out) const {
  constexpr double step = 256;
  double first = noDelay;  // `exact` has the values of the columns from (first - 1) * step on; none yet
  std::array<double, 4> exact{};
  for (double& delay : out) {
    const double place = static_cast<double>(column++) / step, before = std::floor(place), s = place - before;
    // True for the first column too, as NaN equals nothing. Column 640 gives place 2.5, before 2
    // and s 0.5, with exact values at columns 256, 512, 768 and 1024 and weights -0.0625, 0.5625,
    // 0.5625 and -0.0625. One NaN among the four makes all columns of the step NaN.
    if (before != first) {
      first = before;
      for (int i = 0; i < 4; ++i)
        exact[static_cast<std::size_t>(i)] =
            At(m_reference.LineOfSightTo((first + i - 1) * step, static_cast<double>(row)), /*height=*/0);
    }
    delay = -s * (s - 1) * (s - 2) / 6 * exact[0] + (s + 1) * (s - 1) * (s - 2) / 2 * exact[1] -
            (s + 1) * s * (s - 2) / 2 * exact[2] + (s + 1) * s * (s - 1) / 6 * exact[3];
  }
}

HRESULT InterferogramFlatEarthPhaseGenOperator::ProcessBlock(RadarUtil::ImagePlace place, PixelBlock& block) const {
  return ParallelRows(block, [&](std::int32_t begin, std::int32_t end) -> HRESULT {
    std::vector<double> phases(static_cast<std::size_t>(block.Width()));
    for (std::int32_t row = begin; row < end; ++row) {
      if (IsCancelled()) return E_CANCELLED;
      m_delays.AtSeaLevel(place.column, place.row + row, phases);  // in metres, which the next line converts
      for (double& phase : phases) phase = m_delays.PhaseOf(phase);
      RETURN_IF_FAILED(RemovePhase(block, std::int64_t{row} * block.Width(), phases));
    }
    return S_OK;
  });
}

HRESULT InterferogramTerrainPhaseGenOperator::Create(const Raster& reference, const Raster& secondary,
                                                     ComPtr<Raster> elevation, bool correctsGeoid) {
  if (!elevation) return E_INVALIDARG;
  m_terrain.raster = std::move(elevation);
  m_terrain.correctsGeoid = correctsGeoid;
  RETURN_IF_FAILED(m_terrain.ToEllipsoid({}, {}));  // fails if the geoid's grid is not installed
  return m_delays.Create(reference, secondary);
}

HRESULT InterferogramTerrainPhaseGenOperator::ProcessBlock(RadarUtil::ImagePlace place, PixelBlock& block) const {
  const SARGeometry& image = m_delays.Reference();
  const auto width = static_cast<std::size_t>(block.Width());
  return ParallelRows(block, [&](std::int32_t begin, std::int32_t end) -> HRESULT {
    // Finds the ground in each pixel, for several rows at once because they lie on the same part of the terrain.
    constexpr std::int32_t rowsAtOnce = 64;
    std::vector<double> phases(width);
    // The inner loop over `row` advances it to `next`, so this one has no step of its own.
    for (std::int32_t row = begin; row < end;) {
      const std::int32_t next = std::min(row + rowsAtOnce, end);
      std::vector<WKSPoint> points;
      // Goes row by row, the order in which `height` later runs through the results. The y
      // coordinate is the negative row: column 10 of row 3 is (10, -3).
      for (std::int32_t r = row; r < next; ++r)
        for (std::int32_t c = 0; c < block.Width(); ++c)
          points.push_back({static_cast<double>(place.column + c), -static_cast<double>(place.row + r)});
      std::vector<double> heights(points.size());
      RETURN_IF_FAILED(FindGround(ImageModel(image), m_terrain, points, heights));
      RETURN_IF_FAILED(m_terrain.ToEllipsoid(points, heights));
      for (const double* height = heights.data(); row < next; ++row) {
        if (IsCancelled()) return E_CANCELLED;
        m_delays.AtSeaLevel(place.column, place.row + row, phases);  // in metres, which the loop converts
        for (std::size_t c = 0; c < width; ++c) {
          const SARGeometry::LineOfSight sight = image.LineOfSightTo(
              static_cast<double>(place.column) + static_cast<double>(c), static_cast<double>(place.row + row));
          // phases[c] holds the delay at sea level until it is replaced by the phase that the
          // terrain adds: 12.30 m against 12.25 m leaves 0.05 m, about 12.6 radians at 6 GHz.
          phases[c] = m_delays.PhaseOf(m_delays.At(sight, *height++) - phases[c]);
        }
        RETURN_IF_FAILED(RemovePhase(block, std::int64_t{row} * block.Width(), phases));
      }
    }
    return S_OK;
  });
}

}  // namespace tovi
