/*
 * Tests the cube description behind the IMultidimensionalInfo interfaces and the merging of
 * several such descriptions. The first tests go through COM calls and compare result codes, values
 * read back and slice counts; some also look into the object's cube directly. Calls within a test
 * often build on each other, so a step added in the middle can change the counts expected after
 * it. The merging tests build plain CubeInfo or SliceDefinition values, pass them to MergeCubes or
 * Intersect and compare the outcome with a table. Dates are day numbers, in which 1 is 31 December
 * 1899 and 43831 is 1 January 2020.
 */
#include "platform/host/documents/JsonConverter.h"
#include "platform/host/multidimensional/Merging.h"
#include "platform/names/Names.h"
#include "tests/multidimensional/Cubes.h"

namespace tovi::test {
namespace {

std::vector<double> StartsOf(IMultidimensionalInfo& info, const char16_t* dimension, const char16_t* variable) {
  // Only the starts are returned, and the result code is dropped, so a failing call shows in the
  // compared values and not as an HRESULT.
  ComPtr<IDoubleArray> starts, ends;
  info.GetDimensionValues(dimension, variable, &starts, &ends);
  return ElementsOf(starts.Get());
}
std::vector<String> DimensionsOf(IMultidimensionalInfo& info, const char16_t* variable) {
  ComPtr<IStringArray> names;
  info.GetDimensionNames(variable, &names);
  return ElementsOf(names.Get());
}
std::int32_t SliceCountOf(IMultidimensionalInfo3& info) {
  // If the call does not write the count, the result is -1, which no test expects.
  std::int32_t count = -1;
  info.get_SliceCount(&count);
  return count;
}

TEST(MultidimensionalInfoTest, IsBuiltStepByStep) {
  const auto info = Create<IMultidimensionalInfo3>(MultidimensionalInfo::clsid);
  // Starts and ends are paired by position: 3 to 4 is a range, 1 to 1 a single point. The starts
  // are not ascending, which the check of their order below relies on.
  const double days[] = {3, 1}, ends[] = {4, 1};
  VARIANT_BOOL isEmpty = VARIANT_FALSE;
  EXPECT_EQ(info->get_IsEmpty(&isEmpty), S_OK);
  EXPECT_TRUE(isEmpty);
  EXPECT_EQ(info->AddVariable(u"a", nullptr), S_OK);
  EXPECT_EQ(info->AddVariable(u"a", nullptr), E_INVALIDARG);
  EXPECT_EQ(info->AddVariable(u"b", nullptr), S_OK);
  // Depth goes to a alone, while the asterisk gives StdTime to both a and b. Later steps depend on
  // this difference: b takes no depth values, and renaming its Depth finds nothing to rename.
  EXPECT_EQ(info->AddDimension(u"Depth", u"a", nullptr), S_OK);
  EXPECT_EQ(info->AddDimension(u"StdTime", u"*", nullptr), S_OK);
  EXPECT_EQ(info->AddDimension(u"StdTime", u"c", nullptr), E_INVALIDARG);
  // Dimension names match regardless of letter case. The two calls after this one fail, the first
  // for two starts with a single end, the second on b, which has no Depth. Neither may leave
  // values behind, or a would have slices in the count below.
  EXPECT_EQ(info->SetDimensionValues(u"stdtime", u"*", MakeDoubleArray(days), MakeDoubleArray(ends)), S_OK);
  EXPECT_EQ(info->SetDimensionValues(u"Depth", u"*", MakeDoubleArray(days), MakeDoubleArray({ends, 1})), E_INVALIDARG);
  EXPECT_EQ(info->SetDimensionValues(u"Depth", u"b", MakeDoubleArray(days), nullptr), E_INVALIDARG);
  EXPECT_EQ(DimensionsOf(*info, u"*"), (std::vector<String>{u"StdTime", u"Depth"}));  // time comes first
  EXPECT_EQ(StartsOf(*info, u"StdTime", u"b"), (std::vector<double>{3, 1}));  // in the order in which they were set
  EXPECT_EQ(SliceCountOf(*info), 2);                                          // a has no depth yet
  // Adding 5, 2 and 5 again gives 2, 5: single values are sorted in and a repeated one is accepted
  // without being stored twice, whereas SetDimensionValues kept 3 before 1. The count becomes 2
  // days by 2 depths for a plus 2 days for b, so 6.
  EXPECT_EQ(info->AddDimensionValue(u"Depth", u"a", 5, 5), S_OK);
  EXPECT_EQ(info->AddDimensionValue(u"Depth", u"a", 2, 2), S_OK);
  EXPECT_EQ(info->AddDimensionValue(u"Depth", u"a", 5, 5), S_OK);
  EXPECT_EQ(StartsOf(*info, u"Depth", u""), (std::vector<double>{2, 5}));
  EXPECT_EQ(SliceCountOf(*info), 6);

  ComPtr<IPropertySet> properties;
  EXPECT_EQ(info->GetDimensionProperties(u"StdTime", u"a", &properties), S_OK);
  EXPECT_TRUE(To<bool>(PropertyOf(properties, u"HasRanges")));
  // The pointer was filled by the successful call above, so the check after this one shows that it
  // is empty once a call has failed.
  EXPECT_EQ(info->GetVariableProperties(u"c", &properties), E_INVALIDARG);
  EXPECT_FALSE(properties);

  // The old name stays usable as an alias, both for reading the values and for removing the
  // dimension. S_FALSE tells that b has nothing to rename, which is not an error, while removing a
  // dimension that no variable has any more is one.
  EXPECT_EQ(info->RenameDimension(u"a", u"Depth", u"Level"), S_OK);
  EXPECT_EQ(info->RenameDimension(u"b", u"Depth", u"Level"), S_FALSE);
  EXPECT_EQ(StartsOf(*info, u"Depth", u"a"), (std::vector<double>{2, 5}));  // by its alias
  EXPECT_EQ(info->RemoveDimension(u"Depth", u"*"), S_OK);
  EXPECT_EQ(info->RemoveDimension(u"Depth", u"*"), E_INVALIDARG);
  // A variable must not count as a clash with itself, or this rename would drop it. The rename of
  // b further down does clash with a: both have 2 days, and 2 slices remain instead of 4.
  EXPECT_EQ(info->RenameVariable(u"a", u"a", nullptr), S_OK);
  EXPECT_EQ(info->RenameVariable(u"c", u"d", nullptr), E_INVALIDARG);
  EXPECT_EQ(info->RenameVariable(u"b", u"a", nullptr), S_OK);  // only one variable can have the name
  EXPECT_EQ(SliceCountOf(*info), 2);
}

TEST(MultidimensionalInfoTest, ReturnsSubsetsAndSlices) {
  const auto sea = Make<MultidimensionalInfo>(Sea());
  ComPtr<IArray> slices;
  ComPtr<IMultidimensionalInfo3> part;
  const String depth[] = {u"Depth"};
  // Slices are numbered within their variable from 0, with the last dimension running fastest. For
  // temp, with 3 days and 2 depths, index 3 is 1 * 2 + 1: the second day, 43832, at the second
  // depth, 10.
  EXPECT_EQ(sea->GetSlices(u"temp", 3, &slices), S_OK);
  ASSERT_EQ(ElementsOf(slices.Get()).size(), 1U);
  EXPECT_TRUE(ValueOf(ElementsOf(slices.Get()).front().Query<IMultidimensionalDefinition>()) ==
              (SliceDefinition{{{u"temp", u"StdTime", Points({43832})}, {u"temp", u"Depth", Points({10})}}}));
  EXPECT_EQ(sea->Subset(MakeDefinition({{{u"*", u"Depth", Points({10})}}}), &part), S_OK);
  EXPECT_EQ(SliceCountOf(*part), 3);  // of the temperature; the salinity has no depth
  // Without Depth, the 6 slices of temp shrink to its 3 days, and the 3 of salt are added. Subset
  // and DropDimensions both return a new object, so sea still has 3 * 2 + 3 = 9 slices at the end.
  EXPECT_EQ(sea->DropDimensions(MakeStringArray(depth), &part), S_OK);
  EXPECT_EQ(SliceCountOf(*part), 6);
  EXPECT_EQ(SliceCountOf(*sea.Get()), 9);
}

TEST(MultidimensionalInfoTest, IsMergedWithOthersAndUpdated) {
  const auto sea = Make<MultidimensionalInfo>(Sea());
  const auto later = Make<MultidimensionalInfo>(
      CubeInfo{{{.name = u"salt", .dimensions = {{u"StdTime", Points({43840, 43831})}}}, {.name = u"ice"}}});
  // Merging forms a sorted union: 43831 is in both objects and appears once, and 43840 is appended
  // although it was listed first. The variable ice is new, which makes four.
  ASSERT_EQ(sea->Merge(later), S_OK);
  EXPECT_EQ(StartsOf(*sea.Get(), u"StdTime", u"salt"), (std::vector<double>{43831, 43832, 43833, 43840}));
  EXPECT_EQ(sea->cube.variables.size(), 4U);
  const auto update = Make<MultidimensionalInfo>(CubeInfo{{{.name = u"*", .dimensions = {{u"StdTime", Points({7})}}}}});
  // Update replaces the days where Merge would add to them, and the asterisk also gives a day to
  // floor and ice, which had no dimensions. That makes 1 * 2 slices for temp and one each for
  // salt, floor and ice.
  ASSERT_EQ(sea->Update(update), S_OK);
  EXPECT_EQ(SliceCountOf(*sea.Get()), 5);  // one day of each variable, at both depths for one of them
}

TEST(MultidimensionalInfoTest, ConvertsAndGeneratesValues) {
  const auto sea = Make<MultidimensionalInfo>(Sea());
  double value = 0;
  EXPECT_EQ(sea->ConvertDimensionText(u"StdTime", u"*", u"2020-01-02", &value), S_OK);
  EXPECT_EQ(value, 43832);
  EXPECT_EQ(sea->ConvertDimensionText(u"Depth", u"*", u"12.5 m", &value), S_OK);
  EXPECT_EQ(value, 12.5);
  EXPECT_EQ(sea->ConvertDimensionText(u"Depth", u"*", u"deep", &value), E_INVALIDARG);
  ComPtr<IDoubleArray> starts, ends;
  // NaN stands for a limit that the caller leaves open.
  const double unset = std::nan("");
  constexpr double untilNext = -1;  // a duration: each range ends where the next one starts
  // 31 January, 29 February, 31 March 2020
  ASSERT_EQ(sea->GenerateDimensionValues(u"", 43861, 43930, untilNext, 1, toviTimeMonths, VARIANT_TRUE, &starts, &ends),
            S_OK);
  EXPECT_EQ(ElementsOf(starts.Get()), (std::vector<double>{43861, 43890, 43921}));
  EXPECT_EQ(ElementsOf(ends.Get()), (std::vector<double>{43890, 43921, 43951}));
  // With both limits open, they come from the values of Depth, 0 and 10, so the steps of 4 stop at
  // 8. No ranges are asked for, hence ends is null although a duration is passed.
  ASSERT_EQ(sea->GenerateDimensionValues(u"Depth", unset, unset, untilNext, 4, toviTimeUnknown, VARIANT_FALSE, &starts,
                                         &ends),
            S_OK);
  EXPECT_EQ(ElementsOf(starts.Get()), (std::vector<double>{0, 4, 8}));
  EXPECT_FALSE(ends);
  // Each of these intervals would never reach the limit or, like 1e-300, need far too many steps.
  // They have to be refused before any values are generated, as the loop would otherwise not
  // finish.
  for (const double interval : {0.0, -1.0, unset, 1e-300})
    EXPECT_EQ(
        sea->GenerateDimensionValues(u"", 0, 5, untilNext, interval, toviTimeUnknown, VARIANT_FALSE, &starts, &ends),
        E_INVALIDARG);
  // An open upper limit is an error here, unlike in the call for Depth above, which had values to
  // take it from.
  EXPECT_EQ(sea->GenerateDimensionValues(u"", 0, unset, untilNext, 1, toviTimeDays, VARIANT_FALSE, &starts, &ends),
            E_INVALIDARG);
}

TEST(MultidimensionalInfoTest, HasADocumentedJSONForm) {
  const auto info = Create<IJSONObjectSerialize>(MultidimensionalInfo::clsid);
  const char16_t* text =
      uR"({"variables":[{"name":"sst","properties":{"units":"K"},"dimensions":[{"name":"StdTime","properties":{"HasRanges":true},"values":[43831.0,[43862.0,43890.0]]}]}]})";
  // A plain number becomes a point with equal start and end, and a pair becomes a range. Writing
  // has to give back the same text to the character, including the order of the keys and the
  // decimals in 43831.0.
  ASSERT_EQ(info->DeserializeJSONObject(nullptr, ParseJSONObject(text)), S_OK);
  const CubeInfo& cube = *CubeOf(info);
  EXPECT_EQ(cube.variables[0].dimensions[0].values, (std::vector<DimensionValue>{{43831, 43831}, {43862, 43890}}));
  const auto json = MakeJSONObject();
  String written;
  info->SerializeJSONObject(nullptr, json);
  TextOf(json, written);
  EXPECT_EQ(written, text);

  const char16_t* dates =
      uR"({"variables":[{"name":"sst","dimensions":[{"name":"StdTime","values":["2020",["2020-02-01","2020-02-29"]]}]}]})";
  // Text dates become the start of their day, and a year alone becomes 1 January. The end stays at
  // 43890, the start of 29 February; in the text form of a SliceDefinition an end date reaches to
  // the end of its day instead.
  ASSERT_EQ(info->DeserializeJSONObject(nullptr, ParseJSONObject(dates)), S_OK);
  EXPECT_EQ(CubeOf(info)->variables[0].dimensions[0].values,
            (std::vector<DimensionValue>{{43831, 43831}, {43862, 43890}}));
}

// LayoutSeries belongs to the raster whose function set it, and not to a copy.
TEST(MultidimensionalInfoTest, StoredCopiesHaveTheLayoutOfSlices) {
  const auto sea = Make<MultidimensionalInfo>(Sea());
  sea->cube.properties.Put(u"title", Variant(u"Sea"));
  ASSERT_EQ(sea->put_Layout(LayoutSeries), S_OK);
  EXPECT_EQ(sea->put_Layout(1), E_INVALIDARG);  // no layout has this number
  ComPtr<IUnknown> copy;
  ASSERT_EQ(CloneThroughStream(sea->Identity(), copy), S_OK);
  const auto info = copy.Query<MultidimensionalInfo>();
  EXPECT_TRUE(info->cube == sea->cube);
  EXPECT_EQ(info->layout, LayoutSlices);
  std::string stream = Saved(sea->Identity());
  // A truncated stream is rejected, or has fewer slices. It must not cause a crash.
  for (std::size_t length = 0; length + 1 < stream.size(); length += 7) {
    const auto cut = CreateMemoryStream();
    WriteRaw(cut, stream.data(), length);
    // Writing leaves the position at the end, where Load would find nothing to read.
    Rewind(cut);
    Make<MultidimensionalInfo>()->Load(cut);
  }
}

// ---- merging several cubes

std::string Summary(const CubeInfo& cube) {
  // Writes only the start of each value, like "b StdTime 1 Depth 5". A range therefore looks like
  // a point, and recurring months all appear as -7000001 without their number.
  std::string text;
  for (const CubeVariable& variable : cube.variables) {
    text += (text.empty() ? "" : "; ") + ToUtf8(variable.name);
    for (const CubeDimension& dimension : variable.dimensions) {
      text += " " + ToUtf8(dimension.name);
      for (const DimensionValue& value : dimension.values) text += " " + ToUtf8(NumberToText(value.start));
    }
  }
  return text;
}

CubeInfo Series(const char16_t* name, std::initializer_list<double> times) {
  // An empty list still creates the StdTime dimension, which the tests then fill with ranges
  // through PutValues.
  return {.variables = {{.name = name, .dimensions = {{u"StdTime", Points(times)}}}}};
}

TEST(MergingTest, RastersMeetInCommonSlices) {
  CubeInfo two = Series(u"a", {1, 2});
  two.variables.push_back(Series(u"b", {1}).variables[0]);
  // Merged with a series of b on days 1 and 2, only day 1 is common, and Depth 5 is taken over
  // from this cube.
  CubeInfo deep = Series(u"b", {1, 3});
  deep.variables[0].dimensions.push_back({u"Depth", Points({5})});
  CubeInfo months = Series(u"usual", {}), thirtyYears = Series(u"mean", {}), climatology = Series(u"normal", {});
  // January and February of any year: -7000001 stands for months, and the other number is the month.
  months.variables[0].dimensions[0].PutValues({{-7000001, 1}, {-7000001, 2}});
  thirtyYears.variables[0].dimensions[0].PutValues({{2, 10959}});               // 1900 to 1929
  climatology.variables[0].dimensions[0].PutValues({{2, 10625}, {33, 10653}});  // the months of these years
  // This property makes the ranges count as months of each year. By its number alone, 61, which is
  // 1 March 1900, lies within both ranges, but it is not matched.
  climatology.variables[0].dimensions[0].properties.Put(u"climatology", Variant(u"time_bnds"));
  CubeInfo bounded = Series(u"month", {}), means = Series(u"mean", {});
  bounded.variables[0].dimensions[0].PutValues({{2, 33}, {33, 61}});  // January and February; the end is exclusive
  means.variables[0].dimensions[0].PutValues({{2, 61}, {92, 153}});   // 1 January to 1 March, and 1 April to 1 June
  CubeInfo leapless = Series(u"model", {}), days = Series(u"usual", {}), january = Series(u"mean", {});
  january.variables[0].dimensions[0].PutValues({{2, 33}});
  // The second range spans two days, since the noleap calendar has no 29 February. Day 43890 of
  // another series therefore finds no slice of its own here.
  leapless.variables[0].dimensions[0].PutValues(
      {{43888, 43889}, {43889, 43891}, {43891, 43892}});  // 27 February 2020 on
  leapless.variables[0].dimensions[0].properties.Put(u"calendar", Variant(u"noleap"));
  // The 58th to 61st day of any year.
  days.variables[0].dimensions[0].PutValues({{-5000001, 58}, {-5000001, 59}, {-5000001, 60}, {-5000001, 61}});
  CubeInfo dated = Series(u"dated", {33, 61}), counted = Series(u"counted", {1, 2}), one = Series(u"one", {1});
  dated.variables[0].dimensions[0].properties.Put(c_name_MdInfo_Dimension_Alias, Variant(u"time"));
  // not StdTime, as it has no dates
  counted.variables[0].dimensions[0].name = one.variables[0].dimensions[0].name = u"time";
  // Copied after the renaming above, so this dimension is called time as well and is only
  // recognised as dates through its alias and unit. Its 2 then meets day 33, 1 February, while 61
  // in March has no partner.
  CubeInfo numbered = counted;  // 1 and 2 are January and February
  numbered.variables[0].dimensions[0].properties.Put(c_name_MdInfo_Dimension_Unit, Variant(u"month"));
  numbered.variables[0].dimensions[0].properties.Put(c_name_MdInfo_Dimension_Alias, Variant(u"StdTime"));
  // An empty text means that the cubes have no slice in common. The first cube gives the
  // variable's name. If several dates fall into one range, the dates are kept: 16, 17 and 47
  // against bounded stay as they are. With one date a month, 16 and 47, the months pair up one to
  // one and the 2 and 33 of bounded remain. In the same way 2, 33 and 61 against 47, 75 and 106
  // are January to March against February to April, which leaves 33 and 61.
  const struct {
    std::vector<CubeInfo> cubes;
    MergeRules rules;
    const char* merged;
  } cases[] = {
      // names of single variables are ignored
      {{Series(u"a", {1, 2, 3}), Series(u"b", {2, 3, 4})}, {}, "a StdTime 2 3"},
      {{Series(u"a", {1, 2, 3}), Series(u"b", {2, 3, 4})}, {.unionDimension = true}, "a StdTime 1 2 3 4"},
      {{Series(u"a", {1, 2}), Series(u"b", {3, 4})}, {}, ""},
      // A cube with a single date is combined with every slice of the others.
      {{Series(u"a", {1}), Series(u"b", {2})}, {}, "a StdTime 1"},
      {{Series(u"a", {1}), Series(u"b", {2, 3})}, {}, "a StdTime 2 3"},
      {{Series(u"a", {1, 2}), Series(u"b", {2})}, {}, "a StdTime 1 2"},
      {{Series(u"a", {1}), Series(u"b", {2, 3})}, {.unionDimension = true}, "a StdTime 1 2 3"},
      {{Series(u"a", {1, 2}), Series(u"b", {5}), Series(u"c", {2, 3})}, {}, "a StdTime 2"},
      {{Series(u"a", {1, 2}), Series(u"b", {5}), Series(u"c", {3, 4})}, {}, ""},
      // The dates are 31 December 1899, 15 January, 1 February and 1 March 1900. `months` are January and February of
      // any year.
      {{Series(u"a", {1, 16, 33, 61}), months}, {}, "a StdTime 16 33"},
      {{months, Series(u"a", {1, 16, 33, 61})}, {}, "usual StdTime 16 33"},
      {{Series(u"a", {33}), months}, {}, "a StdTime 33"},
      {{Series(u"a", {33}), months, thirtyYears}, {}, "a StdTime 33"},
      {{thirtyYears, months}, {}, "mean StdTime -7000001 -7000001"},
      {{Series(u"a", {16, 33, 61}), climatology}, {}, "a StdTime 16 33"},
      {{leapless, days}, {}, "model StdTime 43888 43889 43891"},
      {{leapless, Series(u"a", {43888, 43889, 43890, 43891})}, {}, "model StdTime 43888 43889 43891"},
      // Dates match the month or year of the other series that contains them.
      {{Series(u"a", {1, 2, 16, 33, 61}), bounded}, {}, "a StdTime 2 16 33"},
      {{bounded, Series(u"a", {16, 17, 47})}, {}, "month StdTime 16 17 47"},
      // 1 March is the third of three months, but if there are other days, it is the day after two months.
      {{Series(u"a", {2, 33, 61, 92, 122, 153}), means}, {}, "a StdTime 2 33 61 92 122 153"},
      {{Series(u"a", {2, 33, 47, 61, 92, 122, 153}), means}, {}, "a StdTime 2 33 47 92 122"},
      // With one slice a month or a day, the month or the day counts. Otherwise, dates have to be the same.
      {{Series(u"a", {2, 33, 61}), Series(u"b", {47, 75, 106})}, {}, "a StdTime 33 61"},
      {{bounded, Series(u"a", {16, 47})}, {}, "month StdTime 2 33"},
      {{Series(u"a", {2, 33, 61}), january}, {}, "a StdTime 2"},
      {{Series(u"a", {2, 3, 4}), Series(u"b", {3.5, 4.5, 5.5})}, {}, "a StdTime 3 4"},
      {{Series(u"a", {2, 9, 16}), Series(u"b", {5, 12, 19})}, {}, ""},
      {{Series(u"a", {2, 33, 61}), Series(u"b", {47})}, {}, "a StdTime 2 33 61"},
      {{Series(u"a", {2, 2.5, 3}), Series(u"b", {2.25, 2.5, 3.25})}, {}, "a StdTime 2.5"},
      // If a cube has several variables, only those with the other cube's names count, unless matchVariable is false.
      {{two, Series(u"b", {1, 2})}, {}, "b StdTime 1 2"},
      {{two, Series(u"c", {1, 2})}, {}, ""},
      {{two, Series(u"c", {2})}, {.matchVariable = false}, "a StdTime 1 2"},
      {{Series(u"b", {1, 2}), deep}, {}, "b StdTime 1 Depth 5"},
      {{deep}, {}, "b StdTime 1 3 Depth 5"},
      {{dated, counted}, {}, ""},
      {{counted, dated}, {}, ""},
      {{dated, numbered}, {}, "dated StdTime 33"},
      {{numbered, dated}, {}, "counted StdTime 33"},
      {{numbered, months}, {}, "counted StdTime -7000001 -7000001"},
      {{dated, one}, {}, "dated StdTime 33 61"},
      {{one, dated}, {}, "one StdTime 33 61"},
  };
  for (const auto& c : cases) {
    std::vector<const CubeInfo*> cubes{nullptr};  // an ordinary raster is combined with every slice
    // MergeCubes gets pointers, so the cubes are taken by reference from the table and not from
    // copies that end with the loop.
    for (const CubeInfo& cube : c.cubes) cubes.push_back(&cube);
    EXPECT_EQ(Summary(MergeCubes(cubes, c.rules)), c.merged);
  }
}

TEST(MergingTest, DefinitionsIntersect) {
  const auto of = [](const char16_t* variable, std::vector<DimensionValue> values) {
    return SliceDefinition{{{variable, u"StdTime", std::move(values)}}};
  };
  // An empty definition restricts nothing, so its intersection is the other operand. Ranges are
  // cut to their overlap, 1 to 5 and 3 to 8 giving 3 to 5, and values without an overlap are
  // dropped. Entries for different dimensions do not compete and are both kept.
  const struct {
    SliceDefinition a, b, common;
  } cases[] = {
      {{}, of(u"a", {{1, 2}}), of(u"a", {{1, 2}})},
      {of(u"*", {{1, 5}}), of(u"a", {{3, 3}, {7, 7}}), of(u"a", {{3, 3}})},
      {of(u"a", {{1, 5}}), of(u"a", {{3, 8}}), of(u"a", {{3, 5}})},
      {of(u"a", {{1, 5}}), of(u"a", {{5, 8}}), {}},  // ends are exclusive
      {of(u"a", {{1, 5}}), of(u"b", {{1, 5}}), {}},
      // Every February.
      {of(u"a", {{-7000001, 2}}), of(u"", {{43862, 43862}, {43831, 43831}}), of(u"a", {{43862, 43862}})},
      {of(u"a", {{1, 1}}),
       {{{u"a", u"Depth", Points({5})}}},
       {{{u"a", u"StdTime", Points({1})}, {u"a", u"Depth", Points({5})}}}},
      {{{{u"a"}, {u"b"}}}, of(u"*", {{1, 1}}), {{{u"a", u"StdTime", Points({1})}, {u"b", u"StdTime", Points({1})}}}},
  };
  for (const auto& c : cases) {
    SliceDefinition common;
    // The return value tells whether anything is common. Callers need it because an empty
    // definition on its own would mean no restriction.
    EXPECT_EQ(Intersect(c.a, c.b, common), !c.common.entries.empty());
    EXPECT_TRUE(common == c.common) << ToUtf8(ToText(common)) << " for " << ToUtf8(ToText(c.common));
  }
}

}  // namespace
}  // namespace tovi::test
