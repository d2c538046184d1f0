// Reads expressions of map algebra, like (A + B) * slope(DEM, 2).
#pragma once

#include "functions/expression/CalculatorOperators.h"

namespace tovi::RasterCalculator {

struct Token {
  const OperatorToken* operation = nullptr;  // null for an operand
  String text;                               // of an operand: a number or the name of an input
  std::size_t place = 0;                     // of its first character in the expression as it was written
  bool followsValue = false;                 // an operand right behind another one
  bool isChained = false;  // an operator whose left operand is made by one that binds alike, as in A < B < C
};

// Tokens in the order of evaluation: operands go on a stack, an operator takes its operands from there. `expression`
// becomes its normalised form, in which blanks separate the tokens and "u-" is the minus in front of a value. After
// a failure `wrong` tells what is wrong, and where: E_INVALIDARG for an unreadable token or an open parenthesis, E_FAIL
// for a function with another number of operands than it takes.
//
// Operators bind as their table says. A minus in front of a number belongs to the number, so -2 ** 2 is 4. Numbers have
// an exponent only without a point and a sign: 1e5, but not 1e-5 or 2.5e3.
HRESULT ToPostfix(String& expression, std::span<const String> inputNames, std::vector<Token>& out, String& wrong);

// The whole text is a number; "nan", "inf" and "infinity" are numbers too.
bool IsNumber(TextView text, double* value = nullptr);

}  // namespace tovi::RasterCalculator
