// Computes what changed between two rasters, pixel by pixel: a difference of values, a distance between the vectors of
// all bands, or the transition from one class to another.
#include <numbers>
#include <numeric>

#include "functions/change/ClassTransitions.h"
#include "module/ObjectMap.h"
#include "platform/host/tables/FieldNames.h"
#include "platform/runtime/ServerLogger.h"
#include "platform/toolkit/binding/BandDescriptions.h"
#include "platform/toolkit/binding/PackedValues.h"
#include "platform/toolkit/kernels/BandMatching.h"
#include "platform/toolkit/loops/Maps.h"

namespace tovi {
namespace {

using Args = FunctionArguments<IComputeChangeFunctionArguments3>;
using Method = ComputeChangeMethod;

// ---- Formulas across bands. The first half of a run's inputs are the bands of the earlier raster. Bands are summed in
// their order. The result is NaN if any band is NaN.

ALSO_FOR_AVX2 void MeasureDistances(const Run<double>& run) {
  double* const sums = run.Out();
  std::fill_n(sums, run.count, 0.0);
  for (std::int32_t band = 0; band < run.inputs / 2; ++band) {
    const double *const before = run.In(band), *const after = run.In(run.inputs / 2 + band);
    for (std::int64_t i = 0; i < run.count; ++i) {
      const double difference = before[i] - after[i];
      sums[i] += difference * difference;
    }
  }
  for (std::int64_t i = 0; i < run.count; ++i) sums[i] = std::sqrt(sums[i]);
}

ALSO_FOR_AVX2 void MeasureAngles(const Run<double>& run) {
  double* const products = run.Out();
  double squaresBefore[pixelsPerRun], squaresAfter[pixelsPerRun];
  for (double* sums : {products, squaresBefore, squaresAfter}) std::fill_n(sums, run.count, 0.0);
  for (std::int32_t band = 0; band < run.inputs / 2; ++band) {
    const double *const before = run.In(band), *const after = run.In(run.inputs / 2 + band);
    for (std::int64_t i = 0; i < run.count; ++i) {
      products[i] += before[i] * after[i];
      squaresBefore[i] += before[i] * before[i];
      squaresAfter[i] += after[i] * after[i];
    }
  }
  for (std::int64_t i = 0; i < run.count; ++i) {
    if (std::isnan(products[i])) continue;
    const double lengths = std::sqrt(squaresAfter[i] * squaresBefore[i]);
    // Rounding can make the cosine of parallel vectors larger than 1. A zero vector has no direction.
    products[i] = lengths > 0 ? std::acos(std::clamp(products[i] / lengths, -1.0, 1.0)) : std::numbers::pi / 2;
  }
}

// `bandNumbers` are the band numbers of the compared bands in the earlier raster.
ALSO_FOR_AVX2 void FindLargestChanges(const Run<double>& run, const std::int32_t* bandNumbers) {
  double* const found = run.Out();
  double largest[pixelsPerRun];
  std::fill_n(found, run.count, 0.0);
  std::fill_n(largest, run.count, 0.0);
  for (std::int32_t band = 0; band < run.inputs / 2; ++band) {
    const double *const before = run.In(band), *const after = run.In(run.inputs / 2 + band);
    const double number = bandNumbers[band];
    for (std::int64_t i = 0; i < run.count; ++i) {
      const double difference = before[i] - after[i], square = difference * difference;
      const bool isLarger = square > largest[i];
      largest[i] = isLarger ? square : largest[i];
      found[i] = square != square ? square : isLarger && found[i] == found[i] ? number : found[i];
    }
  }
}

// ---- the function

bool ComparesAllBands(Method method) { return method >= Method::EuclideanDistance; }

class ComputeChangeFunction final : public RasterFunction {
 public:
  HRESULT Bind(Binding& binding) override;
  HRESULT Read(const Request& request, PixelBlock& out) const override;

 private:
  HRESULT CheckBands(const Binding& binding) const;
  HRESULT ChooseGoodBands(const Binding& binding);
  HRESULT ReadClasses(const Binding& binding, const Input& input, const std::vector<std::int32_t>& selected,
                      const Argument<String>& nameField, const char16_t* selectionArgument, ClassTable& out) const;
  HRESULT BuildTransitions(Binding& binding);
  HRESULT MapTransitions(const Operand (&operands)[2], const Request& request, PixelBlock& out) const;
  void LogUnknownValue(double before, double after) const;

  Input m_before, m_after;
  Method m_method = Method::Difference;
  std::vector<std::int32_t> m_comparedBandNumbers;  // in the earlier raster
  ClassTransitions m_transitions;
  mutable std::atomic<bool> m_hasLoggedUnknownValue{false};
};

// Ignores the bands that are marked as bad in one of the rasters when spectra are compared.
HRESULT ComputeChangeFunction::ChooseGoodBands(const Binding& binding) {
  std::vector<std::int32_t> good;
  for (std::int32_t band = 0; band < m_before.BandCount(); ++band)
    if (!IsBadBand(*m_before.raster, band) && !IsBadBand(*m_after.raster, band)) good.push_back(band);
  if (good.empty()) return binding.Refuse(Args::Raster, E_INVALIDARG, u"All bands are marked as bad in one raster.");
  m_before.raster = m_before.raster->WithBands(good);
  m_after.raster = m_after.raster->WithBands(good);
  m_comparedBandNumbers = std::move(good);
  return S_OK;
}

HRESULT ComputeChangeFunction::CheckBands(const Binding& binding) const {
  const std::int32_t before = m_before.BandCount(), after = m_after.BandCount();
  if (m_method == Method::ClassTransition && before != 1) return binding.Refuse(Args::Raster, E_BAND_COUNT);
  if (m_method == Method::ClassTransition && after != 1) return binding.Refuse(Args::Raster2, E_BAND_COUNT);
  if (!ComparesAllBands(m_method)) return S_OK;
  if (before != after) return binding.Refuse(Args::Raster2, E_BAND_COUNTS_DIFFER);
  return before < 2 ? binding.Refuse(Args::Raster, E_TOO_FEW_BANDS) : S_OK;
}

HRESULT ComputeChangeFunction::Bind(Binding& binding) {
  m_method = Args::Method(binding);
  if (m_method < Method::Difference || m_method > Method::BandOfLargestChange)
    return binding.Refuse(Args::Method, E_INVALIDARG);
  const bool findsClasses = m_method == Method::ClassTransition;
  const OpenOptions options{.isNeverInterpolated = findsClasses};
  RETURN_IF_FAILED(binding.Open(Args::Raster, m_before, options));
  RETURN_IF_FAILED(binding.Open(Args::Raster2, m_after, options));
  RETURN_IF_FAILED(CheckBands(binding));
  if (ComparesAllBands(m_method)) RETURN_IF_FAILED(ChooseGoodBands(binding));
  const bool isQuotient = m_method == Method::RelativeDifference;
  if (isQuotient || m_method == Method::Angle)
    for (Input* input : {&m_before, &m_after})
      RETURN_IF_FAILED(UnpackInput(binding, Formula::IgnoresCommonScale, /*outputBands=*/1, *input));
  RETURN_IF_FAILED(binding.ShareGrid({&m_before, &m_after}));
  RETURN_IF_FAILED(SharePacking(binding, {&m_before, &m_after}));

  const bool givesCodes = findsClasses || m_method == Method::BandOfLargestChange;
  // The rasters may contain classes. FromFormula, because their differences are codes, too, and must not be averaged.
  const ResultValues otherwise = ComparesAllBands(m_method) ? ResultValues::NewQuantity : ResultValues::FromFormula;
  RETURN_IF_FAILED(binding.Describe(m_before, {.values = givesCodes ? ResultValues::Codes : otherwise,
                                               .pixelType = Always(givesCodes ? rstU16 : rstF32),
                                               .bands = 1}));
  if (m_method == Method::Difference) binding.KeepCommonUnit(UnitOf::Sums, {&m_before, &m_after});
  const ComPtr<IPropertySet> parameters = MakePropertySet();
  parameters->SetProperty(u"Method", Variant(static_cast<std::int32_t>(m_method)));
  binding.DefineKeyProperty(u"ComputeChangeParameters", Variant(parameters));
  return findsClasses ? BuildTransitions(binding) : S_OK;
}

HRESULT ComputeChangeFunction::ReadClasses(const Binding& binding, const Input& input,
                                           const std::vector<std::int32_t>& selected, const Argument<String>& nameField,
                                           const char16_t* selectionArgument, ClassTable& out) const {
  const BasicRasterDataset* dataset = input.raster->view.Dataset();
  const ComPtr<ITable> table = dataset ? dataset->AttributeTable().Query<ITable>() : nullptr;
  if (!table) return binding.Refuse(input.argument, E_NO_ATTRIBUTE_TABLE, howToGiveTable);
  const String name = nameField(binding);
  std::int32_t field = -1;
  if (!name.empty() && (Failed(table->FindField(name.c_str(), &field)) || field < 0))
    return binding.Refuse(nameField, E_INVALIDARG, NoSuchField(*table, name));
  const ComPtr<IRasterColormap> colormap = ColormapOf(*dataset);
  const auto colours = colormap ? std::optional<ColourTable>(*colormap) : std::nullopt;
  const HRESULT result = ReadClassTable(*table, colours ? &*colours : nullptr, selected, name, out);
  if (Failed(result)) return binding.Refuse(result == E_CLASS_VALUE ? selectionArgument : input.argument, result);
  if (!out.classes.empty()) return S_OK;
  return binding.Refuse(input.argument, E_INVALIDARG,
                        out.largestValue < 0
                            ? u"No class has a value from 0 to 2147483647. Remap the classes to smaller numbers."
                            : u"No class is selected.");
}

HRESULT ComputeChangeFunction::BuildTransitions(Binding& binding) {
  const BasicFunctionArguments& values = binding.arguments;
  ClassTable from, to;
  RETURN_IF_FAILED(ReadClasses(binding, m_before, Args::FromClassValues(values), Args::FromClassNameFieldName,
                               Args::FromClassValues, from));
  RETURN_IF_FAILED(
      ReadClasses(binding, m_after, Args::ToClassValues(values), Args::ToClassNameFieldName, Args::ToClassValues, to));
  const HRESULT result =
      m_transitions.Build(std::move(from), std::move(to), Args::KeepMethod(values), Args::UseColorMethod(values));
  if (result == E_NOTIMPL) return binding.Refuse(Args::UseColorMethod, result);
  if (Failed(result))
    return binding.Refuse(/*argument=*/nullptr, result, u"There are too many transitions between classes.");

  binding.DefineKeyProperty(c_name_DataType, Variant(c_value_Thematic));
  RETURN_IF_FAILED(binding.info->put_NoData(Variant(ClassTransitions::noData)));
  return binding.info->put_AttributeTable(MakeClassTable(m_transitions.Classes()).Query<IUnknown>());
}

// Pixels without a class are NoData. They also get the NoData value, for hosts that ignore masks.
HRESULT ComputeChangeFunction::MapTransitions(const Operand (&operands)[2], const Request& request,
                                              PixelBlock& out) const {
  const std::vector<double> noData(static_cast<std::size_t>(out.Width()), ClassTransitions::noData);
  out.SetAllValid();
  for (std::int32_t row = 0; row < out.Height(); ++row)
    StorePixels(noData.data(), out, /*band=*/0, std::int64_t{row} * out.Width(), out.Width(), Store::TruncateWrap);
  return MapRuns(std::span<const Operand>(operands), request, out, Store::TruncateWrap, [&](const Run<double>& run) {
    BitMask mask = run.mask;
    for (std::int64_t i = 0; i < run.count; ++i) {
      const double before = run.In(0)[i], after = run.In(1)[i];
      const std::int32_t code = m_transitions.CodeOf(before, after);
      run.Out()[i] = code;
      if (code >= 0 || !mask.IsValid(run.first + i)) continue;
      mask.SetInvalid(run.first + i);
      if (!m_hasLoggedUnknownValue.exchange(true)) LogUnknownValue(before, after);
    }
  });
}

void ComputeChangeFunction::LogUnknownValue(double before, double after) const {
  constexpr std::int32_t logCode = 80020;
  const bool isLater = m_transitions.HasEarlierClass(before);  // then `after` has no class
  ServerLogger::LogMessage(
      ServerLogger::levelError, u"Compute Change Function", logCode,
      FormatString(u"Values like %s have no row in the table of %s, and become NoData.",
                   NumberToText(isLater ? after : before), isLater ? Args::Raster2.name : Args::Raster.name));
}

HRESULT ComputeChangeFunction::Read(const Request& request, PixelBlock& out) const {
  if (!IsReal(out.Type())) return E_NOTIMPL;
  if (out.Type() != rstU16 && out.Type() != rstF32 && out.Type() != rstF64) {
    // Other functions may request another pixel type. They get the nearest value that it can hold.
    const auto exact = PixelBlock::Create(out.Width(), out.Height(), out.Bands(), rstF64);
    RETURN_IF_FAILED(Read(request, *exact));
    return MapValues(*exact, request, out, Store::RoundClamp, [](double value) { return value; });
  }
  ComPtr<PixelBlock> before, after;
  const std::int32_t bands = ComparesAllBands(m_method) ? m_before.BandCount() : 1;
  const auto read = [&](const Input& input, ComPtr<PixelBlock>& block) -> HRESULT {
    RETURN_IF_FAILED(input.ReadNewBlock(request, out, bands, block));
    return block->Mask(0).AnyValid() ? S_OK : S_FALSE;
  };
  HRESULT result = read(m_before, before);
  if (result == S_OK) result = read(m_after, after);
  if (result == S_FALSE) out.Clear();
  if (result != S_OK) return result;

  const Operand operands[] = {*before, *after};
  const auto across = [&](const auto& formula) {
    return MapRunsAcrossBands(std::span<const Operand>(operands), request, out, /*outputs=*/1,
                              Store::TruncateWrap.With(Store::NaN::Invalid),
                              [&](const Run<double>& run) { formula(run); });
  };
  switch (m_method) {
    case Method::Difference:
      return MapValues(operands, request, out, Store::RoundWrap.With(Store::NaN::InvalidInInteger),
                       [](double a, double b) { return b - a; });
    case Method::RelativeDifference:
      // If neither value is larger, either both are 0, or one is missing and the result is NoData.
      return MapValues(operands, request, out, Store::RoundWrap.With(Store::NaN::Invalid), [](double a, double b) {
        const double larger = std::fabs(a) > std::fabs(b) ? std::fabs(a) : std::fabs(b);
        return larger > 0 ? (b - a) / larger : b - a + 0.0;  // adding 0 turns -0 into 0
      });
    case Method::ClassTransition: return MapTransitions(operands, request, out);
    case Method::EuclideanDistance: return across(MeasureDistances);
    case Method::Angle: return across(MeasureAngles);
    case Method::BandOfLargestChange:
      return across([&](const Run<double>& run) { FindLargestChanges(run, m_comparedBandNumbers.data()); });
  }
  return E_INVALIDARG;
}

constexpr auto inputPropertiesNotPassedOn = BandDescriptionsAnd(c_name_ParentRasterType);

constexpr FunctionClass about{
    .clsid = "4B104136-E91D-4E34-9207-21518C165C54"_guid,
    .name = u"ComputeChangeFunction",
    .description = u"Can compute the change or difference between two rasters using different methods.",
    .help = u"Change between two rasters: differences, or transitions of classes.",
    .firstDocumentVersion = 11,
    .streamVersions = {{.sinceDocumentVersion = 6}},
    .inputPropertiesNotPassedOn = inputPropertiesNotPassedOn,
};

const FunctionEntry<about, Args, ComputeChangeFunction> entry({.clsid = "5DDB6167-B06E-44CF-80ED-B02564088A55"_guid});

}  // namespace
}  // namespace tovi
