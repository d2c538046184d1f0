// The files that the examples read: images, a series, products, tables. All are tiny, because every function reads them
// in many ways.
#include <algorithm>
#include <fstream>

#include "platform/names/BandMeaning.h"
#include "platform/names/Names.h"
#include "platform/python/PythonModules.h"
#include "platform/runtime/Files.h"
#include "platform/toolkit/writing/CubeWriter.h"
#include "platform/toolkit/writing/Saving.h"
#include "tests/Cameras.h"
#include "tests/Cubes.h"
#include "tests/RadarProducts.h"
#include "tests/functions/Examples.h"
#include "tests/functions/classification/ModelBytes.h"
#include "tests/functions/multidimensional/SwathFiles.h"

namespace tovi::test {
namespace {

constexpr std::int32_t columns = 11, rows = 10;
constexpr const char* zone = "EPSG:32633";

// Set by WriteExampleInputs before anything is written. Scattered, TypeFor, OnMap and both raster
// overloads of Store read it, so the same calls give other files for each kind.
InputKind s_kind;  // of the files that are being written

// Integers below `end` that increase evenly, to the left or to the right. If `end` is too small for that, as for codes,
// equal integers form squares.
Values Even(std::uint32_t seed, std::uint32_t end) {
  constexpr std::int32_t side = 4;
  // The divisor is the largest value of the pattern, 2 * 10 + 9 = 29, so the products stay below
  // `end`. For 100 the step is 99 / 29 = 3 and the largest pixel is 87. For 4 or 20 the step is 0,
  // which selects the squares.
  const auto step = static_cast<std::int32_t>(end - 1) / (2 * (columns - 1) + rows - 1);
  Values values;
  // An odd seed mirrors the columns. OnMap adds 100 per band, which keeps the parity, so all bands
  // of one even picture are equal, whereas image.tif (seed 1) and other.tif (seed 2) slope in
  // opposite directions.
  for (std::int32_t row = 0; row < rows; ++row)
    for (std::int32_t column = 0; column < columns; ++column)
      values.emplace_back(step == 0 ? (column / side + row / side) % static_cast<std::int32_t>(end)
                                    : step * (2 * (seed % 2 == 0 ? column : columns - 1 - column) + row));
  return values;
}

// Scattered integers below `end`, with a missing pixel in the first column. Other variations also have another range.
Values Scattered(std::uint32_t seed, std::uint32_t end) {
  Values values;
  // Returns before the steps below, so even pictures have no missing pixels and ignore the
  // variation.
  if (s_kind.areEven) return Even(seed, end);
  // Variation 1 turns 100 into 80, but leaves 4 as it is because 4 / 5 is 0. The variation must
  // stay below 5: at 5, `end` becomes 0 and the remainder in the loop divides by zero.
  end -= end * s_kind.variation / 5;
  seed += 37 * s_kind.variation;
  // 10007 is prime, so neighbouring pixels differ before the last remainder. With seed 1 and `end`
  // 100, the first pixel is 7919 % 100 = 19 and the second is 15838 % 10007 % 100 = 31.
  for (std::uint32_t i = 0; i < columns * rows; ++i) values.emplace_back((i + seed) * 7919 % 10007 % end);
  // The row is the last digit of the seed. Seeds of bands differ by 100, so the hole is at the
  // same pixel in every band of a picture.
  values[columns * (seed % rows)] = hole;
  // Both values become missing, whichever value the kind declares as its no-data value.
  if (s_kind.noData)
    for (auto& value : values)
      if (value == 0 || value == 255) value = hole;
  return values;
}

// A kind that is neither usual nor floating keeps integer types and turns the others into rstS16,
// so heights.tif changes from rstF32 but image.tif stays rstU8.
rstPixelType TypeFor(rstPixelType usual) {
  if (s_kind.type == InputKind::Type::Usual) return usual;
  return s_kind.type == InputKind::Type::Floating ? rstF64 : IsInteger(usual) ? usual : rstS16;
}

// Cells of 10 m south-east of the point (500000, 5200000).
Picture OnMap(rstPixelType type, std::int32_t bands, std::uint32_t end, std::uint32_t seed,
              const std::optional<Packing>& packing = s_kind.packing) {
  Picture picture{columns, rows, TypeFor(type), {}, 500000, 5200000, 10, zone};
  // Limits the measured values to 2 * 99 + 20 = 218. This matters for colours.tif, which otherwise
  // asks for 256.
  if (packing) end = std::min(end, 100u);
  for (std::int32_t band = 0; band < bands; ++band) picture.bands.push_back(Scattered(seed + 100 * band, end));
  // Inverts measured = stored * scale + offset, so the scale must not be zero. With scale 0.5 and
  // offset 10, pixel 5 should measure 30 and is stored as (30 - 10) / 0.5 = 40. Missing pixels
  // stay missing.
  if (packing)  // whatever the scale and offset, the measured values are 20, 22, 24 and so on
    for (Values& band : picture.bands)
      for (auto& pixel : band)
        if (pixel) pixel = (2 * *pixel + 20 - packing->offset) / packing->scale;
  // Runs after packing, so the stored number picks the code, and the type is rstU8 whatever
  // TypeFor chose. The pictures with one band are classes.tif, heights.tif and depths.tif, the
  // same three that WriteImages marks as thematic.
  if (s_kind.areClasses && bands == 1) {
    picture.type = rstU8;
    for (auto& pixel : picture.bands[0])
      if (pixel) pixel = classCodes[static_cast<std::size_t>(*pixel) % std::size(classCodes)];
  }
  return picture;
}

// The no-data value is set on a copy, so the raster of the caller keeps its own view.
void Store(TextView path, const ComPtr<Raster>& raster) {
  const ComPtr<Raster> stored = raster->Copy();
  if (s_kind.noData && IsReal(stored->view.pixelType)) stored->view.noData = Variant(*s_kind.noData);
  EXPECT_EQ(SaveRaster(*stored, path, {.pyramidLevels = s_kind.haveOverviews ? 2 : 0}), S_OK) << ToUtf8(ErrorText());
}
void Store(TextView path, const Picture& picture) { Store(path, MakeRaster(picture)); }
// The kind of literal selects the overload: u"..." paths take rasters or pictures, plain "..."
// paths take text that is written as it is.
void Store(const char* path, const std::string& text) { std::ofstream(path) << text; }

using Facts = std::vector<std::pair<String, Variant>>;

// Edits a file that Store has already written. If it can't be opened, ASSERT_EQ leaves this
// function only, and the caller goes on with the next file.
void Describe(TextView path, const Facts& facts) {
  ComPtr<BasicRasterDataset> dataset;
  ASSERT_EQ(OpenRasterDataset(String(path), dataset), S_OK);
  for (const auto& [name, value] : facts) EXPECT_EQ(dataset->SetProperty(name.c_str(), value), S_OK) << ToUtf8(name);
}
// Bands count from 0 here, unlike the band numbers in the virtual rasters, which start at 1.
void DescribeBand(TextView path, std::int32_t band, const char16_t* name, const Variant& value) {
  ComPtr<BasicRasterDataset> dataset;
  ASSERT_EQ(OpenRasterDataset(String(path), dataset), S_OK);
  EXPECT_EQ(dataset->SetBandProperty(name, band, value), S_OK);
}

void WriteImages() {
  // other.tif and depths.tif can have a packing of their own, so that examples with two inputs
  // meet different scales. Without one they share the first packing. A kind that sets
  // packingOfSecond must also set packing, because the scales are written below only if packing is
  // set.
  const std::optional<Packing> ofSecond = s_kind.packingOfSecond ? s_kind.packingOfSecond : s_kind.packing;
  Store(u"image.tif", OnMap(rstU8, 4, 100, 1));
  Describe(u"image.tif", {{c_name_SensorName, u"Landsat-5-MSS"}});
  for (const std::int32_t band : {0, 1, 2, 3}) DescribeBand(u"image.tif", band, c_name_Wavelength, 550.0 + 100 * band);
  Store(u"other.tif", OnMap(rstU8, 4, 100, 2, ofSecond));
  Store(u"colours.tif", OnMap(rstU8, 3, 256, 3));
  for (const auto& [name, band] : {std::pair(u"RedBandIndex", 0), {u"GreenBandIndex", 1}, {u"BlueBandIndex", 2}})
    DescribeBand(u"colours.tif", band, name, 1);
  Store(u"classes.tif", OnMap(rstU8, 1, 4, 4));
  Store(u"heights.tif", OnMap(rstF32, 1, 30, 5));
  Store(u"depths.tif", OnMap(rstF32, 1, 50, 6, ofSecond));
  for (const auto& [path, bands] : {std::pair(u"image.tif", 4),
                                    {u"other.tif", 4},
                                    {u"colours.tif", 3},
                                    {u"classes.tif", 1},
                                    {u"heights.tif", 1},
                                    {u"depths.tif", 1}})
    for (std::int32_t band = 0; band < bands; ++band) {
      // The unit that belongs to the packing wins over the unit of the kind. If the chosen one is
      // null, no unit is written.
      if (const char16_t* unit = s_kind.packing ? packedUnit : s_kind.unit)
        DescribeBand(path, band, c_name_ValueUnit, unit);
      if (!s_kind.packing) continue;
      // The loop variable is a plain pointer, so TextView is needed to compare the text instead of
      // the addresses.
      const bool isSecond = path == TextView(u"other.tif") || path == TextView(u"depths.tif");
      // Must be the packing that OnMap used for this file, or the measured values come out wrong.
      // Both optionals have a value here: kinds without packing were skipped above, and ofSecond
      // falls back to packing.
      const Packing& packing = isSecond ? *ofSecond : *s_kind.packing;
      DescribeBand(path, band, c_name_ValueScale, packing.scale);
      DescribeBand(path, band, c_name_ValueOffset, packing.offset);
    }
  if (s_kind.areClasses)
    for (const char16_t* path : {u"classes.tif", u"heights.tif", u"depths.tif"})
      Describe(path, {{c_name_DataType, c_value_Thematic}});
  // 12 by 6 cells of 30 degrees from (-180, 90) cover the whole globe. All pixels are 100, and
  // neither TypeFor nor packing applies.
  Store(u"world.tif", {12, 6, rstF32, {Values(72, 100)}, -180, 90, 30, "EPSG:4326"});
}

// Returns a virtual raster with the pixels of the source and this metadata.
std::string VirtualRaster(const char* source, const char* type, const std::string& metadata) {
  // The band has to repeat the no-data value, as the virtual raster describes its own band. The
  // source is found relative to the .vrt file, so both must be in the same folder.
  const std::string noData = s_kind.noData ? "<NoDataValue>" + std::to_string(*s_kind.noData) + "</NoDataValue>" : "";
  const std::string size = "rasterXSize='" + std::to_string(columns) + "' rasterYSize='" + std::to_string(rows) + "'";
  return "<VRTDataset " + size + ">" + metadata + "<VRTRasterBand dataType='" + type + "' band='1'>" + noData +
         "<SimpleSource><SourceFilename relativeToVRT='1'>" + source +
         "</SourceFilename><SourceBand>1</SourceBand></SimpleSource></VRTRasterBand></VRTDataset>";
}

void WriteCameraImages() {
  std::string model = "<Metadata domain='RPC'>";
  for (const String& item : TiltedCamera()) {
    const std::string text = ToUtf8(item);
    // Each item must have the form key=value. The split is at the first equals sign, so the value
    // may contain others. The text goes into the XML unescaped.
    const std::size_t equal = text.find('=');
    model += "<MDI key='" + text.substr(0, equal) + "'>" + text.substr(equal + 1) + "</MDI>";
  }
  // The type is fixed instead of coming from TypeFor, because both virtual rasters below declare
  // UInt16 for these pixels.
  Store(u"counts.tif", {.columns = columns, .rows = rows, .type = rstU16, .bands = {Scattered(7, 5000)}});
  Store("photograph.vrt", VirtualRaster("counts.tif", "UInt16", model + "</Metadata>"));
  Store("thermal.vrt", VirtualRaster("counts.tif", "UInt16", "<Metadata><MDI key='EXIF_Model'>WIRIS</MDI></Metadata>"));
}

// Four images a year, for nine years.
void WriteCubes() {
  CubePicture seasons{.dimensions = {{u"StdTime"}}, .slices = {}};
  for (std::uint32_t season = 0; season < 36; ++season) {
    // Each slice covers 90 days and the next starts a day after its end: 36526 to 36616, then
    // 36617 to 36707. The 36 slices span 36 * 91 = 3276 days, about nine years.
    const double day = 36526 + 91.0 * season;
    seasons.dimensions[0].values.push_back({day, day + 90});
    seasons.slices.push_back({4, 2, TypeFor(rstF32), {}, 500000, 5200000, 100, zone});
    Values values = Scattered(season, 20);
    // Keeps the first 8 of 110 values. A hole survives only at index 0, so only seasons whose
    // varied seed ends in 0 have a missing pixel. In even kinds each slice has a row of zeros
    // above a row of ones.
    values.resize(4 * 2);
    seasons.slices.back().bands.push_back(values);
  }
  EXPECT_EQ(SaveCube(*MakeCube(seasons), u"seasons.nc"), S_OK) << ToUtf8(ErrorText());
  // Longitude and latitude each depend on both column and row, so the grid is skewed and can't be
  // described by an origin and a cell size. Column 3 of row 2 has the value 23 at longitude 13.2
  // and latitude 48.3.
  WriteSwath(u"swath.vrt", {.columns = 6,
                            .rows = 5,
                            .longitude = [](int c, int r) { return 10 + c + 0.1 * r; },
                            .latitude = [](int c, int r) { return 50 - r + 0.1 * c; },
                            .value = [](int c, int r) { return 10 * r + c; }});
}

// ---- tables and shapes

std::string Feature(double left, double top, const std::string& properties) {
  // A square of 50 m that runs down, right, up and back to its top left corner. GeoJSON needs the
  // first point repeated at the end to close the ring.
  std::string corners;
  for (const auto& [x, y] : {std::pair(0, 0), {0, -50}, {50, -50}, {50, 0}, {0, 0}})
    corners += (corners.empty() ? "[" : ", [") + std::to_string(left + x) + ", " + std::to_string(top + y) + "]";
  return R"({"type": "Feature", "properties": {)" + properties +
         R"(}, "geometry": {"type": "Polygon", "coordinates": [[)" + corners + "]]}}";
}
// The coordinates are metres in the zone of the images. Without the "crs" member, readers would
// take them for longitudes and latitudes.
std::string Features(const std::string& features) {
  return R"({"type": "FeatureCollection", "crs": {"type": "name", "properties": {"name": "EPSG:32633"}}, "features": [)" +
         features + "]}";
}

void WriteTables() {
  Store("tones.csv", "RasterOID,Band,Mean,Deviation\n-1,0,100,20\n1,0,50,25\n");
  Store("classes.csv", "Value,Name\n1,Water\n2,Forest\n3,Rock\n");
  std::string points = "x,y,value,time,radius,difference\n";
  // The remainders keep all points inside the 110 m by 100 m of the images. Point 3 is at 500000 +
  // 111 % 110 = 500001 and 5200000 - 159 % 100 = 5199941. The days run from 10 to 29, so they
  // always have two digits.
  for (int i = 0; i < 20; ++i)
    points += std::to_string(500000 + i * 37 % 110) + "," + std::to_string(5200000 - i * 53 % 100) + "," +
              std::to_string(i % 7) + ",2000-01-" + std::to_string(10 + i % 20) + ",3,9\n";
  Store("points.csv", points);
  // The squares overlap in a strip of 10 m by 40 m, so some pixels belong to both classes.
  Store("areas.geojson",
        Features(Feature(500020, 5199980, R"("class": 1)") + ", " + Feature(500060, 5199990, R"("class": 2)")));
  // Both footprints are the same top left square, smaller than the rasters they name. Those
  // rasters come from WriteImages.
  Store("index.geojson", Features(Feature(500000, 5200000, R"("location": "heights.tif")") + ", " +
                                  Feature(500000, 5200000, R"("location": "depths.tif")")));
}

// ---- trained models

// One tree that splits pixels by their first band.
constexpr const char* forest = R"(%YAML:1.0
---
opencv_ml_rtrees:
   format: 3
   is_classifier: 0
   var_all: 5
   var_count: 4
   ord_var_count: 5
   cat_var_count: 0
   training_params: { use_surrogates:0, max_categories:10, regression_accuracy:0., max_depth:1, min_sample_count:2,
       cross_validation_folds:0, nactive_vars:0 }
   global_var_idx: 1
   var_idx: [ 0, 1, 2, 3 ]
   var_type: [ 0, 0, 0, 0, 0 ]
   cat_ofs: [ 0, 0, 0, 0, 0, 0, 0, 0 ]
   missing_subst: [ 0., 0., 0., 0., 0. ]
   oob_error: 0.
   ntrees: 1
   trees:
      -
         nodes:
            - { depth:0, value:5., splits:[ { var:0, quality:1., le:47. } ] }
            - { depth:1, value:3. }
            - { depth:1, value:7. }
)";

void WriteDefinitions() {
  // The upper triangle of a symmetric 4 by 4 matrix, row by row: 4 + 3 + 2 + 1 = 10 numbers. It is
  // the identity, whose determinant is 1, hence LnDet 0 below. Classes then differ only by
  // distance to their means: a pixel of 40 in all bands is nearer to 20 than to 70.
  const std::string covariance = R"("InvCovarMat": [1, 0, 0, 0, 1, 0, 0, 1, 0, 1])";
  // Leaves an object, an array and the outer object open, so each definition that begins with it
  // must end with }]}.
  const std::string start =
      R"({"FileVersion": 3, "Definitions": [{"RasterIsSegmented": false, "NumberBands": 4, "Classifier": )";
  Store("classes.json", start + R"("MaximumLikelihood", "Classes": [{"ClassValue": 1}, {"ClassValue": 2}],
      "MLC_Stats": [{"LnDet": 0, "Means": [20, 20, 20, 20], )" +
                            covariance + R"(}, {"LnDet": 0, "Means": [70, 70, 70, 70], )" + covariance + "}]}]}");
  // The tree gives 3 where the first band is at most 47 and 7 elsewhere. The scattered values of
  // image.tif lie on both sides of that limit.
  Store("regression.json", start + R"("RandomTrees", )" + MembersOfModel(forest) + "}]}");
  Store("materials.json", R"({"ToviEndmemberDefinitionFile": 1, "NumberOfEndmembers": 2, "NumberOfBands": 4,
      "Endmembers": [{"Name": "Soil", "SpectralProfile": [10, 20, 30, 40]},
                     {"Name": "Water", "SpectralProfile": [20, 10, 5, 0]}]})");
  // The module is copied next to the other inputs, because the folder that is registered below is
  // the current one.
  std::ifstream module(SourceFile("examples/smooth_difference.py"));
  std::ofstream("smooth_difference.py") << module.rdbuf();
  EXPECT_EQ(TrustPythonFolder(u"."), S_OK);
}

// ---- radar

// Returns the JSON of calibration or noise vectors: one for the first line and one for the last, each with values for
// the first and the last column.
String VectorsOf(std::initializer_list<const char*> names, const char* values) {
  String table;
  // Nine lines in 0.018 s make 2 ms per line, the same interval that AddBursts uses.
  for (const auto& [time, line] : {std::pair("00", 0), std::pair("00.018", 9)}) {
    std::string vector = std::string(R"({"azimuthTime": "2020-01-01T00:01:)") + time + R"(", "line": )" +
                         std::to_string(line) + R"(, "pixel": "0 10")";
    for (const char* name : names) vector += std::string(", \"") + name + "\": \"" + values + "\"";
    table += (table.empty() ? u"[" : u", ") + FromUtf8(vector + "}");
  }
  return table + u"]";
}

// Adds bursts of five lines, of which the last two are repeated by the next burst.
void AddBursts(std::map<std::string, std::string>& keys) {
  // `minute` ends inside an open string, so whatever follows it must supply the seconds and the
  // closing quote.
  const std::string minute = R"({"azimuthTime": "2020-01-01T00:01:)", valid = R"(", "firstValidSample": "0 0 0 0 0",
      "lastValidSample": "10 10 10 10 10"})";
  // At 2 ms per line, the second burst starts at 0.006 s, three lines after the first, and its
  // fifth line is at 0.006 + 4 * 0.002 = 0.014 s. The ten stored rows thus cover only eight
  // different times.
  keys["LastLineUtcTime"] = "2020-01-01T00:01:00.014";
  keys["Cols"] = std::to_string(columns);
  keys["Rows"] = std::to_string(rows);
  keys["Burst_Rows"] = "5";
  keys["Bursts"] = "[" + minute + "00.000" + valid + ", " + minute + "00.006" + valid + "]";
  keys["AzimuthSteeringRate"] = "1.5";
  keys["AzimuthFmRates"] = "[" + minute + R"(00", "t0": 0.005, "azimuthFmRatePolynomial": "-2300 450000"}])";
  keys["DopplerCentroids"] = "[" + minute + R"(00", "t0": 0.005, "dataDcPolynomial": "90 -200000 1e9"}])";
}

Facts FactsOf(const std::map<std::string, std::string>& keys) {
  Facts facts;
  for (const auto& [key, value] : keys) facts.emplace_back(FromUtf8("SAR_Product_" + key), FromUtf8(value));
  return facts;
}

// Stores a complex radar image. The satellite is `higher` metres above the usual orbit.
void StoreSamples(TextView path, std::uint32_t seed, double higher) {
  // The seeds of the real and imaginary parts differ by 50, so their last digits agree and both
  // parts miss the same pixel.
  const auto part = [&](std::uint32_t more) {
    return ValueOf(MakeRaster({columns, rows, rstF32, {Scattered(seed + more, 20)}, -0.5, 0.5}));
  };
  Store(path,
        Apply("ComplexFunction", {{u"Raster", part(0)}, {u"ImaginaryRaster", part(50)}, {u"ValueType", u"Complex"}}));
  auto keys = CircularProduct(higher);
  AddBursts(keys);
  Facts facts = FactsOf(keys);
  facts.insert(facts.end(),
               {{c_name_SensorName, u"Sentinel-1A"},
                {c_name_Unit, u"Complex"},
                {u"SAR_Calibration_CalibrationVectors", VectorsOf({"sigmaNought", "betaNought", "gamma"}, "2 2")},
                {u"SAR_Noise_NoiseVectors", VectorsOf({"noiseLut"}, "3 3")}});
  Describe(path, facts);
}

// An image without bursts that is large enough for windows of many pixels. It has three control points instead of
// the many of a real product.
void WriteStrip() {
  constexpr int width = 40, height = 40;
  Values samples;
  // Values from 5 to 21, without zeros or missing pixels, whatever the kind.
  for (int i = 0; i < width * height; ++i) samples.emplace_back(5 + i * 7919 % 17);
  Store(u"samples.tif", {width, height, rstF32, {samples}, -0.5, 0.5});
  auto keys = CircularProduct();
  // insert keeps a key that is already there, unlike the assignments in AddBursts, so these
  // spacings count only if CircularProduct doesn't set them.
  keys.insert({{"AzimuthPixelSpacing", "14"}, {"RangePixelSpacing", "10"}});
  // Three corners are enough to fix an affine mapping: 40 pixels are 0.1 degrees of longitude and
  // 40 lines are 0.1 degrees of latitude, so a step is 0.0025 degrees either way.
  Store("strip.vrt", RadarProductText(keys, width, height, R"(<GCPList Projection="EPSG:4326">
      <GCP Id="" Pixel="0" Line="0" X="3" Y="0" Z="0"/><GCP Id="" Pixel="40" Line="0" X="3.1" Y="0" Z="0"/>
      <GCP Id="" Pixel="0" Line="40" X="3" Y="0.1" Z="0"/></GCPList>
      <VRTRasterBand dataType="Float32" band="1"><Description>VV</Description><SimpleSource>
      <SourceFilename relativeToVRT="1">samples.tif</SourceFilename></SimpleSource></VRTRasterBand>)"));
  Describe(u"strip.vrt", {{c_name_SensorName, u"Sentinel-1A"},
                          {c_name_Unit, u"Amplitude"},
                          {u"SAR_Calibration_CalibrationVectors", VectorsOf({"sigmaNought"}, "60 60")}});
}

void WriteRadarProducts() {
  StoreSamples(u"radar.tif", 1, 0);
  StoreSamples(u"later.tif", 2, 150);
  Store(u"powers.tif", {columns, rows, rstF32, {Scattered(3, 50), Scattered(4, 50)}, -0.5, 0.5});
  DescribeBand(u"powers.tif", 0, c_name_BandName, u"HH");
  DescribeBand(u"powers.tif", 1, c_name_BandName, u"HV");
  Facts facts = FactsOf(CircularProduct());
  // Numbers are added here because FactsOf stores every value as text.
  facts.insert(facts.end(), {{c_name_SensorName, u"PAZ-1"},
                             {u"SAR_Product_CalibrationFactor", 0.1},
                             {u"SAR_Product_IncidenceAngle", 30.0},
                             {u"SAR_Noise_NoiseVectors", VectorsOf({"noiseLut"}, "3 3")}});
  Describe(u"powers.tif", facts);
  WriteStrip();
  // The area that the satellite of the products sees.
  Store(u"ground.tif", {40, 10, rstF32, {Values(400, 20)}, 3.38, 0.015, 0.003, "EPSG:4326"});
  // The same grid and heights as ground.tif, but the reference system also names a vertical one,
  // so the 20 m count from the geoid instead of the ellipsoid.
  Store(u"above-sea.tif", {40, 10, rstF32, {Values(400, 20)}, 3.38, 0.015, 0.003, "EPSG:4326+5773"});
}

}  // namespace

void WriteExampleInputs(const InputKind& kind) {
  // Must come first, as the writers take no arguments and read the kind from here. Files go to the
  // current folder under fixed names, so a second call replaces those of the first.
  s_kind = kind;
  WriteImages();
  WriteCameraImages();
  WriteCubes();
  WriteTables();
  WriteDefinitions();
  WriteRadarProducts();
}

}  // namespace tovi::test
