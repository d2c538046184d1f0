/*
 * Chooses a default folder for a new cache, and turns the location in the arguments into a path.
 * The constructor stores a workspace name, one of the two forms that CacheFolder reads.
 */
#include "dataset/CachedRasterFunctionArguments.h"

#include <cstdlib>

#include "platform/pelmora/chains/DatasetPaths.h"
#include "platform/runtime/FileNames.h"
#include "platform/runtime/Files.h"

namespace tovi {

// A new cache gets a folder of its own.
CachedRasterFunctionArguments::CachedRasterFunctionArguments(const ArgumentsClass& argumentsClass)
    : FunctionArguments(argumentsClass) {
  // An empty variable counts as unset.
  const char* folder = std::getenv("PRYLTMPDIR");
  const String parent = folder && *folder ? FromFileName(folder) : TempFolder();
  PutValue(CacheLocation, Variant(MakeWorkspaceName(GenerateFileName(parent, u"cache.", /*extension=*/{}))));
}

// Accepts text or a workspace name. CachedRasterFunction::Bind takes an empty result as a sign
// that the location may be a table.
String CacheFolder(const BasicFunctionArguments& arguments) {
  const Variant location = IRasterCacheArguments::CacheLocation.Value(arguments);
  const BString path = CallGetter(ObjectOf<IWorkspaceName>(location), &IWorkspaceName::get_PathName);
  return FindMoved(location.vt == VT_BSTR ? String(View(location.bstrVal)) : String(path.Text()));
}

}  // namespace tovi
