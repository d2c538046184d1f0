// Converts texts of the command line to values, also to types that no function uses yet.
#include "platform/host/geometry/Geometry.h"
#include "platform/toolkit/arguments/Template.h"
#include "platform/toolkit/texts/ValuesOfTexts.h"
#include "tests/Support.h"

namespace tovi::texts {
namespace {

Variant Read(ArgumentKind kind, const std::string& text) { return ValueFor({.name = u"A", .kind = kind}, "A", text); }

// Returns the EPSG code of a reference, or 0 if there is none.
std::int32_t CodeOf(ISpatialReference* reference) {
  std::int32_t code = 0;
  if (reference) reference->get_FactoryCode(&code);
  return code;
}

TEST(ValuesTest, ReadsSpatialReferencesInSeveralForms) {
  for (const char* text : {"EPSG:3857", "epsg:3857", "3857", R"({"wkid": 3857})"})
    EXPECT_EQ(CodeOf(ObjectOf<ISpatialReference>(Read(ArgumentKind::SpatialReference, text))), 3857) << text;
  const Variant projected = Read(ArgumentKind::SpatialReference, "+proj=utm +zone=33 +datum=WGS84");
  EXPECT_TRUE(IsProjected(ObjectOf<ISpatialReference>(projected)));
}

TEST(ValuesTest, PointsHaveASpatialReferenceOnlyIfTheTextHasOne) {
  const std::pair<const char*, std::int32_t> cases[] = {
      {"10 -2.5", 0}, {"10,-2.5", 0}, {"[10, -2.5]", 0}, {R"({"x": 10, "y": -2.5})", 0}, {"10 -2.5 EPSG:4326", 4326}};
  for (const auto& [text, code] : cases) {
    const auto point = ObjectOf<IMapPoint>(Read(ArgumentKind::Point, text));
    ASSERT_TRUE(point) << text;
    double x = 0, y = 0;
    point->get_X(&x);
    point->get_Y(&y);
    EXPECT_EQ(std::tuple(x, y, CodeOf(ReferenceOf(point))), std::tuple(10.0, -2.5, code)) << text;
  }
}

TEST(ValuesTest, AListOfRastersCanContainFilesNumbersAndFunctions) {
  const auto elements = [](const char* text) {
    return ElementsOf(ObjectOf<IArray>(Read(ArgumentKind::Rasters, text)));
  };
  const auto list = elements(R"(["a.tif", 2, {"rasterFunction": "Slope", "rasterFunctionArguments": {"DEM": "b"}}])");
  ASSERT_EQ(list.size(), 3u);
  EXPECT_EQ(To<String>(Dereference(Variant(list[0]))), u"a.tif");
  EXPECT_EQ(To<double>(Dereference(Variant(list[1]))), 2);
  EXPECT_TRUE(list[2].Query<IRasterFunctionTemplate>());
  const auto alone = elements("a, b.tif");  // without brackets, the text is one file name
  ASSERT_EQ(alone.size(), 1u);
  EXPECT_EQ(To<String>(Dereference(Variant(alone[0]))), u"a, b.tif");
}

TEST(ValuesTest, ConvertsATextToTheTypeOfItsArgument) {
  EXPECT_EQ(To<String>(Read(ArgumentKind::Text, "007")), u"007");
  EXPECT_EQ(NumbersOf(Read(ArgumentKind::DoubleArray, "3")), std::vector<double>{3});
  EXPECT_TRUE(ObjectOf<IDoubleArray>(Read(ArgumentKind::DoubleArray, "[1.0, 2]")));
  EXPECT_TRUE(ObjectOf<ILongArray>(Read(ArgumentKind::DoubleArray, "[1, 2]")))
      << "integers stay integers, because 3 and 3.0 differ for some functions";
  EXPECT_TRUE(ObjectOf<ILongArray>(Read(ArgumentKind::LongArray, "1 2")));
  EXPECT_EQ(TextsOf(Read(ArgumentKind::StringArray, "near infrared,red")),
            (std::vector<String>{u"near infrared", u"red"}));
  EXPECT_EQ(TextsOf(Read(ArgumentKind::StringArray, R"(["a,b", "c"])")), (std::vector<String>{u"a,b", u"c"}));
}

TEST(ValuesTest, AChoiceGetsTheLetterCaseOfTheListedText) {
  constexpr const char16_t* formats[] = {u"TIFF", u"MRF"};
  const ArgumentRow row{.name = u"Format", .kind = ArgumentKind::Text, .texts = formats};
  EXPECT_EQ(To<String>(ValueFor(row, "Format", "mrf")), u"MRF");
  EXPECT_THROW(ValueFor(row, "Format", "GIF"), std::runtime_error);
}

TEST(ValuesTest, AnArgumentWithJSONAsTextAcceptsOnlyValidJSON) {
  const ArgumentRow row{.name = u"Filter", .kind = ArgumentKind::Text, .form = u"[]"};
  EXPECT_EQ(To<String>(ValueFor(row, "Filter", "[1]")), u"[1]");
  for (const char* text : {"[{", "StdTime"}) EXPECT_THROW(ValueFor(row, "Filter", text), std::runtime_error) << text;
}

TEST(ValuesTest, RefusesTextsThatDoNotFitTheArgument) {
  using enum ArgumentKind;
  const std::pair<ArgumentKind, const char*> cases[] = {{Long, "1.5"},
                                                        {Long, "2147483648"},
                                                        {Short, "32768"},
                                                        {Double, ""},
                                                        {Double, "1,5"},
                                                        {Boolean, "2"},
                                                        {LongArray, "1 2.5"},
                                                        {DoubleArray, "1 x"},
                                                        {StringArray, "[{}]"},
                                                        {Point, "10"},
                                                        {Point, "1 2 3"},
                                                        {Point, "1 2 EPSG:0"},
                                                        {Envelope, "1 2 3"},
                                                        {Envelope, "0 9 5 1"},
                                                        {Envelope, R"({"xmin": 1})"},
                                                        {SpatialReference, "EPSG:0"},
                                                        {SpatialReference, ""},
                                                        {Rasters, "[a.tif, b.tif]"},
                                                        {Rasters, "[true]"},
                                                        {Table, "{"},
                                                        {Geometry, "{"},
                                                        {Colormap, "red"}};
  for (const auto& [kind, text] : cases) EXPECT_THROW(Read(kind, text), std::runtime_error) << text;
}

}  // namespace
}  // namespace tovi::texts
