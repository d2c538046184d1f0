#include "functions/display/RemapTable.h"

#include "platform/host/geometry/Shape.h"
#include "platform/host/tables/FieldNames.h"
#include "platform/host/tables/Numbers.h"
#include "platform/runtime/ErrorInfo.h"
#include "platform/toolkit/binding/NumberColumns.h"
#include "platform/toolkit/catalogs/TablePoints.h"

namespace tovi {

using Args = RemapFunctionArguments;

static rstPixelType PixelTypeOf(toviFieldType type) {
  switch (type) {
    case toviFieldSmallInteger: return rstS16;
    case toviFieldInteger: return rstS32;
    case toviFieldSingle: return rstF32;
    case toviFieldDouble: return rstF64;
    default: return rstUnknown;
  }
}

static std::optional<double> NumberAt(IRow& row, std::int32_t field) {
  Variant value;
  return field < 0 || Failed(row.get_Value(field, &value)) ? std::nullopt : NumberIn(value);
}

HRESULT RemapTable::Open(const Binding& binding, const Input& input) {
  RETURN_IF_FAILED(binding.Check(Args::Table, binding.Typed<IRemapFunctionArguments>()->get_Table(&m_table)));
  if (!m_table && input.BandCount() == 1) m_table = input.raster->view.Dataset()->AttributeTable().Query<ITable>();
  if (!m_table) return binding.Refuse(Args::Table, E_INVALIDARG, howToGiveTable);

  toviGeometryType shapes = toviGeometryPoint;  // also stands for no shapes, because points cover no pixels
  if (const auto features = m_table.Query<IFeatureClass>()) RETURN_IF_FAILED(features->get_ShapeType(&shapes));
  const bool hasShapes = shapes != toviGeometryPoint;
  m_type = Args::RemapTableType(binding);
  if (m_type == toviRemapAutomatic || m_type == toviRemapReadOnce)
    m_type = hasShapes ? toviRemapFeatures : toviRemapReadOnce;
  if (HoldsFeatures() && !hasShapes) return binding.Refuse(Args::Table, E_INVALIDARG, u"The table has no shapes.");
  m_whereClause = Args::DefinitionExpression(binding);
  if (m_whereClause == u"#") m_whereClause.clear();  // "#" stands for no condition
  RETURN_IF_FAILED(FindFields(binding));
  std::vector<RemapRow> rows;
  if (IsReadOnce() && Succeeded(ReadRows(rows))) m_rowsReadOnce = std::move(rows);  // else each read reports the error
  return S_OK;
}

HRESULT RemapTable::FindFields(const Binding& binding) {
  const String lower = Args::InputField(binding), upper = Args::InputMaxField(binding);
  String output = Args::OutputField(binding);
  if (output.empty()) output = lower;
  ComPtr<IFields> fields;
  RETURN_IF_FAILED(m_table->get_Fields(&fields));
  fields->FindField(lower.c_str(), &m_lowerField);
  fields->FindField(output.c_str(), &m_outputField);
  if (!upper.empty()) fields->FindField(upper.c_str(), &m_upperField);
  if (lower.empty() || m_lowerField < 0)
    return binding.Refuse(Args::InputField, E_INVALIDARG, NoSuchField(*m_table, lower));
  if (m_outputField < 0) return binding.Refuse(Args::OutputField, E_INVALIDARG, NoSuchField(*m_table, output));
  if (!upper.empty() && m_upperField < 0)
    return binding.Refuse(Args::InputMaxField, E_INVALIDARG, NoSuchField(*m_table, upper));
  if (const auto list = fields.Query<Fields>()) m_shapeReference = list->ReferenceOfShapes();
  m_subFields = lower + u"," + output + (m_upperField < 0 ? u"" : u"," + upper);

  toviFieldType type = toviFieldText;
  RETURN_IF_FAILED(CheckNumbers(binding, *m_table, {Args::InputField, m_lowerField, m_whereClause}));
  constexpr bool canBeEmpty = true;
  if (m_upperField >= 0)
    RETURN_IF_FAILED(CheckNumbers(binding, *m_table, {Args::InputMaxField, m_upperField, m_whereClause, canBeEmpty}));
  RETURN_IF_FAILED(
      CheckNumbers(binding, *m_table, {Args::OutputField, m_outputField, m_whereClause, canBeEmpty}, &type));
  m_outputType = PixelTypeOf(type);
  return S_OK;
}

HRESULT RemapTable::ForEachRow(QueryFilter::Terms terms, FunctionRef<HRESULT(const RemapRow&, IRow*)> use) const {
  terms.subFields = m_subFields;
  terms.whereClause = m_whereClause;
  ComPtr<ICursor> cursor;
  HRESULT result = m_table->Search(MakeQueryFilter(std::move(terms)), /*recycling=*/VARIANT_TRUE, &cursor);
  if (Failed(result))
    return ChainError(result, {}, m_whereClause.empty() ? Args::Table.name : Args::DefinitionExpression.name);
  for (ComPtr<IRow> row; (result = cursor->Next(&row)) == S_OK;) {
    const double lower = NumberAt(*row, m_lowerField).value_or(std::numeric_limits<double>::quiet_NaN());
    const double upper = NumberAt(*row, m_upperField).value_or(lower);
    RETURN_IF_FAILED(use({lower, upper, NumberAt(*row, m_outputField).value_or(outputForNoData)}, row));
  }
  return Failed(result) ? ChainError(result, {}, Args::Table.name) : S_OK;
}

HRESULT RemapTable::ReadRows(std::vector<RemapRow>& out) const {
  if (m_rowsReadOnce) {
    out = *m_rowsReadOnce;
    return S_OK;
  }
  return ForEachRow({}, [&](const RemapRow& row, IRow*) -> HRESULT {
    if (!std::isnan(row.lower)) out.push_back(row);
    return S_OK;
  });
}

HRESULT RemapTable::ForEachFeature(const Grid& grid, const WKSEnvelope& part,
                                   FunctionRef<void(const RemapRow&, IGeometry*)> use) const {
  const QueryFilter::Terms terms{.geometry = SearchArea(part, grid.reference, m_shapeReference),
                                 .relation = toviEnvelopesIntersect};
  ShapeProjector projector(grid.extent, grid.reference);
  return ForEachRow(terms, [&](const RemapRow& row, IRow* values) -> HRESULT {
    ComPtr<IGeometry> stored, shape;
    if (const auto feature = Query<IFeatureRow>(values)) RETURN_IF_FAILED(feature->get_Shape(&stored));
    if (!stored) return S_OK;
    RETURN_IF_FAILED(projector.Place(stored, shape));
    use(row, shape);
    return S_OK;
  });
}

}  // namespace tovi
