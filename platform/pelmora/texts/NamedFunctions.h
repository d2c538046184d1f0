// The library's functions and their arguments, by the names that people and templates use: "Slope", "ZFactor".
#pragma once

#include "platform/pelmora/binding/RasterFunction.h"

namespace tovi::texts {

// A new function with new, empty arguments.
struct NamedFunction {
  NamedFunction(std::string called, ComPtr<IRasterFunction> made, ComPtr<BasicFunctionArguments> madeArguments)
      : name(std::move(called)), function(std::move(made)), arguments(std::move(madeArguments)) {}

  std::string name;
  ComPtr<IRasterFunction> function;
  ComPtr<BasicFunctionArguments> arguments;

  // What it does, in a line.
  std::string Help() const;
  // Those of the arguments' class, or the function's own when it has no such class, and those that were asked for. A
  // function of several rasters also has those that tell how their slices meet.
  std::vector<const ArgumentRow*> Rows() const;
  // Adds the parameters that other arguments make known, like those of a class written in Python. Complains when it
  // cannot tell.
  void AskForParameters();
  // The argument that has this among its names, in any letter case; null when there is none.
  const ArgumentRow* Row(TextView argument) const;
  // "Slope has no argument ZFactr. Did you mean ZFactor? It has …"
  std::string NoSuchArgument(TextView argument) const;

 private:
  std::span<const ArgumentRow> OwnRows() const;

  std::vector<ArgumentRow> m_rows;  // with parameters
};

std::optional<NamedFunction> FindFunction(const std::string& name);
// Complains when there is none, and tells which one may be meant.
NamedFunction RequireFunction(const std::string& name);
// In the order of the alphabet.
std::vector<NamedFunction> AllFunctions();

// The argument's own name first, then the others under which it is read.
std::vector<String> NamesOf(const ArgumentRow& row);

}  // namespace tovi::texts
