#include <gtest/gtest.h>

#include "platform/host/documents/PropertySet.h"
#include "platform/runtime/Stream.h"
#include "tests/Support.h"

namespace tovi::test {
namespace {

Variant Converted(VARTYPE kind, double value) {
  Variant variant(value);
  EXPECT_EQ(variant.ChangeType(kind), S_OK);
  return variant;
}

TEST(VariantTest, ConvertsBetweenTypes) {
  EXPECT_EQ(Converted(VT_I4, 2.5).lVal, 2);  // rounds halves to even
  EXPECT_EQ(Converted(VT_I4, 3.5).lVal, 4);
  EXPECT_EQ(Converted(VT_BOOL, 5).boolVal, VARIANT_TRUE);
  EXPECT_EQ(To<String>(Variant(true)), u"-1");
  EXPECT_EQ(To<std::int32_t>(Variant(u" 12 ")), 12);
  EXPECT_TRUE(To<bool>(Variant(u"TRUE")));
  Variant text(u"1,5");
  EXPECT_EQ(text.ChangeType(VT_R8), DISP_E_TYPEMISMATCH);
  EXPECT_EQ(To<String>(text), u"1,5");  // a failed conversion changes nothing
  Variant large(300.0);
  EXPECT_EQ(large.ChangeType(VT_UI1), DISP_E_OVERFLOW);
  Variant noNumber(std::nan(""));
  EXPECT_EQ(noNumber.ChangeType(VT_I4), DISP_E_TYPEMISMATCH);
}

TEST(VariantTest, ConvertsDatesToTextAndBack) {
  struct Case {
    double date;
    const char16_t* text;
  };
  for (const auto& [date, text] :
       {Case{45292, u"2024-01-01"}, Case{45292.5, u"2024-01-01 12:00:00"}, Case{0, u"1899-12-30"},
        Case{-1.25, u"1899-12-29 06:00:00"}, Case{45292 + 1 / 86400.0, u"2024-01-01 00:00:01"}}) {
    EXPECT_EQ(DateToText(date), text);
    double read = 0;
    EXPECT_TRUE(ParseDate(text, read));
    EXPECT_NEAR(read, date, 1e-9);
  }
  EXPECT_EQ(DateToText(latestDate), u"<?>");  // the first date that is too late
  EXPECT_EQ(DateToText(earliestDate), u"<?>");
  double date = 0;
  EXPECT_TRUE(ParseDate(u"2024-01-01T02:00:00+02:00", date));
  EXPECT_EQ(date, 45292);
  EXPECT_TRUE(ParseDate(u"2024/1/1 23:30:00-01:00", date));
  EXPECT_NEAR(date, 45293 + 0.5 / 24, 1e-9);
  EXPECT_FALSE(ParseDate(u"2024-02-30", date));
  EXPECT_TRUE(ParseDate(u"31.12.2020", date));
  EXPECT_EQ(DateToText(date), u"2020-12-31");
  EXPECT_FALSE(ParseDate(u"1.2.3", date));
  EXPECT_FALSE(ParseDate(u"12.31.2020", date));
}

TEST(VariantTest, ReadsPropertiesOrKeepsTheDefault) {
  const auto set = MakePropertySet();
  set->SetProperty(u"Cloudy", Variant(5));
  set->SetProperty(u"When", Variant::Date(45292));
  set->SetProperty(u"Nothing", Variant());
  bool cloudy = false;
  EXPECT_EQ(GetBoolProperty(set, u"cloudy", cloudy), S_OK);
  EXPECT_TRUE(cloudy);
  String text = u"default";
  for (const char16_t* name : {u"Missing", u"Nothing"}) EXPECT_EQ(GetPropertyText(set, name, text), E_FAIL);
  EXPECT_EQ(text, u"default");
  EXPECT_EQ(GetPropertyText(set, u"When", text), S_OK);
  EXPECT_EQ(text, u"2024-01-01");
}

TEST(StreamTest, PropertySetsAreRestored) {
  const auto set = MakePropertySet();
  const double numbers[] = {1, 2.5};
  set->SetProperty(u"numbers", MakeArray(numbers));
  set->SetProperty(u"text", Variant(u"Größe"));
  set->SetProperty(u"inner", Variant(MakeStringArray({})));
  ComPtr<IUnknown> copy;
  ASSERT_EQ(CloneThroughStream(set, copy), S_OK);
  const auto read = copy.Query<IPropertySet>();
  ASSERT_TRUE(read);
  EXPECT_TRUE(IsEqual(PropertyOf(read, u"numbers"), PropertyOf(set, u"numbers")));
  EXPECT_EQ(To<String>(PropertyOf(read, u"text")), u"Größe");
  EXPECT_TRUE(ObjectOf<IStringArray>(PropertyOf(read, u"inner")));
}

TEST(StreamTest, RefusesLengthsBeyondItsEndAndUnknownClasses) {
  const auto stream = CreateMemoryStream();
  Write(stream, std::uint32_t{0x7FFFFFFF});
  Rewind(stream);
  String text = u"kept";
  EXPECT_EQ(Read(stream, text), E_FAIL);
  EXPECT_EQ(text, u"kept");
  Rewind(stream);
  Write(stream, static_cast<VARTYPE>(VT_ARRAY | VT_R8));
  Write(stream, std::uint32_t{0xFFFFFF});
  Rewind(stream);
  Variant value;
  EXPECT_EQ(ReadVariant(stream, value), E_FAIL);
  Rewind(stream);
  Write(stream, "00000000-1111-2222-3333-444444444444"_guid);  // a class that does not exist
  Write(stream, std::uint32_t{0});
  Rewind(stream);
  ComPtr<IUnknown> object;
  EXPECT_EQ(LoadObject(object, stream), E_FAIL);
}

}  // namespace
}  // namespace tovi::test
