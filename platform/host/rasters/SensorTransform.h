// Transforms of sensor models: the position of a pixel on the map depends on the height of the ground there.
#pragma once

#include "platform/host/geometry/Transforms.h"
#include "platform/host/rasters/Raster.h"

namespace tovi {

class Archive;

inline constexpr double UndefinedElevation = -9999;

// The height of the ground is Z × factor + offset. Z comes from the elevation raster, or from the constant where the
// raster has no value. Without a constant, the ground has the height that the sensor model assumes, and get_ConstantZ
// returns the Z for it at the centre of the image.
// Implementing this interface marks a transform as a sensor model. Rasters share their transforms, so modify only
// copies.
struct IElevationSettings : Interface<> {
  static constexpr GUID iid = "4FC73B78-D994-457A-90EE-A6D0015B6548"_guid;
  virtual HRESULT get_ConstantZ(double* out) = 0;
  virtual HRESULT put_ConstantZ(double z) = 0;  // ignores UndefinedElevation and values that are not finite
  virtual HRESULT get_ZFactor(double* out) = 0;
  virtual HRESULT put_ZFactor(double factor) = 0;
  virtual HRESULT get_ZOffset(double* out) = 0;
  virtual HRESULT put_ZOffset(double offset) = 0;
  virtual HRESULT get_ElevationRaster(IRaster** out) = 0;
  virtual HRESULT put_ElevationRaster(IRaster* raster) = 0;  // may be null; is not persisted
  virtual HRESULT get_UseElevationRaster(VARIANT_BOOL* out) = 0;
  virtual HRESULT put_UseElevationRaster(VARIANT_BOOL value) = 0;
  // Whether heights are above the geoid instead of the ellipsoid. E_FAIL if the geoid's grid is not installed.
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
  // Transforms in place. Towards the map, z receives the height of the ground. Towards the image, z is used unless it
  // is NaN or UndefinedElevation. Heights are above the geoid or the ellipsoid, as the settings say.
  virtual HRESULT TransformPoints3D(toviTransformDirection direction, std::int32_t count, WKSPointZ* points) = 0;
};

// Implemented by sensor models that know the position of the camera, in the coordinates of the ground.
struct ISensorPosition : Interface<> {
  static constexpr GUID iid = "7F6A7B76-B55C-4EE7-81F7-39B4F8E1DAC7"_guid;
  virtual HRESULT get_SensorPosition(WKSPointZ* out) = 0;
};

// Returns the settings of the sensor model in a transform, even if that is wrapped or one of several steps; else null.
ComPtr<IElevationSettings> ElevationSettingsOf(IGeodataXform* transform);
ComPtr<IRaster> ElevationRasterOf(IGeodataXform* transform);  // the one in use, else null

// Creates a camera model from rational polynomial coefficients (RPC), in items like "LINE_OFF=…". Null if some are
// missing. Its map is in WGS 84.
ComPtr<IGeodataXform> MakeRationalTransform(const std::vector<String>& items);
// Returns the camera model of a file that also has a geotransform, which is correct only on flat ground; null for any
// other file. The model's native space is the map of the geotransform.
ComPtr<IGeodataXform> CameraOfMappedFile(const String& file);

// Evaluates elevation settings for the classes that implement them. Points are longitude and latitude in WGS 84.
struct Terrain {
  double constantZ = noCoordinate, zFactor = 1, zOffset = 0;  // constantZ is NaN until it is set
  double minimumZ = std::numeric_limits<double>::lowest(), maximumZ = std::numeric_limits<double>::max();
  ComPtr<Raster> raster, defaultRaster;  // `defaultRaster` is used if `raster` is null
  bool usesRaster = true, correctsGeoid = false;

  const Raster* RasterInUse() const { return !usesRaster ? nullptr : raster ? raster.Get() : defaultRaster.Get(); }
  // Returns the heights of the ground, above the geoid or the ellipsoid. NaN if neither the raster nor a constant has
  // one.
  HRESULT Heights(std::span<const WKSPoint> places, std::span<double> out) const;
  // Converts such heights to heights above the ellipsoid.
  HRESULT ToEllipsoid(std::span<const WKSPoint> places, std::span<double> heights) const;
  double Limited(double height) const { return std::min(std::max(height, minimumZ), maximumZ); }  // NaN stays NaN
  void Persist(Archive& archive);
};

// Direct access to the settings of a transform with IElevationSettings.
struct IGround : Interface<> {
  static constexpr GUID iid = "5D0C1E7A-3F6B-4B52-9C0E-8A1B7F24D6E3"_guid;
  virtual Terrain& Ground() = 0;
};

}  // namespace tovi
