#include "platform/host/JsonConverter.h"
#include "platform/host/Xml.h"
#include "tests/Support.h"

namespace tovi::test {
namespace {

TEST(JsonTest, Probe) {
  const auto json = ParseJSONObject(u"{\"b\": 1, \"a\": [1.0, 2, \"x\", null, {\"k\": true}], \"b\": 1e400}");
  EXPECT_FALSE(json);
  const auto ok = ParseJSONObject(u"{\"b\": 1, \"a\": [1.0, 2, \"x\", null, {\"k\": true}], \"b\": \"\\u00e4\\n\"}");
  ASSERT_TRUE(ok);
  String text;
  EXPECT_EQ(TextOf(ok, text), S_OK);
  std::printf("%s\n", ToUtf8(text).c_str());

  const auto arguments = CreateArguments("ArithmeticFunction", {{u"Raster", u"a.tif"}, {u"Raster2", 2.5}});
  const ComPtr<IPropertySet> set = MakePropertySet();
  set->SetProperty(u"One", Variant(1));
  set->SetProperty(u"Text", Variant(u"  "));
  set->SetProperty(u"Point", Variant(MakePoint(1, 2, MakeSpatialReference("EPSG:4326"))));
  const auto scalar = Create<IScalar>(CLSID_Scalar);
  scalar->put_Value(Variant(2.5));
  set->SetProperty(u"Scalar", Variant(scalar));
  ASSERT_EQ(SaveAsXmlString(set, u"Set", text), S_OK);
  std::printf("%s\n", ToUtf8(text).c_str());
  ComPtr<IUnknown> read;
  ASSERT_EQ(LoadFromXmlString(text, read), S_OK);
  String again;
  SaveAsXmlString(read, u"Set", again);
  EXPECT_EQ(text, again);
  ComPtr<IUnknown> written;
  ASSERT_EQ(ObjectToJSON(set, written), S_OK);
  TextOf(written, text);
  std::printf("%s\n", ToUtf8(text).c_str());
  ASSERT_EQ(ObjectFromJSON(written, nullptr, read), S_OK);
  ObjectToJSON(read, written);
  TextOf(written, again);
  EXPECT_EQ(text, again);
}

}  // namespace
}  // namespace tovi::test
