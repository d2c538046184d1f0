// Applies a function to named values in one call, so that functions and datasets can build chains. The function is
// found by name or identifier, so its header need not be included.
#pragma once

#include <variant>

#include "platform/toolkit/arguments/Arguments.h"
#include "platform/toolkit/inputs/Input.h"

namespace tovi {

// The value of an argument: an input, a raster, a list of either, or any Variant.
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
  rstPixelType pixelType = rstUnknown;  // requested from the function, as by a host
};

// Creates the arguments object for a function like "SlopeFunction"; a generic one if it has no class of its own.
ComPtr<IRasterFunctionArguments> NewArgumentsOf(TextView functionClass);

// Returns the full raster of a new function dataset. Fails if Bind fails. REGDB_E_CLASSNOTREG for an unknown class.
HRESULT ApplyFunction(const FunctionCall& call, ComPtr<Raster>& out);

}  // namespace tovi
