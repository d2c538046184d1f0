// Rasterizes features: each pixel that a feature covers gets its identifier or class. All other pixels are invalid.
#include "functions/geometry/RasterizeFeatureClassFunctionArguments.h"
#include "module/ObjectMap.h"
#include "platform/host/geometry/PointColumns.h"
#include "platform/host/geometry/PolygonRasterizer.h"
#include "platform/host/geometry/Shape.h"
#include "platform/host/pixels/PixelRows.h"
#include "platform/host/tables/BasicTable.h"
#include "platform/host/tables/FieldNames.h"
#include "platform/host/tables/Numbers.h"
#include "platform/parallel/Threads.h"
#include "platform/runtime/ErrorInfo.h"
#include "platform/toolkit/arguments/Opening.h"
#include "platform/toolkit/binding/BandDescriptions.h"
#include "platform/toolkit/binding/NumberColumns.h"
#include "platform/toolkit/binding/RasterizingFunction.h"
#include "platform/toolkit/catalogs/FeatureBounds.h"
#include "platform/toolkit/catalogs/TablePoints.h"
#include "platform/toolkit/log/RasterLog.h"

namespace tovi {
namespace {

using Args = RasterizeFeatureClassFunctionArguments;

constexpr HRESULT E_VALUE_OUTSIDE_PIXEL_TYPE = ResultCode(0x80040202);
constexpr std::int64_t largestExactInteger = std::int64_t{1} << 53;  // doubles can hold all integers up to this one

std::int64_t IdentifierOf(IRow& feature) {
  std::int64_t identifier = 0;
  feature.get_OID(&identifier);
  return identifier;
}

// Removes levels of detail that begin with finer cells than the raster's own, because they belong to another raster.
void DropFinerLevels(IRasterInfo3& info) {
  const ComPtr<IRasterLODInfos> levels = CallGetter(&info, &IRasterInfo2::get_LODInfos);
  const ComPtr<IPnt> cellSize = CallGetter(&info, &IRasterInfo::get_CellSize);
  std::int32_t level = -1;
  NumberPair finest;
  if (!levels || levels->GetLevel(0, 0, &level) != S_OK || level < 0) return;  // the level for the smallest cells
  if (Failed(levels->GetCellSize(level, &finest.x, &finest.y))) return;
  const NumberPair cell = CoordsOf(cellSize);
  if (cell.x > finest.x && cell.y > finest.y) info.put_LODInfos(nullptr);
}

class RasterizeFeatureClassFunction final : public RasterFunction {
 public:
  HRESULT Bind(Binding& binding) override;
  HRESULT Read(const Request& request, PixelBlock& out) const override;

  ComPtr<ITable> SourceTable() const { return m_features.Query<ITable>(); }

 private:
  HRESULT OpenFeatures(const Binding& binding);
  HRESULT FindClassField(const Binding& binding);
  HRESULT FindFractions();
  bool BurnsIdentifiers() const { return m_classField < 0; }
  HRESULT ReadQueryFilter(const Binding& binding);
  HRESULT DescribeByInfo(Binding& binding, const char16_t* argument, IRasterInfo3& pattern) const;
  HRESULT DescribeByRaster(Binding& binding) const;

  HRESULT Search(const Request& request, const PixelBlock& block, IFeatureCursor** out) const;
  HRESULT ValueOf(IFeatureRow& feature, rstPixelType type, double& out) const;
  HRESULT Burn(IFeatureRow& feature, rstPixelType type, ShapeProjector& projector, ShapeBurner& burner) const;

  ComPtr<IFeatureClass> m_features;
  ComPtr<Fields> m_fields;
  ComPtr<ISpatialReference> m_reference;  // of the features
  std::int32_t m_classField = -1;         // -1 if there is none
  toviFieldType m_classType = toviFieldOID;
  bool m_hasFractions = false;  // whether values have fractions, and so are not classes
  bool m_hasLongCodes = false;  // whether codes need more than 32 bits
  QueryFilter::Terms m_terms;   // select the features
  toviOverlapMethod m_overlapMethod = toviOverlapFirst;
};

// ---- binding

HRESULT RasterizeFeatureClassFunction::OpenFeatures(const Binding& binding) {
  ComPtr<ITable> table;
  ComPtr<IFields> fields;
  RETURN_IF_FAILED(binding.Check(Args::FeatureClass, OpenTable(Args::FeatureClass.Value(binding), table)));
  RETURN_IF_FAILED(table->get_Fields(&fields));
  m_features = table.Query<IFeatureClass>();
  m_fields = fields.Query<Fields>();
  const std::int32_t shapeField = m_features && m_fields ? m_fields->IndexOf(toviFieldGeometry) : -1;
  if (shapeField < 0) return binding.Refuse(Args::FeatureClass, E_INVALIDARG, NoPointColumns());
  m_reference = (*m_fields)[shapeField].reference;
  WarnOfMissingPoints(binding, *table);
  return S_OK;
}

HRESULT RasterizeFeatureClassFunction::FindClassField(const Binding& binding) {
  const String name = Args::ClassIndexField(binding);
  if (name.empty()) return S_OK;
  m_classField = m_fields->IndexOf(name);
  if (m_classField < 0) return binding.Refuse(Args::ClassIndexField, E_INVALIDARG, NoSuchField(*m_features, name));
  constexpr const char16_t* refusal =
      u"Field type must be numeric. Without ClassIndexField, pixels contain the identifier of their feature.";
  m_classType = (*m_fields)[m_classField].type;
  const bool holdsTexts = m_classType == toviFieldText;  // some formats have no field types
  if (!holdsTexts && !IsNumeric(m_classType)) return binding.Refuse(Args::ClassIndexField, E_INVALIDARG, refusal);
  const String whereClause = TermsOf(Args::QueryFilter(binding)).whereClause;
  RETURN_IF_FAILED(CheckNumbers(binding, *m_features.Query<ITable>(),
                                {.argument = Args::ClassIndexField,
                                 .field = m_classField,
                                 .whereClause = whereClause,
                                 .canBeEmpty = !holdsTexts,
                                 .refusal = refusal,
                                 .filter = Args::QueryFilter.name},
                                &m_classType));
  return binding.Check(Args::ClassIndexField, FindFractions());
}

// Checks the values for fractions and long codes, because many files keep integers in floating-point fields.
HRESULT RasterizeFeatureClassFunction::FindFractions() {
  if (m_classType != toviFieldSingle && m_classType != toviFieldDouble) return S_OK;
  ComPtr<IFeatureCursor> cursor;
  RETURN_IF_FAILED(m_features->Search(MakeQueryFilter({.subFields = (*m_fields)[m_classField].name}),
                                      /*recycling=*/VARIANT_TRUE, &cursor));
  HRESULT result = S_OK;
  for (ComPtr<IFeatureRow> feature; !m_hasFractions && (result = cursor->Next(&feature)) == S_OK;) {
    Variant value;
    RETURN_IF_FAILED(feature->get_Value(m_classField, &value));
    const double number = NumberIn(value).value_or(0);
    m_hasFractions = number != std::trunc(number);
    m_hasLongCodes = m_hasLongCodes || std::fabs(number) > std::numeric_limits<std::int32_t>::max();
  }
  return result;
}

HRESULT RasterizeFeatureClassFunction::ReadQueryFilter(const Binding& binding) {
  const QueryFilter::Terms given = TermsOf(Args::QueryFilter(binding));
  m_terms.whereClause = given.whereClause;
  RETURN_IF_FAILED(CloneAs(given.identifiers.Get(), &m_terms.identifiers));
  if (m_terms.whereClause.empty()) return S_OK;
  ComPtr<IFeatureCursor> trial;  // only checks the where clause
  return binding.Check(Args::QueryFilter,
                       m_features->Search(MakeQueryFilter(m_terms), /*recycling=*/VARIANT_TRUE, &trial));
}

HRESULT RasterizeFeatureClassFunction::DescribeByInfo(Binding& binding, const char16_t* argument,
                                                      IRasterInfo3& pattern) const {
  rstPixelType type = BurnsIdentifiers() ? rstS32 : PixelTypeOfKind(KindOfField(m_classType));
  if (type == rstUnknown) type = rstS32;
  ComPtr<IEnvelope> extent, bounds;
  pattern.get_Extent(&extent);
  if (CoordsOf(extent).IsEmpty()) RETURN_IF_FAILED(FindBounds(*m_features, m_reference, bounds));

  const Variant noData = CallGetter(&pattern, &IRasterInfo::get_NoData);
  double number = 0;
  const PixelRange range = QueryMinMax(type);
  const bool keepsNoData = NoDataOfBand(noData, /*band=*/0, number) && number >= range.low && number <= range.high;
  return binding.Check(argument, binding.Describe(&pattern, bounds,
                                                  {.values = ResultValues::Codes,
                                                   .cells = Cells::OfCoarserReader,
                                                   .pixelType = Always(type),
                                                   .bands = 1,
                                                   .noData = keepsNoData ? noData : Variant()}));
}

// Uses the raster's cells, but not its NoData value, because a feature may have that value. The output is described as
// codes, even with fractions, because values between those of two features have no meaning.
HRESULT RasterizeFeatureClassFunction::DescribeByRaster(Binding& binding) const {
  constexpr std::int32_t withoutProperties[] = {-1};
  Input pattern;
  RETURN_IF_FAILED(binding.Open(Args::Raster, pattern));
  Output output{
      .values = ResultValues::Codes, .cells = Cells::OfCoarserReader, .pixelType = Always(rstS32), .bands = 1};
  if (m_hasFractions || m_hasLongCodes) output.pixelType = Always(PixelTypeOfKind(KindOfField(m_classType)));
  const RasterView& view = pattern.raster->view;
  if (MovesPixels(view.transform)) output.grid = view.grid;  // features lie on the map, not on a rotated image
  RETURN_IF_FAILED(binding.Describe(pattern, output));
  binding.PassBandProperties(pattern, withoutProperties);
  DropFinerLevels(*binding.info);
  return S_OK;
}

HRESULT RasterizeFeatureClassFunction::Bind(Binding& binding) {
  RETURN_IF_FAILED(OpenFeatures(binding));
  RETURN_IF_FAILED(FindClassField(binding));
  const bool hasRaster = Args::Raster.IsGiven(binding);
  const char16_t* const patternArgument = hasRaster ? Args::Raster.name : Args::RasterInfo.name;
  const auto pattern =
      hasRaster ? ObjectOf<IRasterInfo3>(Args::Raster.Value(binding)) : Args::RasterInfo(binding).Query<IRasterInfo3>();
  if (!pattern && !hasRaster && Args::RasterInfo.IsGiven(binding))
    return binding.Refuse(Args::RasterInfo, E_INVALIDARG);
  RETURN_IF_FAILED(pattern ? DescribeByInfo(binding, patternArgument, *pattern) : DescribeByRaster(binding));
  RasterShape shape;
  ComPtr<IEnvelope> bounds;
  const bool hasCells = ShapeOf(Variant(binding.info), shape);
  if (!IsValidSpatialReference(m_reference) && hasCells && Succeeded(FindBounds(*m_features, m_reference, bounds)))
    WarnOfUnplacedShapes(binding, Args::FeatureClass.Value(binding), bounds, shape.grid);
  binding.info->put_AttributeTable(nullptr);
  if (m_hasFractions) binding.DefineKeyProperty(c_name_DataType, c_value_Generic);
  m_overlapMethod = Args::ResolveOverlapMethod(binding);
  const toviGeometryType shapes = CallGetter(m_features, &IFeatureClass::get_ShapeType);
  if (shapes == toviGeometryPolygon && m_overlapMethod != toviOverlapLast)
    binding.WarnIfGiven(Args::ResolveOverlapMethod, u"the last polygon stays.");
  return ReadQueryFilter(binding);
}

// ---- reading

// Searches for features near the block. `out` stays null if the block cannot be projected to their reference.
HRESULT RasterizeFeatureClassFunction::Search(const Request& request, const PixelBlock& block,
                                              IFeatureCursor** out) const {
  const Grid& grid = request.grid;
  const WKSEnvelope extent = request.Extent(block);
  // Adds a margin, because the last pixel of a line may be in a block that the line itself does not reach.
  const double margin = std::max(grid.CellWidth(), grid.CellHeight());
  if (NeedProjecting(grid.reference, m_reference) && !ThreadTransformation(grid.reference, m_reference)) return E_FAIL;
  QueryFilter::Terms terms = m_terms;
  terms.geometry = SearchArea({extent.xmin - margin, extent.ymin - margin, extent.xmax + margin, extent.ymax + margin},
                              grid.reference, m_reference);
  if (!terms.geometry) return S_FALSE;
  terms.relation = toviEnvelopesIntersect;
  return m_features->Search(MakeQueryFilter(std::move(terms)), /*recycling=*/VARIANT_TRUE, out);
}

// Returns S_FALSE if the feature has no class.
HRESULT RasterizeFeatureClassFunction::ValueOf(IFeatureRow& feature, rstPixelType type, double& out) const {
  Variant value(IdentifierOf(feature));
  if (!BurnsIdentifiers()) RETURN_IF_FAILED(feature.get_Value(m_classField, &value));
  const std::optional<double> number = NumberIn(value);
  if (!number) return S_FALSE;
  if (value.vt == VT_BSTR) value = Variant(*number);
  const auto refuse = [&](HRESULT code) {
    return ChainError(code, {}, BurnsIdentifiers() ? Args::FeatureClass.name : Args::ClassIndexField.name,
                      FormatString(u"The value %s does not fit a pixel.", To<String>(value)));
  };
  std::int64_t whole = 0;
  if (!To(value, whole) || whole < -largestExactInteger || whole > largestExactInteger) return refuse(E_VALUE_32BIT);
  out = IsFloating(type) ? To<double>(value) : static_cast<double>(whole);
  const PixelRange range = QueryMinMax(type);
  return out < range.low || out > range.high ? refuse(E_VALUE_OUTSIDE_PIXEL_TYPE) : S_OK;
}

HRESULT RasterizeFeatureClassFunction::Burn(IFeatureRow& feature, rstPixelType type, ShapeProjector& projector,
                                            ShapeBurner& burner) const {
  const auto skip = [&](const char* reason) {
    RasterLogWrite("Feature " + std::to_string(IdentifierOf(feature)) + " is left out: " + reason,
                   "RasterizeFeatureClassFunction");
    return S_OK;
  };
  ComPtr<IGeometry> original, shape;
  RETURN_IF_FAILED(feature.get_Shape(&original));
  if (!original) return S_OK;
  RETURN_IF_FAILED(projector.Place(original, shape));
  double value = 0;
  if (const HRESULT result = ValueOf(feature, type, value); result != S_OK) return result;
  const HRESULT burned = burner.RasterizeGeometry(shape, value);
  if (burned == S_FALSE) return skip("its outline is not closed.");
  if (Succeeded(burned)) return S_OK;
  return ChainError(burned, {}, Args::FeatureClass, u"Only points, lines and polygons can be rasterized.");
}

HRESULT RasterizeFeatureClassFunction::Read(const Request& request, PixelBlock& out) const {
  constexpr std::int64_t featuresBetweenCancelChecks = 8;
  if (!IsReal(out.Type()) || out.SeriesLength() != 1) return E_NOTIMPL;
  out.Clear();
  ComPtr<IFeatureCursor> cursor;
  if (const HRESULT result = Search(request, out, &cursor); Failed(result))
    return ChainError(result, {}, Args::FeatureClass);
  if (!cursor) return S_FALSE;

  ShapeProjector projector(request.grid.extent, request.grid.reference);
  ShapeBurner burner(request.grid, request.column, request.row, out, m_overlapMethod);
  for (std::int64_t count = 0;; ++count) {
    ComPtr<IFeatureRow> feature;
    const HRESULT result = cursor->Next(&feature);
    if (Failed(result)) return ChainError(result, {}, Args::FeatureClass);
    if (result != S_OK) return count > 0 ? S_OK : S_FALSE;
    if (count % featuresBetweenCancelChecks == 0 && IsCancelled()) return E_CANCELLED;
    RETURN_IF_FAILED(Burn(*feature, out.Type(), projector, burner));
  }
}

constexpr auto inputPropertiesNotPassedOn = BandDescriptionsAnd(c_name_ParentRasterType);

constexpr FunctionClass about{
    .clsid = "CC5CB612-212C-4DB5-ACDF-D70CC5D2E4EA"_guid,
    .name = u"RasterizeFeatureClassFunction",
    .title = u"RasterizeFeatureClass Function",
    .description = u"Assigns an index (oid or class id) to all pixels inside each polygon.",
    .help = u"Rasterizes (burns) polygons, lines or points, for zonal statistics.",
    .firstDocumentVersion = 6,
    .inputPropertiesNotPassedOn = inputPropertiesNotPassedOn,
    .dataTypeProperty = c_value_Thematic,
    .isListedForUsers = false,
};

const FunctionEntry<about, Args, RasterizingObject<RasterizeFeatureClassFunction>> entry(
    {.clsid = "40562CC1-96AA-440E-9015-B2C33A2D9682"_guid});

}  // namespace
}  // namespace tovi
