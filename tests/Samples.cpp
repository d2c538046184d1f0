/*
 * Builds sample objects with known contents for saving and reading back. The helpers at the top
 * make single objects, some nested in others, and SampleValue chooses a value for one row of an
 * arguments table. FilledArguments applies it to the rows of each arguments class, and
 * PersistedObjects joins the results with hand-made objects and with new, unfilled ones.
 * EdgeValues stands apart and gives further values for a row, which callers have to put into
 * arguments themselves.
 */
#include "tests/Samples.h"

#include <algorithm>
#include <cmath>

#include "platform/host/colour/ColorRamp.h"
#include "platform/host/datasets/Names.h"
#include "platform/host/documents/TypeNames.h"
#include "platform/host/geometry/JsonGeometry.h"
#include "platform/host/rasters/Colormap.h"
#include "platform/host/tables/RecordSet.h"
#include "platform/radar/SensorModelXform.h"
#include "platform/toolkit/arguments/ArgumentArray.h"
#include "platform/toolkit/arguments/FunctionCollection.h"
#include "platform/toolkit/arguments/Template.h"
#include "tests/Cameras.h"
#include "tests/Support.h"

namespace tovi::test {
namespace {

template <class T>
ComPtr<IUnknown> AsUnknown(const ComPtr<T>& object) {
  // The word template is needed because the type of object depends on T; without it, the < would
  // be read as a comparison.
  return object.template Query<IUnknown>();
}

Variant ColoursOf(std::span<const std::int32_t> colours) {
  Variant array = MakeArray(VT_I4, colours.size());
  std::copy(colours.begin(), colours.end(), ArrayElements<std::int32_t>(array, VT_I4).begin());
  return array;
}

// Returns the transform of an image that is rotated, or georeferenced by control points.
ComPtr<IUnknown> MakeImageTransform(const char16_t* georeferencing) {
  ComPtr<BasicRasterDataset> dataset;
  // The XML itself is opened instead of a file. The band has no source, since only the
  // georeferencing matters here.
  const String image = u"<VRTDataset rasterXSize='4' rasterYSize='2'>" + String(georeferencing) +
                       u"<VRTRasterBand dataType='Byte' band='1'/></VRTDataset>";
  EXPECT_EQ(OpenRasterDataset(image, dataset), S_OK);
  return AsUnknown(dataset->About().transform);
}

// Makes a transform without an image: radar transforms are stored without their images.
ComPtr<IUnknown> MakeRadarTransform(const GUID& clsid) {
  const auto settings = Create<IElevationSettings2>(clsid);
  // The two heights differ from each other, so a document that swaps them can be noticed.
  settings->put_ConstantZ(250);
  settings->put_MinimumZ(-20);
  settings.Query<IGeodataXform>()->put_SpatialReference(MakeSpatialReference("EPSG:32633"));
  return AsUnknown(settings);
}

ComPtr<IGeodataXform> MakeTwoStepTransform() {
  // The first step takes the 4 x 2 pixel rectangle to x from 10 to 50 and y from 20 to 40, and the
  // second leaves the result as it is.
  return MakeCompositeTransform(
      {MakeRectangleTransform({0, 0, 4, 2}, {10, 20, 50, 40}, nullptr), MakeIdentityTransform(nullptr)});
}

// A collection of functions.
ComPtr<IRasterFunctionCollection> MakeCollection() {
  const auto collection = Create<IRasterFunctionCollection>(CLSID_RasterFunctionCollection);
  // The functions are added without arguments, and their two classes differ, so order and type can
  // both be checked.
  for (const char* name : {"IdentityFunction", "ArithmeticFunction"}) collection->Add(CreateFunction(name));
  return collection;
}

// The inner template has a variable.
ComPtr<IUnknown> MakeNestedTemplate() {
  const auto inner = Create<IRasterFunctionTemplate>(CLSID_RasterFunctionTemplate),
             outer = Create<IRasterFunctionTemplate>(CLSID_RasterFunctionTemplate);
  const auto variable = Create<IRasterFunctionVariable2>(CLSID_RasterFunctionVariable);
  const String aliases[] = {u"First", u"Second"};
  variable->put_Name(u"A");
  variable->put_Description(u"The first raster");
  variable->put_Aliases(MakeStringArray(aliases));
  variable->put_IsDataset(VARIANT_TRUE);
  inner->put_Function(CreateFunction("ArithmeticFunction"));
  // The variable takes the place of the first raster, and the inner template in turn becomes the
  // first raster of the outer one. A document therefore has to store three levels of objects.
  inner->put_Arguments(CreateArguments("ArithmeticFunction", {{u"Raster", variable}, {u"Raster2", 2}}));
  outer->put_Function(CreateFunction("ArithmeticFunction"));
  outer->put_Arguments(CreateArguments("ArithmeticFunction", {{u"Raster", inner}, {u"Raster2", u"/data/b.tif"}}));
  outer->put_Help(u"Help");
  outer->put_Tag(u"tag");
  return AsUnknown(outer);
}

// A table with two towns, one without a name.
ComPtr<BasicTable> MakeTowns() {
  const auto wgs84 = MakeSpatialReference("EPSG:4326");
  const auto table = MakeMemoryTable(MakeFields(
      {{.name = u"ID", .type = toviFieldOID},
       {.name = u"Name", .alias = u"Town", .length = 50},
       {.name = u"Size", .type = toviFieldDouble},
       {.name = u"Founded", .type = toviFieldDate},
       {.name = u"Place", .type = toviFieldGeometry, .geometryType = toviGeometryPoint, .reference = wgs84}}));
  // The quotes in the first name need care in text formats. The empty second name is turned into
  // null below.
  for (const char16_t* name : {u"Bad \"X\"", u""}) {
    ComPtr<IRow> row;
    table->CreateRow(&row);
    // Index 0 is the identifier field, so the values that are set here start at 1.
    row->put_Value(1, *name ? Variant(name) : Variant());
    row->put_Value(2, Variant(0.5));
    // The fraction .5 is noon, so the time of day has to survive as well as the day.
    row->put_Value(3, Variant::Date(43831.5));
    row.Query<IFeatureRow>()->putref_Shape(MakePoint(8.5, 50, wgs84));
    row->Store();
  }
  return table;
}

ComPtr<IUnknown> MakeFilter() {
  const auto identifiers = Make<IdentifierSet>();
  // The second identifier, 2 to the power of 40, does not fit into 32 bits.
  identifiers->values = {3, std::int64_t{1} << 40};
  return AsUnknown(MakeQueryFilter({.subFields = u"a,b",
                                    .whereClause = u"a < 'x'",
                                    .identifiers = identifiers,
                                    .geometry = MakeEnvelope({1, 2, 3, 4}),
                                    .relation = toviEnvelopesIntersect,
                                    .outputReference = MakeSpatialReference("EPSG:3857")}));
}

// Returns a number that the row allows and, if it allows several, one that is not the default.
double SampleNumber(const ArgumentRow& row) {
  // If the default is NaN, it differs from each choice, and the first choice is returned.
  for (const Choice& choice : row.choices)
    if (choice.value != row.fallback) return choice.value;
  // Reached with choices only if each of them equals the default, so there is no other value to
  // offer.
  if (!row.choices.empty()) return row.fallback;
  // 0.1 has no exact binary form, so a number that is written with too few digits comes back
  // changed.
  const double step = row.kind == ArgumentKind::Double ? 0.1 : 1;
  // SampleValue converts the number to 32 bits, which would be undefined for a larger one, such as
  // an infinite upper limit.
  const double high = row.kind == ArgumentKind::Long ? std::min(row.high, 2147483647.0) : row.high;
  // NaN means that there is no default. It has to be handled before the sums below, because NaN
  // passes through std::clamp unchanged and would be returned.
  if (std::isnan(row.fallback)) return std::clamp(step, row.low, high);
  const double above = std::clamp(row.fallback + step, row.low, high);
  // Goes down if there is no room above. In a range from 0 to 10, a default of 0 gives 1, while a
  // default of 10 is clamped back to 10 and gives 9.
  return above != row.fallback ? above : std::clamp(row.fallback - step, row.low, row.high);
}

// Returns the JSON as the library formats it.
String Compact(const char16_t* json) {
  // The text may hold an array or an object. It is tried as an array first, and a failure to parse
  // it leads to the object.
  const auto array = MakeJSONArray();
  const bool isArray = Succeeded(array->Parse(json));
  String text;
  TextOf(isArray ? array.Query<IUnknown>() : ParseJSONObject(json).Query<IUnknown>(), text);
  return text;
}

// Chooses the value by the row's kind, within the limits, choices or texts that the row gives.
// Kinds that leave the switch without returning get a property set.
Variant SampleValue(const ArgumentRow& row) {
  const auto wgs84 = MakeSpatialReference("EPSG:4326");
  // Some kinds expect a list even for a single element.
  const auto listOf = [](const ComPtr<IUnknown>& element) {
    const auto list = Create<IArray>(CLSID_ArgumentArray);
    list->Add(element);
    return Variant(list);
  };
  switch (row.kind) {
    case ArgumentKind::Raster: return Variant(MakeRasterDatasetName(u"/data/a.tif"));
    case ArgumentKind::Rasters: return listOf(AsUnknown(MakeRasterDatasetName(u"/data/b.tif")));
    case ArgumentKind::Long: return Variant(static_cast<std::int32_t>(SampleNumber(row)));
    case ArgumentKind::Short: return Variant(static_cast<std::int16_t>(SampleNumber(row)));
    case ArgumentKind::Double: return Variant(SampleNumber(row));
    // Gives the opposite of the default: true for 0, false for any other number.
    case ArgumentKind::Boolean: return Variant(row.fallback == 0);
    case ArgumentKind::Text:
      // The row's example is reformatted by the library first, so its layout is already the one
      // that the library writes.
      if (row.form) return Variant(Compact(row.form));
      // Free text gets characters that XML has to escape. Otherwise the last permitted text is
      // taken.
      return Variant(row.texts.empty() ? u"a <b> & \"c\"" : row.texts.back());
    // The second number is raised to the row's lower limit: a limit of 0 gives 0.1 and 0, and no
    // limit gives 0.1 and -3.
    case ArgumentKind::DoubleArray: return Variant(MakeDoubleArray(std::vector<double>{0.1, std::max(-3.0, row.low)}));
    case ArgumentKind::LongArray: return Variant(MakeLongArray(std::vector<std::int32_t>{1, -2}));
    case ArgumentKind::StringArray: return Variant(MakeStringArray(std::vector<String>{u"a", u"b c"}));
    case ArgumentKind::Geometry:
    case ArgumentKind::Envelope: return Variant(MakeEnvelope({1, 2, 3, 4}, wgs84));
    case ArgumentKind::Point: return Variant(MakePoint(1, 2, wgs84));
    case ArgumentKind::SpatialReference: return Variant(wgs84);
    case ArgumentKind::Table: return Variant(MakeRecordSet(MakeTowns()));
    case ArgumentKind::Filter: return Variant(MakeFilter());
    case ArgumentKind::Colormap: {
      const auto colormap = Create<IRasterColormap>(CLSID_RasterColormap);
      colormap->put_Colors(ColoursOf(std::vector<std::int32_t>{0, 0x302010}));
      return Variant(colormap);
    }
    case ArgumentKind::Statistics:
      return listOf(AsUnknown(MakeStatistics({.isValid = true, .minimum = -3, .maximum = 7.5})));
    case ArgumentKind::Transforms: return Variant(MakeTwoStepTransform());
    case ArgumentKind::Object:
    case ArgumentKind::RasterInfo:
    case ArgumentKind::Function:
    // These four kinds share the property set below the switch.
    case ArgumentKind::OutputPath: break;
    case ArgumentKind::File: return Variant(u"a.json");
  }
  const auto set = MakePropertySet();  // the row does not say which class its object has
  // The row's name is stored inside, so that the objects of two rows can be told apart.
  set->SetProperty(u"Name", Variant(row.name));
  return Variant(set);
}

}  // namespace

std::vector<Variant> EdgeValues(const ArgumentRow& row) {
  constexpr double infinite = std::numeric_limits<double>::infinity();
  const auto wgs84 = MakeSpatialReference("EPSG:4326");
  const auto doubles = [](std::vector<double> numbers) { return Variant(MakeDoubleArray(numbers)); };
  const auto texts = [](std::vector<String> list) { return Variant(MakeStringArray(list)); };
  switch (row.kind) {
    case ArgumentKind::Double:
      // A row with choices accepts a fixed set of numbers, so infinity is not tried.
      if (!row.choices.empty()) return {};
      return std::isinf(row.high) ? std::vector{Variant(infinite)} : std::vector<Variant>();
    case ArgumentKind::Text:
      // This text looks like a number and must remain text. It is offered only where the row
      // restricts neither the texts nor their form.
      return row.texts.empty() && !row.form ? std::vector{Variant(u"Infinity")} : std::vector<Variant>();
    case ArgumentKind::DoubleArray:
      // A finite lower limit rules out negative infinity, so such rows get only the positive one.
      if (std::isfinite(row.low)) return {doubles({}), doubles({2, infinite})};
      return {doubles({}), doubles({-infinite, 5}), doubles({1, 2}), doubles({-infinite, infinite})};
    case ArgumentKind::LongArray: return {Variant(MakeLongArray(std::vector<std::int32_t>()))};
    // An empty text between others is easily skipped, and texts such as "1" are easily read back
    // as numbers.
    case ArgumentKind::StringArray: return {texts({}), texts({u"a", u"", u"1"}), texts({u"1", u"2"})};
    case ArgumentKind::Geometry: {
      std::vector<Variant> shapes;
      // The three texts give a line, a set of points and a polygon. The point added after them
      // completes the shapes.
      for (const char16_t* json :
           {u"{\"paths\":[[[0,0],[1,2]]]}", u"{\"points\":[[0,0],[1,2]]}", u"{\"rings\":[[[0,0],[0,2],[2,0],[0,0]]]}"})
        shapes.emplace_back(ReadAnyGeometry(ParseJSONObject(json)));
      shapes.emplace_back(MakePoint(1, 2));
      return shapes;
    }
    case ArgumentKind::Envelope: return {Variant(MakeEnvelope({1, 2, 3, 4}))};
    case ArgumentKind::Point: return {Variant(MakePoint(1, 2))};
    // Here the filter is just its where clause as text, whereas SampleValue gives a filter object.
    case ArgumentKind::Filter: return {Variant(u"a < 'x'")};
    case ArgumentKind::Statistics: {
      const auto list = MakeObjectArray();
      // Unlike the statistics in SampleValue, these include covariances, a list inside an element
      // of a list.
      list->Add(MakeStatistics({.isValid = true, .minimum = -3, .maximum = 7.5, .covariances = {1.5, -2}}));
      return {Variant(list)};
    }
    default: return {};
  }
}

std::vector<ComPtr<BasicFunctionArguments>> FilledArguments() {
  std::vector<ComPtr<BasicFunctionArguments>> all;
  for (const GUID& clsid : ClassesOfCategory(CATID_Programmable)) {
    const auto arguments = Create<BasicFunctionArguments>(clsid);
    // The category also has classes that are not arguments. Creating them as arguments gives null,
    // and they are skipped.
    if (!arguments) continue;
    // A rejected value fails the test with the row's name, but the remaining rows are still
    // filled.
    for (const ArgumentRow& row : arguments->About().rows)
      EXPECT_EQ(arguments->PutValue(row.name, SampleValue(row)), S_OK) << ToUtf8(row.name);
    all.push_back(arguments);
  }
  return all;
}

ComPtr<IRasterInfo3> MakeRasterInfo() {
  const auto reference = MakeSpatialReference("EPSG:32633");
  const auto info = Create<IRasterInfo3>(CLSID_RasterInfo);
  // The numbers describe one consistent image: 4 x 2 pixels cover 40 x 20 units, which gives the
  // cell size of 10, and the origin (10, 40) is the upper left corner of the extent.
  info->put_Origin(MakePoint(10, 40, reference));
  info->put_BlockWidth(128);
  info->put_BlockHeight(64);
  info->put_FirstPyramidLevel(2);
  info->put_MaximumPyramidLevel(5);
  info->put_GeodataXform(MakeRectangleTransform({0, 0, 4, 2}, {10, 20, 50, 40}, reference));
  info->put_Extent(MakeEnvelope({10, 20, 50, 40}, reference));
  info->put_NativeSpatialReference(reference);
  info->put_NativeExtent(MakeEnvelope({0, 0, 4, 2}));
  info->put_CellSize(Make<Pnt>(10, 10));
  info->put_BandCount(2);
  info->put_PixelType(rstS16);
  // Two elements for the two bands, in 16 bits like the pixels. Only the second is set here, to
  // -1.
  Variant noData = MakeArray(VT_I2, 2);
  ArrayElements<std::int16_t>(noData, VT_I2)[1] = -1;
  info->put_NoData(noData);
  info->put_ComputesOnAnyGrid(VARIANT_TRUE);
  info->put_Format(u"CACHE/LERC");
  // The 8 pixels are the 4 x 2 of the image, and the histogram of the other band also adds up to 8
  // = 5 + 3.
  info->put_Statistics(0, MakeStatistics({.isValid = true, .minimum = -3, .maximum = 7.5, .pixelCount = 8}));
  info->put_Histogram(1, MakeHistogram({.low = 0, .high = 2, .counts = {5, 3}}));
  info->put_ValuePair(Make<Pnt>(1, 2));
  info->put_PyramidResamplingType(1);
  info->put_PacketSize(7);
  info->put_CompressionQuality(1000);
  return info;
}

// Works in three steps: it prepares objects that need several calls, lists them with those that
// one expression can make, and then adds new objects and filled arguments. The same class may
// occur more than once.
std::vector<ComPtr<IUnknown>> PersistedObjects() {
  const auto wgs84 = MakeSpatialReference("EPSG:4326");
  const auto set = MakePropertySet();
  const auto list = Create<IArray>(CLSID_ArgumentArray);
  const auto scalar = Create<IScalar>(CLSID_Scalar);
  const auto colour = Create<IColour>(CLSID_RgbColor);
  const auto infos = Create<IRasterInfos>(CLSID_RasterInfos);
  const auto colormap = Create<IRasterColormap>(CLSID_RasterColormap);
  const std::int32_t colours[] = {-1, 0, 0x40302010};
  // The numbers include one without an exact binary form and one far outside the range of a float.
  const double reals[] = {0.1, -3, 1e300};
  const std::int32_t wholes[] = {1, -2};
  // The second text starts with a blank and ends with a carriage return and line feed. XML parsers
  // turn that pair into a single line feed unless the carriage return is escaped.
  const String texts[] = {u"a", u" b & <c>\r\n"};
  const auto workspace = MakeWorkspaceName(u"/data");
  const auto connection = MakePropertySet();
  connection->SetProperty(u"Server", Variant(u"x"));
  workspace->put_FactoryProgID(u"toviDataSources.Database");
  workspace->put_BrowseName(u"Towns");
  workspace->put_ConnectionProperties(connection);
  scalar->put_Value(Variant(2.5));
  colour->put_RGB(0x123456);
  colormap->put_Colors(ColoursOf(colours));
  set->SetProperty(u"Name", Variant(u"x"));
  // The set holds plain values as well as objects, so a document has to record the type of each
  // property.
  set->SetProperty(u"Size", Variant(Make<Pnt>(3, 4)->Identity()));
  set->SetProperty(u"Place", Variant(MakePoint(1, 2, wgs84)));
  // The scalar is also an entry of its own below, so it is saved both alone and inside a list.
  list->Add(scalar);
  list->Add(AsUnknown(MakeRasterDatasetName(u"/data/a.tif")));
  infos->Add(MakeRasterInfo());

  // Several classes occur in more than one state, for example image transforms from a rotation and
  // from control points. The filter is stored alone and as an argument, and the cube's dimension
  // has one pair of different values and one pair of equal ones.
  std::vector<ComPtr<IUnknown>> objects{
      AsUnknown(scalar),
      AsUnknown(set),
      AsUnknown(list),
      AsUnknown(colour),
      AsUnknown(colormap),
      AsUnknown(MakeAlgorithmicRamp({MakeEntry(1, 2, 3), MakeEntry(4, 5, 6, 7), toviLabLChAlgorithm})),
      AsUnknown(MakeMultipartRamp({{.to = MakeEntry(9, 8, 7)}, {.algorithm = toviCIELabAlgorithm, .proportion = 3}})),
      AsUnknown(MakeRandomRamp()),
      AsUnknown(MakeDoubleArray(reals)),
      AsUnknown(MakeLongArray(wholes)),
      AsUnknown(MakeStringArray(texts)),
      AsUnknown(MakeRasterInfo()),
      AsUnknown(infos),
      AsUnknown(MakeIdentityTransform(wgs84)),
      MakeImageTransform(u"<GeoTransform>10, 1, 0.5, 40, 0.5, -1</GeoTransform>"),
      MakeImageTransform(
          u"<GCPList Projection='EPSG:4326'><GCP Id='' Pixel='0' Line='0' X='1' Y='2'/>"
          u"<GCP Id='' Pixel='4' Line='0' X='5' Y='2.5'/><GCP Id='' Pixel='0' Line='2' X='1' Y='0'/></GCPList>"),
      AsUnknown(MakeTwoStepTransform()),
      AsUnknown(MakeToleranceTransform(
          MakeSplineTransform({{{0, 0}, {4, 0}, {0, -2}}, {{1, 2}, {5, 3}, {1, 0}}, wgs84}), /*tolerance=*/2)),
      AsUnknown(MakeRationalTransform(TiltedCamera())),
      AsUnknown(MakeRadarTransform(CLSID_SensorModelXform)),
      AsUnknown(MakeRadarTransform(CLSID_RangeDopplerXform)),
      AsUnknown(MakeRasterDatasetName(u"/data/a.tif")),
      AsUnknown(workspace),
      AsUnknown(MakeObjectHolder(MakeRasterDatasetName(u"https://x/y.tif"))),
      AsUnknown(CreateFunction("ArithmeticFunction")),
      AsUnknown(CreateArguments("ArithmeticFunction",
                                {{u"Raster", u"a.tif"}, {u"Raster2", 2.5}, {u"AdjustPixelType", false}})),
      MakeNestedTemplate(),
      AsUnknown(MakeCollection()),
      AsUnknown(MakeRecordSet(MakeTowns())),
      MakeFilter(),
      AsUnknown(CreateArguments("SelectionFunction", {{u"Raster", u"a.tif"}, {u"QueryFilter", Variant(MakeFilter())}})),
      AsUnknown(Make<MultidimensionalInfo>(CubeInfo{
          {{.name = u"sst", .dimensions = {{.name = u"StdTime", .values = {{43831, 43862}, {43862, 43862}}}}}}})),
      AsUnknown(CreateArguments("TableFunction", {{u"AttributeTable", Variant(MakeTowns()->Identity())}})),
  };
  // Each emplace_back appends an empty pointer, which CreateByTypeName then fills in place. These
  // objects keep the state they have when new.
  for (const char16_t* type :
       {u"PropertySet", u"RgbColor", u"RasterColormap", u"RasterStatistics", u"RasterHistogram", u"ObjectHolder",
        u"RasterDatasetName", u"WorkspaceName", u"GeodataXform", u"RecordSet", u"QueryFilter"})
    EXPECT_EQ(CreateByTypeName(type, objects.emplace_back()), S_OK) << ToUtf8(type);
  for (const GUID& clsid : ClassesOfCategory(CATID_Programmable)) {  // all classes of the library
    const auto object = Create<IXMLSerialize>(clsid);
    // Saving to a temporary stream finds out whether a new object can be saved at all. Classes
    // that need to be filled first, or that lack this interface, are left out.
    if (object && Succeeded(SaveObject(object, CreateMemoryStream()))) objects.push_back(AsUnknown(object));
  }
  for (const auto& arguments : FilledArguments()) objects.push_back(AsUnknown(arguments));
  return objects;
}

}  // namespace tovi::test
