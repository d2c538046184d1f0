// Base of sensor models: the elevation settings, and the search for the point where a line of sight meets the ground.
#pragma once

#include "platform/host/geometry/BasicTransform.h"
#include "platform/host/rasters/SensorTransform.h"

namespace tovi {

// Implemented by each sensor model. Points are longitude and latitude in WGS 84; heights are above its ellipsoid.
class SensorModel {
 public:
  // Transforms points in place, between native space (x = column, y = -row at pixel centres) and the ground at the
  // given heights. Must be thread-safe.
  virtual HRESULT ProjectAtHeights(toviTransformDirection direction, std::span<WKSPoint> points,
                                   std::span<const double> heights) const = 0;
  virtual double AssumedGroundHeight() const = 0;  // for which the model was made

 protected:
  ~SensorModel() = default;
};

// Transforms pixels to points on the ground, in place, and sets `heights` to the heights of these points: above the
// geoid or the ellipsoid, according to the terrain's settings.
HRESULT FindGround(const SensorModel& model, const Terrain& terrain, std::span<WKSPoint> points,
                   std::span<double> heights);
// Transforms ground points to pixels, in place. Replaces heights that are NaN by the height of the ground.
HRESULT FindPixels(const SensorModel& model, const Terrain& terrain, std::span<WKSPoint> points,
                   std::span<double> heights);
// Calls FindGround or FindPixels, according to the direction. `side` converts between the map and WGS 84.
HRESULT TransformWithHeights(const SensorModel& model, const Terrain& terrain, const MapSide& side,
                             toviTransformDirection direction, std::span<WKSPointZ> points);

// Base class of transforms by a sensor model. `State` needs a MapSide `side`, whose model is in WGS 84, and a Terrain
// `terrain`.
template <class Self, class State, class... Interfaces>
class SensorTransform
    : public ModelTransform<Self, State, IElevationSettings2, IPointTransform3D, IGround, Interfaces...>,
      protected SensorModel {
 public:
  explicit SensorTransform(const PersistedClass& about)
      : ModelTransform<Self, State, IElevationSettings2, IPointTransform3D, IGround, Interfaces...>(about) {
    static const ComPtr<ISpatialReference> wgs84 = MakeSpatialReference("EPSG:4326");
    this->state.side = {wgs84, wgs84};
  }

  HRESULT TransformPoints3D(toviTransformDirection direction, std::int32_t count, WKSPointZ* points) override {
    if (count < 0 || (count > 0 && !points)) return E_INVALIDARG;
    return Guard([&] {
      return TransformWithHeights(*this, Ground(), this->state.side, direction,
                                  {points, static_cast<std::size_t>(count)});
    });
  }

  HRESULT get_ConstantZ(double* out) override {
    const Terrain& ground = Ground();
    if (!std::isnan(ground.constantZ)) return SetOut(ground.constantZ, out);
    return Guard([&]() -> HRESULT {
      const WKSPoint middle = Middle();
      double undulation = 0;
      if (!middle.IsEmpty()) RETURN_IF_FAILED(ground.ToEllipsoid({&middle, 1}, {&undulation, 1}));
      return SetOut((AssumedGroundHeight() - undulation - ground.zOffset) / ground.zFactor, out);
    });
  }
  HRESULT put_ConstantZ(double z) override {
    return std::isfinite(z) && z != UndefinedElevation ? SetMember(Ground().constantZ, z) : S_OK;
  }
  HRESULT get_ZFactor(double* out) override { return SetOut(Ground().zFactor, out); }
  HRESULT put_ZFactor(double factor) override { return SetMember(Ground().zFactor, factor); }
  HRESULT get_ZOffset(double* out) override { return SetOut(Ground().zOffset, out); }
  HRESULT put_ZOffset(double offset) override { return SetMember(Ground().zOffset, offset); }
  HRESULT get_ElevationRaster(IRaster** out) override { return CopyToOut(Ground().raster, out); }
  HRESULT put_ElevationRaster(IRaster* raster) override {
    const ComPtr<Raster> heights = Query<Raster>(raster);
    if (raster && !heights) return E_INVALIDARG;
    return Guard([&] { return SetMember(Ground().raster, heights ? heights->Copy() : nullptr); });
  }
  HRESULT get_UseElevationRaster(VARIANT_BOOL* out) override { return SetOut(ToVariantBool(Ground().usesRaster), out); }
  HRESULT put_UseElevationRaster(VARIANT_BOOL value) override { return SetMember(Ground().usesRaster, value != 0); }
  HRESULT get_CorrectGeoid(VARIANT_BOOL* out) override { return SetOut(ToVariantBool(Ground().correctsGeoid), out); }
  HRESULT put_CorrectGeoid(VARIANT_BOOL value) override {
    Terrain test;  // fails if the geoid's grid is not installed
    test.correctsGeoid = value != 0;
    RETURN_IF_FAILED(Guard([&] { return test.ToEllipsoid({}, {}); }));
    return SetMember(Ground().correctsGeoid, value != 0);
  }
  // Heights of the ground are limited to this range, after the factor and the offset were applied.
  HRESULT get_MinimumZ(double* out) override { return SetOut(Ground().minimumZ, out); }
  HRESULT put_MinimumZ(double z) override { return SetMember(Ground().minimumZ, z); }
  HRESULT get_MaximumZ(double* out) override { return SetOut(Ground().maximumZ, out); }
  HRESULT put_MaximumZ(double z) override { return SetMember(Ground().maximumZ, z); }
  Terrain& Ground() override { return this->state.terrain; }

 protected:
  virtual WKSPoint Middle() const = 0;  // centre of the image, on ground of the assumed height

  HRESULT ApplyModel(toviTransformDirection direction, std::span<WKSPoint> points) const override {
    std::vector<double> heights(points.size(), noCoordinate);
    const auto find = direction == toviNativeToMap ? FindGround : FindPixels;
    return find(*this, this->state.terrain, points, heights);
  }
};

}  // namespace tovi
