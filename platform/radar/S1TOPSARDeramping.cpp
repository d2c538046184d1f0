/*
 * Turns a product's annotated rates, Doppler centroids, steering rate and orbit into a quadratic
 * phase for each burst and column, and rotates samples by it. Create has to succeed first, since
 * the other public methods only read what it stores for each burst. RampOf reduces a burst and
 * column to three numbers, from which CorrectionAt gives the phase at a time. ProcessBlock and
 * ComputeDerampingDemodulationPhase both take this path, so their formulas for burst and time must
 * stay in step, or the phase restored after resampling would differ from the one removed.
 */
#include "platform/radar/S1TOPSARDeramping.h"

#include <numbers>

#include "platform/parallel/Threads.h"
#include "platform/radar/InterferogramPhase.h"
#include "platform/radar/SARPolynomials.h"

namespace tovi {

constexpr double noPhase = std::numeric_limits<double>::quiet_NaN();  // the sample becomes invalid

// Horner's scheme from the highest power down: coefficients {1, 2, 3} at 2 past the origin give 3,
// 8, then 17.
double S1TOPSARDerampingDemodulationOperator::Estimate::At(double echo) const {
  double value = 0;
  for (auto each = coefficients.rbegin(); each != coefficients.rend(); ++each) value = value * (echo - origin) + *each;
  return value;
}

// Minus the phase of a signal whose frequency is centroid + rate * t, hence 0 at
// timeWithoutCorrection.
double S1TOPSARDerampingDemodulationOperator::Ramp::CorrectionAt(double time) const {
  const double t = time - timeWithoutCorrection;
  return -std::numbers::pi * (rate * t + 2 * centroid) * t;
}

// Annotations from before 2015 have one element for each of three coefficients.
static bool ReadRampCoefficients(const ComPtr<IJSONObject>& json, const char16_t* polynomial,
                                 std::vector<double>& out) {
  if (RadarUtil::ReadCoefficients(json, polynomial, out)) return true;
  out.resize(3);
  return TryGet(json.Get(), u"c0", out[0]) && TryGet(json.Get(), u"c1", out[1]) && TryGet(json.Get(), u"c2", out[2]);
}

bool S1TOPSARDerampingDemodulationOperator::ReadEstimates(const SARProperties& keys, const char16_t* list,
                                                          const char16_t* polynomial, std::vector<Estimate>& out) {
  std::int64_t start = 0, time = 0;
  // Estimates are timed from the first line, like the bursts, so that Create can compare them.
  if (!ParseTime(keys.Text(u"SAR_Product_FirstLineUtcTime").value_or(String()), start)) return false;
  for (const Variant& element : ElementsOf(keys.List(list).Get())) {
    const auto json = ObjectOf<IJSONObject>(element);
    Estimate& estimate = out.emplace_back();
    String text;
    // One unreadable element rejects the whole list, and `out` then still holds the incomplete
    // estimate.
    if (!TryGet(json.Get(), u"azimuthTime", text) || !ParseTime(text, time) ||
        !TryGet(json.Get(), u"t0", estimate.origin) || !ReadRampCoefficients(json, polynomial, estimate.coefficients))
      return false;
    estimate.time = SecondsOf(time - start);
  }
  // Create dereferences the nearest estimate, which needs at least one.
  return !out.empty();
}

HRESULT S1TOPSARDerampingDemodulationOperator::Create(const SARProperties& keys) {
  SARGeometry geometry;
  std::vector<Estimate> rates, centroids;
  const std::optional<double> frequency = keys.Number(u"SAR_Product_RadarFrequency"),
                              steeringRate = keys.Number(u"SAR_Product_AzimuthSteeringRate");
  if (!frequency || !steeringRate || Failed(ReadSARGeometry(keys, SARRows::OfImage, geometry)) ||
      !ReadEstimates(keys, u"SAR_Product_AzimuthFmRates", u"azimuthFmRatePolynomial", rates) ||
      !ReadEstimates(keys, u"SAR_Product_DopplerCentroids", u"dataDcPolynomial", centroids))
    return E_FAIL;
  const SARImage& image = geometry.Image();
  if (image.bursts.empty()) return E_FAIL;
  m_linesPerBurst = image.linesPerBurst;
  m_lineInterval = image.lineInterval;
  m_nearRange = image.nearRange;
  m_columnSpacing = image.columnSpacing;
  m_bursts.clear();
  for (const SARImage::Burst& each : image.bursts) {
    const double middle = each.start + m_linesPerBurst * m_lineInterval / 2;
    // Returns a copy, because the lists end with Create.
    const auto nearest = [middle](const std::vector<Estimate>& estimates) {
      return *std::ranges::min_element(
          estimates, {}, [middle](const Estimate& estimate) { return std::fabs(estimate.time - middle); });
    };
    StateVector state;
    if (!geometry.Path().At(middle, state)) return E_FAIL;
    Burst& burst = m_bursts.emplace_back(Burst{.rate = nearest(rates), .centroid = nearest(centroids)});
    // The factor pi / 180 converts the steering rate from degrees to radians.
    burst.dopplerRateOfSteering =
        2 * Length(state.velocity) * *frequency * *steeringRate * (std::numbers::pi / 180) / speedOfLight;
    // A rate of 0 makes this infinite or NaN, which the next check rejects.
    burst.referenceTime = burst.centroid.At(EchoOf(/*column=*/0)) / burst.rate.At(EchoOf(/*column=*/0));
    if (!std::isfinite(burst.referenceTime)) return E_FAIL;
  }
  return S_OK;
}

double S1TOPSARDerampingDemodulationOperator::EchoOf(double column) const {
  // The echo travels the distance twice.
  return 2 / speedOfLight * (m_nearRange + column * m_columnSpacing);
}

S1TOPSARDerampingDemodulationOperator::Ramp S1TOPSARDerampingDemodulationOperator::RampOf(const Burst& burst,
                                                                                          double column) const {
  const double echo = EchoOf(column), rate = burst.rate.At(echo), centroid = burst.centroid.At(echo);
  // With a rate of -2300 and 7500 from steering, the ramp is -17250000 / -9800, about 1760 Hz/s.
  return {rate * burst.dopplerRateOfSteering / (rate - burst.dopplerRateOfSteering), centroid,
          burst.referenceTime - centroid / rate};
}

HRESULT S1TOPSARDerampingDemodulationOperator::ProcessBlock(RadarUtil::ImagePlace place, PixelBlock& block) const {
  const auto width = static_cast<std::size_t>(block.Width());
  return ParallelRows(block, [&](std::int32_t begin, std::int32_t end) -> HRESULT {
    std::vector<double> phases(width);
    std::vector<Ramp> ramps(width);
    std::int64_t burstOfRamps = -1;
    for (std::int32_t row = begin; row < end; ++row) {
      // Integer division rounds towards zero, so row -1 would otherwise land in burst 0.
      const std::int64_t imageRow = place.row + row, burst = imageRow < 0 ? -1 : imageRow / m_linesPerBurst;
      const bool isInside = burst >= 0 && burst < std::ssize(m_bursts);
      // Ramps vary by column but not by line, so they are computed again only when the burst
      // changes.
      if (isInside && burst != burstOfRamps)
        for (std::size_t i = 0; i < width; ++i)
          ramps[i] = RampOf(m_bursts[static_cast<std::size_t>(burst)],
                            static_cast<double>(place.column) + static_cast<double>(i));
      burstOfRamps = isInside ? burst : burstOfRamps;
      const double time =
          (static_cast<double>(imageRow - burst * m_linesPerBurst) - m_linesPerBurst / 2.0) * m_lineInterval;
      // RemovePhase rotates samples back by these phases.
      for (std::size_t i = 0; i < width; ++i) phases[i] = isInside ? -ramps[i].CorrectionAt(time) : noPhase;
      RETURN_IF_FAILED(RemovePhase(block, std::int64_t{row} * block.Width(), phases));
    }
    return S_OK;
  });
}

void S1TOPSARDerampingDemodulationOperator::ComputeDerampingDemodulationPhase(std::span<const double> columns,
                                                                              std::span<const double> rows,
                                                                              std::span<double> phases) const {
  for (std::size_t i = 0; i < phases.size(); ++i) {
    // Pixels reach half a row to each side of their centre: with 1500 lines, 1499.4 is in burst 0
    // and 1499.5 in burst 1.
    const double burst = std::floor((rows[i] + 0.5) / m_linesPerBurst);
    phases[i] = noPhase;
    // Written as a negation so that a NaN row also fails, before the cast to an index.
    if (!(burst >= 0 && burst < static_cast<double>(m_bursts.size())) || !std::isfinite(columns[i])) continue;
    const double time = (rows[i] - burst * m_linesPerBurst - m_linesPerBurst / 2.0) * m_lineInterval;
    phases[i] = RampOf(m_bursts[static_cast<std::size_t>(burst)], columns[i]).CorrectionAt(time);
  }
}

}  // namespace tovi
