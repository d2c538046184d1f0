/*
 * Reads and writes points, envelopes and spatial references as JSON objects. ReadGeometry and
 * WriteGeometry handle the "spatialReference" member through the two functions for references,
 * which prefer a numeric code and fall back to well-known text. Other kinds of geometry are
 * refused in both directions.
 */
#include "platform/host/JsonGeometry.h"

namespace tovi {
namespace {

// EPSG is tried before ESRI, so 4326 is looked up as "EPSG:4326" first, and a code known to both
// means EPSG's. Null when neither knows it.
ComPtr<ISpatialReference> FromCode(std::int32_t code) {
  for (const char* authority : {"EPSG:", "ESRI:"})
    if (ComPtr<ISpatialReference> known = MakeSpatialReference(authority + std::to_string(code))) return known;
  return nullptr;
}

// A point needs both x and y. Its z is put only when the JSON has one, so a missing z is not
// turned into a height of 0.
ComPtr<IGeometry> ReadPoint(IJSONObject* json, ISpatialReference* reference) {
  double x = 0, y = 0, z = 0;
  if (!TryGet(json, u"x", x) || !TryGet(json, u"y", y)) return nullptr;
  const ComPtr<IMapPoint> point = MakePoint(x, y, reference);
  if (TryGet(json, u"z", z)) point->put_Z(z);
  return point;
}

// Reading and writing both go by this order, which must match the order of the coordinates in
// ReadEnvelope and WriteGeometry.
constexpr const char16_t* sides[] = {u"xmin", u"ymin", u"xmax", u"ymax"};

ComPtr<IGeometry> ReadEnvelope(IJSONObject* json, ISpatialReference* reference) {
  double coords[4];
  for (int i = 0; i < 4; ++i)
    if (!TryGet(json, sides[i], coords[i])) return nullptr;
  return MakeEnvelope({coords[0], coords[1], coords[2], coords[3]}, reference);
}

}  // namespace

ComPtr<ISpatialReference> ParseSpatialReference(IJSONObject* json) {
  std::int32_t code = 0;
  String text;
  // A "wkid" decides alone: when its code is unknown the result is null, even if a "wkt" stands
  // beside it.
  if (TryGet(json, u"wkid", code)) return FromCode(code);
  return TryGet(json, u"wkt", text) ? MakeSpatialReference(ToUtf8(text)) : nullptr;
}

// A code stands for a system only where it leads back to the same one.
HRESULT WriteSpatialReference(ISpatialReference* reference, IJSONObject* json) {
  // An invalid reference adds no member and still counts as success.
  if (!IsValidSpatialReference(reference)) return S_OK;
  std::int32_t code = 0;
  reference->get_FactoryCode(&code);
  // The code is looked up again and compared, and a reference that differs from what its code
  // gives is written as text, so that reading it back does not change it.
  if (code > 0)
    if (const auto known = FromCode(code); known && IsSameSpatialReference(known, reference))
      return json->AddValue(u"wkid", Variant(code));
  BString text;
  RETURN_IF_FAILED(reference->get_WellKnownText(&text));
  return json->AddValue(u"wkt", Variant(text.Text()));
}

HRESULT ReadGeometry(IJSONObject* json, toviGeometryType type, ComPtr<IGeometry>& out) {
  ComPtr<IJSONObject> system;
  TryGet(json, u"spatialReference", system);
  const ComPtr<ISpatialReference> reference = ParseSpatialReference(system);
  // A missing or unknown reference does not fail the reading; the geometry is then made with a
  // null reference. Missing coordinates or another type do.
  out = type == toviGeometryPoint      ? ReadPoint(json, reference)
        : type == toviGeometryEnvelope ? ReadEnvelope(json, reference)
                                       : nullptr;
  return out ? S_OK : E_FAIL;
}

HRESULT WriteGeometry(IGeometry* geometry, IJSONObject* json) {
  if (const auto point = Query<IMapPoint>(geometry)) {
    double x = 0, y = 0, z = 0;
    point->get_X(&x);
    point->get_Y(&y);
    RETURN_IF_FAILED(json->AddValue(u"x", Variant(x)));
    RETURN_IF_FAILED(json->AddValue(u"y", Variant(y)));
    if (point->get_Z(&z) == S_OK) RETURN_IF_FAILED(json->AddValue(u"z", Variant(z)));
  } else if (const auto envelope = Query<IEnvelope>(geometry)) {
    const WKSEnvelope box = CoordsOf(envelope);
    const double coords[] = {box.xmin, box.ymin, box.xmax, box.ymax};
    for (int i = 0; i < 4; ++i) RETURN_IF_FAILED(json->AddValue(sides[i], Variant(coords[i])));
  } else {
    return E_NOTIMPL;
  }
  const ComPtr<ISpatialReference> reference = ReferenceOf(geometry);
  // Without a valid reference the member is left out, rather than written as an empty object.
  if (!IsValidSpatialReference(reference)) return S_OK;
  const ComPtr<IJSONObjectEx> system = MakeJSONObject();
  RETURN_IF_FAILED(WriteSpatialReference(reference, system));
  return json->AddValue(u"spatialReference", Variant(system));
}

}  // namespace tovi
