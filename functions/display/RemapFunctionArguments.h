// Arguments of the remap function.
#pragma once

#include "platform/host/geometry/GeometryArray.h"
#include "platform/toolkit/arguments/TypedArguments.h"

namespace tovi {

enum toviRemapTableType : std::int32_t {
  toviRemapAutomatic = 0,
  toviRemapReadOnce = 1,  // if the table has shapes, the same as toviRemapFeatures
  toviRemapReadForEachBlock = 2,
  toviRemapDynamic = 3,  // the same as toviRemapReadForEachBlock
  toviRemapFeatures = 4,
};
inline constexpr Choice remapTableTypes[] = {
    {u"Automatic", toviRemapAutomatic, u"Features for a table with shapes, otherwise ReadOnce"},
    {u"ReadOnce", toviRemapReadOnce},
    {u"ReadForEachBlock", toviRemapReadForEachBlock, u"for a table that changes"},
    {u"Dynamic", toviRemapDynamic, u"the same as ReadForEachBlock"},
    {u"Features", toviRemapFeatures, u"each row applies only inside its shape"},
};

inline constexpr Choice remapGeometryTypes[] = {
    {u"Point", toviGeometryPoint},     {u"Multipoint", toviGeometryMultipoint}, {u"Polyline", toviGeometryPolyline},
    {u"Polygon", toviGeometryPolygon}, {u"Envelope", toviGeometryEnvelope},
};

// Ranges are pairs of a lower bound and an upper bound, which is not included. Equal bounds mean that single value.
struct IRemapFunctionArguments : ArgumentsInterface {
  static constexpr GUID iid = "6997F806-48BE-4F4B-AFCC-F2D765541CDD"_guid;
  ARGUMENT(IUnknown*, Raster)
  ARGUMENT(bool, AllowUnmatched, .fallback = true,
           .help = u"Whether values outside all ranges stay unchanged. Otherwise, they become NoData.")
  ARGUMENT(bool, UseTable,
           .help = u"Whether a table has the ranges and their new values, instead of InputRanges and OutputValues.")
  ARGUMENT(String, InputField, .need = Need::Depends, .onlyWith = {u"UseTable", {true}},
           .help = u"The field of the table with the value to replace, or with the lower bound of a range.")
  ARGUMENT(String, OutputField, .onlyWith = {u"UseTable", {true}},
           .help = u"The field of the table with the new value. Default: InputField.")
  ARGUMENT(ITable*, Table, .acceptsCatalogFields = false, .onlyWith = {u"UseTable", {true}},
           .help = u"The table with the ranges and new values. Default: the attribute table of the raster.")
  ARGUMENT(IDoubleArray*, InputRanges, .need = Need::Depends, .onlyWith = {u"UseTable", {false}},
           .help =
               u"The ranges: pairs of a lower and an upper bound, like \"0 10 10 20\". The upper bound is excluded, "
               u"unless both bounds are equal.")
  ARGUMENT(IDoubleArray*, OutputValues, .need = Need::Depends, .onlyWith = {u"UseTable", {false}},
           .help = u"The new value for each range of InputRanges.")
  ARGUMENT(IDoubleArray*, NoDataRanges, .onlyWith = {u"UseTable", {false}},
           .help = u"The ranges whose values become NoData, as pairs of bounds.")
};

struct IRemapFunctionArguments2 : Interface<IRemapFunctionArguments> {
  static constexpr GUID iid = "62E3ED53-771D-4CB4-8E27-2800991EBF31"_guid;
  ARGUMENT(Variant, ReplacementValue, .kind = ArgumentKind::Double,
           .fallback = std::numeric_limits<double>::quiet_NaN(), .acceptsCatalogFields = false,
           .onlyWith = {u"AllowUnmatched", {true}},
           .help = u"The new value for all values outside the ranges. Default: these values stay unchanged.")
  ARGUMENT(String, InputMaxField, .onlyWith = {u"UseTable", {true}},
           .help = u"The field of the table with the upper bound of a range. Default: the table has single values.")
  ARGUMENT(toviRemapTableType, RemapTableType, .choices = remapTableTypes, .acceptsCatalogFields = false,
           .onlyWith = {u"UseTable", {true}}, .help = u"How the table is used.")
  ARGUMENT(String, DefinitionExpression, .onlyWith = {u"UseTable", {true}},
           .help = u"A condition that selects rows of the table, like \"YEAR = 2020\". Default: all rows.")
  ARGUMENT(IGeometryArray*, Geometries, .kind = ArgumentKind::Geometry, .acceptsCatalogFields = false,
           .help = u"The areas in which values change. Default: the whole raster.")
  ARGUMENT_WITHOUT_ACCESSORS(toviGeometryType, GeometryType, .fallback = toviGeometryPolygon,
                             .choices = remapGeometryTypes, .acceptsCatalogFields = false, .onlyWith = {u"Geometries"},
                             .help = u"The type of the geometries in Geometries.")
};

class RemapFunctionArguments final : public FunctionArguments<IRemapFunctionArguments2> {
 public:
  using FunctionArguments::FunctionArguments;

  HRESULT get_GeometryType(toviGeometryType* out) { return SetOut(GeometryType(*this), out); }
  HRESULT put_GeometryType(toviGeometryType type) { return PutValue(GeometryType, Variant(std::int32_t{type})); }

  HRESULT get_Table(ITable** out) override;  // the argument can also be a name or a path
  // The argument can also be any other list, a single geometry, or the path of a file with shapes.
  HRESULT get_Geometries(IGeometryArray** out) override;
  HRESULT FromJSON(IJSONObject* json, IRasterFunctionTemplateMapper* mapper) override;

 private:
  HRESULT ReadGeometries(std::span<const Variant> elements, std::vector<ComPtr<IGeometry>>& out) const;
};

}  // namespace tovi
