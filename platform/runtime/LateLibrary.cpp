/*
 * Loads a library from the installation folder when it is first needed and finds a symbol in it.
 * Failures give a null pointer and an error with the loader's reason.
 */
#include "platform/runtime/LateLibrary.h"

#include <dlfcn.h>

#include "platform/runtime/ErrorInfo.h"
#include "platform/runtime/FileNames.h"
#include "platform/runtime/Files.h"

namespace tovi {

void* LoadSymbol(TextView library, const char* symbol, Symbols symbols) {
  // The library is never closed here, so the returned address stays usable. RTLD_NOW makes missing
  // functions fail here, not at a later call.
  void* const loaded = dlopen(ToFileName(JoinPath(InstallFolder(), library)).c_str(),
                              RTLD_NOW | (symbols == Symbols::Shared ? RTLD_GLOBAL : RTLD_LOCAL));
  void* const found = loaded ? dlsym(loaded, symbol) : nullptr;
  if (!found) {
    const char* const reason = dlerror();  // NOLINT(concurrency-mt-unsafe): thread-local in glibc
    ChainError(E_FAIL, {}, {}, FromUtf8(reason ? reason : "The library cannot be loaded."));
  }
  return found;
}

}  // namespace tovi
