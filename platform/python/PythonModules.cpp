#include "platform/python/PythonModules.h"

#include <filesystem>

#include "platform/python/PyModule.h"
#include "platform/runtime/FileNames.h"
#include "platform/runtime/Files.h"
#include "platform/runtime/LateLibrary.h"

namespace tovi {
namespace {

namespace fs = std::filesystem;

constexpr TextView homePrefix = c_value_PAF_HomePrefix;

thread_local int homeModulesOnly = 0;  // number of HomeModulesOnly objects

struct TrustedFolders {
  std::mutex mutex;
  std::vector<fs::path> folders;
};
TrustedFolders& TheTrustedFolders() {
  static TrustedFolders trusted;
  return trusted;
}

bool IsInside(const fs::path& file, const fs::path& folder) {
  const auto [inFolder, inFile] = std::mismatch(folder.begin(), folder.end(), file.begin(), file.end());
  return !folder.empty() && inFolder == folder.end() && inFile != file.end();
}

bool IsInHome(TextView path) { return IsInside(ToFileName(path), ToFileName(ModulesHome())); }

String BasePathOf(const BasicFunctionArguments& arguments) {
  const auto support = Query<IRelativePathSupport>(const_cast<BasicFunctionArguments*>(&arguments));
  return String(CallGetter(support, &IRelativePathSupport::get_BasePath).Text());
}

String Absolute(TextView path, const String& base) {
  if (path.empty()) return {};
  if (path.starts_with(homePrefix)) return NormalizePath(JoinPath(ModulesHome(), path.substr(homePrefix.size())));
  return NormalizePath(FullPath(IsFullPath(path) || base.empty() ? String(path) : JoinPath(base, path)));
}

// Python's symbols must be visible to all libraries, because those of numpy need them.
Unknown* CreatePyModule() {
  const auto create = LoadSymbol<Unknown*()>(u"libquarnelpython.so", "CreatePyModule", Symbols::Shared);
  if (!create) throw ResultError(REGDB_E_CLASSNOTREG);
  return create();
}

const ClassRegistration pyModule(CLSID_PyModule, u"PyModule", CreatePyModule);

}  // namespace

HomeModulesOnly::HomeModulesOnly() { ++homeModulesOnly; }
HomeModulesOnly::~HomeModulesOnly() { --homeModulesOnly; }

HRESULT TrustPythonFolder(TextView path) {
  return Guard([&]() -> HRESULT {
    std::error_code error;
    const fs::path folder = fs::canonical(ToFileName(path), error);
    if (error || !fs::is_directory(folder, error)) return E_INVALIDARG;
    const std::lock_guard lock(TheTrustedFolders().mutex);
    TheTrustedFolders().folders.push_back(folder);
    return S_OK;
  });
}

String TrustedModule(TextView path) {
  std::error_code error;
  const fs::path file = fs::canonical(ToFileName(path), error);
  if (error || !fs::is_regular_file(file, error)) return {};
  const std::lock_guard lock(TheTrustedFolders().mutex);
  bool isTrusted = IsInside(file, fs::canonical(ToFileName(ModulesHome()), error));
  for (const fs::path& folder : TheTrustedFolders().folders) isTrusted = isTrusted || IsInside(file, folder);
  return isTrusted ? FromFileName(file.native()) : String();
}

String ModulesHome() { return JoinPath(InstallFolder(), u"modules"); }

HRESULT GetAbsoluteModulePath(TextView path, bool allowsOtherFolders, String& out) {
  out = Absolute(path, /*base=*/{});
  return out.empty() || allowsOtherFolders || IsInHome(out) ? S_OK : E_ACCESSDENIED;
}

HRESULT GetAbsoluteModulePath(const BasicFunctionArguments& arguments, String& out) {
  out = Absolute(arguments.Get<String>(u"PythonModule"), BasePathOf(arguments));
  // Despite its name, the argument also blocks the modules in trusted folders.
  const bool isOnlyHomeAllowed = homeModulesOnly > 0 || arguments.Get<bool>(c_name_BlockUntrustedModules);
  return out.empty() || !isOnlyHomeAllowed || IsInHome(out) ? S_OK : E_ACCESSDENIED;
}

HRESULT GetRelativeModulePath(const BasicFunctionArguments& arguments, String& out) {
  const String base = BasePathOf(arguments), home = ModulesHome();
  out = arguments.Get<String>(u"PythonModule");
  const String path = Absolute(out, base);
  if (IsInHome(path)) out = String(homePrefix) + path.substr(home.size() + 1);
  else if (!base.empty() && IsInside(ToFileName(path), ToFileName(NormalizePath(base)))) out = RelativePath(path, base);
  return S_OK;
}

}  // namespace tovi
