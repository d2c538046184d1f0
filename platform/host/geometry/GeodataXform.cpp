// Simple and composite transforms, and functions for any transform.
#include "platform/host/geometry/BasicTransform.h"

namespace tovi {
namespace {

constexpr PersistedClass aboutIdentity{"C4709A2E-299E-4609-9904-6C595319B30F"_guid, u"IdentityTransform",
                                       transformVersions};
constexpr PersistedClass aboutRectangle{"067C3B10-6091-4804-82AB-1E066F3151A6"_guid, u"RectangleTransform",
                                        transformVersions};
constexpr PersistedClass aboutComposite{"44923EBB-D988-4847-9B29-11AA8E6E132C"_guid, u"CompositeTransform",
                                        transformVersions};
constexpr PersistedClass aboutTolerance{"C072EAE6-F85D-470F-ABB5-7CAD9657D16A"_guid, u"ToleranceTransform",
                                        transformVersions};

// Leaves every coordinate as it is and only carries a spatial reference, which is its whole state.
class IdentityTransform final
    : public BasicTransform<IdentityTransform, ComPtr<ISpatialReference>, IIdentityTransform> {
 public:
  IdentityTransform() : BasicTransform(aboutIdentity) {}

  HRESULT get_SpatialReference(ISpatialReference** out) override { return CopyToOut(state, out); }
  HRESULT put_SpatialReference(ISpatialReference* value) override { return SetMember(state, value); }
  HRESULT TransformPoints(toviTransformDirection, std::int32_t, WKSPoint*) override { return S_OK; }
  HRESULT TransformExtent(toviTransformDirection, IEnvelope*) override { return S_OK; }
  void Persist(Archive& archive) override { archive(u"SpatialReference", state, u"SpatialReference"); }

  HRESULT IsEqual(IClone* other, VARIANT_BOOL* out) override {
    // Equality does not depend on the class: any transform that moves no pixels and has the same
    // map reference counts as equal. MovesPixels is also false for null, so an object that is no
    // transform needs the separate null test.
    const ComPtr<IGeodataXform> transform = Query<IGeodataXform>(other);
    const bool isIdentity = transform && !MovesPixels(transform);
    return SetOut(ToVariantBool(isIdentity && IsSameSpatialReference(MapReferenceOf(transform), state)), out);
  }
};

struct Rectangles {
  WKSEnvelope native, map;
  MapSide side;  // spatial references of `map` and of the output
};

// Scales and shifts one rectangle onto another. ApplyModel does only this linear step, between
// native space and the coordinates of `state.map`; the references are kept apart from it in
// `state.side`.
class RectangleTransform final : public ModelTransform<RectangleTransform, Rectangles, IAxisAlignedTransform> {
 public:
  RectangleTransform() : ModelTransform(aboutRectangle) {}

  void Persist(Archive& archive) override {
    // The same calls read and write. When writing, these envelopes carry the current state into
    // the archive; when reading, the archive replaces them and the lines after the `reads` test
    // copy them back.
    ComPtr<IEnvelope> from = MakeEnvelope(state.native), to = MakeEnvelope(state.map);
    archive(u"NativeExtent", from, u"Envelope");
    archive(u"Extent", to, u"Envelope");
    state.side.Persist(archive);
    if (!archive.reads) return;
    state.native = CoordsOf(from);
    state.map = CoordsOf(to);
    // Each rectangle is the divisor in one direction, so neither may have a side of zero. Width
    // and Height are 0 for an empty rectangle, so this rejects a missing extent too.
    for (const WKSEnvelope& box : {state.native, state.map})
      if (!(box.Width() > 0 && box.Height() > 0)) archive.Note(E_FAIL);
  }

 protected:
  // After a projection, the sides of a rectangle are no longer parallel to the axes.
  void* Find(const GUID& wanted) noexcept override {
    // Only the axis-aligned interface is withheld, and the other interfaces are still found. The
    // test runs at each query, so the answer follows the current references.
    return wanted == IAxisAlignedTransform::iid && state.side.Projects() ? nullptr : ModelTransform::Find(wanted);
  }
  HRESULT ApplyModel(toviTransformDirection direction, std::span<WKSPoint> points) const override {
    const WKSEnvelope& from = direction == toviNativeToMap ? state.native : state.map;
    const WKSEnvelope& to = direction == toviNativeToMap ? state.map : state.native;
    for (WKSPoint& point : points) {
      // Takes the relative position in one rectangle and applies it to the other. With native x
      // from 0 to 100 and map x from 500 to 700, 25 becomes 500 + 25 / 100 * 200 = 550, and on the
      // way back 550 becomes 0 + 50 / 200 * 100 = 25. Points outside the rectangle are
      // extrapolated, and NaN stays NaN.
      point.x = to.xmin + (point.x - from.xmin) / from.Width() * to.Width();
      point.y = to.ymin + (point.y - from.ymin) / from.Height() * to.Height();
    }
    return S_OK;
  }
};

using Steps = std::vector<ComPtr<IGeodataXform>>;  // from native to map space

// Runs its steps one after another on the same array, so the output of one step is the input of
// the next. The steps are held by pointer, and may be in use elsewhere until CopySharedMembers
// replaces them by copies.
class CompositeTransform final : public BasicTransform<CompositeTransform, Steps, ICompositeTransform> {
 public:
  CompositeTransform() : BasicTransform(aboutComposite) {}

  HRESULT get_SpatialReference(ISpatialReference** out) override {
    // The last step is the one that ends in map space, so its reference is that of the whole
    // chain.
    return CopyToOut(MapReferenceOf(state.empty() ? nullptr : state.back().Get()), out);
  }
  HRESULT put_SpatialReference(ISpatialReference* value) override {
    // This changes the last step itself, and so whoever else holds that step sees the new
    // reference.
    return state.empty() ? E_PENDING : state.back()->put_SpatialReference(value);
  }
  HRESULT TransformPoints(toviTransformDirection direction, std::int32_t count, WKSPoint* points) override {
    // Without steps this wraps around to a huge number, but the loop then does not run and never
    // uses it.
    const std::size_t last = state.size() - 1;
    // Three steps run as 0, 1, 2 towards the map and as 2, 1, 0 towards native space, because
    // undoing a chain starts with its last step. If a step fails, the points keep the changes of
    // the steps before it.
    for (std::size_t i = 0; i < state.size(); ++i)
      RETURN_IF_FAILED(state[direction == toviNativeToMap ? i : last - i]->TransformPoints(direction, count, points));
    return S_OK;
  }

  HRESULT get_Count(std::int32_t* out) override { return SetOut(static_cast<std::int32_t>(state.size()), out); }
  HRESULT get_Element(std::int32_t index, IGeodataXform** out) override {
    if (index < 0 || index >= std::ssize(state)) return E_INVALIDARG;
    return CopyToOut(state[static_cast<std::size_t>(index)], out);
  }

  void Persist(Archive& archive) override {
    archive.List(u"Transforms", u"GeodataXform", state);
    // The other methods call through each step without a null test, so null entries are removed
    // here, and the load is still marked as failed.
    if (archive.reads && std::erase(state, nullptr) > 0) archive.Note(E_FAIL);
  }

 protected:
  HRESULT CopySharedMembers() override {
    // The temporary pointer keeps the source step alive while `step`, which is also the output, is
    // overwritten by the copy. A failure leaves the remaining steps shared.
    for (ComPtr<IGeodataXform>& step : state) RETURN_IF_FAILED(CopyTransform(ComPtr(step), step));
    return S_OK;
  }
};

struct ToleranceState {
  ComPtr<IGeodataXform> wrapped;
  double tolerance = 0.125;  // by how many native pixels interpolated positions may be wrong
};

// Transforms points exactly. The resampler interpolates, because only it knows which points lie in a row.
class ToleranceTransform final : public BasicTransform<ToleranceTransform, ToleranceState, IToleranceTransform> {
 public:
  ToleranceTransform() : BasicTransform(aboutTolerance) {}

  HRESULT get_SpatialReference(ISpatialReference** out) override {
    return CopyToOut(MapReferenceOf(state.wrapped), out);
  }
  HRESULT put_SpatialReference(ISpatialReference* value) override {
    // The reference belongs to the wrapped transform. A new object has none until it is loaded or
    // filled by MakeToleranceTransform, and answers E_PENDING until then.
    return state.wrapped ? state.wrapped->put_SpatialReference(value) : E_PENDING;
  }
  HRESULT TransformPoints(toviTransformDirection direction, std::int32_t count, WKSPoint* points) override {
    return state.wrapped ? state.wrapped->TransformPoints(direction, count, points) : E_PENDING;
  }

  HRESULT get_Transform(IGeodataXform** out) override { return CopyToOut(state.wrapped, out); }
  HRESULT get_Tolerance(double* out) override { return SetOut(state.tolerance, out); }

  void Persist(Archive& archive) override {
    archive(u"Transform", state.wrapped, u"GeodataXform");
    archive(u"Tolerance", state.tolerance);
    // The negated comparison also rejects NaN, while a tolerance of 0 is valid. This test has no
    // `reads` condition, so saving an object without a wrapped transform is marked as failed as
    // well.
    if (!state.wrapped || !(state.tolerance >= 0)) archive.Note(E_FAIL);
  }

 protected:
  HRESULT CopySharedMembers() override { return CopyTransform(ComPtr(state.wrapped), state.wrapped); }
};

// Returns the bytes that SaveObject writes for the transform, which IsSameTransform compares.
HRESULT PersistedForm(IGeodataXform* transform, std::string& out) {
  const ComPtr<IStream> stream = CreateMemoryStream();
  RETURN_IF_FAILED(SaveObject(transform, stream));
  // Writing leaves the stream position at the end, where nothing would be left to read.
  RETURN_IF_FAILED(Rewind(stream));
  out.resize(BytesLeft(stream));
  return ReadRaw(stream, out.data(), out.size());
}

const ClassRegistration IdentityTransformClass{aboutIdentity.clsid, aboutIdentity.name,
                                               CreateObject<IdentityTransform>};
const ClassRegistration RectangleTransformClass{aboutRectangle.clsid, aboutRectangle.name,
                                                CreateObject<RectangleTransform>};
const ClassRegistration CompositeTransformClass{aboutComposite.clsid, aboutComposite.name,
                                                CreateObject<CompositeTransform>};
const ClassRegistration ToleranceTransformClass{aboutTolerance.clsid, aboutTolerance.name,
                                                CreateObject<ToleranceTransform>};

}  // namespace

ComPtr<IGeodataXform> MakeIdentityTransform(ISpatialReference* reference) {
  const auto transform = Make<IdentityTransform>();
  transform->state = reference;
  return transform;
}

ComPtr<IGeodataXform> MakeRectangleTransform(const WKSEnvelope& native, const WKSEnvelope& map,
                                             ISpatialReference* reference) {
  const auto transform = Make<RectangleTransform>();
  // Both references of the side start out equal, so the map rectangle is already in the output's
  // coordinates.
  transform->state = {native, map, {reference, reference}};
  return transform;
}

ComPtr<IGeodataXform> MakeToleranceTransform(IGeodataXform* wrapped, double tolerance) {
  const auto transform = Make<ToleranceTransform>();
  // A wrapper around `wrapped` is taken off first, so tolerances do not nest: wrapping a transform
  // of tolerance 0.5 again with 0.125 leaves just 0.125.
  transform->state = {WithoutTolerance(wrapped), tolerance};
  return transform;
}

ComPtr<IGeodataXform> MakeCompositeTransform(const std::vector<ComPtr<IGeodataXform>>& transforms) {
  if (transforms.empty() || std::find(transforms.begin(), transforms.end(), nullptr) != transforms.end())
    return nullptr;
  if (transforms.size() == 1) return transforms[0];
  const auto composite = Make<CompositeTransform>();
  // Copies the list but not the transforms, so the composite shares its steps with the caller.
  composite->state = transforms;
  return composite;
}

ComPtr<IGeodataXform> WithoutTolerance(IGeodataXform* transform) {
  ComPtr<IGeodataXform> inner = transform;
  // Removes one wrapper. A transform that is not a tolerance transform is returned as it is, and
  // null stays null.
  if (const auto wrapper = Query<IToleranceTransform>(transform)) wrapper->get_Transform(&inner);
  return inner;
}

// Flattens nested composites by recursion: a composite of A and a composite of B and C gives A, B,
// C. Tolerance wrappers are dropped at each level, and null gives an empty list.
std::vector<ComPtr<IGeodataXform>> StepsOf(IGeodataXform* transform) {
  const ComPtr<IGeodataXform> inner = WithoutTolerance(transform);
  const auto composite = inner.Query<ICompositeTransform>();
  if (!composite) return inner ? Steps{inner} : Steps{};
  Steps steps;
  const std::int32_t count = CallGetter(composite, &ICompositeTransform::get_Count);
  for (std::int32_t i = 0; i < count; ++i) {
    ComPtr<IGeodataXform> member;
    composite->get_Element(i, &member);
    for (const ComPtr<IGeodataXform>& step : StepsOf(member)) steps.push_back(step);
  }
  return steps;
}

// Joins the flattened steps of both, so repeated chaining does not build nested composites. A null
// part adds no steps, and the result is null if both are null.
ComPtr<IGeodataXform> ChainTransforms(IGeodataXform* first, IGeodataXform* second) {
  Steps steps = StepsOf(first);
  for (const ComPtr<IGeodataXform>& step : StepsOf(second)) steps.push_back(step);
  const ComPtr<IGeodataXform> chained = MakeCompositeTransform(steps);
  // Flattening lost the tolerances, so one is put back around the whole chain. The first one found
  // wins: with 0.5 on `first` and 0.125 on `second`, the result has 0.5.
  for (IGeodataXform* part : {first, second}) {
    const auto wrapper = Query<IToleranceTransform>(part);
    if (double tolerance = 0; wrapper && wrapper->get_Tolerance(&tolerance) == S_OK)
      return MakeToleranceTransform(chained, tolerance);
  }
  return chained;
}

HRESULT CopyTransform(IGeodataXform* transform, ComPtr<IGeodataXform>& out) {
  // Objects without IClone are copied by saving them and loading the result, so they must be
  // persistable.
  if (!transform || Query<IClone>(transform)) return CloneAs<IGeodataXform>(transform, &out);
  ComPtr<IUnknown> copy;
  RETURN_IF_FAILED(CloneThroughStream(transform, copy));
  out = copy.Query<IGeodataXform>();
  return out ? S_OK : E_NOINTERFACE;
}

bool IsSameTransform(IGeodataXform* a, IGeodataXform* b) {
  if (IsSameObject(a, b)) return true;
  std::string first, second;
  // Different objects are the same if they save to identical bytes. A transform that cannot be
  // saved therefore matches only itself.
  return a && b && Succeeded(PersistedForm(a, first)) && Succeeded(PersistedForm(b, second)) && first == second;
}

ComPtr<ISpatialReference> MapReferenceOf(IGeodataXform* transform) {
  return CallGetter(transform, &IGeodataXform::get_SpatialReference);
}

HRESULT TransformExtent(IGeodataXform& transform, toviTransformDirection direction, WKSEnvelope& extent) {
  if (extent.IsEmpty()) return E_FAIL;
  // The sides are sampled, and not just the corners, because a straight side may become a curve
  // that reaches beyond its transformed ends.
  constexpr int pointsPerSide = 21;
  std::vector<WKSPoint> points;
  for (int i = 0; i < pointsPerSide; ++i) {
    // 21 points make 20 intervals, so t runs from 0 to 1 in steps of 0.05. For x from 0 to 200, i
    // = 5 gives t = 0.25 and x = 50. The divisor is a double, since integer division would give 0
    // for all but the last point.
    const double t = i / (pointsPerSide - 1.0);
    const double x = std::lerp(extent.xmin, extent.xmax, t), y = std::lerp(extent.ymin, extent.ymax, t);
    points.insert(points.end(), {{x, extent.ymin}, {x, extent.ymax}, {extent.xmin, y}, {extent.xmax, y}});
  }
  RETURN_IF_FAILED(transform.TransformPoints(direction, static_cast<std::int32_t>(points.size()), points.data()));
  // Points that could not be transformed are empty and are skipped here, so the bounds cover the
  // rest of the outline. `extent` is written only after this succeeds.
  const WKSEnvelope bounds = BoundsOf(points);
  if (bounds.IsEmpty()) return E_FAIL;
  extent = bounds;
  return S_OK;
}

HRESULT TransformCellSize(IGeodataXform& transform, toviTransformDirection direction, WKSPoint place,
                          NumberPair& cell) {
  // Measures the cell at `place` through the midpoints of its four sides. A cell of 2 by 2 at (10,
  // 10) gives the ends (9, 10) and (11, 10) for the width; if the transform doubles all
  // coordinates, they are 4 apart afterwards.
  WKSPoint ends[] = {{place.x - cell.x / 2, place.y},
                     {place.x + cell.x / 2, place.y},
                     {place.x, place.y - cell.y / 2},
                     {place.x, place.y + cell.y / 2}};  // left, right, lower and upper
  RETURN_IF_FAILED(transform.TransformPoints(direction, std::size(ends), ends));
  // The straight distance also holds for a rotated image, where the ends of the width differ in
  // both x and y.
  const auto distance = [](WKSPoint a, WKSPoint b) { return std::hypot(a.x - b.x, a.y - b.y); };
  const NumberPair transformed{distance(ends[0], ends[1]), distance(ends[2], ends[3])};
  // Also false for NaN, which an end that cannot be transformed produces. `cell` then keeps its
  // old value.
  if (!(transformed.x > 0 && transformed.y > 0)) return E_FAIL;
  cell = transformed;
  return S_OK;
}

}  // namespace tovi
