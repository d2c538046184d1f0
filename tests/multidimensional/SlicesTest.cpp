/*
 * Tests how a SliceDefinition selects slices of a cube, and how definitions are resolved, written
 * as text and read back. MatchSlices turns a cube and a definition into a selection, whose slices
 * refer to the cube by position; DefinitionOf goes the other way and describes one slice so that
 * it can be found again. The cubes come from shared helpers: Sea has temp with three days and two
 * depths, salt with three days and floor without dimensions, and Months has rain with values that
 * span months.
 */
#include "tests/multidimensional/Cubes.h"

namespace tovi::test {
namespace {

// Returns the selected slices in order, like "temp 43831 0; salt 43832": variable, day and depth. Day 43831 is 1
// January 2020.
std::string Listed(const CubeInfo& cube, const SliceSelection& selection) {
  std::string text;
  for (const Slice& slice : selection.Slices()) {
    const CubeVariable& variable = cube.variables[slice.variable];
    text += (text.empty() ? "" : "; ") + ToUtf8(variable.name);
    // A slice holds one position per dimension, in the order of the variable's dimensions, and not
    // the values themselves. It can only be read with the cube it was matched against.
    for (std::size_t i = 0; i < slice.values.size(); ++i)
      text += " " + ToUtf8(NumberToText(variable.dimensions[i].values[slice.values[i]].start));
  }
  return text;
}

// Depths that a file stores in single precision, so that 5.078 is not exact.
CubeInfo FloatDepths() {
  // The suffix rounds to float before the value is widened to double, so the first depth is
  // 5.078000068664551, while 10.5 is exact.
  return {.variables = {{.name = u"temp", .dimensions = {{u"Depth", Points({5.078F, 10.5F})}}}}};
}

TEST(SlicesTest, DefinitionsSelectByNamesAndValues) {
  // Slices come in the order of the cube, not of the request: 43833 and 43831 give 43831 first. A
  // variable without the requested dimension is not restricted by it, which is why floor is
  // selected by a day and a depth. Values match up to float rounding and not within a fixed
  // distance: 5.078 is about 7e-8 away from the stored depth and matches, 1e-9 is closer to 0 and
  // does not. The middle of January is 43846.5, so a range starting at 43847 leaves it out.
  const struct {
    CubeInfo cube;
    SliceDefinition definition;
    const char* slices;
  } cases[] = {
      {Sea(), {{{u"salt"}, {u"floor"}}}, "salt 43831; salt 43832; salt 43833; floor"},
      {Sea(), {{{u"temp", u"StdTime", Points({43832})}}}, "temp 43832 0; temp 43832 10"},
      {Sea(),
       {{{u"", u"stdtime", {{43832, 43832 + 1e-9}}}, {u"", u"Depth", Points({10})}}},
       "temp 43832 10; salt 43832; floor"},
      {Sea(),
       {{{u"temp", u"Depth", {{5, 20}}}, {u"temp", u"StdTime", Points({43833, 43831})}}},
       "temp 43831 10; temp 43833 10"},
      {Sea(), {{{u"Temp", u"Depth", Points({0})}}}, ""},  // letter case counts for variables
      {Sea(), {{{u"temp", u"Depth", Points({1e-9})}}}, ""},
      {FloatDepths(), {{{u"temp", u"Depth", Points({5.078})}}}, "temp 5.078000068664551"},
      {FloatDepths(), {{{u"temp", u"Depth", Points({5.07801, 10.50001})}}}, ""},
      {Months(), {{{u"anything", u"StdTime", Points({43850})}}}, "rain 43831"},  // inside a month
      // the end of a month belongs to the next one
      {Months(), {{{u"rain", u"StdTime", Points({43862})}}}, "rain 43862"},
      {Months(), {{{u"rain", u"StdTime", {{43862, 43891}}}}}, "rain 43862"},  // an exact match
      {Months(),
       {{{u"rain", u"StdTime", {{43840, 43895}}}}},
       "rain 43831; rain 43862; rain 43895"},  // if the middle is in the range
      {Months(), {{{u"rain", u"StdTime", {{43847, 43880}}}}}, "rain 43862"},
      {Months(),
       {{{u"rain", u"StdTime", {{-7000002, 1}}}}},
       "rain 43831; rain 43862"},  // the first two months of any year
      // rain has no such dimension
      {Months(), {{{u"rain", u"Member", Points({3})}}}, "rain 43831; rain 43862; rain 43895"},
  };
  for (const auto& c : cases)
    EXPECT_EQ(Listed(c.cube, MatchSlices(c.cube, c.definition)), c.slices) << ToUtf8(ToText(c.definition));
  // Strict matching selects only variables that have the dimension.
  EXPECT_EQ(Listed(Sea(), MatchSlices(Sea(), {{{u"*", u"Depth", Points({10})}}}, Matching::Strict)),
            "temp 43831 10; temp 43832 10; temp 43833 10");
}

TEST(SlicesTest, WithEqualDatesAreDistinguished) {
  std::vector<DimensionValue> days = Points({1, 2, 2, 2, 3});
  // Numbers the three equal days, which nothing else tells apart. This has to happen before they
  // are copied into the cube.
  NumberEqualValues(days);
  const CubeInfo cube{.variables = {{.name = u"rain", .dimensions = {{u"Day", days}}}}};
  const std::vector<Slice> all = MatchSlices(cube, {}).Slices();
  ASSERT_EQ(all.size(), 5U);
  for (const Slice& slice : all) {
    const SliceDefinition exact = cube.DefinitionOf(slice);
    const CubeInfo alone = Subset(cube, exact);  // still knows the slice's number
    ASSERT_EQ(alone.SliceCount(), 1);
    // Asks once with the definition from the full cube and once with the one from the subset,
    // where the slice is the only one left. Both must lead back to the same index in the full
    // cube.
    for (const SliceDefinition& asked : {exact, alone.DefinitionOf(MatchSlices(alone, {}).Slices()[0])}) {
      const std::vector<Slice> found = MatchSlices(cube, asked).Slices();
      ASSERT_EQ(found.size(), 1U);
      EXPECT_EQ(found[0].index, slice.index);
    }
  }
  EXPECT_EQ(MatchSlices(cube, {{{u"rain", u"Day", Points({2})}}}).SliceCount(), 3);
  // Slices that both sources have are counted once.
  CubeInfo both = cube;
  // Day 2 is already there and adds nothing, although it carries no number here; day 4 is new, so
  // 5 slices become 6.
  both.Add({.variables = {{.name = u"rain", .dimensions = {{u"Day", Points({2, 4})}}}}});
  EXPECT_EQ(both.SliceCount(), 6);
}

// The months of a climatology overlap, since each of them spans the same years. The one with the nearest centre is
// selected.
TEST(SlicesTest, OfOverlappingRangesTheNearestIsSelected) {
  const CubeInfo cube{.variables = {{.name = u"rain",
                                     .dimensions = {{u"Day",
                                                     {{.start = 0, .end = 100, .centre = 20},
                                                      {.start = 10, .end = 110, .centre = 40},
                                                      {.start = 20, .end = 120, .centre = 60}}}}}}};
  // Day 41 is in all three ranges, and centre 40 is nearest, so the range starting at 10 wins. Day
  // 105 is past the end of the first range; of the other two, centre 60 is nearer than 40.
  EXPECT_EQ(Listed(cube, MatchSlices(cube, {{{u"rain", u"Day", Points({41})}}})), "rain 10");
  EXPECT_EQ(Listed(cube, MatchSlices(cube, {{{u"rain", u"Day", Points({105})}}})), "rain 20");
}

TEST(SlicesTest, KnowTheirIndexAndPosition) {
  const CubeInfo sea = Sea(), months = Months();
  const std::vector<Slice> slices = MatchSlices(sea, {{{u"temp", u"Depth", Points({10})}, {u"salt"}}}).Slices();
  std::vector<std::int32_t> indexes;
  for (const Slice& slice : slices) indexes.push_back(slice.index);
  EXPECT_EQ(indexes, (std::vector<std::int32_t>{1, 3, 5, 0, 1, 2}));  // counted within each variable
  EXPECT_EQ(sea.PositionOf(slices[1], u"depth"), 10);
  const SliceDefinition exact = sea.DefinitionOf(slices[2]);
  EXPECT_EQ(exact.index, 5);
  EXPECT_EQ(Listed(sea, MatchSlices(sea, exact)), "temp 43833 10");
  EXPECT_EQ(exact.PositionOn(u"StdTime"), 43833);
  // The position of a range is its middle: January runs from 43831 to 43862, which gives 43846.5.
  EXPECT_EQ(months.PositionOf(MatchSlices(months, {}).Slices(1).front(), u"StdTime"), 43846.5);
  EXPECT_EQ(sea.SliceCount(), 9);
  EXPECT_EQ(MatchSlices(sea, {}).RasterCount(), 10);  // the floor has no dimensions, so it is a raster, but not a slice
}

TEST(SlicesTest, ResolveToExactValues) {
  const SliceDefinition asked{{{u"*", u"StdTime", {{43840, 43870}}}}};
  // The request from 43840 to 43870 contains the middle of January but not that of February,
  // 43876.5. The result holds January's full range, not the part that was asked for.
  EXPECT_TRUE(Resolve(Months(), asked) == (SliceDefinition{{{u"rain", u"StdTime", {{43831, 43862}}}}}))
      << ToUtf8(ToText(Resolve(Months(), asked)));
  EXPECT_TRUE(Resolve(Sea(), {{{u"temp", u"Depth", Points({7})}}}).entries.empty());
  // All values are listed, because sources with more slices must not choose others.
  const SliceDefinition deep{{{u"temp", u"Depth", Points({10})}}};
  EXPECT_EQ(
      ToText(DefinitionForSources(Sea(), deep, /*wantsSeries=*/false)),
      uR"([{"variable":"temp","dimension":"StdTime","values":[43831.0]},{"variable":"temp","dimension":"Depth","values":[10.0]}])");
  // For a series, all three days of temp are kept; otherwise only the first one is, as in the text
  // above.
  EXPECT_EQ(DefinitionForSources(Sea(), deep, /*wantsSeries=*/true).entries.front().values.size(), 3U);
}

TEST(DefinitionTest, ReadsItsTextForm) {
  SliceDefinition read;
  const char16_t* text =
      uR"([{"variable":"temp","dimension":"StdTime","values":["2020-01-01",["2020-01-02","2020-01-03"],43833.5]},
           {"dimension":"Depth","values":["10 m"]}, {"variable":"salt"}])";
  const CubeInfo sea = Sea();
  ASSERT_EQ(ParseDefinition(text, &sea, read), S_OK);
  // A date in text covers its whole day, up to the last millisecond, of which a day has 86400000.
  // A number such as 43833.5 stays a point.
  const auto endOf = [](double day) { return (86400000 * (day + 1) - 1) / 86400000; };
  EXPECT_TRUE(read == (SliceDefinition{
                          {{u"temp", u"StdTime", {{43831, endOf(43831)}, {43832, endOf(43833)}, {43833.5, 43833.5}}},
                           {u"", u"Depth", Points({10})},
                           {u"salt"}}}));
  SliceDefinition again;
  // No cube is needed this time, as ToText writes numbers and no dates or units.
  EXPECT_EQ(ParseDefinition(ToText(read), nullptr, again), S_OK);
  EXPECT_TRUE(again == read);
  for (const char16_t* wrong : {u"", u"sst", u"3", u"[3]", u"{}", uR"([{"variable":3}])",
                                uR"({"variable":"a","values":[1]})", uR"({"dimension":"StdTime","values":["soon"]})",
                                uR"({"dimension":"z","values":[[1,2,3]]})", uR"({"dimension":"z","value":[1]})"}) {
    ComPtr<IMultidimensionalDefinition> none;
    EXPECT_EQ(ToMultidimensionalDefinition(wrong, nullptr, &none), E_INVALIDARG) << ToUtf8(wrong);
    EXPECT_FALSE(none);
  }
}

TEST(DefinitionTest, ObjectsReturnAndChangeTheDefinition) {
  const auto definition =
      MakeDefinition({{{u"temp", u"StdTime", {{43831, 43833}}}, {u"temp", u"Depth", Points({10})}}, /*index=*/4});
  // This is another interface of the same object, so changes made through it show up in
  // definition.
  const auto slice = definition.Query<ISliceDefinition>();
  double position = 0;
  BString variable;
  EXPECT_EQ(slice->get_VariableName(&variable), S_OK);
  EXPECT_EQ(variable.Text(), u"temp");
  // For a range, the middle is returned: 43831 to 43833 gives 43832.
  EXPECT_EQ(slice->GetDimensionValue(u"stdtime", &position), S_OK);
  EXPECT_EQ(position, 43832);
  EXPECT_EQ(slice->GetDimensionValue(u"Member", &position), E_INVALIDARG);
  ComPtr<IMultidimensionalDefinition> resolved, copy;
  const auto sea = Make<MultidimensionalInfo>(Sea());
  EXPECT_EQ(slice->Resolve(sea, &resolved), S_OK);
  EXPECT_TRUE(ValueOf(resolved) == (SliceDefinition{{{u"temp", u"StdTime", Points({43831, 43832, 43833})},
                                                     {u"temp", u"Depth", Points({10})}}}));
  // The copy is made before the dimension is dropped and must keep both entries as well as the
  // index.
  ASSERT_EQ(CloneAs(definition.Get(), &copy), S_OK);
  EXPECT_EQ(slice->DropDimension(nullptr, u"DEPTH"), S_OK);
  EXPECT_EQ(ValueOf(definition).entries.size(), 1U);
  EXPECT_EQ(ValueOf(copy).entries.size(), 2U);
  EXPECT_EQ(ValueOf(copy).index, 4);
}

}  // namespace
}  // namespace tovi::test
