// A camera as rational polynomials of longitude, latitude and height: Tao and Hu, "A comprehensive study of the
// rational function model for photogrammetric processing", 2001. GDAL evaluates them; the heights are ours.
#include <cpl_string.h>
#include <gdal_alg.h>

#include "platform/host/gdal/GdalSetup.h"
#include "platform/host/geometry/BasicTransform.h"
#include "platform/host/rasters/SensorTransform.h"

namespace tovi {
namespace {

constexpr PersistedClass about{"3A85C1F0-6D27-49BE-A7D8-40E9B5C3126F"_guid, u"RationalTransform", transformVersions};

struct Camera {
  std::vector<String> items;
  MapSide side;
  Terrain terrain;
  GdalTransformer transformer{};
  double usualHeight = 0;  // of the ground that the polynomials were made for
};

class RationalTransform final
    : public ModelTransform<RationalTransform, Camera, IElevationSettings2, IPointTransform3D> {
 public:
  RationalTransform() : ModelTransform(about) {
    static const ComPtr<ISpatialReference> wgs84 = MakeSpatialReference("EPSG:4326");
    state.side = {wgs84, wgs84};
  }

  bool Take(const std::vector<String>& items);
  void Persist(Archive& archive) override;
  HRESULT TransformPoints3D(toviTransformDirection direction, std::int32_t count, WKSPointZ* points) override;

  HRESULT get_ConstantZ(double* out) override { return Answer(state.terrain.constantZ, out); }
  HRESULT put_ConstantZ(double z) override {
    return std::isfinite(z) && z != UndefinedElevation ? Put(state.terrain.constantZ, z) : S_OK;
  }
  HRESULT get_ZFactor(double* out) override { return Answer(state.terrain.zFactor, out); }
  HRESULT put_ZFactor(double factor) override { return Put(state.terrain.zFactor, factor); }
  HRESULT get_ZOffset(double* out) override { return Answer(state.terrain.zOffset, out); }
  HRESULT put_ZOffset(double offset) override { return Put(state.terrain.zOffset, offset); }
  HRESULT get_ElevationRaster(IRaster** out) override { return HandOut(state.terrain.raster, out); }
  HRESULT put_ElevationRaster(IRaster* raster) override {
    const ComPtr<Raster> own = Query<Raster>(raster);
    if (raster && !own) return E_INVALIDARG;
    return Guard([&] { return Put(state.terrain.raster, own ? own->Copy() : nullptr); });
  }
  HRESULT get_UseElevationRaster(VARIANT_BOOL* out) override {
    return Answer(ToVariantBool(state.terrain.usesRaster), out);
  }
  HRESULT put_UseElevationRaster(VARIANT_BOOL value) override { return Put(state.terrain.usesRaster, value != 0); }
  HRESULT get_CorrectGeoid(VARIANT_BOOL* out) override {
    return Answer(ToVariantBool(state.terrain.correctsGeoid), out);
  }
  HRESULT put_CorrectGeoid(VARIANT_BOOL value) override {
    Terrain tried;
    tried.correctsGeoid = value != 0;
    RETURN_IF_FAILED(Guard([&] { return tried.ToEllipsoid({}, {}); }));
    return Put(state.terrain.correctsGeoid, value != 0);
  }
  HRESULT get_MinimumZ(double* out) override { return Answer(state.terrain.minimumZ, out); }
  HRESULT put_MinimumZ(double z) override { return Put(state.terrain.minimumZ, z); }
  HRESULT get_MaximumZ(double* out) override { return Answer(state.terrain.maximumZ, out); }
  HRESULT put_MaximumZ(double z) override { return Put(state.terrain.maximumZ, z); }

 protected:
  HRESULT Carry(toviTransformDirection direction, std::span<WKSPoint> points) const override {
    std::vector<double> heights(points.size(), noCoordinate);
    return direction == toviNativeToMap ? ToGround(points, heights) : ToImage(points, heights);
  }

 private:
  template <class T>
  static HRESULT Put(T& setting, const T& value) {
    setting = value;
    return S_OK;
  }
  HRESULT ToImage(std::span<WKSPoint> points, std::span<double> heights) const;
  HRESULT ToGround(std::span<WKSPoint> points, std::span<double> heights) const;
};

bool RationalTransform::Take(const std::vector<String>& items) {
  SetUpGdal();
  CPLStringList list, options;
  for (const String& item : items) list.AddString(ToUtf8(item).c_str());
  GDALRPCInfoV2 model;
  if (!GDALExtractRPCInfoV2(list.List(), &model)) return false;
  for (const double scale :
       {model.dfLINE_SCALE, model.dfSAMP_SCALE, model.dfLAT_SCALE, model.dfLONG_SCALE, model.dfHEIGHT_SCALE})
    if (!std::isnormal(scale)) return false;
  // The polynomials lead from the ground to the image. The way back is searched for, down to this error in pixels.
  constexpr double closeEnough = 1e-5;
  options.SetNameValue("RPC_MAX_ITERATIONS", "100");
  state.items = items;
  state.usualHeight = model.dfHEIGHT_OFF;
  state.transformer = GdalTransformer(GDALCreateRPCTransformerV2(&model, FALSE, closeEnough, options.List()));
  return static_cast<bool>(state.transformer);
}

void RationalTransform::Persist(Archive& archive) {
  ComPtr<IStringArray> items = MakeStringArray(state.items);
  archive(u"RationalModel", items, u"ArrayOfString");
  archive(u"SpatialReference", state.side.wanted, u"SpatialReference");
  state.terrain.Persist(archive);
  if (archive.reads && Succeeded(archive.Result()) && !Take(ElementsOf(items.Get()))) archive.Note(E_FAIL);
}

// Heights that are NaN become those of the ground.
HRESULT RationalTransform::ToImage(std::span<WKSPoint> points, std::span<double> heights) const {
  std::vector<double> used(points.size());
  RETURN_IF_FAILED(state.terrain.Heights(points, used));
  for (std::size_t i = 0; i < points.size(); ++i) {
    if (std::isnan(heights[i])) heights[i] = used[i];
    used[i] = heights[i];
  }
  RETURN_IF_FAILED(state.terrain.ToEllipsoid(points, used));
  RETURN_IF_FAILED(state.transformer.Carry(toviMapToNative, points, used));
  for (WKSPoint& point : points) point = {point.x - 0.5, 0.5 - point.y};  // GDAL counts from the image's corner
  return S_OK;
}

// Where the line of sight meets the ground: a guessed height gives a place, whose height is the next guess. On slopes
// that face away steeply the guesses swing about the answer, so each swing halves the steps.
HRESULT RationalTransform::ToGround(std::span<WKSPoint> points, std::span<double> heights) const {
  constexpr int mostRounds = 40;
  constexpr double closeEnough = 1e-3;  // metres
  struct Search {
    std::size_t index;
    WKSPoint pixel;
    double guess, stride = 1, lastMiss = 0;  // heights above the ellipsoid
  };
  std::vector<Search> open;
  for (std::size_t i = 0; i < points.size(); ++i)
    open.push_back({i, {points[i].x + 0.5, 0.5 - points[i].y}, state.usualHeight});

  for (int round = 0; round < mostRounds && !open.empty(); ++round) {
    std::vector<WKSPoint> places;
    std::vector<double> guesses, found(open.size());
    for (const Search& search : open) {
      places.push_back(search.pixel);
      guesses.push_back(search.guess);
    }
    RETURN_IF_FAILED(state.transformer.Carry(toviNativeToMap, places, guesses));
    RETURN_IF_FAILED(state.terrain.Heights(places, found));
    for (std::size_t i = 0; i < open.size(); ++i) {
      points[open[i].index] = places[i];
      heights[open[i].index] = found[i];
    }
    RETURN_IF_FAILED(state.terrain.ToEllipsoid(places, found));
    std::vector<Search> still;
    for (std::size_t i = 0; i < open.size(); ++i) {
      Search search = open[i];
      const double miss = found[i] - search.guess;
      if (places[i].IsEmpty() || !(std::fabs(miss) > closeEnough)) continue;
      if (miss * search.lastMiss < 0 && std::fabs(miss) > std::fabs(search.lastMiss) / 2) search.stride /= 2;
      search.guess += search.stride * miss;
      search.lastMiss = miss;
      still.push_back(search);
    }
    open = std::move(still);
  }
  return S_OK;
}

HRESULT RationalTransform::TransformPoints3D(toviTransformDirection direction, std::int32_t count, WKSPointZ* points) {
  if (count < 0 || (count > 0 && !points)) return E_INVALIDARG;
  return Guard([&]() -> HRESULT {
    const std::span all(points, static_cast<std::size_t>(count));
    std::vector<WKSPoint> places;
    std::vector<double> heights;
    for (const WKSPointZ& point : all) {
      places.push_back({point.x, point.y});
      heights.push_back(point.z == UndefinedElevation ? noCoordinate : point.z);
    }
    if (direction == toviNativeToMap) {
      RETURN_IF_FAILED(ToGround(places, heights));
      RETURN_IF_FAILED(state.side.FromModel(places));
    } else {
      RETURN_IF_FAILED(state.side.ToModel(places));
      RETURN_IF_FAILED(ToImage(places, heights));
    }
    for (std::size_t i = 0; i < all.size(); ++i) all[i] = {places[i].x, places[i].y, heights[i]};
    return S_OK;
  });
}

const LayerClass RationalTransformClass{about.clsid, about.name, CreateObject<RationalTransform>};

}  // namespace

ComPtr<IGeodataXform> MakeRationalTransform(const std::vector<String>& items) {
  const auto transform = Make<RationalTransform>();
  return transform->Take(items) ? transform : nullptr;
}

}  // namespace tovi
