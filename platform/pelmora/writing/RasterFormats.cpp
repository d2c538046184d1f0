// From the writer's plain pixels to the many formats that GDAL knows.
#include <cpl_conv.h>
#include <cpl_minixml.h>
#include <gdal_priv.h>
#include <gdal_utils.h>

#include "platform/host/gdal/Cancelling.h"
#include "platform/host/gdal/CheckedFiles.h"
#include "platform/host/gdal/GdalSetup.h"
#include "platform/host/gdal/Subdatasets.h"
#include "platform/host/stored/FileProperties.h"
#include "platform/host/stored/GdalTypes.h"
#include "platform/pelmora/writing/RasterWriter.h"
#include "platform/pelmora/writing/SamePixels.h"
#include "platform/runtime/FileNames.h"

namespace tovi {
namespace {

namespace fs = std::filesystem;

void Add(CPLStringList& options, std::initializer_list<const char*> words) {
  for (const char* word : words) options.AddString(word);
}
void AddAlpha(CPLStringList& options, int band) {
  Add(options, {"-b", "mask", CPLSPrintf("-colorinterp_%d", band), "alpha"});
}

// Null when it fails or is cancelled.
GDALDatasetH TranslateWith(const CPLStringList& options, const std::string& path, GDALDataset& source) {
  const std::unique_ptr<GDALTranslateOptions, decltype(&GDALTranslateOptionsFree)> parsed(
      GDALTranslateOptionsNew(const_cast<CPLStringList&>(options).List(), nullptr), GDALTranslateOptionsFree);
  GDALTranslateOptionsSetProgress(parsed.get(), GoOnUnlessCancelled, nullptr);
  int usage = FALSE;
  return GDALTranslate(path.c_str(), GDALDataset::ToHandle(&source), parsed.get(), &usage);
}

bool Writes(GDALDriver* driver) {
  return driver && driver != GetGDALDriverManager()->GetDriverByName("VRT") &&  // refers to pixels and has none
         driver->GetMetadataItem(GDAL_DCAP_RASTER) &&
         (driver->GetMetadataItem(GDAL_DCAP_CREATE) || driver->GetMetadataItem(GDAL_DCAP_CREATECOPY));
}

// Maps for people to look at, in tiles or on a page.
bool IsPictureOfMap(const std::string& driver) {
  return driver == "MBTiles" || driver == "KMLSUPEROVERLAY" || driver == "PDF";
}

bool HasAlpha(const std::string& driver) { return driver == "PNG" || driver == "WEBP" || IsPictureOfMap(driver); }

// Files of these are known to hold all pixels as they are.
bool KeepsAll(const std::string& driver) { return driver == "GTiff" || driver == "HFA"; }

PixelRange Union(const PixelRange& a, const PixelRange& b) {
  return {std::min(a.low, b.low), std::max(a.high, b.high)};
}

// Whether colours keep their balance when both bands are shown alike. A band that would have a few greys beside the
// other holds another quantity, like a slope beside a height. One of a single value says nothing of that.
bool AreOfOneKind(const PixelRange& a, const PixelRange& b) {
  constexpr double fewestGreys = 16;
  const PixelRange both = Union(a, b);
  const auto isPlain = [&](const PixelRange& range) {
    return range.low < range.high && 255 * (range.high - range.low) < fewestGreys * (both.high - both.low);
  };
  return !isPlain(a) && !isPlain(b);
}

}  // namespace

std::string RasterWriter::DriverFor(TextView format, const fs::path& target) {
  SetUpGdal();
  GDALDriverManager* drivers = GetGDALDriverManager();
  if (!format.empty()) {
    const std::string name = EqualNoCase(format, u"TIFF")            ? "GTiff"
                             : EqualNoCase(format, u"IMAGINE Image") ? "HFA"
                             : EqualNoCase(format, u"ZRF")           ? "Zarr"
                                                                     : ToUtf8(format);
    GDALDriver* driver = drivers->GetDriverByName(name.c_str());
    return Writes(driver) ? driver->GetDescription() : "";
  }
  std::string extension = target.extension().string();
  if (!extension.empty()) extension.erase(0, 1);
  for (int i = 0; i < drivers->GetDriverCount() && !extension.empty(); ++i) {
    GDALDriver* driver = drivers->GetDriver(i);
    const char* known = driver->GetMetadataItem(GDAL_DMD_EXTENSIONS);
    const CPLStringList extensions(CSLTokenizeString(known ? known : ""), TRUE);
    if (Writes(driver) && extensions.FindString(extension.c_str()) >= 0) return driver->GetDescription();
  }
  return {};
}

bool RasterWriter::TakesSignedBytes(const std::string& driver) {
  GDALDriver* const found = GetGDALDriverManager()->GetDriverByName(driver.c_str());
  const char* const options = found ? found->GetMetadataItem(GDAL_DMD_CREATIONOPTIONLIST) : nullptr;
  return options && std::string_view(options).find("SIGNEDBYTE") != std::string_view::npos;
}

bool RasterWriter::IsPicture(const std::string& driver) {
  return HasAlpha(driver) || driver == "JPEG" || driver == "GIF" || driver == "BMP";
}

bool RasterWriter::KeepsColours(const std::string& driver, rstPixelType type) {
  return IsPicture(driver) ? IsReal(type) : type <= rstU8 || type == rstU16;
}

// Whether each pixel gets the colour of its code. Pictures have a colour table for bytes without a mask, some not even
// then.
bool RasterWriter::ShowsColours() const {
  return IsPicture(m_driver) && m_colormap && m_driver != "GIF" &&
         (m_type != rstU8 || m_validity.AnyInvalid() || m_driver == "JPEG" || m_driver == "WEBP");
}

// Codes keep their numbers where the format has a table for their shades, which span the codes that there are.
void RasterWriter::SettleShades() {
  const double highest = m_tallies.front().Range().high;
  if (m_colormap || !(m_highestCode > 0 && highest <= m_highestCode)) return;
  m_shades.reset();
  m_keepsCodes = m_type <= rstU8 && highest > 0 && (m_driver == "PNG" || m_driver == "GIF" || m_driver == "BMP");
}

PixelRange RasterWriter::ShadesOf(int band) const {
  if (m_shades) return *m_shades;
  const PixelRange own = m_tallies[static_cast<std::size_t>(band) - 1].Range();
  PixelRange shades = own;
  for (std::size_t other = 0; other < (ShowsBandsAsColours() ? 3 : 1); ++other)
    if (const PixelRange range = m_tallies[other].Range(); AreOfOneKind(own, range)) shades = Union(shades, range);
  if (!(shades.low <= shades.high)) return QueryMinMax(rstU8);
  return shades.low < shades.high ? shades : Union(shades, {0, 0});  // a single value is white, unless it is 0
}

// Pictures show the first three bands, or the first one in grey.
bool RasterWriter::ShowsBandsAsColours() const { return m_plain->GetRasterCount() >= 3 && m_driver != "GIF"; }

// Pictures hold bytes.
void RasterWriter::ShowAsPicture(CPLStringList& options) {
  Add(options, {"-ot", "Byte"});
  if (m_keepsCodes && !m_validity.HasMask()) return TabulateShades();
  const bool colours = ShowsBandsAsColours();
  const bool hasGrey = m_driver != "WEBP" && !IsPictureOfMap(m_driver);  // beside opacity
  const int shown = colours || !hasGrey ? 3 : 1;
  for (int out = 1; out <= shown; ++out) {
    const int band = colours ? out : 1;
    Add(options, {"-b", CPLSPrintf("%d", band)});
    const auto [low, high] = ShadesOf(band);
    if (!m_colormap && low != high && (low != 0 || high != 255))
      Add(options, {CPLSPrintf("-scale_%d", out), CPLSPrintf("%.17g", low), CPLSPrintf("%.17g", high), "0", "255"});
  }
  if ((m_validity.AnyInvalid() || m_validity.HasAlpha()) && HasAlpha(m_driver)) AddAlpha(options, shown + 1);
  Add(options, {"-mask", "none", "-a_nodata", "none"});
}

// The number of invalid pixels is the only one without a colour, by which readers know it.
void RasterWriter::TabulateShades() {
  const auto [low, high] = ShadesOf(1);
  std::vector<ColourEntry> greys;
  for (int code = 0; code <= 255; ++code) {
    const double share = std::clamp((code - low) / (high - low), 0.0, 1.0);
    const auto grey = static_cast<std::uint32_t>(std::lround(255 * share));
    greys.push_back(m_validity.AnyInvalid() && code == m_validity.Number() ? noColour : MakeEntry(grey, grey, grey));
  }
  WriteColormap(*MakeColormap(std::move(greys)), *m_plain->GetRasterBand(1));
}

void RasterWriter::KeepInGeoPackage(CPLStringList& options) const {
  if (m_type <= rstU8) Add(options, {"-co", "TILE_FORMAT=PNG"});  // JPEG would change values
  if (m_validity.HasMask()) Add(options, {"-mask", "none"});      // the format has alpha for grey and colours
  if (const int count = m_plain->GetRasterCount();
      m_validity.HasMask() && m_type > rstU1 && m_type <= rstU8 && !m_colormap && (count == 1 || count == 3)) {
    for (int band = 1; band <= count; ++band) Add(options, {"-b", CPLSPrintf("%d", band)});
    AddAlpha(options, count + 1);
  }
}

// `plain` holds the options of the file of plain pixels. A TIFF file in other tiles is compressed when it is converted.
void RasterWriter::PlanStorage(const SaveOptions& options, CPLStringList& plain) {
  const bool compresses = options.compression != Compression::None;
  if (compresses && m_driver == "HFA") m_creation.emplace_back("COMPRESSED=YES");
  if (compresses && m_driver == "Zarr") m_creation.emplace_back("COMPRESS=ZLIB");
  // The format's usual compression takes only numbers of 8 and 16 bits.
  if (m_driver == "MRF" && (compresses || PixelSize(m_type) > 2)) m_creation.emplace_back("COMPRESS=DEFLATE");
  if (m_driver != "GTiff" || !options.tiles) return;
  const auto [width, height] = *options.tiles;
  if (width == blockSize.height && height == blockSize.height) return;
  CPLStringList asked(plain);
  asked.SetNameValue("TILED", width > 0 ? "YES" : "NO");
  if (width > 0) asked.SetNameValue("BLOCKXSIZE", CPLSPrintf("%d", width));
  asked.SetNameValue("BLOCKYSIZE", CPLSPrintf("%d", height));
  m_creation.assign(asked.List(), asked.List() + asked.size());
  for (const char* name : {"COMPRESS", "PREDICTOR", "JPEG_QUALITY"}) plain.SetNameValue(name, nullptr);
}

// Each band becomes an array of the folder. GDAL reads these one by one, and they have no place for colours, tables or
// histograms; so a list beside them puts the bands together again and holds all that.
bool RasterWriter::ConvertToChunks() {
  if (m_validity.HasMask()) return false;
  ForgetGdalError();
  GDALDriver* const lister = GetGDALDriverManager()->GetDriverByName("VRT");
  GDALDatasetUniquePtr list(lister->CreateCopy("", &*m_plain, FALSE, nullptr, nullptr, nullptr));
  if (!list) Fail();
  CopyKeyProperties(*m_plain, *list);
  if (m_colormap) WriteColormap(*m_colormap, *list->GetRasterBand(1));
  KeepTables(*list);
  const CPLXMLTreeCloser xml(CPLParseXMLString(list->GetMetadata("xml:VRT")[0]));
  list.reset();
  int band = 0;
  for (CPLXMLNode* node = xml->psChild; node; node = node->psNext) {
    CPLXMLNode* const source = CPLGetXMLNode(node, "SimpleSource");
    if (!source) continue;
    const std::string array = CPLSPrintf("Band_%d", ++band);
    CPLStringList options;
    Add(options, {"-of", "Zarr", "-b", CPLSPrintf("%d", band), "-co", CPLSPrintf("ARRAY_NAME=%s", array.c_str())});
    if (band > 1) Add(options, {"-co", "APPEND_SUBDATASET=YES"});
    for (const std::string& option : m_creation) Add(options, {"-co", option.c_str()});
    const GDALDatasetH written = TranslateWith(options, CheckedPath(m_staging->File()), *m_plain);
    if (!written) Fail();
    GDALClose(written);
    CPLSetXMLValue(source, "SourceFilename", array.c_str());
    CPLSetXMLValue(source, "SourceFilename.#relativeToVRT", "1");
    CPLSetXMLValue(source, "SourceBand", "1");
  }
  if (!CPLSerializeXMLTreeToFile(xml.get(), CheckedPath(m_staging->File() / bandListName).c_str()) || HasGdalError())
    Fail();
  m_plain.Close();
  fs::remove(m_raw);
  fs::remove(m_raw += ".aux.xml");
  return true;
}

// Libraries below some drivers open files on their own.
bool RasterWriter::IsChecked() const {
  return GetGDALDriverManager()->GetDriverByName(m_driver.c_str())->GetMetadataItem(GDAL_DCAP_VIRTUALIO) &&
         m_driver != "netCDF";
}

std::string RasterWriter::MadeFile() const {
  const std::string file = m_staging->File();
  return IsChecked() ? CheckedPath(file) : file;
}

// Whether readers see the plain pixels in the finished file. Some formats round or cut off numbers, show gaps as data,
// or take a number for missing that nobody has stated.
bool RasterWriter::KeepsPixels() const {
  if (KeepsAll(m_driver)) return true;
  const auto compare = [&] {
    const HRESULT result = HaveSamePixels(FromFileName(m_raw.string()), FromFileName(m_staging->File().string()));
    if (Failed(result)) throw ResultError(result);
    return result;
  };
  HRESULT result = compare();
  if (result != S_OK) result = compare();  // some drivers say nothing when they lack memory for a moment
  return result == S_OK;
}

// The plain pixels into the format asked for.
void RasterWriter::Translate(const CPLStringList& options) {
  const std::string made = MadeFile();
  ForgetGdalError();
  const GDALDatasetH written = TranslateWith(options, made, *m_plain);
  if (!written) Fail();
  if (const int kept = GDALGetRasterCount(written); !IsPicture(m_driver) && kept < m_plain->GetRasterCount()) {
    GDALClose(written);
    throw ResultError(ChainError(E_NOTIMPL, FromUtf8(m_target.filename().string()), {},
                                 FormatString(u"The format keeps only %d of the %d bands. ExtractBand chooses one.",
                                              kept, m_plain->GetRasterCount())));
  }
  if (!IsPicture(m_driver)) {
    CopyKeyProperties(*m_plain, *GDALDataset::FromHandle(written));
    StateStatistics(*GDALDataset::FromHandle(written));
    KeepTables(*GDALDataset::FromHandle(written));
  }
  // A picture in grey may still show codes.
  if (m_driver == "PNG" && NotedKind(*m_plain) == NumberKind::Codes && GDALGetRasterCount(written) < 3 &&
      !GDALGetRasterColorTable(GDALGetRasterBand(written, 1)))
    NoteKind(NumberKind::Codes, rstU8, *GDALDataset::FromHandle(written), 0);
  GDALClose(written);
  if (HasGdalError() || (!IsChecked() && !HasWholeNotes(made))) Fail();
}

bool RasterWriter::Convert() {
  m_plain.Reopen();
  if (m_driver == "Zarr") return ConvertToChunks();
  if (m_colormap) WriteColormap(*m_colormap, *m_plain->GetRasterBand(1));  // TIFF has no transparent ones
  CPLStringList options;
  Add(options, {"-of", m_driver.c_str()});
  for (const std::string& option : m_creation) Add(options, {"-co", option.c_str()});
  const CPLConfigOptionSetter internal("GDAL_TIFF_INTERNAL_MASK", "YES", false);
  if (IsPicture(m_driver)) ShowAsPicture(options);
  else if (m_driver == "JP2OpenJPEG") Add(options, {"-co", "QUALITY=100", "-co", "REVERSIBLE=YES"});  // exact values
  else if (m_driver == "GPKG") KeepInGeoPackage(options);
  // A picture is one file, without a side file that tells its place on the map.
  const CPLConfigOptionSetter sideFiles("GDAL_PAM_ENABLED", IsPicture(m_driver) ? "NO" : "YES", false);
  Translate(options);
  if (!IsPicture(m_driver) && !KeepsPixels()) {
    if (!m_validity.ChooseNumber(m_plain, m_tallies)) return false;
    Add(options, {"-a_nodata", CPLSPrintf("%.17g", *m_validity.Number())});
    Translate(options);
    if (!KeepsPixels()) return false;
  }
  m_plain.Close();
  fs::remove(m_raw);
  fs::remove(m_raw += ".aux.xml");  // some drivers leave what they found out
  return true;
}

}  // namespace tovi
