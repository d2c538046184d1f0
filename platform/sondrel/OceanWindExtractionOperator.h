// The wind over the sea, from a radar image. Its speed follows from how brightly the rough water shines. It blows along
// the streaks that it draws on the water; they do not tell from which end, so it is taken to blow eastwards.
#pragma once

#include "platform/sondrel/RadarCalibrator.h"
#include "platform/sondrel/SARGeometry.h"
#include "platform/sondrel/SAROceanUtil.h"

namespace tovi {

class OceanWindExtractionOperator {
 public:
  // U is the part of the wind towards the east, V towards the north, in metres a second. The direction is that in which
  // it blows, in degrees from north over east: from 0 up to 180.
  enum OutputChannel : std::int32_t { Magnitude = 0, U = 1, V = 2, Direction = 7 };
  static const char16_t* ChannelName(OutputChannel channel);

  struct Settings {
    ComPtr<Raster> image;  // one band, in VV or HH
    bool isHorizontal = false;
    Grid cells;                       // of the output; they cover the image
    ComPtr<IGeodataXform> transform;  // places the cells; null on the map, and for images that only their keys place
    std::vector<OutputChannel> bands;
  };
  // Fails, with the reason in the error chain, when the product does not suffice.
  HRESULT Create(Settings settings);

  // The block's first pixel is that cell. `reader` tells which of the image's slices is meant; null: the first.
  HRESULT Read(RadarUtil::ImagePlace place, const Raster* reader, PixelBlock& out) const;

 private:
  using Cells = SAROceanUtil::TwoDimStorage<double>;
  using Corners = SAROceanUtil::TwoDimStorage<WKSPoint>;

  HRESULT ReadPower(const Raster* reader, std::int64_t column, std::int64_t row, PixelBlock& power) const;
  HRESULT ReadMeans(const Raster* reader, RadarUtil::ImagePlace place, std::int32_t firstRow, std::int32_t endRow,
                    Cells& means) const;
  HRESULT FindCorners(RadarUtil::ImagePlace place, Corners& corners) const;
  double SpeedOf(double power, PointPair direction, const WKSPoint& place) const;

  Settings m_settings;
  SARGeometry m_geometry;
  std::int32_t m_calibration = toviNoCalibration;  // of the image
  Sentinel1Calibrator m_calibrator;                // when it has none
  bool m_holdsPowers = false;
};

}  // namespace tovi
