// Copies of a function dataset, with or without the data that its chain reads. The dataset itself stays as it is.
#include "dataset/FunctionRasterDataset.h"
#include "dataset/FunctionRasterDatasetName.h"
#include "platform/host/RasterFiles.h"
#include "platform/pelmora/DatasetPaths.h"
#include "platform/pelmora/PathManagers.h"
#include "platform/runtime/Files.h"

namespace tovi {
namespace {

constexpr const char16_t* catalogProperty = u"CatalogPath";

// Opens a changed copy of a dataset's name. The chain stands in the name, so a nested dataset needs no file of its own.
HRESULT OpenCopy(IDataset& dataset, const std::function<String(const String&)>& place,
                 ComPtr<FunctionRasterDataset>& out) {
  ComPtr<IName> name;
  ComPtr<IUnknown> copy, opened;
  RETURN_IF_FAILED(dataset.get_FullName(&name));
  const auto placeData = [&](const String& path) { return IsFunctionDatasetFile(path) ? String() : place(path); };
  RETURN_IF_FAILED(CopyWithPlaces(name, placeData, copy));
  RETURN_IF_FAILED(copy.Query<IName>()->Open(&opened));
  out = opened.Query<FunctionRasterDataset>();
  return out ? S_OK : E_FAIL;
}

// Data that are no files, like those of a service, are read from where they are.
String CopyData(const String& folder, const String& path) {
  if (!FileExists(path)) return path;
  const String target = JoinPath(GetNewPath(folder, path), FileOf(path));
  if (FileExists(target)) return target;
  HRESULT result = MakeFolder(FolderOf(target));
  if (Succeeded(result)) result = CopyRasterFiles(path, target);
  if (Failed(result)) throw ResultError(result);
  return target;
}

}  // namespace

HRESULT FunctionRasterDataset::CopyToFolder(const char16_t* folder, IDataset** out) {
  if (!out) return E_POINTER;
  *out = nullptr;
  if (View(folder).empty()) return E_INVALIDARG;
  return Guard([&]() -> HRESULT {
    const String target = FullPath(folder);
    ComPtr<FunctionRasterDataset> copy;
    RETURN_IF_FAILED(OpenCopy(
        *this, [&](const String& path) { return CopyData(target, path); }, copy));
    return HandOut<IDataset>(copy.Get(), out);
  });
}

HRESULT FunctionRasterDataset::CreateCopyWithNewPaths(IDataset** out) {
  if (!out) return E_POINTER;
  *out = nullptr;
  return Guard([&]() -> HRESULT {
    ComPtr<FunctionRasterDataset> copy;
    RETURN_IF_FAILED(OpenCopy(
        *this, [](const String& path) { return path; }, copy));
    return HandOut<IDataset>(copy.Get(), out);
  });
}

HRESULT FunctionRasterDataset::Copy(const char16_t* name, IWorkspace* workspace, IDataset** out) {
  if (!out) return E_POINTER;
  *out = nullptr;
  return Guard([&]() -> HRESULT {
    const String folder = FolderOf(workspace);
    if (folder.empty() || !IsPlainName(View(name))) return E_INVALIDARG;
    // What the host notes about copies on this thread is about this one from here on.
    const auto copies = Create<ICopyToPathManager>(CLSID_CopyToPathManager);
    if (!copies) return E_FAIL;
    RETURN_IF_FAILED(copies->Clear());
    ComPtr<IDataset> copy, saved;
    RETURN_IF_FAILED(CopyToFolder(folder.c_str(), &copy));
    const auto dataset = copy.Query<FunctionRasterDataset>();
    if (dataset->m_chain.properties) dataset->m_chain.properties->RemoveProperty(catalogProperty);
    RETURN_IF_FAILED(dataset->MakePermanentAs(name, workspace, nullptr, &saved));
    const String metadata = m_about.path + u".xml";
    BString path;
    saved.Query<IRasterDataset>()->get_CompleteName(&path);
    if (!m_about.path.empty() && FileExists(metadata)) CopyFile(metadata, String(path.Text()) + u".xml");
    return HandOut(saved, out);
  });
}

// ---- paths

HRESULT FunctionRasterDataset::GetPaths(IStringArray** out) {
  if (!out) return E_POINTER;
  return Guard([&]() -> HRESULT {
    std::vector<String> paths;
    RETURN_IF_FAILED(QueryDatasetPaths(Identity(), paths));
    return HandOut(MakeStringArray(paths), out);
  });
}

HRESULT FunctionRasterDataset::ReplacePaths(IStringArray* old, IStringArray* replacements) {
  if (!old || !replacements) return E_INVALIDARG;
  return Guard([&]() -> HRESULT {
    const std::vector<String> from = ElementsOf(old), to = ElementsOf(replacements);
    if (from.size() != to.size()) return E_INVALIDARG;
    bool matched = false;
    const auto place = [&](const String& path) {
      String moved = path;
      for (std::size_t i = 0; i < from.size(); ++i)
        if (ReplacePath(from[i], to[i], moved)) {
          matched = true;
          break;
        }
      return moved;
    };
    ComPtr<IUnknown> arguments;
    RETURN_IF_FAILED(CopyWithPlaces(m_chain.arguments, place, arguments));
    if (!matched) return S_FALSE;
    m_chain.arguments = arguments;
    return Refresh();
  });
}

}  // namespace tovi
