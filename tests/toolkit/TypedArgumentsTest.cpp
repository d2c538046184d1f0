#include "platform/toolkit/arguments/TypedArguments.h"

#include "platform/host/documents/Json.h"
#include "platform/host/geometry/Geometry.h"
#include "tests/Support.h"

namespace tovi::test {
namespace {

enum Shape : std::int32_t { Box = 1, Disc = 2 };
constexpr Choice shapes[] = {{u"Box", Box}, {u"Disc", Disc}};

struct IBlur : ArgumentsInterface {
  static constexpr GUID iid = "0A6E5F10-3C1B-4D7E-9A52-6B1F0C2D3E01"_guid;
  ARGUMENT(Shape, Type, .fallback = Disc, .alias = u"BlurType", .choices = shapes, .codeIfAbsent = S_OK)
  ARGUMENT_SETTER_FIRST(double, Radius, .fallback = 1.5, .low = 0)
  ARGUMENT_WITHOUT_ACCESSORS(ILongArray*, Bands)
};
struct IBlur2 : Interface<IBlur> {
  static constexpr GUID iid = "0A6E5F10-3C1B-4D7E-9A52-6B1F0C2D3E02"_guid;
  ARGUMENT(String, Label, .name = u"Caption", .text = u"none")
  ARGUMENT(std::int32_t, Passes, .low = 1, .settersAcceptAnyNumber = true)
  ARGUMENT(IMapPoint*, Centre)
  ARGUMENT(ISpatialReference*, Reference)
  ARGUMENT(bool, Unused)
};
using Args = FunctionArguments<IBlur2>;

constexpr FunctionClass blur{.clsid = "0A6E5F10-3C1B-4D7E-9A52-6B1F0C2D3E03"_guid,
                             .name = u"BlurFunction",
                             .title = u"",
                             .description = u"",
                             .make = nullptr};

ComPtr<Args> MakeBlur() {
  const Class made =
      ArgumentsOf<blur, Args>({.clsid = "0A6E5F10-3C1B-4D7E-9A52-6B1F0C2D3E04"_guid}, /*without=*/{Args::Unused});
  return ComPtr<Args>::Attach(static_cast<Args*>(made.create()));
}

TEST(TypedArgumentsTest, AllVersionsOfTheInterfaceDeclareArguments) {
  const auto arguments = MakeBlur();
  std::string names;
  for (const ArgumentRow& row : arguments->About().rows) names += ToUtf8(row.name) + " ";
  EXPECT_EQ(names, "Type Radius Bands Caption Passes Centre Reference ");
  EXPECT_EQ(ToUtf8(arguments->About().name), "BlurFunctionArguments");
  EXPECT_TRUE(arguments->About().function == blur.clsid);
  EXPECT_EQ(arguments->put_Unused(VARIANT_TRUE), E_NOTIMPL);
}

TEST(TypedArgumentsTest, AccessorsFollowTheDeclarations) {
  const auto arguments = MakeBlur();
  Shape shape = Box;
  double radius = 0;
  EXPECT_EQ(arguments->get_Type(&shape), S_OK);
  EXPECT_EQ(shape, Disc);
  EXPECT_EQ(arguments->get_Type(nullptr), E_POINTER);
  EXPECT_EQ(arguments->put_Radius(-1), E_INVALIDARG);
  EXPECT_EQ(arguments->get_Radius(&radius), S_FALSE);
  EXPECT_EQ(radius, 1.5);
  EXPECT_EQ(Args::Radius.IfGiven(*arguments).value_or(3), 3);
  EXPECT_EQ(ToUtf8(Args::Label(*arguments)), "none");

  EXPECT_EQ(arguments->put_Passes(-4), S_OK);
  EXPECT_EQ(arguments->put_Label(u"soft"), S_OK);
  arguments->PutValue(u"BlurType", Variant(u"1"));
  arguments->PutValue(Args::Bands, Variant(u"3 1"));
  EXPECT_EQ(Args::Passes(*arguments), -4);
  EXPECT_EQ(ToUtf8(arguments->Get<String>(u"Caption")), "soft");
  EXPECT_EQ(Args::Type(*arguments), Box);
  EXPECT_EQ(Args::Bands(*arguments), (std::vector<std::int32_t>{3, 1}));
}

TEST(TypedArgumentsTest, ReadsPointsAndReferencesFromJson) {
  const auto arguments = MakeBlur();
  const auto json = ParseJSONObject(u"{\"Centre\": {\"x\": 7, \"y\": 50}, \"Reference\": {\"wkid\": 3857}}");
  ASSERT_EQ(arguments->FromJSON(json, /*mapper=*/nullptr), S_OK);
  ComPtr<IMapPoint> centre;
  double x = 0;
  ASSERT_EQ(arguments->get_Centre(&centre), S_OK);
  centre->get_X(&x);
  EXPECT_EQ(x, 7);
  std::int32_t code = 0;
  ASSERT_TRUE(Args::Reference.IsGiven(*arguments));
  Args::Reference(*arguments)->get_FactoryCode(&code);
  EXPECT_EQ(code, 3857);
}

}  // namespace
}  // namespace tovi::test
