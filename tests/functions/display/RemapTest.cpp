// Expected values are computed by hand; tests/render/stretch.py compares with numpy.
#include "functions/display/RemapFunctionArguments.h"
#include "platform/host/tables/MemoryTable.h"
#include "tests/functions/display/OneRow.h"

namespace tovi::test::one_row {
namespace {

constexpr char remap[] = "RemapFunction";
// Serves as the open end of a range that has no lower or upper limit.
constexpr double infinity = std::numeric_limits<double>::infinity();

// Bounds come in pairs of lower and upper, with one output per pair: {0, 10, 10, 20} with {1, 2}
// maps 0 up to 10 to 1, and 10 up to 20 to 2. A pair whose upper bound is not above the lower one,
// such as {3, 3} or {3, 1}, matches the single value 3.
Named Ranges(const std::vector<double>& bounds, const std::vector<double>& outputs, const Named& more = {}) {
  return With({{u"InputRanges", Numbers(bounds)}, {u"OutputValues", Numbers(outputs)}}, more);
}
const Named strict{{u"AllowUnmatched", false}};  // values outside all ranges become NoData

// Returns an area that covers these pixels of a row.
Variant Span(double first, double end) { return MakeEnvelope({first, -1, end, 0}); }

// The type of the output field matters because it takes part in choosing the output pixel type:
// integers lead to S32 and singles to F32 in the cases below.
ComPtr<BasicTable> Table(toviFieldType outputType, const std::vector<RowValues>& rows) {
  std::vector<Field> fields{{.name = u"From", .type = toviFieldDouble},
                            {.name = u"Upto", .type = toviFieldDouble},
                            {.name = u"Gives", .type = outputType}};
  // The first row decides whether there is a shape field, so either all rows have a fourth value
  // or none has.
  if (!rows.empty() && rows[0].size() > 3)
    fields.push_back({.name = u"Shape", .type = toviFieldGeometry, .geometryType = toviGeometryPolygon});
  RowMap map;
  // Rows are numbered from 1 in the given order, which matters where the order of rows decides
  // between overlapping ranges or shapes.
  for (const RowValues& row : rows) map.emplace(std::ssize(map) + 1, std::make_shared<RowValues>(row));
  return MakeMemoryTable(MakeFields(fields), u"rules", map);
}
// The field names match those that Table creates. Entries in `more` come later and can replace
// them.
Named ByTable(const ComPtr<BasicTable>& table, const Named& more = {}) {
  return With({{u"UseTable", true},
               {u"Table", table.Query<ITable>()},
               {u"InputField", u"From"},
               {u"InputMaxField", u"Upto"},
               {u"OutputField", u"Gives"}},
              more);
}

TEST(Remap, MapsValues) {
  // In `overlapping`, 5 lies in both ranges, so the output tells which row has won. In
  // `zeroIsNoData`, the last bound, 7, has no partner and is ignored: the case that uses it keeps
  // 7.
  const Named overlapping = Ranges({0, 10, 5, 20}, {1, 2}), zeroIsNoData{{u"NoDataRanges", Numbers({0, 0, 7})}};
  // The second row has no upper bound and matches just 20. The third matches 30 and, having no
  // output, makes it NoData. The last has no lower bound and is skipped, or else 21 would become
  // 1.
  const auto rules = Table(toviFieldSingle, {{0.0, 10.0, 0.5F}, {20.0, {}, 7.0F}, {30.0, {}, {}}, {{}, 99.0, 1.0F}});
  const struct {
    const char* what;
    rstPixelType type;
    // Two cases have inputs a rounding error below a bound. 0.9999999999999996 counts as the
    // included lower bound 1, and 1.9999999999999996 as the excluded upper bound 2. In single
    // precision, 0.7 and 0.9 are stored slightly too low, so the tolerance has to be wider.
    Values input;
    // Geometries change two rules. The first matching row wins even for whole numbers, so 5
    // becomes 1 and not 2, and unmatched values such as 200 are kept despite AllowUnmatched being
    // false.
    Named arguments;
    // The type has to hold the outputs and, unless unmatched values become NoData, also the kept
    // inputs. An output of -1 from bytes gives S8 if nothing is kept, but S16 if 201 may remain.
    // Likewise 0.5 beside S32 needs F64, because single precision cannot hold 16777217.
    rstPixelType outputType;
    // Where shapes of features overlap, the later feature decides: the second pixel lies in the
    // first two shapes and ends as 2. The last pixel lies in a shape, but 50 is outside its range
    // and stays.
    Values expected;
  } cases[] = {
      {"upper bounds are excluded",
       rstU8,
       {0, 9, 10, 19, 20, hole},
       Ranges({0, 10, 10, 20}, {1, 2}, strict),
       rstU8,
       {1, 1, 2, 2, hole, hole}},
      {"the last row wins for whole numbers", rstS32, {4, 5, 30}, overlapping, rstS32, {1, 2, 30}},
      {"the first row wins for floats", rstF32, {4, 5, 10}, overlapping, rstF32, {1, 1, 2}},
      {"the first row wins for wide ranges", rstU16, {5}, Ranges({0, 10, 5, 70000}, {1, 2}), rstU16, {1}},
      {"the last row wins for single values", rstF32, {3, 3.5}, Ranges({3, 3, 3, 1}, {30, 31}), rstF32, {31, 3.5}},
      {"bounds have a tolerance",
       rstF64,
       {0.9999999999999996, 1.9999999999999996},
       Ranges({1, 2}, {7}, strict),
       rstF64,
       {7, hole}},
      {"a wider tolerance in single precision", rstF32, {0.7, 0.9}, Ranges({0.7, 0.9}, {7}, strict), rstF32, {7, hole}},
      {"endless ranges", rstF64, {-1e300, 0, 1e300}, Ranges({-infinity, 0, 0, infinity}, {1, 2}), rstF64, {1, 2, 2}},
      {"fractional bounds", rstU8, {0, 1, 10, 11}, Ranges({0.5, 10.5}, {7}), rstU8, {0, 7, 7, 11}},
      {"NoData overrides a range", rstU8, {0, 1, 7}, Ranges({0, 5}, {9}, zeroIsNoData), rstU8, {hole, 9, 7}},
      {"a replacement for values outside all ranges",
       rstU8,
       {1, 50},
       Ranges({0, 5}, {9}, {{u"ReplacementValue", 255}}),
       rstU8,
       {9, 255}},
      {"a replacement that bytes cannot hold",
       rstU8,
       {1, 50},
       Ranges({0, 5}, {9}, {{u"ReplacementValue", 300}}),
       rstU16,
       {9, 300}},
      {"without ranges nothing changes, even if AllowUnmatched is false", rstU8, {1}, strict, rstU8, {1}},
      {"-99999 is an ordinary value", rstU8, {1}, Ranges({1, 1}, {-99999}), rstS32, {-99999}},
      {"kept values beside a negative output", rstU8, {200, 201}, Ranges({200, 200}, {-1}), rstS16, {-1, 201}},
      {"kept values beside a fraction", rstS32, {7, 16777217}, Ranges({7, 7}, {0.5}), rstF64, {0.5, 16777217}},
      {"kept values beside outputs of a table",
       rstU16,
       {9, 60000},
       ByTable(Table(toviFieldSmallInteger, {{0.0, 10.0, -1}})),
       rstS32,
       {-1, 60000}},
      {"fractions need single precision",
       rstS32,
       {16777217},
       Ranges({16777217, 16777217}, {2.5}, strict),
       rstF32,
       {2.5}},
      {"200 from signed bytes: types before S8 are not tried",
       rstS8,
       {1},
       Ranges({1, 1}, {200}, strict),
       rstU16,
       {200}},
      {"a negative output from bytes", rstU8, {1, 2}, Ranges({1, 1}, {-1}, strict), rstS8, {-1, hole}},
      {"a negative output and 300", rstU8, {1}, Ranges({1, 1, 2, 2}, {-1, 300}), rstS16, {-1}},
      {"70000 from bytes", rstU8, {1}, Ranges({1, 1}, {70000}), rstU32, {70000}},
      {"no integer type holds 4e9 and the kept -2", rstS16, {1, -2}, Ranges({1, 1}, {4e9}), rstF64, {4e9, -2}},
      {"no integer type for 4e9 from S32, because types before S32 are not tried",
       rstS32,
       {1, 2},
       Ranges({1, 1}, {4e9}, strict),
       rstF64,
       {4e9, hole}},
      {"a table", rstU8, {9, 20, 21, 30}, ByTable(rules), rstF32, {0.5, 7, 21, hole}},
      {"a table with a filter",
       rstU8,
       {9, 20},
       ByTable(rules, {{u"DefinitionExpression", u"Gives > 1"}}),
       rstF32,
       {9, 7}},
      {"the text # means that there is no filter",
       rstU8,
       {9},
       ByTable(rules, {{u"DefinitionExpression", u"#"}}),
       rstF32,
       {0.5}},
      {"without an output field, values become those of the input field, here 0",
       rstU8,
       {9, 21},
       ByTable(rules, With(strict, {{u"OutputField", u""}})),
       rstF64,
       {0, hole}},
      {"an empty table changes nothing", rstU8, {9}, ByTable(Table(toviFieldInteger, {}), strict), rstS32, {9}},
      {"inside geometries, which may overlap",
       rstU8,
       {5, 5, 200, 5, 5},
       Ranges({0, 100, 0, 9}, {1, 2}, With(strict, {{u"Geometries", Objects({Span(0, 2), Span(1, 4)})}})),
       rstU8,
       {1, 1, 200, 1, 5}},
      {"a point covers no pixel, so nothing changes",
       rstU8,
       {5},
       Ranges({0, 9}, {1}, {{u"Geometries", Objects({MakePoint(0.5, -0.5)})}}),
       rstU8,
       {5}},
      {"a table inside geometries", rstU8, {5, 5}, ByTable(rules, {{u"Geometries", Span(1, 2)}}), rstF32, {5, 0.5}},
      {"each feature by its own row; AllowUnmatched has no effect",
       rstU8,
       {5, 5, 5, 5, 5, 50},
       ByTable(
           Table(toviFieldInteger, {{0.0, 9.0, 1, Span(0, 2)}, {0.0, 9.0, 2, Span(1, 3)}, {0.0, 9.0, {}, Span(4, 6)}}),
           strict),
       rstS32,
       {1, 2, 2, 5, hole, 50}},
  };
  for (const auto& c : cases) {
    SCOPED_TRACE(c.what);
    const auto output = Apply(remap, On(Line(c.type, {c.input}), c.arguments));
    // The type is compared separately, since equal numbers could also come from a type that is
    // wider than needed.
    EXPECT_EQ(output->view.pixelType, c.outputType);
    ExpectConsistentReads(output);
    ExpectValues(Read(output), c.expected);
  }
}

TEST(Remap, AppliesHundredsOfShapes) {
  std::vector<RowValues> features;
  std::vector<Variant> shapes;
  Values numbers;
  for (std::int32_t i = 0; i < 300; ++i) {
    // Each feature covers one pixel and writes its own number there, so a shape that is skipped or
    // applied to a neighbour shows up. The numbers go beyond 255 on purpose, as the integer field
    // makes the output S32.
    features.push_back({0.0, 9.0, i, Span(i, i + 1)});
    shapes.push_back(Span(i, i + 1));
    numbers.emplace_back(i);
  }
  const auto input = Line(rstU8, {Values(300, 5.0)});
  ExpectValues(Read(Apply(remap, On(input, ByTable(Table(toviFieldInteger, features))))), numbers);
  // The same shapes as a plain list share one set of ranges, so every pixel becomes 1.
  ExpectValues(Read(Apply(remap, On(input, Ranges({0, 9}, {1}, {{u"Geometries", Objects(shapes)}})))),
               Values(300, 1.0));
}

TEST(Remap, ReadsSeveralBandsConsistently) {
  // The same rectangle serves as Geometries and as the shape of a table row below, because areas
  // can come from either place.
  const Variant corner = MakeEnvelope({2, -9, 15, -3});
  ExpectConsistentReads(Apply(remap, On(MakeRandomRasterWithHoles(3), Ranges({0, 30, 50, 70}, {1, 2}, strict))));
  const Named inCorner{{u"Geometries", corner}, {u"NoDataRanges", Numbers({60, 70})}};
  ExpectConsistentReads(Apply(remap, On(MakeRandomRasterWithHoles(3), Ranges({0, 50}, {1}, inCorner))));
  ExpectConsistentReads(
      Apply(remap, On(MakeRandomRasterWithHoles(3), ByTable(Table(toviFieldInteger, {{0.0, 50.0, 1, corner}})))));
}

// Dynamic is the same as ReadForEachBlock.
TEST(Remap, ReadsItsTableOnceOrForEachBlock) {
  for (const auto& [type, afterwards] :
       {std::pair{toviRemapReadOnce, 7.0}, {toviRemapReadForEachBlock, 1.0}, {toviRemapDynamic, 1.0}}) {
    const auto table = Table(toviFieldInteger, {{0.0, 9.0, 7}});
    const auto output = Apply(remap, On(Line(rstU8, {{1}}), ByTable(table, {{u"RemapTableType", type}})));
    // This read has to come before the row is deleted. Afterwards, a table that was read once
    // still gives 7, while one that is read again is empty and leaves the input 1.
    ExpectValues(Read(output), {7});
    ComPtr<ICursor> cursor;
    ComPtr<IRow> row;
    ASSERT_EQ(table->Update(/*filter=*/nullptr, /*recycling=*/VARIANT_FALSE, &cursor), S_OK);
    // DeleteRow acts on the row that the cursor returned last, so Next must come first.
    ASSERT_EQ(cursor->Next(&row), S_OK);
    ASSERT_EQ(cursor->DeleteRow(), S_OK);
    ExpectValues(Read(output), {afterwards});
  }
}

TEST(Remap, HasStatisticsOnlyIfNoInputValueIsKept) {
  const auto input = Line(rstU8, {{1}});
  // The pixel 1 becomes 0, yet the maximum is 5: the statistics are derived from the list of
  // outputs, not from pixels. That works only if no input value can remain, which is why the next
  // line expects none.
  EXPECT_EQ(StatisticsOf(Apply(remap, On(input, Ranges({0, 1, 1, 2}, {5, 0}, strict)))).maximum, 5);
  EXPECT_FALSE(StatisticsOf(Apply(remap, On(input, Ranges({0, 1}, {5})))).isValid);
}

// Values beyond the pixel type must not be clamped, because the result would be another class.
TEST(Remap, RefusesATypeThatCannotHoldItsRoundedOutputs) {
  // The outputs are rounded before the check: -0.25 becomes 0 and 255.25 becomes 255, which bytes
  // hold, but 256 is too large.
  for (const auto& [largest, code] : {std::pair(255.25, S_OK), std::pair(256.0, E_PIXEL_TYPE)}) {
    // The fractional outputs would lead to a floating-point type, so the host has to ask for bytes
    // explicitly.
    const auto bytes = WithPixelTypeSetByHost(
        Apply(remap, On(Line(rstF32, {{1, 2}}), Ranges({0, 1.5, 1.5, 3}, {-0.25, largest}))), rstU8);
    const auto block = PixelBlock::Create(2, 1, 1, rstU8);
    // The refusal comes with the read, because Apply has already succeeded when the host changes
    // the type.
    EXPECT_EQ(bytes->Read(0, 0, *block), code);
    // The second pixel is 2, which lies in the range from 1.5 to 3 and so gets the largest output.
    if (code == S_OK) EXPECT_EQ(block->Pixels<std::uint8_t>(0)[1], 255);
  }
}

TEST(Remap, WarnsOfArgumentsThatDoNothingBesideShapes) {
  const auto areas = Table(toviFieldInteger, {{0.0, 9.0, 1, Span(0, 1)}});
  // The second list states a type because a table with shapes is otherwise applied feature by
  // feature. With Dynamic, AllowUnmatched has an effect again and no warning is expected.
  const Named features{{u"RemapTableType", toviRemapFeatures}}, everywhere{{u"RemapTableType", toviRemapDynamic}};
  const std::pair<Named, const char*> cases[] = {
      {ByTable(areas, features), ""},
      {ByTable(areas, With(strict, features)), "AllowUnmatched does nothing"},
      {ByTable(areas, With({{u"ReplacementValue", 7}}, features)), "ReplacementValue does nothing"},
      {ByTable(areas, With(strict, everywhere)), ""},
      {ByTable(Table(toviFieldInteger, {{0.0, 9.0, 1}}), strict), ""},
      {Ranges({0, 9}, {1}, With(strict, {{u"Geometries", Span(0, 1)}})), "AllowUnmatched does nothing"},
      {Ranges({0, 9}, {1}, {{u"Geometries", Objects({MakePoint(0.5, -0.5)})}}), "Geometries has no areas"},
  };
  for (const auto& [arguments, expected] : cases) {
    const std::string warnings = WarningsOf(remap, On(Line(rstU8, {{5, 50}}), arguments));
    // An empty expectation needs its own branch, since searching for an empty text succeeds in any
    // warning.
    EXPECT_TRUE(*expected ? warnings.find(expected) != warnings.npos : warnings.empty())
        << expected << ": " << warnings;
  }
}

TEST(Remap, Refuses) {
  const auto input = Line(rstU8, {{1}});
  const auto table = Table(toviFieldInteger, {{0.0, 9.0, 7}});
  // Two ranges need two outputs, but three are given.
  ExpectRefused(remap, On(input, Ranges({0, 1, 2, 3}, {1, 2, 3})), "OutputValues");
  ExpectRefused(remap, On(input, {{u"UseTable", true}}), "Table");
  // Applying a table by features requires shapes, which this table does not have.
  ExpectRefused(remap, On(input, ByTable(table, {{u"RemapTableType", toviRemapFeatures}})), "Table");
  ExpectRefused(remap, On(input, ByTable(table, {{u"InputField", u"None"}})), "InputField");
  ExpectRefused(remap, On(input, ByTable(table, {{u"InputMaxField", u"None"}})), "InputMaxField");
  ExpectRefused(remap, On(input, ByTable(table, {{u"OutputField", u"None"}})), "OutputField");
  // The filter names a field that does not exist. It is not evaluated when binding, so Apply
  // succeeds and the read fails.
  const auto output = Apply(remap, On(input, ByTable(table, {{u"DefinitionExpression", u"Nothing = 1"}})));
  EXPECT_TRUE(Failed(output->Read(0, 0, *PixelBlock::Create(1, 1, 1, rstS32))));
  EXPECT_NE(ToUtf8(ErrorText()).find("DefinitionExpression"), std::string::npos);
}

TEST(RemapArguments, GeometriesOfAnotherTypeLeaveNoAreaToRemap) {
  // The named type is polygon but the list has a point, which is dropped. The empty rest must
  // still mean "no area": if it counted as no Geometries at all, both pixels would become 1.
  const auto arguments = FromJson<BasicFunctionArguments>(remap,
                                                          uR"({
      "InputRanges": [0, 9], "OutputValues": [1], "GeometryType": "toviGeometryPolygon",
      "Geometries": [{"x": 0.5, "y": -0.5}]})");
  ComPtr<IUnknown> json, fromJson;
  ASSERT_EQ(ObjectToJSON(arguments->Identity(), json), S_OK);
  ASSERT_EQ(ObjectFromJSON(json, /*typeName=*/nullptr, fromJson), S_OK);
  // The list is built before the loop adds a raster, so the copies from stream and JSON hold just
  // the arguments.
  for (const auto& copy : {arguments, Reloaded(arguments), fromJson.Query<BasicFunctionArguments>()}) {
    copy->PutValue(u"Raster", ValueOf(Line(rstU8, {{5, 5}})));
    ExpectValues(Read(Output(CreateFunction(remap), copy->Identity())), {5, 5});
  }
}

TEST(RemapArguments, GeometriesOfTheNamedTypeComeFromJsonAndStayThroughDocuments) {
  // The type name is matched without regard to case. The point is not an envelope and is dropped,
  // which leaves one area over the second pixel.
  const auto arguments = FromJson<BasicFunctionArguments>(remap,
                                                          uR"({
      "InputRanges": [0, 9], "OutputValues": [1], "GeometryType": "TOVIGEOMETRYENVELOPE",
      "Geometries": [{"xmin": 1, "ymin": -1, "xmax": 2, "ymax": 0}, {"x": 0.5, "y": -0.5}]})");
  EXPECT_EQ(arguments->Get<std::int32_t>(u"GeometryType"), toviGeometryEnvelope);
  ComPtr<IUnknown> json, fromJson;
  ASSERT_EQ(ObjectToJSON(arguments->Identity(), json), S_OK);
  ASSERT_EQ(ObjectFromJSON(json, /*typeName=*/nullptr, fromJson), S_OK);
  for (const auto& copy : {arguments, Reloaded(arguments), fromJson.Query<BasicFunctionArguments>()}) {
    ComPtr<IGeometryArray> geometries;
    EXPECT_EQ(copy.Query<IRemapFunctionArguments2>()->get_Geometries(&geometries), S_OK);
    EXPECT_EQ(ElementsOf<IGeometry>(geometries.Get()).size(), 1u);
    copy->PutValue(u"Raster", ValueOf(Line(rstU8, {{5, 5}})));
    // Only the second pixel lies in the envelope from x = 1 to 2, so the first keeps its 5.
    ExpectValues(Read(Output(CreateFunction(remap), copy->Identity())), {5, 1});
  }
}

}  // namespace
}  // namespace tovi::test::one_row
