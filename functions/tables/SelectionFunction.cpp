// Selects pixels by their values, from a list or from rows of the raster's attribute table. It can also show selected
// cells of another raster, the table source, which may have another spatial reference.
#include "module/ObjectMap.h"
#include "platform/host/pixels/PixelRows.h"
#include "platform/host/tables/FieldNames.h"
#include "platform/host/tables/Numbers.h"
#include "platform/toolkit/arguments/Opening.h"
#include "platform/toolkit/binding/PixelPrecision.h"

namespace tovi {
namespace {

struct ISelectionFunctionArguments : ArgumentsInterface {
  static constexpr GUID iid = "E36DC2E7-0A56-4824-8468-7C0CA449AA09"_guid;
  ARGUMENT_SETTER_FIRST(IUnknown*, Raster)
  ARGUMENT(
      IUnknown*, UniqueValues, .kind = ArgumentKind::DoubleArray, .need = Need::Depends,
      .help = u"The selected values: their pixels become 1, all others NoData. A whole number like 3 also selects 3.7.")
  ARGUMENT_WITHOUT_ACCESSORS(
      IQueryFilter*, QueryFilter, .acceptsCatalogFields = false, .need = Need::Depends, .onlyWithout = u"UniqueValues",
      .help =
          u"A condition that selects rows of the raster's attribute table, if UniqueValues is not given. "
          u"Selected pixels do not change, all others become NoData.")
  ARGUMENT_GET(IQueryFilter*, get_QueryFilter, QueryFilter)
  ARGUMENT_PUT(IUnknown*, put_QueryFilter, QueryFilter)
  ARGUMENT_WITHOUT_ACCESSORS(
      Variant, TableSourceRasterInfo, .kind = ArgumentKind::RasterInfo, .acceptsCatalogFields = false,
      .help =
          u"A raster whose cells are selected instead of values. UniqueValues then has cell numbers, counted "
          u"row by row from 1.")
  ARGUMENT_WITHOUT_ACCESSORS(
      IDoubleArray*, MaxValOIDs, .kind = ArgumentKind::LongArray, .acceptsCatalogFields = false,
      .onlyWith = {u"TableSourceRasterInfo"},
      .help = u"The numbers of selected cells in TableSourceRasterInfo that become 2, instead of 1.")
};

class SelectionFunctionArguments final : public FunctionArguments<ISelectionFunctionArguments> {
 public:
  using FunctionArguments::FunctionArguments;

  // Integers stay integers, because a whole number also selects the fractions above it.
  HRESULT FromJSON(IJSONObject* json, IRasterFunctionTemplateMapper* mapper) override {
    RETURN_IF_FAILED(FunctionArguments::FromJSON(json, mapper));
    ComPtr<IJSONArray> values;
    if (!TryGet(json, UniqueValues.name, values) || !IsArrayLong(values)) return S_OK;
    return Guard([&] { return put_UniqueValues(ToLongArray(values).Query<IUnknown>()); });
  }
};

using Args = SelectionFunctionArguments;

// The selected values. The lookup is fast, because it runs for each pixel.
class ValueSelection {
 public:
  ValueSelection() = default;
  ValueSelection(std::vector<double> values, bool selectsFractions)
      : m_selectsFractions(selectsFractions), m_values(std::move(values)) {
    std::erase_if(m_values, [](double value) { return std::isnan(value); });  // no pixel equals it
    std::sort(m_values.begin(), m_values.end());
    if (m_values.empty() || !(m_values.back() - m_values.front() < maximumTableSize)) return;
    if (!std::all_of(m_values.begin(), m_values.end(), [](double v) { return v == std::trunc(v); })) return;
    m_table.resize(static_cast<std::size_t>(m_values.back() - m_values.front()) + 1);
    for (const double value : m_values) m_table[static_cast<std::size_t>(value - m_values.front())] = 1;
  }

  bool IsEmpty() const { return m_values.empty(); }
  bool Has(double value) const {
    if (std::isnan(value)) return false;
    if (m_selectsFractions) value = std::trunc(value);
    if (m_table.empty()) return std::binary_search(m_values.begin(), m_values.end(), value);
    const double place = value - m_values.front();
    return place >= 0 && place < static_cast<double>(m_table.size()) && m_table[static_cast<std::size_t>(place)] &&
           place == std::trunc(place);
  }

 private:
  static constexpr double maximumTableSize = 1 << 20;
  bool m_selectsFractions = true;  // a pixel of 3.7 is selected by the value 3
  std::vector<double> m_values;
  std::vector<std::uint8_t> m_table;  // for integers in a small range: 1 for the selected ones
};

// Returns whether a list contains integers, judging by its first element.
bool HoldsIntegers(const VARIANT& list) {
  if (ObjectOf<ILongArray>(list)) return true;
  if (const auto values = ObjectOf<IVariantArray>(list)) {
    Variant first;
    return values->get_Element(0, &first) == S_OK && IsInteger(first);
  }
  return IsInteger(list.vt & VT_ARRAY ? ArrayElement(list, 0) : list);
}

class SelectionFunction final : public RasterFunction {
 public:
  HRESULT Bind(Binding& binding) override;
  HRESULT Read(const Request& request, PixelBlock& out) const override;

 private:
  HRESULT SelectByTable(const Binding& binding);
  HRESULT ReadTableSource(const Request& request, PixelBlock& out) const;
  template <class T>
  void SelectPixels(PixelBlock& block, std::int32_t band, BitMask selected) const;

  Input m_input;
  PixelPrecision m_precision;
  ValueSelection m_selection;
  bool m_marksAsOne = true;  // selected pixels become 1
  // The cells of the table source have numbers from 1 on, row by row; these are selected instead of values.
  RasterShape m_tableSource;
  ValueSelection m_markedAsTwo;  // cells that become 2
};

HRESULT SelectionFunction::Bind(Binding& binding) {
  RETURN_IF_FAILED(binding.Open(Args::Raster, m_input, {.isNeverInterpolated = true}));
  m_precision = PixelPrecision(*m_input.raster);
  const Variant values = Args::UniqueValues(binding);
  const bool showsCells = ShapeOf(Args::TableSourceRasterInfo(binding), m_tableSource);
  if (!IsEmpty(values)) {
    m_selection = {m_precision(NumbersOf(values)), HoldsIntegers(values)};
    if (m_selection.IsEmpty()) return binding.Refuse(Args::UniqueValues, E_INVALIDARG);
  } else if (showsCells) {
    return binding.Refuse(Args::UniqueValues, E_FAIL);
  } else {
    RETURN_IF_FAILED(SelectByTable(binding));
  }
  m_markedAsTwo = {Args::MaxValOIDs(binding), /*selectsFractions=*/true};
  const ResultValues result = m_marksAsOne ? ResultValues::Codes : ResultValues::SomeFromInput;
  if (!showsCells) return binding.Describe(m_input, {.values = result, .pixelDecision = PixelDecision::Validity});
  return binding.Describe(m_input,
                          {.values = result, .cells = Cells::OfReaderOnAnyMap, .pixelType = Always(rstU8), .bands = 1});
}

// Selects the values of the rows that match the filter. Their pixels keep these values.
HRESULT SelectionFunction::SelectByTable(const Binding& binding) {
  const auto filter = Args::QueryFilter(binding);
  BasicRasterDataset* dataset = m_input.raster->view.Dataset();
  const ComPtr<ITable> table = dataset ? dataset->AttributeTable().Query<ITable>() : nullptr;
  std::int32_t field = -1;
  if (table) table->FindField(u"Value", &field);
  if (!filter) return binding.Refuse(Args::QueryFilter, E_INVALIDARG);
  if (!table) return binding.Refuse(Args::QueryFilter, E_INVALIDARG, howToGiveTable);
  if (field < 0)
    return binding.Refuse(Args::QueryFilter, E_INVALIDARG,
                          NoSuchField(*table, u"Value", u"The attribute table needs its codes in a column %s."));
  std::vector<double> values;
  bool areWhole = true;
  const auto addValue = [&](IRow& row) {
    Variant value;
    row.get_Value(field, &value);
    const std::optional<double> number = NumberIn(value);
    if (!number) return;
    areWhole = areWhole && (IsInteger(value) || (value.vt == VT_BSTR && *number == std::trunc(*number)));
    values.push_back(*number);
  };
  RETURN_IF_FAILED(binding.Check(Args::QueryFilter, ForEachRow(*table, filter, addValue)));
  m_selection = {m_precision(std::move(values)), areWhole};
  m_marksAsOne = false;
  return S_OK;
}

HRESULT SelectionFunction::Read(const Request& request, PixelBlock& out) const {
  if (m_tableSource.grid.columns > 0) return ReadTableSource(request, out);
  // Compares values in the input's type, whatever type the reader wants.
  ComPtr<PixelBlock> input;
  RETURN_IF_FAILED(m_input.ReadNewBlock(request, out, out.Bands(), m_input.PixelType(), input));
  if (IsReal(input->Type())) {  // complex pixels do not change
    // A pixel is selected if it is selected in any band.
    OwnMask selected(out.Width(), out.Height());
    for (std::int32_t band = 0; band < out.Bands(); ++band)
      VisitPixelType(input->Type(), [&](auto type) { SelectPixels<decltype(type)>(*input, band, selected); });
    for (std::int32_t band = 0; band < out.Bands(); ++band) input->Mask(band).Intersect(selected);
  }
  return Convert(*input, out);
}

template <class T>
void SelectionFunction::SelectPixels(PixelBlock& block, std::int32_t band, BitMask selected) const {
  T* pixels = block.Pixels<T>(band);
  const BitMask mask = block.Mask(band);  // the value of an invalid pixel must not select the pixel in other bands
  for (std::int64_t i = 0; i < block.Count(); ++i) {
    if (!mask.IsValid(i) || !m_selection.Has(m_precision(static_cast<double>(pixels[i])))) continue;
    selected.SetValid(i);
    if (m_marksAsOne) pixels[i] = 1;
  }
}

HRESULT SelectionFunction::ReadTableSource(const Request& request, PixelBlock& out) const {
  if (!request.reader) return E_FAIL;
  const Grid &grid = request.grid, &cells = m_tableSource.grid;
  const bool needsTransform = IsValidSpatialReference(grid.reference) && IsValidSpatialReference(cells.reference) &&
                              !IsSameSpatialReference(grid.reference, cells.reference);
  out.Clear();
  const auto width = static_cast<std::size_t>(out.Width());
  std::vector<double> x(width), y(width), values;
  for (std::int32_t row = 0; row < out.Height(); ++row) {
    for (std::size_t i = 0; i < width; ++i) x[i] = request.X(static_cast<double>(i) + 0.5);
    std::fill(y.begin(), y.end(), request.Y(row + 0.5));
    if (needsTransform && !TransformPoints(grid.reference, cells.reference, x, y)) return E_FAIL;
    const std::int64_t first = std::int64_t{row} * out.Width();
    values.assign(width, 0);
    for (std::size_t i = 0; i < width; ++i) {
      const double column = std::floor((x[i] - cells.extent.xmin) / cells.CellWidth());
      const double cellRow = std::floor((cells.extent.ymax - y[i]) / cells.CellHeight());
      const bool isInside = column >= 0 && column < cells.columns && cellRow >= 0 && cellRow < cells.rows;
      const double cell = cellRow * cells.columns + column + 1;
      if (!isInside || !m_selection.Has(cell)) continue;
      values[i] = m_markedAsTwo.Has(cell) ? 2 : 1;
      out.Mask(0).SetValid(first + static_cast<std::int64_t>(i));
    }
    StorePixels(values.data(), out, /*band=*/0, first, out.Width(), Store::RoundClamp);
  }
  return S_OK;
}

// These properties of the whole raster may be wrong for the selected pixels.
constexpr const char16_t* inputPropertiesNotPassedOn[] = {
    c_name_DataType,      c_name_ParentRasterType, c_name_BandName,  c_name_BandProperties,
    c_name_WavelengthMin, c_name_WavelengthMax,    c_name_DatasetTag};

constexpr FunctionClass about{
    .clsid = "838E348B-33C6-4853-8E51-2E056884B669"_guid,
    .name = u"SelectionFunction",
    .title = u"Selection  Function",
    .description = u"Selects pixels matching a given list of values. ",
    .help = u"Selects pixels by value, or by a query on the attribute table.",
    .firstDocumentVersion = 5,
    .streamVersions = {{.sinceDocumentVersion = 4}},
    .inputPropertiesNotPassedOn = inputPropertiesNotPassedOn,
    .isListedForUsers = false,
};

const FunctionEntry<about, Args, SelectionFunction> entry({.clsid = "A7340AA2-4B37-4C71-9CAC-2C47D8AC1E09"_guid});

}  // namespace
}  // namespace tovi
