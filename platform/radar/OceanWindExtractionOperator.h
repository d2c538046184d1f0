// Computes the wind over the sea from a radar image: the speed from the backscatter, which grows with the roughness of
// the water, and the direction from streaks along the wind. Streaks do not show which way the wind blows, so it is
// assumed to blow eastwards.
#pragma once

#include "platform/radar/RadarCalibrator.h"
#include "platform/radar/SARGeometry.h"
#include "platform/radar/SAROceanUtil.h"

namespace tovi {

class OceanWindExtractionOperator {
 public:
  // U is the eastward and V the northward component of the wind, in metres per second. Direction is where the wind
  // blows to, in degrees clockwise from north: from 0 up to 180.
  enum OutputChannel : std::int32_t { Magnitude = 0, U = 1, V = 2, Direction = 7 };
  static const char16_t* ChannelName(OutputChannel channel);

  struct Settings {
    ComPtr<Raster> image;  // one band, in VV or HH
    bool isHH = false;     // the band is HH
    Grid cells;            // of the output; they cover the image
    // Georeferences the cells. Null if they are on a map, or if only the image's key properties state its position.
    ComPtr<IGeodataXform> transform;
    std::vector<OutputChannel> bands;
  };
  // Fails if the product lacks metadata. The error chain has the reason.
  HRESULT Create(Settings settings);

  // `place` is the cell of the block's first pixel. `reader` selects the slice of the image; null means the first one.
  HRESULT Read(RadarUtil::ImagePlace place, const Raster* reader, PixelBlock& out) const;

 private:
  using Cells = SAROceanUtil::TwoDimStorage<double>;
  using Corners = SAROceanUtil::TwoDimStorage<WKSPoint>;

  HRESULT ReadPower(const Raster* reader, std::int64_t column, std::int64_t row, PixelBlock& power) const;
  HRESULT ReadMeans(const Raster* reader, RadarUtil::ImagePlace place, std::int32_t firstRow, std::int32_t endRow,
                    Cells& means) const;
  HRESULT FindCorners(RadarUtil::ImagePlace place, Corners& corners) const;
  double SpeedOf(double power, NumberPair direction, const WKSPoint& place) const;

  Settings m_settings;
  SARGeometry m_geometry;
  std::int32_t m_calibrationOfImage = toviNoCalibration;
  Sentinel1Calibrator m_calibrator;  // used if the image is not calibrated
  bool m_holdsPowers = false;
};

}  // namespace tovi
