#include "platform/toolkit/writing/FileFormat.h"

#include <gdal_priv.h>

#include "platform/host/gdal/GdalSetup.h"
#include "platform/toolkit/kernels/BandMatching.h"
#include "platform/toolkit/writing/PlainPixels.h"

namespace tovi {

static bool Writes(GDALDriver* driver) {
  // A VRT file refers to pixels, but does not contain them.
  return driver && driver != GetGDALDriverManager()->GetDriverByName("VRT") &&
         driver->GetMetadataItem(GDAL_DCAP_RASTER) &&
         (driver->GetMetadataItem(GDAL_DCAP_CREATE) || driver->GetMetadataItem(GDAL_DCAP_CREATECOPY));
}

static std::string DriverNamed(TextView format) {
  const std::string name = EqualNoCase(format, u"TIFF")            ? "GTiff"
                           : EqualNoCase(format, u"IMAGINE Image") ? "HFA"
                           : EqualNoCase(format, u"ZRF")           ? "Zarr"
                                                                   : ToUtf8(format);
  GDALDriver* driver = GetGDALDriverManager()->GetDriverByName(name.c_str());
  return Writes(driver) ? driver->GetDescription() : "";
}

static std::string DriverForExtension(std::string extension) {
  if (!extension.empty()) extension.erase(0, 1);
  GDALDriverManager* const drivers = GetGDALDriverManager();
  for (int i = 0; i < drivers->GetDriverCount() && !extension.empty(); ++i) {
    GDALDriver* driver = drivers->GetDriver(i);
    const char* known = driver->GetMetadataItem(GDAL_DMD_EXTENSIONS);
    const CPLStringList extensions(CSLTokenizeString(known ? known : ""), TRUE);
    if (Writes(driver) && extensions.FindString(extension.c_str()) >= 0) return driver->GetDescription();
  }
  return {};
}

FileFormat::FileFormat(TextView name, const std::filesystem::path& target) {
  const GdalUse gdal;
  m_driver = name.empty() ? DriverForExtension(target.extension().string()) : DriverNamed(name);
}

bool FileFormat::IsPictureOfMap() const { return Is("MBTiles") || Is("KMLSUPEROVERLAY") || Is("PDF"); }

bool FileFormat::HasAlpha() const { return Is("PNG") || Is("WEBP") || IsPictureOfMap(); }

bool FileFormat::IsPicture() const { return HasAlpha() || Is("JPEG") || Is("GIF") || Is("BMP"); }

bool FileFormat::StoresNumbersAsText() const { return Is("AAIGrid") || Is("GSAG") || Is("XYZ") || Is("ZMap"); }

bool FileFormat::SupportsNaN() const { return !StoresNumbersAsText() && !Is("HF2") && !Is("GPKG"); }

bool FileFormat::HasHeaderInText() const { return Is("ERS") || Is("SAGA") || Is("EHdr"); }

bool FileFormat::SupportsSignedBytes() const {
  GDALDriver* const driver = GetGDALDriverManager()->GetDriverByName(m_driver.c_str());
  const char* const options = driver ? driver->GetMetadataItem(GDAL_DMD_CREATIONOPTIONLIST) : nullptr;
  return options && std::string_view(options).find("SIGNEDBYTE") != std::string_view::npos;
}

bool FileFormat::SupportsColormap(rstPixelType type) const { return IsPicture() ? IsReal(type) : type <= rstU16; }

StorageOptions::StorageOptions(const Raster& raster, rstPixelType type, const FileFormat& format, bool hasColormap,
                               const SaveOptions& options)
    : forPlainFile(PlainPixels::UsualOptions()),
      isJpeg(options.compression == Compression::Jpeg && format.Is("GTiff") && type == rstU8 && !hasColormap) {
  // By default, GDAL marks any three bands of bytes as red, green and blue, and functions would use these colours.
  const auto shows = [&](std::int32_t band, TextView colour) { return raster.FactsOf(band).colour == colour; };
  const auto areColours = [&] {
    return (shows(0, u"Red") && shows(1, u"Green") && shows(2, u"Blue")) ||
           FindBands(raster, {u"Red", u"Green", u"Blue"}) == std::vector{0, 1, 2};
  };
  if (raster.BandCount() >= 3 && !hasColormap)
    forPlainFile.SetNameValue("PHOTOMETRIC", areColours() ? "RGB" : "MINISBLACK");
  if (type == rstS8) forPlainFile.SetNameValue("PIXELTYPE", "SIGNEDBYTE");
  // In a file of 1 bit, GDAL replaces the colours of a picture by black and white.
  if (type < rstU8 && !format.IsPicture())
    forPlainFile.SetNameValue("NBITS", type == rstU1 ? "1" : type == rstU2 ? "2" : "4");
  const bool compresses = options.compression != Compression::None;
  if (compresses && format.Is("HFA")) forConvertedFile.SetNameValue("COMPRESSED", "YES");
  if (compresses && format.Is("Zarr")) forConvertedFile.SetNameValue("COMPRESS", "ZLIB");
  // The format's default compression only supports 8 and 16 bits.
  if (format.Is("MRF") && (compresses || PixelSize(type) > 2)) forConvertedFile.SetNameValue("COMPRESS", "DEFLATE");
  if (!format.Is("GTiff")) return;

  constexpr std::int32_t usual = PlainPixels::tileSize;
  const auto [width, height] = options.tiles.value_or(TileSize{usual, usual});
  if (width != usual || height != usual) {
    forConvertedFile = forPlainFile;
    if (!isJpeg && FindOpacity(raster) == raster.BandCount() - 1) forConvertedFile.SetNameValue("ALPHA", "YES");
    // A width of 0 means strips.
    forConvertedFile.SetNameValue("TILED", width > 0 ? "YES" : "NO");
    if (width > 0) forConvertedFile.SetNameValue("BLOCKXSIZE", CPLSPrintf("%d", width));
    forConvertedFile.SetNameValue("BLOCKYSIZE", CPLSPrintf("%d", height));
  }
  CPLStringList& finalOptions = forConvertedFile.empty() ? forPlainFile : forConvertedFile;
  if (isJpeg) {
    finalOptions.SetNameValue("COMPRESS", "JPEG");
    finalOptions.SetNameValue("JPEG_QUALITY", CPLSPrintf("%d", std::clamp(options.quality, 1, 100)));
  } else if (compresses && !IsComplex(type)) {
    finalOptions.SetNameValue("COMPRESS", "DEFLATE");
    finalOptions.SetNameValue("PREDICTOR", IsFloating(type) ? "3" : type < rstU8 ? "1" : "2");  // 1 is none
  }
}

}  // namespace tovi
