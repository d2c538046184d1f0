// The module behind a Python function: finding its file, and loading the class in it.
#pragma once

#include "platform/pelmora/arguments/Arguments.h"
#include "platform/python/PyModule.h"

namespace tovi {

// The file that the arguments name. A failure for one that is missing, is no module or may not run here.
HRESULT FindPythonModule(BasicFunctionArguments& arguments, String& path);

// A new object of the class. While it starts, `out` holds it already: the class may ask the arguments for it.
HRESULT LoadPythonModule(BasicFunctionArguments& arguments, const String& path, ComPtr<IPyModule>& out);

// The same for a class with a model, which takes long to load: functions with equal arguments share the object, until
// the module's file changes. `written` are the arguments as documents hold them.
HRESULT SharePythonModule(BasicFunctionArguments& arguments, const NamedValues& written, const String& path,
                          ComPtr<IPyModule>& out);

}  // namespace tovi
