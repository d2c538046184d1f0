/*
 * Checks how the arguments of raster functions get their final values. Arguments may refer to
 * fields of a catalog row or to properties, either by text such as "@Field.Raster" or by a
 * variable object. Resolve replaces these references in the arguments themselves, so the tests
 * call it first and then read the value back with GetValue. Update also takes values from a
 * template that is nested in other arguments.
 */
#include "platform/host/tables/BasicTable.h"
#include "platform/toolkit/arguments/Template.h"
#include "tests/Support.h"

namespace tovi::test {
namespace {

// The aliases are further names by which a value can be found, as the case with the name Kind and
// the alias Method shows.
ComPtr<IUnknown> MakeVariable(const char16_t* name, std::initializer_list<String> aliases = {}) {
  const auto variable = Create<IRasterFunctionVariable>(CLSID_RasterFunctionVariable);
  variable->put_Name(name);
  variable->put_Aliases(MakeStringArray(std::vector<String>(aliases)));
  return variable.Query<IUnknown>();
}

// Makes a row of a catalog.
ComPtr<IRow> MakeRow(std::initializer_list<std::pair<const char16_t*, const char16_t*>> values) {
  // The fields must be complete before the row is made from them. The second loop goes through the
  // same list, so that each index belongs to the field of its value.
  const auto fields = Make<Fields>();
  for (const auto& [name, value] : values) fields->Add({.name = name});
  const auto row = Make<Row>(fields);
  std::int32_t index = 0;
  for (const auto& [name, value] : values) EXPECT_EQ(row->put_Value(index++, Variant(value)), S_OK);
  return row.Query<IRow>();
}

TEST(ResolvingTest, ReplacesFieldNamesByTheValuesOfARow) {
  const auto row = MakeRow({{u"Raster", u"/data/item.tif"},
                            {u"Method", u"4"},
                            {u"Bands", u"Pan=1; MS = 4 3"},
                            {u"Info", u"{\"Bands\": \"2 1\"}"}});
  const auto properties = MakePropertySet();
  // The row has 4 for this name. The different number shows which source a value came from.
  properties->SetProperty(u"Method", Variant(5));
  struct Case {
    const char16_t* name;
    Variant value, expected;
    IPropertySet* properties = nullptr;
  };
  // The row holds only text, but Method expects a number, so "4" becomes 4. A reference that gives
  // no number, or names no field, stays as it is. A name in brackets picks one entry from a list
  // or from JSON: [MS] takes "4 3" out of "Pan=1; MS = 4 3", while empty brackets give the whole
  // text. Where both the properties and the row know a name, the property wins, hence 5 and not 4.
  const Case cases[] = {
      {u"Raster", u"$$", u"/data/item.tif"},
      {u"Raster", u"@Field.Raster", u"/data/item.tif"},
      {u"Raster", MakeVariable(u"Raster"), u"/data/item.tif"},
      {u"Raster", u"/data/other.tif", u"/data/other.tif"},
      {u"Method", u"@field.method", 4},
      {u"Method", MakeVariable(u"Kind", {u"Method"}), 4},
      {u"Method", MakeVariable(u"Method"), 5, properties},
      {u"Method", u"@Field.Bands", u"@Field.Bands"},  // not a number
      {u"Method", u"@Field.Absent", u"@Field.Absent"},
      {u"BandIndexes", u"@Field.Bands[MS]", u"4 3"},
      {u"BandIndexes", MakeVariable(u"@Field.Info[Bands]"), u"2 1"},
      {u"BandIndexes", u"@Field.Bands[]", u"Pan=1; MS = 4 3"},
  };
  for (const Case& c : cases) {
    const auto arguments = CreateArguments("BandArithmeticFunction", {{c.name, c.value}});
    EXPECT_EQ(arguments.Query<IRasterFunctionArguments2>()->Resolve(row, c.properties), S_OK);
    Variant value;
    arguments->GetValue(c.name, &value);
    EXPECT_TRUE(IsEqual(value, c.expected)) << ToUtf8(To<String>(c.expected)) << " is " << ToUtf8(To<String>(value));
  }
}

TEST(ResolvingTest, UpdatesArgumentsFromATemplateOfTheSameFunction) {
  const auto nested = Create<IRasterFunctionTemplate>(CLSID_RasterFunctionTemplate);
  nested->put_Function(CreateFunction("BandArithmeticFunction"));
  nested->put_Arguments(
      CreateArguments("BandArithmeticFunction", {{u"Raster", u"/data/theirs.tif"}, {u"Method", u"@Field.Method"}}));
  // The outer function is a different one, so the matching template has to be found inside its
  // Raster argument.
  const auto theirs = CreateArguments("ArithmeticFunction", {{u"Raster", nested}});
  // Rasters that are set stay. All other values are copied from the template.
  const auto own = CreateArguments("BandArithmeticFunction", {{u"Raster", u"/data/own.tif"}, {u"Method", 1}});
  const auto updated = own.Query<IRasterFunctionArguments2>();
  EXPECT_EQ(updated->Update(MakeRow({{u"Method", u"7"}}), /*properties=*/nullptr, theirs), S_OK);
  Variant raster, method;
  own->GetValue(u"Raster", &raster);
  own->GetValue(u"Method", &method);
  EXPECT_TRUE(IsEqual(raster, Variant(u"/data/own.tif")));
  // The copied value is the reference "@Field.Method", which the row then turns into 7. The own
  // value 1 is lost.
  EXPECT_TRUE(IsEqual(method, Variant(7)));
  // Without a template of the same function there is nothing to copy, which is reported by S_FALSE
  // and not as an error.
  EXPECT_EQ(updated->Update(/*row=*/nullptr, /*properties=*/nullptr, CreateArguments("ArithmeticFunction", {})),
            S_FALSE);
}

// RasterToGenerate is the number of the input that contains constants.
TEST(ResolvingTest, ArithmeticKnowsWhichInputHoldsConstants) {
  const auto row = MakeRow({{u"Gains", u"2 3"}, {u"Side", u"2"}});
  const auto properties = MakePropertySet();
  properties->SetProperty(u"Amount", Variant(5));
  // Each call makes new arguments but shares the row and the properties, so a change to the
  // properties by one call would show afterwards.
  const auto resolved = [&](const Named& values, const char16_t* name) {
    const auto arguments = CreateArguments("ArithmeticFunction", values);
    EXPECT_EQ(arguments.Query<IRasterFunctionArguments2>()->Resolve(row, properties), S_OK);
    Variant value;
    arguments->GetValue(name, &value);
    return value;
  };
  // RasterToGenerate is itself a reference here. It has to become 2 before Raster2 can be read as
  // constants, which turns the text "2 3" into an array of numbers.
  const Variant gains = resolved({{u"Raster2", u"@Field.Gains"}, {u"RasterToGenerate", u"@Field.Side"}}, u"Raster2");
  EXPECT_EQ(ElementsOf(ObjectOf<IDoubleArray>(gains).Get()), (std::vector<double>{2, 3}));
  EXPECT_EQ(To<double>(resolved({{u"Raster", MakeVariable(u"Amount")}}, u"Raster")), 5);
  EXPECT_EQ(ValuesOf(properties).Count(), 1u) << "the properties are unchanged";
  // Now the second input holds the constants, so the first one must be a raster. The property 5
  // does not fit, and the variable stays in place.
  const Variant raster = resolved({{u"Raster", MakeVariable(u"Amount")}, {u"RasterToGenerate", 2}}, u"Raster");
  EXPECT_TRUE(ObjectOf<IRasterFunctionVariable>(raster)) << "a number is not a raster";
}

}  // namespace
}  // namespace tovi::test
