// Geolocation of a radar image. A pixel stands for the time at which the satellite passed a point, and for the
// distance. With the orbit and a height, these give the position on the ground.
#pragma once

#include "platform/host/geometry/Geometry.h"
#include "platform/radar/Orbit.h"

namespace tovi {

class SARProperties;

// The geometry of an image, according to its product. Times are seconds from the first line.
struct SARImage {
  std::int32_t columns = 0, rows = 0;
  double lineInterval = 0;  // negative if the last line was recorded first

  // Stacked bursts. Each has its own start time, and supplies the points that the satellite passed until `end`.
  struct Burst {
    double start, end;
  };
  std::int32_t linesPerBurst = 0;
  std::vector<Burst> bursts;  // none in a continuous image

  double nearRange = 0;      // distance of the nearest column from the satellite
  double columnSpacing = 0;  // on the ground if there are conversions, otherwise along the line of sight
  // ground range = sum of toGround[i] * (range - slantOrigin)^i
  // range = sum of toSlant[i] * (ground range - groundOrigin)^i
  struct RangeConversion {
    double time = 0, slantOrigin = 0, groundOrigin = 0;
    std::vector<double> toGround, toSlant;
  };
  std::vector<RangeConversion> conversions;  // ordered by time

  bool isFirstColumnFarthest = false;  // column 0 is the farthest
  bool looksLeft = false;
  double groundHeight = 0;  // in the middle of the image, above the ellipsoid
};

class SARGeometry {
 public:
  // Returns E_FAIL if the image has no pixels, times or ranges, or if the orbit has no positions.
  static HRESULT Create(SARImage image, Orbit orbit, SARGeometry& out);

  const SARImage& Image() const { return m_image; }
  const Orbit& Path() const { return m_orbit; }

  struct LineOfSight {
    double time = noCoordinate, range = noCoordinate;
  };
  LineOfSight LineOfSightTo(double column, double row) const;
  // Returns x = column and y = row, which may be outside the image.
  WKSPoint PixelOf(const LineOfSight& sight) const;

  // Returns the sight of an earth-fixed point. NaN if it is on the side where the radar does not look.
  LineOfSight LineOfSightTo(const Vector3& point) const;
  // Finds the earth-fixed point with this sight and height above the ellipsoid. Returns false if there is none.
  bool FindGround(const LineOfSight& sight, double height, Vector3& point) const;

  // Convert in place between pixels, x = column and y = -row, and longitudes and latitudes, at heights above the
  // ellipsoid. Points without a solution become empty.
  void ToGround(std::span<WKSPoint> points, std::span<const double> heights) const;
  void ToImage(std::span<WKSPoint> points, std::span<const double> heights) const;

 private:
  // The position of the satellite, and the directions in which it saw the ground.
  struct SatellitePosition {
    double time = noCoordinate;
    Vector3 satellite, down, sideways;
    double radius = 0;  // of the earth below the satellite
  };
  class Patch;
  bool FindSatellitePosition(double time, SatellitePosition& out) const;
  static bool FindGround(const SatellitePosition& position, double range, double height, Vector3& point);
  bool IsOnVisibleSide(double sideways) const { return m_image.looksLeft ? sideways < 0 : sideways > 0; }
  const SARImage::RangeConversion& ConversionAt(double time) const;

  SARImage m_image;
  Orbit m_orbit;
  double m_middleTime = 0;
  double m_patchColumns = 0, m_patchHeight = 0;  // size of the patches in which coordinates are interpolated
};

// Reads the geometry of a product from its keys. Rows are those of the image, or the lines of a continuous image
// without bursts. Returns E_FAIL if keys are missing.
enum class SARRows { OfImage, Continuous };
HRESULT ReadSARGeometry(const SARProperties& keys, SARRows rows, SARGeometry& out);

// WGS 84, in degrees and metres.
Vector3 ToEarthFixed(double longitude, double latitude, double height);
WKSPoint ToLongitudeLatitude(const Vector3& point);

}  // namespace tovi
