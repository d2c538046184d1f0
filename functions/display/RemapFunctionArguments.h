// Arguments of the remap function.
#pragma once

#include "platform/host/geometry/GeometryArray.h"
#include "platform/host/tables/Table.h"
#include "platform/pelmora/function/TypedArguments.h"

namespace tovi {

enum toviRemapTableType : std::int32_t {
  toviRemapAutomatic = 0,  // features for a table with shapes, else read once
  toviRemapReadOnce = 1,   // here too a table with shapes counts as features
  toviRemapReadForEachBlock = 2,
  toviRemapDynamic = 3,   // the same
  toviRemapFeatures = 4,  // each row holds only inside its shape
};
inline constexpr Choice remapTableTypes[] = {
    {u"Automatic", toviRemapAutomatic},
    {u"ReadOnce", toviRemapReadOnce},
    {u"ReadForEachBlock", toviRemapReadForEachBlock},
    {u"Dynamic", toviRemapDynamic},
    {u"Features", toviRemapFeatures},
};

inline constexpr Choice remapGeometryTypes[] = {
    {u"Point", toviGeometryPoint},     {u"Multipoint", toviGeometryMultipoint}, {u"Polyline", toviGeometryPolyline},
    {u"Polygon", toviGeometryPolygon}, {u"Envelope", toviGeometryEnvelope},
};

// Ranges are pairs of a lower bound and an upper one that is not included; equal bounds stand for that one value.
struct IRemapFunctionArguments : ArgumentsInterface {
  static constexpr GUID iid = "6997F806-48BE-4F4B-AFCC-F2D765541CDD"_guid;
  ARGUMENT(IUnknown*, Raster)
  ARGUMENT(bool, AllowUnmatched, .fallback = true)  // false: what matches nothing becomes NoData
  ARGUMENT(bool, UseTable)
  ARGUMENT(String, InputField)
  ARGUMENT(String, OutputField)
  ARGUMENT(ITable*, Table, .resolves = false)  // none: the raster's attribute table
  ARGUMENT(IDoubleArray*, InputRanges)
  ARGUMENT(IDoubleArray*, OutputValues)
  ARGUMENT(IDoubleArray*, NoDataRanges)
};

struct IRemapFunctionArguments2 : Interface<IRemapFunctionArguments> {
  static constexpr GUID iid = "62E3ED53-771D-4CB4-8E27-2800991EBF31"_guid;
  // For what matches nothing; without a number such a pixel keeps its value.
  ARGUMENT(Variant, ReplacementValue, .kind = ArgumentKind::Double,
           .fallback = std::numeric_limits<double>::quiet_NaN(), .resolves = false)
  ARGUMENT(String, InputMaxField)
  ARGUMENT(toviRemapTableType, RemapTableType, .choices = remapTableTypes, .resolves = false)
  ARGUMENT(String, DefinitionExpression)
  ARGUMENT(IGeometryArray*, Geometries, .kind = ArgumentKind::Geometry, .resolves = false)
  // Of the geometries in JSON.
  ARGUMENT_ROW(toviGeometryType, GeometryType, .fallback = toviGeometryPolygon, .choices = remapGeometryTypes,
               .resolves = false, .inJson = false)
};

class RemapFunctionArguments final : public FunctionArguments<IRemapFunctionArguments2> {
 public:
  using FunctionArguments::FunctionArguments;

  HRESULT get_GeometryType(toviGeometryType* out) { return Answer(GeometryType(*this), out); }
  HRESULT put_GeometryType(toviGeometryType type) { return PutValue(GeometryType, Variant(std::int32_t{type})); }

  HRESULT get_Table(ITable** out) override;  // also of a name or a path
  // Also of any other list, of one geometry, and of the path of a file with shapes.
  HRESULT get_Geometries(IGeometryArray** out) override;
  HRESULT FromJSON(IJSONObject* json, IRasterFunctionTemplateMapper* mapper) override;

 private:
  ComPtr<IGeometry> GeometryOf(const VARIANT& element) const;
};

}  // namespace tovi
