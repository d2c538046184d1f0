// Bursts of a product whose image stacks them: line l of burst b is row b * linesPerBurst + l, and consecutive bursts
// overlap in time. Times are in seconds, see SARTexts.h.
#pragma once

#include "platform/host/geometry/Geometry.h"
#include "platform/radar/SARProperties.h"

namespace tovi {

namespace RadarUtil {

class S1Bursts {
 public:
  double firstLineTime = 0, lastLineTime = 0;
  double azimuthTimeInterval = 0;
  std::int32_t linesPerBurst = 0, burstCount = 0;  // both 0 without bursts
  std::vector<double> burstStartTimes;             // of line 0
  // For each burst and line, the column of the first and the last valid sample. Negative if there is none.
  std::vector<std::vector<std::int32_t>> firstValidSamples, lastValidSamples;

  // Example: bursts.Initialize(*input.raster). Returns E_FAIL for a product without bursts. If the bursts are already
  // joined to one continuous image, only the times are set.
  HRESULT Initialize(const SARProperties& keys);

  // Returns the line at this time in a burst with this start. It may be outside the burst.
  std::int64_t Line(double time, double burstStart) const;
  // Finds the first burst that does not end before the time, beginning with `from`. burstCount if there is none.
  HRESULT FindBurst(std::int32_t from, double time, std::int32_t& burst) const;
  // Returns the time up to which the burst supplies the lines of a continuous image. From then on, the next one does.
  HRESULT BurstTime(std::int32_t burst, double& time) const;
  // Converts points of the stacked image, x = column and y = -row at pixel centres, to the rows of a continuous image.
  HRESULT Transform(std::span<WKSPoint> points) const;
  // Returns the keys of an image that has only these bursts, counted from 1.
  HRESULT GetSelectionProperties(std::int32_t first, std::int32_t last, ComPtr<IPropertySet>& out) const;

 private:
  std::vector<Variant> m_elements;  // as stated by the product
};

}  // namespace RadarUtil

// The times at which the rows of a radar image were recorded, with or without stacked bursts.
class SARLineTimes {
 public:
  HRESULT Initialize(const SARProperties& keys);  // E_FAIL if the product does not state times

  // Bursts overlap in time, so tables that differ between bursts need two times: that of the row, and that of
  // the middle of its burst. In a continuous image, both are the same.
  struct Moment {
    double time, middleOfBurst;
  };
  Moment At(double row) const;
  double RowAt(double time) const;

  const RadarUtil::S1Bursts& Bursts() const { return m_bursts; }

 private:
  RadarUtil::S1Bursts m_bursts;
  double m_signedLineInterval = 0;  // negative if the last line was recorded first
};

}  // namespace tovi
