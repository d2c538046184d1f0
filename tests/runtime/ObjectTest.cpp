#include "platform/runtime/Unknown.h"

#include <gtest/gtest.h>

#include "platform/host/documents/Array.h"
#include "platform/runtime/Text.h"
#include "tests/Support.h"

namespace tovi::test {
namespace {

TEST(GuardTest, KeepsTheTextsOfExceptions) {
  ClearErrors();
  EXPECT_EQ(Guard([] { throw std::runtime_error("The host has no tiles."); }), E_FAIL);
  EXPECT_EQ(ErrorText(), u"The host has no tiles.");
  EXPECT_STREQ(ResultError(E_DISK_FULL).what(), "The disk is full.");
}

struct IProbe : Interface<> {
  static constexpr GUID iid = "11111111-0000-0000-0000-000000000001"_guid;
};
struct IProbe2 : Interface<IProbe> {
  static constexpr GUID iid = "11111111-0000-0000-0000-000000000002"_guid;
};

class Probe : public Object<IProbe2, IClone> {
 public:
  explicit Probe(bool& alive) : m_alive(alive) { alive = true; }
  ~Probe() override { m_alive = false; }
  const char16_t* ErrorSource() const noexcept override { return u"probe"; }
  HRESULT Clone(IClone**) override { return E_NOTIMPL; }
  HRESULT Assign(IClone*) override { return E_NOTIMPL; }
  HRESULT IsEqual(IClone*, std::int16_t*) override { return E_NOTIMPL; }

 private:
  bool& m_alive;
};

TEST(ObjectTest, LivesAsLongAsItIsReferenced) {
  bool alive = false;
  const std::int32_t before = Unknown::LiveCount();
  ComPtr<IProbe> probe = Make<Probe>(alive);
  EXPECT_EQ(Unknown::LiveCount(), before + 1);
  ComPtr<IClone> other = probe.Query<IClone>();
  EXPECT_TRUE(IsSameObject(probe.Get(), other.Get()));
  EXPECT_EQ(probe->AddRef(), 3u);
  EXPECT_EQ(probe->Release(), 2u);
  probe = nullptr;
  EXPECT_TRUE(alive);
  other = nullptr;
  EXPECT_FALSE(alive);
  EXPECT_EQ(Unknown::LiveCount(), before);
}

TEST(ObjectTest, SupportsItsInterfacesAndTheirParents) {
  bool alive = false;
  const auto probe = Make<Probe>(alive);
  EXPECT_TRUE(probe->QueryInterface(IProbe::iid, nullptr) == E_POINTER);
  EXPECT_TRUE(Query<IProbe>(probe->Identity()) && Query<IProbe2>(probe->Identity()));
  void* missing = &alive;
  EXPECT_EQ(probe->QueryInterface(IArray::iid, &missing), E_NOINTERFACE);
  EXPECT_EQ(missing, nullptr);
}

TEST(ObjectTest, EachRequestReturnsANewErrorSupportThatKeepsTheObjectAlive) {
  bool alive = false;
  auto probe = Make<Probe>(alive);
  const auto first = Query<ISupportErrorInfo>(probe->Identity()), second = Query<ISupportErrorInfo>(probe->Identity());
  EXPECT_NE(first.Get(), second.Get());
  EXPECT_EQ(first->InterfaceSupportsErrorInfo(IArray::iid), S_OK);
  EXPECT_TRUE(IsSameObject(first.Get(), probe->Identity()));
  probe = nullptr;
  EXPECT_TRUE(alive);
}

// The part is an array that is aggregated into another object.
TEST(ObjectTest, APartKeepsItsWholeObjectAlive) {
  bool alive = false;
  auto whole = Make<Probe>(alive);
  void* inner = nullptr;
  EXPECT_EQ(CreateInstance(CLSID_Array, whole->Identity(), IArray::iid, &inner), CLASS_E_NOAGGREGATION);
  ASSERT_EQ(CreateInstance(CLSID_Array, whole->Identity(), IUnknown::iid, &inner), S_OK);
  auto part = ComPtr<IUnknown>::Attach(static_cast<IUnknown*>(inner));
  ComPtr<IArray> list = part.Query<IArray>();
  whole = nullptr;
  EXPECT_TRUE(alive);
  EXPECT_EQ(list->Add(nullptr), S_OK);
  list = nullptr;
  EXPECT_FALSE(alive);
}

TEST(TextTest, FormatsLikePrintfInAnyLocale) {
  EXPECT_EQ(FormatString(u"Band_%ld", 3), u"Band_3");
  EXPECT_EQ(FormatString(u"%s.%s|%5d|%-5d|%05d|%+d", u"a", String(u"bc"), 42, 42, -42, 7),
            u"a.bc|   42|42   |-0042|+7");
  EXPECT_EQ(FormatString(u"%0.15lg %f %.2f %%", 0.1, 1.5, 2.345), u"0.1 1.500000 2.35 %");
  EXPECT_EQ(FormatString(u"%04X %lld", 0xABu, std::int64_t{1} << 40), u"00AB 1099511627776");
  EXPECT_EQ(FormatString(u"%s and %s", u"one"), u"one and ");
}

TEST(TextTest, ConvertsNumbersWithADecimalPoint) {
  double value = -1;
  EXPECT_TRUE(ParseNumber(u" +1.5e3 ", value));
  EXPECT_EQ(value, 1500);
  for (const char16_t* text : {u"", u"1,5", u"0x10", u"1 2", u"nan", u"inf", u"12a"})
    EXPECT_FALSE(ParseNumber(text, value));
  EXPECT_EQ(ToDouble(u"20.0 C"), 20);
  EXPECT_TRUE(std::isnan(ToDouble(u"C")) && std::isnan(ToDouble(u"")));
  EXPECT_EQ(ToLong(u" -12x"), -12);
  EXPECT_EQ(ToLong(u"99999999999"), 2147483647);
  EXPECT_EQ(NumberToText(0.1), u"0.1");
  EXPECT_EQ(NumberToText(1e20), u"1e+20");
  EXPECT_EQ(NumberToText(0.1f), u"0.1");
}

TEST(TextTest, ConvertsUtf8AndComparesReplacesAndSplitsTexts) {
  const String text = u"Größe 𝄞 高";
  EXPECT_EQ(FromUtf8(ToUtf8(text)), text);
  EXPECT_EQ(FromUtf8("a\xFF\xC3"), u"a\xFFFD\xFFFD");
  EXPECT_EQ(ToUtf8(u"\xD800x"), "\xEF\xBF\xBDx");
  EXPECT_EQ(CompareNoCase(u"GRÖSSE Ж", u"grösse ж"), 0);
  EXPECT_EQ(ReplaceNoCase(u"aXbxc", u"x", u"xx"), u"axxbxxc");
  EXPECT_EQ(Split(u" B1, ,B2;B3 ", u",;"), (std::vector<String>{u"B1", u"B2", u"B3"}));
}

}  // namespace
}  // namespace tovi::test
