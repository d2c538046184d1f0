#include "platform/host/stored/Cameras.h"

#include <fstream>

#include "platform/host/gdal/Items.h"
#include "platform/host/gdal/TiffTags.h"
#include "platform/host/products/CameraFacts.h"
#include "platform/host/rasters/MemoryDataset.h"
#include "platform/host/stored/HandlePool.h"
#include "platform/runtime/Files.h"

namespace tovi {
// Tags of TIFF files.
constexpr std::uint16_t modelTag = 272, blackLevelTag = 50714;

// Whether a JPEG file has thermal data, which one maker's cameras store in their own kind of segment. Ordinary pictures
// of these cameras have no such segment.
static bool HasThermalSegment(const String& path) {
  constexpr unsigned char thermal = 0xE3, pixels = 0xDA, marker = 0xFF;
  std::ifstream file(ToNative(path), std::ios::binary);
  file.seekg(2);               // behind the marker at the start of the file
  unsigned char head[4] = {};  // marker, kind and length
  while (file.read(reinterpret_cast<char*>(head), sizeof head) && head[0] == marker && head[1] != pixels) {
    if (head[1] == thermal) return true;
    const int length = head[2] << 8 | head[3];
    if (length < 2) return false;
    file.seekg(length - 2, std::ios::cur);  // the length includes its own two bytes
  }
  return false;
}

// "(0.0018)" is 0.0018.
static std::string WithoutBrackets(std::string text) {
  std::erase_if(text, [](char c) { return c == '(' || c == ')'; });
  return text;
}

static bool Holds(const std::string& text, TextView part) {
  return MakeLower(FromUtf8(text)).find(MakeLower(String(part))) != String::npos;
}

// Returns the unit of the downwelling light sensor's values. Newer sensors use hundredths of the older unit. Some of
// them declare this; the others are recognised by their irradiance on level ground, which older sensors do not measure.
static double UnitOfIrradiance(const pugi::xml_document& xmp) {
  if (double stated = 0; ParseNumber(FromUtf8(ValueOfXmp(xmp, "IrradianceScaleToSIUnits")), stated) && stated > 0)
    return stated;
  return ValueOfXmp(xmp, "HorizontalIrradiance").empty() ? 1 : 0.01;
}

// Returns the name of the method that converts the image's values; empty if unknown.
static String ModelOf(const std::string& camera, const std::string& maker, bool hasPlanckConstants,
                      const String& path) {
  for (const char16_t* const name : {u"RedEdge", u"Altum", u"WIRIS"})
    if (Holds(camera, name)) return name;
  if (hasPlanckConstants) return u"RJPEG";
  return Holds(maker, u"DJI") && HasThermalSegment(path) ? u"DIRP" : u"";
}

HRESULT CameraUtil::QueryRadiometricProps(const BasicRasterDataset& dataset, ComPtr<IPropertySet>& out) {
  out = nullptr;
  const String path = dataset.About().path;
  if (!FileExists(path) || IsFolder(path)) return S_FALSE;
  const GdalUse gdal;
  const Handle image(GDALDataset::Open(ToNative(path).c_str(), GDAL_OF_RASTER));
  if (!image) return S_FALSE;
  const TiffTags tags(ToNative(path));
  const pugi::xml_document xmp = XmpOf(*image);

  const auto properties = MakePropertySet();
  const auto put = [&](const char16_t* name, const std::string& text) {
    if (!text.empty()) properties->SetProperty(name, Variant(FromUtf8(text)));
  };
  const auto putNumber = [&](const char16_t* name, const std::string& text) {
    if (double number = 0; ParseNumber(FromUtf8(WithoutBrackets(text)), number))
      properties->SetProperty(name, Variant(number));
  };
  const std::string planck = TextOfItem(*image, "PlanckR1", "FLIR");
  std::string camera = tags.Text(modelTag);
  for (const auto& [name, domain] : {std::pair("EXIF_Model", static_cast<const char*>(nullptr)),
                                     std::pair("EXIF_Model", "EXIF"), std::pair("CameraModel", "FLIR")})
    if (camera.empty()) camera = TextOfItem(*image, name, domain);
  const String model = ModelOf(camera, TextOfItem(*image, "EXIF_Make"), !planck.empty(), path);
  // Even if the camera model is unknown, the image may contain calibration values that users need.
  if (model.empty() && ValueOfXmp(xmp, "RadiometricCalibration").empty()) return S_FALSE;
  if (!model.empty()) properties->SetProperty(u"Model", Variant(model));
  properties->SetProperty(u"FilePath", Variant(FullPath(path)));
  properties->SetProperty(u"ImageWidth", Variant(image->GetRasterXSize()));
  properties->SetProperty(u"ImageHeight", Variant(image->GetRasterYSize()));
  if (GDALRasterBand* const band = image->GetRasterCount() > 0 ? image->GetRasterBand(1) : nullptr)
    properties->SetProperty(u"BitsPerSample", Variant(GDALGetDataTypeSizeBits(band->GetRasterDataType())));

  for (const char* const domain : {static_cast<const char*>(nullptr), "EXIF"}) {
    putNumber(u"ISOSpeed", TextOfItem(*image, "EXIF_ISOSpeedRatings", domain));
    putNumber(u"ISOSpeed", TextOfItem(*image, "EXIF_ISOSpeed", domain));
    putNumber(u"ExposureTime", TextOfItem(*image, "EXIF_ExposureTime", domain));
  }
  put(u"BlackLevel", tags.WholeNumbers(blackLevelTag));
  for (const char16_t* const name : {u"RadiometricCalibration", u"VignettingCenter", u"VignettingPolynomial",
                                     u"VignettingPolynomial2DName", u"VignettingPolynomial2D"})
    put(name, ValueOfXmp(xmp, ToUtf8(name)));
  put(u"XMP:Camera:BandName", ValueOfXmp(xmp, "BandName"));
  // Prefers the irradiance on level ground, because the sensor tilts with the aircraft.
  for (const char* const name : {"HorizontalIrradiance", "SpectralIrradiance"}) {
    double irradiance = 0;
    if (!ParseNumber(FromUtf8(ValueOfXmp(xmp, name)), irradiance)) continue;
    properties->SetProperty(u"DLSSpectralIrradiance", Variant(irradiance * UnitOfIrradiance(xmp)));
    if (irradiance > 0) break;
  }
  putNumber(u"PanelReflectanceFactor", ValueOfXmp(xmp, "PanelReflectanceFactor"));
  for (const char16_t* const name :
       {u"Emissivity", u"ReflectedApparentTemperature", u"PlanckR1", u"PlanckB", u"PlanckF", u"PlanckO", u"PlanckR2"})
    put(name, TextOfItem(*image, ToUtf8(name).c_str(), "FLIR"));
  out = properties;
  return S_OK;
}

// Counts that the camera has stored as a PNG image have swapped bytes.
ComPtr<BasicRasterDataset> ReadThermalCounts(const String& path, GDALDataset& picture) {
  char** const subdatasets = picture.GetMetadata("SUBDATASETS");
  const char* const name = CSLFetchNameValue(subdatasets, "SUBDATASET_1_NAME");
  if (!name || !std::string_view(name).ends_with("FLIR_RAW_THERMAL_IMAGE")) return nullptr;
  const Handle counts(GDALDataset::Open(name, GDAL_OF_RASTER));
  if (!counts || counts->GetRasterCount() != 1) return nullptr;
  const int columns = counts->GetRasterXSize(), rows = counts->GetRasterYSize();
  const auto block = PixelBlock::Create(columns, rows, /*bands=*/1, rstU16);
  auto* const pixels = block->Pixels<std::uint16_t>(0);
  if (counts->GetRasterBand(1)->RasterIO(GF_Read, 0, 0, columns, rows, pixels, columns, rows, GDT_UInt16, 0, 0,
                                         nullptr) != CE_None)
    return nullptr;

  const auto swapped = [](std::uint16_t value) { return static_cast<std::uint16_t>(value << 8 | value >> 8); };
  if (std::string_view(counts->GetDriver()->GetDescription()) == "PNG")
    std::transform(pixels, pixels + block->Count(), pixels, swapped);
  // The pixel centres are at x = column, y = -row.
  return MakeMemoryDataset({{-0.5, 0.5 - rows, columns - 0.5, 0.5}, columns, rows, nullptr}, block, {}, path);
}

}  // namespace tovi
