/*
 * Converts points and extents between a raster's native coordinates and map coordinates. One
 * transform leaves them alone, one scales linearly between two rectangles, and one asks GDAL.
 * TransformPoints overwrites the caller's array; the rectangle and GDAL transforms handle an
 * extent through TransformOutline, which calls back into their TransformPoints. The Make functions
 * at the end build them, and MakeImageTransform answers null when a GDAL transformer is not needed
 * or cannot be had. Only the first two can be streamed or created through a class descriptor.
 */
#include "platform/host/GeodataXform.h"

#include <gdal_alg.h>
#include <gdal_priv.h>

#include <mutex>

namespace tovi {
namespace {

// A transform that bends can push the middle of an edge past the corners, so 21 points along each
// of the four edges are carried over, 84 in all, and the box around the results is the answer. The
// extent is written only at the end, so an earlier failure leaves it as it was.
HRESULT TransformOutline(IGeodataXform& transform, toviTransformDirection direction, IEnvelope* extent) {
  const WKSEnvelope box = CoordsOf(extent);
  if (box.IsEmpty()) return E_FAIL;
  constexpr int side = 21;
  std::vector<WKSPoint> points;
  for (int i = 0; i < side; ++i) {
    // Dividing by 20 makes t run from 0 to exactly 1, so the corners are among the points. With x
    // from 100 to 300, i = 5 gives t = 0.25 and x = 150.
    const double t = i / (side - 1.0);
    const double x = box.xmin + t * (box.xmax - box.xmin), y = box.ymin + t * (box.ymax - box.ymin);
    points.insert(points.end(), {{x, box.ymin}, {x, box.ymax}, {box.xmin, y}, {box.xmax, y}});
  }
  RETURN_IF_FAILED(transform.TransformPoints(direction, static_cast<std::int32_t>(points.size()), points.data()));
  WKSEnvelope bounds;
  // Points that could not be transformed come back empty and are passed over, so an extent that
  // lies partly outside the transform's reach still gets bounds. It fails only when no point is
  // left.
  for (const WKSPoint& point : points)
    if (!point.IsEmpty()) bounds = Union(bounds, {point.x, point.y, point.x, point.y});
  if (bounds.IsEmpty()) return E_FAIL;
  return extent->PutCoords(bounds.xmin, bounds.ymin, bounds.xmax, bounds.ymax);
}

// Native and map coordinates are the same here, so both transform methods succeed without touching
// their arguments. The spatial reference is the whole state, and streaming, cloning and comparing
// deal with nothing else.
class IdentityTransform final : public Object<IGeodataXform, IIdentityTransform, IPersistStream, IClone> {
 public:
  static constexpr GUID clsid = "C4709A2E-299E-4609-9904-6C595319B30F"_guid;
  ComPtr<ISpatialReference> reference;

  HRESULT get_SpatialReference(ISpatialReference** out) override { return HandOut(reference, out); }
  // This only changes the label: there are no stored coordinates to project.
  HRESULT put_SpatialReference(ISpatialReference* value) override { return reference = value, S_OK; }
  HRESULT TransformPoints(toviTransformDirection, std::int32_t, WKSPoint*) override { return S_OK; }
  HRESULT TransformExtent(toviTransformDirection, IEnvelope*) override { return S_OK; }

  HRESULT GetClassID(GUID* out) override { return *out = clsid, S_OK; }
  HRESULT IsDirty() override { return S_OK; }
  HRESULT Load(IStream* stream) override { return LoadObject(reference, stream); }
  HRESULT Save(IStream* stream, bool clearDirty) override { return SaveObject(reference, stream, clearDirty); }
  HRESULT GetSizeMax(std::uint64_t*) override { return E_NOTIMPL; }
  HRESULT Clone(IClone** out) override {
    auto copy = Make<IdentityTransform>();
    copy->reference = reference;
    return HandOut(copy, out);
  }
  // Takes any transform as its source, not just one of this class, but copies nothing except the
  // spatial reference.
  HRESULT Assign(IClone* source) override {
    const ComPtr<IGeodataXform> other = Query<IGeodataXform>(source);
    return other ? other->get_SpatialReference(&reference) : E_INVALIDARG;
  }
  // Equal means that the other object is a transform, that IsRealTransform denies it, and that
  // both references are the same. An object that is no transform gives false, not an error.
  HRESULT IsEqual(IClone* other, VARIANT_BOOL* out) override {
    const ComPtr<IGeodataXform> transform = Query<IGeodataXform>(other);
    ComPtr<ISpatialReference> theirs;
    if (transform) transform->get_SpatialReference(&theirs);
    *out = ToVariantBool(transform && !IsRealTransform(transform) && IsSameSpatialReference(theirs, reference));
    return S_OK;
  }
  HRESULT IsIdentical(IClone* other, VARIANT_BOOL* out) override { return AnswerIsIdentical(Identity(), other, out); }
};

class RectangleTransform final : public Object<IGeodataXform, IPersistStream> {
 public:
  static constexpr GUID clsid = "067C3B10-6091-4804-82AB-1E066F3151A6"_guid;
  WKSEnvelope native, map;
  ComPtr<ISpatialReference> reference;

  HRESULT get_SpatialReference(ISpatialReference** out) override { return HandOut(reference, out); }
  // The map rectangle is held in coordinates of the current reference, so it is projected while
  // the old one is still known. If that fails, the old reference stays.
  HRESULT put_SpatialReference(ISpatialReference* value) override {
    RETURN_IF_FAILED(Project(map, reference, value));
    reference = value;
    return S_OK;
  }
  HRESULT TransformPoints(toviTransformDirection direction, std::int32_t count, WKSPoint* points) override {
    const WKSEnvelope& from = direction == toviNativeToMap ? native : map;
    const WKSEnvelope& to = direction == toviNativeToMap ? map : native;
    for (std::int32_t i = 0; i < count; ++i) {
      // Each axis is scaled by itself. With native x from 0 to 100 and map x from 500 to 700, 25
      // becomes 500 + 25 / 100 * 200 = 550; the other way swaps the rectangles, and 550 becomes 0
      // + 50 / 200 * 100 = 25.
      points[i].x = to.xmin + (points[i].x - from.xmin) / from.Width() * to.Width();
      points[i].y = to.ymin + (points[i].y - from.ymin) / from.Height() * to.Height();
    }
    return S_OK;
  }
  HRESULT TransformExtent(toviTransformDirection direction, IEnvelope* extent) override {
    return TransformOutline(*this, direction, extent);
  }

  HRESULT GetClassID(GUID* out) override { return *out = clsid, S_OK; }
  HRESULT IsDirty() override { return S_OK; }
  HRESULT Load(IStream* stream) override {
    // The order must stay that of Save: native, map, then the reference.
    RETURN_IF_FAILED(Read(stream, native));
    RETURN_IF_FAILED(Read(stream, map));
    return LoadObject(reference, stream);
  }
  HRESULT Save(IStream* stream, bool clearDirty) override {
    RETURN_IF_FAILED(Write(stream, native));
    RETURN_IF_FAILED(Write(stream, map));
    return SaveObject(reference, stream, clearDirty);
  }
  HRESULT GetSizeMax(std::uint64_t*) override { return E_NOTIMPL; }
};

// GDAL's transformer from pixels to map coordinates. It keeps state while it works, so one thread uses it at a time;
// rasters ask for few points a block.
class ImageTransform final : public Object<IGeodataXform> {
 public:
  // Takes over the transformer, which the destructor destroys. Both references start out the same:
  // m_fileReference stays with what the transformer works in, while m_reference is the one callers
  // see and may replace.
  ImageTransform(void* transformer, ComPtr<ISpatialReference> mapReference)
      : m_transformer(transformer), m_fileReference(mapReference), m_reference(mapReference) {}
  ~ImageTransform() override { GDALDestroyGenImgProjTransformer(m_transformer); }

  HRESULT get_SpatialReference(ISpatialReference** out) override { return HandOut(m_reference, out); }
  // The transformer is not rebuilt. TransformPoints compares the two references at each call and
  // projects between them when they differ.
  HRESULT put_SpatialReference(ISpatialReference* value) override { return m_reference = value, S_OK; }
  HRESULT TransformPoints(toviTransformDirection direction, std::int32_t count, WKSPoint* points) override {
    const bool toMap = direction == toviNativeToMap;
    const auto size = static_cast<std::size_t>(count);
    std::vector<double> x(size), y(size), z(size);
    std::vector<int> done(size);
    for (std::size_t i = 0; i < size; ++i) {  // native (column, -row) of centres ↔ GDAL's corners
      // Native (0, 0) is the centre of the first pixel, which GDAL counts as (0.5, 0.5), and
      // native y falls as rows rise. So native (3, -2) goes in as (3.5, 2.5), and on the way back
      // 3.5 - 0.5 and 0.5 - 2.5 give (3, -2) again.
      x[i] = toMap ? points[i].x + 0.5 : points[i].x;
      y[i] = toMap ? 0.5 - points[i].y : points[i].y;
    }
    const bool other = IsValidSpatialReference(m_reference) && IsValidSpatialReference(m_fileReference) &&
                       !IsSameSpatialReference(m_reference, m_fileReference);
    // The transformer only understands the file's reference, so map coordinates are projected
    // before it on the way to pixels and after it on the way to the map. A failure here or there
    // returns before the caller's points are overwritten.
    if (other && !toMap && !tovi::TransformPoints(m_reference, m_fileReference, x, y)) return E_FAIL;
    {
      // Only the GDAL call is locked, since the vectors belong to this call alone.
      const std::lock_guard lock(m_mutex);
      GDALGenImgProjTransform(m_transformer, toMap ? FALSE : TRUE, count, x.data(), y.data(), z.data(), done.data());
    }
    if (other && toMap && !tovi::TransformPoints(m_fileReference, m_reference, x, y)) return E_FAIL;
    for (std::size_t i = 0; i < size; ++i) {
      // A point that fails becomes an empty one and the call still succeeds, so callers must check
      // each point, as TransformOutline does.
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
  void* m_transformer;
  ComPtr<ISpatialReference> m_fileReference, m_reference;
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
  // Set directly, because put_SpatialReference would project the map rectangle, which is already
  // in this reference.
  transform->reference = reference;
  return transform;
}

ComPtr<IGeodataXform> MakeImageTransform(GDALDataset& dataset) {
  double placement[6];
  const bool affine = dataset.GetGeoTransform(placement) == CE_None;
  // A plain placement, without rotation and with rows running down, needs no transformer. For
  // example, {500000, 10, 0, 4000000, 0, -10} returns null here, while a rotated or flipped one
  // goes on.
  if (affine && placement[2] == 0 && placement[4] == 0 && placement[1] > 0 && placement[5] < 0) return nullptr;
  const bool model = dataset.GetGCPCount() > 0 || dataset.GetMetadata("RPC");
  if (!affine && !model) return nullptr;
  void* transformer = GDALCreateGenImgProjTransformer2(GDALDataset::ToHandle(&dataset), nullptr, nullptr);
  if (!transformer) return nullptr;
  // The dataset's own reference counts first, then that of its ground control points. If neither
  // exists and only the RPC model places the image, the coordinates are longitude and latitude,
  // hence EPSG:4326.
  ComPtr<ISpatialReference> reference = MakeSpatialReference(dataset.GetSpatialRef());
  if (!reference) reference = MakeSpatialReference(dataset.GetGCPSpatialRef());
  if (!reference && !affine && dataset.GetGCPCount() == 0) reference = MakeSpatialReference("EPSG:4326");
  return Make<ImageTransform>(transformer, reference);
}

const Class IdentityTransformClass{IdentityTransform::clsid, u"IdentityTransform", CreateObject<IdentityTransform>};
const Class RectangleTransformClass{RectangleTransform::clsid, u"RectangleTransform", CreateObject<RectangleTransform>};

}  // namespace tovi
