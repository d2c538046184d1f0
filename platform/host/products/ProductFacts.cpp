#include "platform/host/products/ProductFacts.h"

#include <gdal_priv.h>

#include <cmath>
#include <cstring>
#include <filesystem>
#include <fstream>
#include <map>
#include <pugixml.hpp>
#include <sstream>

#include "platform/host/products/RadarFacts.h"
#include "platform/runtime/FileNames.h"
#include "platform/runtime/Files.h"
#include "platform/vorlish/BandMeaning.h"
#include "platform/vorlish/Names.h"

namespace tovi {
namespace {

namespace fs = std::filesystem;

constexpr std::uintmax_t mostBytes = 64 << 20;  // of a document; real ones have less than one megabyte

// Adds a number that the text holds.
void PutNumber(NamedValues& values, const char16_t* name, std::string_view text, double factor = 1) {
  if (double number = 0; ParseNumber(FromUtf8(text), number)) values.Put(name, Variant(number * factor));
}

// "2019-12-01" and "15:13:51.8610990Z", or both in one text with a T between. Dates are kept to the second.
void PutDate(NamedValues& values, std::string text) {
  constexpr std::size_t secondsEnd = std::string_view("2019-12-01 15:13:51").size();
  if (const std::size_t t = text.find('T'); t != std::string::npos) text[t] = ' ';
  Variant date(FromUtf8(text.substr(0, secondsEnd)));
  if (Succeeded(date.ChangeType(VT_DATE))) values.Put(c_name_AcquisitionDate, date);
}

fs::path PathOnDisk(const String& path) { return ToNative(path); }

bool IsReadable(const fs::path& path) {
  std::error_code failure;
  return fs::is_regular_file(path, failure) && fs::file_size(path, failure) <= mostBytes && !failure;
}

// ---- Landsat: groups of "KEY = VALUE", or elements of the same names.

struct Item {
  std::string group, key, value;
};

std::vector<Item> ReadText(const fs::path& path) {
  std::vector<Item> items;
  std::ifstream file(path);
  std::string group;
  for (std::string line; std::getline(file, line);) {
    const std::size_t equal = line.find('=');
    if (equal == std::string::npos) continue;
    const auto trim = [](std::string text) {
      constexpr const char* around = " \t\r\"";
      const std::size_t first = text.find_first_not_of(around);
      return first == std::string::npos ? std::string() : text.substr(first, text.find_last_not_of(around) - first + 1);
    };
    const std::string key = trim(line.substr(0, equal)), value = trim(line.substr(equal + 1));
    if (key == "GROUP") group = value;
    else if (key != "END_GROUP") items.push_back({group, key, value});
  }
  return items;
}

std::vector<Item> ReadXml(const fs::path& path) {
  std::vector<Item> items;
  pugi::xml_document document;
  if (!document.load_file(path.c_str())) return items;
  for (const pugi::xml_node group : document.document_element())
    for (const pugi::xml_node item : group) items.push_back({group.name(), item.name(), item.child_value()});
  return items;
}

class LandsatDocument {
 public:
  explicit LandsatDocument(std::vector<Item> items) : m_items(std::move(items)) {}

  // The first value under the key, in groups whose names hold `group`.
  std::string Find(const std::string& key, std::string_view group = {}) const {
    for (const Item& item : m_items)
      if (item.key == key && item.group.find(group) != std::string::npos) return item.value;
    return {};
  }
  // What the keys call the band that the file holds, like "4" or "ST_B10"; empty when it holds something else.
  std::string BandOf(const std::string& fileName) const {
    constexpr std::string_view start = "FILE_NAME_BAND_";
    for (const Item& item : m_items)
      if (item.key.starts_with(start) && EqualNoCase(FromUtf8(item.value), FromUtf8(fileName)))
        return item.key.substr(start.size());
    return {};
  }

 private:
  std::vector<Item> m_items;
};

// The document lies beside the band and shares the beginning of its name: X_SR_B4.TIF and X_B4.TIF belong to X_MTL.txt.
std::vector<Item> FindLandsatItems(const fs::path& image) {
  std::string name = image.stem().string();
  for (std::size_t end = name.rfind('_'); end != std::string::npos && end > 0; end = name.rfind('_')) {
    name.resize(end);
    if (const fs::path text = image.parent_path() / (name + "_MTL.txt"); IsReadable(text)) return ReadText(text);
    if (const fs::path xml = image.parent_path() / (name + "_MTL.xml"); IsReadable(xml)) return ReadXml(xml);
  }
  return {};
}

NamedValues LandsatBand(const LandsatDocument& document, const std::string& band, bool isSurface) {
  NamedValues values;
  // Reflectance and temperature of the surface are finished products; their pixels are only packed.
  if (isSurface) {
    const char* const group = "LEVEL2";
    for (const char* quantity : {"REFLECTANCE", "TEMPERATURE"}) {
      PutNumber(values, c_name_ValueScale, document.Find(std::string(quantity) + "_MULT_BAND_" + band, group));
      PutNumber(values, c_name_ValueOffset, document.Find(std::string(quantity) + "_ADD_BAND_" + band, group));
    }
    return values;
  }
  const char* const group = "RADIOMETRIC_RESCALING";
  PutNumber(values, c_name_RadianceGain, document.Find("RADIANCE_MULT_BAND_" + band, group));
  PutNumber(values, c_name_RadianceBias, document.Find("RADIANCE_ADD_BAND_" + band, group));
  PutNumber(values, c_name_ReflectanceGain, document.Find("REFLECTANCE_MULT_BAND_" + band, group));
  PutNumber(values, c_name_ReflectanceBias, document.Find("REFLECTANCE_ADD_BAND_" + band, group));
  PutNumber(values, c_name_ThermalConstant_K1, document.Find("K1_CONSTANT_BAND_" + band));
  PutNumber(values, c_name_ThermalConstant_K2, document.Find("K2_CONSTANT_BAND_" + band));
  return values;
}

ProductFacts ReadLandsat(const fs::path& image) {
  const LandsatDocument document(FindLandsatItems(image));
  const std::string satellite = document.Find("SPACECRAFT_ID");
  if (satellite.empty()) return {};
  ProductFacts facts;
  facts.dataset.Put(c_name_SensorName, Variant(SensorNameOf(satellite, document.Find("SENSOR_ID") == "MSS")));
  PutDate(facts.dataset, document.Find("DATE_ACQUIRED") + " " + document.Find("SCENE_CENTER_TIME"));
  if (document.Find("CLOUD_COVER") != "-1") PutNumber(facts.dataset, c_name_CloudCover, document.Find("CLOUD_COVER"));
  PutNumber(facts.dataset, c_name_SunElevation, document.Find("SUN_ELEVATION"));
  PutNumber(facts.dataset, c_name_SunDistance, document.Find("EARTH_SUN_DISTANCE"));

  const std::string name = image.filename().string();
  const std::string band = document.BandOf(name);
  const bool isSurface = name.find("_SR_B") != std::string::npos || name.find("_ST_B") != std::string::npos;
  if (!band.empty()) facts.bands = {LandsatBand(document, band, isSurface)};
  return facts;
}

// ---- Sentinel-2: one document at the head of the product, and one for the tile.

pugi::xml_node Find(const pugi::xml_node& node, const char* name) {
  return node.find_node([name](const pugi::xml_node& each) { return std::string_view(each.name()) == name; });
}

// The band's number in lists, by what a file's name or a band calls it: "B04", "B8A" and "B4" are 3, 8 and 3.
std::string NumberOfBand(const pugi::xml_node& product, std::string name) {
  if (name.size() == 3 && name[1] == '0') name.erase(1, 1);
  const pugi::xml_node band = product.find_node([&](const pugi::xml_node& each) {
    return std::string_view(each.name()) == "Spectral_Information" && name == each.attribute("physicalBand").value();
  });
  return band.attribute("bandId").value();
}

// The element of a list for that band; its attribute is spelt in two ways.
std::string ValueForBand(const pugi::xml_node& product, const char* name, const std::string& number) {
  return product
      .find_node([&](const pugi::xml_node& each) {
        return std::string_view(each.name()) == name &&
               (number == each.attribute("bandId").value() || number == each.attribute("band_id").value());
      })
      .child_value();
}

NamedValues SentinelBand(const pugi::xml_node& product, const std::string& number) {
  NamedValues values;
  PutNumber(values, c_name_SolarIrradiance, ValueForBand(product, "SOLAR_IRRADIANCE", number));
  for (const char* offset : {"BOA_ADD_OFFSET", "RADIO_ADD_OFFSET"})
    if (std::int32_t whole = 0; To(Variant(FromUtf8(ValueForBand(product, offset, number))), whole))
      values.Put(c_name_BOA_Add_Offset, Variant(whole));
  const pugi::xml_node band = product.find_node([&](const pugi::xml_node& each) {
    return std::string_view(each.name()) == "Spectral_Information" && number == each.attribute("bandId").value();
  });
  const pugi::xml_node light = band.child("Wavelength");
  PutNumber(values, c_name_WavelengthMin, light.child("MIN").child_value());
  PutNumber(values, c_name_WavelengthMax, light.child("MAX").child_value());
  PutNumber(values, c_name_Wavelength, light.child("CENTRAL").child_value());
  return values;
}

// The document at the head of the product: the image is that file or lies some folders below it.
fs::path FindSentinelProduct(const fs::path& image) {
  constexpr int deepest = 5;
  fs::path folder = image.parent_path();
  for (int i = 0; i < deepest && !folder.empty(); ++i, folder = folder.parent_path())
    for (const char* name : {"MTD_MSIL1C.xml", "MTD_MSIL2A.xml"})
      if (IsReadable(folder / name)) return folder / name;
  return {};
}

// The sun stands for the tile, whose document is the only one of its name in a product of one tile.
void PutSunElevation(const fs::path& product, const fs::path& image, NamedValues& values) {
  std::vector<fs::path> places;
  for (fs::path folder = image.parent_path(); folder != product.parent_path() && folder.has_relative_path();
       folder = folder.parent_path())
    places.push_back(folder / "MTD_TL.xml");
  std::error_code failure;
  for (const auto& tile : fs::directory_iterator(product.parent_path() / "GRANULE", failure))
    places.push_back(tile.path() / "MTD_TL.xml");
  for (const fs::path& place : places) {
    pugi::xml_document tile;
    if (!IsReadable(place) || !tile.load_file(place.c_str())) continue;
    double zenith = 0;
    if (!ParseNumber(FromUtf8(Find(tile, "Mean_Sun_Angle").child("ZENITH_ANGLE").child_value()), zenith)) continue;
    values.Put(c_name_SunElevation, Variant(90 - zenith));
    return;
  }
}

ProductFacts ReadSentinel(GDALDataset& dataset, const fs::path& image) {
  const fs::path path = FindSentinelProduct(image);
  pugi::xml_document product;
  if (path.empty() || !product.load_file(path.c_str())) return {};
  ProductFacts facts;
  NamedValues& values = facts.dataset;
  values.Put(c_name_SensorName, Variant(FromUtf8(Find(product, "SPACECRAFT_NAME").child_value())));
  PutDate(values, Find(product, "PRODUCT_START_TIME").child_value());
  PutNumber(values, c_name_CloudCover, Find(product, "Cloud_Coverage_Assessment").child_value());
  for (const char* scale : {"QUANTIFICATION_VALUE", "BOA_QUANTIFICATION_VALUE"})
    PutNumber(values, c_name_BOA_Quantification_Value, Find(product, scale).child_value());
  // What is stated is the factor for the light, which falls with the square of the distance.
  if (double factor = 0; ParseNumber(FromUtf8(Find(product, "U").child_value()), factor) && factor > 0)
    values.Put(c_name_SunDistance, Variant(1 / std::sqrt(factor)));
  PutSunElevation(path, image, values);

  // GDAL tells a band's name when it opens the whole product. Otherwise the file is a band: T46RER_20210908_B04_10m.
  std::vector<std::string> names;
  for (GDALRasterBand* band : dataset.GetBands()) {
    const char* const name = band->GetMetadataItem("BANDNAME");
    names.emplace_back(name ? name : "");
  }
  std::istringstream parts(image.stem().string());
  for (std::string part; names.size() == 1 && names[0].empty() && std::getline(parts, part, '_');)
    if (part.size() == 3 && part[0] == 'B' && !NumberOfBand(product, part).empty()) names[0] = part;
  for (const std::string& name : names) {
    const std::string number = NumberOfBand(product, name);
    facts.bands.push_back(number.empty() ? NamedValues() : SentinelBand(product, number));
  }
  return facts;
}

ProductFacts ReadImage(GDALDataset& dataset, const fs::path& image) {
  ProductFacts facts = ReadLandsat(image);
  return facts.dataset.Count() > 0 ? facts : ReadSentinel(dataset, image);
}

// ---- A virtual raster whose bands are the bands of a product's images

void KeepCommon(NamedValues& values, const NamedValues& others) {
  std::vector<String> different;
  for (const auto& [name, value] : values)
    if (const Variant* const other = others.Find(name); !other || !IsEqual(value, *other)) different.push_back(name);
  for (const String& name : different) values.Remove(name);
}

// Null for a band that several images make up, or whose numbers are no longer the image's.
pugi::xml_node OnlySource(GDALRasterBand& band, pugi::xml_document& document) {
  char** const sources = band.GetMetadata("vrt_sources");
  const char* const text = CSLCount(sources) == 1 ? std::strchr(*sources, '=') : nullptr;
  if (!text || !document.load_string(text + 1)) return {};
  const pugi::xml_node source = document.first_child();
  for (const char* const change : {"ScaleRatio", "Exponent", "LUT", "Kernel"})
    if (source.child(change)) return {};
  return source;
}

ProductFacts ReadStack(GDALDataset& stack, const fs::path& path) {
  ProductFacts facts;
  for (GDALRasterBand* const band : stack.GetBands()) {
    NamedValues& ofBand = facts.bands.emplace_back();
    pugi::xml_document document;
    const pugi::xml_node source = OnlySource(*band, document), file = source.child("SourceFilename");
    fs::path image = file.child_value();
    if (image.empty()) continue;
    if (file.attribute("relativeToVRT").as_bool()) image = path.parent_path() / image;
    const std::unique_ptr<GDALDataset, decltype(&GDALClose)> dataset(GDALDataset::Open(image.c_str(), GDAL_OF_RASTER),
                                                                     GDALClose);
    const ProductFacts own = dataset ? ReadImage(*dataset, image) : ProductFacts();
    if (own.dataset.Count() == 0) continue;
    const std::size_t index = source.child("SourceBand").text().as_uint(1) - 1;
    if (index < own.bands.size()) ofBand = own.bands[index];
    if (facts.dataset.Count() == 0) facts.dataset = own.dataset;
    else KeepCommon(facts.dataset, own.dataset);
  }
  return facts;
}

}  // namespace

String SensorNameOf(std::string_view satellite, bool isMultispectralScanner) {
  if (satellite == "LANDSAT_7") return u"Landsat-7-ETM+";
  if (satellite == "WV02") return c_SensorName_WorldView_2;
  if (satellite != "LANDSAT_5" && satellite != "LANDSAT_4") return FromUtf8(satellite);
  return isMultispectralScanner ? u"Landsat-5-MSS" : u"Landsat-5-TM";
}

Variant LateValues::Find(TextView name) const {
  for (Entry& entry : m_entries) {
    if (!EqualNoCase(entry.name, name)) continue;
    std::call_once(entry.once, [&] {
      entry.value = entry.read();
      entry.read = nullptr;  // with the document that it may hold
    });
    return entry.value;
  }
  return {};
}

std::vector<String> LateValues::Names() const {
  std::vector<String> names;
  for (const Entry& entry : m_entries) names.push_back(entry.name);
  return names;
}

ProductFacts ReadProductFacts(GDALDataset& dataset, const String& path) {
  if (ProductFacts radar; ReadRadarFacts(dataset, radar)) return radar;
  // A path into a product, like SENTINEL2_L1C:/data/MTD_MSIL1C.xml:10m:EPSG_32646, leads through GDAL's list of files.
  fs::path image = PathOnDisk(path);
  if (!IsReadable(image)) {
    char** const files = dataset.GetFileList();
    image = files && *files ? *files : "";
    CSLDestroy(files);
  }
  if (image.empty()) return {};
  const bool isVirtual = dataset.GetDriver() && std::string_view(dataset.GetDriver()->GetDescription()) == "VRT";
  return isVirtual ? ReadStack(dataset, image) : ReadImage(dataset, image);
}

}  // namespace tovi
