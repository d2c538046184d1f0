// Copies of a function dataset, with or without the data that its chain reads. The dataset itself stays as it is.
#include <algorithm>
#include <set>

#include "dataset/FunctionRasterDataset.h"
#include "dataset/FunctionRasterDatasetName.h"
#include "platform/host/stored/RasterFiles.h"
#include "platform/pelmora/chains/Chain.h"
#include "platform/pelmora/chains/DatasetPaths.h"
#include "platform/pelmora/function/PathManagers.h"
#include "platform/pelmora/writing/Saving.h"
#include "platform/runtime/Files.h"

namespace tovi {
namespace {

// Lets the names in a copied chain forget their files, so that the chains in them count. Names without a chain keep
// their place.
HRESULT ForgetFiles(IUnknown* copy, const std::function<bool(const FunctionRasterDatasetName&)>& isWanted) {
  return ForeachDatasetName(copy, {.operate = [&](IUnknown* object) {
                              const auto name = Query<FunctionRasterDatasetName>(object);
                              if (name && name->chain.function && isWanted(*name)) name->PutCompleteName({});
                              return S_OK;
                            }});
}

// Opens a changed copy of a dataset's name. The chain stands in the name, so a nested dataset needs no file of its own.
HRESULT OpenCopy(BasicRasterDataset& dataset, const std::function<String(const String&)>& place,
                 ComPtr<FunctionRasterDataset>& out) {
  ComPtr<IName> name;
  ComPtr<IUnknown> fileless, copy, opened;
  RETURN_IF_FAILED(dataset.NameInDocuments(name));
  const auto stay = [](const String& path) { return path; };
  RETURN_IF_FAILED(CopyWithPlaces(name, stay, fileless));
  RETURN_IF_FAILED(ForgetFiles(fileless, [](const auto&) { return true; }));
  RETURN_IF_FAILED(CopyWithPlaces(fileless, place, copy));
  RETURN_IF_FAILED(copy.Query<IName>()->Open(&opened));
  out = opened.Query<FunctionRasterDataset>();
  return out ? S_OK : E_FAIL;
}

// The chain in a file, with its data.
HRESULT CopyChainFile(const String& folder, const String& path, const String& target) {
  ComPtr<BasicRasterDataset> chain;
  ComPtr<IDataset> copy, saved;
  ComPtr<IWorkspace> workspace;
  RETURN_IF_FAILED(OpenRasterDataset(path, chain));
  RETURN_IF_FAILED(chain.Query<IRasterDatasetImpl>()->CopyToFolder(folder.c_str(), &copy));
  RETURN_IF_FAILED(OpenFolderWorkspace(FolderOf(target), workspace));
  return copy.Query<ITemporaryDataset>()->MakePermanentAs(String(FileOf(target)).c_str(), workspace, nullptr, &saved);
}

// Earlier copies go on reading what was copied for them.
bool IsNewer(const String& path, const String& copy) {
  double changed = 0, copied = 0;
  return Succeeded(GetTimeStamp(path, changed)) && Succeeded(GetTimeStamp(copy, copied)) && changed > copied;
}

// Data that are no files, like those of a service, are read from where they are.
String CopyData(const String& folder, const String& path) {
  if (!FileExists(path)) return path;
  String target = JoinPath(GetNewPath(folder, path), FileOf(path));
  if (FileExists(target)) {
    if (!IsNewer(path, target)) return target;
    target = GenerateFileName(FolderOf(target), String(BaseNameOf(path)) + u"_", ExtensionOf(path));
  }
  HRESULT result = MakeFolder(FolderOf(target));
  if (Succeeded(result))
    result = IsFunctionDatasetFile(path) ? CopyChainFile(folder, path, target) : CopyRasterFiles(path, target);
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
    // The thread's manager of copies describes this copy from here on, and no earlier one.
    const auto copies = tovi::Create<ICopyToPathManager>(CLSID_CopyToPathManager);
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

// A function dataset takes its data along; any other format holds the pixels.
HRESULT FunctionRasterDataset::SaveAs(const char16_t* name, IWorkspace* workspace, const char16_t* format,
                                      IDataset** out) {
  return IsOwnFormat(View(format)) ? Copy(name, workspace, out) : MakePermanentAs(name, workspace, format, out);
}

HRESULT FunctionRasterDataset::CanSaveAs(const char16_t* format, VARIANT_BOOL* out) {
  return Answer(ToVariantBool(!View(format).empty() && (IsOwnFormat(View(format)) || tovi::CanSaveAs(View(format)))),
                out);
}

HRESULT FunctionRasterDataset::SaveAsRasterDataset(const char16_t* name, IWorkspace* workspace, const char16_t* format,
                                                   IUnknown* storage, IRasterDataset** out) {
  if (!out) return E_POINTER;
  *out = nullptr;
  if (storage && !IsOwnFormat(View(format))) return E_NOTIMPL;
  ComPtr<IDataset> saved;
  RETURN_IF_FAILED(SaveAs(name, workspace, format, &saved));
  return HandOut(saved.Query<IRasterDataset>(), out);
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
    std::set<String> changed;
    const auto place = [&](const String& path) {
      String replaced = path;
      for (std::size_t i = 0; i < from.size(); ++i)
        if (ReplacePath(from[i], to[i], replaced)) {
          changed.insert(replaced);
          break;
        }
      return replaced;
    };
    ComPtr<IUnknown> function;
    RETURN_IF_FAILED(CopyWithPlaces(m_chain.function, place, function));
    StoredChain moved = m_chain;
    if (!changed.empty()) moved.function = function.Query<IRasterFunction>();  // a template with rasters of its own
    RETURN_IF_FAILED(CopyWithPlaces(m_chain.arguments, place, moved.arguments));
    if (changed.empty()) return S_FALSE;
    // The file of a nested dataset still holds the old paths.
    RETURN_IF_FAILED(ForgetFiles(moved.Whole(), [&](const FunctionRasterDatasetName& name) {
      std::vector<String> read;
      QueryDatasetPaths(name.chain.Whole(), read);
      return !changed.contains(name.CompleteName()) &&
             std::any_of(read.begin(), read.end(), [&](const String& path) { return changed.contains(path); });
    }));
    const StoredChain earlier = std::exchange(m_chain, moved);
    const HRESULT result = Refresh();
    if (Succeeded(result)) return result;
    m_chain = earlier;
    if (Failed(Rebind())) m_chain = moved;  // not all data have their place yet
    return result;
  });
}

}  // namespace tovi
