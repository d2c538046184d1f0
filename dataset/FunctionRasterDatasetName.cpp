#include "dataset/FunctionRasterDatasetName.h"

#include "dataset/FunctionRasterDataset.h"
#include "module/ObjectMap.h"
#include "platform/host/documents/MetadataFile.h"
#include "platform/host/gdal/CloudAccess.h"
#include "platform/host/gdal/Subdatasets.h"
#include "platform/runtime/ErrorInfo.h"
#include "platform/runtime/Files.h"
#include "platform/runtime/Nesting.h"
#include "platform/toolkit/arguments/Chain.h"
#include "platform/toolkit/log/RasterProfile.h"

namespace tovi {
namespace {

constexpr std::int16_t versions[] = {-1, -1, -1, -1, 7};  // one for each document version; -1: not supported

String WithOwnExtension(TextView path) {
  return IsFunctionDatasetFile(path) ? String(path) : WithExtension(path, u"zfr");
}

// If the items of a catalog are in cloud storage, only the catalog may contain the signatures that give access. If
// these are missing, opening an item fails later.
void RegisterConnections(TextView catalogPath) {
  constexpr TextView extension = u".zstac";
  const auto at = FindNoCase(catalogPath, extension);
  if (at > 0) RegisterConnectionsInZSTAC(catalogPath.substr(0, static_cast<std::size_t>(at) + extension.size()));
}

}  // namespace

HRESULT FunctionRasterDatasetName::put_Path(const char16_t* path) {
  if (!path) return E_FAIL;
  return Guard([&]() -> HRESULT {
    const String repaired = WithOwnExtension(FullPath(path));
    if (!IsFolder(FolderOf(repaired))) return E_FAIL;
    PutCompleteName(repaired);
    return S_OK;
  });
}

HRESULT FunctionRasterDatasetName::get_Path(BSTR* out) {
  return GuardOut(out, [&] {
    if (m_name.empty()) put_Path(GenerateFileName(TempFolder(), /*prefix=*/u"", u"zfr").c_str());
    return CopyToOut(CompleteName(), out);
  });
}

// ---- the item of a table

HRESULT FunctionRasterDatasetName::put_FullPath(const char16_t* path) {
  return Guard([&] { PutCompleteName(View(path)); });
}

HRESULT FunctionRasterDatasetName::get_Table(IClass** out) {
  RETURN_IF_FAILED(SetOut(nullptr, out));
  ComPtr<IUnknown> table = m_table, opened;
  if (const auto name = m_table.Query<IName>()) {
    if (name->Open(&opened) != S_OK) return S_OK;
    table = opened;
  }
  return table ? CopyToOut(table.Query<IClass>(), out) : S_OK;
}

HRESULT FunctionRasterDatasetName::putref_Table(IUnknown* table) {
  m_table = table;
  ComPtr<IName> name;
  const auto dataset = Query<IDataset>(table);
  if (!dataset) return table ? E_NOINTERFACE : S_OK;
  if (dataset->get_FullName(&name) == S_OK && name) m_table = name;
  return S_OK;
}

HRESULT FunctionRasterDatasetName::CreateCopyWithNewPaths(IName** out) {
  return GuardOut(out, [&]() -> HRESULT {
    ComPtr<IUnknown> copy;
    RETURN_IF_FAILED(CloneThroughStream(Identity(), copy));
    const auto move = [](IUnknown* object) -> HRESULT {
      const auto name = Query<FunctionRasterDatasetName>(object);
      if (!name) return S_OK;
      ComPtr<IUnknown> opened;  // opening a name without a chain reads the chain from its file
      if (!name->Chain().function) RETURN_IF_FAILED(name->Open(&opened));
      return name->put_Path(GenerateFileName(TempFolder(), /*prefix=*/u"", u"zfr").c_str());
    };
    RETURN_IF_FAILED(ForeachDatasetName(copy, {.operate = move}));
    return CopyToOut(copy.Query<IName>(), out);
  });
}

HRESULT FunctionRasterDatasetName::Open(IUnknown** out) {
  return GuardOut(out,
                  [&] { return !FileExists(CompleteName()) && Chain().function ? OpenChain(out) : OpenFile(out); });
}

// Opens the chain in the file. A function or arguments that were assigned to this name replace those in the file, even
// if the file's own chain does not open. The file itself does not change until the dataset is refreshed.
HRESULT FunctionRasterDatasetName::OpenFile(IUnknown** out) {
  const RasterProfile profile(
      /*level=*/1, u"FunctionRasterDatasetName::Open", /*line=*/2,
      RasterProfile::make_formater(u"FunctionRasterDatasetName::Open[OFF].%s ()", CompleteName()));
  const auto dataset = Make<FunctionRasterDataset>();
  HRESULT result = dataset->OpenFromPath(CompleteName().c_str());
  StoredChain opened = dataset->Chain();
  const StoredChain assigned = Chain();
  const bool replacesFunction = m_isFunctionSetByHost && assigned.function;
  const bool replacesArguments = m_areArgumentsSetByHost && assigned.arguments;
  if (replacesFunction) opened.function = assigned.function;
  if (replacesArguments) opened.arguments = assigned.arguments;
  if (opened.function && (replacesFunction || replacesArguments)) {
    ComPtr<IRasterFunction> function;
    RETURN_IF_FAILED(CopyFunction(opened.function, function));
    result = dataset->Init(function, opened.arguments);
  }
  RETURN_IF_FAILED(result);
  Exchange(m_chain, opened);
  return CopyToOut(dataset->Identity(), out);
}

// Binds a copy of the function, because several datasets of the same name may be open and read at once.
HRESULT FunctionRasterDatasetName::OpenChain(IUnknown** out) {
  const CycleDetector opening(this);
  if (opening.isCycle) return ChainError(E_INVALIDARG, CompleteName(), {}, u"The function dataset reads itself.");
  const StoredChain chain = Chain();
  RasterProfile::Formatter describe;
  if (RasterProfileManager::isProfiling()) {
    BString name;
    chain.function->get_Name(&name);
    describe = RasterProfile::make_formater(u"FunctionRasterDatasetName::Open[FRD].%s ()", name);
  }
  const RasterProfile profile(/*level=*/1, u"FunctionRasterDatasetName::Open", /*line=*/1, std::move(describe));
  ComPtr<IRasterFunction> function;
  ComPtr<IPropertySet> properties;
  RETURN_IF_FAILED(CopyFunction(chain.function, function));
  RETURN_IF_FAILED(CloneAs<IPropertySet>(chain.properties.Get(), &properties));
  // The copied function lacks the data that it stores in the properties.
  if (const auto keeper = function.Query<IPersistProperties>(); keeper && properties)
    keeper->LoadProperties(properties);
  RegisterConnections(To<String>(PropertyOf(properties, itemPathProperty)));
  const auto dataset = Make<FunctionRasterDataset>();
  // The dataset gets a new name object, because it writes its own function into it.
  const auto newName = Make<FunctionRasterDatasetName>();
  newName->PutCompleteName(CompleteName());
  newName->m_browseName = m_browseName;
  dataset->putref_DatasetName(newName->Identity());
  dataset->putref_Properties(properties);
  RETURN_IF_FAILED(dataset->Init(function, chain.arguments));
  return CopyToOut(dataset->Identity(), out);
}

// For a product that was opened as a whole: returns the file that lists its items.
String FunctionRasterDatasetName::FileWithSubsets() const {
  if (m_category == u"Raster Dataset") return {};
  const String product = To<String>(PropertyOf(Chain().properties, itemPathProperty));
  return IsFolder(product) ? FindProductFile(product) : product;
}

// ---- metadata

HRESULT FunctionRasterDatasetName::get_Metadata(IMetadataDocument** out) {
  return Guard([&] { return ReadMetadataOf(CompleteName(), out); });
}

HRESULT FunctionRasterDatasetName::put_Metadata(IMetadataDocument* document) {
  return Guard([&] { return WriteMetadataOf(CompleteName(), document); });
}

HRESULT FunctionRasterDatasetName::Synchronize() {
  ComPtr<IUnknown> dataset;
  return Succeeded(Open(&dataset)) ? dataset.Query<IMetadata>()->Synchronize() : E_FAIL;
}

// ---- persistence

HRESULT FunctionRasterDatasetName::Save(IStream* stream, bool clearDirty) {
  if (!stream) return E_POINTER;
  const std::int16_t version = GetClassVersion(GetDocumentVersion(stream), versions);
  if (version < 1) return E_FAIL;
  return Guard([&]() -> HRESULT {
    RETURN_IF_FAILED(Write(stream, version));
    RETURN_IF_FAILED(BasicDatasetName::Save(stream, clearDirty));
    RETURN_IF_FAILED(Write(stream, TextView(CompleteName())));
    RETURN_IF_FAILED(Chain().Save(stream, clearDirty));
    RETURN_IF_FAILED(Write(stream, TextView(m_browseName)));
    return Write(stream, TextView(m_metadata));
  });
}

HRESULT FunctionRasterDatasetName::Load(IStream* stream) {
  if (!stream) return E_POINTER;
  return Guard([&]() -> HRESULT {
    std::int16_t version = 0;
    String text;
    ComPtr<IUnknown> fieldOfOldVersions;
    RETURN_IF_FAILED(Read(stream, version));
    if (version < 1 || version > 7) return E_FAIL;
    RETURN_IF_FAILED(BasicDatasetName::Load(stream));
    if (version < 4) RETURN_IF_FAILED(Read(stream, m_rasterField));
    RETURN_IF_FAILED(Read(stream, text));  // the path again
    if (version < 4) {
      RETURN_IF_FAILED(Read(stream, m_row));
      RETURN_IF_FAILED(LoadObject(fieldOfOldVersions, stream));
    }
    StoredChain chain;
    RETURN_IF_FAILED(chain.Load(stream, /*countsArguments=*/version >= 2, /*hasProperties=*/version >= 3));
    SetChain(chain);
    if (version == 3 || version == 4) RETURN_IF_FAILED(LoadObject(fieldOfOldVersions, stream));
    if (version >= 6) RETURN_IF_FAILED(Read(stream, m_browseName));
    if (version >= 7) RETURN_IF_FAILED(Read(stream, m_metadata));
    if (m_workspace && !m_name.empty()) m_name = WithOwnExtension(m_name);
    return S_OK;
  });
}

void FunctionRasterDatasetName::Persist(Archive& archive) {
  StoredChain chain = Chain();
  // Reads the chain from the file, because a name without one would store nothing.
  if (ComPtr<IUnknown> opened; !archive.reads && !chain.function && !m_name.empty()) {
    archive.Note(Open(&opened));
    chain = Chain();
  }
  chain.Persist(archive);
  if (archive.reads) Exchange(m_chain, chain);
  archive(u"Metadata", m_metadata);
  if (archive.form != Archive::Xml) return;
  archive(u"BrowseName", m_browseName);
  archive(u"SpatialReference", m_reference, u"SpatialReference");
  archive(u"Extent", m_extent, u"Envelope");
}

// Users write "Slope" for "SlopeFunction".
HRESULT FunctionRasterDatasetName::DeserializeJSONObject(IPropertySet* options, IJSONObjectEx* json) {
  if (!json) return E_POINTER;
  return Guard([&] {
    ComPtr<IJSONObject> function;
    if (TryGet(json, u"function", function) || TryGet(json, u"Function", function)) {
      constexpr TextView ending = u"Function";
      String type;
      TryGet(function, u"type", type);
      if (type.size() < ending.size() || type.find(ending) != type.size() - ending.size())
        function->AddValue(u"type", Variant(type + String(ending)));
    }
    return ReadFields(options, json);
  });
}

HRESULT FunctionRasterDatasetName::ConvertToSupportedObject(std::int32_t, IUnknown** out) {
  return GuardOut(out, [&] {
    ComPtr<IName> first;
    ForeachDatasetName(Chain().arguments, {.beforeOperate = [&](IUnknown* object) -> HRESULT {
                         const ComPtr<Raster> raster = Query<Raster>(object);
                         ComPtr<IDataset> dataset = Query<IDataset>(object);
                         if (raster) dataset = raster->view.Dataset();
                         if (Query<IRasterDatasetName>(object)) first = Query<IName>(object);
                         else if (dataset && !dataset.Query<IFunctionRasterDataset>()) dataset->get_FullName(&first);
                         return first ? E_ABORT : S_OK;
                       }});
    return CopyToOut<IUnknown>(first.Get(), out);
  });
}

const ObjectMapEntry entry({CLSID_FunctionRasterDatasetName, u"FunctionRasterDatasetName",
                            CreateObject<FunctionRasterDatasetName>});

}  // namespace tovi
