// Colormaps in all forms that can be passed, and the colours that pixels get.
#include <set>

#include "functions/display/ColormapFunctionArguments.h"
#include "platform/host/colour/RampJson.h"
#include "platform/host/tables/MemoryTable.h"
#include "platform/names/Names.h"
#include "platform/toolkit/arguments/Template.h"
#include "tests/Folders.h"

namespace tovi::test {
namespace {

using Colours = std::vector<ColourEntry>;
// Entries hold alpha, blue, green and red from the highest byte to the lowest, so red is
// 0xFF0000FF.
constexpr ColourEntry black = 0xFF000000, white = 0xFFFFFFFF, red = 0xFF0000FF, green = 0xFF00FF00, blue = 0xFFFF0000;

Variant Row(rstPixelType type, const Values& values) {
  return ValueOf(
      MakeRaster({.columns = static_cast<std::int32_t>(values.size()), .rows = 1, .type = type, .bands = {values}}));
}
Variant Json(const std::string& text) { return ParseJSONObject(FromUtf8(text)); }

ComPtr<IRasterFunctionArguments2> Arguments(const Named& values = {}) {
  return CreateArguments("ColormapFunction", values).Query<IRasterFunctionArguments2>();
}
// An empty result means that there is no colormap. Even then get_Colormap has to return S_OK.
Colours Resolved(IUnknown* arguments) {
  ComPtr<IRasterColormap> colormap;
  EXPECT_EQ(Query<IColormapFunctionArguments>(arguments)->get_Colormap(&colormap), S_OK);
  return colormap ? ColourTable(*colormap).colours : Colours();
}
// Tells whether a value is stored under the name itself, whatever colours the arguments resolve
// to.
bool Holds(IRasterFunctionArguments* arguments, const char16_t* name) {
  Variant value;
  return arguments->GetValue(name, &value) == S_OK;
}

// Returns the JSON members of a ramp between two colours, which are written as "red, green, blue".
std::string Blend(const std::string& from, const std::string& to, const std::string& algorithm = "plain") {
  // The braces are left to the caller, who can add a type or the start and stop of a part. The
  // fourth number of each colour, 0, has no effect on the opaque colours that the tests expect.
  return R"("fromColor": [)" + from + R"(, 0], "toColor": [)" + to + R"(, 0], "algorithm": ")" + algorithm + '"';
}
const std::string redToBlue = Blend("255, 0, 0", "0, 0, 255"), allRed = Blend("255, 0, 0", "255, 0, 0"),
                  allGreen = Blend("0, 255, 0", "0, 255, 0");
std::string Multipart(const std::string& parts) { return R"({"type": "multipart", "colorRamps": [)" + parts + "]}"; }

// Names are found in any case, as "blue to RED" shows. An unknown name such as "Plaid" is no error
// here, but gives no colours.
TEST(ColormapTest, NamesHaveTheirColours) {
  // Only some entries are compared. The pairs at 183 and 184, or 198 and 199, are where a list
  // ends: its last colour then fills the table up to 255.
  const struct {
    const char16_t* name;
    std::size_t size;
    std::vector<std::pair<std::size_t, ColourEntry>> entries;
  } cases[] = {
      {u"gray", 256, {{0, black}, {77, MakeEntry(77, 77, 77)}, {255, white}}},
      {u"ndvi", 256, {{3, 0xFFFF0024}, {100, 0xFF00A8F8}, {183, 0xFF083C2A}, {184, 0xFF083928}, {255, 0xFF083928}}},
      {u"NDVI2", 201, {{0, white}, {69, blue}, {70, blue}, {200, MakeEntry(6, 27, 7)}}},
      {u"NDVI3", 256, {{0, 0xFFFF0024}, {99, 0xFFBAFCFF}, {198, 0xFF007527}, {199, 0xFF007326}, {255, 0xFF007326}}},
      {u"Elevation",
       256,
       {{0, MakeEntry(0, 191, 191)}, {25, MakeEntry(0, 223, 96)}, {51, green}, {255, MakeEntry(20, 20, 20)}}},
      // The parts end at 256 × 0.268 / 1.001 = 68.5 and 256 × 0.506 / 1.001 = 129.4.
      {u"Hillshade",
       256,
       {{68, MakeEntry(79, 90, 82)},
        {69, MakeEntry(79, 90, 82)},
        {128, 0xFF9C9C9C},
        {129, 0xFF9C9C9C},
        {255, 0xFFFDF1FD}}},
      {u"blue to RED", 256, {{0, blue}, {100, MakeEntry(100, 0, 155)}, {255, red}}},
      {u"Plaid", 0, {}},
  };
  for (const auto& [name, size, entries] : cases) {
    const Colours colours = Resolved(Arguments({{u"ColormapName", name}}));
    // The size is asserted first, because the loop below indexes without a check.
    ASSERT_EQ(colours.size(), size) << ToUtf8(name);
    for (const auto& [index, entry] : entries) EXPECT_EQ(colours[index], entry) << ToUtf8(name) << " " << index;
  }
  for (const char16_t* name : colormapNames)
    EXPECT_FALSE(Resolved(Arguments({{u"ColormapName", name}})).empty()) << ToUtf8(name);
  for (const char16_t* name : colorRampNames)
    EXPECT_EQ(Resolved(Arguments({{u"ColorRampName", name}})).size(), 256u) << ToUtf8(name);
}

// The expected middles of red and blue are those of common colour libraries for the web: #ca0088 and #fa0080.
TEST(ColormapTest, RampsBlendInTheirColourSpace) {
  // An unknown algorithm blends the red, green and blue parts directly, so the middle is 127.5,
  // rounded to 128. The case of letters does not matter for algorithms, nor for the type below.
  const std::pair<const char*, ColourEntry> cases[] = {{"anything", MakeEntry(128, 0, 128)},
                                                       {"TOVICIELABALGORITHM", MakeEntry(0xCA, 0, 0x88)},
                                                       {"toviLabLChAlgorithm", MakeEntry(0xFA, 0, 0x80)}};
  for (const auto& [algorithm, middle] : cases) {
    const Variant json = Json(R"({"type": "ALGORITHMIC", )" + Blend("255, 0, 0", "0, 0, 255", algorithm) + "}");
    ComPtr<IColorRamp> ramp;
    ASSERT_EQ(ToColorRamp(json, ramp), S_OK);
    VARIANT_BOOL ok = VARIANT_FALSE;
    // The size must be set before CreateRamp, which computes the colours.
    ramp->put_Size(3);
    ramp->CreateRamp(&ok);
    Colours colours;
    // The loop ends when get_Color fails behind the last colour, so the comparison below also
    // checks that there are exactly three.
    for (ComPtr<IColour> colour; ramp->get_Color(std::ssize(colours), &colour) == S_OK;)
      colours.push_back(EntryOf(*colour));
    EXPECT_EQ(colours, (Colours{red, middle, blue})) << algorithm;
    // A ramp without colours cannot be created, and ok must be reset from the earlier success.
    ramp->put_Size(0);
    ramp->CreateRamp(&ok);
    EXPECT_FALSE(ok);
  }
}

TEST(ColormapTest, PartsOfARampCoverTheirShareOfTheColours) {
  // Start and stop are percentages. A part without them counts as 0 to 100.
  const auto part = [](const std::string& blend, int start, int stop) {
    return "{" + blend + R"(, "start": )" + std::to_string(start) + R"(, "stop": )" + std::to_string(stop) + "}";
  };
  // Parts are ordered by their start, not by their place in the list, and items that are not
  // objects are skipped. Colours are shared by length: 25 of 100 gives 64 of 256, and 100 of 160
  // gives 160. A single part without length gets all 256.
  const struct {
    std::string parts;
    std::ptrdiff_t reds;  // the number of red colours at the beginning; the others are green
  } cases[] = {
      {"{" + allRed + "}, {" + allGreen + "}", 128},
      {part(allGreen, 25, 100) + ", " + part(allRed, 0, 25), 64},
      {"7, " + part(allGreen, 25, 100) + ", null, " + part(allRed, 0, 25), 64},
      {"{" + allRed + "}, " + part(allGreen, 40, 100), 160},  // lengths of 100 and 60
      {part(allRed, 30, 30), 256},
  };
  for (const auto& [parts, reds] : cases) {
    Colours expected(256, green);
    std::fill_n(expected.begin(), reds, red);
    EXPECT_EQ(Resolved(Arguments({{u"ColorRamp", Json(Multipart(parts))}})), expected) << parts;
  }
}

// Here the colour is an object instead of a list. Its number 255 is red, and as a null colour it
// keeps this red but has alpha 0. The end is not given, so the ramp runs to opaque black.
TEST(ColormapTest, ANullColourHasNoAlpha) {
  const Colours colours = Resolved(Arguments({{u"ColorRamp", Json(R"({"type": "algorithmic", "algorithm": "plain",
      "FromColor": {"type": "RgbColor", "rgb": 255, "null": true}})")}}));
  ASSERT_EQ(colours.size(), 256u);
  EXPECT_EQ(colours.front(), 0x000000FFu);
  EXPECT_EQ(colours.back(), black);
}

TEST(ColormapTest, StreamsHoldColoursWithAndWithoutTransparency) {
  const auto stream = CreateMemoryStream();
  const ComPtr<IColour> glass = MakeColour(0x40302010), nothing = MakeColour(0x40302010);
  // This removes the alpha but not the rest: 0x40302010 is expected back as 0x00302010.
  nothing->put_NullColor(VARIANT_TRUE);
  for (const auto& colour : {glass, nothing, MakeColour(green)})
    ASSERT_EQ(colour.Query<IPersistStream>()->Save(stream, /*clearDirty=*/false), S_OK);
  // These are 4 bytes of colour and a flag of 2 bytes. Load has to tell them from the newer form
  // by the bytes alone; a colour that is not null becomes opaque.
  for (const VARIANT_BOOL isNull : {VARIANT_TRUE, VARIANT_FALSE}) {  // the format before colours had alpha
    Write(stream, std::int32_t{0x0000FF});
    Write(stream, isNull);
  }
  Rewind(stream);
  for (const ColourEntry expected : Colours{0x40302010, 0x00302010, green, 0x000000FF, red}) {
    // The colour starts with a different value in every byte, so a part that Load leaves out would
    // show.
    const ComPtr<IColour> read = MakeColour(0x01010101);
    ASSERT_EQ(read.Query<IPersistStream>()->Load(stream), S_OK);
    EXPECT_EQ(EntryOf(*read), expected);
  }
  // The colours lie one after another without separators, so each Load must take exactly its own
  // bytes.
  EXPECT_EQ(BytesLeft(stream), 0u);
}

TEST(ColormapTest, EachFaultOfARampInJSONHasItsErrorCode) {
  // Faults of colours are reported before a missing algorithm: the first three cases with colours
  // have none either, but return the codes of their colours. With both colours complete, the
  // missing algorithm gives E_FAIL.
  const std::pair<std::string, HRESULT> cases[] = {
      {"{}", E_RAMP_TYPE},
      {R"({"type": "algorithmic", "fromColor": [1, 2, 3]})", E_RAMP_FROM_COLOR},
      {R"({"type": "algorithmic", "toColor": [1, 2, 3, 4, 5]})", E_RAMP_TO_COLOR},
      {R"({"type": "algorithmic", "fromColor": [1, "x", 3, 4]})", E_RAMP_COLOR},
      {R"({"type": "algorithmic", "fromColor": [1, 2, 3, 4], "toColor": [1, 2, 3, 4]})", E_FAIL},
      {R"({"type": "multipart"})", E_RAMP_PARTS},
      {Multipart("1"), E_RAMP_CREATE},
      {Multipart("{" + allRed + R"(, "start": -5})"), E_RAMP_START},
      {Multipart("{" + allRed + R"(, "start": 60, "stop": 40})"), E_RAMP_STOP},
      {R"({"type": "plaid"})", E_INVALIDARG},
  };
  for (const auto& [ramp, code] : cases) {
    const auto arguments = Arguments();
    EXPECT_EQ(arguments->FromJSON(ParseJSONObject(FromUtf8(R"({"ColorRamp": )" + ramp + "}")), /*mapper=*/nullptr),
              code)
        << ramp;
    // A refused ramp leaves the arguments without colours.
    EXPECT_TRUE(Resolved(arguments).empty()) << ramp;
  }
}

// A colormap wins over the name of a ramp or a ramp, the name of a ramp wins over the ramp itself,
// and the name of a colormap comes last.
TEST(ColormapTest, MembersInJSONHaveAnOrderOfPriority) {
  const std::string ramp = R"("ColorRamp": {"type": "algorithmic", )" + redToBlue + "}";
  // Each case has a different first colour for each member, which shows the member that was used.
  // A random ramp as an object gives no colours, so "Gray" remains, and a text in place of a ramp
  // is read as the name of one.
  const std::pair<std::string, ColourEntry> cases[] = {
      {R"("ColormapName": "Gray")", black},
      {R"("ColormapName": "Gray", )" + ramp, red},
      {R"("ColormapName": "Gray", "ColorRamp": {"type": "RandomColorRamp"})", black},
      {R"("ColorRampName": "Green to Blue", )" + ramp, green},
      {R"("ColorRamp": "White to Black")", white},
      {R"("Colormap": [[0, 0, 0, 255]], )" + ramp, blue},
  };
  for (const auto& [members, first] : cases) {
    const auto arguments = Arguments();
    ASSERT_EQ(arguments->FromJSON(ParseJSONObject(FromUtf8("{" + members + "}")), /*mapper=*/nullptr), S_OK) << members;
    // The arguments are written and read again, which must not change which member wins.
    ComPtr<IJSONObject> written;
    ASSERT_EQ(arguments->ToJSON(&written), S_OK);
    const auto again = Arguments();
    ASSERT_EQ(again->FromJSON(written, /*mapper=*/nullptr), S_OK) << members;
    EXPECT_EQ(Resolved(arguments).at(0), first) << members;
    EXPECT_EQ(Resolved(again), Resolved(arguments)) << members;
  }
}

TEST(ColormapTest, RandomColoursStayUntilNewOnesArePut) {
  // The name of this ramp stays in the arguments throughout the test and returns at its end.
  const auto arguments = Arguments({{u"ColorRampName", u"Red to Green"}});
  const auto typed = arguments.Query<IColormapFunctionArguments>();
  // A name put later wins over the name of the ramp given above.
  typed->put_ColormapName(u"Random");
  const Colours drawn = Resolved(arguments);
  // Some of the 256 random colours may be equal, so the number of different ones is only bounded
  // from below.
  EXPECT_GT(std::set(drawn.begin(), drawn.end()).size(), 200u);
  ComPtr<IUnknown> copy;
  // The copy must have the colours that were drawn, so they have to be saved with the arguments.
  // The name alone would lead to new ones.
  ASSERT_EQ(CloneThroughStream(arguments, copy), S_OK);
  EXPECT_EQ(Resolved(copy), drawn);

  typed->put_ColormapName(u"Gray");
  EXPECT_EQ(Resolved(arguments).at(0), black);
  // The colormap takes effect at once, but the name from before stays stored.
  typed->put_Colormap(MakeColormap({blue}));
  EXPECT_EQ(Resolved(arguments), Colours{blue});
  EXPECT_TRUE(Holds(arguments, u"ColormapName"));
  arguments.Query<IColorRampSupportImpl>()->put_ColorRamp(MakeAlgorithmicRamp({.from = white}));
  EXPECT_EQ(Resolved(arguments).at(0), red) << "the name of a ramp is never removed, and has priority over the ramp";
}

// The arguments keep the variable, not its value at the time. The variable is still empty when
// they are created, and each change shows in the next result.
TEST(ColormapTest, ColoursFollowAVariable) {
  const auto variable = Create<IRasterFunctionVariable>(CLSID_RasterFunctionVariable);
  const auto arguments = Arguments({{u"ColormapName", variable}});
  variable->put_Value(Variant(u"Gray"));
  EXPECT_EQ(Resolved(arguments).at(0), black);
  variable->put_Value(Variant(u"NDVI2"));
  EXPECT_EQ(Resolved(arguments).at(0), white);
}

class ColormapFileTest : public FolderTest {
 protected:
  // All texts go to the same path and replace each other, so a test that puts the path again
  // depends on the file being read anew.
  String Write(std::string_view text) const {
    EXPECT_EQ(WriteFile(PathOf(u"colours.clr"), text), S_OK);
    return PathOf(u"colours.clr");
  }
};

TEST_F(ColormapFileTest, AFileIsReadWhenItIsPut) {
  const auto arguments = Arguments({{u"ColormapName", u"Gray"}});
  const auto typed = arguments.Query<IColormapFunctionArguments>();
  EXPECT_EQ(typed->put_ColormapFile(PathOf(u"missing.clr").c_str()), E_FILE_NOT_FOUND);
  // The faults are a file without colours, a line with three numbers, a part above 255, values
  // below 0 and above 65535, and a valid line followed by 9 MiB of spaces.
  for (const std::string& text :
       {std::string(), std::string("1 2 3"), std::string("1 2 3 256"), std::string("-1 0 0 0"),
        std::string("65536 0 0 0"), "0 0 0 0" + std::string(9 << 20, ' ')})
    EXPECT_EQ(typed->put_ColormapFile(Write(text).c_str()), E_INVALIDARG) << text.substr(0, 20);
  // A file that cannot be read changes nothing, so the name is still there.
  EXPECT_TRUE(Holds(arguments, u"ColormapName"));

  // Covers comments on their own and behind a colour, tabs, commas, empty lines, and an optional
  // alpha, here 128.
  const String path = Write("# classes\r\n3\t0 0 255  # water\r\n\r\n1, 255, 0, 0, 128");
  ASSERT_EQ(typed->put_ColormapFile(path.c_str()), S_OK);
  // The table ends at the highest value, 3. The values 0 and 2 are not in the file and get the
  // entry 0.
  EXPECT_EQ(Resolved(arguments), (Colours{0, 0x800000FF, 0, blue}));
  // Unlike put_Colormap, a file that was read removes the name.
  EXPECT_FALSE(Holds(arguments, u"ColormapName"));
  // The path alone, given as an argument, does not load the file. Only put_ColormapFile reads it.
  EXPECT_TRUE(Resolved(Arguments({{u"ColormapFile", path}})).empty());

  // Names behind the colours are ignored, even if they begin with a digit or contain a comma
  // within quotes. The alpha may be missing in single lines, and lines of headings are skipped.
  for (const char* const otherFormat :
       {"0 0 0 255 Water 2\n1 0 255 0 255 3rd forest", "INTERPOLATION:EXACT\n0,0,0,255,255,Water\n1,0,255,0",
        "Value,Red,Green,Blue,Name\n0,0,0,255,\"Water, deep\"\n1,0,255,0,Forest"}) {
    ASSERT_EQ(typed->put_ColormapFile(Write(otherFormat).c_str()), S_OK) << otherFormat;
    EXPECT_EQ(Resolved(arguments), (Colours{blue, green})) << otherFormat;
  }
}

TEST_F(ColormapFileTest, AFieldOfACatalogNamesTheFile) {
  const String path = Write("0 0 255 0");
  ComPtr<IRow> row;
  MakeMemoryTable(MakeFields({{.name = u"ID", .type = toviFieldOID}, {.name = u"Colours", .length = 999}}))
      ->CreateRow(&row);
  // Field 0 is the ID, so the path goes to field 1.
  row->put_Value(1, Variant(path));
  // The reference to a field is replaced by the path in the row, and then the file is read. An
  // argument that was a path from the start stays unread, although both end with the same text.
  for (const char* function : {"ColormapFunction", "ShadedReliefFunction"})
    for (const auto& [file, isRead] : {std::pair<String, bool>{u"@Field.Colours", true}, {path, false}}) {
      const auto arguments = CreateArguments(function, {{u"ColormapFile", file}}).Query<BasicFunctionArguments>();
      ASSERT_EQ(arguments->Resolve(row, /*properties=*/nullptr), S_OK);
      const auto colormap = ObjectOf<IRasterColormap>(arguments->Value(u"Colormap"));
      EXPECT_EQ(colormap ? ColourTable(*colormap).colours : Colours(), isRead ? Colours{green} : Colours()) << function;
      EXPECT_EQ(arguments->Get<String>(u"ColormapFile"), path) << function;
    }
}

TEST(ColormapTest, ARampCoversTheRangeOfMeasurementsButNotOfBytesAndCodes) {
  // The output of a colormap is thematic. Its values 7 and 300 are codes, which a second colormap
  // must not stretch.
  const Variant codes =
      ValueOf(Apply("ColormapFunction", {{u"Raster", Row(rstS16, {7, 300})}, {u"ColormapName", u"Random"}}));
  // The two cells of 7 form a region of 2 and the cell of 5 one of 1. Stretched from 1 to 2, the
  // counts become 255, 255 and 0.
  const Variant counts =
      ValueOf(Apply("RegionPixelCountFunction", {{u"Raster", Row(rstU8, {7, 7, 5})}, {u"MaxRegionSize", 1000}}));
  constexpr std::int32_t minimumMaximum = 5;
  // The values keep their ratios, so 0.25 is in the middle of −0.25 and 0.75 and gets the middle
  // colour, 100 of 0 to 200.
  const Variant stretched = ValueOf(
      Apply("StretchFunction", {{u"Raster", Row(rstF32, {-0.25, 0.25, 0.75})}, {u"StretchType", minimumMaximum}}));
  // Stretched from 100 to 200, the value 120 becomes 20 / 100 × 255 = 51. The bytes with a sign
  // below give the same numbers: −40 is 10 / 50 of the way from −50 to 0.
  const Values heights{100, 120, 200, hole}, spread{0, 51, 255, hole};
  const Variant oneCell = 1;
  // Means over one cell are the values themselves, so this case tests only that a statistic of
  // bytes is treated as bytes.
  const Variant means = ValueOf(
      Apply("StatisticsFunction", {{u"Raster", Row(rstU8, heights)}, {u"Columns", oneCell}, {u"Rows", oneCell}}));
  // For a vegetation index the colour is (value + 1) × 100, whatever the range of the data: −0.5
  // becomes 50 and 0.75 becomes 175.
  const struct {
    const char* what;
    Variant input;
    std::pair<const char16_t*, Variant> colours;
    rstPixelType type;
    Values expected;
  } cases[] = {
      {"floats", Row(rstF32, heights), {u"ColorRampName", u"Elevation"}, rstU8, spread},
      {"whole numbers", Row(rstS16, heights), {u"ColormapName", u"Gray"}, rstU8, spread},
      {"bytes with a sign", Row(rstS8, {-50, -40, 0, hole}), {u"ColorRampName", u"Elevation"}, rstU8, spread},
      {"a name as the colormap", Row(rstU16, heights), {u"Colormap", u"Blue to Red"}, rstU8, spread},
      {"colours of vegetation indices are for -1 to 1",
       Row(rstF32, {-1, -0.5, 0, 0.75}),
       {u"ColormapName", u"NDVI2"},
       rstU8,
       {0, 50, 100, 175}},
      {"also if the colormap has 256 colours instead of 201",
       Row(rstF64, {-0.5, 0, 0.75}),
       {u"ColormapName", u"ndvi"},
       rstU8,
       {50, 100, 175}},
      {"a stretched vegetation index uses all 201 colours",
       stretched,
       {u"ColormapName", u"NDVI"},
       rstU8,
       {0, 100, 200}},
      {"bytes", Row(rstU8, heights), {u"ColorRampName", u"Elevation"}, rstU8, heights},
      {"means of bytes", means, {u"ColorRampName", u"Elevation"}, rstU8, heights},
      {"random colours", Row(rstS32, {7, 300}), {u"ColormapName", u"Random"}, rstS32, {7, 300}},
      {"counts: codes, but not classes", counts, {u"ColorRampName", u"Elevation"}, rstU8, {255, 255, 0}},
      {"codes", codes, {u"ColormapName", u"Gray"}, rstS16, {7, 300}},
  };
  for (const auto& [what, input, colours, type, expected] : cases) {
    SCOPED_TRACE(what);
    const auto arguments = Arguments({{u"Raster", input}, colours});
    // The second round starts with colours that are already resolved and must still stretch the
    // values in the same way.
    for (int times = 0; times < 2; ++times) {  // the first Bind stores the colours in the arguments
      ComPtr<BasicRasterDataset> dataset;
      ASSERT_EQ(MakeFunctionDataset(CreateFunction("ColormapFunction"), arguments, dataset), S_OK);
      EXPECT_EQ(dataset->About().pixelType, type);
      ExpectValues(Read(dataset->FullRaster()), expected);
      // A host that sets another pixel type gets the same values, not a second stretch.
      ExpectValues(Read(WithPixelTypeSetByHost(dataset->FullRaster(), rstF32)), expected);
    }
  }
}

TEST(ColormapTest, TheOutputIsOneBandOfClasses) {
  const ComPtr<IRasterColormap> colours = MakeColormap({red, green, blue});
  // Values are rounded, so 1.4 becomes 1 and 2.5 becomes 3. The result 3 is kept although the
  // colormap has entries for 0 to 2 only.
  const auto rounded = Apply("ColormapFunction", {{u"Raster", Row(rstF32, {1.4, 2.5, hole})}, {u"Colormap", colours}});
  ExpectConsistentReads(rounded);
  EXPECT_EQ(rounded->view.pixelType, rstS32);
  ExpectValues(Read(rounded), {1, 3, hole});
  EXPECT_EQ(To<String>(rounded->Property(c_name_DataType)), c_value_Thematic);

  const Named arguments{{u"Raster", Row(rstU16, {1})}, {u"Colormap", colours}};
  // Whole numbers keep their pixel type. Floating-point numbers became rstS32 above.
  EXPECT_EQ(Apply("ColormapFunction", arguments)->view.pixelType, rstU16);
  const auto function = CreateFunction("ColormapFunction");
  // Classes are whole numbers, so a floating-point type that is asked for is replaced by rstS32.
  function->put_PixelType(rstF64);
  ComPtr<BasicRasterDataset> dataset;
  ASSERT_EQ(MakeFunctionDataset(function, Arguments(arguments), dataset), S_OK);
  EXPECT_EQ(dataset->About().pixelType, rstS32);

  EXPECT_EQ(Bind("ColormapFunction", {{u"Raster", ValueOf(MakeRandomRasterWithHoles(2))}, arguments[1]}, dataset),
            E_BAND_COUNT);
  // Without any colours, Bind fails and the error names the argument.
  EXPECT_EQ(Bind("ColormapFunction", {arguments[0]}, dataset), E_INVALIDARG);
  EXPECT_NE(ErrorText().find(u": Colormap:"), String::npos);
  BString name;
  // Empty arguments report the name "Gray", although the Bind above shows that this name does not
  // supply colours.
  Arguments().Query<IColormapFunctionArguments>()->get_ColormapName(&name);
  EXPECT_EQ(name.Text(), u"Gray");
}

// A colormap implemented by a host, with or without its first value.
template <class... Range>
class HostColormap final : public Object<IRasterColormap, Range...> {
 public:
  // The pack adds interfaces such as IColormapRange. Without it, the class has no range, and
  // lookup starts at 0.
  explicit HostColormap(Colours colours) : m_colours(MakeColormap(std::move(colours))) {}
  HRESULT get_Colors(VARIANT* out) override { return m_colours->get_Colors(out); }
  HRESULT put_Colors(const VARIANT&) override { return E_NOTIMPL; }

 private:
  ComPtr<IRasterColormap> m_colours;
};
// Gives the first and the last value, both included, so the range 10 to 12 fits three colours.
struct FromTen : IColormapRange {
  HRESULT GetRange(std::int32_t* first, std::int32_t* last) override {
    *first = 10;
    *last = 12;
    return S_OK;
  }
};

// The colours differ only in their red part, so reading the first band is enough to tell which
// entry was found.
TEST(ColormapToRGBTest, LooksValuesUp) {
  const Colours three{MakeEntry(1, 0, 0), MakeEntry(2, 0, 0), MakeEntry(3, 0, 0)}, many(400, MakeEntry(9, 0, 0));
  const ComPtr<IRasterColormap> fromTen = Make<HostColormap<FromTen>>(three), withoutRange = Make<HostColormap<>>(many);
  // With repeats, the offset from the first value is taken modulo the number of colours and is
  // never negative: 13 gives 0, 9 gives 2, and 5 is 5 below, which gives 1. Without repeats,
  // values outside the range are holes.
  const struct {
    const char* what;
    rstPixelType type;
    ComPtr<IRasterColormap> colormap;
    bool repeats;
    Values input, reds;
  } cases[] = {
      {"no colour and black", rstU8, MakeColormap({noColour, black}), false, {0, 1, 2, hole}, {hole, 0, hole, hole}},
      {"more colours than a byte has", rstS16, MakeColormap(many), false, {-1, 300, 400}, {hole, 9, hole}},
      {"without a range", rstU16, withoutRange, false, {255, 300}, {9, hole}},
      {"with a range", rstS32, fromTen, false, {-2147483648., 9, 10, 12, 13}, {hole, hole, 1, 3, hole}},
      {"repeated both ways", rstS16, fromTen, true, {13, 14, 9, 5}, {1, 2, 3, 2}},
      {"unsigned offsets", rstU32, fromTen, true, {5}, {3}},  // 4294967291 = 3 × 1431655763 + 2
      {"empty", rstU8, MakeColormap({}), true, {0}, {hole}},
      {"the lowest byte, if there is no colormap", rstS16, nullptr, false, {-1, 7, 258, hole}, {255, 7, 2, hole}},
      {"the same for large numbers", rstU32, nullptr, false, {4294967041.}, {1}},
  };
  for (const auto& c : cases) {
    SCOPED_TRACE(c.what);
    Variant input = Row(c.type, c.input);
    // A case without a colormap passes the raster as it is, and the lowest byte becomes grey: 258
    // gives 2 and −1 gives 255.
    if (c.colormap) input = ValueOf(Apply("ColormapFunction", {{u"Raster", input}, {u"Colormap", c.colormap}}));
    const auto rgb = Apply("ColormapToRGBFunction", {{u"Raster", input}, {u"UnmappedAsRandomColor", c.repeats}});
    ExpectConsistentReads(rgb);
    ExpectValues(Read(rgb), c.reds);
  }
}

TEST(ColormapToRGBTest, FindsColoursInTheAttributeTable) {
  const auto arguments = CreateArguments("TableFunction", {});
  // RGBAColors has four numbers for each value, so 2 is (10, 20, 30) and 5 is (40, 50, 60). The
  // pixel 3 is in no row and becomes a hole.
  const auto json = ParseJSONObject(
      uR"({"Values": [2, 5], "ClassNames": ["Water", "Rock"],
      "RGBAColors": [10, 20, 30, 255, 40, 50, 60, 255]})");
  ASSERT_EQ(arguments.Query<IRasterFunctionArguments2>()->FromJSON(json, /*mapper=*/nullptr), S_OK);
  arguments->PutValue(u"Raster", Row(rstU8, {5, 2, 3}));
  ComPtr<BasicRasterDataset> classes;
  ASSERT_EQ(MakeFunctionDataset(CreateFunction("TableFunction"), arguments.Query<IUnknown>(), classes), S_OK);
  // The pixel type is changed below, which is done on a copy of the raster.
  const auto raster = classes->FullRaster()->Copy();
  for (const rstPixelType type : {rstU8, rstF32}) {
    raster->view.pixelType = type;
    for (const char* function : {"ColormapToRGBFunction", "MergeRastersFunction", "MosaicRastersFunction"}) {
      // The functions read either Raster or Rasters, so both names are given.
      const auto rgb = Apply(function, {{u"Raster", ValueOf(raster)}, {u"Rasters", ValueOf(raster)}});
      for (const auto& [band, water, rock] : {std::tuple(0, 10, 40), {1, 20, 50}, {2, 30, 60}})
        ExpectValues(Read(rgb, band), {rock, water, hole});
    }
  }
}

TEST(ColormapToRGBTest, AColourEqualToTheInputsNoDataValueIsValid) {
  const auto classes = ObjectOf<Raster>(Row(rstU8, {0, 255}));
  // The second pixel becomes a hole. The first has the value 0, but its red part will be 255, so
  // the output must not take over the input's NoData value.
  classes->view.noData = Variant(255);
  const auto coloured =
      Apply("ColormapFunction", {{u"Raster", ValueOf(classes)}, {u"Colormap", MakeColormap({MakeEntry(255, 20, 30)})}});
  ComPtr<BasicRasterDataset> dataset;  // bound to a raster instead of arguments
  ASSERT_EQ(MakeFunctionDataset(CreateFunction("ColormapToRGBFunction"), coloured->Identity(), dataset), S_OK);
  const auto rgb = dataset->FullRaster();
  for (const auto& [band, part] : {std::pair{0, 255}, {1, 20}, {2, 30}}) ExpectValues(Read(rgb, band), {part, hole});
  // The output has the colours themselves in its bands and no longer a colormap.
  EXPECT_FALSE(dataset->Colormap());
  EXPECT_EQ(To<String>(rgb->Property(u"Band_1")), c_band_Blue);  // hosts expect this, although the first band is red
}

TEST(ColormapToRGBTest, RefusesWhatHasNoColours) {
  ComPtr<BasicRasterDataset> dataset;
  EXPECT_EQ(Bind("ColormapToRGBFunction", {{u"Raster", ValueOf(MakeRandomRasterWithHoles(2, rstU8))}}, dataset),
            E_BAND_COUNT);
  // Apply succeeds without a colormap for floating-point pixels, and only reading fails. Whole
  // numbers would give their lowest byte.
  const auto floats = Apply("ColormapToRGBFunction", {{u"Raster", Row(rstF32, {1})}});
  EXPECT_EQ(floats->Read(0, 0, *PixelBlock::Create(1, 1, 3, rstU8)), E_NOTIMPL);
}

}  // namespace
}  // namespace tovi::test
