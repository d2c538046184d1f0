/*
 * Does the arithmetic on plain points and boxes, and wraps such records in objects for a number
 * pair, a map point and an envelope. NaN stands for a missing coordinate throughout, and the box
 * functions treat a box with any NaN as empty. The map point and the envelope add a spatial
 * reference to their record. CoordsOf turns an interface back into a plain record, so the objects
 * can work with any implementation of it and with null.
 */
#include "platform/host/geometry/Geometry.h"

#include "platform/host/geometry/GeometryObject.h"

namespace tovi {

// ---- plain records

WKSEnvelope Intersection(const WKSEnvelope& a, const WKSEnvelope& b) {
  // Boxes that only touch still intersect: x from 0 to 2 and x from 2 to 5 give a box of width 0
  // at 2, which is not empty.
  if (a.IsEmpty() || b.IsEmpty() || a.Disjoint(b)) return {};
  return {std::max(a.xmin, b.xmin), std::max(a.ymin, b.ymin), std::min(a.xmax, b.xmax), std::min(a.ymax, b.ymax)};
}

WKSEnvelope Union(const WKSEnvelope& a, const WKSEnvelope& b) {
  // The tests for empty come first because std::min and std::max give results that depend on
  // argument order when one is NaN.
  if (a.IsEmpty()) return b;
  if (b.IsEmpty()) return a;
  return {std::min(a.xmin, b.xmin), std::min(a.ymin, b.ymin), std::max(a.xmax, b.xmax), std::max(a.ymax, b.ymax)};
}

WKSEnvelope BoundsOf(std::span<const WKSPoint> points) {
  WKSEnvelope bounds;
  // Each point is added as a box of size zero. The start value is empty, so the first valid point
  // replaces it, and without valid points the result stays empty.
  for (const WKSPoint& point : points) bounds = Union(bounds, {point.x, point.y, point.x, point.y});
  return bounds;
}

// ---- Pnt

HRESULT Pnt::Load(IStream* stream) {
  RETURN_IF_FAILED(Read(stream, m_x));
  return Read(stream, m_y);
}
HRESULT Pnt::Save(IStream* stream, bool) {
  // Load reads the two numbers in this order, with nothing before them to tell a format, so both
  // methods must change together.
  RETURN_IF_FAILED(Write(stream, m_x));
  return Write(stream, m_y);
}
HRESULT Pnt::Clone(IClone** out) { return CopyToOut(Make<Pnt>(m_x, m_y), out); }
HRESULT Pnt::Assign(IClone* source) {
  const ComPtr<IPnt> point = Query<IPnt>(source);
  if (!point) return E_INVALIDARG;
  const NumberPair coords = CoordsOf(point);
  return SetCoords(coords.x, coords.y);
}
HRESULT Pnt::IsEqual(IClone* other, VARIANT_BOOL* out) {
  const ComPtr<IPnt> point = Query<IPnt>(other);
  const NumberPair coords = CoordsOf(point);
  // The null test matters because CoordsOf gives (0, 0) for null, which would otherwise equal a
  // pair of zeros.
  return SetOut(ToVariantBool(point && coords.x == m_x && coords.y == m_y), out);
}

NumberPair CoordsOf(IPnt* point) {
  NumberPair coords;
  if (point) {
    point->get_X(&coords.x);
    point->get_Y(&coords.y);
  }
  return coords;
}

// ---- points and envelopes

namespace {

struct MapCoords {
  double x = noCoordinate, y = noCoordinate, z = noCoordinate;
};

class Point final : public GeometryObject<Point, MapCoords, IMapPoint> {
 public:
  using GeometryObject::GeometryObject;
  static constexpr GUID iid = "0E6B3E4E-7E0B-4C0E-8D8E-5D3B0F0E2B61"_guid;
  static constexpr GUID clsid = "00A5CB41-52DA-11D0-A8F2-00608C85EDE5"_guid;

  HRESULT Transform(ISpatialReference* target) {
    // Works on copies, so a failed projection leaves the point unchanged. Only x and y are
    // projected, and z keeps its value.
    double x = m_coords.x, y = m_coords.y;
    if (!TransformPoints(m_reference, target, {&x, 1}, {&y, 1}) || std::isnan(x)) return E_FAIL;
    return PutCoords(x, y);
  }
  HRESULT GetClassID(GUID* out) override { return SetOut(clsid, out); }
  HRESULT get_GeometryType(toviGeometryType* out) override { return SetOut(toviGeometryPoint, out); }
  HRESULT get_IsEmpty(VARIANT_BOOL* out) override {
    return SetOut(ToVariantBool(std::isnan(m_coords.x) || std::isnan(m_coords.y)), out);
  }
  HRESULT get_Envelope(IEnvelope** out) override {
    return CopyToOut(MakeEnvelope({m_coords.x, m_coords.y, m_coords.x, m_coords.y}, m_reference), out);
  }
  HRESULT get_X(double* out) override { return SetOut(m_coords.x, out); }
  HRESULT put_X(double value) override { return SetMember(m_coords.x, value); }
  HRESULT get_Y(double* out) override { return SetOut(m_coords.y, out); }
  HRESULT put_Y(double value) override { return SetMember(m_coords.y, value); }
  HRESULT get_Z(double* out) override {
    *out = m_coords.z;
    return std::isnan(m_coords.z) ? S_FALSE : S_OK;
  }
  HRESULT put_Z(double value) override { return SetMember(m_coords.z, value); }
  HRESULT PutCoords(double x, double y) override {
    m_coords.x = x;
    m_coords.y = y;
    return S_OK;
  }
};

class Envelope final : public GeometryObject<Envelope, WKSEnvelope, IEnvelope> {
 public:
  using GeometryObject::GeometryObject;
  static constexpr GUID iid = "9D1A2C57-0B52-4E34-9C66-2E1C1D7A4F80"_guid;
  static constexpr GUID clsid = "30707212-52D5-11D0-A8F2-00608C85EDE5"_guid;

  // The qualified name is needed because the class has a Project method of its own, which would
  // hide the free function. The same holds for Union below.
  HRESULT Transform(ISpatialReference* target) { return tovi::Project(m_coords, m_reference, target); }
  HRESULT GetClassID(GUID* out) override { return SetOut(clsid, out); }
  HRESULT get_GeometryType(toviGeometryType* out) override { return SetOut(toviGeometryEnvelope, out); }
  HRESULT get_IsEmpty(VARIANT_BOOL* out) override { return SetOut(ToVariantBool(m_coords.IsEmpty()), out); }
  HRESULT get_Envelope(IEnvelope** out) override { return CopyToOut(MakeEnvelope(m_coords, m_reference), out); }
  HRESULT QueryCoords(double* xmin, double* ymin, double* xmax, double* ymax) override {
    // A box with a single NaN is reported as NaN in all four values, so callers do not see half a
    // box.
    const WKSEnvelope box = m_coords.IsEmpty() ? WKSEnvelope() : m_coords;
    *xmin = box.xmin;
    *ymin = box.ymin;
    *xmax = box.xmax;
    *ymax = box.ymax;
    return S_OK;
  }
  HRESULT PutCoords(double xmin, double ymin, double xmax, double ymax) override {
    // Comparisons with NaN are false, so missing values are stored where they were given.
    if (xmin > xmax) std::swap(xmin, xmax);
    if (ymin > ymax) std::swap(ymin, ymax);
    m_coords = {xmin, ymin, xmax, ymax};
    return S_OK;
  }
  HRESULT get_Width(double* out) override { return SetOut(m_coords.Width(), out); }
  HRESULT get_Height(double* out) override { return SetOut(m_coords.Height(), out); }
  HRESULT get_UpperLeft(IMapPoint** out) override {
    return CopyToOut(MakePoint(m_coords.xmin, m_coords.ymax, m_reference), out);
  }
  // A null `other` counts as an empty box: it makes this envelope empty here, but leaves it
  // unchanged in Union.
  HRESULT Intersect(IEnvelope* other) override { return SetMember(m_coords, Intersection(m_coords, CoordsOf(other))); }
  HRESULT Union(IEnvelope* other) override { return SetMember(m_coords, tovi::Union(m_coords, CoordsOf(other))); }
  HRESULT Expand(double dx, double dy, VARIANT_BOOL asRatio) override {
    // Converts the factors to a distance per side. A width of 10 with dx = 1.5 gives 0.5 * 10 / 2
    // = 2.5 on each side, and so a width of 15; a factor of 1 changes nothing.
    if (asRatio) {  // to dx times the width, dy times the height, about the centre
      dx = (dx - 1) * m_coords.Width() / 2;
      dy = (dy - 1) * m_coords.Height() / 2;
    }
    // An empty envelope stays empty, since NaN plus or minus a distance is NaN.
    m_coords = {m_coords.xmin - dx, m_coords.ymin - dy, m_coords.xmax + dx, m_coords.ymax + dy};
    return S_OK;
  }
};

}  // namespace

ComPtr<IEnvelope> MakeEnvelope(const WKSEnvelope& box, ISpatialReference* reference) {
  return Make<Envelope>(box, reference);
}
ComPtr<IMapPoint> MakePoint(double x, double y, ISpatialReference* reference) {
  // z is left out and keeps its default of NaN, so the new point has none.
  return Make<Point>(MapCoords{x, y}, reference);
}

WKSEnvelope CoordsOf(IEnvelope* envelope) {
  WKSEnvelope box;
  // For null the box keeps its initial NaN values, which means empty.
  if (envelope) envelope->QueryCoords(&box.xmin, &box.ymin, &box.xmax, &box.ymax);
  return box;
}
ComPtr<ISpatialReference> ReferenceOf(IGeometry* geometry) {
  return CallGetter(geometry, &IGeometry::get_SpatialReference);
}

const ClassRegistration PntClass{Pnt::clsid, u"Pnt", CreateObject<Pnt>};
const ClassRegistration PointClass{Point::clsid, u"Point", CreateObject<Point>};
const ClassRegistration EnvelopeClass{Envelope::clsid, u"Envelope", CreateObject<Envelope>};

}  // namespace tovi
