/*
 * Saves objects to streams, XML and JSON, reads them back and compares the copies with the
 * originals, then checks exact texts, document versions, shared objects, refused input and mapped
 * paths. Most tests go through JSONOf, XmlOf, FromJSONText and CloneThroughStream;
 * ExpectRoundTrips and Described do the comparing. Two pieces of state outlive a single call: the
 * last error text, and the object dictionary of the JSON converter, which also affects conversions
 * that are not given that converter. A test that uses the dictionary has to switch it off again,
 * and one that checks error texts has to clear the old ones first.
 */
#include <algorithm>
#include <cmath>
#include <set>
#include <sstream>

#include "platform/host/colour/Colour.h"
#include "platform/host/datasets/Names.h"
#include "platform/host/documents/GPMessage.h"
#include "platform/host/documents/JsonConverter.h"
#include "platform/host/documents/TypeNames.h"
#include "platform/host/documents/Xml.h"
#include "platform/host/geometry/JsonGeometry.h"
#include "platform/host/pixels/PixelRows.h"
#include "platform/host/rasters/RasterHistograms.h"
#include "platform/host/tables/RecordSet.h"
#include "platform/runtime/ObjectStreams.h"
#include "platform/toolkit/arguments/ArgumentArray.h"
#include "platform/toolkit/arguments/Naming.h"
#include "platform/toolkit/arguments/PathManagers.h"
#include "platform/toolkit/arguments/Template.h"
#include "platform/toolkit/inputs/FunctionHelper.h"
#include "tests/Samples.h"
#include "tests/Support.h"
#include "tests/VersionedStream.h"

namespace tovi::test {
namespace {

// Returns the error text in place of the JSON if the conversion fails. A comparison with an
// expected text then fails and shows the reason, so callers need no check of their own.
std::string JSONOf(IUnknown* object) {
  ComPtr<IUnknown> json;
  String text;
  const HRESULT result = ObjectToJSON(object, json);
  return Succeeded(result) && Succeeded(TextOf(json, text)) ? ToUtf8(text) : ToUtf8(ErrorText());
}
// Gives null if the text cannot be read, and the reason is then in the error text. The type names
// the class for JSON that has no "type" member.
ComPtr<IUnknown> FromJSONText(const String& text, const char16_t* type = nullptr) {
  ComPtr<IUnknown> object;
  ObjectFromJSON(ParseJSONObject(text), type, object);
  return object;
}
// Like JSONOf, it gives the error text if saving fails. That text is no valid document, so loading
// it afterwards fails as well.
std::string XmlOf(IUnknown* object) {
  String text;
  return Succeeded(SaveAsXmlString(object, u"Object", text)) ? ToUtf8(text) : ToUtf8(ErrorText());
}

// Checks that the object can be read back from each format, and that the copy is written the same way.
void ExpectRoundTrips(const ComPtr<IUnknown>& object, bool inJSON = true) {
  // Clears the texts of earlier failures, which would otherwise appear in the messages of this
  // check.
  ClearErrors();
  ComPtr<IUnknown> copy;
  ASSERT_EQ(CloneThroughStream(object, copy), S_OK);
  // Two objects are compared by the bytes they save, as there is no general way to compare their
  // members.
  EXPECT_EQ(Saved(copy), Saved(object));
  const std::string xml = XmlOf(object);
  ComPtr<IRasterFunction> function;
  // A function dataset that has no function yet survives a stream but is refused when read from
  // XML. The check ends there, without trying JSON.
  if (const auto dataset = object.Query<IFunctionRasterDataset>();
      dataset && dataset->get_Function(&function) == S_OK && !function) {
    EXPECT_EQ(LoadFromXmlString(FromUtf8(xml), copy), E_INVALIDARG) << "a dataset needs a function";
    return;
  }
  ASSERT_EQ(LoadFromXmlString(FromUtf8(xml), copy), S_OK) << xml;
  EXPECT_EQ(XmlOf(copy), xml);
  if (!inJSON) return;
  const std::string json = JSONOf(object);
  // The single equals sign is intended: the object that was read replaces the copy, and the
  // assertion then tests that it is not null.
  ASSERT_TRUE(copy = FromJSONText(FromUtf8(json))) << json;
  EXPECT_EQ(JSONOf(copy), json);
}

TEST(PersistenceTest, EveryClassRoundTripsFullAndEmpty) {
  for (const auto& object : PersistedObjects()) {
    const bool isList = object.Query<IJSONArraySerialize>() != nullptr;  // a document's root is an object
    const bool isDataset = object.Query<IRasterDataset>() != nullptr;    // a document has only the names of datasets
    ExpectRoundTrips(object, !isList && !isDataset);
  }
}

// Compares values, because ExpectRoundTrips misses a value that is never written, or that is unusable after reading.
void ExpectSameValues(const BasicFunctionArguments& original, const ComPtr<IUnknown>& read, const char* form) {
  SCOPED_TRACE(form);
  const auto copy = read.Query<BasicFunctionArguments>();
  ASSERT_TRUE(copy);
  // Goes through the arguments that the class declares, not through those found in the copy, so an
  // argument that was lost in writing is noticed.
  for (const ArgumentRow& row : original.About().rows) {
    SCOPED_TRACE(ToUtf8(row.name));
    const Variant wanted = original.ValueOf(row);
    const Variant found = copy->ValueOf(row);
    // Needed in addition to the comparisons: the originals are filled, so an empty value means
    // that it was lost.
    EXPECT_FALSE(IsEmpty(found));
    EXPECT_EQ(To<String>(found), To<String>(wanted));
    EXPECT_EQ(NumbersOf(found), NumbersOf(wanted));
    if (row.kind == ArgumentKind::StringArray) {
      EXPECT_EQ(TextsOf(found), TextsOf(wanted));
    }
    // The exclamation marks reduce each side to whether there is such an object. This finds a
    // geometry or spatial reference that was lost, but does not compare its content.
    EXPECT_EQ(!ObjectOf<IGeometry>(found), !ObjectOf<IGeometry>(wanted));
    EXPECT_EQ(!ObjectOf<ISpatialReference>(found), !ObjectOf<ISpatialReference>(wanted));
  }
}

TEST(PersistenceTest, EveryArgumentKeepsItsValueInEveryForm) {
  const auto all = FilledArguments();
  // Without this, an empty list of samples would let the test pass without checking anything.
  ASSERT_FALSE(all.empty());
  for (const auto& arguments : all) {
    SCOPED_TRACE(ToUtf8(arguments->About().name));
    const auto original = arguments.Query<IUnknown>();
    ComPtr<IUnknown> fromStream, fromXml;
    EXPECT_EQ(CloneThroughStream(original, fromStream), S_OK);
    EXPECT_EQ(LoadFromXmlString(FromUtf8(XmlOf(original)), fromXml), S_OK);
    ExpectSameValues(*arguments, fromStream, "stream");
    ExpectSameValues(*arguments, fromXml, "XML");
    ExpectSameValues(*arguments, FromJSONText(FromUtf8(JSONOf(original))), "JSON");
  }
}

// Describes the value's type and its whole content.
std::string Described(const Variant& value) {
  // Writes the kind of the list before its elements and a comma after each one. Lists of different
  // types with the same numbers therefore get different descriptions, and so does an empty list
  // compared with no list.
  const auto listed = [](const char* kind, const auto& elements) {
    std::string list = kind;
    for (const auto& element : elements) list += " " + ToUtf8(To<String>(Variant(element))) + ",";
    return list;
  };
  // Numbers that are not finite are written by the standard library, for example as "nan" or
  // "inf", so that they can be compared as texts. As numbers, two NaN would never be equal.
  const auto real = [](double number) {
    return std::isfinite(number) ? ToUtf8(NumberToText(number)) : std::to_string(number);
  };
  // The order of these cases matters, since the first that fits decides. An integer and a real
  // number of equal value are described alike, so a change between numeric types is not reported
  // here.
  if (double number = 0; IsNumeric(value) && To(value, number)) return real(number);
  // The quotation marks keep the text "3" apart from the number 3. JSON held as an object is
  // described by its text in the same way on the next line, so it counts as equal to that text.
  if (value.vt == VT_BSTR) return "\"" + ToUtf8(View(value.bstrVal)) + "\"";
  if (String json; value.vt == VT_UNKNOWN && TextOf(value.punkVal, json) == S_OK) return "\"" + ToUtf8(json) + "\"";
  if (const auto numbers = ObjectOf<IDoubleArray>(value)) {
    std::string list = "doubles";
    for (const double number : ElementsOf(numbers.Get())) list += " " + real(number);
    return list;
  }
  if (const auto numbers = ObjectOf<ILongArray>(value)) return listed("longs", ElementsOf(numbers.Get()));
  if (const auto texts = ObjectOf<IStringArray>(value)) return listed("texts", ElementsOf(texts.Get()));
  if (const auto objects = ObjectOf<IArray>(value)) {
    std::string list = "objects";
    // Elements can themselves be lists or property sets, so each one is described by the same
    // function again.
    for (const ComPtr<IUnknown>& element : ElementsOf(objects.Get())) list += " " + Described(Variant(element));
    return list;
  }
  // Arguments of a function can also be property sets. They are left out here and are compared
  // further down by what they save.
  if (const auto set = ObjectOf<IPropertySet>(value); set && !set.Query<IRasterFunctionArguments>()) {
    std::string list = "properties";
    for (const auto& [name, property] : ValuesOf(set.Get()))
      if (name != u"type") list += " " + ToUtf8(name) + "=" + Described(property);  // JSON adds the "type"
    return list;
  }
  // In a record set's JSON, a cell without a value is null whatever format the set was read from.
  if (ObjectOf<IRecordSet>(value)) return JSONOf(value.punkVal);
  if (const auto object = ObjectOf<IUnknown>(value))
    return Saved(ObjectInHolder(object));  // a name is wrapped in a holder
  return "nothing";
}

// Wraps the value in a variable whose name differs from that of the argument, as "MyRaster" does
// from "Raster", so that mixing up the two names would show.
ComPtr<IUnknown> InVariable(const char16_t* name, const Variant& value) {
  const auto variable = Create<IRasterFunctionVariable>(CLSID_RasterFunctionVariable);
  variable->put_Name((u"My" + String(name)).c_str());
  variable->put_Value(value);
  return variable.Query<IUnknown>();
}

// Whether a template's JSON converts the value into another one, or needs a Python module, which is missing.
bool ChangesInTemplate(TextView arguments, TextView name, bool isVariable) {
  // For a colormap the first condition decides alone. Its color ramps change only when given
  // directly: inside a variable they stay as they are and are still compared.
  if (arguments == u"ColormapFunctionArguments") return name.starts_with(u"ColorRamp") && !isVariable;
  return arguments.starts_with(u"Python") || name == u"AttributeTableAsRecordSet";
}

TEST(PersistenceTest, EveryArgumentAloneKeepsAnyValueInEveryForm) {
  for (const auto& filled : FilledArguments()) {
    for (const ArgumentRow& row : filled->About().rows) {
      std::vector<Variant> values = EdgeValues(row);
      // The ordinary value is tested last, after the edge cases of the same argument.
      values.push_back(filled->ValueOf(row));
      for (const Variant& value : values) {
        for (const bool isVariable : {false, true}) {
          // Sets no other arguments, since some override others.
          const auto arguments = Create<BasicFunctionArguments>(filled->About().clsid);
          const Variant given = isVariable ? Variant(InVariable(row.name, value)) : value;
          ASSERT_EQ(arguments->PutValue(row.name, given), S_OK);
          // Describes the value itself, even when a variable is given, because ValueOf is expected
          // to look into the variable. The same text thus holds for both cases.
          const std::string expected = Described(value);
          const auto expectSame = [&](const char* form, const ComPtr<IUnknown>& read) {
            const auto copy = read.Query<BasicFunctionArguments>();
            // An object that is missing or of another class gives "unreadable", which can never
            // equal a description.
            EXPECT_EQ(copy ? Described(copy->ValueOf(row)) : "unreadable", expected)
                << ToUtf8(filled->About().name) << " " << ToUtf8(row.name) << (isVariable ? " in a variable" : "")
                << " through " << form;
          };
          ComPtr<IUnknown> copy;
          CloneThroughStream(arguments.Query<IUnknown>(), copy);
          expectSame("a stream", copy);
          LoadFromXmlString(FromUtf8(XmlOf(arguments.Query<IUnknown>())), copy);
          expectSame("XML", copy);
          const String json = FromUtf8(JSONOf(arguments.Query<IUnknown>()));
          expectSame("JSON", FromJSONText(json));
          if (ChangesInTemplate(filled->About().name, row.name, isVariable)) continue;
          // Unlike FromJSONText, which finds the class by the "type" member, this reads the
          // members into arguments that already exist, as a template does with handwritten JSON.
          const auto asTemplate = Create<BasicFunctionArguments>(filled->About().clsid);
          // Fails if the class has another required argument.
          asTemplate->FromJSON(ParseJSONObject(json), /*mapper=*/nullptr);
          // A failure is allowed at this point, so its message is removed before it can show up in
          // later ones.
          ClearErrors();
          expectSame("a template's JSON", asTemplate.Query<IUnknown>());
        }
      }
    }
  }
}

TEST(PersistenceTest, LargeNumbersAndBytesStayWhatTheyAre) {
  constexpr std::int64_t large = (std::int64_t{1} << 53) + 1;  // the smallest integer that a double cannot represent
  // The zero would end the list if the bytes were treated as a C text, and 255 would become -1 if
  // they were treated as signed.
  const std::uint8_t some[] = {1, 0, 255};
  Variant bytes = MakeArray(VT_UI1, 3);
  std::ranges::copy(some, ArrayElements<std::uint8_t>(bytes, VT_UI1).begin());
  const auto arguments = Create<IRasterFunctionArguments>(CLSID_RasterFunctionTemplateArguments);
  arguments->PutValue(u"Large", Variant(large));
  arguments->PutValue(u"Bytes", bytes);
  // An array without elements must come back as an array of bytes, and not as an empty value.
  arguments->PutValue(u"NoBytes", MakeArray(VT_UI1, 0));
  ComPtr<IUnknown> fromStream, fromXml;
  EXPECT_EQ(CloneThroughStream(arguments.Query<IUnknown>(), fromStream), S_OK);
  EXPECT_EQ(LoadFromXmlString(FromUtf8(XmlOf(arguments.Query<IUnknown>())), fromXml), S_OK);
  for (const auto& copy : {fromStream, fromXml, FromJSONText(FromUtf8(JSONOf(arguments.Query<IUnknown>())))}) {
    const auto read = copy.Query<IRasterFunctionArguments>();
    Variant number, list, empty;
    ASSERT_TRUE(read);
    read->GetValue(u"Large", &number);
    read->GetValue(u"Bytes", &list);
    read->GetValue(u"NoBytes", &empty);
    // The type is checked as well as the value: read as a double, 2^53 + 1 would become 2^53,
    // which is 9007199254740992 instead of 9007199254740993.
    EXPECT_EQ(number.vt, VT_I8);
    EXPECT_EQ(number.llVal, large);
    EXPECT_TRUE(std::ranges::equal(ArrayElements<std::uint8_t>(list, VT_UI1), some));
    EXPECT_EQ(empty.vt, VT_ARRAY | VT_UI1);
  }
}

TEST(PersistenceTest, AWriterReturnsTheFirstFailure) {
  // This object can be created but not saved. It is put into a property set, a raster info and a
  // list, so the failure arises one level below the object that is written.
  const auto unwritable = Create<IUnknown>(CLSID_RasterFunctionHelper);
  const auto set = MakePropertySet();
  const auto info = MakeRasterInfo();
  const auto list = Create<IArray>(CLSID_ArgumentArray);
  set->SetProperty(u"Helper", Variant(unwritable));
  info->put_Colormap(unwritable);
  list->Add(unwritable);
  for (const auto& object : {set.Query<IUnknown>(), info.Query<IUnknown>(), list.Query<IUnknown>()}) {
    String text;
    ComPtr<IUnknown> json;
    // The caller must get the code of the inner failure, and not success for a document with a
    // gap. Streams and XML pass on E_NOINTERFACE, while the conversion to JSON reports E_FAIL.
    EXPECT_EQ(SaveObject(object, CreateMemoryStream()), E_NOINTERFACE);
    EXPECT_EQ(SaveAsXmlString(object, u"Object", text), E_NOINTERFACE);
    EXPECT_EQ(ObjectToJSON(object, json), E_FAIL);
  }
}

TEST(PersistenceTest, RasterInfosHaveTheirMembersInJSON) {
  // The closing brace is left out on purpose, since the box appears twice: once followed by a
  // spatial reference and once closed directly. Its numbers fit the others: 40 by 20 units with
  // cells of 10 make the 4 by 2 cells of the native extent, and the origin is the upper left
  // corner.
  const std::string box = R"({"xmin":10.0,"ymin":20.0,"xmax":50.0,"ymax":40.0)";
  EXPECT_EQ(JSONOf(MakeRasterInfo()),
            R"({"origin":{"x":10.0,"y":40.0,"spatialReference":{"wkid":32633}},)"
            R"("extent":)" +
                box +
                R"(,"spatialReference":{"wkid":32633}},)"
                R"("geodataXform":{"nativeExtent":{"xmin":0.0,"ymin":0.0,"xmax":4.0,"ymax":2.0},"extent":)" +
                box +
                R"(},"spatialReference":{"wkid":32633},"type":"RectangleTransform"},)"
                R"("blockWidth":128,"blockHeight":64,"bandCount":2,"pixelType":6,"noData":[0,-1],)"
                R"("pixelSizeX":10.0,"pixelSizeY":10.0,"format":"CACHE/LERC","compressionType":"LERC",)"
                R"("firstPyramidLevel":2,"maximumPyramidLevel":5,"packetSize":7,"compressionQuality":1000,)"
                R"("pyramidResamplingType":1,"LERCError":0.001,)"
                R"("statistics":[{"min":-3.0,"max":7.5,"count":8,)"
                R"("skipX":1,"skipY":1,"type":"RasterStatistics"}],)"
                R"("histograms":[{"min":0.0,"max":0.0,"counts":[],"type":"RasterHistogram"},)"
                R"({"min":0.0,"max":2.0,"counts":[5.0,3.0],"type":"RasterHistogram"}],"type":"RasterInfo"})");
}

TEST(PersistenceTest, RasterInfosTakeHandWrittenJSON) {
  // Mixes what people write by hand: names in other cases, the short names dx and dy, a pixel type
  // as a text, and no "type" member, so the class has to be given. Band 0 has null in place of
  // statistics.
  const auto info = FromJSONText(
                        u"{\"BandCount\":3,\"pixelType\":\"f32\",\"NoData\":[1,2.5],\"dx\":2,\"dy\":3,"
                        u"\"statistics\":[null,{\"min\":1,\"max\":4}],\"extent\":{\"xmin\":0,\"ymin\":0,"
                        u"\"xmax\":8,\"ymax\":9}}",
                        u"RasterInfo")
                        .Query<IRasterInfo3>();
  ASSERT_TRUE(info);
  std::int32_t bands = 0, columns = 0, rows = 0;
  rstPixelType type = rstUnknown;
  Variant noData;
  ComPtr<IRasterStatistics> statistics;
  BandStatistics values;
  info->get_BandCount(&bands);
  info->get_PixelType(&type);
  info->get_NoData(&noData);
  info->get_Width(&columns);
  info->get_Height(&rows);
  info->get_Statistics(1, &statistics);
  EXPECT_EQ(bands, 3);
  EXPECT_EQ(type, rstF32);
  // The size is not in the text but follows from the extent and the cell size: 8 / 2 = 4 columns
  // and 9 / 3 = 3 rows.
  EXPECT_EQ(std::make_pair(columns, rows), std::make_pair(4, 3));
  EXPECT_EQ(ArrayElements<double>(noData, VT_R8).size(), 2u) << "the array ends before the bands do";
  ASSERT_TRUE(statistics);
  EXPECT_EQ(statistics->get_Values(&values), S_OK);
  EXPECT_EQ(values.maximum, 4);
}

TEST(PersistenceTest, RasterInfosHaveTheirElementsInXml) {
  std::string elements;
  std::istringstream lines(XmlOf(MakeRasterInfo()));
  // Picks the names of the direct children by their indentation. Two spaces and "<" mark a child;
  // deeper elements have more spaces, and closing tags have a slash next. In "  <BandCount>" the
  // name starts at 3 and ">" is at 12, so 9 characters are taken. The length is tested first
  // because line[3] is read.
  for (std::string line; std::getline(lines, line);)
    if (line.size() > 3 && line.starts_with("  <") && line[3] != '/')
      elements += line.substr(3, line.find_first_of(" >", 3) - 3) + " ";
  EXPECT_EQ(elements,
            "Origin BlockWidth BlockHeight PixelSizeX PixelSizeY GeodataXform Extent NativeSpatialReference "
            "NativeExtent BandCount PixelType NoData FirstPyramidLevel MaximumPyramidLevel Format RasterStatistics_0 "
            "RasterHistogram_0 RasterHistogram_1 ");
}

// Returns copies of the info that were read back from each format.
std::vector<ComPtr<IRasterInfo3>> CopiesOf(const ComPtr<IRasterInfo3>& info) {
  std::vector<ComPtr<IUnknown>> copies(3);
  EXPECT_EQ(CloneThroughStream(info, copies[0]), S_OK);
  EXPECT_EQ(LoadFromXmlString(FromUtf8(XmlOf(info)), copies[1]), S_OK);
  copies[2] = FromJSONText(FromUtf8(JSONOf(info)));
  std::vector<ComPtr<IRasterInfo3>> infos;
  // A copy that could not be read, or that is of another class, becomes null in the list. Callers
  // therefore check each copy before they use it.
  for (const auto& copy : copies) infos.push_back(copy.Query<IRasterInfo3>());
  return infos;
}

Variant MakeVariants(std::initializer_list<Variant> values) {
  Variant array = MakeArray(VT_VARIANT, values.size());
  // Each value is taken as a copy and then detached, so that its content belongs to the array from
  // then on. Without Detach, the copy would free the content at the end of the lambda and the
  // array would keep a dangling pointer.
  std::transform(values.begin(), values.end(), ArrayElements<VARIANT>(array, VT_VARIANT).begin(),
                 [](Variant value) { return value.Detach(); });
  return array;
}

TEST(PersistenceTest, NoDataStaysWithItsBand) {
  constexpr double nan = std::numeric_limits<double>::quiet_NaN();
  const double reals[] = {2.5, 0};
  struct Case {
    std::int32_t bandCount;
    Variant noData;
    Values expected;
  };
  // A single value holds for all bands, an array gives one value for each band, and an empty
  // element marks a band without a NoData value. Such holes must keep their place: in {empty, 5,
  // empty} the 5 belongs to band 1 and must not move to band 0.
  const Case cases[] = {
      {1, Variant(nan), {nan}},
      {3, Variant(7), {7, 7, 7}},
      {2, MakeArray(reals), {2.5, 0}},
      {3, MakeArray(reals), {2.5, 0, 0}},  // the last one also holds for all bands after it
      {2, MakeVariants({Variant(nan), Variant(1)}), {nan, 1}},
      {3, MakeVariants({Variant(), Variant(5), Variant()}), {hole, 5, hole}},
      {0, MakeVariants({Variant(), Variant(5)}), {hole, 5}},  // no band count: the array tells how many there are
      {0, Variant(4), {4, 4}},
  };
  for (const auto& [bandCount, noData, expected] : cases) {
    const auto info = Create<IRasterInfo3>(CLSID_RasterInfo);
    info->put_BandCount(bandCount);
    info->put_NoData(noData);
    for (const auto& copy : CopiesOf(info)) {
      ASSERT_TRUE(copy);
      Variant read;
      copy->get_NoData(&read);
      // Counts along the expected values and not the band count, which is 0 in two of the cases.
      for (std::int32_t band = 0; band < std::ssize(expected); ++band) {
        const auto wanted = expected[static_cast<std::size_t>(band)];
        double value = 0;
        // Whether a band has a NoData value at all is compared first. Only if it has one does the
        // number matter.
        ASSERT_EQ(NoDataOfBand(read, band, value), wanted.has_value()) << bandCount << " bands, band " << band;
        // A NaN is not equal to itself, so two NaN need a condition of their own.
        EXPECT_TRUE(!wanted || value == *wanted || (std::isnan(value) && std::isnan(*wanted))) << value;
      }
    }
  }
}

TEST(PersistenceTest, StatisticsStayWithTheirBand) {
  const auto info = MakeRasterInfo();
  // The first band loses its statistics and only the second has some. A form that wrote just the
  // existing ones, without their band, would give them to band 0 when read.
  info->put_Statistics(0, nullptr);
  info->put_Statistics(1, MakeStatistics({.isValid = true, .minimum = -9, .maximum = 9}));
  for (const auto& copy : CopiesOf(info)) {
    ASSERT_TRUE(copy);
    ComPtr<IRasterStatistics> first, second;
    BandStatistics values;
    EXPECT_EQ(copy->get_Statistics(0, &first), S_OK);
    EXPECT_EQ(copy->get_Statistics(1, &second), S_OK);
    // Missing statistics are read as null together with S_OK, and not as a failure.
    EXPECT_FALSE(first);
    ASSERT_TRUE(second);
    second->get_Values(&values);
    EXPECT_EQ(values.maximum, 9);
    EXPECT_TRUE(std::isnan(values.median)) << "it was not computed";
  }
}

TEST(PersistenceTest, JSONHasTheLevelsOfStoredRasters) {
  const auto info = Create<IRasterInfo3>(CLSID_RasterInfo);
  // Two levels with different cell sizes, and a second one whose width and height differ, so that
  // mixed-up levels or swapped directions are noticed.
  info->put_LODInfos(MakeRasterLODInfos({{1, 1}, {2, 3}}));
  ComPtr<IRasterLODInfos> levels;
  double x = 0, y = 0;
  FromJSONText(FromUtf8(JSONOf(info))).Query<IRasterInfo3>()->get_LODInfos(&levels);
  ASSERT_TRUE(levels);
  EXPECT_EQ(levels->GetCellSize(1, &x, &y), S_OK);
  EXPECT_EQ(std::make_pair(x, y), std::make_pair(2.0, 3.0));
}

TEST(PersistenceTest, RasterInfosAreWrittenInTheVersionOfTheDocument) {
  // Versions of the document, and of the raster info in it. 0: it cannot be saved.
  const std::pair<std::int32_t, std::int16_t> written[] = {{3, 0}, {4, 6}, {5, 7}, {7, 7}, {8, 8}, {370, 8}};
  for (const auto& [document, expected] : written) {
    const auto info = MakeRasterInfo();
    const auto persist = info.Query<IPersistStream>();
    const auto stream = Make<VersionedStream>(document);
    std::int16_t version = 0;
    EXPECT_EQ(persist->Save(stream, /*clearDirty=*/false), expected ? S_OK : E_FAIL);
    if (expected == 0) {
      EXPECT_EQ(BytesLeft(stream), 0u) << "a failed save writes nothing";
      continue;
    }
    // The saved data begins with the version as a 16-bit number. The stream is rewound again after
    // looking at it, because Load has to read the version itself.
    Rewind(stream);
    EXPECT_EQ(Read(stream, version), S_OK);
    EXPECT_EQ(version, expected);
    Rewind(stream);
    const auto copy = Create<IRasterInfo3>(CLSID_RasterInfo);
    EXPECT_EQ(copy.Query<IPersistStream>()->Load(stream), S_OK);
    // Nothing may be left over: in a document other objects follow in the same stream, and they
    // would be read from the wrong position.
    EXPECT_EQ(BytesLeft(stream), 0u);
    std::int32_t resampling = 0;
    copy->get_PyramidResamplingType(&resampling);
    // The sample has the value 1. Document 4 contains version 6, which has no room for it, so the
    // copy keeps its default of -1; document 5 contains version 7 and returns the 1.
    EXPECT_EQ(resampling, expected >= 7 ? 1 : -1);  // older versions do not store it
  }
}

TEST(PersistenceTest, OlderDocumentsContainFewerFieldsOfATemplate) {
  const auto original = Create<IRasterFunctionTemplate>(CLSID_RasterFunctionTemplate);
  // Each text is the version of the template class that added the field.
  original->put_Help(u"3");
  original->put_Tag(u"4");
  original->put_ThumbnailEx(u"5");
  // Document 3 is too old for a template of whatever version, so saving fails instead of leaving
  // out everything.
  EXPECT_EQ(original.Query<IPersistStream>()->Save(Make<VersionedStream>(3), /*clearDirty=*/false), E_FAIL);
  // Shows which fields arrive in each document. Document 4 has none of the three, 5 adds the help,
  // 6 and 7 also have the tag, and 8 has all of them.
  const std::pair<std::int32_t, const char16_t*> kept[] = {{4, u""}, {5, u"3"}, {6, u"34"}, {7, u"34"}, {8, u"345"}};
  for (const auto& [document, expected] : kept) {
    const auto stream = Make<VersionedStream>(document);
    const auto copy = Create<IRasterFunctionTemplate>(CLSID_RasterFunctionTemplate);
    ASSERT_EQ(original.Query<IPersistStream>()->Save(stream, /*clearDirty=*/false), S_OK);
    Rewind(stream);
    ASSERT_EQ(copy.Query<IPersistStream>()->Load(stream), S_OK);
    EXPECT_EQ(BytesLeft(stream), 0u);
    BString help, tag, thumbnail;
    copy->get_Help(&help);
    copy->get_Tag(&tag);
    copy->get_ThumbnailEx(&thumbnail);
    // The three texts are joined, so a field that was dropped is simply missing: "34" means that
    // the help and the tag arrived but the thumbnail did not.
    EXPECT_EQ(String(help.Text()) + String(tag.Text()) + String(thumbnail.Text()), expected) << document;
  }
}

// ---- the converter

TEST(JSONConverterTest, WritesAnObjectOnceAndRefersToIt) {
  const auto converter = Create<IRasterJSONConverter>(CLSID_RasterJSONConverter);
  const auto scalar = Create<IScalar>(CLSID_Scalar);
  scalar->put_Value(Variant(1.5));
  const auto set = MakePropertySet();
  set->SetProperty(u"A", Variant(scalar));
  set->SetProperty(u"B", Variant(scalar));
  // The switch is set on this object but also holds for JSONOf, which is not given the converter.
  converter->put_UseObjectDictionary(VARIANT_TRUE);
  const std::string json = JSONOf(set);
  // An object gets its number when it is finished, after its members. The scalar is therefore 1
  // and the set around it 2, and the second use of the scalar is only a reference to 1.
  EXPECT_EQ(json, R"({"A":{"value":1.5,"type":"Scalar","_object_id":1},"B":{"_object_ref_id":1},)"
                  R"("type":"PropertySet","_object_id":2})");
  const auto read = FromJSONText(FromUtf8(json)).Query<IPropertySet>();
  converter->put_UseObjectDictionary(VARIANT_FALSE);
  // Both properties have to be the same object again, not two equal ones. They were read before
  // the dictionary was switched off, so they do not depend on it any more.
  const auto a = ObjectOf<IScalar>(PropertyOf(read, u"A")), b = ObjectOf<IScalar>(PropertyOf(read, u"B"));
  EXPECT_TRUE(a && a == b);
  EXPECT_FALSE(FromJSONText(u"{\"_object_ref_id\":1}"))
      << "The dictionary was switched off, so its objects are forgotten.";
}

// A result that is used twice on each of 20 levels expands to a million objects, but only 20 of them are different.
TEST(SharedTemplatesTest, AreWrittenOnceAndComputeTheSame) {
  // Makes a template from a function and its arguments. A template given as an argument is used as
  // it is, so passing one template twice makes both arguments share it.
  const auto makeTemplate = [](const char* function, const Named& values) {
    const auto made = Create<IRasterFunctionTemplate>(CLSID_RasterFunctionTemplate);
    made->put_Function(CreateFunction(function));
    made->put_Arguments(CreateArguments(function, values));
    return made;
  };
  const ComPtr<Raster> input = MakeRaster({1, 1, rstF64, {{3}}});
  ComPtr<IRasterFunctionTemplate> doubled;
  constexpr int levels = 20, sum = 1;
  for (int i = 0; i < levels; ++i) {
    // The first level adds 2 to the pixel 3. Each further level adds the previous result to
    // itself, so both rasters are the same object.
    const Variant below = i == 0 ? Variant(2.0) : Variant(doubled);
    doubled = makeTemplate("ArithmeticFunction",
                           {{u"Raster", i == 0 ? ValueOf(input) : below}, {u"Raster2", below}, {u"Operation", sum}});
  }
  // With 20 levels this is 5 * 2^19 = 2621440.
  const double expected = 5 * std::pow(2, levels - 1);  // 3 + 2, then doubled on each further level
  const auto compute = [](const ComPtr<IUnknown>& chain) {
    return Read(Apply("IdentityFunction", {{u"Raster", Variant(chain)}}));
  };
  EXPECT_EQ(compute(doubled), Values{expected});
  // The input raster has pixels in memory, so this chain is copied in a way that shares them, and
  // the copy must compute the same number.
  ComPtr<IUnknown> copy;
  ASSERT_EQ(CloneWithSharedPixels(doubled, copy), S_OK);
  EXPECT_EQ(compute(copy), Values{expected});

  // The same without pixels, which documents do not contain.
  ComPtr<IRasterFunctionTemplate> open =
      makeTemplate("ArithmeticFunction", {{u"Raster", 1.0}, {u"Raster2", 2.0}, {u"Operation", sum}});
  for (int i = 1; i < levels; ++i)
    open = makeTemplate("ArithmeticFunction",
                        {{u"Raster", Variant(open)}, {u"Raster2", Variant(open)}, {u"Operation", sum}});
  // Written out in full, the levels would make 1 + 2 + 4 + ... + 2^19 = 1048575 templates. Even
  // one byte for each would exceed the limit, so staying below it proves that shared templates are
  // written once.
  EXPECT_LT(Saved(open).size(), 100'000u);
  ASSERT_EQ(CloneThroughStream(open, copy), S_OK);
  EXPECT_EQ(Saved(copy), Saved(open));
  const std::string json = JSONOf(open);
  // The object dictionary is not switched on in this test, so sharing templates in JSON must work
  // without it.
  EXPECT_LT(json.size(), 100'000u);
  ASSERT_TRUE(copy = FromJSONText(FromUtf8(json))) << ToUtf8(ErrorText());
  EXPECT_EQ(JSONOf(copy), json);
  const std::string xml = XmlOf(open);
  EXPECT_LT(xml.size(), 100'000u);
  ASSERT_EQ(LoadFromXmlString(FromUtf8(xml), copy), S_OK) << ToUtf8(ErrorText());
  EXPECT_EQ(XmlOf(copy), xml);
}

TEST(XmlTest, RefusesAReferenceToNoEarlierElement) {
  ComPtr<IUnknown> read;
  const String open = uR"(<A xsi:type="RasterFunctionTemplate" )";
  // The first text refers to an element that does not exist. In the second, the function refers to
  // the template that contains it and that is still being read; accepting this would make an
  // object contain itself.
  for (const String& text : {open + u"ref=\"1\"/>", open + u"id=\"1\"><Function ref=\"1\"/></A>"})
    EXPECT_EQ(LoadFromXmlString(text, read), E_FAIL) << ToUtf8(text);
}

TEST(JSONConverterTest, RefusesMembersThatCannotBeRead) {
  // A member that is present but has an unusable value must make the whole object fail, and must
  // not silently be left at its default.
  for (const char16_t* json :
       {uR"({"type": "RasterInfo", "blockWidth": "wide"})", uR"({"type": "RasterInfo", "pixelType": "S99"})",
        uR"({"type": "SlopeFunction", "pixelType": "S99"})"}) {
    ClearErrors();
    ComPtr<IUnknown> read;
    EXPECT_TRUE(Failed(ObjectFromJSON(ParseJSONObject(json), /*typeName=*/nullptr, read))) << ToUtf8(json);
  }
  rstPixelType type = rstUnknown;
  FromJSONText(uR"({"type": "SlopeFunction", "pixelType": "S16"})").Query<IRasterFunction>()->get_PixelType(&type);
  EXPECT_EQ(type, rstS16);
  // An empty text is different from a wrong one: it stands for a member that was not given, and
  // the rest is still read.
  EXPECT_TRUE(FromJSONText(uR"({"type": "RasterInfo", "blockWidth": "", "extent": ""})")) << "not given";
}

TEST(JSONConverterTest, LimitsTheSizeOfReferencedObjects) {
  String json = u"{\"type\":\"PropertySet\",\"_object_id\":0}";
  // Each step wraps the previous text once as A and refers to it by number as B. The text thus
  // grows by a constant amount per step, while the number of paths to the innermost set doubles,
  // up to 2^59 for the 60 sets.
  for (int i = 1; i < 60; ++i)  // each set contains the previous one twice
    json = u"{\"type\":\"PropertySet\",\"A\":" + json + u",\"B\":{\"_object_ref_id\":" +
           NumberToText(std::int64_t{i - 1}) + u"},\"_object_id\":" + NumberToText(std::int64_t{i}) + u"}";
  const auto read = FromJSONText(json);
  const auto stream = CreateMemoryStream();
  EXPECT_EQ(SaveObject(read, stream), S_OK) << "It would not end if it wrote 2^59 objects.";
  // The numbers that were read are still known to the converter. Switching the dictionary off
  // forgets them, so that they do not meet the numbers of later tests.
  Create<IRasterJSONConverter>(CLSID_RasterJSONConverter)->put_UseObjectDictionary(VARIANT_FALSE);
}

TEST(JSONConverterTest, GivesNoObjectIdsToPlainJson) {
  const auto converter = Create<IRasterJSONConverter>(CLSID_RasterJSONConverter);
  // Plain JSON is only passed through and has no class of its own. A number added to it would
  // change the data of the caller, so it is written out twice instead.
  const auto plain = ParseJSONObject(u"{\"a\":1}");
  const auto size = Make<Pnt>(3, 4);
  const auto set = MakePropertySet();
  for (const char16_t* name : {u"A", u"B"}) set->SetProperty(name, Variant(plain));
  for (const char16_t* name : {u"C", u"D"}) set->SetProperty(name, Variant(size->Identity()));
  converter->put_UseObjectDictionary(VARIANT_TRUE);
  const std::string json = JSONOf(set);
  // The point gets the number 1, which shows that the two plain objects before it did not use up
  // numbers. The set again comes last, with 2.
  EXPECT_EQ(json, R"({"A":{"a":1},"B":{"a":1},"C":{"x":3.0,"y":4.0,"_object_id":1},"D":{"_object_ref_id":1},)"
                  R"("type":"PropertySet","_object_id":2})");
  const auto read = FromJSONText(FromUtf8(json)).Query<IPropertySet>();
  converter->put_UseObjectDictionary(VARIANT_FALSE);
  EXPECT_TRUE(ObjectOf<IPnt>(PropertyOf(read, u"C")));
  EXPECT_EQ(ObjectOf<IPnt>(PropertyOf(read, u"C")), ObjectOf<IPnt>(PropertyOf(read, u"D")));
}

// A list class implemented by a host.
class HostList final : public Object<IObjectList> {
 public:
  // Makes a new array on each call, with numbers that are wrapped as objects since the array holds
  // objects only.
  HRESULT get_Objects(IArray** out) override {
    const auto objects = MakeObjectArray();
    for (const double value : {1.5, 2.5}) objects->Add(AsObject(Variant(value)));
    return CopyToOut(objects, out);
  }
};
class HostPairs final : public Object<INameValueList> {
 public:
  // Starts the enumeration again, so that the same list can be written more than once.
  HRESULT Reset() override {
    m_next = 0;
    return S_OK;
  }
  HRESULT Next(BSTR* name, BSTR* value) override {
    // S_FALSE ends the enumeration after the two pairs "b" = "1" and "a" = "".
    if (m_next == 2) return S_FALSE;
    CopyToOut(m_next == 0 ? u"b" : u"a", name);
    // The position moves on only here, after the name has been chosen with the old value. Moving
    // it earlier would combine the name of one pair with the value of the next.
    return CopyToOut(m_next++ == 0 ? u"1" : u"", value);
  }

 private:
  int m_next = 0;
};

TEST(JSONConverterTest, WritesListsOfHosts) {
  EXPECT_EQ(JSONOf(Make<HostList>()->Identity()), R"([{"value":1.5,"type":"Scalar"},{"value":2.5,"type":"Scalar"}])");
  // The pairs keep the order of the host, b before a, and an empty value is written as an empty
  // text instead of being left out.
  EXPECT_EQ(JSONOf(Make<HostPairs>()->Identity()), R"({"b":"1","a":""})");
}

TEST(JSONConverterTest, KnowsObjectsByTheirMembers) {
  // Without a "type", the members decide: x and y alone are a size or position, and a z makes it a
  // map point. A type that the caller gives is found in any case of letters, as "spatialreference"
  // and "POLYLINE" show.
  EXPECT_TRUE(FromJSONText(u"{\"x\":1,\"y\":2}").Query<IPnt>());
  EXPECT_TRUE(FromJSONText(u"{\"x\":1,\"y\":2,\"z\":3}").Query<IMapPoint>());
  EXPECT_TRUE(FromJSONText(u"{\"xmin\":1,\"ymin\":2,\"xmax\":3,\"ymax\":4}").Query<IEnvelope>());
  EXPECT_TRUE(FromJSONText(u"{\"wkid\":4326}", u"spatialreference").Query<ISpatialReference>());
  EXPECT_TRUE(FromJSONText(u"{\"paths\":[[[0,0],[1,1]]]}", u"POLYLINE").Query<IGeometry>());
  EXPECT_TRUE(FromJSONText(u"{\"paths\":[[[0,0],[1,1]]]}").Query<IGeometry>());
  EXPECT_TRUE(FromJSONText(u"{\"wkid\":4326}").Query<ISpatialReference>());
  // In GeoJSON the member "type" names a kind of geometry and not a class, so it must not be
  // looked up among the class names.
  EXPECT_TRUE(FromJSONText(u"{\"type\":\"LineString\",\"coordinates\":[[0,0],[1,1]]}").Query<IGeometry>());
  ClearErrors();
  EXPECT_FALSE(FromJSONText(u"{\"a\":1}"));
  // The message quotes the JSON that was refused, so that its place in a long document can be
  // found.
  EXPECT_NE(ErrorText().find(u"Missing Type Name: {\"a\":1}"), String::npos);
  ClearErrors();
  EXPECT_FALSE(FromJSONText(u"{\"type\":\"NoSuchClass\"}"));
  EXPECT_NE(ErrorText().find(u"Can't be Deserialized: {\"type\":\"NoSuchClass\"}"), String::npos);
}

TEST(PersistenceTest, NamesTheClassThatIsUnknown) {
  // Clears the error after comparing it, so that the next check cannot pass because of the
  // previous message.
  const auto expect = [](const char16_t* message) {
    EXPECT_NE(ErrorText().find(message), String::npos) << ToUtf8(ErrorText());
    ClearErrors();
  };
  ClearErrors();
  // Leaving out "Function" is treated as a likely slip, at the end of a name as here or in its
  // middle as in "SlopeArguments" below, and the message suggests the full name.
  EXPECT_FALSE(FromJSONText(u"{\"type\":\"Slope\"}"));
  expect(u"Slope: There is no such class. Did you mean SlopeFunction?");
  ComPtr<IUnknown> read;
  EXPECT_LT(LoadFromXmlString(u"<SlopeArguments/>", read), 0);
  expect(u"SlopeArguments: There is no such class. Did you mean SlopeFunctionArguments?");
  const ComPtr<IStream> stream = CreateMemoryStream();
  // Builds the beginning of a saved object by hand, with the identifier of a class that does not
  // exist. There is no name to show in this case, so the message has the identifier in braces.
  ASSERT_EQ(Write(stream, "01234567-89AB-CDEF-0123-456789ABCDEF"_guid), S_OK);
  ASSERT_EQ(Write(stream, std::uint32_t{0}), S_OK);
  ASSERT_EQ(Rewind(stream), S_OK);
  EXPECT_EQ(LoadObject(read, stream), E_FAIL);
  expect(u"{01234567-89AB-CDEF-0123-456789ABCDEF}: There is no such class.");
}

TEST(JSONConverterTest, KeepsPropertiesAsTexts) {
  const auto set = MakePropertySet();
  const auto message = Create<IGPMessage>(CLSID_GPMessage);
  message->put_ErrorCode(7);
  set->SetProperty(u"Count", Variant(3));
  set->SetProperty(u"Half", Variant(0.5));
  // Dates are counted in days from 30 December 1899, so 45292 is 1 January 2024. The other date is
  // the first day after 31 December 9999, and a placeholder is written for it.
  set->SetProperty(u"Day", Variant::Date(45292));
  set->SetProperty(u"Year 10000", Variant::Date(2958466));  // too late for a text
  set->SetProperty(u"Message", Variant(message));
  set->SetProperty(u"Nothing", Variant(ComPtr<IUnknown>()));
  const std::string json = JSONOf(set);
  EXPECT_EQ(json, R"({"Count":"3","Half":"0.5","Day":"2024-01-01","Year 10000":"<?>",)"
                  R"("Message":{"messageType":0,"errorCode":7,"description":""},"Nothing":null,"type":"PropertySet"})");
  // The way back is not complete: the numbers were written as texts, and "type" becomes a property
  // of its own. The message has no "type" from which its class could be found, so it comes back as
  // the text of its JSON.
  const auto read = FromJSONText(FromUtf8(json)).Query<IPropertySet>();
  EXPECT_EQ(To<String>(PropertyOf(read, u"type")), u"PropertySet");
  EXPECT_EQ(To<String>(PropertyOf(read, u"Message")), u"{\"messageType\":0,\"errorCode\":7,\"description\":\"\"}");
}

TEST(JSONConverterTest, KeepsTheBrowseNamesAndConnectionsOfWorkspaces) {
  const String json =
      u"{\"factoryProgID\":\"toviDataSources.Database\",\"namestring\":\"/data\",\"path\":\"/data\","
      u"\"type\":\"WorkspaceName\",\"browsename\":\"Towns\","
      u"\"connectionproperties\":{\"Server\":\"x\",\"type\":\"PropertySet\"}}";
  const auto name = FromJSONText(json);
  // The whole text is compared, so the members must also keep their order and their values. The
  // copy made below has to keep them in the same way, including the connection.
  EXPECT_EQ(JSONOf(name), ToUtf8(json));
  ComPtr<IUnknown> copy;
  ASSERT_EQ(CloneAs<IUnknown>(name.Get(), &copy), S_OK);
  EXPECT_EQ(JSONOf(copy), ToUtf8(json));
}

TEST(JSONConverterTest, RefusesListsAndTablesThatItCannotReadWhole) {
  // An empty list is valid, but a missing one is not, and neither is null as an element. An
  // element that fails inside, like counts of an unknown class, passes on its own error code.
  const std::pair<const char16_t*, HRESULT> cases[] = {
      {u"{\"type\":\"RasterHistograms\",\"histograms\":[]}", S_OK},
      {u"{\"type\":\"RasterHistograms\",\"histograms\":[{\"min\":0,\"max\":2,\"counts\":[5,3]}]}", S_OK},
      {u"{\"type\":\"RasterHistograms\",\"histograms\":[null]}", E_INVALIDARG},
      {u"{\"type\":\"RasterHistograms\",\"histograms\":[{\"counts\":{\"type\":\"NoSuchClass\"}}]}", E_FAIL},
      {u"{\"type\":\"RasterHistograms\"}", E_INVALIDARG},
      {u"{\"type\":\"RecordSet\",\"fields\":[{\"name\":\"A\",\"type\":\"NoSuchType\"}]}", E_INVALIDARG},
  };
  for (const auto& [json, expected] : cases) {
    ComPtr<IUnknown> object;
    EXPECT_EQ(ObjectFromJSON(ParseJSONObject(json), /*typeName=*/nullptr, object), expected) << ToUtf8(json);
    // A failure must not leave a partly filled object behind that a caller could use by mistake.
    EXPECT_EQ(object != nullptr, expected == S_OK) << ToUtf8(json);
  }
}

TEST(JSONConverterTest, ReadsHistogramsIntoTheirCollection) {
  const auto json = ParseJSONObject(
      uR"({"type": "RasterHistograms", "histograms": [
      {"min": 0, "max": 2, "counts": [5, 3]}, {"min": 1, "max": 4, "counts": [7]}]})");
  ComPtr<IUnknown> read, copy;
  ASSERT_EQ(ObjectFromJSON(json, /*typeName=*/nullptr, read), S_OK);
  // The collection is checked after another trip through a stream, so both reading JSON and saving
  // must keep the order of its elements.
  ASSERT_EQ(CloneThroughStream(read, copy), S_OK);
  const auto histograms = copy.Query<IRasterHistograms>();
  ComPtr<IRasterHistogram> second;
  BandHistogram values;
  ASSERT_TRUE(histograms);
  ASSERT_EQ(histograms->get_Element(1, &second), S_OK);
  second->get_Values(&values);
  EXPECT_EQ(values.counts, std::vector<double>{7});
  // With two elements the valid indexes are 0 and 1, so 2 is refused instead of returning null.
  EXPECT_EQ(histograms->get_Element(2, &second), E_INVALIDARG);
}

TEST(JSONConverterTest, MakesCopiesOfRegisteredPrototypes) {
  const auto mapper = Create<IRasterJSONTypeMapper>(CLSID_RasterJSONTypeMapper);
  // This is a second interface of the same object, so what is registered through one of them is
  // found through the other.
  const auto named = mapper.Query<IRasterFunctionTemplateMapper>();
  const auto chain = Create<IRasterFunctionTemplate>(CLSID_RasterFunctionTemplate);
  ComPtr<IRasterFunctionTemplate> copy;
  ComPtr<IUnknown> object;
  mapper->Register(u"Mine", chain);
  mapper->Register(u"Point2", Make<Pnt>(1, 2)->Identity());
  EXPECT_EQ(named->CreateFunctionTemplate(u"Mine", &copy), S_OK);
  // The caller gets a copy and may change it. Returning the prototype itself would let such
  // changes reach all later copies.
  EXPECT_TRUE(copy && copy != chain);
  EXPECT_EQ(named->CreateFunctionTemplate(u"none", &copy), E_INVALIDARG);  // stands for no template
  EXPECT_EQ(named->CreateFunctionTemplate(u"mine", &copy), E_FAIL);        // case-sensitive
  EXPECT_EQ(mapper->CreateObject(u"Point2", &object), S_OK);
  EXPECT_EQ(CoordsOf(object.Query<IPnt>()).y, 2);
  mapper->Register(u"Unique", Create<IUnknown>(CLSID_RasterFunctionHelper));
  EXPECT_EQ(mapper->CreateObject(u"Unique", &object), S_OK) << "the name is known, but its prototype cannot be copied";
  // The two ways of creating differ here: CreateObject succeeds without an object, while
  // CreateFunctionTemplate below reports a failure.
  EXPECT_FALSE(object);
  EXPECT_EQ(named->CreateFunctionTemplate(u"Unique", &copy), E_FAIL);
  // Takes several names separated by commas and ignores the space after a comma. If none of the
  // names is registered any more, as in the next call, the result is S_FALSE and no error.
  EXPECT_EQ(mapper->Unregister(u"Mine, Point2"), S_OK);
  EXPECT_EQ(mapper->Unregister(u"Mine"), S_FALSE);
  mapper->Clear();
  EXPECT_EQ(mapper->CreateObject(u"Point2", &object), REGDB_E_CLASSNOTREG);
}

// ---- arguments in handwritten JSON

ComPtr<IRasterFunctionArguments2> ArgumentsFrom(const char16_t* json) {
  // Starts from empty arguments, so each value that is found in the result comes from the JSON or
  // is a default. Null means that the JSON was refused.
  const auto arguments = CreateArguments("ArithmeticFunction", {}).Query<IRasterFunctionArguments2>();
  return arguments->FromJSON(ParseJSONObject(json), /*mapper=*/nullptr) == S_OK ? arguments : nullptr;
}

TEST(ArgumentsJSONTest, AcceptsConstantsAndVariablesAsRasters) {
  const auto raster = MakeRaster({.columns = 1, .rows = 1, .bands = {{10}, {20}}});
  // Fills a variable that is still open with the raster, runs the function and returns the first
  // pixel of the second band, which is 20 in the input. It returns -1 if no dataset could be made.
  const auto compute = [&](const char16_t* json) {
    const auto arguments = ArgumentsFrom(json);
    Variant input;
    arguments->GetValue(u"Raster", &input);
    const auto open = ObjectOf<IRasterFunctionVariable>(input);
    // Reading the JSON only marks the place for the raster. The value has to be given before the
    // function is bound to the arguments.
    if (open) open->UpdateValue(raster->Identity());
    ComPtr<BasicRasterDataset> dataset;
    MakeFunctionDataset(CreateFunction("ArithmeticFunction"), arguments, dataset);
    return dataset ? Read(dataset->FullRaster(), /*band=*/1)[0].value() : -1;
  };
  EXPECT_EQ(compute(u"{\"Raster2\":3}"), 23) << "without a raster, the first one remains a variable";
  // A list of constants has one for each band, so the second band uses the 2: 20 - 2 = 18. The
  // next case gives the operation by name and uses one constant for both bands: 20 * 4 = 80.
  EXPECT_EQ(compute(u"{\"Raster\":\"$$\",\"Raster2\":[1,2],\"Operation\":2}"), 18);
  EXPECT_EQ(compute(u"{\"Raster\":\"$\",\"Raster2\":4,\"Operation\":\"Product\"}"), 80);
  // The inner function adds 1 and the outer one adds 2 to its result: 20 + 1 + 2 = 23. The
  // function is named without the ending "Function".
  EXPECT_EQ(compute(u"{\"Raster\":{\"rasterFunction\":\"Arithmetic\",\"rasterFunctionArguments\":{\"Raster2\":1}},"
                    u"\"Raster2\":2}"),
            23);
  // Anything that is neither a constant, a variable nor a known object is refused while reading,
  // and not later when pixels are needed.
  for (const char16_t* refused : {u"{\"Raster\":{}}", u"{\"Raster\":true}", u"{\"Raster\":{\"type\":\"NoSuchClass\"}}"})
    EXPECT_FALSE(ArgumentsFrom(refused)) << ToUtf8(refused);
}

TEST(ArgumentsJSONTest, ConvertsValuesByNameAndContent) {
  const auto arguments = Create<IRasterFunctionArguments2>(CLSID_RasterFunctionTemplateArguments);
  const String box = u"{\"xmin\":0,\"ymin\":0,\"xmax\":2,\"ymax\":2}";
  // The first transform stretches the unit square to twice its size, and the second moves it by 5
  // in both directions. Their order matters, which the point below makes visible.
  const String doubled = FromUtf8(JSONOf(MakeRectangleTransform({0, 0, 1, 1}, {0, 0, 2, 2}, nullptr)));
  const String moved = FromUtf8(JSONOf(MakeRectangleTransform({0, 0, 1, 1}, {5, 5, 6, 6}, nullptr)));
  const auto json = ParseJSONObject(u"{\"Texts\":[\"a\",\"b\"],\"Whole\":[1,2],\"Reals\":[1,2.5],\"Colormap\":[]," +
                                    (u"\"Extent\":" + box + u",\"extent2\":" + box) + u",\"GeodataTransforms\":[" +
                                    doubled + u"," + moved + u"]}");
  ASSERT_TRUE(json);
  ASSERT_EQ(arguments->FromJSON(json, /*mapper=*/nullptr), S_OK);
  // Used three times: on the arguments just read, and on copies from a stream and from XML, since
  // the types that were chosen while reading JSON have to survive both.
  const auto check = [](IRasterFunctionArguments* read) {
    const auto value = [&](const char16_t* name) {
      Variant out;
      read->GetValue(name, &out);
      return out;
    };
    EXPECT_EQ(ElementsOf(ObjectOf<IStringArray>(value(u"Texts")).Get()), (std::vector<String>{u"a", u"b"}));
    // Whole numbers alone become a list of integers. A single 2.5 turns the entire list into real
    // numbers, as the next line shows.
    EXPECT_EQ(ElementsOf(ObjectOf<ILongArray>(value(u"Whole")).Get()), (std::vector<std::int32_t>{1, 2}));
    EXPECT_EQ(ElementsOf(ObjectOf<IDoubleArray>(value(u"Reals")).Get()), (std::vector<double>{1, 2.5}));
    // An empty list has no elements from which a type could be chosen, so the value is left empty.
    EXPECT_TRUE(IsEmpty(value(u"Colormap")));
    EXPECT_TRUE(ObjectOf<IEnvelope>(value(u"Extent")));
    EXPECT_TRUE(ObjectOf<IJSONObject>(value(u"extent2"))) << "only the template knows its type";
    const auto transform = ObjectOf<IGeodataXform>(value(u"GeodataTransforms"));
    ASSERT_TRUE(transform);
    WKSPoint point{1, 3};
    EXPECT_EQ(transform->TransformPoints(toviNativeToMap, 1, &point), S_OK);
    // Stretching gives (2, 6) and moving then gives (7, 11). In the other order the result would
    // be (12, 16). The way back has to undo the moving first.
    EXPECT_EQ(std::make_pair(point.x, point.y), std::make_pair(7.0, 11.0)) << "The first transform is applied first.";
    EXPECT_EQ(transform->TransformPoints(toviMapToNative, 1, &point), S_OK);
    EXPECT_EQ(std::make_pair(point.x, point.y), std::make_pair(1.0, 3.0));
  };
  check(arguments);
  ComPtr<IUnknown> copy;
  ASSERT_EQ(CloneThroughStream(arguments, copy), S_OK);
  check(copy.Query<IRasterFunctionArguments>());
  ASSERT_EQ(LoadFromXmlString(FromUtf8(XmlOf(arguments)), copy), S_OK);
  check(copy.Query<IRasterFunctionArguments>());
}

TEST(ArgumentsTest, SupportErrorInfoExceptForSomeClasses) {
  // These are the names without the ending "FunctionArguments". The list works in both directions:
  // a class that is missing here must support the interface, and one that is listed must not.
  const std::set<TextView> exceptions{u"AnomalyDetection",
                                      u"ArgStatistics",
                                      u"Blend",
                                      u"CCDC",
                                      u"Colormap",
                                      u"ColormapToRGB",
                                      u"Contour",
                                      u"Curvature",
                                      u"DetectChange",
                                      u"Downsample",
                                      u"FlowDirection",
                                      u"GCS360",
                                      u"GSD",
                                      u"Geometric",
                                      u"GeometricMedian",
                                      u"Gradient",
                                      u"Hillshade",
                                      u"InterpolateRasterByDimension",
                                      u"LabelBadBands",
                                      u"LandTrendr",
                                      u"MergeRasters",
                                      u"MosaicRasters",
                                      u"PanSharpenGramSchmidt",
                                      u"Pansharpening",
                                      u"PrincipalComponentAnalysis",
                                      u"RJPEG",
                                      u"RasterCorrelation",
                                      u"Reproject",
                                      u"S1RadiometricCalibration",
                                      u"SAI",
                                      u"SegmentMeanShift",
                                      u"Slope",
                                      u"SpectralAngleMapper",
                                      u"SpectralUnmixing",
                                      u"SubsetBands",
                                      u"Table",
                                      u"TransposeBits",
                                      u"Transpose",
                                      u"TrendAnalysis",
                                      u"TrendToRGB"};
  const auto supportsErrorInfo = [](TextView className) {
    ComPtr<IUnknown> object;
    EXPECT_EQ(CreateByTypeName(className, object), S_OK) << ToUtf8(className);
    return object.Query<ISupportErrorInfo>() != nullptr;
  };
  for (const auto& arguments : FilledArguments()) {
    const TextView name = arguments->About().name, ending = u"FunctionArguments";
    // Only names with this ending can be looked up in the list above. The others are skipped.
    if (!name.ends_with(ending)) continue;
    // Removing the 17 characters of the ending turns "SlopeFunctionArguments" into "Slope", which
    // is then looked up.
    EXPECT_EQ(supportsErrorInfo(name), !exceptions.contains(name.substr(0, name.size() - ending.size())))
        << ToUtf8(name);
  }
  for (const char16_t* name : {u"AggregationDefinition", u"ArgumentArray", u"MosaicFunction"})
    EXPECT_TRUE(supportsErrorInfo(name)) << ToUtf8(name);
  EXPECT_TRUE(Create<ISupportErrorInfo>("2C15AD58-9702-4AD3-9C1A-9822B53BFB61"_guid)) << "the cache of Python modules";
  EXPECT_FALSE(supportsErrorInfo(u"SlopeFunction"));
}

TEST(ArgumentsTest, OfTemplatesArePropertySets) {
  const auto set = Create<IPropertySet2>(CLSID_RasterFunctionTemplateArguments);
  ASSERT_TRUE(set);
  const auto other = MakePropertySet();
  Variant names = MakeArray(VT_BSTR, 3), values = MakeArray(VT_VARIANT, 3), found;
  // Fills the positions 0 and 2 and leaves position 1 empty in both arrays, to see what happens to
  // a value without a name.
  for (const auto& [i, name] : {std::pair(0, u"A"), {2, u"B"}}) {
    // Detach hands the text over to the array, which frees it later. Otherwise the temporary
    // object would free it at the end of this line.
    ArrayElements<BSTR>(names, VT_BSTR)[static_cast<std::size_t>(i)] = BString(TextView(name)).Detach();
    ArrayElements<VARIANT>(values, VT_VARIANT)[static_cast<std::size_t>(i)] = Variant(name).Detach();
    // The second set has the same names but its values in lower case, so the comparison that
    // ignores case finds the sets equal and the exact one does not.
    other->SetProperty(name, Variant(MakeLower(name)));
  }
  ASSERT_EQ(set->SetProperties(names, values), S_OK);
  EXPECT_EQ(set->SetProperties(names, Variant()), E_INVALIDARG);
  // Starts as true, so that the exact comparison has to write its answer to pass.
  VARIANT_BOOL isEqual = VARIANT_TRUE;
  std::int32_t count = 0;
  set->get_Count(&count);
  EXPECT_EQ(count, 2) << "without the value that has no name";
  ASSERT_EQ(set->GetProperties(names, &found), S_OK);
  // A position without a name stays empty in the result, so the values that are found keep the
  // positions of their names.
  EXPECT_TRUE(IsEmpty(ArrayElement(found, 1)));
  EXPECT_EQ(To<String>(ArrayElement(found, 2)), u"B");
  EXPECT_EQ(set->IsEqual(other, &isEqual), S_OK);
  EXPECT_FALSE(isEqual);
  EXPECT_EQ(set->IsEqualNoCase(other, &isEqual), S_OK);
  EXPECT_TRUE(isEqual);
  // Hosts distinguish the generic arguments from a property set by the missing interfaces.
  const auto plain = CreateArguments("RasterFunctionArguments", {});
  EXPECT_FALSE(plain.Query<IPropertySet>() || plain.Query<IPropertySet2>());
}

TEST(ArgumentsJSONTest, CallsSomeArgumentsByAnotherName) {
  const auto arguments = CreateArguments("ConvolutionFunction", {{u"Type", 3}});
  // The argument is stored as "Type" but written as "ConvolutionType", because "type" already
  // names the class in the same JSON object.
  EXPECT_EQ(JSONOf(arguments), R"({"ConvolutionType":3,"type":"ConvolutionFunctionArguments"})");
  // Both names are accepted when reading. If both are present, "Type" wins over "ConvolutionType",
  // so the last text gives 4 and not 5.
  for (const char16_t* json : {u"{\"Type\":4}", u"{\"ConvolutionType\":4}", u"{\"Type\":4,\"ConvolutionType\":5}"}) {
    Variant type;
    EXPECT_EQ(arguments.Query<IRasterFunctionArguments2>()->FromJSON(ParseJSONObject(json), /*mapper=*/nullptr), S_OK);
    arguments->GetValue(u"Type", &type);
    EXPECT_EQ(To<std::int32_t>(type), 4);
  }
}

// ---- limits of documents

TEST(DocumentLimitsTest, CreateOnlyKnownClasses) {
  ComPtr<IUnknown> object;
  // Type names come from documents, so a name that is not registered must not be used for anything
  // else: neither as a path, nor as a key of a registry, nor as the text of a class identifier.
  for (const char16_t* type : {u"", u"NoSuchClass", u"../x", u"a\\CLSID", u"{4F1E5FCA-2334-4280-B109-17B3CAF9290E}"})
    EXPECT_EQ(CreateByTypeName(type, object), REGDB_E_CLASSNOTREG) << ToUtf8(type);
  EXPECT_TRUE(Failed(LoadFromXmlString(u"<a xmlns:x='y' xsi:type='x:RasterFunctionHelper'/>", object)));
  EXPECT_TRUE(Failed(LoadFromXmlString(u"no XML", object)));
}

TEST(DocumentLimitsTest, RefuseDeepNesting) {
  String open, close;
  // A reader that calls itself for each level would run out of stack at this depth, so it has to
  // stop with an error first.
  for (int i = 0; i < 100000; ++i) {
    open += u"<Object>";
    close += u"</Object>";
  }
  ComPtr<IUnknown> object;
  EXPECT_EQ(LoadFromXmlString(open + close, object), E_FAIL);
  const auto holder = MakeObjectHolder(nullptr);
  // The holder now contains itself, so a writer that followed it without a limit would never end.
  holder->put_Object(holder);
  String text;
  EXPECT_EQ(SaveAsXmlString(holder, u"Holder", text), E_FAIL);
  ComPtr<IUnknown> json;
  EXPECT_EQ(ObjectToJSON(holder, json), E_FAIL);
  // Breaks the circle. As long as the holder refers to itself, its reference count cannot become
  // zero and it would never be freed.
  holder->put_Object(nullptr);
}

// ---- paths to folders that were moved

TEST(PathManagersTest, FollowFoldersThatMoved) {
  const auto moved = Create<IRelativePathManager>(CLSID_RelativePathManager);
  BString path;
  // Returns the new path as a text, or "stays" if no mapping applies to the path.
  const auto resolved = [&](const char16_t* from) {
    return moved->ResolvePath(from, &path) == S_OK ? ToUtf8(path) : "stays";
  };
  moved->AddPathMapping(u"D:\\Old\\Data\\", u"E:\\New\\Data", /*parents=*/1);  // also maps D:\Old to E:\New
  // Paths with a drive are compared without regard to case, and the backslash at the end of the
  // mapped folder does not matter. The part below the folder is copied as it was written.
  EXPECT_EQ(resolved(u"d:\\old\\data\\Sub\\Img.TIF"), "E:\\New\\Data\\Sub\\Img.TIF");
  EXPECT_EQ(resolved(u"D:\\OLD\\other.tif"), "E:\\New\\other.tif");
  // The mapping of parents ends below the root: the drive D: itself is not mapped to E:.
  EXPECT_EQ(resolved(u"D:\\x.tif"), "stays");
  moved->AddPathMapping(u"/old", u"/new/place", /*parents=*/0);
  EXPECT_EQ(resolved(u"/old/a/b.tif"), "/new/place/a/b.tif");
  // With no parents asked for, only paths below /old are mapped, and a file directly in the root
  // keeps its path.
  EXPECT_EQ(resolved(u"/b.tif"), "stays");
  EXPECT_EQ(moved->RemovePathMapping(u"D:\\OLD\\data"), S_OK);
  EXPECT_EQ(resolved(u"d:\\old\\data\\x.tif"), "E:\\New\\data\\x.tif");  // by the mapping of the parent, which remains
  moved->Clear();
  EXPECT_EQ(resolved(u"/old/a/b.tif"), "stays");

  const auto copied = Create<ICopyToPathManager>(CLSID_CopyToPathManager);
  // Records a file, its copy and the folder that received the copy. That folder is a separate
  // value here: it is e:\x, while the file itself lies deeper, in e:\x\y.
  copied->AddCopy(u"d:\\a\\b\\c.tif", u"e:\\x\\y\\c.tif", u"e:\\x");
  EXPECT_EQ(copied->GetCopiedPath(u"D:\\A\\b\\c.tif", &path), S_OK);
  EXPECT_EQ(path.Text(), u"e:\\x\\y\\c.tif");
  // Another file of the same source folder is enough to find the target folder, although that file
  // was never copied itself.
  EXPECT_EQ(copied->GetCopiedFolder(u"d:\\a\\b\\other.tif", &path), S_OK);
  EXPECT_EQ(path.Text(), u"e:\\x");
  // The folder above the source folder was not recorded, so nothing is found. This is reported as
  // S_FALSE and not as an error.
  EXPECT_EQ(copied->GetCopiedFolder(u"d:\\a\\other.tif", &path), S_FALSE);
  copied->Clear();
  EXPECT_EQ(copied->GetCopiedPath(u"d:\\a\\b\\c.tif", &path), S_FALSE);
}

}  // namespace
}  // namespace tovi::test
