#include "functions/expression/DeepLearningModelManager.h"

#include <sys/stat.h>
#include <unistd.h>

#include "module/ObjectMap.h"
#include "platform/host/gdal/ArchiveExtractor.h"
#include "platform/host/gdal/DataStores.h"
#include "platform/host/gdal/HttpRequest.h"
#include "platform/host/gdal/StagingFolder.h"
#include "platform/portals/PortalHelper.h"
#include "platform/runtime/Digest.h"
#include "platform/runtime/ErrorInfo.h"
#include "platform/runtime/FileNames.h"
#include "platform/runtime/Files.h"
#include "platform/toolkit/arguments/Definitions.h"

namespace tovi {
namespace {

constexpr const char16_t* errorContext = u"DeepLearningModelManager";
constexpr const char16_t* itemInfoName = u"iteminfo.json";
constexpr TextView itemAddress = u"/sharing/rest/content/items";

HRESULT Refuse(TextView reference, TextView message) {
  return ChainError(E_INVALIDARG, errorContext, GetSecurePath(reference), message);
}

bool IsDefinitionText(TextView reference) { return reference.find(u'{') != TextView::npos; }
bool IsFile(TextView path) { return FileExists(path) && !IsFolder(path); }

// Returns the index at which the query of a URL begins, or its length.
std::size_t StartOfQuery(TextView path) { return std::min(path.find(u'?', 1), path.size()); }

std::vector<String> NamesIn(TextView folder) {
  std::vector<String> names;
  std::error_code ignored;
  for (const auto& entry : std::filesystem::directory_iterator(ToNative(folder), ignored))
    names.push_back(FromFileName(entry.path().filename().native()));
  std::ranges::sort(names);
  return names;
}

// In a shared temporary folder, other users can create folders and links.
bool IsOwnFolder(TextView path) {
  struct stat status {};
  return lstat(ToNative(path).c_str(), &status) == 0 && S_ISDIR(status.st_mode) && status.st_uid == geteuid();
}

enum class Source { Definition, LocalPackage, StorePackage, PortalItem, None };

// A parsed reference to a model.
struct Model {
  explicit Model(TextView reference);

  String path;  // of a model in a data store, its resolved path; otherwise the reference itself
  String name;  // the last part of the path, without a query
  Source source = Source::None;
  bool isInRasterStore, isInUnknownStore = false;
};

Model::Model(TextView reference) : path(reference), isInRasterStore(StartsNoCase(reference, u"/rasterStores/")) {
  if (isInRasterStore || StartsNoCase(reference, u"/fileShares/")) {
    BString resolved;
    const auto resolver = Create<IDataStoreResolver>(CLSID_DataStoreResolver);
    if (resolver) resolver->ResolvePath(path.c_str(), &resolved);
    isInUnknownStore = resolved.IsEmpty();
    if (isInUnknownStore) return;
    path = resolved.Text();
  }
  name = path.substr(0, StartOfQuery(path));
  name.erase(0, name.rfind(u'/') + 1);
  const bool isPackage = HasExtension(name, u"jlpk");
  if (isPackage && isInRasterStore) source = Source::StorePackage;
  else if (IsFile(path)) source = isPackage ? Source::LocalPackage : Source::Definition;
  else if (ExtensionOf(name).empty() && !isInRasterStore) source = Source::PortalItem;
}

// Returns the first definition in the folder, unless it is older than the package that it came from. Empty if there is
// none.
String FindModelDefinition(TextView folder, double packageTime) {
  const std::vector<String> names = NamesIn(folder);
  const auto found = std::ranges::find_if(names, [](const String& name) { return HasExtension(name, u"jmd"); });
  if (found == names.end()) return {};
  String path = JoinPath(folder, *found);
  constexpr double millisecond = 1.0 / 86400000;  // in days; the file's time may be rounded
  double time = 0;
  const bool isCurrent = Succeeded(GetTimeStamp(path, time)) && time > packageTime - millisecond;
  return isCurrent ? path : String();
}

class DeepLearningModelManager final : public Object<IDeepLearningModelManager> {
 public:
  HRESULT GetClassID(GUID* out) override { return SetOut(CLSID_DeepLearningModelManager, out); }
  const char16_t* ErrorSource() const noexcept override {
    return u"\"toviDataSourcesRaster.DeepLearningModelManager\"";
  }

  HRESULT ResolveModel(const char16_t* reference, BSTR* out) override {
    if (!reference) return E_INVALIDARG;
    return GuardOut(out, [&]() -> HRESULT {
      const Model model(reference);
      if (IsDefinitionText(reference) || model.source == Source::Definition) {
        RETURN_IF_FAILED(CopyToOut(TextView(model.path), out));
        return S_FALSE;
      }
      if (model.isInUnknownStore) return Refuse(reference, u"Invalid data store path");
      if (model.isInRasterStore && model.source == Source::None)
        return Refuse(model.path, u"Must be a JLPK in rasterStores");
      if (model.source == Source::None) return Refuse(model.path, u"There is no such model.");
      String definition;
      RETURN_IF_FAILED(Unpack(model, definition));
      return CopyToOut(definition, out);
    });
  }

  HRESULT GetModelItemInfos(IJSONArray** out) override {
    return GuardOut(out, [&]() -> HRESULT {
      RETURN_IF_FAILED(EnsureCacheRoot());
      const ComPtr<IJSONArrayEx> items = MakeJSONArray();
      for (const String& name : NamesIn(m_cacheRoot)) {
        const String folder = JoinPath(m_cacheRoot, name);
        if (!IsFolder(folder)) continue;
        ComPtr<IJSONObject> item;
        RETURN_IF_FAILED(CreateSerializerObject(JoinPath(folder, itemInfoName).c_str(), &item));
        RETURN_IF_FAILED(items->AddValue(Variant(item)));
      }
      return CopyToOut(items, out);
    });
  }

  HRESULT RemoveModel(const char16_t* reference) override {
    if (!reference) return E_INVALIDARG;
    if (IsDefinitionText(reference)) return S_FALSE;
    return Guard([&]() -> HRESULT {
      const Model model(reference);
      String folder;
      if (model.source == Source::None || model.source == Source::Definition) return S_FALSE;
      RETURN_IF_FAILED(GetModelFolder(model, folder));
      if (!IsFolder(folder)) return S_FALSE;
      return Succeeded(DeleteFolder(folder)) ? S_OK : E_FAIL;
    });
  }

  HRESULT get_ModelCacheFolder(BSTR* out) override {
    return GuardOut(out, [&]() -> HRESULT {
      RETURN_IF_FAILED(EnsureCacheRoot());
      return CopyToOut(m_cacheRoot, out);
    });
  }

 private:
  HRESULT EnsureCacheRoot();
  HRESULT GetModelFolder(const Model& model, String& out);
  HRESULT Unpack(const Model& model, String& definition);

  String m_cacheRoot;
  bool m_failedToCreateRoot = false;  // this is not tried again
};

HRESULT DeepLearningModelManager::EnsureCacheRoot() {
  if (m_failedToCreateRoot) return E_FAIL;
  if (!m_cacheRoot.empty()) return S_OK;
  const String documents = DocumentsFolder();
  String root = documents.empty() ? InstallFolder() : JoinPath(JoinPath(documents, u"Merovan"), u"Packages");
  for (const char16_t* name : {u"resources", u"models", u"raster"}) root = JoinPath(root, name);
  if (Failed(MakeFolder(root))) {
    m_failedToCreateRoot = true;
    return ChainError(E_MODEL_FOLDER, errorContext, root);
  }
  m_cacheRoot = root;
  return S_OK;
}

// Returns the folder for the unpacked model, whether it exists or not. A local package has a folder for each of its
// versions, so that the files of a model in use are not deleted.
HRESULT DeepLearningModelManager::GetModelFolder(const Model& model, String& out) {
  if (model.source == Source::LocalPackage) {
    double time = 0;
    RETURN_IF_FAILED(GetTimeStamp(model.path, time));
    const String version = FullPath(model.path) + u"\n" + NumberToText(time);
    out = JoinPath(TempFolder(), GetDigest(ToUtf8(version)));
    return !FileExists(out) || IsOwnFolder(out) ? S_OK : E_ACCESSDENIED;
  }
  RETURN_IF_FAILED(EnsureCacheRoot());
  const String name = model.source == Source::StorePackage ? GetDigest(ToUtf8(model.path)) : model.name;
  if (!IsPlainName(name)) return E_INVALIDARG;
  out = JoinPath(m_cacheRoot, name);
  return S_OK;
}

// ---- sources of packages

HRESULT GetItem(const Model& model, ComPtr<IJSONObject>& item) {
  const String id = model.path.substr(model.path.rfind(u'/') + 1);
  if (Succeeded(PortalHelper::GetItem(id, item))) return S_OK;
  if (FindNoCase(model.path, itemAddress) < 0) return E_INVALIDARG;
  const bool hasQuery = StartOfQuery(model.path) < model.path.size();
  std::vector<char> text;
  RETURN_IF_FAILED(Fetch(model.path + (hasQuery ? u"&f=json" : u"?f=json"), /*header=*/{}, text));
  item = ParseJSONObject(FromUtf8({text.data(), text.size()}));
  return item ? S_OK : ChainError(E_FAIL, errorContext, GetSecurePath(model.path), u"The item is not described.");
}

HRESULT GetItemData(const Model& model, TextView path) {
  const String id = model.path.substr(model.path.rfind(u'/') + 1);
  const HRESULT result = PortalHelper::GetItemDataAsFile(id, path);
  if (Succeeded(result) || FindNoCase(model.path, itemAddress) < 0) return result;
  return FetchToFile(String(model.path).insert(StartOfQuery(model.path), u"/data"), /*header=*/{}, path);
}

double TimeOfItem(IJSONObject* item) {
  double milliseconds = 0;
  if (!TryGet(item, u"modified", milliseconds)) TryGet(item, u"created", milliseconds);
  return DateFromMilliseconds(milliseconds);
}

HRESULT CopyFromStore(const String& path, const String& folder) {
  const auto copier = Create<IRasterStoreCopier>(CLSID_RasterStoreCopier);
  return copier ? copier->Copy(MakeStringArray({&path, 1}), folder.c_str(), /*reserved=*/0, /*reserved=*/0)
                : REGDB_E_CLASSNOTREG;
}

HRESULT Extract(const String& package, const String& folder) {
  const auto extractor = Create<IArchiveExtractor>(CLSID_ArchiveExtractor);
  if (!extractor) return REGDB_E_CLASSNOTREG;
  RETURN_IF_FAILED(extractor->Open(package.c_str()));
  return extractor->ExtractAll(folder.c_str());
}

HRESULT DeepLearningModelManager::Unpack(const Model& model, String& definition) {
  String folder;
  RETURN_IF_FAILED(GetModelFolder(model, folder));
  double time = DateFromMilliseconds(0);
  ComPtr<IJSONObject> item;
  if (model.source == Source::PortalItem) {
    RETURN_IF_FAILED(GetItem(model, item));
    time = TimeOfItem(item);
  } else {
    RETURN_IF_FAILED(GetStoreTimeStamp(model.path, time));
  }
  definition = FindModelDefinition(folder, time);
  if (!definition.empty()) return S_OK;

  const ScratchFileHelper scratch(JoinPath(TempFolder(), GetUniqueName()));
  const UnfinishedFiles unfinished([&] {
    std::error_code ignored;
    std::filesystem::remove_all(ToNative(scratch.Path()), ignored);
  });
  String package = model.path;
  if (model.source == Source::PortalItem) {
    package = scratch.Path();
    RETURN_IF_FAILED(GetItemData(model, package));
  } else if (!IsFile(package)) {
    RETURN_IF_FAILED(CopyFromStore(model.path, scratch.Path()));
    package = JoinPath(scratch.Path(), FileOf(model.path));
  }

  // The folder is renamed at the end, so that it is either complete or missing.
  StagingFolder staging(ToNative(folder));
  const String unpacked = FromFileName(staging.File().string());
  HRESULT result = Extract(package, unpacked);
  String text;
  if (Succeeded(result) && item) result = TextOf(item, text);
  if (Succeeded(result) && item) result = WriteFile(JoinPath(unpacked, itemInfoName), ToUtf8(text));
  const String found = FindModelDefinition(unpacked, /*packageTime=*/DateFromMilliseconds(0));
  if (Succeeded(result))
    result = found.empty() ? Refuse(model.path, u"The package holds no definition.") : SetTimeStamp(found, time);
  // Another thread may have been faster, and may already use these files.
  static std::mutex mutex;
  const std::lock_guard lock(mutex);
  if (Succeeded(result) && FindModelDefinition(folder, time).empty()) staging.Deliver();
  definition = FindModelDefinition(folder, time);
  return definition.empty() ? result : S_OK;
}

const ObjectMapEntry entry({.clsid = CLSID_DeepLearningModelManager,
                            .name = u"DeepLearningModelManager",
                            .create = CreateObject<DeepLearningModelManager>});

}  // namespace
}  // namespace tovi
