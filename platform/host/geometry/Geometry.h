// Points and envelopes, and what all geometries answer. x is easting or longitude, y northing or latitude, always.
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

  bool operator==(const WKSEnvelope&) const = default;  // an empty one equals none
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
WKSEnvelope Intersection(const WKSEnvelope& a, const WKSEnvelope& b);  // empty when they share no point
WKSEnvelope Union(const WKSEnvelope& a, const WKSEnvelope& b);         // passes over empty ones

// The bounds of the envelope in another reference, from 21 points a side. Missing or equal references change nothing;
// E_FAIL and unchanged when no point has an image.
HRESULT Project(WKSEnvelope& envelope, ISpatialReference* from, ISpatialReference* to);

// A pair of doubles without reference: column and row, width and height, cell sizes.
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

  HRESULT get_X(double* out) override { return Answer(m_x, out); }
  HRESULT put_X(double value) override { return Keep(m_x, value); }
  HRESULT get_Y(double* out) override { return Answer(m_y, out); }
  HRESULT put_Y(double value) override { return Keep(m_y, value); }
  HRESULT SetCoords(double x, double y) override {
    m_x = x;
    m_y = y;
    return S_OK;
  }
  HRESULT GetClassID(GUID* out) override { return Answer(clsid, out); }
  HRESULT Load(IStream* stream) override;
  HRESULT Save(IStream* stream, bool clearDirty) override;
  HRESULT Clone(IClone** out) override;
  HRESULT Assign(IClone* source) override;
  HRESULT IsEqual(IClone* other, VARIANT_BOOL* out) override;

 private:
  double m_x, m_y;
};
struct PointPair {
  double x = 0, y = 0;
};
PointPair CoordsOf(IPnt* point);  // (0, 0) for null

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
  virtual HRESULT putref_SpatialReference(ISpatialReference* reference) = 0;  // labels only, coordinates stay
  virtual HRESULT get_IsEmpty(VARIANT_BOOL* out) = 0;
  virtual HRESULT get_Envelope(IEnvelope** out) = 0;  // a new one with the geometry's reference
  // In place, vertices only. A missing target changes nothing; when only the geometry's own reference is missing, the
  // target becomes the label. E_FAIL and unchanged when a vertex has no finite image.
  virtual HRESULT Project(ISpatialReference* target) = 0;
};

struct IMapPoint : Interface<IGeometry> {
  static constexpr GUID iid = "1B077915-38C5-11D0-92D2-00805F7C28B0"_guid;
  virtual HRESULT get_X(double* out) = 0;
  virtual HRESULT put_X(double value) = 0;
  virtual HRESULT get_Y(double* out) = 0;
  virtual HRESULT put_Y(double value) = 0;
  virtual HRESULT get_Z(double* out) = 0;  // NaN and S_FALSE without one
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
  virtual HRESULT Expand(double dx, double dy, VARIANT_BOOL asRatio) = 0;
};

ComPtr<IEnvelope> MakeEnvelope(const WKSEnvelope& box, ISpatialReference* reference = nullptr);
ComPtr<IMapPoint> MakePoint(double x, double y, ISpatialReference* reference = nullptr);
WKSEnvelope CoordsOf(IEnvelope* envelope);  // empty for null
ComPtr<ISpatialReference> ReferenceOf(IGeometry* geometry);

}  // namespace tovi
