// The paths in the arguments of a Python function: those of its data and of its module.
#include "functions/expression/PythonAdapterFunctionArguments.h"
#include "platform/python/PythonModules.h"
#include "platform/runtime/Files.h"
#include "platform/toolkit/chains/DatasetPaths.h"

namespace tovi {

// Accepts only full paths of more than two characters, so a bare drive such as C: or a relative
// name does not count.
static bool IsPath(const VARIANT& value) {
  return value.vt == VT_BSTR && View(value.bstrVal).size() > 2 && IsFullPath(View(value.bstrVal));
}

void PythonAdapterFunctionArguments::VisitDataPaths(
    const std::function<void(const String& name, const String& path, IUnknown* object)>& visit) {
  ComPtr<IStringArray> names;
  get_Names(&names);
  for (const String& name : ElementsOf(names.Get())) {
    Variant value;
    // The module is skipped because callers handle its path themselves. Names with an underscore
    // are skipped before they are read, since reading _PyModule would load Python code.
    if (EqualNoCase(name, PythonModule) || name.starts_with(u'_') || Extended::GetValue(name.c_str(), &value) != S_OK)
      continue;
    if (IsPath(value)) visit(name, String(View(value.bstrVal)), nullptr);
    else if (const auto object = ObjectOf<IUnknown>(value)) visit(name, {}, object);
  }
}

HRESULT PythonAdapterFunctionArguments::GetPaths(IStringArray** out) {
  const auto options = Create<IItemPathOptions>(CLSID_ItemPathOptions);
  return options ? GetPathsEx(options, out) : REGDB_E_CLASSNOTREG;
}

// Lists the module first, then the data, each path once and in the order found.
HRESULT PythonAdapterFunctionArguments::GetPathsEx(IItemPathOptions* options, IStringArray** out) {
  if (!options) return E_INVALIDARG;
  return GuardOut(out, [&]() -> HRESULT {
    VARIANT_BOOL onlyMissing = VARIANT_FALSE, folders = VARIANT_FALSE;
    RETURN_IF_FAILED(options->get_OnlyMissing(&onlyMissing));
    RETURN_IF_FAILED(options->get_Folders(&folders));
    std::vector<String> paths, listed;
    // A module path that cannot be determined is left out and does not fail the call.
    if (String module; Succeeded(GetAbsoluteModulePath(*this, module)) && !module.empty()) paths.push_back(module);
    VisitDataPaths([&](const String&, const String& path, IUnknown* object) {
      if (object) QueryDatasetPaths(object, paths);
      else paths.push_back(path);
    });
    for (const String& path : paths) {
      // Tests the container, because a dataset inside one need not exist as a file of its own.
      if (onlyMissing && FileExists(ContainerOf(path))) continue;
      // With folders, a.tif and b.tif in the same folder give one entry.
      const String listedPath = folders ? String(FolderOf(path)) : path;
      if (std::ranges::find(listed, listedPath) == listed.end()) listed.push_back(listedPath);
    }
    return CopyToOut(MakeStringArray(listed), out);
  });
}

// The lists are paired by index and must have equal lengths. Returns S_FALSE if no path matched.
HRESULT PythonAdapterFunctionArguments::ReplacePaths(IStringArray* old, IStringArray* replacements) {
  return Guard([&]() -> HRESULT {
    const std::vector<String> from = ElementsOf(old), to = ElementsOf(replacements);
    if (from.size() != to.size()) return E_INVALIDARG;
    bool isChanged = false;
    // The first matching pair wins, so the order of the pairs matters when several match. Paths
    // inside objects pass through here too, which is how they set isChanged.
    const auto replace = [&](String path) {
      for (std::size_t i = 0; i < from.size(); ++i)
        if (ReplacePath(from[i], to[i], path)) {
          isChanged = true;
          break;
        }
      return path;
    };
    String module;
    // Fails before anything is written, so the arguments are then unchanged.
    RETURN_IF_FAILED(GetAbsoluteModulePath(*this, module));
    if (!module.empty()) RETURN_IF_FAILED(put_PythonModule(replace(module).c_str()));
    VisitDataPaths([&](const String& name, const String& path, IUnknown* object) {
      ComPtr<IUnknown> moved;
      if (!object) PutValue(name.c_str(), Variant(replace(path)));
      else if (Succeeded(CopyWithNewPaths(object, replace, moved)) && moved) PutValue(name.c_str(), Variant(moved));
    });
    return isChanged ? S_OK : S_FALSE;
  });
}

}  // namespace tovi
