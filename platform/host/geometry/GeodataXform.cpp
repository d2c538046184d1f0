#include "platform/host/geometry/GeodataXform.h"

#include <gdal_alg.h>
#include <gdal_priv.h>

#include <algorithm>
#include <memory>
#include <mutex>

#include "platform/host/documents/Persist.h"
#include "platform/host/gdal/GdalSetup.h"

namespace tovi {
namespace {

HRESULT TransformOutline(IGeodataXform& transform, toviTransformDirection direction, IEnvelope* extent) {
  const WKSEnvelope box = CoordsOf(extent);
  if (box.IsEmpty()) return E_FAIL;
  constexpr int side = 21;
  std::vector<WKSPoint> points;
  for (int i = 0; i < side; ++i) {
    const double t = i / (side - 1.0);
    const double x = box.xmin + t * (box.xmax - box.xmin), y = box.ymin + t * (box.ymax - box.ymin);
    points.insert(points.end(), {{x, box.ymin}, {x, box.ymax}, {box.xmin, y}, {box.xmax, y}});
  }
  RETURN_IF_FAILED(transform.TransformPoints(direction, static_cast<std::int32_t>(points.size()), points.data()));
  WKSEnvelope bounds;
  for (const WKSPoint& point : points)
    if (!point.IsEmpty()) bounds = Union(bounds, {point.x, point.y, point.x, point.y});
  if (bounds.IsEmpty()) return E_FAIL;
  return extent->PutCoords(bounds.xmin, bounds.ymin, bounds.xmax, bounds.ymax);
}

constexpr std::int16_t versions[] = {1};
constexpr PersistedClass aboutIdentity{"C4709A2E-299E-4609-9904-6C595319B30F"_guid, u"IdentityTransform", versions};
constexpr PersistedClass aboutRectangle{"067C3B10-6091-4804-82AB-1E066F3151A6"_guid, u"RectangleTransform", versions};
constexpr PersistedClass aboutComposite{"44923EBB-D988-4847-9B29-11AA8E6E132C"_guid, u"CompositeTransform", versions};
constexpr PersistedClass aboutImage{"6C0D3C0A-3B0B-4E77-8F39-5F0B9D1B7A52"_guid, u"ImageTransform", versions};

class IdentityTransform final : public Persisted<IGeodataXform, IIdentityTransform, IClone> {
 public:
  IdentityTransform() : Persisted(aboutIdentity) {}
  ComPtr<ISpatialReference> reference;

  HRESULT get_SpatialReference(ISpatialReference** out) override { return HandOut(reference, out); }
  HRESULT put_SpatialReference(ISpatialReference* value) override {
    reference = value;
    return S_OK;
  }
  HRESULT TransformPoints(toviTransformDirection, std::int32_t, WKSPoint*) override { return S_OK; }
  HRESULT TransformExtent(toviTransformDirection, IEnvelope*) override { return S_OK; }
  void Persist(Archive& archive) override { archive(u"SpatialReference", reference, u"SpatialReference"); }

  HRESULT Clone(IClone** out) override {
    auto copy = Make<IdentityTransform>();
    copy->reference = reference;
    return HandOut(copy, out);
  }
  HRESULT Assign(IClone* source) override {
    const ComPtr<IGeodataXform> other = Query<IGeodataXform>(source);
    return other ? other->get_SpatialReference(&reference) : E_INVALIDARG;
  }
  HRESULT IsEqual(IClone* other, VARIANT_BOOL* out) override {
    const ComPtr<IGeodataXform> transform = Query<IGeodataXform>(other);
    ComPtr<ISpatialReference> theirs;
    if (transform) transform->get_SpatialReference(&theirs);
    return Answer(ToVariantBool(transform && !IsRealTransform(transform) && IsSameSpatialReference(theirs, reference)),
                  out);
  }
  HRESULT IsIdentical(IClone* other, VARIANT_BOOL* out) override { return AnswerIsIdentical(Identity(), other, out); }
};

class RectangleTransform final : public Persisted<IGeodataXform> {
 public:
  RectangleTransform() : Persisted(aboutRectangle) {}
  WKSEnvelope native, map;
  ComPtr<ISpatialReference> reference;

  HRESULT get_SpatialReference(ISpatialReference** out) override { return HandOut(reference, out); }
  HRESULT put_SpatialReference(ISpatialReference* value) override {
    RETURN_IF_FAILED(Project(map, reference, value));
    reference = value;
    return S_OK;
  }
  HRESULT TransformPoints(toviTransformDirection direction, std::int32_t count, WKSPoint* points) override {
    const WKSEnvelope& from = direction == toviNativeToMap ? native : map;
    const WKSEnvelope& to = direction == toviNativeToMap ? map : native;
    for (std::int32_t i = 0; i < count; ++i) {
      points[i].x = to.xmin + (points[i].x - from.xmin) / from.Width() * to.Width();
      points[i].y = to.ymin + (points[i].y - from.ymin) / from.Height() * to.Height();
    }
    return S_OK;
  }
  HRESULT TransformExtent(toviTransformDirection direction, IEnvelope* extent) override {
    return TransformOutline(*this, direction, extent);
  }

  void Persist(Archive& archive) override {
    ComPtr<IEnvelope> from = MakeEnvelope(native), to = MakeEnvelope(map);
    archive(u"NativeExtent", from, u"Envelope");
    archive(u"Extent", to, u"Envelope");
    archive(u"SpatialReference", reference, u"SpatialReference");
    native = CoordsOf(from);
    map = CoordsOf(to);
    if (!(native.Width() > 0 && native.Height() > 0 && map.Width() > 0 && map.Height() > 0)) archive.Note(E_FAIL);
  }
};

class CompositeTransform final : public Persisted<IGeodataXform> {
 public:
  CompositeTransform() : Persisted(aboutComposite) {}
  std::vector<ComPtr<IGeodataXform>> parts;  // from native to map space

  HRESULT get_SpatialReference(ISpatialReference** out) override {
    return parts.empty() ? HandOut<ISpatialReference>(nullptr, out) : parts.back()->get_SpatialReference(out);
  }
  HRESULT put_SpatialReference(ISpatialReference* value) override {
    return parts.empty() ? E_PENDING : parts.back()->put_SpatialReference(value);
  }
  HRESULT TransformPoints(toviTransformDirection direction, std::int32_t count, WKSPoint* points) override {
    const std::size_t last = parts.size() - 1;
    for (std::size_t i = 0; i < parts.size(); ++i)
      RETURN_IF_FAILED(parts[direction == toviNativeToMap ? i : last - i]->TransformPoints(direction, count, points));
    return S_OK;
  }
  HRESULT TransformExtent(toviTransformDirection direction, IEnvelope* extent) override {
    return TransformOutline(*this, direction, extent);
  }

  void Persist(Archive& archive) override {
    archive.List(u"Transforms", u"GeodataXform", parts);
    if (std::erase(parts, nullptr) > 0) archive.Note(E_FAIL);
  }
};

// What places an image on the map.
struct ImageModel {
  std::vector<double> affine;           // six numbers from corners of pixels to the map, or none
  std::vector<double> points;           // control points: column, row, x, y, z
  std::vector<String> rational;         // "LINE_OFF=…" and so on
  ComPtr<ISpatialReference> reference;  // of the map
};

// Null for a model that GDAL refuses.
void* MakeTransformer(const ImageModel& model) {
  SetUpGdal();
  const std::unique_ptr<GDALDataset> image(
      GetGDALDriverManager()->GetDriverByName("MEM")->Create("", 1, 1, 0, GDT_Byte, nullptr));
  const OGRSpatialReference* reference = OgrReference(model.reference);
  if (model.affine.size() == 6) image->SetGeoTransform(const_cast<double*>(model.affine.data()));
  if (reference) image->SetSpatialRef(reference);
  std::vector<GDAL_GCP> points(model.points.size() / 5);
  for (std::size_t i = 0; i < points.size(); ++i) {
    const double* p = &model.points[i * 5];
    static char none[] = "";
    points[i] = {none, none, p[0], p[1], p[2], p[3], p[4]};
  }
  if (!points.empty()) image->SetGCPs(static_cast<int>(points.size()), points.data(), reference);
  CPLStringList rational;
  for (const String& item : model.rational) rational.AddString(ToUtf8(item).c_str());
  if (!rational.empty()) image->SetMetadata(rational.List(), "RPC");
  return GDALCreateGenImgProjTransformer2(GDALDataset::ToHandle(image.get()), nullptr, nullptr);
}

// GDAL's transformer from pixels to map coordinates. It keeps state while it works, so one thread uses it at a time;
// rasters ask for few points a block.
class ImageTransform final : public Persisted<IGeodataXform> {
 public:
  ImageTransform() : Persisted(aboutImage) {}
  ~ImageTransform() override {
    if (m_transformer) GDALDestroyGenImgProjTransformer(m_transformer);
  }

  bool Take(ImageModel model) {
    if (m_transformer) GDALDestroyGenImgProjTransformer(m_transformer);
    m_model = std::move(model);
    m_reference = m_model.reference;
    m_transformer = MakeTransformer(m_model);
    return m_transformer != nullptr;
  }

  void Persist(Archive& archive) override {
    ImageModel model = m_model;
    ComPtr<ISpatialReference> reference = m_reference;
    ComPtr<IDoubleArray> affine = MakeDoubleArray(model.affine), points = MakeDoubleArray(model.points);
    ComPtr<IStringArray> rational = MakeStringArray(model.rational);
    archive(u"Affine", affine, u"ArrayOfDouble");
    archive(u"ControlPoints", points, u"ArrayOfDouble");
    archive(u"RationalModel", rational, u"ArrayOfString");
    archive(u"ModelReference", model.reference, u"SpatialReference");
    archive(u"SpatialReference", reference, u"SpatialReference");
    if (!archive.reads) return;
    model.affine = ElementsOf(affine.Get());
    model.points = ElementsOf(points.Get());
    model.rational = ElementsOf(rational.Get());
    if (Failed(archive.Result())) return;
    if (!Take(std::move(model))) archive.Note(E_FAIL);
    m_reference = reference;
  }

  HRESULT get_SpatialReference(ISpatialReference** out) override { return HandOut(m_reference, out); }
  HRESULT put_SpatialReference(ISpatialReference* value) override {
    m_reference = value;
    return S_OK;
  }
  HRESULT TransformPoints(toviTransformDirection direction, std::int32_t count, WKSPoint* points) override {
    if (!m_transformer) return E_PENDING;
    const bool toMap = direction == toviNativeToMap;
    const auto size = static_cast<std::size_t>(count);
    std::vector<double> x(size), y(size), z(size);
    std::vector<int> done(size);
    for (std::size_t i = 0; i < size; ++i) {  // native (column, -row) of centres ↔ GDAL's corners
      x[i] = toMap ? points[i].x + 0.5 : points[i].x;
      y[i] = toMap ? 0.5 - points[i].y : points[i].y;
    }
    const bool other = IsValidSpatialReference(m_reference) && IsValidSpatialReference(m_model.reference) &&
                       !IsSameSpatialReference(m_reference, m_model.reference);
    if (other && !toMap && !tovi::TransformPoints(m_reference, m_model.reference, x, y)) return E_FAIL;
    {
      const std::lock_guard lock(m_mutex);
      GDALGenImgProjTransform(m_transformer, toMap ? FALSE : TRUE, count, x.data(), y.data(), z.data(), done.data());
    }
    if (other && toMap && !tovi::TransformPoints(m_model.reference, m_reference, x, y)) return E_FAIL;
    for (std::size_t i = 0; i < size; ++i) {
      if (!done[i] || !std::isfinite(x[i]) || !std::isfinite(y[i])) points[i] = {};
      else points[i] = toMap ? WKSPoint{x[i], y[i]} : WKSPoint{x[i] - 0.5, 0.5 - y[i]};
    }
    return S_OK;
  }
  HRESULT TransformExtent(toviTransformDirection direction, IEnvelope* extent) override {
    return TransformOutline(*this, direction, extent);
  }

 private:
  std::mutex m_mutex;
  void* m_transformer = nullptr;
  ImageModel m_model;
  ComPtr<ISpatialReference> m_reference;  // asked for, where it is not the model's own
};

}  // namespace

ComPtr<IGeodataXform> MakeIdentityTransform(ISpatialReference* reference) {
  auto transform = Make<IdentityTransform>();
  transform->reference = reference;
  return transform;
}

ComPtr<IGeodataXform> MakeRectangleTransform(const WKSEnvelope& native, const WKSEnvelope& map,
                                             ISpatialReference* reference) {
  auto transform = Make<RectangleTransform>();
  transform->native = native;
  transform->map = map;
  transform->reference = reference;
  return transform;
}

ComPtr<IGeodataXform> MakeImageTransform(GDALDataset& dataset) {
  double placement[6];
  constexpr double none[] = {0, 1, 0, 0, 0, 1};  // what some drivers tell of an image without a placement
  const bool affine = dataset.GetGeoTransform(placement) == CE_None && !std::equal(none, none + 6, placement);
  if (affine && placement[2] == 0 && placement[4] == 0 && placement[1] > 0 && placement[5] < 0) return nullptr;
  if (!affine && dataset.GetGCPCount() == 0 && !dataset.GetMetadata("RPC")) return nullptr;
  ImageModel model;
  if (affine) model.affine.assign(placement, placement + 6);
  for (int i = 0; i < dataset.GetGCPCount(); ++i) {
    const GDAL_GCP& p = dataset.GetGCPs()[i];
    model.points.insert(model.points.end(), {p.dfGCPPixel, p.dfGCPLine, p.dfGCPX, p.dfGCPY, p.dfGCPZ});
  }
  for (char** item = dataset.GetMetadata("RPC"); item && *item; ++item) model.rational.push_back(FromUtf8(*item));
  model.reference = MakeSpatialReference(dataset.GetSpatialRef());
  if (!model.reference) model.reference = MakeSpatialReference(dataset.GetGCPSpatialRef());
  if (!model.reference && !affine && dataset.GetGCPCount() == 0) model.reference = MakeSpatialReference("EPSG:4326");
  const auto transform = Make<ImageTransform>();
  return transform->Take(std::move(model)) ? transform : nullptr;
}

ComPtr<IGeodataXform> JoinTransforms(const std::vector<ComPtr<IGeodataXform>>& transforms) {
  if (transforms.empty() || std::find(transforms.begin(), transforms.end(), nullptr) != transforms.end())
    return nullptr;
  if (transforms.size() == 1) return transforms[0];
  const auto composite = Make<CompositeTransform>();
  composite->parts = transforms;
  return composite;
}

const LayerClass IdentityTransformClass{aboutIdentity.clsid, aboutIdentity.name, CreateObject<IdentityTransform>};
const LayerClass RectangleTransformClass{aboutRectangle.clsid, aboutRectangle.name, CreateObject<RectangleTransform>};
const LayerClass ImageTransformClass{aboutImage.clsid, aboutImage.name, CreateObject<ImageTransform>};
const LayerClass CompositeTransformClass{aboutComposite.clsid, aboutComposite.name, CreateObject<CompositeTransform>};

}  // namespace tovi
