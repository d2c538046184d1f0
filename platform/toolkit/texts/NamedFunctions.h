// The library's functions and their arguments, by the names that people and templates use: "Slope", "ZFactor".
#pragma once

#include "platform/toolkit/binding/RasterFunction.h"

namespace tovi::texts {

// A new function with new, empty arguments.
struct NamedFunction {
  NamedFunction(std::string typedName, ComPtr<IRasterFunction> created, ComPtr<BasicFunctionArguments> noValues)
      : name(std::move(typedName)), function(std::move(created)), arguments(std::move(noValues)) {}

  std::string name;
  ComPtr<IRasterFunction> function;
  ComPtr<BasicFunctionArguments> arguments;

  std::string Help() const;  // see FunctionClass
  std::string Summary() const { return Help().substr(0, Help().find('\n')); }
  // Returns the declaration of each argument: those of the arguments' class or, if there is no such class, of the
  // function, and the parameters that AddParameters has added. A function of several rasters also has arguments that
  // control how their slices are matched.
  std::vector<const ArgumentRow*> Rows() const;
  // Adds the parameters that depend on other arguments, like those of a Python class. Throws if they are not known.
  void AddParameters();
  // Returns the argument with this name or alias, in any letter case; null if there is none.
  const ArgumentRow* Row(TextView argument) const;
  // "Slope has no argument ZFactr. Did you mean ZFactor? It has …"
  std::string NoSuchArgument(TextView argument) const;

 private:
  std::span<const ArgumentRow> OwnRows() const;

  std::vector<ArgumentRow> m_rows;  // empty until AddParameters is called
};

std::optional<NamedFunction> FindFunction(const std::string& name);
// Throws if there is none, and suggests a similar one.
NamedFunction RequireFunction(const std::string& name);
// Returns all functions, sorted by name.
std::vector<NamedFunction> AllFunctions();

// Returns the argument's own name first, then its aliases.
std::vector<String> NamesOf(const ArgumentRow& row);

}  // namespace tovi::texts
