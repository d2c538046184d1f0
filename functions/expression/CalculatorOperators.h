// The operators and functions of map algebra, and what each becomes in a chain of functions.
#pragma once

#include "platform/pelmora/binding/RasterFunction.h"

namespace tovi::RasterCalculator {

// A raster function with its arguments.
struct Call {
  ComPtr<IRasterFunction> function;
  ComPtr<IUnknown> arguments;
};
using Values = std::initializer_list<std::pair<const char16_t*, Variant>>;
HRESULT MakeCall(const char16_t* name, Values values, Call& out);  // of the function of this name
// The operands as written: inputs, nodes, and scalars for numbers. E_INVALIDARG for one that must be a number.
using Operands = std::span<const ComPtr<IUnknown>>;
using NodeBuilder = HRESULT (*)(Operands operands, Call& out);

enum class Associativity { Left, Right };

struct OperatorToken {
  TextView text;
  std::int32_t arity;
  std::int32_t code;              // the operation of the local operation function, or one of those below
  NodeBuilder builder = nullptr;  // for functions that are no operation code
  bool isOperator = false;        // written between its operands or before one; a named function otherwise
  std::int32_t precedence = -1;   // a higher one binds closer
  Associativity associativity = Associativity::Left;
};
// Codes that the arithmetic function computes.
inline constexpr std::int32_t additionCode = 1, subtractionCode = 2, multiplicationCode = 3, powerCode = 5,
                              divisionCode = 23, modeCode = 600;

inline constexpr TextView unaryMinus = u"u-";  // as normalised expressions write it

// Letter case does not count. Null for anything else.
const OperatorToken* FindOperator(TextView text);

// Makes the function and the arguments of a token's code or builder.
HRESULT MakeCall(const OperatorToken& token, Operands operands, Call& out);

}  // namespace tovi::RasterCalculator
