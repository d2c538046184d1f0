#include "dataset/CachedRasterFunctionArguments.h"

#include <cstdlib>

#include "platform/runtime/FileNames.h"
#include "platform/runtime/Files.h"

namespace tovi {

// A new cache lies in a folder of its own.
CachedRasterFunctionArguments::CachedRasterFunctionArguments(const ArgumentsClass& described)
    : FunctionArguments(described) {
  const char* folder = std::getenv("PRYLTMPDIR");
  const String parent = folder && *folder ? FromFileName(folder) : TempFolder();
  PutValue(CacheLocation, Variant(MakeWorkspaceName(GenerateFileName(parent, u"cache.", {}))));
}

}  // namespace tovi
