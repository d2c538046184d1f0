// Convert the samples of a radar image to backscatter, or remove its thermal noise, with the tables of its product. The
// results are powers, or complex numbers with that power.
//
//   Sentinel1Calibrator calibrator;
//   RETURN_IF_FAILED(calibrator.Init(*m_input.raster));
//   RETURN_IF_FAILED(calibrator.PutRadiometricCalibType(toviSigmaNought));
//   calibrator.Read(m_input, request, out)
#pragma once

#include "platform/radar/RadarPower.h"
#include "platform/radar/RadarUtil.h"
#include "platform/radar/SARVectorList.h"

namespace tovi {

// Call the setters in any order. After that, reading is thread-safe.
class RadarCalibrator {
 public:
  virtual ~RadarCalibrator() = default;

  // 1 removes noise without calibrating.
  HRESULT PutNoiseRemoval(std::int32_t removesNoise);
  // Takes any toviRadarCalibration except none: the wanted calibration or, if noise is removed, that of the samples.
  HRESULT PutRadiometricCalibType(std::int32_t type);
  // Returns E_FAIL if the product lacks a table, or if its tables are for another grid of pixels.
  HRESULT Init(const Raster& raster);

  // Returns the maximum of the noise tables, for the band in which it is lowest. 0 if no noise is removed.
  double MaximumNoise() const;

  HRESULT Read(const Input& image, const Request& request, PixelBlock& out) const;
  // `samples` are those of the requested block. If a sample is invalid, the output gets the NoData value of radar
  // images.
  HRESULT ProcessBlock(const Request& request, const PixelBlock& samples, PixelBlock& out) const;

 protected:
  struct Settings {
    bool removesNoise = false;
    // By PutRadiometricCalibType. If noise is removed, it is the caller's statement about the samples, which only
    // RCMCalibrator uses.
    std::int32_t requestedCalibration = toviNoCalibration;
    std::int32_t existingCalibration = toviNoCalibration;  // according to the image's history
    bool isComplex = false;
  };
  // new power = (power + offset) / gain² - noise / gainOfNoise². Tables with an empty name are not used.
  struct Formula {
    String gain, offset, noise, gainOfNoise;
    bool squaresGain = true;  // if false, `gain` is not squared
  };
  virtual Formula FormulaFor(const Settings& settings) const = 0;

 private:
  struct Tables {  // of one band; empty until they are needed
    std::int32_t band;
    SARVectorList gains, noise;
  };
  struct Terms;
  HRESULT ReadTables();

  Settings m_settings;
  SARProperties m_keys;
  bool m_hasNeededTables = false, m_holdsPowers = false;
  SARLineTimes m_times;
  std::vector<Tables> m_tablesOfBands;
  WKSPoint m_corner{};  // upper left corner of the dataset, in native coordinates
};

// Sentinel-1. Can also remove the noise of uncalibrated images.
class Sentinel1Calibrator final : public RadarCalibrator {
 protected:
  Formula FormulaFor(const Settings& settings) const override;
};

// RCM and RADARSAT-2, whose noise is removed after calibration.
class RCMCalibrator final : public RadarCalibrator {
 protected:
  Formula FormulaFor(const Settings& settings) const override;
};

// PAZ. Only removes noise, before calibration.
class PAZCalibrator final : public RadarCalibrator {
 protected:
  Formula FormulaFor(const Settings& settings) const override;
};

// Returns the name in tables of calibration and noise: "betaNought", "sigmaNought" or "gamma". Empty for no
// calibration.
const char16_t* SARQuantityName(std::int32_t calibration);

}  // namespace tovi
