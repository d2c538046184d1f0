// Functions that work along a dimension.
#include "platform/host/multidimensional/MultidimensionalDefinition.h"
#include "platform/names/Names.h"
#include "tests/Cubes.h"
#include "tests/functions/display/OneRow.h"
#include "tests/functions/mosaic/Catalogs.h"

namespace tovi::test::one_row {
namespace {

CubeDimension Along(const char16_t* name, std::vector<DimensionValue> values) {
  CubeDimension dimension{name};
  dimension.PutValues(std::move(values));
  return dimension;
}
Picture Slice(const Values& values, rstPixelType type = rstF32) {
  return {.columns = static_cast<std::int32_t>(values.size()), .rows = 1, .type = type, .bands = {values}};
}

// Makes a cube with depths 10 and 20 at times 100 and 104: first the slices of both depths at time 100.
ComPtr<Raster> DeepCube(rstPixelType type = rstF32) {
  return MakeCube(
      {.dimensions = {Along(u"StdTime", {{100, 100}, {104, 104}}), Along(u"depth", {{10, 10}, {20, 20}})},
       .slices = {Slice({1, hole}, type), Slice({2, 2}, type), Slice({5, 5}, type), Slice({8, hole}, type)}});
}

constexpr char filter[] = "MultidimensionalFilterFunction";
// Selects the second time of DeepCube.
const char16_t* const later = uR"([{"variable":"sst","dimension":"StdTime","values":[104]}])";

Variant Names(const char16_t* shown, const char16_t* inInput) {
  const ComPtr<IPropertySet> names = MakePropertySet();
  names->SetProperty(shown, Variant(inInput));
  return names;
}

TEST(MultidimensionalFilter, ShowsSlicesUnderOtherNames) {
  const Named names{{c_name_MdInfo_RenameVariableMap, Names(u"water", u"sst")},
                    {c_name_MdInfo_RenameDimensionMap, Names(u"below", u"depth")}};
  auto arguments = CreateArguments(filter, With(names, {{u"Filter", later}}));
  ComPtr<IUnknown> json, read;  // the names are kept in documents
  ASSERT_EQ(ObjectToJSON(arguments.Query<IUnknown>(), json), S_OK);
  ASSERT_EQ(ObjectFromJSON(json, /*typeName=*/nullptr, read), S_OK);
  arguments = read.Query<IRasterFunctionArguments>();
  arguments->PutValue(u"Raster", ValueOf(DeepCube()));

  const auto function = CreateFunction(filter);
  const auto renamed = Output(function, arguments);
  const CubeVariable variable = renamed->Slices()->cube.variables[0];
  EXPECT_EQ(variable.name, u"water");
  EXPECT_EQ(variable.dimensions[0].values, (std::vector<DimensionValue>{{104, 104}}));
  EXPECT_EQ(variable.dimensions[1].name, u"below");
  ExpectConsistentReads(renamed);
  ExpectValues(Read(At(renamed, u"below", 20)), {8, hole});
  EXPECT_EQ(
      To<String>(PropertyOf(ObjectOf<IPropertySet>(renamed->Property(c_name_MdInfo_RenameVariableMap)), u"water")),
      u"sst");

  // Neither the names nor the filter affect a function on top, or the next Bind.
  EXPECT_TRUE(IsEmpty(Apply(filter, On(renamed))->Property(c_name_MdInfo_RenameVariableMap)));
  const auto next = Output(function, CreateArguments(filter, On(DeepCube(rstU8))));
  EXPECT_EQ(next->Slices()->cube, DeepCube()->Slices()->cube);
  ExpectValues(Read(next), {1, hole});
  ExpectRefused(filter, On(DeepCube(), {{c_name_MdInfo_RenameVariableMap, Names(u"water", u"ice")}}),
                "RenameVariableMap");
}

TEST(MultidimensionalFilter, MakesAnOrdinaryRasterOfASingleSlice) {
  const auto day = MakeCube({.dimensions = {Along(u"StdTime", {{100, 100}})}, .slices = {Slice({7})}});
  const auto output = Apply(filter, On(day, {{u"Dimensionless", true}}));
  EXPECT_FALSE(output->Slices());
  ExpectValues(Read(At(output, u"StdTime", 104)), {7});  // the same at every time
  // Two depths are left, so the option has no effect.
  EXPECT_EQ(Apply(filter, On(DeepCube(), {{u"Filter", later}, {u"Dimensionless", true}}))->SliceCount(), 2);
}

TEST(MultidimensionalFilter, RefusesNamesThatTheRasterLacks) {
  ExpectRefused(filter, On(DeepCube(), {{u"Filter", uR"([{"dimension":"height","values":[1]}])"}}),
                "Filter: There is no dimension height, but", E_EMPTY_SELECTION);
  ExpectRefused(filter, On(DeepCube(), {{c_name_MdInfo_RenameDimensionMap, Names(u"deep", u"height")}}),
                "There is no dimension height, but");
}

TEST(MultidimensionalFilter, NeedsSlices) {
  ExpectRefused(filter, On(Line(rstF32, {{1}})), "Raster", E_NOT_MULTIDIMENSIONAL);
  ComPtr<IRasterInfo3> info;
  EXPECT_EQ(CreateFunction(filter)->get_RasterInfo(&info), S_FALSE);
  EXPECT_FALSE(info);
}

// Records the slices that its caller requests.
class SliceRecorder final : public BasicRasterDataset {
 public:
  explicit SliceRecorder(const ComPtr<Raster>& source) { m_about = source->view.Dataset()->About(); }
  HRESULT ReadPixels(std::int64_t, std::int64_t, const Raster& raster, PixelBlock&) override {
    slices = raster.view.slices;
    return S_OK;
  }
  SliceDefinition slices;
};

TEST(MultidimensionalFilter, NotifiesItsInputThatSlicesAreAggregated) {
  const auto input = Make<SliceRecorder>(DeepCube());
  for (const bool isAggregate : {true, false}) {
    Read(Apply(filter, On(input->FullRaster(), {{u"Filter", later}, {u"isAggregate", isAggregate}})));
    ASSERT_EQ(input->slices.entries.size(), 2u);
    for (const SliceDefinition::Entry& entry : input->slices.entries)
      EXPECT_EQ(To<bool>(PropertyOf(entry.properties, u"isAggregate")), isAggregate);
  }
}

constexpr char interpolate[] = "InterpolateRasterByDimensionFunction";

TEST(InterpolateByDimension, MixesTheSlicesAroundEachValue) {
  const char16_t* const wanted = uR"([{"variable":"sst","dimension":"StdTime","values":[100,101,103]}])";
  const auto cube = Apply(interpolate, On(DeepCube(), {{u"DimensionDefinition", wanted}}));
  EXPECT_EQ(cube->view.pixelType, rstF32);
  ExpectConsistentReads(cube);
  ExpectValues(Read(cube), {1, hole});
  ExpectValues(Read(At(cube, u"StdTime", 101)), {2, hole});
  const auto deeper = [&](double time) {
    const auto raster = At(cube, u"StdTime", time);
    raster->view.slices.entries.push_back({u"", u"depth", {{20, 20}}});
    return Read(raster);
  };
  ExpectValues(deeper(100), {2, 2});
  ExpectValues(deeper(103), {6.5, hole});
  // Without a definition, the caller can request any value.
  ExpectValues(Read(At(Apply(interpolate, On(DeepCube())), u"StdTime", 101)), {2, hole});

  constexpr std::int32_t nearest = 1, unknown = 2;  // an unknown method is linear
  const Named both{
      {u"DimensionDefinition", uR"([{"dimension":"StdTime","values":[102]},{"dimension":"depth","values":[15]}])"}};
  ExpectValues(Read(Apply(interpolate, On(DeepCube(), both))), {4, hole});
  ExpectValues(Read(Apply(interpolate, On(DeepCube(), With(both, {{u"IgnoreNoData", true}})))), {4, 3.5});
  ExpectValues(Read(Apply(interpolate, On(DeepCube(), With(both, {{u"InterpolationMethod", nearest}})))), {8, hole});
  ExpectValues(Read(Apply(interpolate, On(DeepCube(rstU8), With(both, {{u"InterpolationMethod", unknown}})))),
               {4, hole});
}

TEST(InterpolateByDimension, TakesRangesByTheirMiddle) {
  const auto cube =
      MakeCube({.dimensions = {Along(u"depth", {{0, 10}, {10, 30}})}, .slices = {Slice({1}), Slice({4})}});
  const auto at = [&](const char16_t* definition) {
    return Read(Apply(interpolate, On(cube, {{u"DimensionDefinition", definition}})));
  };
  ExpectValues(at(uR"([{"dimension":"depth","values":[10]}])"), {2});
  ExpectValues(at(uR"([{"dimension":"depth","values":[[0, 10]]}])"), {1});
  ExpectValues(at(uR"([{"dimension":"depth","values":[25]}])"), {hole});
}

TEST(InterpolateByDimension, RefusesWhatItCannotRead) {
  ExpectRefused(interpolate, On(Line(rstF32, {{1}})), "Raster", E_NOT_MULTIDIMENSIONAL);
  ExpectRefused(interpolate, On(DeepCube(), {{u"DimensionDefinition", u"tomorrow"}}), "DimensionDefinition");
  ExpectRefused(interpolate, On(DeepCube(), {{u"DimensionDefinition", uR"([{"dimension":"height","values":[1]}])"}}),
                "DimensionDefinition", E_EMPTY_SELECTION);
}

TEST(Transpose, ReturnsWholeSeriesAndSingleSlices) {
  const auto input = DeepCube();
  const auto output = Apply("TransposeFunction", {{u"Rasters", ValueOf(input)}});
  ExpectConsistentReads(output);
  ExpectValues(Read(At(output, u"depth", 20)), {2, 2});
  const auto series = PixelBlock::Create(2, 1, 1, rstF32, /*seriesLength=*/4);
  ASSERT_EQ(output->Read(0, 0, *series), S_OK);
  const auto gap = static_cast<float>(To<double>(GetNoDataValue(rstF32))), *values = series->Pixels<float>(0);
  EXPECT_EQ(std::vector<float>(values, values + 8), (std::vector<float>{1, 2, 5, 8, gap, 2, 5, gap}));
  EXPECT_NE(output->Read(0, 0, *PixelBlock::Create(2, 1, 1, rstF32, /*seriesLength=*/3)), S_OK);
  ExpectRefused("TransposeFunction", {{u"Rasters", ValueOf(Line(rstF32, {{1}}))}}, "Rasters", E_NOT_MULTIDIMENSIONAL);
}

constexpr char components[] = "PrincipalComponentAnalysisFunction";

// Three slices. According to the covariances, the second one is the first component, and the first one the second.
constexpr std::int32_t showsComponents = 1;  // the default mode shows the loadings in CovMat as a map
Named Components(std::int32_t count) {
  return {{u"ModeType", showsComponents},
          {u"NumOfRasters", 3},
          {u"NumOfPC", count},
          {u"CovMat", Numbers({4, 0, 0, 0, 9, 0, 0, 0, 1})},
          {u"MeanMat", Numbers({0})}};
}

// The last pixel lacks a slice, which must not be treated as 0.
TEST(PrincipalComponents, ProjectSeries) {
  const auto input = MakeCube({.dimensions = {Along(u"StdTime", {{1, 1}, {2, 2}, {3, 3}})},
                               .slices = {Slice({5, 0, hole}), Slice({7, 8, 6}), Slice({1, 1, 1})}});
  const auto output = Apply(components, On(input, Components(2)));
  ASSERT_EQ(output->BandCount(), 2);
  EXPECT_EQ(output->view.pixelType, rstF64);
  EXPECT_EQ(To<String>(output->BandProperty(c_name_BandName, 1)), u"PC_2");
  Values first = Read(output, 0), second = Read(output, 1);
  for (Values* scores : {&first, &second})
    for (auto& score : *scores)
      if (score) score = std::fabs(*score);  // the sign of an eigenvector is arbitrary
  ExpectValues(first, {7, 8, hole}, 1e-12);
  ExpectValues(second, {5, 0, hole}, 1e-12);
  ExpectConsistentReads(Apply(components, On(MakeRandomCubeWithHoles(3), Components(3))));
}

// MeanMat has four numbers. The first one is above 0 if CovMat has the loadings of only a sample of the cells. The
// others are the rows and columns of the map, and its cell size.
TEST(PrincipalComponents, ShowTheMapOfLoadingsInTheUpperLeftCorner) {
  Picture slice{.columns = 4, .rows = 2, .type = rstF32, .bands = {Values(8, 1)}};
  slice.bands[0][2] = hole;
  const auto input = MakeCube({.dimensions = {Along(u"StdTime", {{1, 1}})}, .slices = {slice}});
  const Named loadings{{u"NumOfRasters", 1}, {u"CovMat", Numbers({1, 2, 3, 4, 5, 6})}};
  const auto output = Apply(components, On(input, With(loadings, {{u"MeanMat", Numbers({0, 2, 3, 0})}})));
  ExpectConsistentReads(output);
  ExpectValues(Read(output), {1, 2, hole, hole, 4, 5, 6, hole});
  // For a large map, only the existing numbers need memory.
  const auto large = Apply(components, On(input, With(loadings, {{u"MeanMat", Numbers({0, 30000, 30000, 0})}})));
  ExpectValues(Read(large), {1, 2, hole, 4, 0, 0, 0, 0});
  const auto sample = Apply(
      components, On(input, {{u"NumOfRasters", 1}, {u"CovMat", Numbers({1, 2})}, {u"MeanMat", Numbers({1, 1, 2, 2})}}));
  EXPECT_EQ(sample->view.grid.columns, 2);
  ExpectValues(Read(sample), {1, 2});
}

TEST(PrincipalComponents, RefuseSizesThatDoNotFit) {
  const auto input = MakeRandomCubeWithHoles(3);
  const struct {
    const char16_t* name;
    Variant value;
  } cases[] = {{u"NumOfRasters", 4},
               {u"NumOfPC", 4},
               {u"CovMat", Numbers(std::vector<double>(10, 1))},
               {u"MeanMat", Numbers(std::vector<double>(13, 1))},
               {u"ModeType", 2}};
  for (const auto& [name, value] : cases) {
    Named arguments = Components(3);
    std::erase_if(arguments, [name = name](const auto& argument) { return View(argument.first) == name; });
    arguments.emplace_back(name, value);
    ExpectRefused(components, On(input, arguments), ToUtf8(name).c_str());
  }
  ExpectRefused(components, On(Line(rstF32, {{1}}), Components(3)), "Raster");
}

TEST(SimpleCollection, ShowsDimensionsUnderTheirNewNames) {
  const auto input = DeepCube();
  const auto plain = Apply("SimpleCollectionFunction", On(input));
  ExpectConsistentReads(plain);
  ExpectValues(Read(At(plain, u"depth", 20)), {2, 2});

  const auto info = Make<MultidimensionalInfo>(input->Slices()->cube);
  const ComPtr<IPropertySet> names = MakePropertySet();
  names->SetProperty(u"below", Variant(u"depth"));
  info->cube.variables[0].properties.Put(c_name_MdInfo_RenameDimensionMap, Variant(names));
  const auto renamed =
      Apply("SimpleCollectionFunction", On(input, {{u"MultidimensionalInfo", Variant(info->Identity())}}));
  const CubeVariable& variable = renamed->Slices()->cube.variables[0];
  EXPECT_EQ(variable.dimensions[1].name, u"below");
  EXPECT_TRUE(IsEmpty(variable.properties.Get(c_name_MdInfo_RenameDimensionMap)));
  ExpectValues(Read(At(renamed, u"below", 20)), {2, 2});

  const char16_t* const json =
      uR"({"variables": [{"name": "rain", "properties": {"RenameDimensionMap": {"up": "height"}},
                                   "dimensions": [{"name": "height", "values": [1, 2]}]}]})";
  const auto described = Apply("SimpleCollectionFunction", On(Line(rstF32, {{3}}), {{u"MultidimensionalInfo", json}}));
  EXPECT_EQ(described->Slices()->cube.variables[0].dimensions[0].name, u"up");
  ExpectRefused("SimpleCollectionFunction", On(input, {{u"MultidimensionalInfo", u"{"}}), "MultidimensionalInfo");
}

TEST(SimpleCollection, MakesSlicesOfTheItemsOfACatalog) {
  const auto item = [](double value, double time) {
    return CatalogItem{Line(rstF32, {{value, value}}), {{u"StdTime", time}}};
  };
  const auto mosaic = Apply("MosaicFunction", {{u"Catalog", ValueOf(MakeCatalog({item(1, 10), item(2, 20)}))}});
  const auto arguments =
      CreateArguments("SimpleCollectionFunction", {{u"Raster", Variant(mosaic->view.Dataset()->Identity())}});
  const auto output = Output(CreateFunction("SimpleCollectionFunction"), arguments);
  Variant kept;  // as it was passed
  arguments->GetValue(u"Raster", &kept);
  EXPECT_TRUE(ObjectOf<IRaster>(kept));
  ASSERT_TRUE(output->Slices());
  EXPECT_EQ(output->SliceCount(), 2);
  EXPECT_EQ(output->Slices()->cube.variables[0].name, u"Items");  // like the table
  ExpectValues(Read(At(output, u"StdTime", 10)), {1, 1});
  ExpectValues(Read(At(output, u"StdTime", 20)), {2, 2});

  const auto collection = Apply("RasterCollectionFunction", {{u"RasterCollection", ValueOf(mosaic)}});
  const auto again = Apply("SimpleCollectionFunction", {{u"Raster", ValueOf(collection)}});
  ASSERT_EQ(again->SliceCount(), 2);
  ExpectValues(Read(At(again, u"StdTime", 10)), {1, 1});
  ExpectValues(Read(At(again, u"StdTime", 20)), {2, 2});
}

TEST(VectorFieldOfCubes, HasOneVariableNamedLikeItsType) {
  const auto part = [](const String& name, double a, double b) {
    return MakeCube(
        {.dimensions = {Along(u"StdTime", {{1, 1}, {2, 2}})}, .slices = {Slice({a}), Slice({b})}, .variable = name});
  };
  const auto output = Apply("VectorFieldFunction", {{u"Raster1", ValueOf(part(u"u", 3, 0))},
                                                    {u"Raster2", ValueOf(part(u"v", 4, 2))},
                                                    {u"InputDataType", c_value_Vector_UV},
                                                    {u"OutputDataType", c_value_Vector_MagDir}});
  ASSERT_TRUE(output->Slices());
  ASSERT_EQ(output->Slices()->cube.variables.size(), 1u);
  EXPECT_EQ(output->Slices()->cube.variables[0].name, c_value_Vector_MagDir);
  const auto second = output->Copy();
  second->view.slices.entries = {{c_value_Vector_MagDir, u"StdTime", {{2, 2}}}};
  ExpectValues(Read(output), {5});
  ExpectValues(Read(second), {2});
}

}  // namespace
}  // namespace tovi::test::one_row
