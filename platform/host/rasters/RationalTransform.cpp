// Camera model with rational polynomial coefficients (RPC) of longitude, latitude and height: Tao and Hu, "A
// comprehensive study of the rational function model for photogrammetric processing", 2001. GDAL evaluates the
// polynomials; this class finds the heights.
#include <cpl_string.h>
#include <gdal_alg.h>

#include "platform/host/gdal/GdalSetup.h"
#include "platform/host/rasters/BasicSensorTransform.h"

namespace tovi {
namespace {

constexpr PersistedClass about{"3A85C1F0-6D27-49BE-A7D8-40E9B5C3126F"_guid, u"RationalTransform", transformVersions};

struct Camera {
  std::vector<String> items;
  MapSide side;
  Terrain terrain;
  GdalTransformer transformer{};
  WKSPointZ middle;  // of the ground that the polynomials were made for
};

class RationalTransform final : public SensorTransform<RationalTransform, Camera> {
 public:
  RationalTransform() : SensorTransform(about) {}

  bool ReadItems(const std::vector<String>& items);  // false if some are missing or invalid
  void Persist(Archive& archive) override;

 protected:
  HRESULT ProjectAtHeights(toviTransformDirection direction, std::span<WKSPoint> points,
                           std::span<const double> heights) const override;
  double AssumedGroundHeight() const override { return state.middle.z; }
  WKSPoint Middle() const override { return {state.middle.x, state.middle.y}; }
};

bool RationalTransform::ReadItems(const std::vector<String>& items) {
  const GdalUse gdal;
  CPLStringList list, options;
  for (const String& item : items) list.AddString(ToUtf8(item).c_str());
  GDALRPCInfoV2 model;
  if (!GDALExtractRPCInfoV2(list.List(), &model)) return false;
  for (const double scale :
       {model.dfLINE_SCALE, model.dfSAMP_SCALE, model.dfLAT_SCALE, model.dfLONG_SCALE, model.dfHEIGHT_SCALE})
    if (!std::isnormal(scale)) return false;
  // The polynomials lead from the ground to the image. The inverse is found by iteration, up to this error in pixels.
  constexpr double closeEnough = 1e-5;
  options.SetNameValue("RPC_MAX_ITERATIONS", "100");
  state.items = items;
  state.middle = {model.dfLONG_OFF, model.dfLAT_OFF, model.dfHEIGHT_OFF};
  state.transformer =
      GdalTransformer(GDALCreateRPCTransformerV2(&model, /*bReversed=*/FALSE, closeEnough, options.List()));
  return static_cast<bool>(state.transformer);
}

void RationalTransform::Persist(Archive& archive) {
  ComPtr<IStringArray> items = MakeStringArray(state.items);
  archive(u"RationalModel", items, u"ArrayOfString");
  archive(u"SpatialReference", state.side.ofOutput, u"SpatialReference");
  state.terrain.Persist(archive);
  if (archive.reads && Succeeded(archive.Result()) && !ReadItems(ElementsOf(items.Get()))) archive.Note(E_FAIL);
}

// In GDAL, coordinates start at the corner of the image, and y points down. Native ones start at the centre of the
// first pixel, and y points up.
HRESULT RationalTransform::ProjectAtHeights(toviTransformDirection direction, std::span<WKSPoint> points,
                                            std::span<const double> heights) const {
  if (direction == toviNativeToMap)
    for (WKSPoint& point : points) point = {point.x + 0.5, 0.5 - point.y};
  RETURN_IF_FAILED(state.transformer.ApplyModel(direction, points, heights));
  if (direction == toviMapToNative)
    for (WKSPoint& point : points) point = {point.x - 0.5, 0.5 - point.y};
  return S_OK;
}

const ClassRegistration RationalTransformClass{about.clsid, about.name, CreateObject<RationalTransform>};

}  // namespace

ComPtr<IGeodataXform> MakeRationalTransform(const std::vector<String>& items) {
  const auto transform = Make<RationalTransform>();
  return transform->ReadItems(items) ? transform : nullptr;
}

}  // namespace tovi
