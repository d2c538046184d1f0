// From the writer's plain pixels to the many formats that GDAL knows.
#include <cpl_conv.h>
#include <gdal_priv.h>
#include <gdal_utils.h>

#include "platform/host/gdal/CheckedFiles.h"
#include "platform/host/gdal/GdalSetup.h"
#include "platform/host/stored/KeyProperties.h"
#include "platform/pelmora/writing/RasterWriter.h"

namespace tovi {
namespace {

namespace fs = std::filesystem;

void Add(CPLStringList& options, std::initializer_list<const char*> words) {
  for (const char* word : words) options.AddString(word);
}
void AddAlpha(CPLStringList& options, int band) {
  Add(options, {"-b", "mask", CPLSPrintf("-colorinterp_%d", band), "alpha"});
}

bool Writes(GDALDriver* driver) {
  return driver && driver != GetGDALDriverManager()->GetDriverByName("VRT") &&  // refers to pixels and has none
         driver->GetMetadataItem(GDAL_DCAP_RASTER) &&
         (driver->GetMetadataItem(GDAL_DCAP_CREATE) || driver->GetMetadataItem(GDAL_DCAP_CREATECOPY));
}

bool HasAlpha(const std::string& driver) { return driver == "PNG" || driver == "WEBP"; }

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

bool RasterWriter::IsPicture() const {
  return HasAlpha(m_driver) || m_driver == "JPEG" || m_driver == "GIF" || m_driver == "BMP";
}

// The plain pixels as red, green and blue.
void RasterWriter::ShowColours() {
  const char* const words[] = {"-of",   "VRT",  "-ot",       "Byte", "-expand", "rgb",
                               "-mask", "mask", "-a_nodata", "none", nullptr};
  GDALTranslateOptions* parsed = GDALTranslateOptionsNew(const_cast<char**>(words), nullptr);
  const GDALDatasetH shown = GDALTranslate("", GDALDataset::ToHandle(m_dataset.get()), parsed, nullptr);
  GDALTranslateOptionsFree(parsed);
  if (!shown) Fail();
  m_dataset.release()->ReleaseRef();  // the new one refers to it
  m_dataset.reset(GDALDataset::FromHandle(shown));
}

// Pictures hold bytes, so other data are scaled to their range; they show the first three bands, or the first one in
// grey.
void RasterWriter::ShowAsPicture(CPLStringList& options) {
  Add(options, {"-ot", "Byte"});
  // Pictures have a colour table for bytes without a mask, some not even then.
  if (m_colormap && m_driver != "GIF" && (m_type > rstU8 || m_anyInvalid || m_driver == "JPEG" || m_driver == "WEBP"))
    ShowColours();
  const bool colours = m_dataset->GetRasterCount() >= 3 && m_driver != "GIF";
  const int shown = colours || m_driver == "WEBP" ? 3 : 1;  // WEBP has no grey
  for (int out = 1; out <= shown; ++out) {
    const int band = colours ? out : 1;
    Add(options, {"-b", CPLSPrintf("%d", band)});
    // GDAL on its own would take the range of a sample, which misses what is small and far out.
    if (double range[2];
        m_type > rstU8 && !m_colormap && m_dataset->GetRasterBand(band)->ComputeRasterMinMax(FALSE, range) == CE_None)
      Add(options,
          {CPLSPrintf("-scale_%d", out), CPLSPrintf("%.17g", range[0]), CPLSPrintf("%.17g", range[1]), "0", "255"});
  }
  if ((m_anyInvalid || m_hasAlpha) && HasAlpha(m_driver)) AddAlpha(options, shown + 1);
  Add(options, {"-mask", "none", "-a_nodata", "none"});
}

void RasterWriter::KeepInGeoPackage(CPLStringList& options) const {
  if (m_type <= rstU8) Add(options, {"-co", "TILE_FORMAT=PNG"});  // JPEG would change values
  if (HasMask()) Add(options, {"-mask", "none"});                 // the format has alpha for grey and colours
  if (const int count = m_dataset->GetRasterCount();
      HasMask() && m_type > rstU1 && m_type <= rstU8 && !m_colormap && (count == 1 || count == 3)) {
    for (int band = 1; band <= count; ++band) Add(options, {"-b", CPLSPrintf("%d", band)});
    AddAlpha(options, count + 1);
  }
}

// From the plain pixels to the format asked for.
bool RasterWriter::Convert() {
  m_dataset.reset(GDALDataset::Open(m_raw.c_str(), GDAL_OF_RASTER));
  if (!m_dataset) Fail();
  if (m_colormap) WriteColormap(*m_colormap, *m_dataset->GetRasterBand(1));  // TIFF has no transparent ones
  CPLStringList options;
  Add(options, {"-of", m_driver.c_str()});
  if (IsPicture()) ShowAsPicture(options);
  else if (m_driver == "JP2OpenJPEG") Add(options, {"-co", "QUALITY=100", "-co", "REVERSIBLE=YES"});  // exact values
  else if (m_driver == "GPKG") KeepInGeoPackage(options);
  // A picture is one file, without a side file that tells its place on the map.
  const CPLConfigOptionSetter sideFiles("GDAL_PAM_ENABLED", IsPicture() ? "NO" : "YES", false);
  GDALTranslateOptions* parsed = GDALTranslateOptionsNew(options.List(), nullptr);
  // Libraries below some drivers open files on their own.
  std::string made = m_staging->File();
  GDALDriver* driver = GetGDALDriverManager()->GetDriverByName(m_driver.c_str());
  if (driver->GetMetadataItem(GDAL_DCAP_VIRTUALIO) && m_driver != "netCDF") made = CheckedPath(made);
  ForgetGdalError();
  int usage = FALSE;
  const GDALDatasetH written = GDALTranslate(made.c_str(), GDALDataset::ToHandle(m_dataset.get()), parsed, &usage);
  GDALTranslateOptionsFree(parsed);
  if (!written) Fail();
  if (!IsPicture()) {
    CopyKeyProperties(*m_dataset, *GDALDataset::FromHandle(written));
    KeepHistograms(*GDALDataset::FromHandle(written));
  }
  // Formats without masks would show invalid pixels as data.
  const bool keepsMask = IsPicture() || !HasMask() || GDALGetMaskFlags(GDALGetRasterBand(written, 1)) != GMF_ALL_VALID;
  GDALClose(written);
  if (HasGdalError()) Fail();
  m_dataset.reset();
  fs::remove(m_raw);
  fs::remove(m_raw += ".aux.xml");  // some drivers leave what they found out
  return keepsMask;
}

}  // namespace tovi
