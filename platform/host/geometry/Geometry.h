// Points, envelopes, and the interface of all geometries. x is always easting or longitude, y northing or latitude.
#pragma once

#include "platform/host/geometry/SpatialReference.h"
#include "platform/runtime/Stream.h"

namespace tovi {

inline constexpr double noCoordinate = std::numeric_limits<double>::quiet_NaN();

struct WKSPoint {
  double x = noCoordinate, y = noCoordinate;
  bool IsEmpty() const { return std::isnan(x) || std::isnan(y); }
};

struct WKSEnvelope {
  double xmin = noCoordinate, ymin = noCoordinate, xmax = noCoordinate, ymax = noCoordinate;

  bool operator==(const WKSEnvelope&) const = default;  // false if either is empty
  bool IsEmpty() const { return std::isnan(xmin) || std::isnan(ymin) || std::isnan(xmax) || std::isnan(ymax); }
  double Width() const { return IsEmpty() ? 0 : xmax - xmin; }
  double Height() const { return IsEmpty() ? 0 : ymax - ymin; }
  bool Disjoint(const WKSEnvelope& other) const {  // touching edges are not disjoint
    return !(xmin <= other.xmax && other.xmin <= xmax && ymin <= other.ymax && other.ymin <= ymax);
  }
  bool Contains(const WKSEnvelope& other) const {
    return xmin <= other.xmin && other.xmax <= xmax && ymin <= other.ymin && other.ymax <= ymax;
  }
};
WKSEnvelope Intersection(const WKSEnvelope& a, const WKSEnvelope& b);  // empty if they share no point
WKSEnvelope Union(const WKSEnvelope& a, const WKSEnvelope& b);         // ignores empty ones
WKSEnvelope BoundsOf(std::span<const WKSPoint> points);                // ignores empty ones

// Replaces the envelope by its bounds in another spatial reference, from 21 x 21 points. Does nothing if a reference is
// missing or both are equal. E_FAIL if no point can be projected; the envelope is then unchanged.
HRESULT Project(WKSEnvelope& envelope, ISpatialReference* from, ISpatialReference* to);

// A pair of numbers without a spatial reference: column and row, width and height, or cell sizes.
struct IPnt : Interface<> {
  static constexpr GUID iid = "55614793-3490-11D3-A627-0008C7D3AF56"_guid;
  virtual HRESULT get_X(double* out) = 0;
  virtual HRESULT put_X(double value) = 0;
  virtual HRESULT get_Y(double* out) = 0;
  virtual HRESULT put_Y(double value) = 0;
  virtual HRESULT SetCoords(double x, double y) = 0;
};

class Pnt final : public Object<IPnt, IPersistStream, IClone> {
 public:
  static constexpr GUID clsid = "064087E4-09B9-4892-A893-FCA89BB171D1"_guid;
  Pnt(double x = 0, double y = 0) : m_x(x), m_y(y) {}

  HRESULT get_X(double* out) override { return SetOut(m_x, out); }
  HRESULT put_X(double value) override { return SetMember(m_x, value); }
  HRESULT get_Y(double* out) override { return SetOut(m_y, out); }
  HRESULT put_Y(double value) override { return SetMember(m_y, value); }
  HRESULT SetCoords(double x, double y) override {
    m_x = x;
    m_y = y;
    return S_OK;
  }
  HRESULT GetClassID(GUID* out) override { return SetOut(clsid, out); }
  HRESULT Load(IStream* stream) override;
  HRESULT Save(IStream* stream, bool clearDirty) override;
  HRESULT Clone(IClone** out) override;
  HRESULT Assign(IClone* source) override;
  HRESULT IsEqual(IClone* other, VARIANT_BOOL* out) override;

 private:
  double m_x, m_y;
};
struct NumberPair {
  double x = 0, y = 0;
};
NumberPair CoordsOf(IPnt* point);  // (0, 0) for null

enum toviGeometryType : std::int32_t {
  toviGeometryNull = 0,
  toviGeometryPoint = 1,
  toviGeometryMultipoint = 2,
  toviGeometryPolyline = 3,
  toviGeometryPolygon = 4,
  toviGeometryEnvelope = 5,
  toviGeometryPath = 6,
  toviGeometryBag = 17,
};

struct IEnvelope;

struct IGeometry : Interface<> {
  static constexpr GUID iid = "1B07790D-38C5-11D0-92D2-00805F7C28B0"_guid;
  virtual HRESULT get_GeometryType(toviGeometryType* out) = 0;
  virtual HRESULT get_SpatialReference(ISpatialReference** out) = 0;
  virtual HRESULT putref_SpatialReference(ISpatialReference* reference) = 0;  // does not change coordinates
  virtual HRESULT get_IsEmpty(VARIANT_BOOL* out) = 0;
  virtual HRESULT get_Envelope(IEnvelope** out) = 0;  // a new one with the geometry's reference
  // Projects the vertices in place, and adds none. Does nothing if `target` is missing. If only the geometry has no
  // reference, it gets `target`. E_FAIL if a vertex cannot be projected; the geometry is then unchanged.
  virtual HRESULT Project(ISpatialReference* target) = 0;
};

struct IMapPoint : Interface<IGeometry> {
  static constexpr GUID iid = "1B077915-38C5-11D0-92D2-00805F7C28B0"_guid;
  virtual HRESULT get_X(double* out) = 0;
  virtual HRESULT put_X(double value) = 0;
  virtual HRESULT get_Y(double* out) = 0;
  virtual HRESULT put_Y(double value) = 0;
  virtual HRESULT get_Z(double* out) = 0;  // NaN and S_FALSE if it has none
  virtual HRESULT put_Z(double value) = 0;
  virtual HRESULT PutCoords(double x, double y) = 0;
};

struct IEnvelope : Interface<IGeometry> {
  static constexpr GUID iid = "1B077914-38C5-11D0-92D2-00805F7C28B0"_guid;
  virtual HRESULT QueryCoords(double* xmin, double* ymin, double* xmax, double* ymax) = 0;  // NaN when empty
  virtual HRESULT PutCoords(double xmin, double ymin, double xmax, double ymax) = 0;        // sorts each pair
  virtual HRESULT get_Width(double* out) = 0;
  virtual HRESULT get_Height(double* out) = 0;
  virtual HRESULT get_UpperLeft(IMapPoint** out) = 0;
  virtual HRESULT Intersect(IEnvelope* other) = 0;
  virtual HRESULT Union(IEnvelope* other) = 0;
  // Moves each side outwards. `asRatio`: dx and dy are factors for width and height instead.
  virtual HRESULT Expand(double dx, double dy, VARIANT_BOOL asRatio) = 0;
};

ComPtr<IEnvelope> MakeEnvelope(const WKSEnvelope& box, ISpatialReference* reference = nullptr);
ComPtr<IMapPoint> MakePoint(double x, double y, ISpatialReference* reference = nullptr);
WKSEnvelope CoordsOf(IEnvelope* envelope);  // empty for null
ComPtr<ISpatialReference> ReferenceOf(IGeometry* geometry);

}  // namespace tovi
