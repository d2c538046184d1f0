// While a TOPS image is taken the antenna turns forwards, and the phase of its samples runs with the square of the time
// from the middle of a burst. No resampling survives that, so the phase is turned back first and restored afterwards.
#pragma once

#include "platform/sondrel/RadarUtil.h"
#include "platform/sondrel/SARGeometry.h"

namespace tovi {

class S1TOPSARDerampingDemodulationOperator {
 public:
  HRESULT Create(const SARProperties& keys);  // E_FAIL when the product does not describe its bursts

  // Turns the phase of complex samples back, in place. The block's first pixel is at that place in the stacked image.
  HRESULT ProcessBlock(RadarUtil::ImagePlace place, PixelBlock& block) const;
  // The phase by which it is turned at places between the pixels too; NaN outside the bursts.
  void ComputeDerampingDemodulationPhase(std::span<const double> columns, std::span<const double> rows,
                                         std::span<double> phases) const;

 private:
  // By powers of the seconds that an echo takes longer than `origin`.
  struct Estimate {
    double time = 0, origin = 0;
    std::vector<double> coefficients;

    double At(double echo) const;
  };
  struct Burst {
    Estimate rate, centroid;
    double steering = 0, reference = 0;
  };
  // What a column of a burst has.
  struct Ramp {
    double rate, centroid, zero;

    double PhaseAt(double time) const;
  };
  static bool ReadEstimates(const SARProperties& keys, const char16_t* list, const char16_t* polynomial,
                            std::vector<Estimate>& out);
  double EchoOf(double column) const;
  Ramp RampOf(const Burst& burst, double column) const;

  std::vector<Burst> m_bursts;
  std::int32_t m_lines = 0;  // of a burst
  double m_interval = 0, m_nearRange = 0, m_spacing = 0;
};

}  // namespace tovi
