// The operators and functions of map algebra, and the raster functions that compute them.
#pragma once

#include "platform/toolkit/binding/RasterFunction.h"

namespace tovi::RasterCalculator {

// A raster function with its arguments.
struct Call {
  ComPtr<IRasterFunction> function;
  ComPtr<IUnknown> arguments;
};
using Values = std::initializer_list<std::pair<const char16_t*, Variant>>;
HRESULT MakeCall(const char16_t* name, Values values, Call& out);  // creates the function with this name
// Inputs, results of other calls, and scalars for numbers.
using Operands = std::span<const ComPtr<IUnknown>>;
// Returns E_INVALIDARG if an operand must be a number, but is not.
using NodeBuilder = HRESULT (*)(Operands operands, Call& out);

enum class Associativity { Left, Right };

struct OperatorToken {
  TextView text;
  std::int32_t arity;
  std::int32_t code;              // the operation of the local operation function, or one of the codes below
  NodeBuilder builder = nullptr;  // for functions without an operation code
  bool isOperator = false;        // written between its operands or before one; a named function otherwise
  std::int32_t precedence = -1;   // higher values bind more tightly
  Associativity associativity = Associativity::Left;
};
// Codes that the arithmetic function computes, instead of the local operation function. "mode" is the remainder of a
// division.
inline constexpr std::int32_t additionCode = 1, subtractionCode = 2, multiplicationCode = 3, powerCode = 5,
                              divisionCode = 23, modeCode = 600;

inline constexpr TextView unaryMinus = u"u-";  // the unary minus in normalised expressions

// Ignores case. Null if there is no such operator or function.
const OperatorToken* FindOperator(TextView text);

// Creates the function and its arguments from the token's code or builder.
HRESULT MakeCall(const OperatorToken& token, Operands operands, Call& out);

}  // namespace tovi::RasterCalculator
