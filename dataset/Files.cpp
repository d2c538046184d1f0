// Function datasets in streams and files. A file holds exactly what the stream does.
#include "platform/runtime/Files.h"

#include <algorithm>
#include <filesystem>

#include "dataset/FunctionRasterDataset.h"
#include "platform/pelmora/chains/DatasetPaths.h"
#include "platform/pelmora/writing/Saving.h"
#include "platform/runtime/Digest.h"
#include "platform/runtime/ErrorInfo.h"
#include "platform/runtime/FileStream.h"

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
  AddPathsOfChains(inputs);
  return std::ranges::any_of(inputs, [&](const String& input) {
    std::error_code none;
    return FullPath(input) == path || std::filesystem::equivalent(ToNative(input), ToNative(path), none);
  });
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

HRESULT FunctionRasterDataset::Load(IStream* stream) {
  if (!stream) return E_POINTER;
  return Guard([&]() -> HRESULT {
    std::int16_t version = 0;
    RETURN_IF_FAILED(Read(stream, version));
    if (version < oldest || version > newest) return E_FAIL;
    StoredChain read;
    RETURN_IF_FAILED(read.Load(stream));
    m_isTemporary = true;
    m_chain.properties = read.properties;
    if (read.function) RETURN_IF_FAILED(Init(read.function, read.arguments));
    if (version < 944) RETURN_IF_FAILED(LoadBandStatistics(stream));
    if (version >= 943) RETURN_IF_FAILED(Read(stream, m_browseName));
    TellName();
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
  RETURN_IF_FAILED(ReadFields(data));
  return m_chain.function ? Rebind() : S_OK;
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
  const DocumentFolder document(FolderOf(path));
  const ComPtr<IStream> stream = CreateObjectStream(file);
  // A file that fails to open stays as it is. When only its data are missing, they can be given another place.
  LetGo();
  m_about.path = path;
  m_isTemporary = true;
  m_deleteOnRelease = false;
  const HRESULT result = Load(stream);
  if (Failed(result)) return ChainError(result, path, {}, u"The function dataset cannot be opened.");
  m_isTemporary = HasExtension(path, u"zfrx");
  return S_OK;
}

HRESULT FunctionRasterDataset::WriteFile(const String& path) {
  if (!IsFolder(FolderOf(path))) return ChainError(E_FAIL, FolderOf(path), {}, u"Invalid file system workspace");
  if (!m_chain.function) return ChainError(E_FAIL, path, {}, u"The function dataset is closed.");
  if (LeadsTo(path, m_chain))
    return ChainError(E_FAIL, path, {}, u"The function dataset reads this file and cannot replace it.");
  const DocumentFolder document(FolderOf(path));
  const ComPtr<IStream> file = CreateFileStream(path);
  RETURN_IF_FAILED(Save(CreateObjectStream(file), true));
  if (const HRESULT result = file->Commit(0); Failed(result)) return ChainError(result, path, {});
  m_isTemporary = m_deleteOnRelease = false;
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
    const String folder = FolderOf(workspace);
    if (folder.empty()) return E_FAIL;
    if (!IsPlainName(View(name))) return E_INVALIDARG;
    String path = FullPath(JoinPath(folder, View(name)));
    if (IsOwnFormat(View(format))) {
      if (!IsFunctionDatasetFile(path)) path += EqualNoCase(View(format), u"ZMD") ? u".zmd" : u".zfr";
      RETURN_IF_FAILED(WriteFile(path));
      if (m_about.path.empty()) m_about.path = path;
    } else {
      if (IsFunctionDatasetFile(path)) return E_INVALIDARG;  // nobody would look for pixels in it
      RETURN_IF_FAILED(SaveRaster(*FullRaster(), path, {.format = String(View(format))}));
    }
    ComPtr<BasicRasterDataset> saved;
    RETURN_IF_FAILED(OpenRasterDataset(path, saved));
    return HandOut(saved, out);
  });
}

}  // namespace tovi
