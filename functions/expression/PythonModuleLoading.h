// Finds the module of a Python function, and loads the class in it.
#pragma once

#include "platform/python/PyModule.h"
#include "platform/toolkit/arguments/Arguments.h"

namespace tovi {

// Returns the path of the module that the arguments name. Fails if the file is missing or is not a module, and with the
// argument "BlockUntrustedModules" also if it is outside the home folder of modules.
HRESULT FindPythonModule(BasicFunctionArguments& arguments, String& path);

// Creates an object of the class. `out` is set before the object is initialised, because the class may request it from
// the arguments.
HRESULT LoadPythonModule(BasicFunctionArguments& arguments, const String& path, ComPtr<IPyModule>& out);

// Does the same for a class with a model, which takes long to load: functions with equal arguments share the object
// until the module's file changes. `written` are the arguments in the form that documents contain.
HRESULT LoadOrSharePythonModule(BasicFunctionArguments& arguments, const NamedValues& written, const String& path,
                                ComPtr<IPyModule>& out);

}  // namespace tovi
