// One function applied to named values, in one call: how a function or a dataset builds a chain of its own. The class
// is found by name or identifier, so that no family has to include another.
#pragma once

#include <variant>

#include "platform/pelmora/arguments/Arguments.h"
#include "platform/pelmora/inputs/Input.h"

namespace tovi {

// The value of one argument: an input, a raster, a list of either, or whatever a Variant holds.
struct NamedArgument {
  NamedArgument(const char16_t* argument, const ComPtr<Raster>& raster);
  NamedArgument(const char16_t* argument, const Input& input) : NamedArgument(argument, input.raster) {}
  NamedArgument(const char16_t* argument, const std::vector<ComPtr<Raster>>& rasters);
  NamedArgument(const char16_t* argument, const std::vector<Input>& inputs);
  template <class T>
  NamedArgument(const char16_t* argument, const T& plain) : name(argument), value(plain) {}

  const char16_t* name;
  Variant value;
};

struct FunctionCall {
  std::variant<const char16_t*, GUID> function;  // u"SlopeFunction", or its class identifier
  std::vector<NamedArgument> values;
  rstPixelType pixelType = rstUnknown;  // asked of the function, as a host would
};

// New arguments of the class that belongs to a function, "SlopeFunction"; of the generic one when it has none.
ComPtr<IRasterFunctionArguments> NewArgumentsOf(TextView functionClass);

// The full raster of a new function dataset. A failure is the function's Bind's; REGDB_E_CLASSNOTREG for an unknown
// class.
HRESULT ApplyFunction(const FunctionCall& call, ComPtr<Raster>& out);

}  // namespace tovi
