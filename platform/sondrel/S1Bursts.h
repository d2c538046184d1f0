// Images that stack the bursts of a product: line l of burst b is row b * linesPerBurst + l, and consecutive bursts
// overlap in time. Times are seconds, see SARTexts.h.
#pragma once

#include "platform/host/geometry/Geometry.h"
#include "platform/sondrel/SARProperties.h"

namespace tovi {

namespace RadarUtil {

class S1Bursts {
 public:
  double firstLineTime = 0, lastLineTime = 0;
  double azimuthTimeInterval = 0;
  std::int32_t linesPerBurst = 0, burstCount = 0;  // both 0 without bursts
  std::vector<double> burstStartTimes;             // of line 0
  // Columns by burst and line; negative where the line has no valid sample.
  std::vector<std::vector<std::int32_t>> firstValidSamples, lastValidSamples;

  // bursts.Initialize(*input.raster). E_FAIL for a product without bursts. One whose bursts were joined has none left,
  // but its times.
  HRESULT Initialize(const SARProperties& keys);

  // The line of a burst that starts at that time; it may lie outside the burst.
  std::int64_t Line(double time, double burstStart) const;
  // The first burst from `from` on that does not end before the time; burstCount when there is none.
  HRESULT FindBurst(std::int32_t from, double time, std::int32_t& burst) const;
  // Up to this time the burst supplies the lines of a continuous image, from then on the next one.
  HRESULT BurstTime(std::int32_t burst, double& time) const;
  // Moves points of the stacked image, x = column and y = -row, to the rows of a continuous one.
  HRESULT Transform(std::span<WKSPoint> points) const;
  // What the keys become when only these bursts are left, counted from 1.
  HRESULT GetSelectionProperties(std::int32_t first, std::int32_t last, ComPtr<IPropertySet>& out) const;

 private:
  std::vector<Variant> m_elements;  // as the product has them
};

}  // namespace RadarUtil

// When the rows of a radar image were seen, whether it stacks bursts or not.
class SARLineTimes {
 public:
  HRESULT Initialize(const SARProperties& keys);  // E_FAIL when the product does not tell

  // Two bursts see the same moment: `burst` is the middle of the one that the row belongs to, or the row's own time in
  // a continuous image. Tables that differ between bursts are looked up by both.
  struct Moment {
    double time, burst;
  };
  Moment At(double row) const;
  double RowAt(double time) const;

  const RadarUtil::S1Bursts& Bursts() const { return m_bursts; }

 private:
  RadarUtil::S1Bursts m_bursts;
  double m_step = 0;  // negative in an image whose last line was seen first
};

}  // namespace tovi
