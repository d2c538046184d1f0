// The library's functions and their arguments, by the names that people and templates use: "Slope", "ZFactor".
#pragma once

#include <optional>
#include <string>

#include "platform/pelmora/function/Arguments.h"
#include "platform/pelmora/function/RasterFunction.h"

namespace tovi::render {

// A new function with new, empty arguments.
struct NamedFunction {
  std::string name;
  ComPtr<IRasterFunction> function;
  ComPtr<BasicFunctionArguments> arguments;

  // The rows of the arguments' class, or the function's own when it has no such class.
  std::span<const ArgumentRow> Rows() const;
  // The argument that has this among its names, in any letter case; null when there is none.
  const ArgumentRow* Row(TextView argument) const;
  // "Slope has no argument Z. It has …"
  std::string NoSuchArgument(TextView argument) const;
};

std::optional<NamedFunction> FindFunction(const std::string& name);
// Complains when there is none.
NamedFunction RequireFunction(const std::string& name);
// In the order of the alphabet.
std::vector<NamedFunction> AllFunctions();

// The argument's own name first, then the others under which it is read.
std::vector<String> NamesOf(const ArgumentRow& row);

}  // namespace tovi::render
