/*
 * Applies the calibration and noise tables of a radar product to blocks of pixels. Init ties the
 * object to a raster; Init and the setters call ReadTables, which asks the subclass's FormulaFor
 * which tables the settings need and loads them for each band. ProcessBlock fails until that has
 * succeeded. It then finds the block's place in the whole image, prepares the tables of each band
 * for that place, and lets MapPower hand the powers to CalibrateRun, one run at a time.
 */
#include "platform/radar/RadarCalibrator.h"

namespace tovi {
namespace {

constexpr const char16_t* noiseOfSamples = u"noiseLut";  // name of the noise before calibration, in the tables

// Values of the tables for a run of pixels. Null if a table is not used.
struct TermsOfRun {
  const double *offset, *gain, *noise, *gainOfNoise;
};

// Works in the order of the formula: offset, gain, noise. Each step has its own loop, so that a
// missing table is tested once per run and not per pixel. The arrays must not overlap, as
// `__restrict` promises. Power 100 with offset 20 and an unsquared gain of 4 gives (100 + 20) / 4
// = 30.
ALSO_FOR_AVX2 void CalibrateRun(double* __restrict power, std::size_t count, const TermsOfRun& terms,
                                bool squaresGain) {
  const double* __restrict const offset = terms.offset;
  const double* __restrict const gain = terms.gain;
  const double* __restrict const noise = terms.noise;
  const double* __restrict const gainOfNoise = terms.gainOfNoise;
  if (offset)
    for (std::size_t i = 0; i < count; ++i) power[i] += offset[i];
  if (gain && squaresGain)
    for (std::size_t i = 0; i < count; ++i) power[i] /= gain[i] * gain[i];
  if (gain && !squaresGain)
    for (std::size_t i = 0; i < count; ++i) power[i] /= gain[i];
  // The noise is in units of the samples before calibration, so it is scaled by the gain they were
  // calibrated with: noise 800 and gain 400 subtract 800 / 160000 = 0.005.
  if (noise && gainOfNoise)
    for (std::size_t i = 0; i < count; ++i) power[i] -= noise[i] / (gainOfNoise[i] * gainOfNoise[i]);
  if (noise && !gainOfNoise)
    for (std::size_t i = 0; i < count; ++i) power[i] -= noise[i];
  // The noise can exceed the power of a dark pixel, and a negative power would have no square root
  // when complex pixels are stored. NaN fails the comparison and stays NaN.
  for (std::size_t i = 0; i < count; ++i) power[i] = power[i] < 0 ? 0 : power[i];
}

}  // namespace

const char16_t* SARQuantityName(std::int32_t calibration) {
  switch (calibration) {
    case toviBetaNought: return u"betaNought";
    case toviSigmaNought: return u"sigmaNought";
    case toviGammaNought: return u"gamma";
    default: return u"";
  }
}

// ---- what is computed

RadarCalibrator::Formula Sentinel1Calibrator::FormulaFor(const Settings& settings) const {
  // Without a requested calibration the name is empty. Then no table is needed, and ProcessBlock
  // returns E_FAIL.
  if (!settings.removesNoise) return {.gain = SARQuantityName(settings.requestedCalibration)};
  // If the history states no calibration, `gainOfNoise` is empty and the noise is subtracted
  // unscaled.
  return {.noise = noiseOfSamples, .gainOfNoise = SARQuantityName(settings.existingCalibration)};
}

RadarCalibrator::Formula RCMCalibrator::FormulaFor(const Settings& settings) const {
  const String name = SARQuantityName(settings.requestedCalibration);
  // The noise is looked up under the name of the calibration, so it already has the units of the
  // calibrated samples and needs no gain.
  if (settings.removesNoise) return {.noise = name};
  if (settings.isComplex) return {.gain = name};
  // Real samples use an offset, such as "sigmaNoughtOffset", and the plain gain, while complex
  // ones use the squared gain alone.
  return {.gain = name, .offset = name + u"Offset", .squaresGain = false};
}

// The settings are ignored: noise is subtracted even after PutNoiseRemoval(0).
RadarCalibrator::Formula PAZCalibrator::FormulaFor(const Settings&) const { return {.noise = noiseOfSamples}; }

// ---- setting up

HRESULT RadarCalibrator::PutNoiseRemoval(std::int32_t removesNoise) {
  if (removesNoise != 0 && removesNoise != 1) return E_INVALIDARG;
  m_settings.removesNoise = removesNoise == 1;
  return ReadTables();
}

HRESULT RadarCalibrator::PutRadiometricCalibType(std::int32_t type) {
  if (type < toviBetaNought || type > toviGammaNought) return E_INVALIDARG;
  m_settings.requestedCalibration = type;
  return ReadTables();
}

HRESULT RadarCalibrator::Init(const Raster& raster) {
  // Without keys, ReadTables does nothing and ProcessBlock fails. An Init that returns early
  // therefore cannot leave the tables of an earlier raster in use.
  m_keys = {};
  m_hasNeededTables = false;
  BasicRasterDataset* const dataset = raster.view.Dataset();
  if (!dataset) return E_FAIL;
  const SARProperties keys(*dataset);
  RETURN_IF_FAILED(m_times.Initialize(keys));
  if (!RadarUtil::HasPixelsOfProduct(*dataset)) return E_FAIL;
  m_corner = RadarUtil::CornerInWholeImage(*dataset);
  // ReadTables keeps lists that are already filled, so those of an earlier raster must go.
  m_tablesOfBands.clear();
  for (const BandOf& band : raster.view.bands) m_tablesOfBands.push_back({band.index, /*gains=*/{}, /*noise=*/{}});
  m_settings.isComplex = IsComplex(raster.view.pixelType);
  m_settings.existingCalibration = RadarUtil::CalibrationInHistory(*dataset);
  m_holdsPowers = HoldsPowers(raster);
  m_keys = keys;
  return ReadTables();
}

// Reads the tables that the current settings need. Offsets may be missing, and then count as 0.
HRESULT RadarCalibrator::ReadTables() {
  m_hasNeededTables = false;
  if (!m_keys) return S_OK;
  const Formula formula = FormulaFor(m_settings);
  for (Tables& tables : m_tablesOfBands) {
    const auto read = [&](const char16_t* key, SARVectorList& list, std::initializer_list<String> names) {
      for (const String& name : names) {
        if (name.empty()) continue;
        // A list is read once and kept, so changing the settings later only repeats the search for
        // names.
        if (list.Vectors().empty()) SARVectorList::Read(m_keys.ListOfBand(key, tables.band), list);
        if (list.Find(name) < 0) return false;
      }
      return true;
    };
    if (!read(u"SAR_Calibration_CalibrationVectors", tables.gains, {formula.gain, formula.gainOfNoise}) ||
        !read(u"SAR_Noise_NoiseVectors", tables.noise, {formula.noise}))
      return E_FAIL;
  }
  // A formula without gain and noise would copy the samples unchanged, so it counts as not ready.
  m_hasNeededTables = !formula.gain.empty() || !formula.noise.empty();
  return S_OK;
}

double RadarCalibrator::MaximumNoise() const {
  // Takes the maximum of each band, then the lowest of these: bands with 5 and 3 give 3. A band
  // without the table counts as 0 and so makes the result 0.
  double minimum = std::numeric_limits<double>::infinity();
  const String name = FormulaFor(m_settings).noise;
  for (const Tables& tables : m_tablesOfBands) {
    const std::int32_t found = name.empty() ? -1 : tables.noise.Find(name);
    double maximum = 0;
    if (found >= 0)
      for (const SARVectorList::Vector& vector : tables.noise.Vectors())
        for (const double noise : vector.values[static_cast<std::size_t>(found)]) maximum = std::max(maximum, noise);
    minimum = std::min(minimum, maximum);
  }
  return m_tablesOfBands.empty() ? 0 : minimum;
}

// ---- pixels

// The tables of one band, for a block.
struct RadarCalibrator::Terms {
  std::optional<SARVectorBlock> gain, offset, noise, gainOfNoise;
};

HRESULT RadarCalibrator::Read(const Input& image, const Request& request, PixelBlock& out) const {
  ComPtr<PixelBlock> samples;
  RETURN_IF_FAILED(image.ReadNewBlock(request, out, out.Bands(), image.PixelType(), samples));
  return ProcessBlock(request, *samples, out);
}

HRESULT RadarCalibrator::ProcessBlock(const Request& request, const PixelBlock& samples, PixelBlock& out) const {
  if (!m_hasNeededTables) return E_FAIL;
  const Formula formula = FormulaFor(m_settings);
  const RadarUtil::ImagePlace place = RadarUtil::AdjustTLC(request, m_corner);

  std::vector<Terms> terms(static_cast<std::size_t>(out.Bands()));
  for (std::int32_t band = 0; band < out.Bands(); ++band) {
    // The block may hold a selection of the raster's bands, so the tables are found by the
    // raster's band, but `terms` is indexed by the block's. A negative band becomes a huge index
    // and is rejected too.
    const auto index = static_cast<std::size_t>(request.OutputBand(band));
    if (index >= m_tablesOfBands.size()) return E_INVALIDARG;
    const auto makeBlock = [&](const SARVectorList& list, const String& name, std::optional<SARVectorBlock>& block) {
      if (const std::int32_t found = name.empty() ? -1 : list.Find(name); found >= 0)
        block.emplace(list, found, m_times, place.column, place.row, out.Width(), out.Height());
    };
    Terms& bandTerms = terms[static_cast<std::size_t>(band)];
    makeBlock(m_tablesOfBands[index].gains, formula.gain, bandTerms.gain);
    makeBlock(m_tablesOfBands[index].gains, formula.offset, bandTerms.offset);
    makeBlock(m_tablesOfBands[index].noise, formula.noise, bandTerms.noise);
    makeBlock(m_tablesOfBands[index].gains, formula.gainOfNoise, bandTerms.gainOfNoise);
  }

  RETURN_IF_FAILED(MapPower(samples, m_holdsPowers, out, Store::RoundClamp, [&](const PowerRun& run) {
    const Terms& bandTerms = terms[static_cast<std::size_t>(run.band)];
    // Local to the call, because runs are calculated in several threads at once.
    double buffer[4][pixelsPerRun];  // for the four tables
    const std::size_t count = run.power.size();
    const auto load = [&](const std::optional<SARVectorBlock>& table, double* values) -> const double* {
      if (!table) return nullptr;
      table->InterpolateRow(run.row, run.column, {values, count});
      return values;
    };
    const TermsOfRun numbers{load(bandTerms.offset, buffer[0]), load(bandTerms.gain, buffer[1]),
                             load(bandTerms.noise, buffer[2]), load(bandTerms.gainOfNoise, buffer[3])};
    CalibrateRun(run.power.data(), count, numbers, formula.squaresGain);
    return S_OK;
  }));
  // Must follow MapPower, which sets the masks that this reads.
  WriteRadarNoData(out);
  return S_OK;
}

}  // namespace tovi
