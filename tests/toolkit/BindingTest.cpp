// Tests the features of Bind, with functions whose Bind is defined in each test.
#include <functional>

#include "platform/host/documents/Array.h"
#include "platform/names/Names.h"
#include "platform/toolkit/kernels/CommonGrid.h"
#include "tests/Support.h"
#include "tests/VersionedStream.h"

namespace tovi::test {
namespace {

using Inputs = std::vector<Input>;
using Script = std::function<HRESULT(Binding&, Inputs&)>;

// Returns the pixels of its last input, if there is one.
class ScriptedFunction final : public RasterFunction {
 public:
  static inline Script script;

  HRESULT Bind(Binding& binding) override { return script(binding, m_inputs); }
  HRESULT Read(const Request& request, PixelBlock& out) const override { return m_inputs.back().Read(request, out); }
  std::int32_t InputCount() const { return static_cast<std::int32_t>(m_inputs.size()); }

 private:
  Inputs m_inputs = Inputs(2);
};

struct ICounting : Interface<> {
  static constexpr GUID iid = "5B0E7C52-7A0B-4E0C-9C55-0D5B7E6A41F3"_guid;
  virtual HRESULT get_InputCount(std::int32_t* out) = 0;
};

class ScriptedObject final : public FunctionObject<ScriptedFunction, ICounting> {
 public:
  using FunctionObject::FunctionObject;
  HRESULT get_InputCount(std::int32_t* out) override {
    return WhenBound([&](const ScriptedFunction& bound) { return SetOut(bound.InputCount(), out); });
  }
  double level = 0;  // a field that documents contain since version 6

 private:
  void PersistOwnFields(Archive& archive) override {
    if (archive.version >= 2) archive(u"Level", level);
  }
};

constexpr ConstantKeyProperty maker[] = {{u"Maker", u"Script"}};
constexpr FunctionClass about{
    .clsid = "0F6D0B0E-31B5-4D0C-8E0A-6C1B5D7A9E22"_guid,
    .name = u"ScriptedFunction",
    .title = u"Scripted",
    .description = u"",
    .make = MakeFunction<ScriptedFunction>,
    .firstDocumentVersion = 9,
    .streamVersions = {{.sinceDocumentVersion = 4}, {.sinceDocumentVersion = 6, .version = 2}},
    .dataTypeProperty = c_value_Thematic,
    .keyProperties = maker};

class BindingTest : public testing::Test {
 protected:
  HRESULT BindTo(IUnknown* arguments, Script script) {
    ScriptedFunction::script = std::move(script);
    return MakeFunctionDataset(function, arguments, dataset);
  }
  HRESULT BindScript(const Named& values, Script script) {
    return BindTo(CreateArguments("ScriptedFunction", values), std::move(script));
  }
  String Property(const char16_t* name) {
    Variant value;
    function->GetProperty(name, &value);
    return To<String>(value);
  }
  String BandProperty(const char16_t* name, std::int32_t band) {
    Variant value;
    function->GetBandProperty(name, band, &value);
    return To<String>(value);
  }

  const ComPtr<ScriptedObject> function = Make<ScriptedObject>(about);
  ComPtr<BasicRasterDataset> dataset;
  const ComPtr<Raster> first = MakeRaster({2, 1, rstU8, {{1, 2}, {3, 4}}});
  const ComPtr<Raster> second = MakeRaster({2, 1, rstU8, {{5, 6}, {7, 8}}});
};

Variant ListOf(const std::vector<ComPtr<Raster>>& rasters) { return NamedArgument(u"", rasters).value; }

TEST_F(BindingTest, TheOutputTypeIsRequestedOwnOrForced) {
  const struct {
    OutputType own;
    rstPixelType requested, output, ofFunction;  // the last one is returned by get_PixelType
  } cases[] = {
      {{}, rstUnknown, rstU8, rstUnknown},
      {rstS16, rstUnknown, rstS16, rstUnknown},
      {rstS16, rstF32, rstF32, rstF32},
      {Remembered(rstS16), rstUnknown, rstS16, rstS16},
      {Remembered(rstS16), rstF32, rstF32, rstF32},
      {Always(rstS16), rstF32, rstS16, rstS16},
  };
  for (const auto& c : cases) {
    function->put_PixelType(c.requested);
    ASSERT_EQ(S_OK, BindScript({{u"Raster", ValueOf(first)}}, [&](Binding& binding, Inputs& inputs) {
                RETURN_IF_FAILED(binding.Open(u"Raster", inputs[1]));
                RETURN_IF_FAILED(binding.Describe(inputs[1], {.pixelType = c.own}));
                EXPECT_EQ(binding.PixelType(), c.output);
                return S_OK;
              }));
    rstPixelType ofFunction = rstU1;
    function->get_PixelType(&ofFunction);
    EXPECT_EQ(dataset->About().pixelType, c.output);
    EXPECT_EQ(ofFunction, c.ofFunction);
  }
}

TEST_F(BindingTest, InputsReadTheRequestedBandsWheneverTheyAreOpened) {
  for (const bool opensEarly : {true, false}) {
    ASSERT_EQ(S_OK, BindScript({{u"A", ValueOf(first)}, {u"B", ValueOf(second)}}, [&](Binding& binding, Inputs& in) {
                RETURN_IF_FAILED(binding.Open(u"A", in[0]));
                if (opensEarly) RETURN_IF_FAILED(binding.Open(u"B", in[1]));
                RETURN_IF_FAILED(binding.Describe(in[0], {.onlyRequestedBands = true}));
                return opensEarly ? S_OK : binding.Open(u"B", in[1]);
              }));
    ExpectValues(Read(dataset->FullRaster()->WithBands(std::vector{1})), {7, 8});
  }
}

TEST_F(BindingTest, ListsOpenInEveryForm) {
  const Script openList = [](Binding& binding, Inputs& inputs) {
    RETURN_IF_FAILED(binding.OpenList(u"Rasters", inputs));
    return binding.Describe(inputs[0]);
  };
  const auto withNumber = ObjectOf<IArray>(ListOf({first}));
  withNumber->Add(AsObject(Variant(9.0)));
  const struct {
    Variant value;
    std::int32_t count;
    Values last;
  } cases[] = {{ListOf({first, second}), 2, {5, 6}}, {ValueOf(first), 1, {1, 2}}, {Variant(withNumber), 2, {9, 9}}};
  for (const auto& c : cases)
    for (const bool isBare : {false, true}) {  // hosts may pass the list itself instead of arguments
      ASSERT_EQ(isBare ? BindTo(ObjectOf<IUnknown>(c.value), openList) : BindScript({{u"Rasters", c.value}}, openList),
                S_OK);
      std::int32_t count = 0;
      EXPECT_EQ(function.Query<ICounting>()->get_InputCount(&count), S_OK);
      EXPECT_EQ(count, c.count);
      ExpectValues(Read(dataset->FullRaster()), c.last);
    }
  EXPECT_EQ(BindScript({{u"Rasters", ListOf({})}}, openList), E_INVALIDARG);
  EXPECT_NE(ErrorText().find(u"Rasters"), String::npos);
  std::int32_t count = 0;
  EXPECT_EQ(function->get_InputCount(&count), E_PENDING);
}

TEST_F(BindingTest, TheSharedGridRoundsPartialCellsByItsRules) {
  // Together, they extend from 0 to 3.3. The number of columns is 3.3 + rounding, truncated.
  const Variant list = ListOf({first, MakeRaster({2, 1, rstU8, {{5, 6}}, 1.3})});
  for (const auto& [rounding, columns] : {std::pair{0.5, 3}, std::pair{0.8, 4}}) {
    const GridRules rules{.extentType = toviExtentUnion, .rounding = rounding};
    ASSERT_EQ(S_OK, BindScript({{u"Rasters", list}}, [&](Binding& binding, Inputs& inputs) {
                RETURN_IF_FAILED(binding.OpenList(u"Rasters", inputs));
                RETURN_IF_FAILED(binding.ShareGrid(inputs, rules));
                return binding.Describe(inputs[0]);
              }));
    EXPECT_EQ(dataset->About().native.columns, columns);
  }
  EXPECT_EQ(first->view.grid.columns, 2);
}

// In a neighbouring zone or in degrees, the same cells have slightly different sizes. This must not shift or resize the
// cells of the first raster.
TEST_F(BindingTest, TheSharedGridKeepsCellsThatDifferOnlyByProjection) {
  // The numbers after the bands are the left and top edges and the cell size.
  const auto image = MakeRaster({200, 1, rstU8, {}, 700003, 5600007, 10, "EPSG:32632"});
  const auto next = MakeRaster({100, 90, rstU8, {}, 276000, 5601200, 10, "EPSG:32633"});
  const auto degrees = MakeRaster({300, 240, rstU8, {}, 11.84, 50.53, 1.0 / 12000, "EPSG:4326"});
  for (const auto& other : {next, degrees})
    for (const std::int32_t cellsizeType : {toviCellsizeSmallest, toviCellsizeLargest, toviCellsizeMean})
      for (const std::int32_t extentType : {toviExtentFirst, toviExtentIntersection, toviExtentUnion}) {
        Grid grid;
        ASSERT_EQ(ComputeCommonGrid(std::vector{image, other}, extentType, cellsizeType, /*rounding=*/0.5, grid), S_OK);
        EXPECT_EQ(grid.CellWidth(), 10);
        EXPECT_EQ(std::remainder(grid.extent.xmin - 700003, 10), 0);
        EXPECT_EQ(std::remainder(grid.extent.ymax - 5600007, 10), 0);
      }
  Grid finer;
  const auto half = MakeRaster({100, 90, rstU8, {}, 276000, 5601200, 5, "EPSG:32633"});
  ASSERT_EQ(ComputeCommonGrid(std::vector{image, half}, toviExtentFirst, toviCellsizeSmallest, /*rounding=*/0.5, finer),
            S_OK);
  EXPECT_NEAR(finer.CellWidth(), 5, 0.02);
}

TEST_F(BindingTest, AnOutputOnAnotherGridResamplesItsInput) {
  ASSERT_EQ(S_OK, BindScript({{u"Raster", ValueOf(first)}}, [](Binding& binding, Inputs& inputs) {
              RETURN_IF_FAILED(binding.Open(u"Raster", inputs[1], {.resampling = rstNearest}));
              Grid finer = inputs[1].raster->view.grid;
              finer.columns = 4;
              return binding.Describe(inputs[1], {.grid = finer, .readOptions = ReadGrid});
            }));
  EXPECT_NE(dataset->About().cells, Cells::OfReaderOnAnyMap);
  ExpectValues(Read(dataset->FullRaster()), {1, 1, 2, 2});

  const auto block = PixelBlock::Create(4, 1, 2, rstU8);
  ASSERT_EQ(function->Read(Make<Pnt>(), /*output=*/nullptr, block), S_OK) << "also if the host passes no raster";
  EXPECT_EQ(static_cast<const std::uint8_t*>(static_cast<const void*>(block->Pixels(0)))[1], 1);
}

TEST_F(BindingTest, AnOutputNeedsNoInput) {
  const WKSEnvelope box{0, 0, 1000, 400};
  ASSERT_EQ(S_OK, BindScript({}, [&](Binding& binding, Inputs&) {
              return binding.Describe({.pixelType = rstS16, .bands = 2, .grid = Grid{box, 10, 4, nullptr}});
            }));
  EXPECT_EQ(dataset->About().native.columns, 10);
  EXPECT_EQ(dataset->About().bandCount, 2);
  EXPECT_EQ(dataset->About().pixelType, rstS16);
  ComPtr<IGeometry> footprint;
  EXPECT_EQ(function->ComputeFootprint(2, &footprint), S_OK);

  const auto like = Create<IRasterInfo3>(CLSID_RasterInfo);
  ComPtr<IEnvelope> bounds = MakeEnvelope(box);
  const Script fromInfo = [&](Binding& binding, Inputs&) {
    return binding.Describe(like, bounds, {.pixelType = rstF32});
  };
  ASSERT_EQ(BindScript({}, fromInfo), S_OK);
  EXPECT_EQ(dataset->About().native.columns, 250);  // the default for the longer side
  EXPECT_EQ(dataset->About().native.rows, 100);
  like->put_CellSize(Make<Pnt>(50, 50));
  ASSERT_EQ(BindScript({}, fromInfo), S_OK);
  EXPECT_EQ(dataset->About().native.columns, 20);
  bounds = nullptr;
  EXPECT_EQ(BindScript({}, fromInfo), E_INVALIDARG) << "the given info has not been changed";
}

TEST_F(BindingTest, KeyPropertiesComeFromWhereBindSays) {
  EXPECT_EQ(Property(c_name_DataType), c_value_Thematic);
  EXPECT_EQ(Property(u"Maker"), u"Script");
  // Function datasets keep the properties that they are given.
  const ComPtr<Raster> a = Apply("IdentityFunction", {{u"Raster", ValueOf(first)}});
  const ComPtr<Raster> b = Apply("IdentityFunction", {{u"Raster", ValueOf(second)}});
  a->view.Dataset()->SetProperty(u"Sensor", Variant(u"one"));
  b->view.Dataset()->SetProperty(u"Sensor", Variant(u"two"));
  b->view.Dataset()->SetProperty(u"Cloud", Variant(u"some"));
  a->view.Dataset()->SetBandProperty(u"Light", 1, Variant(u"red"));
  b->view.Dataset()->SetBandProperty(u"Light", 0, Variant(u"blue"));
  const Named values{{u"A", ValueOf(a)}, {u"B", ValueOf(b)}};

  ASSERT_EQ(S_OK, BindScript(values, [](Binding& binding, Inputs& inputs) {
              RETURN_IF_FAILED(binding.OpenOperands({{u"A", inputs[0]}, {u"B", inputs[1]}}));
              binding.PassKeyProperties(inputs[1]);
              binding.ForgetKeyProperty(u"CLOUD");
              binding.PassBandProperties(inputs[0], std::vector{1, /*none=*/-1});
              binding.PassBandProperties(inputs[1]);
              binding.NameBands({u"W", u"X", u"Y", u"Z"});
              binding.DefineProcessingHistory(inputs[0], u"Stacked", MakePropertySet());
              return binding.Describe(inputs[0], {.bands = 4});
            }));
  EXPECT_EQ(Property(u"Sensor"), u"two");
  EXPECT_EQ(Property(u"Cloud"), u"");
  EXPECT_EQ(BandProperty(u"Light", 0), u"red");
  EXPECT_EQ(BandProperty(u"Light", 1), u"");
  EXPECT_EQ(BandProperty(u"Light", 2), u"blue");
  EXPECT_EQ(dataset->BandName(3), u"Z");
  const auto history = ObjectOf<IPropertySet>(dataset->FullRaster()->Property(c_name_ProcessingHistory));
  EXPECT_TRUE(ValuesOf(history).Find(u"Stacked"));

  ASSERT_EQ(S_OK, BindScript(values, [](Binding& binding, Inputs& inputs) {
              RETURN_IF_FAILED(binding.Open(u"B", inputs[1]));
              return binding.Describe(inputs[1]);
            }));
  EXPECT_EQ(Property(u"Cloud"), u"some") << "nothing remains of the previous Bind";
  EXPECT_NE(BandProperty(c_name_BandName, 0), u"W");
  EXPECT_EQ(Property(u"Maker"), u"Script");
}

TEST_F(BindingTest, OpenResultAppliesAnotherFunction) {
  constexpr std::int32_t product = 3;
  FunctionCall call{u"ArithmeticFunction", {{u"Raster", first}, {u"Raster2", 10.0}, {u"Operation", product}}};
  const Script openResult = [&](Binding& binding, Inputs& inputs) {
    RETURN_IF_FAILED(binding.OpenResult(u"Source", call, inputs[1]));
    return binding.Describe(inputs[1]);
  };
  ASSERT_EQ(BindScript({}, openResult), S_OK);
  ExpectValues(Read(dataset->FullRaster()), {10, 20});

  call = {CLSID_IdentityFunction, {{u"Raster", second}}, rstF32};
  ASSERT_EQ(BindScript({}, openResult), S_OK);
  EXPECT_EQ(dataset->About().pixelType, rstF32);
  ExpectValues(Read(dataset->FullRaster()), {5, 6});

  call = {u"SlopeFunction", {}};
  EXPECT_EQ(BindScript({}, openResult), E_INVALIDARG);
  EXPECT_NE(ErrorText().find(u"Source"), String::npos);
  call = {u"ArithmeticFunction", {{u"Raster", first}, {u"Rastr2", 10.0}}};
  EXPECT_EQ(BindScript({}, openResult), E_INVALIDARG);
  EXPECT_NE(ErrorText().find(u"ArithmeticFunction has no argument Rastr2."), String::npos) << ToUtf8(ErrorText());
  call = {u"NoSuchFunction", {}};
  EXPECT_EQ(BindScript({}, openResult), REGDB_E_CLASSNOTREG);
}

TEST_F(BindingTest, OwnFieldsFollowTheVersionOfTheClass) {
  function->level = 2.5;
  const struct {
    std::int32_t document;
    HRESULT result;
    double level;
  } cases[] = {{3, E_FAIL, 0}, {4, S_OK, 0}, {5, S_OK, 0}, {6, S_OK, 2.5}, {300, S_OK, 2.5}};
  for (const auto& c : cases) {
    const ComPtr<IStream> stream = Make<VersionedStream>(c.document);
    ASSERT_EQ(function->Save(stream, /*clearDirty=*/false), c.result) << c.document;
    if (Failed(c.result)) continue;
    Rewind(stream);
    const auto loaded = Make<ScriptedObject>(about);
    EXPECT_EQ(loaded->Load(stream), S_OK);
    EXPECT_EQ(loaded->level, c.level) << c.document;
    EXPECT_EQ(BytesLeft(stream), 0u);
  }
  const ComPtr<IJSONObjectEx> json = MakeJSONObject();
  const auto loaded = Make<ScriptedObject>(about);
  ASSERT_EQ(function->SerializeJSONObject(/*options=*/nullptr, json), S_OK);
  ASSERT_EQ(loaded->DeserializeJSONObject(/*options=*/nullptr, json), S_OK);
  EXPECT_EQ(loaded->level, 2.5);
}

TEST(FunctionClassTest, SomeClassesFitIntoOlderStreamsThanTheySupport) {
  for (const char* name : {"ContourFunction", "FlowDirectionFunction", "AnomalyDetectionFunction"}) {
    const auto function = CreateFunction(name).Query<BasicFunction>();
    VARIANT_BOOL isSupported = VARIANT_TRUE;
    function->IsSupportedAtVersion(4, &isSupported);
    EXPECT_EQ(isSupported, VARIANT_FALSE) << name;
    EXPECT_EQ(function->Save(Make<VersionedStream>(4), /*clearDirty=*/false), S_OK) << name;
    EXPECT_EQ(function->Save(Make<VersionedStream>(3), /*clearDirty=*/false), E_FAIL) << name;
    const auto arguments = CreateArguments(name, {}).Query<IPersistStream>();
    EXPECT_EQ(arguments->Save(Make<VersionedStream>(4), /*clearDirty=*/false), S_OK) << name;
  }
}

TEST(FunctionClassTest, HillshadeDeclaresItsDataTypeBeforeBind) {
  Variant value;
  EXPECT_EQ(CreateFunction("HillshadeFunction").Query<BasicFunction>()->GetProperty(c_name_DataType, &value), S_OK);
  EXPECT_EQ(To<String>(value), c_value_Processed);
}

}  // namespace
}  // namespace tovi::test
