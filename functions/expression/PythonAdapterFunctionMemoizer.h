// Each thread has one: an IKeyedStore of the Python objects that were loaded for functions with a model.
#pragma once

#include "platform/runtime/Class.h"

namespace tovi {

inline constexpr GUID CLSID_PythonAdapterFunctionMemoizer = "2C15AD58-9702-4AD3-9C1A-9822B53BFB61"_guid;

}  // namespace tovi
