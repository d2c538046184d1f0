/*
 * Checks how the values of a cube's dimension are grouped into ranges, and how the object that
 * holds the settings of such a grouping is stored and read. The first tests pass an Aggregation to
 * Aggregate and compare the new dimension values. The others set up a definition object, by its
 * properties or from a JSON text, and look at it through ValuesOf, its JSON, a stream or XML. The
 * last test joins both parts by applying a definition to a whole cube.
 */
#include "platform/host/documents/JsonConverter.h"
#include "platform/host/documents/Persist.h"
#include "platform/host/multidimensional/Aggregation.h"
#include "tests/multidimensional/Cubes.h"

namespace tovi::test {
namespace {

// Builds a cube with the single variable a and a single dimension. Times are day numbers in which
// 43831 is 1 January 2020.
CubeInfo Days(std::vector<DimensionValue> values, const char16_t* dimension = u"StdTime") {
  return {.variables = {{.name = u"a", .dimensions = {{dimension, std::move(values)}}}}};
}

TEST(AggregationTest, GroupsValues) {
  // 1 and 20 January, 10 February, 5 May 2020, 15 January 2021
  const std::vector<DimensionValue> days = Points({43831, 43850, 43871, 43956, 44211});
  const double unset = unsetBound;
  // Groups come from windows that start at regular steps, and a group runs from the first to the
  // last value found in its window. With 30 days and the duration 10, windows start at 43831,
  // 43861, 43891 and so on. The value 43850 is 19 days into its window and is dropped, 43956 is 5
  // days into the one from 43951 and stays. The value 43871 is exactly 10 days after 43861 and is
  // dropped too, because the end of a window is excluded.
  const struct {
    // The maximum limits where windows start, not what they cover. With 20 days, the duration 40
    // and the maximum 43852, the second window starts at 43851 and still takes in 43871.
    Aggregation how;  // dimension, unit, interval, minimum, maximum, duration, starts, ends
    // For recurring periods the first number is minus the sum of a million times the unit and the
    // interval: days are unit 5, so one day gives -5000001. The second counts from 1, so 10
    // February is day 31 + 10 = 41.
    std::vector<DimensionValue> values;
  } cases[] = {
      {{u"stdtime", toviTimeMonths, 1}, {{43831, 43850}, {43871, 43871}, {43956, 43956}, {44211, 44211}}},
      {{u"StdTime", toviTimeYears, 1}, {{43831, 43956}, {44211, 44211}}},
      {{u"StdTime", toviTimeMonths, 1, 43840}, Points({43850, 43871, 43956, 44211})},
      {{u"StdTime", toviTimeMonths, 1, unset, 43900}, {{43831, 43850}, {43871, 43871}}},
      {{u"StdTime", toviTimeDays, 30, unset, unset, 10}, {{43831, 43831}, {43956, 43956}}},
      {{u"StdTime", toviTimeDays, 20, unset, 43852, 40}, {{43831, 43850}, {43871, 43871}}},  // windows overlap
      // The maximum 0 without a minimum groups by recurring periods, like every January. Their start encodes the unit
      // and the length, and their end is the number of the period in the year or day.
      {{u"StdTime", toviTimeMonths, 1, unset, 0}, {{-7000001, 1}, {-7000001, 2}, {-7000001, 5}}},
      {{u"StdTime", toviTimeMonths, 3, unset, 0}, {{-7000003, 1}, {-7000003, 2}}},
      {{u"StdTime", toviTimeDays, 1, unset, 0},
       {{-5000001, 1}, {-5000001, 15}, {-5000001, 20}, {-5000001, 41}, {-5000001, 126}}},
      {{u"StdTime", toviTimeHours, 6, unset, 0}, {{-4000006, 1}}},
      {{u"StdTime"}, {{43831, 44211}}},
      {{u"StdTime", toviTimeUnknown, 0, 43840, 43900}, {{43850, 43871}}},
      {{u"StdTime", toviTimeUnknown, 0, unset, unset, -1, {1, 2}, {}}, Points({1, 2})},
      {{u"StdTime", toviTimeUnknown, 0, unset, unset, -1, {1, 2}, {3, 4}}, {{1, 3}, {2, 4}}},
  };
  // Given starts and ends are taken over as they are, even where no day lies in them. Those cases
  // therefore skip the check that a value matches original days.
  for (const auto& c : cases) {
    CubeInfo out;
    ASSERT_EQ(Aggregate(Days(days), c.how, out), S_OK);
    EXPECT_EQ(out.variables[0].dimensions[0].values, c.values)
        << c.how.units << " " << c.how.interval << " " << c.how.maximum;
    // Each aggregated value selects the original values that it covers.
    if (c.how.starts.empty())
      for (const DimensionValue& value : out.variables[0].dimensions[0].values)
        EXPECT_FALSE(Days(days).variables[0].dimensions[0].Match(value).empty());
  }
  CubeInfo out;
  // An unknown or empty dimension is an error, although the name is compared without regard to
  // case, as the first case above shows.
  EXPECT_EQ(Aggregate(Days(days), {u"Depth"}, out), E_INVALIDARG);
  EXPECT_EQ(Aggregate(Days(days), {u""}, out), E_INVALIDARG);
  EXPECT_EQ(Aggregate(Days(days), {u"StdTime", toviTimeYears, 1, unset, 0}, out), E_INVALIDARG);  // years do not recur
  // Windows start at the first value, here 3, and not at a multiple of the interval. They are 3 to
  // 13 and 13 to 23, so 3 and 5 share a group and 14 is alone.
  ASSERT_EQ(Aggregate(Days(Points({3, 5, 14}), u"Depth"), {u"Depth", toviTimeUnknown, 10}, out), S_OK);
  EXPECT_EQ(out.variables[0].dimensions[0].values, (std::vector<DimensionValue>{{3, 5}, {14, 14}}));
  // 1 March of a common year and of a leap year.
  ASSERT_EQ(Aggregate(Days(Points({43525, 43891})), {u"StdTime", toviTimeDays, 1, unset, 0}, out), S_OK);
  // Both dates are day 31 + 29 + 1 = 61, because days are numbered as if the year had a 29
  // February. So one date has one number in common and leap years.
  EXPECT_EQ(out.variables[0].dimensions[0].values, (std::vector<DimensionValue>{{-5000001, 61}}));
}

TEST(AggregationTest, LongGapsAreSkipped) {
  CubeInfo out;
  // The values span 3.5 million days, which is 14 million windows of six hours. Stepping through
  // the empty ones would be slow, yet the values must still land in their own windows: 43831.5 and
  // 43831.75 are exactly one window apart.
  ASSERT_EQ(Aggregate(Days(Points({-600000, 43831.5, 43831.75, 2900000})), {u"StdTime", toviTimeHours, 6}, out), S_OK);
  EXPECT_EQ(out.variables[0].dimensions[0].values, Points({-600000, 43831.5, 43831.75, 2900000}));
  // An interval of 0 gives no step to advance by, so the call must return without looping over
  // this wide range.
  ASSERT_EQ(Aggregate(Days(Points({0, 1e12})), {u"StdTime", toviTimeUnknown, 0}, out), S_OK);
}

ComPtr<IAggregationDefinition2> NewDefinition() { return Create<IAggregationDefinition2>(CLSID_AggregationDefinition); }
// Results of the calls are not checked here; a failure shows up as a text that differs from the
// expected one.
String JSONOf(IAggregationDefinition2* definition) {
  const auto json = MakeJSONObject();
  String text;
  Query<IJSONObjectSerialize>(definition)->SerializeJSONObject(/*options=*/nullptr, json);
  TextOf(json, text);
  return text;
}

TEST(AggregationDefinitionTest, WritesWhatIsSet) {
  const auto definition = NewDefinition();
  // Both start at 0, which differs from the defaults, so the getters must really write.
  double minimum = 0, duration = 0;
  const double starts[] = {1.5, 2};
  definition->get_Minimum(&minimum);
  definition->get_Duration(&duration);
  // The bits are compared because a NaN is not equal to itself.
  EXPECT_EQ(std::bit_cast<std::uint64_t>(minimum), 0x7FF8000000000001U);  // the NaN that hosts know as unset
  EXPECT_EQ(duration, -1);
  EXPECT_EQ(definition->get_Minimum(nullptr), E_POINTER);
  EXPECT_EQ(JSONOf(definition), uR"({"dimension":"","intervalUnits":0,"intervalValue":0.0})");
  // The duration does not appear in the next text, where just a maximum accompanies it. It is
  // written in the last one, after a minimum and starts have been set as well.
  definition->put_Duration(3);
  definition->put_Maximum(9);
  EXPECT_EQ(JSONOf(definition), uR"({"dimension":"","intervalUnits":0,"intervalValue":0.0,"maximum":9.0})");
  definition->put_Minimum(2);
  definition->SetMinMaxValues(MakeDoubleArray(starts), /*ends=*/nullptr);
  EXPECT_EQ(
      JSONOf(definition),
      uR"({"dimension":"","intervalUnits":0,"intervalValue":0.0,"minimum":2.0,"duration":3.0,"maximum":9.0,"minValues":[1.5,2.0]})");
}

TEST(AggregationDefinitionTest, ReadsDocuments) {
  ComPtr<IAggregationDefinition> definition;
  ASSERT_EQ(
      ToAggregationDefinition(
          uR"({"dimension":"StdTime","intervalUnits":"months","intervalValue":3,"minValues":[1,2],"maxValues":[2,3]})",
          definition),
      S_OK);
  Aggregation how = ValuesOf(definition);
  EXPECT_EQ(how.units, toviTimeMonths);
  EXPECT_EQ(how.interval, 3);
  EXPECT_EQ(how.starts, (std::vector<double>{1, 2}));
  EXPECT_EQ(how.ends, (std::vector<double>{2, 3}));
  // A second document is read into the same object. The dimension that it does not mention is
  // kept, but the lists of starts and ends are cleared.
  definition.Query<IJSONObjectSerialize>()->DeserializeJSONObject(/*options=*/nullptr,
                                                                  ParseJSONObject(uR"({"intervalUnits":5})"));
  how = ValuesOf(definition);
  EXPECT_EQ(how.dimension, u"StdTime");
  EXPECT_EQ(how.units, toviTimeDays);
  EXPECT_TRUE(how.starts.empty() && how.ends.empty());
  definition.Query<IJSONObjectSerialize>()->DeserializeJSONObject(/*options=*/nullptr,
                                                                  ParseJSONObject(uR"({"IntervalUnits":"Years"})"));
  // Neither the key nor the name of the unit depends on upper or lower case.
  EXPECT_EQ(ValuesOf(definition).units, toviTimeYears);
  // A bare dimension name is not a JSON document and is refused.
  EXPECT_EQ(ToAggregationDefinition(u"StdTime", definition), E_INVALIDARG);
}

TEST(AggregationDefinitionTest, ReadsDates) {
  ComPtr<IAggregationDefinition> definition;
  ASSERT_EQ(ToAggregationDefinition(
                uR"({"minimum":"1900-01-01","Maximum":"1900-01-31T12:00","minValues":["1900-01-01",9]})", definition),
            S_OK);
  Aggregation how = ValuesOf(definition);
  // Day 0 is 30 December 1899, so 1 January 1900 is day 2, and noon on 31 January is 32.5. Dates
  // and plain numbers may be mixed in one list.
  EXPECT_EQ(how.minimum, 2);
  EXPECT_EQ(how.maximum, 32.5);
  EXPECT_EQ(how.starts, (std::vector<double>{2, 9}));
  EXPECT_EQ(how.fault, u"");
  for (const char16_t* const text : {uR"({"minimum":"1900-13-01"})", uR"({"maxValues":["1900-13-01"]})"}) {
    // A date that cannot be read does not make reading fail. The problem is kept in the fault of
    // the values, with a message that starts with the faulty text.
    ASSERT_EQ(ToAggregationDefinition(text, definition), S_OK);
    EXPECT_EQ(ValuesOf(definition).fault.find(u"1900-13-01 is "), 0U);
  }
}

TEST(AggregationDefinitionTest, IsSupportedInDocumentsFromVersion10On) {
  const auto definition = NewDefinition();
  definition->put_Dimension(u"StdTime");
  definition->put_Minimum(4);
  // Starts as true, so that the false result for version 9 must come from the call.
  VARIANT_BOOL isSupported = VARIANT_TRUE;
  const auto versions = definition.Query<IDocumentVersionSupport>();
  EXPECT_EQ(versions->IsSupportedAtVersion(9, &isSupported), S_OK);
  EXPECT_FALSE(isSupported);
  versions->IsSupportedAtVersion(10, &isSupported);
  EXPECT_TRUE(isSupported);
  const auto stream = CreateMemoryStream();
  std::int16_t version = 0;
  ASSERT_EQ(definition.Query<IPersistStream>()->Save(stream, false), S_OK);
  // Saving leaves the stream at its end, so it must be rewound before the version number in front
  // can be read.
  Rewind(stream);
  tovi::Read(stream, version);
  EXPECT_EQ(version, 2);
  String xml;
  ComPtr<IUnknown> read;
  ASSERT_EQ(SaveAsXmlString(definition, u"Definition", xml), S_OK);
  // The duration is written even though it was not set, while the unset maximum is left out.
  EXPECT_NE(xml.find(u"<Duration>"), String::npos);
  EXPECT_EQ(xml.find(u"<Maximum>"), String::npos);
  ASSERT_EQ(LoadFromXmlString(xml, read), S_OK);
  EXPECT_EQ(ValuesOf(read.Query<IAggregationDefinition>()).minimum, 4);
}

TEST(AggregationDefinitionTest, AggregatesAMultidimensionalInfo) {
  const auto definition = NewDefinition();
  const auto sea = Make<MultidimensionalInfo>(Sea());
  ComPtr<IMultidimensionalInfo> out;
  EXPECT_EQ(definition->AggregateMultidimensionalInfo(sea, &out), E_INVALIDARG);
  definition->put_Dimension(u"StdTime");
  ASSERT_EQ(definition->AggregateMultidimensionalInfo(sea, &out), S_OK);
  // Grouping by time without a unit leaves one range: temp keeps two depths and salt one slice,
  // together 3. Before, there were 3 * 2 + 3 = 9. The variable without dimensions adds none. The
  // source must not change.
  EXPECT_EQ(CubeOf(out)->SliceCount(), 3);
  EXPECT_EQ(sea->cube.SliceCount(), 9);
}

}  // namespace
}  // namespace tovi::test
