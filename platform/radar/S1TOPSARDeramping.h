// In TOPS mode, the antenna turns forwards during a burst, so that the phase changes with the square of the time from
// the middle of the burst. Resampling would destroy this phase, so it is removed before (deramping) and restored
// afterwards.
#pragma once

#include "platform/radar/RadarUtil.h"
#include "platform/radar/SARGeometry.h"

namespace tovi {

class S1TOPSARDerampingDemodulationOperator {
 public:
  HRESULT Create(const SARProperties& keys);  // E_FAIL if the product does not describe its bursts

  // Removes the phase from complex samples, in place. `place` is the position of the block's first pixel in the image,
  // which has the bursts one below the other.
  HRESULT ProcessBlock(RadarUtil::ImagePlace place, PixelBlock& block) const;
  // Returns the phase by which ProcessBlock rotates samples, also for positions between pixels. NaN outside the bursts.
  void ComputeDerampingDemodulationPhase(std::span<const double> columns, std::span<const double> rows,
                                         std::span<double> phases) const;

 private:
  // The product's estimate of a quantity at one time: a polynomial of the seconds that an echo takes, minus `origin`.
  // `time` is in seconds after the image's first line.
  struct Estimate {
    double time = 0, origin = 0;
    std::vector<double> coefficients;

    double At(double echo) const;
  };
  struct Burst {
    Estimate rate, centroid;           // of the Doppler frequency, in Hz/s and Hz
    double dopplerRateOfSteering = 0;  // of the turning antenna, in Hz/s
    double referenceTime = 0;  // in seconds; chosen so that Ramp::timeWithoutCorrection is 0 in the first column
  };
  // The correction of a burst in one column: the phase by which samples are rotated.
  struct Ramp {
    double rate, centroid, timeWithoutCorrection;

    double CorrectionAt(double time) const;  // in seconds from the middle of the burst
  };
  static bool ReadEstimates(const SARProperties& keys, const char16_t* list, const char16_t* polynomial,
                            std::vector<Estimate>& out);
  double EchoOf(double column) const;
  Ramp RampOf(const Burst& burst, double column) const;

  std::vector<Burst> m_bursts;
  std::int32_t m_linesPerBurst = 0;
  double m_lineInterval = 0;                    // in seconds
  double m_nearRange = 0, m_columnSpacing = 0;  // metres from the satellite to the first column, and between columns
};

}  // namespace tovi
