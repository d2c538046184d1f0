// Parses expressions of map algebra, like (A + B) * slope(DEM, 2).
#pragma once

#include "functions/expression/CalculatorOperators.h"

namespace tovi::RasterCalculator {

struct Token {
  const OperatorToken* operation = nullptr;  // null for an operand
  String text;                               // of an operand: a number or the name of an input
  std::size_t place = 0;                     // index of its first character in the original expression
  // In the written expression, no operator stands between this operand and the one before. The evaluation reports this
  // error.
  bool lacksOperatorBefore = false;
};

// Returns the tokens in postfix order: operands are pushed on a stack, and operators take their operands from it.
// `expression` is replaced by its normalised form, in which blanks separate the tokens and "u-" is the unary minus.
// After a failure, `errorText` describes the error and its place: E_INVALIDARG for an unreadable token or an open
// parenthesis, E_FAIL for a function with a wrong number of operands.
//
// The operator table defines the precedence. A minus before a number belongs to the number, so -2 ** 2 is 4. Numbers
// with an exponent have neither a point nor a sign in it: 1e5, but not 1e-5 or 2.5e3.
HRESULT ToPostfix(String& expression, std::span<const String> inputNames, std::vector<Token>& out, String& errorText);

// Whether the whole text is a number, including "nan", "inf" and "infinity".
bool IsNumber(TextView text, double* value = nullptr);

}  // namespace tovi::RasterCalculator
