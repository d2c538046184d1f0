// Where a radar image lies on the ground. The radar knows a point by when it flew past it and by how far away it was
// then; the orbit turns these two into a place, given the height.
#pragma once

#include "platform/host/geometry/Geometry.h"
#include "platform/sondrel/Orbit.h"

namespace tovi {

class SARProperties;

// What a product tells about its image. Times are seconds from the first line.
struct SARImage {
  std::int32_t columns = 0, rows = 0;
  double lineInterval = 0;  // negative when the last line was seen first

  // Stacked bursts: each begins at its own time, and supplies what the satellite passed up to `end`.
  struct Burst {
    double start, end;
  };
  std::int32_t linesPerBurst = 0;
  std::vector<Burst> bursts;  // none in a continuous image

  double nearRange = 0;      // of column 0, from the satellite
  double columnSpacing = 0;  // on the ground when there are conversions, else along the line of sight
  // ground range = sum of toGround[i] * (range - slantOrigin)^i, and range that of toSlant[i] * (ground -
  // groundOrigin)^i
  struct RangeConversion {
    double time = 0, slantOrigin = 0, groundOrigin = 0;
    std::vector<double> toGround, toSlant;
  };
  std::vector<RangeConversion> conversions;  // by time

  bool startsFar = false;  // column 0 is the farthest
  bool looksLeft = false;
  double groundHeight = 0;  // in the middle, above the ellipsoid
};

class SARGeometry {
 public:
  // E_FAIL for an image without pixels, times or ranges, and for an orbit without positions.
  static HRESULT Create(SARImage image, Orbit orbit, SARGeometry& out);

  const SARImage& Image() const { return m_image; }
  const Orbit& Path() const { return m_orbit; }

  struct Sight {
    double time = noCoordinate, range = noCoordinate;
  };
  Sight SightOf(double column, double row) const;
  // x = column, y = row; also outside the image.
  WKSPoint PixelOf(const Sight& sight) const;

  // The sight of an earth-fixed point; NaN for what lies on the side where the radar does not look.
  Sight SightOf(const Vector3& point) const;
  // The earth-fixed point that is seen so, at a height above the ellipsoid. False when there is none.
  bool FindGround(const Sight& sight, double height, Vector3& point) const;

  // Between pixels, x = column and y = -row, and longitudes and latitudes at heights above the ellipsoid. In place; a
  // point without solution becomes empty.
  void ToGround(std::span<WKSPoint> points, std::span<const double> heights) const;
  void ToImage(std::span<WKSPoint> points, std::span<const double> heights) const;

 private:
  // Where the satellite was, and the directions in which it saw the ground.
  struct Stand {
    double time = noCoordinate;
    Vector3 satellite, down, aside;
    double radius = 0;  // of the earth below
  };
  class Patch;
  bool FindStand(double time, Stand& out) const;
  static bool FindGround(const Stand& stand, double range, double height, Vector3& point);
  bool Sees(double aside) const { return m_image.looksLeft ? aside < 0 : aside > 0; }
  const SARImage::RangeConversion& ConversionAt(double time) const;

  SARImage m_image;
  Orbit m_orbit;
  double m_middleTime = 0;
  double m_patchColumns = 0, m_patchHeight = 0;  // over which places are interpolated
};

// Of the product that the keys describe. Rows are those of the image, or the lines of a continuous one, which has
// no bursts. E_FAIL when the keys do not suffice.
enum class SARRows { OfImage, Continuous };
HRESULT ReadSARGeometry(const SARProperties& keys, SARRows rows, SARGeometry& out);

// WGS 84, in degrees and metres.
Vector3 ToEarthFixed(double longitude, double latitude, double height);
WKSPoint ToLongitudeLatitude(const Vector3& point);

}  // namespace tovi
