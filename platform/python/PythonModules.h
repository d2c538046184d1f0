// Which Python modules may run, and how their paths are written.
#pragma once

#include "platform/pelmora/arguments/Arguments.h"

namespace tovi {

// Modules in this folder may run, and those in its folders. For the host's own decisions only: nothing that comes from
// an argument, a document or a model may lead here. E_INVALIDARG when there is no such folder.
HRESULT TrustPythonFolder(TextView path);
// The file itself, without links on the way, when it lies in a trusted folder or in the modules' home. Else empty.
String TrustedModule(TextView path);

// The folder "modules" of the installation, whose modules are always trusted. In a path "$modules/" stands for it.
String ModulesHome();

// While it lives, this thread uses modules of the home only, as if all arguments said so.
class HomeModulesOnly : NotCopied {
 public:
  HomeModulesOnly();
  ~HomeModulesOnly();
};

// The argument "PythonModule" from the root on; relative ones begin at the arguments' base path. Empty when there is
// none. E_ACCESSDENIED for one outside the home when the arguments say "BlockUntrustedModules".
HRESULT GetAbsoluteModulePath(const BasicFunctionArguments& arguments, String& out);
HRESULT GetAbsoluteModulePath(TextView path, bool localAllowed, String& out);
// The way back: below the home or the base path a short form, else the path itself.
HRESULT GetRelativeModulePath(const BasicFunctionArguments& arguments, String& out);

}  // namespace tovi
