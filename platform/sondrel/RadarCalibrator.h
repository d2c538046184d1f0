// Calibrators turn the samples of a radar image into backscatter, or remove its thermal noise, by the tables of its
// product. What they make is power, or complex pairs with that power.
//
//   Sentinel1Calibrator calibrator;
//   RETURN_IF_FAILED(calibrator.Init(*m_input.raster));
//   RETURN_IF_FAILED(calibrator.PutRadiometricCalibType(toviSigmaNought));
//   calibrator.Read(m_input, request, out)
#pragma once

#include "platform/sondrel/RadarPower.h"
#include "platform/sondrel/RadarUtil.h"
#include "platform/sondrel/SARVectorList.h"

namespace tovi {

// The calls that set it up come in any order. Afterwards it serves reads from many threads.
class RadarCalibrator {
 public:
  virtual ~RadarCalibrator() = default;

  // 1: noise is removed, and nothing calibrated.
  HRESULT PutNoiseRemoval(std::int32_t removesNoise);
  // A toviRadarCalibration, but not none: what is wanted, or what the samples are whose noise is removed.
  HRESULT PutRadiometricCalibType(std::int32_t type);
  // E_FAIL when the product lacks a table, or when its tables are for another grid of pixels.
  HRESULT Init(const Raster& raster);

  // The largest number in the tables of noise of the band that has the least; 0 when no noise is removed.
  double MostNoise() const;

  HRESULT Read(const Input& image, const Request& request, PixelBlock& out) const;
  // The samples of the block that is asked for. The output is valid where they are, and has the radar NoData elsewhere.
  HRESULT ProcessBlock(const Request& request, const PixelBlock& samples, PixelBlock& out) const;

 protected:
  struct Settings {
    bool removesNoise = false;
    std::int32_t type = toviNoCalibration;
    std::int32_t doneType = toviNoCalibration;  // by the image's history
    bool isComplex = false;
  };
  // new power = (power + offset) / gain - noise / gain of noise. Tables without a name do not take part.
  struct Formula {
    String gain, offset, noise, gainOfNoise;
    bool squaresGain = true;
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
  bool m_isComplete = false, m_holdsPowers = false;
  SARLineTimes m_times;
  std::vector<Tables> m_bands;
  WKSPoint m_corner{};  // the image's upper left one
};

// Of uncalibrated images too, the noise can be removed.
class Sentinel1Calibrator final : public RadarCalibrator {
 protected:
  Formula FormulaFor(const Settings& settings) const override;
};

// RCM and RADARSAT-2, whose noise is removed after calibration.
class RCMCalibrator final : public RadarCalibrator {
 protected:
  Formula FormulaFor(const Settings& settings) const override;
};

// Only removes noise, before calibration.
class PAZCalibrator final : public RadarCalibrator {
 protected:
  Formula FormulaFor(const Settings& settings) const override;
};

// The names in tables of calibration and noise: "betaNought", "sigmaNought", "gamma"; empty for none.
const char16_t* SARQuantityName(std::int32_t calibration);

}  // namespace tovi
