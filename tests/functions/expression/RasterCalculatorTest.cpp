/*
 * Evaluates expressions with "RasterCalculatorFunction" on tiny rasters, often a single row, so
 * that results can be worked out by hand. Arguments turns pairs of names and values into the
 * argument list, Calculate applies the function to it, and InnerChain exposes the functions that
 * were built from the expression. The tests cover how expressions are read, which steps are
 * buffered, how a prepared template is kept in the arguments, and how grids and pixel types are
 * chosen. The end covers warnings and refusals. Tests that bind the same arguments repeatedly
 * depend on the order of their steps, because binding writes an entry into the arguments.
 */
#include "platform/host/documents/JsonConverter.h"
#include "platform/host/documents/Xml.h"
#include "platform/host/gdal/Compression.h"
#include "platform/runtime/Stream.h"
#include "platform/toolkit/arguments/Chain.h"
#include "tests/Folders.h"
#include "tests/functions/display/OneRow.h"

namespace tovi::test {
namespace {

// The value is not necessarily a raster: tests also pass plain numbers and the path of a file.
struct NamedRaster {
  const char16_t* name;
  Variant value;
};

// Rasters and names go into two parallel arrays, and the position links them. The test of refusals
// replaces the names through index 1 of the result, so the order of the three entries matters.
Named Arguments(std::initializer_list<NamedRaster> inputs, const char16_t* expression) {
  const auto rasters = MakeObjectArray();
  std::vector<String> names;
  for (const auto& [name, value] : inputs) {
    rasters->Add(AsObject(value));
    names.emplace_back(name);
  }
  return {
      {u"Rasters", Variant(rasters)}, {u"InputNames", Variant(MakeStringArray(names))}, {u"Expression", expression}};
}

ComPtr<Raster> Calculate(std::initializer_list<NamedRaster> inputs, const char16_t* expression) {
  return Apply("RasterCalculatorFunction", Arguments(inputs, expression));
}

// Each value becomes one column of a single band, so position i of the result of an expression
// belongs to value i.
Variant Row(rstPixelType type, const Values& values) {
  return ValueOf(
      MakeRaster({.columns = static_cast<std::int32_t>(values.size()), .rows = 1, .type = type, .bands = {values}}));
}

// Returns the function chain that the calculator has created from its expression.
FunctionParts InnerChain(const ComPtr<Raster>& output) {
  FunctionParts calculator, inner;
  Variant dataset;
  // There are two steps: the raster leads to the calculator function, and a property of that
  // function holds the dataset whose own function heads the inner chain. These checks do not stop
  // the test, so after a failure the returned parts may be empty.
  EXPECT_TRUE(GetFunctionParts(output->Identity(), calculator));
  EXPECT_EQ(calculator.function.Query<IRasterKeyProperties>()->GetProperty(u"innerrfxdataset", &dataset), S_OK);
  EXPECT_TRUE(GetFunctionParts(ObjectOf<IUnknown>(dataset), inner));
  return inner;
}

TEST(RasterCalculatorTest, ReadsExpressions) {
  // With 3 and 5 the groupings give different results. For example, A - 2 ** 3 ** 2 is 3 - 2 ** 9
  // = -509 if powers group from the right, but 3 - 8 ** 2 = -61 from the left.
  const Variant a = Row(rstF64, {3}), b = Row(rstF64, {5});
  constexpr struct {
    // Tokens are separated by single spaces whatever the spacing of the input, "<>" becomes "!=",
    // and the case of function names is kept.
    const char16_t *expression, *normalised;  // "u-" is the sign of a number
    double result;
  } cases[] = {
      {u"A+B", u"A + B", 8},
      {u"(A+B)*-2", u"( A + B ) * u- 2", -16},
      {u"-2 ** 2 + A", u"u- 2 ** 2 + A", 7},  // the sign belongs to the number
      {u"-A ** 2", u"u- A ** 2", 9},          // and has priority over the power
      {u"A - 2 ** 3 ** 2", u"A - 2 ** 3 ** 2", -509},
      {u"A - -B", u"A - u- B", 8},
      {u"A >= -1", u"A >= u- 1", 1},
      {u"A == -B", u"A == u- B", 0},
      {u"A ** -1 * 3", u"A ** u- 1 * 3", 1},
      {u"A && -B", u"A && u- B", 1},
      {u"A | -B", u"A | u- B", 1},
      {u"A<>B", u"A != B", 1},
      {u"~A + 1", u"~ A + 1", 1},
      {u"A ^ B", u"A ^ B", 0},  // exclusive or of two true values, not a power
      {u"A + B)", u"A + B )", 8},
      {u"sqrt A + B + 1", u"sqrt A + B + 1", 3},  // without parentheses, a function applies to all that follows
      {u"A + 1e1", u"A + 1e1", 13},
      {u"Min(A,B) + max( A , B )", u"Min ( A , B ) + max ( A , B )", 8},
  };
  for (const auto& c : cases) {
    SCOPED_TRACE(ToUtf8(c.expression));
    const auto output = Calculate({{u"A", a}, {u"B", b}}, c.expression);
    // The tolerance is for steps such as 3 ** -1 * 3, where a third is not exact in binary.
    ExpectValues(Read(output), {c.result}, 1e-12);
    BString name, description;
    const FunctionParts inner = InnerChain(output);
    inner.function->get_Name(&name);
    inner.function->get_Description(&description);
    EXPECT_EQ(name.Text(), u"<CalculatorRFx>.Output");
    // The description begins with the normalised expression, which makes it possible to check the
    // parsing apart from the result.
    EXPECT_TRUE(description.Text().starts_with(u"XPRSN:= " + String(c.normalised) + u" RCRVN:= "))
        << ToUtf8(description);
  }
}

TEST(RasterCalculatorTest, BuffersWhatIsReadTwice) {
  const Variant a = Row(rstF64, {3, 4}), b = Row(rstF64, {5, 6});
  // Counts the members of the inner chain that have the class of the buffering function. The
  // output must stay alive while its chain is searched.
  const auto countBuffers = [&](const char16_t* expression) {
    ComPtr<IArray> found;
    const auto output = Calculate({{u"A", a}, {u"B", b}}, expression);
    const FunctionParts inner = InnerChain(output);
    constexpr GUID bufferedRasterFunction = "5D90799F-8EBB-46CE-84C9-17EDBD733D7E"_guid;
    FindMemberFunctionsByCLSID(inner.function.Query<IUnknown>(), bufferedRasterFunction, &found);
    return ElementsOf(found).size();
  };
  // Nothing is used twice and there are fewer than three operations, so a buffer would bring no
  // gain.
  EXPECT_EQ(countBuffers(u"A + B"), 0u);
  EXPECT_EQ(countBuffers(u"A * A"), 1u);              // the input
  EXPECT_EQ(countBuffers(u"(A + B) * (A + B)"), 1u);  // the sum
  EXPECT_EQ(countBuffers(u"A * B + 1 - 2"), 1u);      // the whole result, if it has three operations or more
}

// Rasters and subexpressions that are used several times are read once per block, and not cached for the next block.
TEST(RasterCalculatorTest, EmptiesItsBuffers) {
  class Counting final : public BasicRasterDataset {
   public:
    // Only the description of the given raster is taken over. Its pixels are replaced by the zeros
    // that ReadPixels writes.
    explicit Counting(const ComPtr<Raster>& like) {
      m_about = like->view.Dataset()->About();
      m_about.isComputed = true;
      m_about.cells = Cells::OfReaderOnAnyMap;
    }
    HRESULT ReadPixels(std::int64_t, std::int64_t, const Raster&, PixelBlock& block) override {
      ++reads;
      block.Clear();
      block.SetAllValid();
      return S_OK;
    }
    // A plain integer is enough as long as the single small block is read by one thread at a time.
    int reads = 0;
  };
  const auto source = Make<Counting>(MakeRaster({.columns = 2, .rows = 1, .type = rstF64, .bands = {{0, 0}}}));
  // The cases use an input twice, a subexpression twice, and an input both directly and through a
  // neighbourhood, which needs more cells than the output block.
  for (const char16_t* expression : {u"A * A - 1", u"(A + 1) * (A + 1)", u"focal_max(A, 3, 3) + A"}) {
    SCOPED_TRACE(ToUtf8(expression));
    const auto output = Calculate({{u"A", ValueOf(source->FullRaster())}}, expression);
    for (int block = 0; block < 2; ++block) {
      // The counter restarts for each block. Two reads would mean that the input is not shared
      // within a block, and none in the second round would mean that pixels were kept from the
      // first.
      source->reads = 0;
      Read(output);
      EXPECT_EQ(source->reads, 1);
    }
  }
}

TEST(RasterCalculatorTest, DoesNotModifyPixelsThatAreUsedTwice) {
  const Variant a = Row(rstF64, {3, hole, 4}), b = Row(rstF64, {5, 6, 7});
  // For A = 3 and B = 5 this is 2 * 2 + 15 - 1.5 = 17.5. If the first subtraction wrote into the
  // pixels of A, the later terms would start from 2 and not from 3.
  ExpectValues(Read(Calculate({{u"A", a}, {u"B", b}}, u"(A - 1) * 2 + A * B - A / 2")), {17.5, hole, 32});
  // In the second cell A is missing, so the condition yields B: 6 - 5 * 6 = -24. This also needs
  // the original B after B - 1 was computed.
  ExpectValues(Read(Calculate({{u"A", a}, {u"B", b}}, u"con(isnull(A), B, 0) - (B - 1) * B")), {-20, -24, -42});
}

// The arguments contain the template of the current expression, so that it is built only once.
TEST(RasterCalculatorTest, RemembersTheTemplate) {
  // One arguments object is used throughout the test, since it is what carries the entry from one
  // binding to the next.
  const auto arguments =
      CreateArguments("RasterCalculatorFunction", Arguments({{u"abc", Row(rstF64, {3, 4})}}, u"abc * abc + 1"));
  const auto bind = [&](const Values& expected) {
    ComPtr<BasicRasterDataset> output;
    Variant entry;
    // A new function is created for each binding, so whatever is remembered must come from the
    // arguments.
    const auto function = CreateFunction("RasterCalculatorFunction");
    EXPECT_EQ(MakeFunctionDataset(function, arguments, output), S_OK);
    ExpectValues(Read(output->FullRaster()), expected);
    EXPECT_EQ(arguments->GetValue(u"__prevcomputeprops__", &entry), S_OK);
    return std::pair(function, entry);
  };
  const auto entryBytes = [](const Variant& entry) {
    const auto bytes = ArrayElements<char>(entry, VT_UI1);
    return std::string(bytes.begin(), bytes.end());
  };
  const Variant first = bind({10, 17}).second;
  ComPtr<IStream> stream;
  ComPtr<IPropertySet> content;
  // The entry is a compressed property set, so it is uncompressed and then loaded before its parts
  // can be inspected.
  ASSERT_EQ(UncompressBuffer(first, stream), S_OK);
  ASSERT_EQ(LoadObject(content, stream), S_OK);
  // The FNV-1a hash of the expression, and that of the names by boost::hash_combine.
  EXPECT_EQ(PropertyOf(content, u"__xpressionhashcode__").dblVal, static_cast<double>(0x7f180b6ccce92fcdu));
  EXPECT_EQ(PropertyOf(content, u"__varnameshashcode__").dblVal, static_cast<double>(0xF31F20E093BB5FC7u));
  EXPECT_EQ(entryBytes(bind({10, 17}).second), entryBytes(first));

  // For 3 this gives 4 * 4 - 4 = 12, and for 4 it gives 5 * 5 - 5 = 20. The old entry is still in
  // the arguments, so the result shows that it is not applied to another expression.
  arguments->PutValue(u"Expression", Variant(u"(abc + 1) * (abc + 1) - (abc + 1)"));
  EXPECT_NE(entryBytes(bind({12, 20}).second), entryBytes(first));
  const auto function = bind({12, 20}).first;
  // An entry that cannot be read must not make binding fail: the template is built again from the
  // expression.
  arguments->PutValue(u"__prevcomputeprops__", Variant(u"damaged"));
  bind({12, 20});
  EXPECT_EQ(function->Update(), S_OK);

  // A forged entry has the same hashes, but the template of another expression. The result shows that it is used.
  arguments->PutValue(u"Expression", Variant(u"abc - 1"));
  const Variant other = bind({2, 3}).second;
  ComPtr<IPropertySet> otherContent;
  Variant forged;
  ASSERT_EQ(UncompressBuffer(other, stream), S_OK);
  ASSERT_EQ(LoadObject(otherContent, stream), S_OK);
  // Only the template is exchanged, so the hashes still belong to "abc * abc + 1".
  content->SetProperty(u"__xpressiontemplate__", PropertyOf(otherContent, u"__xpressiontemplate__"));
  // The set is saved to a new stream, because the current one still holds the content that was
  // just loaded from it.
  stream = CreateMemoryStream();
  ASSERT_EQ(SaveObject(content, stream), S_OK);
  ASSERT_EQ(CompressBuffer(stream, forged), S_OK);
  // The expression must fit the hashes again, or the forged entry would be rejected. The
  // expression itself would give 10 and 17, so 2 and 3 can only come from the exchanged template.
  arguments->PutValue(u"Expression", Variant(u"abc * abc + 1"));
  arguments->PutValue(u"__prevcomputeprops__", forged);
  bind({2, 3});
}

// Documents may contain the template or not.
TEST(RasterCalculatorTest, CanBeStoredAfterItWasBound) {
  ComPtr<BasicRasterDataset> output;
  const auto arguments =
      CreateArguments("RasterCalculatorFunction", Arguments({{u"A", Row(rstF64, {3})}}, u"(A + 1) * (A + 1)"));
  ASSERT_EQ(MakeFunctionDataset(CreateFunction("RasterCalculatorFunction"), arguments, output), S_OK);
  // The rasters are removed before saving, so the documents hold the names, the expression and the
  // entry left by binding.
  arguments->PutValue(u"Rasters", Variant());
  String xml;
  ComPtr<IUnknown> json, fromJSON, fromXml;
  ASSERT_EQ(SaveAsXmlString(arguments.Query<IUnknown>(), u"Arguments", xml), S_OK);
  ASSERT_EQ(LoadFromXmlString(xml, fromXml), S_OK);
  ASSERT_EQ(ObjectToJSON(arguments.Query<IUnknown>(), json), S_OK);
  ASSERT_EQ(ObjectFromJSON(json.Query<IJSONObject>(), /*typeName=*/nullptr, fromJSON), S_OK);
  for (const auto& stored : {fromXml, fromJSON}) {
    const auto values = stored.Query<IRasterFunctionArguments>();
    const auto rasters = MakeObjectArray();
    // The new raster has the value 4, unlike the 3 used before saving. The result (4 + 1) * (4 +
    // 1) = 25 shows that the restored arguments work with new rasters, where the old one would
    // give 16.
    rasters->Add(AsObject(Row(rstF64, {4})));
    values->PutValue(u"Rasters", Variant(rasters));
    ASSERT_EQ(MakeFunctionDataset(CreateFunction("RasterCalculatorFunction"), values.Query<IUnknown>(), output), S_OK)
        << ToUtf8(ErrorText());
    ExpectValues(Read(output->FullRaster()), {25});
  }
}

TEST(RasterCalculatorTest, PutsRastersOnOneGrid) {
  // The single coarse cell is 2 units wide and covers the four fine cells, so its 7 is used for
  // each of them. The first cell is 7 + 1 + 10 = 18, and a missing cell in one input stays missing
  // in the sum.
  const auto coarse = MakeRaster({.columns = 1, .rows = 1, .type = rstU8, .bands = {{7}}, .cellSize = 2});
  const auto fine = MakeRaster({.columns = 2, .rows = 2, .type = rstS8, .bands = {{1, 2, -3, hole}}});
  // A plain number takes part in the list like a raster, but has no influence on the grid.
  const auto sum = Calculate({{u"A", ValueOf(coarse)}, {u"B", ValueOf(fine)}, {u"C", 10}}, u"A + B + C");
  EXPECT_EQ(sum->view.grid.columns, 2);
  ExpectValues(Read(sum), {18, 19, 14, hole});
}

// The grid depends on the list of rasters, and not on the order in which the expression uses them.
TEST(RasterCalculatorTest, KeepsTheGridWhateverComesFirst) {
  // This raster is first in the list, so its four cells of 100 m set the grid, although the other
  // one is far larger and has another reference.
  const auto first = MakeRaster({.columns = 2,
                                 .rows = 2,
                                 .type = rstU8,
                                 .bands = {{1, 1, 1, 1}},
                                 .left = 500000,
                                 .top = 5200000,
                                 .cellSize = 100,
                                 .reference = "EPSG:32633"});
  const auto around = MakeRaster({.columns = 20,
                                  .rows = 20,
                                  .type = rstU8,
                                  .bands = {Values(400, 7)},
                                  .left = 1.6e6,
                                  .top = 6e6,
                                  .cellSize = 1e4,
                                  .reference = "EPSG:3857"});
  // The cases put B first, use A only with a factor of 0, or leave A out altogether. Each of them
  // yields 7 in the area of A, so only the grid could differ.
  for (const char16_t* expression : {u"B + 0 * A", u"0 * A + B", u"B * 1", u"con(A > 0, B, 0)", u"con(B > 0, B, A)"}) {
    SCOPED_TRACE(ToUtf8(expression));
    const auto output = Calculate({{u"A", ValueOf(first)}, {u"B", ValueOf(around)}}, expression);
    EXPECT_TRUE(output->view.grid.HasCellsOf(first->view.grid));
    EXPECT_TRUE(IsSameSpatialReference(output->view.grid.reference, first->view.grid.reference));
    ExpectValues(Read(output), {7, 7, 7, 7});
  }
}

// Values above the range of the signed type are kept.
TEST(RasterCalculatorTest, CombinesSignedAndUnsignedInputs) {
  // The sum 65534 exceeds the 32767 of the signed type, and -1 does not fit into the unsigned one,
  // so a wider type is needed for the steps.
  ExpectValues(Read(Calculate({{u"A", Row(rstU16, {65535})}, {u"B", Row(rstS16, {-1})}}, u"A + B")), {65534});
  ExpectValues(Read(Calculate({{u"A", Row(rstU8, {255})}, {u"B", Row(rstS8, {-1})}}, u"max(A, B)")), {255});
}

// Only the result of an expression is rounded if it has an integer type. Its steps keep their fractions.
TEST(RasterCalculatorTest, DividesWholeNumbers) {
  const struct {
    // The quotients of 1, 3 and 255 by 2 are 0.5, 1.5 and 127.5. As a final result of type U8 they
    // are rounded to 1, 2 and 128. Multiplied by 3 first, they give 1.5, 4.5 and 382.5, which
    // become 2, 5 and 383. Rounding each step would give 3, 6 and 384.
    const char16_t* expression;
    // The type follows from the whole expression: a constant with a decimal point or a conversion
    // by float() makes it a floating-point type, even in the branch of a condition that is not
    // chosen.
    rstPixelType type;
    Values expected;
  } cases[] = {
      {u"A / 2", rstU8, {1, 2, 128}},
      {u"(A / 2) * 3", rstU16, {2, 5, 383}},
      {u"con(A / 2 < 1, abs(0 - A / 2) * 4, 0)", rstF64, {2, 0, 0}},
      {u"(A / 2) * 1.5", rstF64, {0.75, 2.25, 191.25}},
      {u"(A / 2) * 1.5 + A / 2", rstF64, {1.25, 3.75, 318.75}},  // the quotient is buffered
      {u"(A / 2 + 1) * 1.5", rstF64, {2.25, 3.75, 192.75}},      // also through operations with integers
      {u"(A / 2 * 3 - 1) / 2.0 + A / 2 * 3", rstF64, {1.75, 6.25, 573.25}},
      {u"(3 / (A / 200)) * 0.5", rstF64, {300, 100, 300 / 255.0}},  // beyond the range of bytes
      {u"float(A) / 2", rstF64, {0.5, 1.5, 127.5}},
      {u"A / 2.0", rstF64, {0.5, 1.5, 127.5}},  // a decimal point makes a fraction
      {u"1.0 * A / 2", rstF64, {0.5, 1.5, 127.5}},
      {u"con(A > 1, A / 2, 0.0)", rstF32, {0, 1.5, 127.5}},
      {u"min(A / 2, 100.5)", rstF32, {0.5, 1.5, 100.5}},
      {u"con(A > 1, A / 2, 0) * 1.5", rstF64, {0, 2.25, 191.25}},
      {u"con(A > 1, A / 2, 0)", rstU8, {0, 2, 128}},
  };
  for (const auto& c : cases) {
    SCOPED_TRACE(ToUtf8(c.expression));
    const auto output = Calculate({{u"A", Row(rstU8, {1, 3, 255})}}, c.expression);
    // The type is compared as well, because values such as 2, 0 and 0 would look the same in an
    // integer type.
    EXPECT_EQ(output->view.pixelType, c.type);
    ExpectValues(Read(output), c.expected);
  }
}

TEST(RasterCalculatorTest, ComparesDecimalsInThePrecisionOfThePixels) {
  // As a 32-bit number, 0.1 is slightly above the 64-bit 0.1, and 0.7 is slightly below the 64-bit
  // 0.7. If pixels were compared with 64-bit constants, 0.1 > 0.1 would be true and 0.7 <= 0.7
  // false.
  const Variant rain = Row(rstF32, {0, 0.1, 0.2, 0.7});
  for (const auto& [expression, expected] :
       {std::pair{u"A > 0.1", Values{0, 0, 1, 1}}, {u"0.7 <= A", {0, 0, 0, 1}}, {u"con(A == 0.7, 1, 0)", {0, 0, 0, 1}}})
    ExpectValues(Read(Calculate({{u"A", rain}}, expression)), expected);
}

TEST(RasterCalculatorTest, WarnsOfRoundedQuotients) {
  // A warning is expected if a fraction can get lost in the final result. Comparisons do not store
  // the quotient, a factor of 1.5 makes the result a floating-point number, and int() asks for
  // whole numbers explicitly.
  for (const auto& [expression, isRounded] : {std::pair{u"A / 2", true},
                                              {u"A / 2 > 0.3", false},
                                              {u"(A / 2) * 3 - A", true},
                                              {u"A / 2.0", false},
                                              {u"(A / 2) * 1.5", false},
                                              {u"(A / 2) * 1.5 + A / 2 - 0.5", false},
                                              {u"(A / 2 + 1) * 1.5", false},
                                              {u"(A / 2) % 3 * 1.5", false},
                                              {u"con(A > 0, A / 2, 0)", true},
                                              {u"con(A > 0, A / 2, 0.0)", false},
                                              {u"abs(A / 2)", true},
                                              {u"int(A / 2)", false},
                                              {u"focal_mean(A, 3, 1)", true},
                                              {u"focal_mean(float(A), 3, 1)", false},
                                              {u"A * 2", false}}) {
    const std::string warnings =
        one_row::WarningsOf("RasterCalculatorFunction", Arguments({{u"A", Row(rstU8, {1})}}, expression));
    // The comparison with the flag works in both directions, so a superfluous warning fails just
    // like one that does not appear.
    EXPECT_EQ(warnings.find("float(A) / B") != std::string::npos, isRounded) << ToUtf8(expression) << warnings;
  }
  // Users who request an integer type expect that fractions are lost.
  EXPECT_EQ(one_row::WarningsOf("RasterCalculatorFunction", Arguments({{u"A", Row(rstU8, {1})}}, u"A / 2"), rstU8), "");
}

TEST(RasterCalculatorTest, CallsFocalAndTerrainFunctions) {
  // The values rise by 1 per column and are equal within a column, so the surface is a plane that
  // descends to the west.
  const auto ramp = MakeRaster({.columns = 3, .rows = 3, .type = rstF32, .bands = {{0, 1, 2, 0, 1, 2, 0, 1, 2}}});
  const auto centre = [&](const char16_t* expression) {
    // Index 4 is the centre of the 3 × 3 cells, the only one whose neighbours all exist. A missing
    // result becomes -9999, which no case expects.
    return Read(Calculate({{u"A", ValueOf(ramp)}}, expression))[4].value_or(-9999);
  };
  EXPECT_NEAR(centre(u"focal_mean(A, 3, 3) * 2"), 2, 1e-6);
  // Window sizes with fractions are accepted, and the window still reaches the right column with
  // its 2.
  EXPECT_EQ(centre(u"focal_max(A, 3.9, 1.2)"), 2);
  EXPECT_EQ(centre(u"focal_min(A, 3, 1)"), 0);
  // The deviations from the mean 1 are -1, 0 and 1, and the sum of their squares is divided by 3,
  // not by 2.
  EXPECT_NEAR(centre(u"focal_std(A, 3, 1)"), std::sqrt(2.0 / 3), 1e-6);
  // A rise of 1 over a distance of 1 is an angle of 45 degrees.
  EXPECT_NEAR(centre(u"slope(A, 1)"), 45, 1e-4);
  EXPECT_NEAR(centre(u"slope(A, -2)"), 45, 1e-4);  // rejected: the factor stays 1
  // The aspect is the direction of descent, clockwise from north, so west is 270.
  EXPECT_NEAR(centre(u"aspect(A)"), 270, 1e-4);
  EXPECT_NEAR(centre(u"curv_std(A, 1)"), 0, 1e-6);
}

TEST(RasterCalculatorTest, ReadsConsistently) {
  // The seeds differ, so that the holes and values of the two rasters do not coincide.
  const Variant a = ValueOf(MakeRandomRasterWithHoles(3)), b = ValueOf(MakeRandomRasterWithHoles(3, rstU8, /*seed=*/2));
  // The repeated sum brings in a buffer, and the next expression a neighbourhood that reaches
  // beyond the requested block. Both must give the same pixels however the blocks are cut.
  ExpectConsistentReads(Calculate({{u"A", a}, {u"B", b}}, u"(A + B) * (A + B) - con(A > B, A, 2 * B)"));
  ExpectConsistentReads(Calculate({{u"A", a}, {u"B", b}}, u"focal_mean(A, 3, 3) / sqrt(B)"));
}

TEST(RasterCalculatorTest, RefusesWrongInputs) {
  const Variant a = Row(rstU8, {1});
  const auto refusal = [](const Named& arguments) {
    ComPtr<BasicRasterDataset> output;
    // Old errors are cleared first, so that the text of an earlier refusal cannot satisfy the
    // search for the next one.
    ClearErrors();
    EXPECT_LT(Bind("RasterCalculatorFunction", arguments, output), 0);
    return ToUtf8(ErrorText());
  };
  // Both lists start with two rasters and two names, and then only the names are replaced: one
  // name is too few for the rasters, and three names leave a raster lacking. The error therefore
  // blames a different argument in each case.
  Named fewNames = Arguments({{u"A", a}, {u"B", a}}, u"A + 1"), fewRasters = fewNames;
  fewNames[1].second = Variant(MakeStringArray(std::vector<String>{u"A"}));
  fewRasters[1].second = Variant(MakeStringArray(std::vector<String>{u"A", u"B", u"C"}));
  EXPECT_NE(refusal(fewNames).find("InputNames"), std::string::npos);
  EXPECT_NE(refusal(fewRasters).find("Rasters"), std::string::npos);
  // Names that differ only in case are refused too, because "a" in an expression could mean either
  // raster.
  EXPECT_NE(refusal(Arguments({{u"A", a}, {u"a", a}}, u"A + 1")).find("InputNames"), std::string::npos);
  EXPECT_NE(refusal(Arguments({{u"A", a}, {u"A", a}}, u"A + 1")).find("Two rasters"), std::string::npos);
  // The name collides with the function slope(), although it is written with a capital letter.
  EXPECT_NE(refusal(Arguments({{u"Slope", a}}, u"Slope > 1")).find("Slope"), std::string::npos);
  // A number alone supplies no grid, so at least one input has to be a raster.
  EXPECT_NE(refusal(Arguments({{u"A", 1}}, u"A + 1")).find("Rasters"), std::string::npos);
  EXPECT_NE(refusal(Arguments({{u"A", u"/missing.tif"}}, u"A + 1")).find("Rasters"), std::string::npos);
  EXPECT_NE(refusal(Arguments({{u"A", a}}, u"")).find("Expression"), std::string::npos);
  // An expression of blanks contains no token and is refused like an empty one.
  EXPECT_NE(refusal(Arguments({{u"A", a}}, u" ")).find("Expression"), std::string::npos);
}

}  // namespace
}  // namespace tovi::test
