// Sentinel-2 products: folders with one document at their head, and for each tile another one beside its images. Users
// open the product, a band alone, or a band inside an archive.
#include <cpl_string.h>
#include <cpl_vsi.h>
#include <gdal_priv.h>

#include <cmath>

#include "platform/host/products/OpticalFacts.h"
#include "platform/host/products/ProductDocument.h"
#include "platform/vorlish/BandMeaning.h"
#include "platform/vorlish/Names.h"

namespace tovi {
namespace {

constexpr std::pair<std::string_view, const char16_t*> bandNames[] = {
    {"B1", u"CoastalAerosol"},
    {"B2", c_band_Blue},
    {"B3", c_band_Green},
    {"B4", c_band_Red},
    {"B5", u"RedEdge_1"},
    {"B6", u"RedEdge_2"},
    {"B7", u"RedEdge_3"},
    {"B8", c_band_NearInfrared},
    {"B8A", u"NarrowNearInfrared"},
    {"B9", u"WaterVapour"},
    {"B10", u"Cirrus"},
    {"B11", c_band_ShortWaveInfrared_1},
    {"B12", c_band_ShortWaveInfrared_2},
};

pugi::xml_node Find(const pugi::xml_node& node, const char* name) {
  return node.find_node([name](const pugi::xml_node& each) { return std::string_view(each.name()) == name; });
}

// What the product tells about the light of a band, by what a file's name or GDAL calls it: "B04", "B8A" or "B4".
pugi::xml_node SpectrumOf(const pugi::xml_node& product, std::string name) {
  if (name.size() == 3 && name[1] == '0') name.erase(1, 1);
  return product.find_node([&](const pugi::xml_node& each) {
    return std::string_view(each.name()) == "Spectral_Information" && name == each.attribute("physicalBand").value();
  });
}

// The element of a list for the band of that number; its attribute is spelt in two ways.
std::string ValueForBand(const pugi::xml_node& product, const char* name, const std::string& number) {
  return product
      .find_node([&](const pugi::xml_node& each) {
        return std::string_view(each.name()) == name &&
               (number == each.attribute("bandId").value() || number == each.attribute("band_id").value());
      })
      .child_value();
}

NamedValues FactsOfBand(const pugi::xml_node& product, const std::string& called) {
  NamedValues values;
  const pugi::xml_node spectrum = SpectrumOf(product, called);
  if (!spectrum) return values;
  const std::string_view physical = spectrum.attribute("physicalBand").value();
  for (const auto& [band, name] : bandNames)
    if (band == physical) values.Put(c_name_BandName, Variant(name));
  values.Put(c_name_ProductBand, Variant(FromUtf8(physical)));
  const pugi::xml_node light = spectrum.child("Wavelength");
  PutNumber(values, c_name_WavelengthMin, light.child("MIN").child_value());
  PutNumber(values, c_name_WavelengthMax, light.child("MAX").child_value());
  PutNumber(values, c_name_Wavelength, light.child("CENTRAL").child_value());

  const std::string number = spectrum.attribute("bandId").value();
  PutNumber(values, c_name_SolarIrradiance, ValueForBand(product, "SOLAR_IRRADIANCE", number));
  std::int32_t offset = 0;
  for (const char* name : {"BOA_ADD_OFFSET", "RADIO_ADD_OFFSET"})
    if (To(Variant(FromUtf8(ValueForBand(product, name, number))), offset))
      values.Put(c_name_BOA_Add_Offset, Variant(offset));
  for (const char* name : {"QUANTIFICATION_VALUE", "BOA_QUANTIFICATION_VALUE"}) {
    double steps = 0;  // of a reflectance of 1
    if (!ParseNumber(FromUtf8(Find(product, name).child_value()), steps) || !(steps > 0)) continue;
    values.Put(c_name_ValueScale, Variant(1 / steps));
    values.Put(c_name_ValueOffset, Variant(offset / steps));
  }
  return values;
}

// The document at the head of the product: the image is that file or lies some folders below it.
std::string FindProduct(const std::string& image) {
  constexpr int deepest = 5;
  std::string folder = FolderOf(image);
  for (int i = 0; i < deepest && !folder.empty(); ++i, folder = FolderOf(folder))
    for (const char* name : {"/MTD_MSIL1C.xml", "/MTD_MSIL2A.xml"})
      if (const std::string path = folder + name; IsDocument(path)) return path;
  return {};
}

// The sun stands for the tile, whose document is the only one of its name in a product of one tile.
void PutSunElevation(const std::string& head, const std::string& image, NamedValues& values) {
  const std::string tileDocument = "/MTD_TL.xml", tiles = head + "/GRANULE";
  std::vector<std::string> places;
  for (std::string folder = FolderOf(image); folder.size() > head.size(); folder = FolderOf(folder))
    places.push_back(folder + tileDocument);
  const CPLStringList names(VSIReadDir(tiles.c_str()));
  for (int i = 0; i < names.size(); ++i) places.push_back(tiles + "/" + names[i] + tileDocument);
  for (const std::string& place : places) {
    if (!IsDocument(place)) continue;
    const ProductDocument tile(place);
    double zenith = 0;
    if (!ParseNumber(FromUtf8(Find(tile.Root(), "Mean_Sun_Angle").child("ZENITH_ANGLE").child_value()), zenith))
      continue;
    values.Put(c_name_SunElevation, Variant(90 - zenith));
    return;
  }
}

NamedValues FactsOfProduct(const pugi::xml_node& product) {
  NamedValues values;
  values.Put(c_name_SensorName, Variant(FromUtf8(Find(product, "SPACECRAFT_NAME").child_value())));
  PutDate(values, Find(product, "PRODUCT_START_TIME").child_value());
  PutNumber(values, c_name_CloudCover, Find(product, "Cloud_Coverage_Assessment").child_value());
  for (const char* scale : {"QUANTIFICATION_VALUE", "BOA_QUANTIFICATION_VALUE"})
    PutNumber(values, c_name_BOA_Quantification_Value, Find(product, scale).child_value());
  // What is stated is the factor for the light, which falls with the square of the distance.
  if (double factor = 0; ParseNumber(FromUtf8(Find(product, "U").child_value()), factor) && factor > 0)
    values.Put(c_name_SunDistance, Variant(1 / std::sqrt(factor)));
  return values;
}

// GDAL tells a band's name when it opens the whole product. Otherwise the file is a band: T46RER_20210908_B04_10m.jp2.
std::vector<std::string> NamesOfBands(GDALDataset& dataset, const std::string& image, const pugi::xml_node& product) {
  std::vector<std::string> names;
  for (GDALRasterBand* const band : dataset.GetBands()) {
    const char* const name = band->GetMetadataItem("BANDNAME");
    names.emplace_back(name ? name : "");
  }
  if (names.size() != 1 || !names[0].empty()) return names;
  const std::string file = image.substr(image.rfind('/') + 1);
  for (const String& part : Split(FromUtf8(file.substr(0, file.find('.'))), u"_"))
    if (const std::string called = ToUtf8(part); SpectrumOf(product, called)) names[0] = called;
  return names;
}

}  // namespace

ProductFacts ReadSentinel2(GDALDataset& dataset, const std::string& image) {
  const std::string path = FindProduct(image);
  if (path.empty()) return {};
  const ProductDocument document(path);
  const pugi::xml_node product = document.Root();
  if (!product) return {};
  ProductFacts facts;
  facts.dataset = FactsOfProduct(product);
  PutSunElevation(FolderOf(path), image, facts.dataset);
  for (const std::string& name : NamesOfBands(dataset, image, product))
    facts.bands.push_back(FactsOfBand(product, name));
  return facts;
}

}  // namespace tovi
