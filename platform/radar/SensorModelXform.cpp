/*
 * Two transforms between radar image pixels and the map share the template RadarTransform; they
 * differ in how they count rows and in the failure codes they return. Setting a dataset reads its
 * geometry into the shared state, and until that has succeeded projections answer E_PENDING.
 * Afterwards SARGeometry converts the points in place, at the heights passed in. Two constants
 * register the classes for creation by identifier or name, while GetSARXform2 builds and
 * initializes a SensorModelXform directly.
 */
#include "platform/radar/SensorModelXform.h"

#include "platform/host/products/SARTexts.h"
#include "platform/host/rasters/BasicSensorTransform.h"
#include "platform/radar/SARGeometry.h"
#include "platform/radar/SARProperties.h"

namespace tovi {
namespace {

constexpr PersistedClass aboutSensorModel{CLSID_SensorModelXform, u"SensorModelXform", transformVersions};
constexpr PersistedClass aboutRangeDoppler{CLSID_RangeDopplerXform, u"RangeDopplerXform", transformVersions};

// The geometry is const behind a shared pointer, so copies of this model can share it without
// copying it.
struct RadarModel {
  MapSide side;
  Terrain terrain;
  String name;
  std::shared_ptr<const SARGeometry> geometry;  // null until the dataset is set
};

template <class Self, class... Interfaces>
class RadarTransform : public SensorTransform<Self, RadarModel, IDatasetTransform, Interfaces...> {
  using Base = SensorTransform<Self, RadarModel, IDatasetTransform, Interfaces...>;

 public:
  using Base::Base;
  using Base::state;

  // Leaves the geometry out, so a transform filled only from an archive needs its dataset set
  // before it can project.
  void Persist(Archive& archive) override {
    archive(u"SensorModelName", state.name);
    archive(u"SpatialReference", state.side.ofOutput, u"SpatialReference");
    state.terrain.Persist(archive);
  }

 protected:
  // Fills a new geometry and stores it only after the reading has succeeded. After a failure, the
  // state therefore keeps the geometry it had before.
  HRESULT ReadModel(IRasterDataset* dataset, SARRows rows) {
    const auto source = Query<BasicRasterDataset>(dataset);
    if (!source) return E_INVALIDARG;
    return Guard([&]() -> HRESULT {
      const auto geometry = std::make_shared<SARGeometry>();
      RETURN_IF_FAILED(ReadSARGeometry(*source, rows, *geometry));
      state.geometry = geometry;
      return S_OK;
    });
  }

  HRESULT ProjectAtHeights(toviTransformDirection direction, std::span<WKSPoint> points,
                           std::span<const double> heights) const override {
    if (!state.geometry) return E_PENDING;
    if (direction == toviNativeToMap) state.geometry->ToGround(points, heights);
    else state.geometry->ToImage(points, heights);
    return S_OK;
  }
  double AssumedGroundHeight() const override { return state.geometry ? state.geometry->Image().groundHeight : 0; }
  WKSPoint Middle() const override {
    if (!state.geometry) return {};
    const SARImage& image = state.geometry->Image();
    // Rows count downwards as negative y: 1000 columns and 600 rows give (500, -300). The height
    // is the one in the image's own geometry, so this works without an elevation raster.
    WKSPoint middle{image.columns / 2.0, -image.rows / 2.0};
    state.geometry->ToGround({&middle, 1}, {&image.groundHeight, 1});
    return middle;
  }
};

class SensorModelXform final : public RadarTransform<SensorModelXform, ISensorModelXform> {
 public:
  SensorModelXform() : RadarTransform(aboutSensorModel) {}

  HRESULT put_SensorModelName(const char16_t* name) override {
    if (View(name) != SARSysCnst::SAR_SENSOR_MODEL_RGZERO) return E_INVALIDARG;
    return Guard([&] { state.name = name; });
  }
  HRESULT putref_SourceDataset(IRasterDataset* dataset) override { return ReadModel(dataset, SARRows::OfImage); }
  // The geometry is already stored when the middle is tested, so it stays set even if this returns
  // E_FAIL.
  HRESULT Initialize(IRasterDataset* dataset) override {
    RETURN_IF_FAILED(putref_SourceDataset(dataset));
    return Middle().IsEmpty() ? E_FAIL : S_OK;
  }
  HRESULT put_RasterDataset(IRasterDataset* dataset) override { return Initialize(dataset); }
};

class RangeDopplerXform final : public RadarTransform<RangeDopplerXform, IRangeDopplerXform> {
 public:
  RangeDopplerXform() : RadarTransform(aboutRangeDoppler) {}

  // Turns only E_FAIL into S_FALSE, which counts as a success: callers must compare with S_OK to
  // know that the transform is ready. Other errors, such as E_INVALIDARG, pass unchanged.
  HRESULT InitializeFromProperties(IRasterDataset* dataset) override {
    const HRESULT result = put_RasterDataset(dataset);
    return result == E_FAIL ? S_FALSE : result;
  }
  // Takes the elevation raster that the other transform has now; one that is set there later does
  // not arrive here.
  HRESULT putref_PairedXform(IGeodataXform* transform) override {
    return SetMember(state.terrain.defaultRaster, ElevationRasterOf(transform).Query<Raster>());
  }
  HRESULT put_RasterDataset(IRasterDataset* dataset) override {
    RETURN_IF_FAILED(ReadModel(dataset, SARRows::Continuous));
    return Middle().IsEmpty() ? E_FAIL : S_OK;
  }
};

const ClassRegistration SensorModelXformClass{aboutSensorModel.clsid, aboutSensorModel.name,
                                              CreateObject<SensorModelXform>};
const ClassRegistration RangeDopplerXformClass{aboutRangeDoppler.clsid, aboutRangeDoppler.name,
                                               CreateObject<RangeDopplerXform>};

}  // namespace

ComPtr<IGeodataXform> RadarUtil::GetSARXform2(IRasterDataset* dataset, const char16_t* sensorModel, IRaster* elevation,
                                              bool correctsGeoid, double constantZ, double zFactor, double zOffset) {
  const auto transform = Make<SensorModelXform>();
  // The chain stops at the first setter that fails. Initialize comes last, so no geometry is read
  // if a setting is refused.
  const bool isReady = Succeeded(transform->put_SensorModelName(sensorModel)) &&
                       Succeeded(transform->put_ElevationRaster(elevation)) &&
                       Succeeded(transform->put_CorrectGeoid(ToVariantBool(correctsGeoid))) &&
                       Succeeded(transform->put_ConstantZ(constantZ)) && Succeeded(transform->put_ZFactor(zFactor)) &&
                       Succeeded(transform->put_ZOffset(zOffset)) && Succeeded(transform->Initialize(dataset));
  return isReady ? transform : nullptr;
}

}  // namespace tovi
