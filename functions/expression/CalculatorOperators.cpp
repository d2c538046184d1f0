/*
 * Turns a token of map algebra into the raster function that computes it. FindOperator looks a
 * text up in one constant table, whose rows give the number of operands, the precedence, and the
 * operation code or builder. MakeCall for a token then takes one of three ways: the row's builder,
 * the arithmetic function, or the local operation function. Apart from aspect, all of them end in
 * the MakeCall that creates a function by name. The table never changes, so pointers to its rows
 * stay valid.
 */
#include "functions/expression/CalculatorOperators.h"

namespace tovi::RasterCalculator {

// Derives the class of the arguments from the function's name: SlopeFunction comes with
// SlopeFunctionArguments. After a failure, out may already hold the function without its
// arguments, so callers use it only on success.
HRESULT MakeCall(const char16_t* name, Values values, Call& out) {
  const auto arguments = CreateNamed<BasicFunctionArguments>(String(name) + u"Arguments");
  out.function = CreateNamed<IRasterFunction>(name);
  if (!out.function || !arguments) return REGDB_E_CLASSNOTREG;
  for (const auto& [argument, value] : values) arguments->PutValue(argument, value);
  out.arguments = arguments->Identity();
  return S_OK;
}

namespace {

// Returns NaN if the operand is not a number, or if its value is only known when the expression is bound.
double ReadNumberOperand(Operands operands, std::size_t i) {
  Variant value;
  double number = std::numeric_limits<double>::quiet_NaN();
  // Each step that fails leaves the NaN in place, so callers need only one test. They refuse a
  // scalar that itself holds NaN in the same way.
  if (const auto scalar = operands[i].Query<IScalar>(); scalar && Succeeded(scalar->get_Value(&value)))
    if (IsNumeric(value)) To(value, number);
  return number;
}

// The aspect function accepts a raster instead of arguments.
HRESULT MakeAspectNode(Operands operands, Call& out) {
  out = {CreateNamed<IRasterFunction>(u"AspectFunction"), operands[0]};
  return out.function ? S_OK : REGDB_E_CLASSNOTREG;
}

// PutInRange ignores a negative factor, so the default stays.
HRESULT MakeScaledNode(const char16_t* name, Values values, Operands operands, Call& out) {
  // Read before anything is created, so an operand that is no number leaves out untouched. In
  // slope(DEM, 2) the factor is 2.
  const double factor = ReadNumberOperand(operands, 1);
  if (std::isnan(factor)) return E_INVALIDARG;
  RETURN_IF_FAILED(MakeCall(name, values, out));
  out.arguments.Query<BasicFunctionArguments>()->PutInRange(u"ZFactor", factor);
  return S_OK;
}

HRESULT MakeSlopeNode(Operands operands, Call& out) {
  return MakeScaledNode(u"SlopeFunction", {{u"DEM", Variant(operands[0])}}, operands, out);
}

// The type is a template parameter, so each instance has the signature of NodeBuilder and fits
// into the table as a plain function pointer.
template <std::int32_t type>
HRESULT MakeCurvatureNode(Operands operands, Call& out) {
  const Values values = {{u"Raster", Variant(operands[0])}, {u"Type", Variant(type)}};
  return MakeScaledNode(u"CurvatureFunction", values, operands, out);
}

template <std::int32_t type>
HRESULT MakeFocalNode(Operands operands, Call& out) {
  const double columns = ReadNumberOperand(operands, 1), rows = ReadNumberOperand(operands, 2);
  if (std::isnan(columns) || std::isnan(rows)) return E_INVALIDARG;
  // The cast drops the fraction: 3.7 becomes 3. It is undefined for a double outside the integer's
  // range, so 1e12 or infinity is first clamped to 2000000000. NaN would get through the clamp,
  // which is why the test above must come first.
  const auto truncated = [](double side) { return Variant(static_cast<std::int32_t>(std::clamp(side, -2e9, 2e9))); };
  return MakeCall(u"StatisticsFunction",
                  {{u"Raster", Variant(operands[0])},
                   {u"Type", Variant(type)},
                   {u"Columns", truncated(columns)},
                   {u"Rows", truncated(rows)}},
                  out);
}

// Values of the arguments of the curvature function and the statistics function.
constexpr std::int32_t standardCurvature = 0, profileCurvature = 1, planCurvature = 2;
constexpr std::int32_t focalMinimum = 1, focalMaximum = 2, focalMean = 3, focalDeviation = 4;

constexpr OperatorToken Operator(TextView text, std::int32_t arity, std::int32_t precedence,
                                 Associativity associativity, std::int32_t code) {
  return {.text = text,
          .arity = arity,
          .code = code,
          .isOperator = true,
          .precedence = precedence,
          .associativity = associativity};
}
// The precedence stays -1, below that of each operator, so an operator that arrives in the parser
// does not push a waiting function off the stack.
constexpr OperatorToken Function(TextView text, std::int32_t arity, std::int32_t code) { return {text, arity, code}; }
constexpr OperatorToken Function(TextView text, std::int32_t arity, NodeBuilder builder) {
  return {.text = text, .arity = arity, .code = 0, .builder = builder};
}

// "^" is the exclusive or, not the power. "&&" and "||" do the same as "&" and "|", with a lower precedence.
constexpr OperatorToken operatorTable[] = {
    Operator(unaryMinus, 1, 14, Associativity::Right, 45),
    Operator(u"%", 2, 12, Associativity::Left, 44),
    Operator(u"**", 2, 13, Associativity::Right, powerCode),
    Operator(u"*", 2, 12, Associativity::Left, multiplicationCode),
    Operator(u"/", 2, 12, Associativity::Left, divisionCode),
    Operator(u"+", 2, 11, Associativity::Left, additionCode),
    Operator(u"-", 2, 11, Associativity::Left, subtractionCode),
    Operator(u"&", 2, 7, Associativity::Left, 17),
    Operator(u"^", 2, 6, Associativity::Left, 20),
    Operator(u"|", 2, 5, Associativity::Left, 19),
    Operator(u"==", 2, 8, Associativity::Left, 24),
    Operator(u"<", 2, 9, Associativity::Left, 33),
    Operator(u">", 2, 9, Associativity::Left, 28),
    Operator(u"<=", 2, 9, Associativity::Left, 34),
    Operator(u">=", 2, 9, Associativity::Left, 29),
    Operator(u"!=", 2, 8, Associativity::Left, 46),
    Operator(u"<>", 2, 8, Associativity::Left, 46),
    Operator(u"&&", 2, 4, Associativity::Left, 17),
    Operator(u"||", 2, 3, Associativity::Left, 19),
    Operator(u"!", 1, 14, Associativity::Right, 18),
    Operator(u"~", 1, 14, Associativity::Right, 18),
    Function(u"abs", 1, 10),
    Function(u"exp", 1, 25),
    Function(u"exp10", 1, 26),
    Function(u"exp2", 1, 27),
    Function(u"float", 1, 32),
    Function(u"int", 1, 30),
    Function(u"ln", 1, 35),
    Function(u"log10", 1, 36),
    Function(u"log2", 1, 37),
    Function(u"pow", 2, powerCode),
    Function(u"rounddown", 1, 48),
    Function(u"roundup", 1, 49),
    Function(u"sqr", 1, 53),
    Function(u"square", 1, 53),
    Function(u"sqrt", 1, 4),
    Function(u"squareroot", 1, 4),
    Function(u"acos", 1, 6),
    Function(u"acosh", 1, 91),
    Function(u"asin", 1, 7),
    Function(u"asinh", 1, 60),
    Function(u"atan", 1, 8),
    Function(u"atan2", 2, 61),
    Function(u"atanh", 1, 92),
    Function(u"cos", 1, 21),
    Function(u"cosh", 1, 22),
    Function(u"sin", 1, 51),
    Function(u"sinh", 1, 52),
    Function(u"tan", 1, 56),
    Function(u"tanh", 1, 57),
    Function(u"isnull", 1, 31),
    Function(u"setnull", 2, 50),
    Function(u"con", 3, 78),
    Function(u"min", 2, 70),
    Function(u"max", 2, 67),
    Function(u"mode", 2, modeCode),
    Function(u"aspect", 1, MakeAspectNode),
    Function(u"slope", 2, MakeSlopeNode),
    Function(u"curv_std", 2, MakeCurvatureNode<standardCurvature>),
    Function(u"curv_prof", 2, MakeCurvatureNode<profileCurvature>),
    Function(u"curv_plan", 2, MakeCurvatureNode<planCurvature>),
    Function(u"focal_min", 3, MakeFocalNode<focalMinimum>),
    Function(u"focal_max", 3, MakeFocalNode<focalMaximum>),
    Function(u"focal_mean", 3, MakeFocalNode<focalMean>),
    Function(u"focal_std", 3, MakeFocalNode<focalDeviation>),
};

// Returns the arithmetic function's operation for a code; 0 if the local operation function computes it.
std::int32_t ArithmeticOperation(std::int32_t code) {
  // Four codes pass unchanged; division goes from 23 to 4 and mode from 600 to 6. None of these
  // may give 0, because MakeCall then chooses the local operation function. "%" has the code 44
  // and so ends there, unlike mode.
  constexpr std::int32_t quotientOperation = 4, remainderOperation = 6;
  switch (code) {
    case additionCode:
    case subtractionCode:
    case multiplicationCode:
    case powerCode: return code;
    case divisionCode: return quotientOperation;
    case modeCode: return remainderOperation;
    default: return 0;
  }
}

}  // namespace

// Compares the whole text with one row after another: "ABS" finds abs, but "absolute" finds
// nothing.
const OperatorToken* FindOperator(TextView text) {
  const auto found =
      std::ranges::find_if(operatorTable, [&](const OperatorToken& token) { return EqualNoCase(token.text, text); });
  return found == std::end(operatorTable) ? nullptr : found;
}

// Needs as many operands as the token's arity, which the evaluation checks before it calls. The
// builder comes first because rows that have one carry the code 0.
HRESULT MakeCall(const OperatorToken& token, Operands operands, Call& out) {
  if (token.builder) return token.builder(operands, out);
  // The codes with an arithmetic operation stand only in rows with two operands, so operands[1]
  // exists. A / B becomes Raster A, Raster2 B and Operation 4.
  if (const std::int32_t operation = ArithmeticOperation(token.code))
    return MakeCall(
        u"ArithmeticFunction",
        {{u"Raster", Variant(operands[0])}, {u"Raster2", Variant(operands[1])}, {u"Operation", Variant(operation)}},
        out);
  // The list keeps the order of the operands, whatever their number: con(A, B, C) gives three
  // rasters with Operation 78, the unary minus one raster with 45.
  const ComPtr<IArray> list = MakeObjectArray();
  for (const ComPtr<IUnknown>& operand : operands) list->Add(operand);
  return MakeCall(u"LocalOperationFunction", {{u"Rasters", Variant(list)}, {u"Operation", Variant(token.code)}}, out);
}

}  // namespace tovi::RasterCalculator
