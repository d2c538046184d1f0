// Combines two rasters, or a raster and constants, pixel by pixel and band by band.
#include "module/ObjectMap.h"
#include "platform/toolkit/arguments/CommonChoices.h"
#include "platform/toolkit/arguments/Opening.h"
#include "platform/toolkit/arguments/Resolving.h"
#include "platform/toolkit/arguments/Template.h"
#include "platform/toolkit/binding/AssumedBands.h"
#include "platform/toolkit/binding/PackedValues.h"
#include "platform/toolkit/binding/WholeNumbers.h"
#include "platform/toolkit/loops/Maps.h"

namespace tovi {
namespace {

enum toviRasterArithmeticOperation : std::int32_t {
  toviArithmeticSum = 1,
  toviArithmeticDifference,
  toviArithmeticProduct,
  toviArithmeticQuotient,
  toviArithmeticPower,
  toviArithmeticRemainder,
  toviArithmeticFractionDifference,
};
constexpr Choice arithmeticOperations[] = {
    {u"Sum", toviArithmeticSum},
    {u"Difference", toviArithmeticDifference},
    {u"Product", toviArithmeticProduct},
    {u"Quotient", toviArithmeticQuotient},
    {u"Power", toviArithmeticPower},
    {u"Remainder", toviArithmeticRemainder},
    {u"FractionDifference", toviArithmeticFractionDifference},
};

enum toviToleranceType : std::int16_t {
  toviToleranceRelative = 0,  // relative to the second value
  toviToleranceAbsolute = 1,  // any other value means the same
};
constexpr Choice toleranceTypes[] = {{u"Relative", toviToleranceRelative}, {u"Absolute", toviToleranceAbsolute}};

struct IArithmeticFunctionArguments : ArgumentsInterface {
  static constexpr GUID iid = "53BB1FD8-513F-4C2F-9DB5-F65AEA821569"_guid;
  ARGUMENT(IUnknown*, Raster, .acceptsNumbers = true, .help = u"The first raster, or a number.")
  ARGUMENT(IUnknown*, Raster2, .acceptsNumbers = true, .help = u"The second raster, or a number.")
  ARGUMENT_SETTER_FIRST(
      toviRasterArithmeticOperation, Operation, .fallback = toviArithmeticSum, .choices = arithmeticOperations,
      .acceptsUnknownNames = true,
      .help = u"The operation. FractionDifference returns the absolute difference, or 0 if it is below ToleranceSize.")
  ARGUMENT(toviExtentType, ExtentType, .choices = extentTypes, .codeIfAbsent = S_OK)
  ARGUMENT(toviCellsizeType, CellsizeType, .fallback = toviCellsizeSmallest, .choices = cellsizeTypes,
           .codeIfAbsent = S_OK)
  ARGUMENT_WITHOUT_ACCESSORS(
      std::int32_t, RasterToGenerate, .fallback = -1, .helpOmitsDefault = true,
      .help = u"1 if Raster has numbers instead of a raster, 2 if Raster2 has. Only for rows of a catalog.")
  ARGUMENT_WITHOUT_ACCESSORS(
      bool, AdjustPixelType, .fallback = true, .acceptsCatalogFields = false,
      .help =
          u"Whether the output has a pixel type that can store the results. Otherwise, it has the larger "
          u"pixel type of the two rasters.")
  ARGUMENT_WITHOUT_ACCESSORS(Variant, RasterInfo, .kind = ArgumentKind::RasterInfo, .acceptsCatalogFields = false,
                             .help = u"The extent and cell size of the output, if both inputs are numbers.")
};

struct IFractionDifferenceArguments : ArgumentsInterface {
  static constexpr GUID iid = "67D1A487-52C9-47F9-9F42-DB49CECE3DAD"_guid;
  static constexpr bool onlyRastersAcceptCatalogFields = true;
  ARGUMENT(toviToleranceType, ToleranceType, .choices = toleranceTypes, .codeIfAbsent = S_OK,
           .onlyWith = {u"Operation", {toviArithmeticFractionDifference}},
           .help =
               u"Whether ToleranceSize is a fraction of the second value, or a difference in the unit of the pixels. "
               u"With Relative, the result is 0 if the second value is negative.")
  ARGUMENT(double, ToleranceSize, .codeIfAbsent = S_OK, .onlyWith = {u"Operation", {toviArithmeticFractionDifference}},
           .help = u"Smaller differences become 0.")
};

class ArithmeticFunctionArguments final
    : public FunctionArguments<IArithmeticFunctionArguments, IFractionDifferenceArguments> {
 public:
  using FunctionArguments::FunctionArguments;

  // Numbers are returned as a Scalar.
  HRESULT get_Raster2(IUnknown** out) override {
    const Variant value = Raster2(*this);
    if (IsEmpty(value) || value.vt == VT_UNKNOWN) return FunctionArguments::get_Raster2(out);
    return Guard([&] { return CopyToOut(AsObject(value), out); });
  }
  // Also accepts a name. An unknown text gives 0, which Bind rejects.
  HRESULT get_Operation(toviRasterArithmeticOperation* out) override {
    const Variant value = Operation.Value(*this);
    if (value.vt != VT_BSTR) return SetOut(Operation(*this), out);
    return SetOut(static_cast<toviRasterArithmeticOperation>(ToLong(View(value.bstrVal))), out);
  }
  // Either input may be a number, unless RasterToGenerate tells which one contains the constants.
  HRESULT Resolve(IRow* row, IPropertySet* properties) override {
    return Guard([&] {
      ResolveArgument(*this, RasterToGenerate, row, properties);
      const std::int32_t generated = RasterToGenerate(*this);
      const ComPtr<IPropertySet> settings = properties ? ComPtr<IPropertySet>(properties) : MakePropertySet();
      const auto resolveInput = [&](const char16_t* name, std::int32_t number) {
        const ArgumentKind kind = number == generated ? ArgumentKind::DoubleArray : ArgumentKind::Raster;
        ResolveArgument(*this, {.name = name, .kind = kind}, row, settings);
      };
      if (generated < 0) settings->SetProperty(acceptsScalarProperty, Variant());
      resolveInput(Raster, 1);
      resolveInput(Raster2, 2);
      if (generated < 0) settings->RemoveProperty(acceptsScalarProperty);
      ResolveArgument(*this, Operation, row, properties);
      ResolveArgument(*this, ExtentType, row, properties);
      ResolveArgument(*this, CellsizeType, row, properties);
    });
  }
};

using Args = ArithmeticFunctionArguments;

// Returns the type in which both inputs are read and combined. It can hold the sums, differences and products of all
// values of the larger type. If that type cannot hold the values of the smaller one, because only one is signed, the
// result is a type that can hold both.
rstPixelType WorkType(rstPixelType first, rstPixelType second, std::int32_t operation) {
  const rstPixelType larger = std::max(first, second), common = CommonPixelType(first, second);
  const bool isShort = larger <= rstS16;  // at most 16 bits
  switch (operation) {
    case toviArithmeticSum:
    case toviArithmeticProduct:
      if (larger == rstU4) return rstU8;
      // Two types further is a larger type with the same sign.
      return !isShort ? rstF64 : common == larger ? static_cast<rstPixelType>(larger + 2) : common;
    case toviArithmeticDifference: return larger < rstU8 ? rstS8 : larger < rstU16 ? rstS16 : isShort ? rstS32 : rstF64;
    case toviArithmeticPower: return isShort ? rstS32 : rstF64;
    case toviArithmeticRemainder: return isShort ? common : rstS32;
    default: return isShort ? common : rstF64;
  }
}

// Clamps a result to the range of the pixel type, but keeps NaN, and infinity if an input was infinite.
double Limited(double result, PixelRange range, bool isInfinite) {
  const double limited = std::min(std::max(result, range.low), range.high);
  return isInfinite || result != result ? result : limited;
}
Maybe<double> Limited(const Maybe<double>& result, PixelRange range, bool isInfinite) {
  return {Limited(result.value, range, isInfinite), result.isValid};
}

class ArithmeticFunction final : public RasterFunction {
 public:
  HRESULT Bind(Binding& binding) override;
  HRESULT Read(const Request& request, PixelBlock& out) const override;

 private:
  Input m_first, m_second;
  toviRasterArithmeticOperation m_operation = toviArithmeticSum;
  rstPixelType m_workType = rstUnknown;
  PixelRange m_resultRange{};  // Results are clamped to it. Steps of an expression have the range of F64.
  bool m_isToleranceAbsolute = false;
  double m_tolerance = 0;
};

HRESULT ArithmeticFunction::Bind(Binding& binding) {
  RETURN_IF_FAILED(binding.OpenOperands({{Args::Raster, m_first}, {Args::Raster2, m_second}}));
  RETURN_IF_FAILED(binding.ShareGrid({&m_first, &m_second}));
  WarnOfOtherBands(binding, {&m_first, &m_second});
  // Reduces the raster with more bands to the bands of the other one.
  if (m_first.BandCount() > m_second.BandCount()) m_first.raster = MatchBands(m_first.raster, m_second.raster);
  else if (m_first.BandCount() < m_second.BandCount()) m_second.raster = MatchBands(m_second.raster, m_first.raster);

  const auto isNumber = [&](const Input& input) { return IsConstant(binding.arguments.Value(input.argument)); };

  binding.Typed<IArithmeticFunctionArguments>()->get_Operation(&m_operation);
  m_isToleranceAbsolute = Args::ToleranceType(binding) != toviToleranceRelative;
  m_tolerance = Args::ToleranceSize(binding);
  if (m_operation < toviArithmeticSum || m_operation > toviArithmeticFractionDifference)
    return binding.Refuse(Args::Operation, E_NOTIMPL);

  std::vector<Input> rasters;
  for (const Input& input : {m_first, m_second})
    if (!isNumber(input)) rasters.push_back(input);
  const bool isQuotient = m_operation == toviArithmeticQuotient;
  // In an expression, the function that contains the expression warns.
  if (binding.Part() == ExpressionPart::None && !rasters.empty())
    WarnOfOffsets(binding, isQuotient, ListOf(rasters, &Input::raster));

  if (m_operation == toviArithmeticProduct && rasters.size() == 2)
    for (const Input& input : rasters) binding.WarnOfSpreadCounts(input);

  const rstPixelType first = m_first.PixelType(), second = m_second.PixelType(), larger = std::max(first, second);
  if (!IsReal(larger)) return binding.Refuse(/*argument=*/nullptr, E_PIXEL_TYPE);
  const Variant adjust = Args::AdjustPixelType.Value(binding);
  m_workType = adjust.vt == VT_BOOL && !adjust.boolVal ? larger : WorkType(first, second, m_operation);
  // An input is not converted if the work type cannot hold its values, because that would clamp or round them.
  // Constants are not converted either, because resampling them in a wider type has no benefit.
  for (Input* input : {&m_first, &m_second})
    if (Holds(m_workType, input->PixelType()) && !isNumber(*input)) input->raster->view.pixelType = m_workType;

  // The output is described like the image, and not like the number.
  Input& described = isNumber(m_first) ? m_second : m_first;
  const bool mayRaiseToNegative = m_operation == toviArithmeticPower && !IsUnsigned(second);
  RETURN_IF_FAILED(
      binding.Describe(described, {.values = ResultValues::FromFormula,
                                   .pixelType = Remembered(m_workType),
                                   .givesFractions = m_operation == toviArithmeticQuotient || mayRaiseToNegative,
                                   .keepsFractionsOfInputs = m_operation <= toviArithmeticPower,
                                   .onlyRequestedBands = true}));
  binding.LimitPrecision(ListOf(rasters, &Input::raster));
  const bool isSum = m_operation == toviArithmeticSum || m_operation == toviArithmeticDifference ||
                     m_operation == toviArithmeticFractionDifference;
  if (isSum) binding.KeepCommonUnit(UnitOf::Sums, rasters);
  if (m_operation == toviArithmeticPower) {
    const auto highest = [&](const Input& input, rstPixelType type) {
      const std::vector<double> numbers = NumbersOf(binding.arguments.Value(input.argument));
      return numbers.empty() ? QueryMinMax(type).high : std::ranges::max(numbers);
    };
    WarnOfClippedResults(binding, {0, std::pow(highest(m_first, first), highest(m_second, second))});
  }
  m_resultRange = QueryMinMax(binding.Part() == ExpressionPart::Step ? rstF64 : binding.PixelType());
  if (m_operation != toviArithmeticRemainder)
    for (Input* input : {&m_first, &m_second}) input->KeepFractions();
  return S_OK;
}

HRESULT ArithmeticFunction::Read(const Request& request, PixelBlock& out) const {
  const auto map = [&](const auto& formula, Store::NaN nan = Store::NaN::Keep) {
    if (IsInteger(out.Type()))
      return MapValues({m_first, m_second}, request, out, Store::RoundClamp.Within(m_resultRange).With(nan), formula);
    return MapValues({m_first, m_second}, request, out, Store::RoundClamp.With(nan),
                     [=, range = m_resultRange](double a, double b) {
                       return Limited(formula(a, b), range, std::max(std::fabs(a), std::fabs(b)) == Store::infinity);
                     });
  };
  // For single-precision inputs, sums, differences and products are rounded to single precision.
  const auto rounded = [single = m_workType == rstF32](double x) { return single ? static_cast<float>(x) : x; };
  switch (m_operation) {
    case toviArithmeticSum: return map([=](double a, double b) { return rounded(a + b); });
    case toviArithmeticDifference: return map([=](double a, double b) { return rounded(a - b); });
    case toviArithmeticProduct: return map([=](double a, double b) { return rounded(a * b); });
    case toviArithmeticQuotient: return map([](double a, double b) { return ValidIf(b != 0, a / b); });
    case toviArithmeticPower: return map([](double a, double b) { return std::pow(a, b); }, Store::NaN::Invalid);
    case toviArithmeticRemainder:
      // Adding 0.0 turns -0 into 0.
      if (IsInteger(m_first.PixelType()) && IsInteger(m_second.PixelType()))  // quotient and product are exact
        return map([](double a, double b) { return ValidIf(b != 0, a - std::trunc(a / b) * b + 0.0); });
      return map([](double a, double b) {
        return ValidIf(std::trunc(b) != 0, std::fmod(std::trunc(a), std::trunc(b)) + 0.0);
      });
    default:  // the difference, or 0 if it is below the tolerance
      return map([rounded, isAbsolute = m_isToleranceAbsolute != 0, tolerance = m_tolerance](double a, double b) {
        const double difference = std::fabs(rounded(a - b));
        const double compared = isAbsolute ? difference : difference / b;
        return ValidIf(isAbsolute || b != 0, tolerance > compared ? 0 : difference);
      });
  }
}

constexpr FunctionClass about{
    .clsid = "04E0F604-76F5-4A7A-A1C4-57F54B9CC4AF"_guid,
    .name = u"ArithmeticFunction",
    .description =
        u"Performs an arithmetic operation between two partially or completely spatially overlapping rasters "
        u"or a raster and one or more constant values.",
    .help = u"Adds, subtracts, multiplies or divides rasters and numbers.",
};

const FunctionEntry<about, Args, ArithmeticFunction> entry({.clsid = "073C8688-949B-4483-9F34-8289ED1D1072"_guid});

}  // namespace
}  // namespace tovi
