// Copies of a function dataset, with or without the data that its chain reads. The dataset itself does not change.

#include "dataset/CachedRasterFunctionArguments.h"
#include "dataset/FunctionRasterDataset.h"
#include "dataset/FunctionRasterDatasetName.h"
#include "dataset/Relocation.h"
#include "platform/host/documents/MetadataFile.h"
#include "platform/runtime/ErrorInfo.h"
#include "platform/runtime/Files.h"
#include "platform/toolkit/arguments/Chain.h"
#include "platform/toolkit/arguments/PathManagers.h"
#include "platform/toolkit/chains/DatasetPaths.h"
#include "platform/toolkit/chains/ProductBuilder.h"
#include "platform/toolkit/writing/Saving.h"

namespace tovi {
namespace {

// Removes the file paths from names in a copied chain, so that the chains in the names are used. Names without a chain
// keep their paths.
HRESULT RemoveFilePaths(IUnknown* copy, const std::function<bool(const FunctionRasterDatasetName&)>& isWanted) {
  return ForeachDatasetName(copy, {.operate = [&](IUnknown* object) {
                              const auto name = Query<FunctionRasterDatasetName>(object);
                              if (name && name->Chain().function && isWanted(*name)) name->PutCompleteName({});
                              return S_OK;
                            }});
}

// Return the path at which a copy reads the data of `path`, and the folder of the copy's cache.
struct NewPaths {
  std::function<String(const String& path)> dataPath;
  std::function<String(const String& folder, const String& name)> cacheFolder;
};

// Gives the copy its own caches. If two chains shared a cache, each could delete or overwrite it.
HRESULT SeparateCaches(IUnknown* copy, const NewPaths& newPaths) {
  std::map<std::pair<String, String>, String> newFolders;
  std::set<ComPtr<IUnknown>> visited;
  const auto separate = [&](IUnknown* object) {
    const auto arguments = Query<IRasterCacheArguments>(object) ? Query<BasicFunctionArguments>(object) : nullptr;
    if (!arguments || !visited.insert(Query<IUnknown>(object)).second) return S_OK;
    const std::pair cache(CacheFolder(*arguments), ICachedRasterFunctionArguments::CacheBaseName(*arguments));
    if (cache.first.empty()) return S_OK;  // it has no folder, but is in a table
    if (!newFolders.contains(cache)) newFolders[cache] = newPaths.cacheFolder(cache.first, cache.second);
    return Query<IRasterCacheArguments>(object)->put_CacheLocation(MakeWorkspaceName(newFolders[cache]));
  };
  return ForeachDatasetName(copy, {.operate = separate});
}

// Opens a copy of a dataset's name with other paths. The name contains the chain, so a nested dataset needs no file.
HRESULT OpenCopy(BasicRasterDataset& dataset, const NewPaths& newPaths, ComPtr<FunctionRasterDataset>& out) {
  ComPtr<IName> name;
  ComPtr<IUnknown> withoutPaths, copy, opened;
  RETURN_IF_FAILED(dataset.NameInDocuments(name));
  const auto keepPath = [](const String& path) { return path; };
  RETURN_IF_FAILED(CopyWithNewPaths(name, keepPath, withoutPaths));  // because the next line changes the object
  RETURN_IF_FAILED(RemoveFilePaths(withoutPaths, [](const auto&) { return true; }));
  RETURN_IF_FAILED(CopyWithNewPaths(withoutPaths, newPaths.dataPath, copy));
  RETURN_IF_FAILED(SeparateCaches(copy, newPaths));
  RETURN_IF_FAILED(copy.Query<IName>()->Open(&opened));
  out = opened.Query<FunctionRasterDataset>();
  return out ? S_OK : E_FAIL;
}

// Lets an object of the host read copies of its files. If it lists its paths itself, uses that list, because there may
// be more paths than dataset names.
HRESULT LetHostObjectReadCopies(Relocation& relocation, ComPtr<IUnknown>& hostObject) {
  const auto newPathOf = [&](const String& path) { return relocation.CopyData(path); };
  const auto items = hostObject.Query<IItemPaths>();
  if (!items) return CopyWithNewPaths(ComPtr<IUnknown>(hostObject), newPathOf, hostObject);
  ComPtr<IStringArray> paths;
  RETURN_IF_FAILED(items->GetPaths(&paths));
  const ComPtr<IStringArray> copies = MakeStringArray();
  for (const String& path : ElementsOf(paths)) copies->Add(newPathOf(path).c_str());
  return paths ? items->ReplacePaths(paths, copies) : S_OK;
}

}  // namespace

// If the dataset was made from an item of a product, copies the product, which is a file or a folder. Returns the path
// of the item in the copy, for the property "CatalogPath"; empty if there is no product.
String DatasetTools::CopyProduct(Relocation& relocation) const {
  const ProductItem& product = m_dataset.Product().Item();
  const String path = To<String>(PropertyOf(m_dataset.Chain().properties, itemPathProperty));
  const String source = !product.source.empty() ? product.source : FileExists(path) ? path : String(FolderOf(path));
  if (!FileExists(source)) return {};
  const String item = !product.source.empty() ? product.item : source == path ? String() : String(FileOf(path));
  // A folder is not copied, only the files in it that the chain reads. GetNewPath returns the copy's parent folder.
  const String copy = IsFolder(source) ? JoinPath(GetNewPath(relocation.Folder(), source), FileOf(source))
                                       : relocation.CopyProductFile(source);
  return item.empty() ? copy : copy + u"\\" + item;
}

HRESULT DatasetTools::CopyWithData(Relocation& relocation, ComPtr<FunctionRasterDataset>& out) {
  const NewPaths newPaths{[&](const String& path) { return relocation.CopyData(path); },
                          [&](const String& folder, const String& name) { return relocation.CopyCache(folder, name); }};
  RETURN_IF_FAILED(OpenCopy(m_dataset, newPaths, out));
  const String itemPath = CopyProduct(relocation);
  return itemPath.empty() ? S_OK : out->SetProperty(itemPathProperty, Variant(itemPath));
}

HRESULT DatasetTools::CopyToFolder(const char16_t* folder, VARIANT_BOOL, IDataset** out) {
  return GuardOut(out, [&]() -> HRESULT {
    if (View(folder).empty()) return E_INVALIDARG;
    Relocation relocation(folder);
    ComPtr<FunctionRasterDataset> copy;
    RETURN_IF_FAILED(CopyWithData(relocation, copy));
    return CopyToOut<IDataset>(copy.Get(), out);
  });
}

HRESULT DatasetTools::ExportToFolder(const char16_t* folder, VARIANT_BOOL, VARIANT* product, IDataset** out) {
  if (!out || !product) return E_POINTER;
  *out = nullptr;
  if (View(folder).empty()) return E_INVALIDARG;
  return Guard([&]() -> HRESULT {
    // Here, a product is any object of the host that refers to the same data as the dataset.
    const auto store = tovi::Create<IProductStore>(CLSID_ProductBuilder);
    const auto source = ObjectOf<IStream>(*product);
    if (!store) return E_UNEXPECTED;
    if (!source) return E_FAIL;
    ComPtr<IUnknown> hostObject;
    RETURN_IF_FAILED(Rewind(source));
    RETURN_IF_FAILED(store->ReadProduct(source, &hostObject));

    Relocation relocation(folder);
    ComPtr<FunctionRasterDataset> copy;
    RETURN_IF_FAILED(CopyWithData(relocation, copy));
    if (hostObject) {
      ComPtr<IStream> newStream;
      RETURN_IF_FAILED(LetHostObjectReadCopies(relocation, hostObject));
      RETURN_IF_FAILED(store->WriteProduct(hostObject, &newStream));
      RETURN_IF_FAILED(VariantCopy(product, Variant(newStream)));
    }
    return CopyToOut<IDataset>(copy.Get(), out);
  });
}

HRESULT DatasetTools::CreateCopyWithNewPaths(IDataset** out) {
  return GuardOut(out, [&]() -> HRESULT {
    const NewPaths newPaths{[](const String& path) { return path; },
                            [](const String& folder, const String&) {
                              return GenerateFileName(FolderOf(folder), u"cache.", /*extension=*/{});
                            }};
    ComPtr<FunctionRasterDataset> copy;
    RETURN_IF_FAILED(OpenCopy(m_dataset, newPaths, copy));
    return CopyToOut<IDataset>(copy.Get(), out);
  });
}

HRESULT DatasetTools::Copy(const char16_t* name, IWorkspace* workspace, IDataset** out) {
  return GuardOut(out, [&]() -> HRESULT {
    String path;
    RETURN_IF_FAILED(DatasetFile::PathForSaving(name, workspace, /*format=*/nullptr, path));
    RETURN_IF_FAILED(m_dataset.File().CheckIsNoInput(path));
    return FileExists(path) ? ChainError(E_FILE_EXISTS, path, {})
                            : SaveWithData(name, workspace, /*format=*/nullptr, out);
  });
}

HRESULT DatasetTools::SaveWithData(const char16_t* name, IWorkspace* workspace, const char16_t* format,
                                   IDataset** out) {
  return GuardOut(out, [&]() -> HRESULT {
    const String folder = FolderOf(workspace);
    if (folder.empty() || !IsPlainName(View(name))) return E_INVALIDARG;
    // Checked here, because the copy reads copies of the inputs, and would not protect the inputs themselves.
    String path;
    RETURN_IF_FAILED(DatasetFile::PathForSaving(name, workspace, format, path));
    RETURN_IF_FAILED(m_dataset.File().CheckIsNoInput(path));
    // Forgets the files that this thread has copied for other datasets.
    const auto copies = tovi::Create<ICopyToPathManager>(CLSID_CopyToPathManager);
    if (!copies) return E_FAIL;
    RETURN_IF_FAILED(copies->Clear());
    ComPtr<IDataset> copy;
    RETURN_IF_FAILED(CopyToFolder(folder.c_str(), /*reserved=*/VARIANT_TRUE, &copy));
    const auto dataset = copy.Query<FunctionRasterDataset>();
    if (const auto properties = dataset->Chain().properties) properties->RemoveProperty(itemPathProperty);
    RETURN_IF_FAILED(dataset->File().MakePermanentAs(name, workspace, format, out));
    CopyMetadataFile(m_dataset.About().path, path);
    return S_OK;
  });
}

// Saves the chain with copies of its data, or the pixels in any other format.
HRESULT DatasetTools::SaveAs(const char16_t* name, IWorkspace* workspace, const char16_t* format, IDataset** out) {
  return IsFunctionDatasetFormat(View(format)) ? SaveWithData(name, workspace, format, out)
                                               : m_dataset.File().MakePermanentAs(name, workspace, format, out);
}

HRESULT DatasetTools::CanSaveAs(const char16_t* format, VARIANT_BOOL* out) {
  return SetOut(
      ToVariantBool(!View(format).empty() && (IsFunctionDatasetFormat(View(format)) || tovi::CanSaveAs(View(format)))),
      out);
}

HRESULT DatasetTools::SaveAsRasterDataset(const char16_t* name, IWorkspace* workspace, const char16_t* format,
                                          IRasterStorageDef* storage, IRasterDataset** out) {
  return SaveAsRasterDatasetEx(name, workspace, format, storage, /*properties=*/nullptr, out);
}

HRESULT DatasetTools::SaveAsRasterDatasetEx(const char16_t* name, IWorkspace* workspace, const char16_t* format,
                                            IRasterStorageDef* storage, IPropertySet* properties,
                                            IRasterDataset** out) {
  return GuardOut(out, [&]() -> HRESULT {
    ComPtr<IDataset> saved;
    if (IsFunctionDatasetFormat(View(format))) {
      RETURN_IF_FAILED(SaveWithData(name, workspace, format, &saved));
    } else {
      SaveOptions options = OptionsOf(storage);
      options.format = format;
      for (const auto& [key, value] : ValuesOf(properties)) options.metadataItems.emplace_back(key, To<String>(value));
      RETURN_IF_FAILED(m_dataset.File().SavePixels(name, workspace, options, &saved));
    }
    return CopyToOut(saved.Query<IRasterDataset>(), out);
  });
}

// ---- paths

HRESULT DatasetTools::GetPaths(IStringArray** out) {
  return GuardOut(out, [&]() -> HRESULT {
    std::vector<String> paths;
    RETURN_IF_FAILED(QueryDatasetPaths(m_dataset.Identity(), paths));
    return CopyToOut(MakeStringArray(paths), out);
  });
}

HRESULT DatasetTools::ReplacePaths(IStringArray* old, IStringArray* replacements) {
  if (!old || !replacements) return E_INVALIDARG;
  return Guard([&]() -> HRESULT {
    const std::vector<String> from = ElementsOf(old), to = ElementsOf(replacements);
    if (from.size() != to.size()) return E_INVALIDARG;
    std::set<String> changed;
    const auto newPathOf = [&](const String& path) {
      String replaced = path;
      for (std::size_t i = 0; i < from.size(); ++i)
        if (ReplacePath(from[i], to[i], replaced)) {
          changed.insert(replaced);
          break;
        }
      return replaced;
    };
    ComPtr<IUnknown> function;
    RETURN_IF_FAILED(CopyWithNewPaths(m_dataset.Chain().function, newPathOf, function));
    StoredChain moved = m_dataset.Chain();
    // The function may be a template that contains paths of rasters itself.
    if (!changed.empty()) moved.function = function.Query<IRasterFunction>();
    RETURN_IF_FAILED(CopyWithNewPaths(m_dataset.Chain().arguments, newPathOf, moved.arguments));
    if (changed.empty()) return S_FALSE;
    // The file of a nested dataset still has the old paths.
    RETURN_IF_FAILED(RemoveFilePaths(moved.ToArray(), [&](const FunctionRasterDatasetName& name) {
      std::vector<String> read;
      QueryDatasetPaths(name.Chain().ToArray(), read);
      return !changed.contains(name.CompleteName()) &&
             std::any_of(read.begin(), read.end(), [&](const String& path) { return changed.contains(path); });
    }));
    const StoredChain earlier = m_dataset.Chain();
    m_dataset.PutChain(moved);
    const HRESULT result = m_dataset.Refresh();
    if (Succeeded(result)) return result;
    m_dataset.PutChain(earlier);
    // If the old paths fail, too, the new ones are kept, because the data may still be moved there.
    if (Failed(m_dataset.Rebind())) m_dataset.PutChain(moved);
    return result;
  });
}

// ---- properties and operations of the dataset itself

HRESULT DatasetTools::get_IsGeoreferenced(VARIANT_BOOL* out) { return SetOut(ToVariantBool(m_dataset.IsOnMap()), out); }
// Returns whether the function computes only the requested bands.
HRESULT DatasetTools::GetRasterInfoFlag(VARIANT_BOOL* out) {
  return m_dataset.Info() ? m_dataset.Info()->get_ComputesOnlyRequestedBands(out) : E_FAIL;
}
HRESULT DatasetTools::DeleteSelf() { return m_dataset.Delete(); }
HRESULT DatasetTools::CanResample(VARIANT_BOOL* out) {
  return SetOut(ToVariantBool(m_dataset.About().cells == Cells::OfReaderOnAnyMap), out);
}
HRESULT DatasetTools::AlterNoDataValue(const VARIANT& value) { return m_dataset.AlterNoDataValue(value); }

}  // namespace tovi
