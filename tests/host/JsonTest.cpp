#include "platform/host/documents/Json.h"

#include <cmath>

#include "tests/Support.h"

namespace tovi::test {
namespace {

std::string Rewritten(const String& text) {
  String again;
  const auto json = ParseJSONObject(text);
  return json && Succeeded(TextOf(json, again)) ? ToUtf8(again) : "refused";
}

TEST(JsonTest, KeepsTheOrderAndTypesOfMembers) {
  EXPECT_EQ(Rewritten(u" { \"b\" : 1, \"a\":[1.0,-0.25,1e300,12345678901,true,null,{}], \"B\":\"\" } "),
            "{\"b\":1,\"a\":[1.0,-0.25,1e+300,12345678901,true,null,{}],\"B\":\"\"}");
  EXPECT_EQ(Rewritten(u"{\"a\":1,\"b\":2,\"a\":3,\"c\":4,\"b\":5}"), "{\"a\":3,\"b\":5,\"c\":4}")
      << "the last one wins";
  EXPECT_EQ(Rewritten(u"{\"t\":\"\\u00e4\\\"\\\\\\n\\u0001\\ud83d\\ude00\"}"),
            "{\"t\":\"\u00e4\\\"\\\\\\n\\u0001\U0001F600\"}");
}

TEST(JsonTest, RefusesTextsWithoutAnObject) {
  for (const char16_t* text : {u"", u"[1]", u"1", u"{\"a\":1} 2", u"{\"a\":1", u"{'a':1}", u"{\"a\":1e999}"})
    EXPECT_FALSE(ParseJSONObject(text)) << ToUtf8(text);
  const auto nested = [](std::size_t depth) { return u"{\"a\":" + String(depth, u'[') + String(depth, u']') + u"}"; };
  EXPECT_TRUE(ParseJSONObject(nested(199)));
  EXPECT_FALSE(ParseJSONObject(nested(200)));
  // Parsing the path of a dataset fails, but the object keeps the text.
  const auto path = MakeJSONObject();
  EXPECT_EQ(path->Parse(u"/data/a.tif"), E_FAIL);
  BString text;
  EXPECT_EQ(path->ToText(/*reserved=*/0, &text), S_OK);
  EXPECT_EQ(text.Text(), u"/data/a.tif");
}

TEST(JsonTest, RefusesToWriteAnObjectThatContainsItself) {
  const auto inner = MakeJSONObject();
  EXPECT_EQ(inner->AddValue(u"self", Variant(inner)), S_OK);
  String text;
  EXPECT_EQ(TextOf(inner, text), E_FAIL);
  inner->Remove(u"self");
  EXPECT_EQ(inner->AddValue(u"raster", Variant(MakePoint(1, 2))), E_INVALIDARG) << "JSON can contain only JSON values";
}

TEST(JsonTest, ReadsNumbersFromTexts) {
  const auto json = ParseJSONObject(
      u"{\"whole\":3.0,\"text\":\"17\",\"half\":0.5,\"nan\":\"NaN\",\"big\":3000000000,\"yes\":true,\"none\":null}");
  std::int32_t number = -1;
  double real = -1;
  bool yes = false;
  String text = u"as before";
  EXPECT_TRUE(TryGet(json.Get(), u"whole", number) && number == 3);
  EXPECT_TRUE(TryGet(json.Get(), u"text", number) && number == 17);
  for (const char16_t* other : {u"half", u"big", u"yes", u"none", u"absent", u"nan"})
    EXPECT_FALSE(TryGet(json.Get(), other, number)) << ToUtf8(other);
  EXPECT_EQ(number, 17);
  EXPECT_TRUE(TryGet(json.Get(), u"nan", real) && std::isnan(real));
  EXPECT_TRUE(TryGet(json.Get(), u"big", real) && real == 3e9);
  EXPECT_TRUE(TryGet(json.Get(), u"yes", yes) && yes);
  EXPECT_FALSE(TryGet(json.Get(), u"whole", text));
  EXPECT_EQ(text, u"as before");
}

// Long lists have an index of their names.
TEST(JsonTest, FindsNamesInLongLists) {
  const auto json = MakeJSONObject();
  const auto set = MakePropertySet();
  const auto name = [](int i) { return FormatString(u"Name%d", i); };
  for (int i = 0; i < 100; ++i) {
    json->AddValue(name(i).c_str(), Variant(i));
    set->SetProperty(name(i).c_str(), Variant(i));
  }
  json->Remove(u"Name5");
  set->RemoveProperty(u"name5");
  json->AddValue(u"Name6", Variant(-6));
  set->SetProperty(u"NAME6", Variant(-6));
  std::int32_t count = 0, value = 0;
  for (const auto& [index, expected] : {std::pair(4, 4), {6, -6}, {99, 99}}) {
    EXPECT_TRUE(TryGet(json.Get(), name(index).c_str(), value) && value == expected) << index;
    EXPECT_EQ(To<std::int32_t>(PropertyOf(set, name(index).c_str())), expected);
  }
  EXPECT_FALSE(TryGet(json.Get(), u"Name5", value));
  EXPECT_TRUE(IsEmpty(PropertyOf(set, u"Name5")));
  json->get_Count(&count);
  EXPECT_EQ(count, 99);
  set->get_Count(&count);
  EXPECT_EQ(count, 99);
}

TEST(JsonTest, NamesMembersLikeTheirElements) {
  const std::pair<const char16_t*, const char16_t*> names[] = {
      {u"Function", u"function"},         {u"NoData", u"noData"}, {u"LODInfos", u"lodInfos"},
      {u"functionType", u"functionType"}, {u"DEM", u"dem"},       {u"", u""}};
  for (const auto& [element, member] : names) EXPECT_EQ(AsJSONName(element), member);
}

TEST(JsonTest, DistinguishesArrays) {
  struct Case {
    const char16_t* text;
    bool isLong, isDouble;
  };
  for (const Case& c : {Case{u"[1,2]", true, false}, Case{u"[1,2.5]", false, true}, Case{u"[1.0,2.0]", false, true},
                        Case{u"[1,\"2\"]", false, false}, Case{u"[true]", false, false}, Case{u"[]", false, false}}) {
    const auto array = MakeJSONArray();
    ASSERT_EQ(array->Parse(c.text), S_OK);
    EXPECT_EQ(IsArrayLong(array), c.isLong) << ToUtf8(c.text);
    EXPECT_EQ(IsArrayDouble(array), c.isDouble) << ToUtf8(c.text);
  }
}

}  // namespace
}  // namespace tovi::test
