// RADARSAT-2 products: one document describes all polarisations, and names the tables for their calibration.

#include "platform/host/gdal/Items.h"
#include "platform/host/products/ProductDocument.h"
#include "platform/host/products/RadarFacts.h"
#include "platform/host/products/RadarKeys.h"
#include "platform/host/products/SARTexts.h"
#include "platform/names/Names.h"
#include "platform/runtime/FileNames.h"
#include "platform/runtime/Path.h"

namespace tovi {
namespace {

// The name of a calibration in the document, and in the lists of vectors.
struct CalibrationNames {
  std::string_view inDocument;
  const char16_t* inVectors;
};
constexpr CalibrationNames calibrations[] = {
    {"Beta Nought", u"betaNought"}, {"Sigma Nought", u"sigmaNought"}, {"Gamma", u"gamma"}};

double NumberIn(const pugi::xml_node& element) {
  double number = SARSysCnst::DOUBLE_NAN;
  SARUtilString::ToDouble(element.child_value(), number);
  return number;
}

// Times in the document end with Z.
Variant TimeIn(const pugi::xml_node& element) {
  std::int64_t microseconds = 0;
  return ParseTime(Trim(FromUtf8(element.child_value())), microseconds) ? Variant(TimeToText(microseconds)) : Variant();
}

pugi::xml_node ElementFor(const pugi::xml_node& parent, const char* name, const CalibrationNames& calibration) {
  for (const pugi::xml_node element : parent.children(name))
    if (calibration.inDocument == element.attribute("incidenceAngleCorrection").value()) return element;
  return {};
}

Variant ReadOrbit(const pugi::xml_node& product) {
  const ComPtr<IJSONArrayEx> list = MakeJSONArray();
  const auto vectorOf = [](const pugi::xml_node& state, const char* x, const char* y, const char* z) {
    const ComPtr<IJSONObjectEx> vector = MakeJSONObject();
    vector->AddValue(u"x", Variant(NumberIn(state.child(x))));
    vector->AddValue(u"y", Variant(NumberIn(state.child(y))));
    vector->AddValue(u"z", Variant(NumberIn(state.child(z))));
    return Variant(vector);
  };
  const pugi::xml_node orbit = product.first_element_by_path("sourceAttributes/orbitAndAttitude/orbitInformation");
  for (const pugi::xml_node state : orbit.children("stateVector")) {
    const ComPtr<IJSONObjectEx> element = MakeJSONObject();
    element->AddValue(u"time", TimeIn(state.child("timeStamp")));
    element->AddValue(u"position", vectorOf(state, "xPosition", "yPosition", "zPosition"));
    element->AddValue(u"velocity", vectorOf(state, "xVelocity", "yVelocity", "zVelocity"));
    list->AddValue(Variant(element));
  }
  return Variant(list);
}

// Makes a list of one vector, which is valid for the whole image. Its columns are those of the first calibration that
// has a table.
class VectorMaker {
 public:
  explicit VectorMaker(const Variant& time) {
    m_vector->AddValue(u"azimuthTime", time);
    m_vector->AddValue(u"line", Variant(std::int32_t{0}));
  }
  void Add(const String& name, double firstColumn, double step, const std::vector<double>& values) {
    if (values.empty() || (m_count > 0 && values.size() != m_count)) return;
    if (m_count == 0) {
      std::vector<double> columns;
      for (std::size_t i = 0; i < values.size(); ++i) columns.push_back(firstColumn + static_cast<double>(i) * step);
      m_vector->AddValue(u"pixel", Variant(Join(columns, u" ")));
      m_count = values.size();
    }
    m_vector->AddValue(name.c_str(), Variant(Join(values, u" ")));
  }
  Variant List() const {
    if (m_count == 0) return {};
    const ComPtr<IJSONArrayEx> list = MakeJSONArray();
    list->AddValue(Variant(m_vector));
    return Variant(list);
  }

 private:
  ComPtr<IJSONObjectEx> m_vector = MakeJSONObject();
  std::size_t m_count = 0;
};

double ValueOr(const pugi::xml_node& element, double other) {
  const double number = NumberIn(element);
  return std::isnan(number) ? other : number;
}

Variant ReadGains(const pugi::xml_node& product, const std::string& folder, const Variant& time) {
  VectorMaker vector(time);
  for (const CalibrationNames& calibration : calibrations) {
    const pugi::xml_node name = ElementFor(product.child("imageAttributes"), "lookupTable", calibration);
    const String file = FromUtf8(name.child_value());
    if (!IsPlainName(file)) continue;
    const ProductDocument document(folder + "/" + name.child_value());
    const pugi::xml_node table = document.Root();
    const std::vector<double> gains = SplitNumbers(table.child_value("gains"));
    const double first = ValueOr(table.child("pixelFirstLutValue"), 0), step = ValueOr(table.child("stepSize"), 1);
    vector.Add(calibration.inVectors, first, step, gains);
    if (const double offset = ValueOr(table.child("offset"), 0); offset != 0)
      vector.Add(calibration.inVectors + String(u"Offset"), first, step, std::vector<double>(gains.size(), offset));
  }
  return vector.List();
}

// The document states decibels, which are converted to powers.
Variant ReadNoise(const pugi::xml_node& product, const Variant& time) {
  VectorMaker vector(time);
  for (const CalibrationNames& calibration : calibrations) {
    const pugi::xml_node level = ElementFor(product.first_element_by_path("sourceAttributes/radarParameters"),
                                            "referenceNoiseLevel", calibration);
    std::vector<double> powers = SplitNumbers(level.child_value("noiseLevelValues"));
    for (double& power : powers) power = std::pow(10, power / 10);
    vector.Add(calibration.inVectors, ValueOr(level.child("pixelFirstNoiseValue"), 0),
               ValueOr(level.child("stepSize"), 1), powers);
  }
  return vector.List();
}

void PutValues(const pugi::xml_node& product, NamedValues& values) {
  const auto put = [&](const char16_t* key, const Variant& value) {
    if (Variant converted = AsSARValue(key, value); !IsEmpty(converted)) values.Put(key, std::move(converted));
  };
  const auto text = [&](const char* path) {
    return Variant(FromUtf8(product.first_element_by_path(path).child_value()));
  };
  put(u"SAR_Product_Cols", text("imageAttributes/rasterAttributes/numberOfSamplesPerLine"));
  put(u"SAR_Product_Rows", text("imageAttributes/rasterAttributes/numberOfLines"));
  put(u"SAR_Product_RangePixelSpacing", text("imageAttributes/rasterAttributes/sampledPixelSpacing"));
  put(u"SAR_Product_AzimuthPixelSpacing", text("imageAttributes/rasterAttributes/sampledLineSpacing"));
  put(u"SAR_Product_PixelTimeOrdering", text("imageAttributes/rasterAttributes/pixelTimeOrdering"));
  put(u"SAR_Product_ProductType", text("imageGenerationParameters/generalProcessingInformation/productType"));
  put(u"SAR_Product_RadarFrequency", text("sourceAttributes/radarParameters/radarCenterFrequency"));
  put(u"SAR_Product_AntennaPointing", text("sourceAttributes/radarParameters/antennaPointing"));
  put(u"SAR_Product_Polarisations", text("sourceAttributes/radarParameters/polarizations"));
  String pass = To<String>(text("sourceAttributes/orbitAndAttitude/orbitInformation/passDirection"));
  std::ranges::transform(pass, pass.begin(), UpperCase);
  if (!pass.empty()) put(u"SAR_Product_PassDirection", Variant(pass));

  const pugi::xml_node processing = product.first_element_by_path("imageGenerationParameters/sarProcessingInformation");
  const Variant first = TimeIn(processing.child("zeroDopplerTimeFirstLine")),
                last = TimeIn(processing.child("zeroDopplerTimeLastLine"));
  put(u"SAR_Product_FirstLineUtcTime", first);
  put(u"SAR_Product_LastLineUtcTime", last);
  double begin = 0, end = 0, rows = 0;
  if (Succeeded(RadarUtil::VariantToTime(first, begin)) && Succeeded(RadarUtil::VariantToTime(last, end)) &&
      Succeeded(RadarUtil::VariantToValue(text("imageAttributes/rasterAttributes/numberOfLines"), rows)) && rows > 1)
    put(u"SAR_Product_AzimuthTimeInterval", Variant(std::abs(end - begin) / (rows - 1)));
  if (const double range = NumberIn(processing.child("slantRangeNearEdge")); !std::isnan(range))
    put(u"SAR_Product_SlantRangeTime", Variant(2 * range / speedOfLight));
  const double near = NumberIn(processing.child("incidenceAngleNearRange")),
               far = NumberIn(processing.child("incidenceAngleFarRange"));
  if (!std::isnan(near + far)) put(u"SAR_Product_IncidenceAngle", Variant((near + far) / 2));
}

}  // namespace

bool ReadRadarsat2(GDALDataset& dataset, ProductFacts& facts) {
  if (std::string_view(dataset.GetDriverName()) != "RS2") return false;
  const std::vector<std::string> files = FilesOf(dataset);
  const std::string path = files.empty() ? "" : files.front();
  const auto document = std::make_shared<const ProductDocument>(path);
  const pugi::xml_node product = document->Root();
  if (!product) return false;

  NamedValues& values = facts.dataset;
  PutValues(product, values);
  const pugi::xml_node type = product.first_element_by_path("imageAttributes/rasterAttributes/dataType");
  const bool isComplex = std::string_view(type.child_value()) == "Complex";
  values.Put(u"SAR_Product_PixelValue", Variant(isComplex ? u"Complex" : u"Detected"));
  PutUnitAndCalibration(FromFileName(dataset.GetDescription()), isComplex, values);
  values.Put(c_name_SensorName, Variant(FromUtf8(product.child("sourceAttributes").child_value("satellite"))));
  values.Put(u"SAR_SourceMetadata", Variant(FromFileName(path)));
  for (GDALRasterBand* band : dataset.GetBands())
    facts.bands.emplace_back().name = FromUtf8(TextOfItem(*band, "POLARIMETRIC_INTERP"));

  const Variant* const first = values.Find(u"SAR_Product_FirstLineUtcTime");
  const Variant time = first ? *first : TimeIn(product.child("sourceAttributes").child("rawDataStartTime"));
  facts.lazy = std::make_shared<LazyValues>();
  facts.lazy->Put(u"SAR_Product_OrbitStateVectors", [document] { return ReadOrbit(document->Root()); });
  facts.lazy->Put(u"SAR_Calibration_CalibrationVectors",
                  [document, time, folder = std::string(CPLGetPath(path.c_str()))] {
                    return ReadGains(document->Root(), folder, time);
                  });
  facts.lazy->Put(u"SAR_Noise_NoiseVectors", [document, time] { return ReadNoise(document->Root(), time); });
  return true;
}

}  // namespace tovi
