// Transforms that model a sensor. Where such a one puts a pixel depends on the height of the ground that the pixel
// shows.
#pragma once

#include "platform/host/geometry/Transforms.h"
#include "platform/host/rasters/Raster.h"

namespace tovi {

class Archive;

inline constexpr double UndefinedElevation = -9999;

// The ground lies at Z × factor + offset. Z comes from the elevation raster; where that has none, it is the constant.
// Without a constant the ground lies there as high as the sensor's model assumes, and get_ConstantZ answers the Z that
// stands for this height in the middle of the image.
// Answering this interface marks a transform as a sensor model. Rasters share their transforms: change a copy only.
struct IElevationSettings : Interface<> {
  static constexpr GUID iid = "4FC73B78-D994-457A-90EE-A6D0015B6548"_guid;
  virtual HRESULT get_ConstantZ(double* out) = 0;
  virtual HRESULT put_ConstantZ(double z) = 0;  // UndefinedElevation and what is not finite change nothing
  virtual HRESULT get_ZFactor(double* out) = 0;
  virtual HRESULT put_ZFactor(double factor) = 0;
  virtual HRESULT get_ZOffset(double* out) = 0;
  virtual HRESULT put_ZOffset(double offset) = 0;
  virtual HRESULT get_ElevationRaster(IRaster** out) = 0;
  virtual HRESULT put_ElevationRaster(IRaster* raster) = 0;  // or null; it does not persist
  virtual HRESULT get_UseElevationRaster(VARIANT_BOOL* out) = 0;
  virtual HRESULT put_UseElevationRaster(VARIANT_BOOL value) = 0;
  // True: heights are above the geoid, not the ellipsoid. E_FAIL when the grid of the geoid is not installed.
  virtual HRESULT get_CorrectGeoid(VARIANT_BOOL* out) = 0;
  virtual HRESULT put_CorrectGeoid(VARIANT_BOOL value) = 0;
};
struct IElevationSettings2 : Interface<IElevationSettings> {
  static constexpr GUID iid = "1097E253-8B43-4EE7-AAA5-1925E40A5710"_guid;
  virtual HRESULT get_MinimumZ(double* out) = 0;
  virtual HRESULT put_MinimumZ(double z) = 0;
  virtual HRESULT get_MaximumZ(double* out) = 0;
  virtual HRESULT put_MaximumZ(double z) = 0;
};

struct WKSPointZ {
  double x = noCoordinate, y = noCoordinate, z = noCoordinate;
  bool IsEmpty() const { return std::isnan(x) || std::isnan(y); }
};

struct IPointTransform3D : Interface<> {
  static constexpr GUID iid = "A079EE4B-9E92-40CE-B83D-6BD811E33A1C"_guid;
  // In place. Towards the map z is filled in with the ground's height; towards the image it is used, unless it is NaN
  // or UndefinedElevation. Heights are above the geoid or the ellipsoid, as the settings say.
  virtual HRESULT TransformPoints3D(toviTransformDirection direction, std::int32_t count, WKSPointZ* points) = 0;
};

// Answered by sensor models that know where the camera stood, in the coordinates of the ground.
struct ISensorPosition : Interface<> {
  static constexpr GUID iid = "7F6A7B76-B55C-4EE7-81F7-39B4F8E1DAC7"_guid;
  virtual HRESULT get_SensorPosition(WKSPointZ* out) = 0;
};

// The settings of the sensor model in a transform, also of one that is wrapped or a step among others; else null.
ComPtr<IElevationSettings> ElevationSettingsOf(IGeodataXform* transform);
ComPtr<IRaster> ElevationRasterOf(IGeodataXform* transform);  // the one in use, else null

// A camera as rational polynomials, from items like "LINE_OFF=…"; null when some are missing. Its map is WGS 84.
ComPtr<IGeodataXform> MakeRationalTransform(const std::vector<String>& items);
// That of a file whose pixels lie on a map already, as they would on even ground; null for any other. The native space
// is that map.
ComPtr<IGeodataXform> CameraBehindMap(const String& file);

// What elevation settings come to, for the classes that answer them. Places are longitudes and latitudes of WGS 84.
struct Terrain {
  double constantZ = noCoordinate, zFactor = 1, zOffset = 0;  // the constant is NaN unless one was put
  double minimumZ = std::numeric_limits<double>::lowest(), maximumZ = std::numeric_limits<double>::max();
  ComPtr<Raster> raster, lentRaster;  // the second serves while there is no first
  bool usesRaster = true, correctsGeoid = false;

  const Raster* RasterInUse() const { return !usesRaster ? nullptr : raster ? raster.Get() : lentRaster.Get(); }
  // The ground's heights, above the geoid or the ellipsoid. NaN where neither the raster nor a constant tells them.
  HRESULT Heights(std::span<const WKSPoint> places, std::span<double> out) const;
  // Makes such heights heights above the ellipsoid.
  HRESULT ToEllipsoid(std::span<const WKSPoint> places, std::span<double> heights) const;
  double Limited(double height) const { return std::min(std::max(height, minimumZ), maximumZ); }  // NaN stays
  void Persist(Archive& archive);
};

// Answered by transforms that answer IElevationSettings.
struct IGround : Interface<> {
  static constexpr GUID iid = "5D0C1E7A-3F6B-4B52-9C0E-8A1B7F24D6E3"_guid;
  virtual Terrain& Ground() = 0;
};

}  // namespace tovi
