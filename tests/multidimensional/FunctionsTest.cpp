/*
 * Checks how raster functions treat inputs that are cubes: which slices the output has, which
 * pixels are read for a slice, and which properties of the variables survive. The inputs are
 * computed rasters whose pixel values tell the day and the variable they were read from, so a sum
 * reveals which slices were combined. Most tests build cubes with MakeCube, run a function with
 * Apply, list the slices with TimesOf and read a chosen slice with ReadAt. Without a choice, the
 * first slice is read.
 */
#include "platform/python/PythonModules.h"
#include "tests/Folders.h"
#include "tests/multidimensional/Cubes.h"

namespace tovi::test {
namespace multidimensionalFunctions {

// A cube whose pixels contain the time of their slice, plus 1000 for each variable after the first.
class TimeDataset final : public BasicRasterDataset {
 public:
  // The description of an ordinary raster with two pixels in one row serves as a template, and its
  // slices are replaced by the given cube. The zeros of the template are never seen, because
  // ReadPixels computes the values.
  explicit TimeDataset(CubeInfo cube) {
    m_about =
        MakeRaster({.columns = 2, .rows = 1, .bands = {{0, 0}}, .reference = "EPSG:32633"})->view.Dataset()->About();
    m_about.isComputed = true;
    m_about.cells = Cells::OfReaderOnAnyMap;
    m_about.slices = Make<MultidimensionalInfo>(std::move(cube));
  }
  // The position is ignored because all pixels of a slice have the same value. The slices selected
  // in the raster decide what is read, and the first match wins.
  HRESULT ReadPixels(std::int64_t, std::int64_t, const Raster& raster, PixelBlock& block) override {
    const CubeInfo& cube = m_about.slices->cube;
    const std::vector<Slice> slices = MatchSlices(cube, raster.view.slices).Slices(1);
    if (slices.empty()) {  // like a stored cube
      block.Clear();
      return S_OK;
    }
    block.SetAllValid();
    // The second variable has the index 1, so its day 2 is read as 1002.
    const double value = cube.PositionOf(slices[0], u"StdTime") + 1000.0 * static_cast<double>(slices[0].variable);
    // The pixels are written as doubles, so the block must have that pixel type.
    for (std::int32_t i = 0; i < block.Width(); ++i) reinterpret_cast<double*>(block.Pixels(0))[i] = value;
    return S_OK;
  }
};

CubeVariable Series(const char16_t* name, std::initializer_list<double> times) {
  return {.name = name, .dimensions = {{u"StdTime", Points(times)}}};
}
ComPtr<Raster> MakeCube(std::vector<CubeVariable> variables) {
  return Make<TimeDataset>(CubeInfo{std::move(variables)})->FullRaster();
}
// Lists the slices as names and days, like "a2 a3 ". A space follows each slice, also the last,
// and one test counts these spaces. A raster without slices gives "none".
std::string TimesOf(const ComPtr<Raster>& raster) {
  std::string text;
  const ComPtr<MultidimensionalInfo> info = raster->Slices();
  if (!info) return "none";
  for (const Slice& slice : MatchSlices(info->cube, {}).Slices())
    text += ToUtf8(info->cube.variables[slice.variable].name + NumberToText(info->cube.PositionOf(slice, u"StdTime"))) +
            " ";
  return text;
}
Values ReadAt(const ComPtr<Raster>& raster, SliceDefinition slices) {
  // The selection is set on a copy, so that the given raster still reads its first slice
  // afterwards.
  const ComPtr<Raster> view = raster->Copy();
  view->view.slices = std::move(slices);
  return Read(view);
}

TEST(FunctionSlicesTest, ACubeStaysACube) {
  const auto cube = MakeCube({Series(u"a", {1, 2, 3})});
  // Operation 1 adds, so day 1 becomes 11 and day 3 becomes 13.
  const auto sum =
      Apply("ArithmeticFunction", {{u"Raster", ValueOf(cube)}, {u"Raster2", Variant(10)}, {u"Operation", 1}});
  EXPECT_EQ(TimesOf(sum), "a1 a2 a3 ");
  ExpectValues(Read(sum), {11, 11});
  ExpectValues(ReadAt(sum, {{{u"a", u"StdTime", Points({3})}}}), {13, 13});
  EXPECT_EQ(
      TimesOf(Apply("ArithmeticFunction", {{u"Raster", ValueOf(MakeRaster({.columns = 1, .rows = 1, .bands = {{1}}}))},
                                           {u"Raster2", Variant(1)}})),
      "none");
}

TEST(FunctionSlicesTest, SeveralCubesMeetInTheirCommonSlices) {
  const auto a = MakeCube({Series(u"a", {1, 2, 3})}), b = MakeCube({Series(u"b", {2, 3, 4})});
  const auto pair = MakeCube({Series(u"c", {1, 2}), Series(u"d", {2, 3})});
  // Adds two cubes, with optional further arguments for the rule that matches their slices.
  const auto add = [](const auto& first, const auto& second, const Named& more = {}) {
    Named values{{u"Raster", ValueOf(first)}, {u"Raster2", ValueOf(second)}, {u"Operation", 1}};
    values.insert(values.end(), more.begin(), more.end());
    return Apply("ArithmeticFunction", values);
  };
  // Days 2 and 3 are in both cubes, and the output takes the name of its variable from the first.
  // Each sum is twice the day, which shows that both inputs were read on the same day.
  const auto sum = add(a, b);
  EXPECT_EQ(TimesOf(sum), "a2 a3 ");
  ExpectValues(Read(sum), {4, 4});  // the first common day
  ExpectValues(ReadAt(sum, {{{u"a", u"StdTime", Points({3})}}}), {6, 6});
  // Variables with different names can be matched by position.
  const auto other = MakeCube({Series(u"x", {1, 2}), Series(u"y", {3})});
  // The variables are paired as c with x and d with y. The single day of y is combined with both
  // days of d.
  const auto both = add(pair, other, {{u"MatchVariable", false}});
  EXPECT_EQ(TimesOf(both), "c1 c2 d2 d3 ");              // a single date matches all slices
  ExpectValues(ReadAt(both, {{{u"d"}}}), {2005, 2005});  // 1002 + 1003
  // By default, variables are matched by name.
  const auto weather = MakeCube({Series(u"rain", {1, 2}), Series(u"heat", {1, 2})});
  // The second cube has no rain, so that variable is dropped, and heat is found although it is
  // second in one cube and first in the other.
  EXPECT_EQ(TimesOf(add(weather, MakeCube({Series(u"heat", {1, 2})}))), "heat1 heat2 ");
  ComPtr<BasicRasterDataset> none;
  // Without a common day, binding fails before any pixel is read.
  EXPECT_EQ(Bind("ArithmeticFunction",
                 {{u"Raster", ValueOf(a)}, {u"Raster2", ValueOf(MakeCube({Series(u"a", {8, 9})}))}}, none),
            E_EMPTY_SELECTION);
  // Day 1 is 31 December 1899. The message shortens the three days of the first cube but lists
  // both days of the second.
  EXPECT_NE(ErrorText().find(u"one has 1899-12-31, 1900-01-01 … 1900-01-02, another 1900-01-07, 1900-01-08"),
            String::npos);
}

// A raster with a single date is combined with every slice of the others. The pixel values are the days.
TEST(FunctionSlicesTest, SeriesAreCombinedWithASingleDate) {
  const auto series = MakeCube({Series(u"a", {1, 2, 3})}), single = MakeCube({Series(u"b", {10})}),
             other = MakeCube({Series(u"c", {20})});
  const auto list = [](const auto&... rasters) {
    const ComPtr<IArray> all = MakeObjectArray();
    (all->Add(static_cast<IRaster*>(rasters)), ...);
    return Variant(all);
  };
  // The series is last, in the middle and first, so the result must not depend on where it stands.
  // Each sum is 10 + 20 plus the day, so 31 for the first day and 33 for the third.
  const std::pair<const char*, Named> calls[] = {
      {"RasterCalculatorFunction",  // adds the two single slices first
       {{u"Rasters", list(single, other, series)}, {u"InputNames", u"A,B,C"}, {u"Expression", u"A + B + C"}}},
      {"MergeRastersFunction", {{u"Rasters", list(single, series, other)}, {u"MosaicOperator", u"Sum"}}},
      {"MosaicRastersFunction", {{u"Rasters", list(series, single, other)}, {u"MosaicType", u"Sum"}}},
  };
  for (const auto& [function, values] : calls) {
    const auto sum = Apply(function, values);
    // The name is taken from the output, because the first raster differs between the calls.
    const String name = sum->Slices()->cube.variables[0].name;
    EXPECT_EQ(sum->SliceCount(), 3) << function;
    ExpectValues(Read(sum), {31, 31});
    ExpectValues(ReadAt(sum, {{{name, u"StdTime", Points({3})}}}), {33, 33});
  }
}

// The result is the same as for one cube with all slices.
TEST(FunctionSlicesTest, AMosaicOfConsecutiveCubesIsThatOfAllSlices) {
  // Splits one series into two cubes and joins them again with a mosaic.
  const auto mean = [](std::initializer_list<double> early, std::initializer_list<double> late) {
    const ComPtr<IArray> list = MakeObjectArray();
    for (const auto& days : {early, late}) list->Add(static_cast<IRaster*>(MakeCube({Series(u"a", days)})));
    return Apply("MosaicRastersFunction", {{u"Rasters", Variant(list)}, {u"MosaicType", u"Mean"}});
  };
  // The days 1, 2, 3 and 6 have the mean 12 / 4 = 3, and so do 1 and 5. A mosaic that kept to
  // common days would find none here, since the cubes share no day.
  for (const auto& joined : {mean({1, 2}, {3, 6}), mean({1}, {5})}) {
    EXPECT_EQ(TimesOf(joined), "none");
    ExpectValues(Read(joined), {3, 3});
  }
}

// Also if the sources are reopened for each read, or if their variables have different names.
TEST(FunctionSlicesTest, MergedCubesMeetInTheirCommonSlices) {
  // The second cube has a variable with the given name, and further arguments tell how it is to be
  // matched.
  const auto merge = [](const char16_t* other, const Named& more) {
    const ComPtr<IArray> list = MakeObjectArray();
    list->Add(static_cast<IRaster*>(MakeCube({Series(u"a", {1, 2, 3})})));
    list->Add(static_cast<IRaster*>(MakeCube({Series(other, {2, 3, 4})})));
    Named values{{u"Rasters", Variant(list)}, {u"MosaicOperator", u"Sum"}};
    values.insert(values.end(), more.begin(), more.end());
    return Apply("MergeRastersFunction", values);
  };
  // The variable x has no partner by name, so MatchVariable must be off for it. The output is
  // called a in all three cases, and the sums 4 and 6 are again twice the day.
  for (const auto& merged : {merge(u"a", {}), merge(u"x", {{u"MatchVariable", false}}),
                             merge(u"x", {{u"MatchVariable", false}, {u"_ReinitSourcesOnRead", true}})}) {
    EXPECT_EQ(TimesOf(merged), "a2 a3 ");
    ExpectValues(Read(merged), {4, 4});
    ExpectValues(ReadAt(merged, {{{u"a", u"StdTime", Points({3})}}}), {6, 6});
  }
}

// Also functions that are implemented by other functions.
TEST(FunctionSlicesTest, TheUnionOfSlicesReachesAllFunctions) {
  // The cubes share day 2, so the intersection has one slice, and the union has the three days 1,
  // 2 and 3.
  const Variant one = ValueOf(MakeCube({Series(u"a", {1, 2})})), other = ValueOf(MakeCube({Series(u"a", {2, 3})}));
  const ComPtr<IArray> list = MakeObjectArray();
  for (const Variant& cube : {one, other}) list->Add(ObjectOf<IUnknown>(cube));
  const std::pair<const char*, Named> calls[] = {
      {"BlendFunction", {{u"Raster", one}, {u"BackgroundRaster", other}}},
      {"ComplexFunction", {{u"Raster", one}, {u"ImaginaryRaster", other}}},
      {"VectorFieldFunction", {{u"Raster1", one}, {u"Raster2", other}, {u"InputDataType", u"Vector_UV"}}},
      {"MosaicRastersFunction", {{u"Rasters", Variant(list)}}},
      {"MosaicByBandIndicesFunction", {{u"Rasters", Variant(list)}, {u"BandIndices", u"B1"}}},
  };
  for (const auto& [function, given] : calls)
    for (const bool isUnion : {false, true}) {
      // Each function runs twice, so the argument is added to a copy of its list.
      Named values = given;
      values.emplace_back(u"UnionDimension", isUnion);
      const std::string times = TimesOf(Apply(function, values));
      EXPECT_EQ(std::ranges::count(times, ' '), isUnion ? 3 : 1) << function << ": " << times;
    }
}

TEST(FunctionSlicesTest, TheWholeChainMatchesSlicesByOneRule) {
  const auto a = MakeCube({Series(u"a", {1, 2})}), b = MakeCube({Series(u"a", {2, 3})});
  // The inner function is given no rule of its own, and the outer one asks for the union.
  const auto inner = CreateArguments("ArithmeticFunction", {{u"Raster", ValueOf(a)}, {u"Raster2", ValueOf(b)}});
  const auto outer = CreateArguments(
      "ArithmeticFunction",
      {{u"Raster", Variant(inner)}, {u"Raster2", Variant(1)}, {u"MatchVariable", true}, {u"UnionDimension", true}});
  const auto dataset = Create<IFunctionRasterDataset>(CLSID_FunctionRasterDataset);
  dataset->Init(CreateFunction("ArithmeticFunction"), outer);
  Variant rule;
  // Init passes the rule down by writing it into the arguments of the inner function, which the
  // test still holds. Without this, the inner function would reduce its slices to day 2 before the
  // outer one could form the union.
  EXPECT_EQ(inner->GetValue(u"UnionDimension", &rule), S_OK);
  EXPECT_TRUE(To<bool>(rule));
}

TEST(FunctionSlicesTest, NewValuesLoseTheScaleOfTheInput) {
  CubeVariable heat = Series(u"a", {1});
  // ArgStatisticsFunction works along StdTime, so the cube has a second dimension that is not
  // consumed.
  heat.dimensions.push_back({u"depth", Points({5})});
  // A reader multiplies stored numbers by this factor. If it survived, a computed 11 would be
  // taken for 1.1.
  heat.properties.Put(u"scale_factor", Variant(0.1));
  heat.properties.Put(u"source", Variant(u"buoys"));
  const auto cube = MakeCube({heat});
  const struct {
    const char* function;
    Named arguments;
  } cases[] = {
      {"ArithmeticFunction", {{u"Raster", ValueOf(cube)}, {u"Raster2", Variant(10)}}},
      {"ArgStatisticsFunction", {{u"Rasters", ValueOf(cube)}, {u"Dimension", u"StdTime"}}},
      {"PrincipalComponentAnalysisFunction",
       // A map of loadings with one row and one column, which are the numbers in the middle of MeanMat.
       {{u"Raster", ValueOf(cube)}, {u"NumOfRasters", 1}, {u"CovMat", u"1"}, {u"MeanMat", u"0 1 1 0"}}},
      {"VectorFieldFunction",
       {{u"Raster1", ValueOf(cube)},
        {u"Raster2", ValueOf(cube)},
        {u"InputDataType", u"Vector_UV"},
        {u"OutputDataType", u"Vector_MagDir"}}},
  };
  for (const auto& [function, arguments] : cases) {
    SCOPED_TRACE(function);
    const auto output = Apply(function, arguments)->Slices();
    ASSERT_TRUE(output);
    // The scale describes the old numbers and must go, while the source of the data is still true
    // and stays.
    const OwnProperties& kept = output->cube.variables[0].properties;
    EXPECT_TRUE(IsEmpty(kept.Get(u"scale_factor")));
    EXPECT_EQ(kept.Text(u"source"), u"buoys");
    if (output->cube.variables[0].name == u"LOADING-a")
      EXPECT_EQ(kept.Text(u"description"), u"PCA for a along StdTime");
  }
  // The functions must drop the scale from their own copy, because the input is shared by all
  // cases.
  EXPECT_FALSE(IsEmpty(cube->Slices()->cube.variables[0].properties.Get(u"scale_factor")));
}

TEST(FunctionSlicesTest, DatasetAttributesAreAKeyProperty) {
  // The title belongs to the cube as a whole and not to one of its variables.
  CubeInfo described{{Series(u"a", {1})}};
  described.properties.Put(u"title", Variant(u"Buoys"));
  const auto sum = Apply("ArithmeticFunction",
                         {{u"Raster", ValueOf(Make<TimeDataset>(described)->FullRaster())}, {u"Raster2", Variant(1)}});
  Variant attributes;
  // The attributes of the whole cube are offered together as one property set under the name *.
  // They must appear both when asked for by this name and in the list of all properties.
  EXPECT_EQ(sum->view.Dataset()->GetProperty(u"*", &attributes), S_OK);
  EXPECT_EQ(To<String>(PropertyOf(ObjectOf<IPropertySet>(attributes), u"title")), u"Buoys");
  ComPtr<IStringArray> names;
  ComPtr<IVariantArray> values;
  EXPECT_EQ(sum->view.Dataset()->GetAllProperties(&names, &values), S_OK);
  const NamedValues all = ValuesOf(names, values);
  ASSERT_TRUE(all.Find(u"*"));
  EXPECT_EQ(To<String>(PropertyOf(ObjectOf<IPropertySet>(*all.Find(u"*")), u"title")), u"Buoys");
}

// The mask of a day affects only pixels of that day.
TEST(FunctionSlicesTest, MasksAreReadOnTheDayOfThePixels) {
  // The pixels are the days, so the mask is 0 on day 0 and 2 on day 2. Day 1 has no mask and day 5
  // no data, so both are absent from the output.
  const auto cube = MakeCube({Series(u"a", {0, 1, 2})}), mask = MakeCube({Series(u"m", {0, 2, 5})});
  const auto masked = Apply("ApplyMaskFunction", {{u"Raster", ValueOf(cube)}, {u"MaskRaster", ValueOf(mask)}});
  EXPECT_EQ(TimesOf(masked), "a0 a2 ");
  // Clips with the masked raster, which has holes on day 0 and values on day 2. If the clipping
  // raster were read on its first day throughout, day 2 would be empty as well.
  const auto clipped = Apply("ClipFunction", {{u"Raster", ValueOf(cube)}, {u"ClippingRaster", ValueOf(masked)}});
  EXPECT_EQ(TimesOf(clipped), "a0 a2 ");
  for (const auto& output : {masked, clipped}) {
    ExpectValues(ReadAt(output, {{{u"a", u"StdTime", Points({0})}}}), {hole, hole});
    ExpectValues(ReadAt(output, {{{u"a", u"StdTime", Points({2})}}}), {2, 2});
  }
}

TEST(FunctionSlicesTest, ConvertedVariablesHaveTheNewUnit) {
  CubeVariable heat = Series(u"a", {1, 2});
  heat.properties.Put(u"Unit", Variant(u"Celsius"));
  const auto converted = Apply("UnitConversionFunction", {{u"Raster", ValueOf(MakeCube({heat, Series(u"b", {3})}))},
                                                          {u"FromUnit", u"Celsius"},
                                                          {u"ToUnit", u"Fahrenheit"}});
  EXPECT_EQ(TimesOf(converted), "a1 a2 b3 ");
  // Both variables get the new unit, although b had none before.
  for (const CubeVariable& variable : converted->Slices()->cube.variables)
    EXPECT_EQ(variable.properties.Text(u"Unit"), u"Fahrenheit");
  // Day 2 gives 2 * 1.8 + 32 = 35.6. In the second variable, day 3 is read as 1003, which gives
  // 1003 * 1.8 + 32 = 1837.4.
  ExpectValues(ReadAt(converted, {{{u"a", u"StdTime", Points({2})}}}), {35.6, 35.6}, 1e-5);
  ExpectValues(ReadAt(converted, {{{u"b", u"StdTime", Points({3})}}}), {1837.4, 1837.4}, 1e-3);
}

// A sum of amounts keeps their unit, but not a sum of temperatures, because their zero points differ.
TEST(FunctionSlicesTest, VariablesKeepTheirUnitOnlyIfItIsStillRight) {
  // The same days with a given unit and a long name, whose survival is checked separately.
  const auto cubeIn = [](const char16_t* variable, const char16_t* unit) {
    CubeVariable heat = Series(variable, {1, 2});
    heat.properties.Put(u"Unit", Variant(unit));
    heat.properties.Put(u"long_name", Variant(u"heat"));
    return MakeCube({heat}).Query<IRaster>();
  };
  const ComPtr<IRaster> cube = cubeIn(u"a", u"K"), other = cubeIn(u"b", u"C");
  const auto list = [](std::initializer_list<ComPtr<IRaster>> rasters) {
    const ComPtr<IArray> all = MakeObjectArray();
    for (const auto& raster : rasters) all->Add(raster);
    return Variant(all);
  };
  const auto names = [](std::vector<String> all) { return Variant(MakeStringArray(all)); };
  const ComPtr<IRaster> rain = cubeIn(u"a", u"mm");
  // Two rasters that differ in their unit, and the same raster twice.
  const Variant both = list({cube, other}), same = list({cube, cube}), first(cube), second(other);
  const struct {
    const char* function;
    Named values;
    // The expected properties of the output, where an empty text means that the property is gone.
    // Adding 1 keeps mm but not K. Joining K with C loses the unit and keeps the name, because the
    // values still describe the same quantity. Sums and calculated values lose the name as well.
    const char16_t *unit, *name;
  } cases[] = {{"IdentityFunction", {{u"Raster", first}}, u"K", u"heat"},
               {"ArithmeticFunction", {{u"Raster", first}, {u"Raster2", 1.0}}, u"", u""},
               {"StretchFunction", {{u"Raster", first}, {u"StretchType", /*MinimumMaximum*/ 5}}, u"", u""},
               {"ApplyMaskFunction", {{u"Raster", first}, {u"MaskRaster", second}}, u"K", u"heat"},
               {"RasterCalculatorFunction",
                {{u"Rasters", list({cube})}, {u"InputNames", names({u"A"})}, {u"Expression", u"A + 1"}},
                u"",
                u""},
               {"RasterCalculatorFunction",
                {{u"Rasters", both}, {u"InputNames", names({u"A", u"B"})}, {u"Expression", u"B + 1"}},
                u"",
                u""},
               {"MergeRastersFunction", {{u"Rasters", both}}, u"", u"heat"},
               {"MosaicRastersFunction", {{u"Rasters", both}}, u"", u"heat"},
               {"MosaicRastersFunction", {{u"Rasters", same}}, u"K", u"heat"},
               {"ArithmeticFunction", {{u"Raster", Variant(rain)}, {u"Raster2", 1.0}}, u"mm", u""},
               {"MosaicRastersFunction", {{u"Rasters", list({rain, rain})}, {u"MosaicType", u"Sum"}}, u"mm", u""},
               {"MosaicRastersFunction", {{u"Rasters", same}, {u"MosaicType", u"Sum"}}, u"", u""}};
  for (const auto& c : cases) {
    SCOPED_TRACE(c.function);
    const ComPtr<MultidimensionalInfo> slices = Apply(c.function, c.values)->Slices();
    ASSERT_TRUE(slices);
    EXPECT_EQ(slices->cube.variables[0].properties.Text(u"Unit"), c.unit);
    EXPECT_EQ(slices->cube.variables[0].properties.Text(u"long_name"), c.name);
  }
  // The input still has its unit, so the functions changed just their own descriptions.
  EXPECT_EQ(cube.Query<Raster>()->Slices()->cube.variables[0].properties.Text(u"Unit"), u"K");
  for (const char16_t* type : {u"Mean", u"Max", u"Sum"}) {  // of the slices of one cube
    // The mosaic of a single cube joins its slices into one raster, so the unit is asked from the
    // band and not from a variable.
    const auto joined = Apply("MosaicRastersFunction", {{u"Rasters", Variant(rain)}, {u"MosaicType", type}});
    EXPECT_EQ(To<String>(joined->BandProperty(u"ValueUnit", 0)), u"mm");
  }
}

using ScriptedSlicesTest = FolderTest;

TEST_F(ScriptedSlicesTest, AClassGetsSeveralCubesSliceBySlice) {
  // The folder must be made known before the function names a module in it.
  ASSERT_EQ(TrustPythonFolder(PathOf(u"")), S_OK);
  // The script weights the first input by 100, so the result shows both which raster arrived under
  // which name and which day each was read on.
  ASSERT_EQ(WriteFile(PathOf(u"Heat.py"), std::string(R"(
class Heat:
    def parameter_info(self):
        return [{"name": "first", "dataType": "raster"}, {"name": "second", "dataType": "raster"}]
    def update_pixels(self, inputs, top_left, properties, configuration, output):
        output.pixels[0][:] = inputs["first"].pixels[0] * 100 + inputs["second"].pixels[0]
)")),
            S_OK);
  const auto a = MakeCube({Series(u"a", {1, 2, 3})}), b = MakeCube({Series(u"b", {2, 3, 4})});
  // The arguments first and second are those that the class declares in parameter_info.
  const auto both = Apply("PythonAdapterFunction",
                          {{u"PythonModule", PathOf(u"Heat.py")}, {u"first", ValueOf(a)}, {u"second", ValueOf(b)}});
  EXPECT_EQ(TimesOf(both), "a2 a3 ");
  // Day 2 gives 2 * 100 + 2 = 202. A mismatch, such as day 1 of the first cube with day 2 of the
  // second, would give 102.
  ExpectValues(Read(both), {202, 202});
  ExpectValues(ReadAt(both, {{{u"a", u"StdTime", Points({3})}}}), {303, 303});
  // The description of the output's variable is the name of the Python class.
  EXPECT_EQ(both->Slices()->cube.variables[0].properties.Text(u"description"), u"Heat");
}

// The output's variable has the name of the first raster, wherever this is used in the expression.
TEST(FunctionSlicesTest, MapAlgebraComputesTheCommonSlices) {
  // The raster with variable a is always A and the one with b is B, so the order in the expression
  // can differ from the order of the rasters.
  const auto calculate = [](const char16_t* expression, bool isUnion) {
    const auto rasters = MakeObjectArray();
    for (const auto& cube : {MakeCube({Series(u"a", {1, 2, 3})}), MakeCube({Series(u"b", {2, 3, 4})})})
      rasters->Add(cube->Identity());
    return Apply("RasterCalculatorFunction",
                 {{u"Rasters", Variant(rasters)},
                  {u"InputNames", Variant(MakeStringArray(std::vector<String>{u"A", u"B"}))},
                  {u"Expression", expression},
                  {u"UnionDimension", Variant(isUnion)}});
  };
  // All three give A + 10 * B, which is 33 on day 3. Two of them mention B first, yet the variable
  // must still be called a.
  for (const char16_t* expression : {u"A + B * 10", u"B * 10 + A", u"con(B > 0, B * 10 + A, A)"}) {
    SCOPED_TRACE(ToUtf8(expression));
    const auto result = calculate(expression, /*isUnion=*/false);
    EXPECT_EQ(TimesOf(result), "a2 a3 ");
    ExpectValues(ReadAt(result, {{{u"a", u"StdTime", Points({3})}}}), {33, 33});
  }
  // The union covers days 1 to 4, although A lacks day 4 and B lacks day 1.
  EXPECT_EQ(TimesOf(calculate(u"A + B", /*isUnion=*/true)), "a1 a2 a3 a4 ");
  // Null pixels are only those of slices that the raster lacks.
  const auto filled = calculate(u"con(isnull(B), A * 100, B)", /*isUnion=*/true);
  // On day 1 there is no B, so A * 100 = 100 is used. On day 3 both exist and B is taken. On day 4
  // A is null, but B is not, so the result is 4 and the null of A does not spread.
  for (const auto& [time, value] : {std::pair{1.0, 100.0}, {3.0, 3.0}, {4.0, 4.0}})
    ExpectValues(ReadAt(filled, {{{u"a", u"StdTime", Points({time})}}}), {value, value});
}

}  // namespace multidimensionalFunctions
}  // namespace tovi::test
