// Function datasets in streams and files. A file holds exactly what the stream does.
#include "platform/runtime/Files.h"

#include <algorithm>
#include <filesystem>

#include "dataset/FunctionRasterDataset.h"
#include "dataset/FunctionRasterDatasetName.h"
#include "platform/host/documents/MetadataFile.h"
#include "platform/pelmora/chains/Chain.h"
#include "platform/pelmora/chains/DatasetPaths.h"
#include "platform/pelmora/writing/Saving.h"
#include "platform/runtime/Digest.h"
#include "platform/runtime/ErrorInfo.h"
#include "platform/runtime/FileStream.h"
#include "platform/vorlish/Names.h"

namespace tovi {
namespace {

constexpr std::int16_t oldest = 940, newest = 944;
constexpr std::int16_t versions[] = {-1, -1, -1, -1, newest};

// The files that this thread is opening, each for the one before it.
class Opening {
 public:
  explicit Opening(const String& path) : isCycle(std::ranges::count(s_paths, path) > 0) { s_paths.push_back(path); }
  ~Opening() { s_paths.pop_back(); }
  const bool isCycle;

 private:
  static thread_local std::vector<String> s_paths;
};
thread_local std::vector<String> Opening::s_paths;

// Whether the chain reads the file, itself or through files of other chains.
bool LeadsTo(const String& path, const StoredChain& chain) {
  std::vector<String> inputs;
  QueryDatasetPaths(chain.Whole(), inputs);
  return std::ranges::any_of(FilesOfPaths(std::move(inputs), path), [&](const String& input) {
    std::error_code none;
    return FullPath(input) == path || std::filesystem::equivalent(ToNative(input), ToNative(path), none);
  });
}

HRESULT PathInWorkspace(const char16_t* name, IWorkspace* workspace, String& out) {
  const String folder = FolderOf(workspace);
  if (folder.empty()) return E_FAIL;
  if (!IsPlainName(View(name))) return E_INVALIDARG;
  out = FullPath(JoinPath(folder, View(name)));
  return S_OK;
}

HRESULT OpenSaved(const String& path, IDataset** out) {
  ComPtr<BasicRasterDataset> saved;
  RETURN_IF_FAILED(OpenRasterDataset(path, saved));
  return HandOut(saved, out);
}

// A product's side file lay beside the product that its "CatalogPath" names. Data that are not where their names say
// are looked for as far from the side file as they were from there.
void FollowCatalog(const StoredChain& chain, TextView sideFile) {
  String catalog = To<String>(PropertyOf(chain.properties, catalogProperty));
  if (catalog.empty()) return;
  if (EqualNoCase(To<String>(PropertyOf(chain.properties, c_name_ParentTemplate)), FileOf(catalog)))
    catalog = String(FolderOf(catalog));
  const auto follow = [&](IUnknown* object) {
    const auto name = Query<IDatasetName>(object);
    ComPtr<IWorkspaceName> workspace;
    if (name) name->get_WorkspaceName(&workspace);
    if (!workspace) return S_OK;
    BString folder, item;
    workspace->get_PathName(&folder);
    name->get_Name(&item);
    const auto holdsData = [&](TextView place) { return FileExists(ContainerOf(JoinPath(place, item))); };
    const String moved = NormalizePath(JoinPath(FolderOf(sideFile), RelativePath(folder, FolderOf(catalog))));
    return !holdsData(folder) && holdsData(moved) ? workspace->put_PathName(moved.c_str()) : S_OK;
  };
  ForeachDatasetName(chain.Whole(), {.operate = follow});
}

}  // namespace

HRESULT FunctionRasterDataset::Save(IStream* stream, bool clearDirty) {
  if (!stream) return E_POINTER;
  const std::int16_t version = GetClassVersion(GetDocumentVersion(stream), versions);
  if (version < 1) return E_FAIL;
  return Guard([&]() -> HRESULT {
    RETURN_IF_FAILED(Write(stream, version));
    RETURN_IF_FAILED(m_chain.Save(stream, clearDirty));
    return Write(stream, TextView(m_browseName));
  });
}

HRESULT FunctionRasterDataset::LoadFromStream(IStream* stream, IUnknown* name, VARIANT_BOOL isPermanent) {
  if (!stream) return E_POINTER;
  return Guard([&]() -> HRESULT {
    std::int16_t version = 0;
    RETURN_IF_FAILED(Read(stream, version));
    if (version < oldest || version > newest) return E_FAIL;
    const auto own = Query<FunctionRasterDatasetName>(name);
    const String path = own ? own->CompleteName() : String();
    std::optional<DocumentFolder> document;
    if (!path.empty()) document.emplace(FolderOf(path));
    StoredChain read;
    RETURN_IF_FAILED(read.Load(stream));
    if (HasExtension(path, u"zfrx")) FollowCatalog(read, path);
    if (name) {
      LeaveWorkspace();
      m_about.path = path;
      m_deleteOnRelease = false;
      if (isPermanent) m_ownFile = path;
    }
    m_isTemporary = true;  // until all is read, so that nothing writes the file
    m_chain.properties = read.properties;
    if (read.function) RETURN_IF_FAILED(Init(read.function, read.arguments));
    if (version < 944) RETURN_IF_FAILED(LoadBandStatistics(stream));
    if (version >= 943) RETURN_IF_FAILED(Read(stream, m_browseName));
    TellName();
    m_isTemporary = !isPermanent;
    return S_OK;
  });
}

// Earlier versions kept statistics beside the properties.
HRESULT FunctionRasterDataset::LoadBandStatistics(IStream* stream) {
  std::uint16_t marker = 0;
  std::int32_t count = 0;
  RETURN_IF_FAILED(Read(stream, marker));
  if (marker != 0xFFFF) return S_OK;
  RETURN_IF_FAILED(Read(stream, count));
  for (std::int32_t band = 0; band < count; ++band) {
    ComPtr<IRasterStatistics> statistics;
    ComPtr<IRasterHistogram> histogram;
    RETURN_IF_FAILED(LoadObject(statistics, stream));
    RETURN_IF_FAILED(LoadObject(histogram, stream));
    if (!m_info || band >= m_about.bandCount) continue;
    m_info->put_Statistics(band, statistics);
    m_info->put_Histogram(band, histogram);
  }
  return S_OK;
}

void FunctionRasterDataset::Persist(Archive& archive) {
  m_chain.Persist(archive);
  archive(u"BrowseName", m_browseName);
}
HRESULT FunctionRasterDataset::Deserialize(IXMLSerializeData* data) {
  const StoredChain earlier = std::exchange(m_chain, {});  // what the document lacks is null
  if (const HRESULT result = ReadFields(data); Failed(result)) {
    m_chain = earlier;
    return result;
  }
  return Init(m_chain.function, m_chain.arguments);
}

HRESULT FunctionRasterDataset::OpenFromPath(const char16_t* path) {
  return Guard([&]() -> HRESULT {
    m_product = {};
    return IsFunctionDatasetFile(View(path)) ? OpenChainFile(FullPath(View(path))) : OpenProduct(View(path));
  });
}

HRESULT FunctionRasterDataset::OpenChainFile(const String& path) {
  const Opening opening(path);
  if (opening.isCycle) return ChainError(E_FAIL, path, {}, u"The function dataset reads itself.");
  ComPtr<IStream> file;
  if (const HRESULT result = OpenFileStream(path, file); Failed(result)) return ChainError(result, path, {});
  const auto name = Make<FunctionRasterDatasetName>();
  name->PutCompleteName(path);
  // A file that fails to open stays as it is. When only its data are missing, they can be given another place.
  LetGo();
  m_about.path = m_ownFile = path;
  m_isTemporary = true;
  m_deleteOnRelease = false;
  const HRESULT result =
      LoadFromStream(CreateObjectStream(file), name->Identity(), ToVariantBool(!HasExtension(path, u"zfrx")));
  return Failed(result) ? ChainError(result, path, {}, u"The function dataset cannot be opened.") : S_OK;
}

HRESULT FunctionRasterDataset::CheckIsNoInput(const String& path) const {
  if (!LeadsTo(path, m_chain)) return S_OK;
  return ChainError(E_FAIL, path, {}, u"The function dataset reads this file and cannot replace it.");
}

HRESULT FunctionRasterDataset::ChainFilePath(const char16_t* name, IWorkspace* workspace, const char16_t* format,
                                             String& out) {
  RETURN_IF_FAILED(PathInWorkspace(name, workspace, out));
  if (!IsFunctionDatasetFile(out)) out += EqualNoCase(View(format), u"ZMD") ? u".zmd" : u".zfr";
  return S_OK;
}

HRESULT FunctionRasterDataset::WriteFile(const String& path) {
  if (!IsFolder(FolderOf(path))) return ChainError(E_FAIL, FolderOf(path), {}, u"Invalid file system workspace");
  if (!m_chain.function) return ChainError(E_FAIL, path, {}, u"The function dataset is closed.");
  RETURN_IF_FAILED(CheckIsNoInput(path));
  const DocumentFolder document(FolderOf(path));
  const ComPtr<IStream> file = CreateFileStream(path);
  RETURN_IF_FAILED(Save(CreateObjectStream(file), true));
  if (const HRESULT result = file->Commit(0); Failed(result)) return ChainError(result, path, {});
  m_isTemporary = m_deleteOnRelease = false;
  if (path == m_about.path) m_ownFile = path;
  return S_OK;
}

HRESULT FunctionRasterDataset::get_Changed(VARIANT_BOOL* out) {
  return Guard([&]() -> HRESULT {
    ComPtr<IStream> file;
    if (!FileExists(m_about.path) || Failed(OpenFileStream(m_about.path, file))) return Answer(VARIANT_TRUE, out);
    const DocumentFolder document(FolderOf(m_about.path));
    const ComPtr<IStream> now = CreateMemoryStream();
    RETURN_IF_FAILED(Save(CreateObjectStream(now), false));
    return Answer(ToVariantBool(GetDigest(now) != GetDigest(file)), out);
  });
}

HRESULT FunctionRasterDataset::MakePermanent() {
  if (!m_isTemporary) return S_OK;
  return Guard([&] {
    m_about.path = Place();
    return WriteFile(m_about.path);
  });
}

HRESULT FunctionRasterDataset::MakePermanentAs(const char16_t* name, IWorkspace* workspace, const char16_t* format,
                                               IDataset** out) {
  if (!out) return E_POINTER;
  *out = nullptr;
  return Guard([&]() -> HRESULT {
    if (!IsOwnFormat(View(format))) return SavePixels(name, workspace, {.format = String(View(format))}, out);
    String path;
    RETURN_IF_FAILED(ChainFilePath(name, workspace, format, path));
    // A chain that does not open again takes no other one's place.
    std::vector<char> earlier;
    const bool replaces = Succeeded(ReadFile(path, earlier));
    const String place = m_about.path, ownFile = m_ownFile;
    const bool wasTemporary = m_isTemporary, deletedItself = m_deleteOnRelease;
    RETURN_IF_FAILED(SaveToWorkspace(path.c_str(), workspace));
    const HRESULT opened = OpenSaved(path, out);
    if (Succeeded(opened)) return opened;
    if (!replaces) DeleteFile(path);
    else if (Failed(tovi::WriteFile(path, earlier))) return opened;
    m_about.path = place;
    m_ownFile = ownFile;
    m_isTemporary = wasTemporary;
    m_deleteOnRelease = deletedItself;
    return opened;
  });
}

HRESULT FunctionRasterDataset::SavePixels(const char16_t* name, IWorkspace* workspace, const SaveOptions& options,
                                          IDataset** out) {
  String path;
  RETURN_IF_FAILED(PathInWorkspace(name, workspace, path));
  if (IsFunctionDatasetFile(path)) return E_INVALIDARG;  // nobody would look for pixels in it
  const ComPtr<Raster> raster = FullRaster();
  SaveOptions sparing = options;
  sparing.spared = FilesBehind(*raster, path);
  RETURN_IF_FAILED(SaveRaster(*raster, path, sparing));
  return OpenSaved(path, out);
}

HRESULT FunctionRasterDataset::SaveToWorkspace(const char16_t* name, IWorkspace* workspace) {
  return Guard([&]() -> HRESULT {
    const String folder = FolderOf(workspace);
    if (folder.empty()) {
      m_isTemporary = m_deleteOnRelease = false;
      return S_OK;
    }
    if (!IsPlainName(FileOf(View(name)))) return E_INVALIDARG;
    const String path = FullPath(JoinPath(folder, FileOf(View(name))));
    // What lies at the place of a temporary dataset may be another's file, which later edits must not replace.
    const bool takesFile = m_isTemporary || m_about.path.empty();
    RETURN_IF_FAILED(WriteFile(path));
    if (takesFile) m_about.path = m_ownFile = path;
    return S_OK;
  });
}

HRESULT FunctionRasterDataset::SaveAsWithMetadata(const char16_t* name, IWorkspace* workspace, IDataset** out) {
  return Guard([&]() -> HRESULT {
    const String earlier = m_about.path;
    RETURN_IF_FAILED(MakePermanentAs(name, workspace, nullptr, out));
    CopyMetadataFile(earlier, Query<BasicRasterDataset>(*out)->About().path);
    return S_OK;
  });
}

HRESULT FunctionRasterDataset::put_LODInfoValue(double value) {
  if (value < 0) return E_INVALIDARG;
  ComPtr<IRasterLODInfos> levels;
  if (m_info) m_info->get_LODInfos(&levels);
  if (const auto own = levels.Query<ISimpleRasterLODInfoImpl>()) own->SetSourceValue(value);
  return S_OK;
}

}  // namespace tovi
