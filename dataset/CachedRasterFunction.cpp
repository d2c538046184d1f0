// Caches a whole raster in a file, which is written when a host requests it, and read from then on.
#include "dataset/CachedRasterFunctionArguments.h"
#include "dataset/TableCache.h"
#include "module/ObjectMap.h"
#include "platform/host/gdal/CloudAccess.h"
#include "platform/host/gdal/RasterFiles.h"
#include "platform/host/rasters/GeometryClipFilter.h"
#include "platform/runtime/Digest.h"
#include "platform/runtime/ErrorInfo.h"
#include "platform/runtime/Files.h"
#include "platform/runtime/ObjectStreams.h"
#include "platform/toolkit/arguments/FunctionDataset.h"
#include "platform/toolkit/arguments/Opening.h"
#include "platform/toolkit/chains/DatasetPaths.h"
#include "platform/toolkit/chains/Members.h"
#include "platform/toolkit/kernels/Footprint.h"
#include "platform/toolkit/writing/Saving.h"

namespace tovi {
namespace {

using Args = CachedRasterFunctionArguments;

// An item of the file's metadata: a digest of everything that determines its pixels. Only caches have it.
constexpr const char16_t* keyProperty = u"CacheKey";
// Items that describe the file, not the raster.
constexpr const char16_t* itemsAboutCacheFile[] = {keyProperty, pixelTypeItem, c_name_NumberKinds};

constexpr std::int32_t footprintPoints = 24;  // on each side
constexpr double maximumUnclippedPixels = 2.5e9;
constexpr double keepPartialCells = 0.99;  // for SnapGrid: a cell at the edge counts if any of it is covered

// What the function remembers about its cache from one Bind to the next; streams store it.
struct CacheRecord {
  virtual ~CacheRecord() = default;
  String name, key;
  bool isJustLoaded = false;  // from a stream, and not bound since
};

// Overviews of 8- and 16-bit pixels may have lossy compression, whose errors spread beyond the area of the data.
bool MayHaveLossyOverviews(const Raster& cache) {
  const BasicRasterDataset::Description& about = cache.view.Dataset()->About();
  return !about.overviews.empty() && cache.view.pixelType >= rstU8 && cache.view.pixelType <= rstS16;
}

// Data in a database can change while all files stay the same, so the key of the cache does not show the change.
bool IsInDatabase(BasicRasterDataset& dataset) {
  ComPtr<IWorkspace> workspace;
  std::int32_t type = toviFolderWorkspace;
  return !Query<IFunctionRasterDataset>(dataset.Identity()) && dataset.get_Workspace(&workspace) == S_OK && workspace &&
         workspace->get_Type(&type) == S_OK && type != toviFolderWorkspace;
}

bool ReadsDatabase(Raster& source) {
  const auto stopAtFirst = [](BasicRasterDataset& member) { return IsInDatabase(member) ? E_ABORT : S_OK; };
  return ForeachDataset(source.Identity(), Members::All, stopAtFirst) == E_ABORT;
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
  HRESULT Read(const Request& request, PixelBlock& out) const override;

  HRESULT RefreshCache() const override;
  HRESULT ClearCache() const override;
  HRESULT IsCacheStale(bool& out) const override;
  std::vector<String> CacheFiles() const override {
    return m_table ? std::vector<String>() : std::vector<String>{Path()};
  }

 private:
  HRESULT NameCache(Binding& binding, const CacheRecord& record);
  void ApplyClip(Raster& raster) const;
  String Path() const { return JoinPath(m_folder, m_name); }
  HRESULT OpenSource(ComPtr<Raster>& out) const;
  HRESULT OpenCache(ComPtr<Raster>& out) const;  // S_FALSE if there is none
  HRESULT MakeKey(Raster& source, String& out) const;
  HRESULT CheckIsCache() const;
  bool IsOfOtherSource(const Raster& cache) const;
  Compression ChooseCompression(const Raster& source) const;
  HRESULT Refuse(HRESULT code, TextView argument = {}) const { return ChainError(code, m_functionName, argument); }

  Input m_input;  // the cache, or the source if there is none
  bool m_inputIsCache = false;
  Lazy<Input> m_sourceOfDeletedCache;
  Variant m_source;
  ComPtr<IGeometry> m_clippingArea;
  std::optional<TableCache> m_table;  // if the cache is a row instead of a file
  String m_functionName, m_folder, m_name, m_format;
  std::int32_t m_compression = 0, m_quality = 0, m_maximumColumns = 0, m_maximumRows = 0, m_requestSizeType = 0;
  double m_requestSize = 0;
};

// The name is stored in the arguments, so that the next Bind finds the same cache.
HRESULT CachedRasterFunction::NameCache(Binding& binding, const CacheRecord& record) {
  const String requestedName = Args::CacheBaseName(binding);
  m_name = requestedName.empty() && record.isJustLoaded ? record.name : requestedName;
  if (m_name.empty()) m_name = FileOf(GenerateFileName(m_folder, /*prefix=*/{}, /*extension=*/{}));
  if (!IsPlainName(m_name)) return binding.Refuse(Args::CacheBaseName, E_INVALIDARG);
  const char16_t* extension = m_folder.empty() ? nullptr : ExtensionOfFormat(m_format);
  if (extension && !HasExtension(m_name, extension)) m_name.append(u".").append(extension);
  return m_name == requestedName ? S_OK
                                 : binding.Typed<ICachedRasterFunctionArguments>()->put_CacheBaseName(m_name.c_str());
}

HRESULT CachedRasterFunction::Bind(Binding& binding) {
  m_source = Args::Raster(binding);
  m_folder = CacheFolder(binding);
  m_format = Args::Format(binding);
  m_functionName = binding.FunctionName();
  m_compression = Args::CompressionType(binding);
  m_quality = Args::CompressionQuality(binding);
  m_maximumColumns = Args::MaxAllowedInputCols(binding);
  m_maximumRows = Args::MaxAllowedInputRows(binding);
  m_requestSizeType = Args::RequestSizeType(binding);
  m_requestSize = Args::RequestSize(binding);
  ComPtr<ITable> table;
  if (m_folder.empty() && Failed(OpenTable(Args::CacheLocation.Value(binding), table)))
    return binding.Refuse(Args::CacheLocation, E_INVALIDARG);
  m_clippingArea = Args::ClippingGeometry(binding);
  CacheRecord& record = binding.FunctionAs<CacheRecord>();
  RETURN_IF_FAILED(NameCache(binding, record));

  if (table) m_table.emplace(table, m_name);
  const HRESULT found = OpenCache(m_input.raster);
  if (Failed(found)) return binding.Refuse(Args::CacheLocation, found);
  m_inputIsCache = found == S_OK && !IsOfOtherSource(*m_input.raster);
  if (!m_inputIsCache) RETURN_IF_FAILED(binding.Check(Args::Raster, OpenSource(m_input.raster)));
  record.name = m_name;
  record.key = m_inputIsCache ? To<String>(m_input.raster->Property(keyProperty)) : String();
  record.isJustLoaded = false;
  if (!m_inputIsCache)
    return binding.Describe(m_input, {.values = ResultValues::AllFromInput, .onlyRequestedBands = true});
  // A cache in a table states only in this property whether it contains codes.
  const auto kindsText = To<String>(m_input.raster->Property(c_name_NumberKinds));
  const std::vector<NumberKind> kinds = kindsText.empty() ? m_input.raster->view.Kinds() : KindsFromText(kindsText);
  if (MayHaveLossyOverviews(*m_input.raster)) ApplyClip(*m_input.raster);
  for (const char16_t* const name : itemsAboutCacheFile) binding.ForgetKeyProperty(name);
  return binding.Describe(m_input, {.values = ResultValues::AllFromInput, .kinds = kinds, .onlyRequestedBands = true});
}

// Other chains or processes may delete the cache. If it is gone, reads the source from then on.
HRESULT CachedRasterFunction::Read(const Request& request, PixelBlock& out) const {
  if (const Input* const source = m_sourceOfDeletedCache.IfBuilt()) return source->Read(request, out);
  const HRESULT result = m_input.Read(request, out);
  if (Succeeded(result) || result == E_CANCELLED || !m_inputIsCache) return result;
  ComPtr<IErrorInfo> errors;
  GetErrorInfo(&errors);
  ComPtr<Raster> cache;
  const Input* source = nullptr;
  const auto open = [&](Input& copy) {
    copy = m_input;
    return OpenSource(copy.raster);
  };
  if (OpenCache(cache) == S_FALSE && Succeeded(m_sourceOfDeletedCache.Get(source, open)))
    return source->Read(request, out);
  SetErrorInfo(errors);  // of the first read
  return result;
}

// Clips to the area that the cache is made for, or else to the raster's footprint.
void CachedRasterFunction::ApplyClip(Raster& raster) const {
  ComPtr<IGeometry> area = m_clippingArea;
  if (!area && Failed(ComputeFootprint(raster, footprintPoints, &area, /*center=*/nullptr)))
    area = MakeEnvelope(raster.view.grid.extent, raster.view.grid.reference);
  raster.view.filter = std::make_shared<GeometryClipFilter>(area, toviClippingOutside);
}

HRESULT CachedRasterFunction::OpenSource(ComPtr<Raster>& out) const {
  RETURN_IF_FAILED(OpenRaster(m_source, out));
  if (m_requestSize < 0 ||
      (m_requestSizeType != toviRequestTimesCellSize && m_requestSizeType != toviRequestAsCellSize))
    return S_OK;  // keeps the cells of the source
  Grid& grid = (out = out->Copy())->view.grid;
  const bool isFactor = m_requestSizeType == toviRequestTimesCellSize;
  const double width = isFactor ? grid.CellWidth() * m_requestSize : m_requestSize;
  const double height = isFactor ? grid.CellHeight() * m_requestSize : m_requestSize;
  if (!(width > 0 && height > 0)) return E_CELL_SIZE;
  if (!isFactor || m_requestSize != 1) grid = SnapGrid(grid.extent, width, height, grid.reference, keepPartialCells);
  return S_OK;
}

// ---- the source of the cache

HRESULT CachedRasterFunction::MakeKey(Raster& source, String& out) const {
  RETURN_IF_FAILED(IdentifyPixels(source.Identity(), out));
  const ComPtr<IStream> settings = CreateMemoryStream();
  for (const std::int32_t setting : {m_compression, m_quality, m_maximumColumns, m_maximumRows, m_requestSizeType})
    RETURN_IF_FAILED(Write(settings, setting));
  RETURN_IF_FAILED(Write(settings, m_requestSize));
  out += u"-" + GetDigest(settings);
  return S_OK;
}

HRESULT CachedRasterFunction::OpenCache(ComPtr<Raster>& out) const {
  if (!m_table) return FileExists(Path()) ? OpenReplacement(Path(), out) : S_FALSE;
  ComPtr<BasicRasterDataset> dataset;
  const HRESULT result = m_table->Open(dataset);
  if (result == S_OK) out = dataset->FullRaster();
  return result;
}

// Whether the file at the cache's path is not a cache, or the cache of another source. If the data of this source have
// changed, the old cache is still used, until it is refreshed.
bool CachedRasterFunction::IsOfOtherSource(const Raster& cache) const {
  const String key = To<String>(cache.Property(keyProperty));
  if (key.empty()) return true;
  if (SourceIdentityIn(key).empty()) return false;  // the source could not be identified
  ComPtr<IErrorInfo> errors;
  GetErrorInfo(&errors);
  ComPtr<Raster> source;
  String currentKey;
  const bool isIdentified = Succeeded(OpenSource(source)) && Succeeded(IdentifySource(source->Identity(), currentKey));
  SetErrorInfo(errors);  // a cache works without its source
  return isIdentified && currentKey != SourceIdentityIn(key);
}

// If the source cannot be identified, the cache is treated as stale.
HRESULT CachedRasterFunction::IsCacheStale(bool& out) const {
  ComPtr<Raster> source, cache;
  RETURN_IF_FAILED(OpenSource(source));
  String currentKey;
  out = Failed(MakeKey(*source, currentKey)) || OpenCache(cache) != S_OK ||
        To<String>(cache->Property(keyProperty)) != currentKey;
  return S_OK;
}

// The file at the cache's path may be the source itself, or another one that must not be changed.
HRESULT CachedRasterFunction::CheckIsCache() const {
  ComPtr<BasicRasterDataset> found;
  Variant key;
  if (m_table) {
    const bool isForeign = m_table->Open(found) == S_OK && found->GetProperty(keyProperty, &key) != S_OK;
    return isForeign ? ChainError(E_ACCESSDENIED, m_functionName, m_name, u"The row is no cache.") : S_OK;
  }
  if (!FileExists(Path())) return S_OK;
  // A file that does not open is taken for a damaged cache. A folder may contain anything, so it must be a known cache.
  if (Failed(OpenRasterDataset(Path(), found)) ? !IsFolder(Path()) : found->GetProperty(keyProperty, &key) == S_OK)
    return S_OK;
  return ChainError(E_ACCESSDENIED, m_functionName, Path(), u"The file is no cache.");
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
  if (!isStale && !ReadsDatabase(*source)) return S_OK;
  RETURN_IF_FAILED(CheckIsCache());
  String key = u"unknown";  // for a source that cannot be identified; such a cache is always stale
  MakeKey(*source, key);
  if (m_table) return m_table->Store(*source, keyProperty, key);
  if (IsCloudStorage(m_folder) || Failed(MakeFolder(m_folder))) return Refuse(E_CACHE_FOLDER, m_folder);
  SaveOptions options{.format = m_format, .compression = ChooseCompression(*source), .isReadInsteadOfRaster = true};
  options.quality = m_quality == 0 ? 80 : m_quality;  // 0 means the default
  options.metadataItems = {{keyProperty, key}};
  // Such a large source is mostly empty around its area, so it is clipped, unless it already has a filter.
  if (static_cast<double>(grid.columns) * grid.rows > maximumUnclippedPixels && !source->view.filter) {
    source = source->Copy();
    ApplyClip(*source);
  }
  return SaveRaster(*source, Path(), options);
}

HRESULT CachedRasterFunction::ClearCache() const {
  if (m_table) {
    RETURN_IF_FAILED(CheckIsCache());
    return m_table->Remove();
  }
  if (!FileExists(Path())) return S_FALSE;
  RETURN_IF_FAILED(CheckIsCache());
  return DeleteRasterFiles(Path());
}

constexpr FunctionClass about{
    .clsid = CLSID_CachedRasterFunction,
    .name = u"CachedRasterFunction",
    .description = u"Saves a cache of the current raster on disk",
    .help = u"Caches a raster in a file, for later reads.",
    .make = MakeFunction<CachedRasterFunction>,
    .firstDocumentVersion = 5,
};

class CachedFunctionObject final : public Extended<BasicFunction, ICachedRasterFunction>, public CacheRecord {
 public:
  using Extended::Extended;

  HRESULT get_CacheName(BSTR* out) override { return CopyToOut(name, out); }

  // A copy is bound to other arguments, whose pixels are not in this cache.
  HRESULT Copy(ComPtr<BasicFunction>& out) override {
    RETURN_IF_FAILED(BasicFunction::Copy(out));
    static_cast<CachedFunctionObject&>(*out).isJustLoaded = false;
    return S_OK;
  }

  HRESULT Save(IStream* stream, bool clearDirty) override {
    RETURN_IF_FAILED(BasicFunction::Save(stream, clearDirty));
    RETURN_IF_FAILED(Write(stream, TextView(name)));
    return Write(stream, TextView(key));
  }
  HRESULT Load(IStream* stream) override {
    RETURN_IF_FAILED(BasicFunction::Load(stream));
    if (BytesLeftOfRecord(stream) == 0) return S_OK;  // earlier versions stored nothing more
    return Guard([&]() -> HRESULT {
      RETURN_IF_FAILED(tovi::Read(stream, name));
      RETURN_IF_FAILED(tovi::Read(stream, key));
      isJustLoaded = true;
      return S_OK;
    });
  }
};

const FunctionEntry<about, Args, CachedFunctionObject> entry({.clsid = "4D463957-3B81-46BA-AA8C-4654DE7D94E5"_guid});

}  // namespace
}  // namespace tovi
