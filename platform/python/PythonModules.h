// Decides which Python modules may run, and converts their paths.
#pragma once

#include "platform/toolkit/arguments/Arguments.h"

namespace tovi {

// Allows modules in this folder and its subfolders to run. Only for decisions of the host: never call this with a path
// from an argument, a document or a model. Returns E_INVALIDARG if there is no such folder.
HRESULT TrustPythonFolder(TextView path);
// Returns the path of the file without links, if it is in a trusted folder or in the home folder of modules. Otherwise
// empty.
String TrustedModule(TextView path);

// Returns the home folder "modules" of the installation, whose modules are always trusted. "$modules/" in a path stands
// for it.
String ModulesHome();

// While this object exists, this thread only uses modules of the home folder, as if all arguments had
// "BlockUntrustedModules".
class HomeModulesOnly : NotCopied {
 public:
  HomeModulesOnly();
  ~HomeModulesOnly();
};

// Returns the full path of the argument "PythonModule". Relative paths begin at the arguments' base path. Empty if
// there is none. Returns E_ACCESSDENIED if the module is outside the home folder and the arguments have
// "BlockUntrustedModules".
HRESULT GetAbsoluteModulePath(const BasicFunctionArguments& arguments, String& out);
HRESULT GetAbsoluteModulePath(TextView path, bool allowsOtherFolders, String& out);
// Returns a short path if the module is below the home folder or the base path, and otherwise the path itself.
HRESULT GetRelativeModulePath(const BasicFunctionArguments& arguments, String& out);

}  // namespace tovi
