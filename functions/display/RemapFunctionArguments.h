// Arguments of the remap function.
#pragma once

#include "platform/host/geometry/GeometryArray.h"
#include "platform/pelmora/arguments/TypedArguments.h"

namespace tovi {

enum toviRemapTableType : std::int32_t {
  toviRemapAutomatic = 0,
  toviRemapReadOnce = 1,  // a table with shapes is still treated as features
  toviRemapReadForEachBlock = 2,
  toviRemapDynamic = 3,  // same as ReadForEachBlock
  toviRemapFeatures = 4,
};
inline constexpr Choice remapTableTypes[] = {
    {u"Automatic", toviRemapAutomatic, u"Features for a table with shapes, else ReadOnce"},
    {u"ReadOnce", toviRemapReadOnce},
    {u"ReadForEachBlock", toviRemapReadForEachBlock, u"for a table that changes"},
    {u"Dynamic", toviRemapDynamic, u"the same"},
    {u"Features", toviRemapFeatures, u"each row holds only inside its shape"},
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
           .help = u"Whether values that are in no range stay as they are; otherwise they become NoData.")
  ARGUMENT(bool, UseTable,
           .help = u"Whether a table gives the ranges and their new values, in place of InputRanges and OutputValues.")
  ARGUMENT(String, InputField, .need = Need::Depends, .onlyWith = {u"UseTable", {true}},
           .help = u"The field of the table with the value to replace, or the lower bound of a range.")
  ARGUMENT(String, OutputField, .onlyWith = {u"UseTable", {true}},
           .help = u"The field of the table with the new value; without it InputField.")
  ARGUMENT(ITable*, Table, .resolves = false, .onlyWith = {u"UseTable", {true}},
           .help = u"The table of ranges and new values; without it the attribute table of the raster.")
  ARGUMENT(
      IDoubleArray*, InputRanges, .need = Need::Depends, .onlyWith = {u"UseTable", {false}},
      .help = u"Pairs of a lower and an upper bound; the upper one is not part of the range, unless both are the same.")
  ARGUMENT(IDoubleArray*, OutputValues, .need = Need::Depends, .onlyWith = {u"UseTable", {false}},
           .help = u"The new value of each pair of InputRanges.")
  ARGUMENT(IDoubleArray*, NoDataRanges, .onlyWith = {u"UseTable", {false}},
           .help = u"Pairs of bounds between which values become NoData.")
};

struct IRemapFunctionArguments2 : Interface<IRemapFunctionArguments> {
  static constexpr GUID iid = "62E3ED53-771D-4CB4-8E27-2800991EBF31"_guid;
  ARGUMENT(Variant, ReplacementValue, .kind = ArgumentKind::Double,
           .fallback = std::numeric_limits<double>::quiet_NaN(), .resolves = false,
           .onlyWith = {u"AllowUnmatched", {true}},
           .help = u"The new value of all that is in no range; without it such values stay as they are.")
  ARGUMENT(String, InputMaxField, .onlyWith = {u"UseTable", {true}},
           .help = u"The field of the table with the upper bound of a range; without it single values are replaced.")
  ARGUMENT(toviRemapTableType, RemapTableType, .choices = remapTableTypes, .resolves = false,
           .onlyWith = {u"UseTable", {true}}, .help = u"How the table is used.")
  ARGUMENT(String, DefinitionExpression, .onlyWith = {u"UseTable", {true}},
           .help = u"Which rows of the table count, like \"YEAR = 2020\"; without it all do.")
  ARGUMENT(IGeometryArray*, Geometries, .kind = ArgumentKind::Geometry, .resolves = false,
           .help = u"The areas in which values change; without them they change everywhere.")
  ARGUMENT_ROW(toviGeometryType, GeometryType, .fallback = toviGeometryPolygon, .choices = remapGeometryTypes,
               .resolves = false, .onlyWith = {u"Geometries"},
               .help = u"What kind of shapes the JSON of Geometries holds.")
};

class RemapFunctionArguments final : public FunctionArguments<IRemapFunctionArguments2> {
 public:
  using FunctionArguments::FunctionArguments;

  HRESULT get_GeometryType(toviGeometryType* out) { return Answer(GeometryType(*this), out); }
  HRESULT put_GeometryType(toviGeometryType type) { return PutValue(GeometryType, Variant(std::int32_t{type})); }

  HRESULT get_Table(ITable** out) override;  // also accepts a name or a path
  // Also accepts any other list, a single geometry, or the path of a file with shapes.
  HRESULT get_Geometries(IGeometryArray** out) override;
  HRESULT FromJSON(IJSONObject* json, IRasterFunctionTemplateMapper* mapper) override;

 private:
  HRESULT ReadGeometries(std::span<const Variant> elements, std::vector<ComPtr<IGeometry>>& out) const;
};

}  // namespace tovi
