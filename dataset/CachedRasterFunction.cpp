// Keeps a whole raster in a file, written when a host asks for it, and reads the file from then on.
#include "dataset/CachedRasterFunctionArguments.h"
#include "module/ObjectMap.h"
#include "platform/host/datasets/Dataset.h"
#include "platform/host/rasters/GeometryClipFilter.h"
#include "platform/host/stored/RasterFiles.h"
#include "platform/pelmora/chains/DatasetPaths.h"
#include "platform/pelmora/chains/FunctionDataset.h"
#include "platform/pelmora/function/Opening.h"
#include "platform/pelmora/writing/Saving.h"
#include "platform/runtime/Digest.h"
#include "platform/runtime/ErrorInfo.h"
#include "platform/runtime/Files.h"
#include "platform/vorlish/Names.h"

namespace tovi {
namespace {

using Args = CachedRasterFunctionArguments;

// In the file: a digest of all that its pixels came from. A file without it is no cache.
constexpr const char16_t* keyNote = u"CacheKey";

// A folder's name, or its path.
String FolderOfLocation(const Variant& location) {
  BString path;
  if (const auto workspace = ObjectOf<IWorkspaceName>(location)) workspace->get_PathName(&path);
  return location.vt == VT_BSTR ? String(View(location.bstrVal)) : String(path.Text());
}

const char16_t* ExtensionOfFormat(TextView format) {
  if (format.empty() || EqualNoCase(format, u"TIFF")) return u"tif";
  if (EqualNoCase(format, u"IMAGINE Image")) return u"img";
  if (EqualNoCase(format, u"MRF")) return u"mrf";
  return EqualNoCase(format, u"ZRF") ? u"zrf" : nullptr;
}

class CachedRasterFunction final : public CachingFunction {
 public:
  HRESULT Bind(Binding& binding) override;
  HRESULT Read(const Request& request, PixelBlock& out) const override { return m_input.Read(request, out); }

  HRESULT RefreshCache() const override;
  HRESULT ClearCache() const override;
  HRESULT IsCacheStale(bool& out) const override;
  std::vector<String> CacheFiles() const override { return {Path()}; }

 private:
  HRESULT NameCache(Binding& binding);
  String Path() const { return JoinPath(m_folder, m_name); }
  HRESULT OpenSource(ComPtr<Raster>& out) const;
  HRESULT WriteKey(Raster& source, String& out) const;
  HRESULT CheckIsCache() const;
  Compression ChooseCompression(const Raster& source) const;
  HRESULT Refuse(HRESULT code, TextView argument = {}) const { return ChainError(code, m_title, argument); }

  Input m_input;  // the cache, or the source while there is none
  Variant m_source;
  String m_title, m_folder, m_name, m_format;
  std::int32_t m_compression = 0, m_quality = 0, m_maximumColumns = 0, m_maximumRows = 0, m_sizeType = 0;
  double m_size = 0;
};

// The name stays in the arguments, so that whoever binds them again finds the same cache.
HRESULT CachedRasterFunction::NameCache(Binding& binding) {
  const String asked = Args::CacheBaseName(binding.arguments);
  m_name = asked.empty() ? String(FileOf(GenerateFileName(m_folder, {}, {}))) : asked;
  if (!IsPlainName(m_name)) return binding.Refuse(Args::CacheBaseName, E_INVALIDARG);
  const char16_t* extension = ExtensionOfFormat(m_format);
  if (extension && !HasExtension(m_name, extension)) m_name.append(u".").append(extension);
  return m_name == asked ? S_OK : binding.Typed<ICachedRasterFunctionArguments>()->put_CacheBaseName(m_name.c_str());
}

HRESULT CachedRasterFunction::Bind(Binding& binding) {
  const BasicFunctionArguments& arguments = binding.arguments;
  m_source = Args::Raster(arguments);
  m_folder = FindMoved(FolderOfLocation(Args::CacheLocation.Value(arguments)));
  m_format = Args::Format(arguments);
  m_title = binding.FunctionName();
  m_compression = Args::CompressionType(arguments);
  m_quality = Args::CompressionQuality(arguments);
  m_maximumColumns = Args::MaxAllowedInputCols(arguments);
  m_maximumRows = Args::MaxAllowedInputRows(arguments);
  m_sizeType = Args::RequestSizeType(arguments);
  m_size = Args::RequestSize(arguments);
  if (m_folder.empty()) return binding.Refuse(Args::CacheLocation, E_INVALIDARG);
  RETURN_IF_FAILED(NameCache(binding));

  const bool isCached = FileExists(Path());
  const HRESULT opened = isCached ? OpenStandIn(Path(), m_input.raster) : OpenSource(m_input.raster);
  if (Failed(opened)) return binding.Refuse(isCached ? Args::CacheLocation : Args::Raster, opened);
  // Overviews of a cache spread its pixels beyond the area that it was made for.
  const auto area = Args::ClippingGeometry(arguments);
  if (isCached && area && !m_input.raster->view.Dataset()->About().overviews.empty())
    m_input.raster->view.filter = std::make_shared<GeometryClipFilter>(area, toviClippingOutside);
  return binding.Describe(m_input, {.picksBands = true});
}

HRESULT CachedRasterFunction::OpenSource(ComPtr<Raster>& out) const {
  RETURN_IF_FAILED(OpenRaster(m_source, out));
  if (m_size < 0 || (m_sizeType != toviRequestTimesCellSize && m_sizeType != toviRequestAsCellSize)) return S_OK;
  Grid& grid = (out = out->Copy())->view.grid;
  const bool isFactor = m_sizeType == toviRequestTimesCellSize;
  const double width = isFactor ? grid.CellWidth() * m_size : m_size;
  const double height = isFactor ? grid.CellHeight() * m_size : m_size;
  if (!(width > 0 && height > 0)) return E_CELL_SIZE;
  if (!isFactor || m_size != 1) grid = SnapGrid(grid.extent, width, height, grid.reference, 0.99);
  return S_OK;
}

// ---- what the cache came from

HRESULT CachedRasterFunction::WriteKey(Raster& source, String& out) const {
  const ComPtr<IStream> stream = CreateMemoryStream();
  std::vector<String> paths;
  RETURN_IF_FAILED(QueryDatasetPaths(source.Identity(), paths, stream));
  RETURN_IF_FAILED(AddPathsOfChains(paths));
  for (const String& path : paths)
    for (const String& file : QueryFileList(path)) {
      double changed = 0;
      RETURN_IF_FAILED(GetTimeStamp(file, changed));
      RETURN_IF_FAILED(Write(stream, changed));
    }
  for (const std::int32_t setting : {m_compression, m_quality, m_maximumColumns, m_maximumRows, m_sizeType})
    RETURN_IF_FAILED(Write(stream, setting));
  RETURN_IF_FAILED(Write(stream, m_size));
  out = GetDigest(stream);
  return S_OK;
}

// A cache whose source cannot be told apart from another one counts as stale.
HRESULT CachedRasterFunction::IsCacheStale(bool& out) const {
  ComPtr<Raster> source;
  ComPtr<BasicRasterDataset> cache;
  RETURN_IF_FAILED(OpenSource(source));
  String now;
  Variant then;
  out = !FileExists(Path()) || Failed(WriteKey(*source, now)) || Failed(OpenRasterDataset(Path(), cache)) ||
        cache->GetProperty(keyNote, &then) != S_OK || To<String>(then) != now;
  return S_OK;
}

// What lies at the cache's place may be the source itself, or anything else that is not ours to change.
HRESULT CachedRasterFunction::CheckIsCache() const {
  ComPtr<BasicRasterDataset> found;
  Variant key;
  if (!FileExists(Path()) || Failed(OpenRasterDataset(Path(), found)) || found->GetProperty(keyNote, &key) == S_OK)
    return S_OK;
  return ChainError(E_ACCESSDENIED, m_title, Path(), u"The file is no cache.");
}

// ---- writing

Compression CachedRasterFunction::ChooseCompression(const Raster& source) const {
  if (m_compression == toviCacheUncompressed) return Compression::None;
  const std::int32_t bands = source.BandCount();
  const bool isPicture = source.view.pixelType == rstU8 && (bands == 1 || bands == 3) &&
                         !source.view.bands.front().dataset->About().isThematic;
  return m_compression == toviCacheJPEG && isPicture ? Compression::Jpeg : Compression::Lossless;
}

HRESULT CachedRasterFunction::RefreshCache() const {
  ComPtr<Raster> source;
  RETURN_IF_FAILED(OpenSource(source));
  const Grid& grid = source->view.grid;
  if (grid.columns > m_maximumColumns || grid.rows > m_maximumRows) return Refuse(E_CACHE_SIZE);
  bool isStale = true;
  RETURN_IF_FAILED(IsCacheStale(isStale));
  if (!isStale) return S_OK;
  RETURN_IF_FAILED(CheckIsCache());
  if (Failed(MakeFolder(m_folder))) return Refuse(E_CACHE_FOLDER, m_folder);
  String key = u"unknown";  // for a source without a record; such a cache is always stale
  WriteKey(*source, key);
  SaveOptions options{.format = m_format, .compression = ChooseCompression(*source), .standsIn = true};
  options.quality = m_quality == 0 ? 80 : m_quality;
  options.notes = {{keyNote, key}};
  return SaveRaster(*source, Path(), options);
}

HRESULT CachedRasterFunction::ClearCache() const {
  if (!FileExists(Path())) return S_FALSE;
  RETURN_IF_FAILED(CheckIsCache());
  return DeleteRasterFiles(Path());
}

constexpr FunctionClass about{
    .clsid = CLSID_CachedRasterFunction,
    .name = u"CachedRasterFunction",
    .title = u"Cached Raster Function",
    .description = u"Saves a cache of the current raster on disk",
    .make = MakeFunction<CachedRasterFunction>,
    .arguments = ICachedRasterFunctionArguments::iid,
    .documentVersion = 5,
};

class CachedFunctionObject final : public Extended<BasicFunction, ICachedRasterFunction> {
 public:
  CachedFunctionObject() : Extended(about) {}
  HRESULT get_CacheName(BSTR* out) override {
    if (!out) return E_POINTER;
    ComPtr<IStringArray> files;
    RETURN_IF_FAILED(GetFiles(nullptr, &files));
    const std::vector<String> paths = ElementsOf(files);
    return HandOut(paths.empty() ? TextView() : FileOf(paths.front()), out);
  }
};

const ObjectMapEntry entry({about.clsid, about.name, CreateObject<CachedFunctionObject>}, CATID_RasterFunction);
const ObjectMapEntry argumentsEntry(ArgumentsOf<about, Args>({.clsid = "4D463957-3B81-46BA-AA8C-4654DE7D94E5"_guid,
                                                              .documentVersion = 5}));

}  // namespace
}  // namespace tovi
