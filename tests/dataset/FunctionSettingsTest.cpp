// Settings of a function or a host that affect how the dataset reads, and invalid properties.
#include <atomic>

#include "platform/toolkit/arguments/Template.h"
#include "tests/Folders.h"
#include "tests/ForeignFunction.h"

namespace tovi::test {
namespace {

// An identity function implemented by a host, with settings that the tests change.
class FunctionWithSettings final : public ForeignFunction<IRasterFunction3, ILeafRasterFunction> {
 public:
  FunctionWithSettings() : ForeignFunction(CreateFunction("IdentityFunction")) {}

  // Handed out together with answer, so a test can pair a value with a result that overrules it.
  VARIANT_BOOL needsMask = VARIANT_TRUE;
  HRESULT answer = S_OK;  // the result of get_NeedsNoDataMask
  // Atomic, so the count stays right if blocks are read on several threads.
  std::atomic<int> readsLeft = 1000;
  // Starts at a value that no test expects, so finding rstNearest here later proves that a read
  // stored it.
  rstResamplingTypes lastResampling = rstMajority;
  // Zero leaves the raster info of the inner function as it is.
  std::int32_t pyramidLevels = 0;

  HRESULT get_NeedsNoDataMask(VARIANT_BOOL* out) override { return SetOut(needsMask, out, answer); }
  HRESULT Reserved() override { return S_FALSE; }
  HRESULT get_RasterInfo(IRasterInfo3** out) override {
    // On failure there may be no info to change, so this returns before the next line uses *out.
    RETURN_IF_FAILED(m_inner->get_RasterInfo(out));
    return pyramidLevels > 0 ? (*out)->put_MaximumPyramidLevel(pyramidLevels) : S_OK;
  }
  HRESULT Read(IPnt* topLeft, IRaster* output, IPixelBlock* block) override {
    // Recorded before the count is checked, so a read that is made to fail also leaves its method
    // here.
    output->get_ResampleMethod(&lastResampling);
    // The count drops before it is tested: with 2, the first two reads leave 1 and 0 and pass, and
    // the third gets -1 and fails. With 0, the first read fails.
    return --readsLeft < 0 ? E_FAIL : m_inner->Read(topLeft, output, block);
  }
};

class FunctionSettings : public FolderTest {
 protected:
  // The values are multiples of 256, so their high bytes are 1, 2, 3 and 4, while a clamp to 8
  // bits turns each into 255.
  FunctionSettings() { Store(u"a.tif", {.columns = 2, .rows = 1, .type = rstU16, .bands = {{256, 512}, {768, 1024}}}); }
  // The input is a.tif by path, followed by further arguments. The file is looked up at the call,
  // so a test may store another a.tif first. The check is EXPECT_EQ because ASSERT_EQ cannot stand
  // in a function that returns a value.
  ComPtr<BasicRasterDataset> DatasetOf(IRasterFunction* applied, const Named& more = {}) const {
    Named values{{u"Raster", PathOf(u"a.tif")}};
    values.insert(values.end(), more.begin(), more.end());
    ComPtr<BasicRasterDataset> dataset;
    EXPECT_EQ(MakeFunctionDataset(applied, CreateArguments("IdentityFunction", values), dataset), S_OK);
    return dataset;
  }
  // GoogleTest builds a new fixture for each test, so settings do not leak between tests. Within a
  // test, the datasets made from this function share it and its settings.
  const ComPtr<FunctionWithSettings> function = Make<FunctionWithSettings>();
};

// Masking needs both VARIANT_TRUE and S_OK. If the value is VARIANT_FALSE, or the result is
// S_FALSE, the pixel that equals NoData reads as plain 256.
TEST_F(FunctionSettings, NoDataIsMaskedUnlessTheFunctionNeedsNoMask) {
  const struct {
    VARIANT_BOOL needsMask;
    HRESULT answer;
    Values expected;
  } cases[] = {
      {VARIANT_TRUE, S_OK, {hole, 512}}, {VARIANT_FALSE, S_OK, {256, 512}}, {VARIANT_TRUE, S_FALSE, {256, 512}}};
  for (const auto& [needsMask, answer, expected] : cases) {
    function->needsMask = needsMask;
    function->answer = answer;
    // A new dataset per case, made after the settings are in place, so nothing carries over from
    // the case before.
    const auto dataset = DatasetOf(function);
    ASSERT_EQ(dataset.Query<IRasterDatasetImpl>()->AlterNoDataValue(Variant(256)), S_OK);
    ExpectValues(Read(dataset->FullRaster()), expected);
  }
}

TEST_F(FunctionSettings, TheDatasetHasThePyramidLevelsThatTheFunctionDeclares) {
  // No pyramid is built here: the 3 comes from the function's raster info alone.
  function->pyramidLevels = 3;
  std::int32_t levels = 0;
  EXPECT_EQ(DatasetOf(function)->get_MaximumPyramidLevel(&levels), S_OK);
  EXPECT_EQ(levels, 3);
}

// Keeps the high byte. The default conversion would clamp the values to 255.
class HighByte final : public Object<IPixelConverter, INearestReadsConverter> {
 public:
  // Returned after the pixels are written, so with S_FALSE the target already holds high bytes
  // that the caller has to replace.
  HRESULT answer = S_OK;
  HRESULT Convert(IPixelBlock* source, IPixelBlock* target) override {
    const auto from = Query<PixelBlock>(source), to = Query<PixelBlock>(target);
    // Every target pixel becomes valid, so holes of the source are not carried over.
    to->SetAllValid();
    // Handles band 0 alone and trusts the target to have at least as many pixels as the source.
    // The types are fixed: 16 bits in, 8 bits out.
    for (std::int64_t i = 0; i < from->Count(); ++i)
      to->Pixels<std::uint8_t>(0)[i] = static_cast<std::uint8_t>(from->Pixels<std::uint16_t>(0)[i] >> 8);
    return answer;
  }
};

TEST_F(FunctionSettings, AConverterMakesPixelsOfAnotherType) {
  const auto dataset = DatasetOf(function);
  const auto converter = Make<HighByte>();
  ASSERT_EQ(dataset.Query<IPixelConversion>()->putref_PixelConverter(converter), S_OK);
  // Bands count from 0, so this picks the one with 768 and 1024. One band is also what HighByte
  // can convert.
  const std::int32_t second[] = {1};
  const auto raster = dataset->FullRaster()->WithBands(second);
  // The raster still has the dataset's own type, so the values come back unconverted.
  ExpectValues(Read(raster), {768, 1024});
  // HighByte also implements INearestReadsConverter, and the function is then asked for nearest
  // pixels.
  EXPECT_EQ(function->lastResampling, rstNearest);
  // Asking for another type brings in the converter: 768 >> 8 is 3 and 1024 >> 8 is 4.
  raster->view.pixelType = rstU8;
  ExpectValues(Read(raster), {3, 4});
  converter->answer = S_FALSE;  // so the default conversion is used
  ExpectValues(Read(raster), {255, 255});
}

// A leaf is a function that implements ILeafRasterFunction.
TEST_F(FunctionSettings, ALeafHasTheRawBlocksOfItsInputAtEachLevel) {
  // Replaces the fixture's file. Each square of 2 by 2 pixels has one value, so level 1 is a
  // single row of 1, 2, 3, 4.
  Store(u"a.tif",
        {.columns = 8, .rows = 2, .type = rstU8, .bands = {{1, 1, 2, 2, 3, 3, 4, 4, 1, 1, 2, 2, 3, 3, 4, 4}}});
  ASSERT_EQ(DatasetOf(function).Query<IRasterPyramid2>()->Build(/*levels=*/1, rstNearest), S_OK);
  // Made anew after the pyramid was built, through another dataset on the same file.
  const auto blocks = DatasetOf(function).Query<IRawBlocks>();
  const auto block = PixelBlock::Create(3, 1, 1, rstU8);
  // Blocks here are 3 pixels wide, so column 1 starts at pixel 3 of a level with 4 pixels. Its
  // first pixel is the 4, and the next one lies beyond the edge and is invalid.
  ASSERT_EQ(blocks->ReadBlock(/*column=*/1, /*row=*/0, /*level=*/1, block), S_OK);
  EXPECT_EQ(block->Pixels<std::uint8_t>(0)[0], 4);
  EXPECT_FALSE(block->Mask(0).IsValid(1));
  // One level was built, so 0 and 1 exist and 2 is refused.
  EXPECT_EQ(blocks->ReadBlock(0, 0, /*level=*/2, block), E_INVALIDARG);
  EXPECT_EQ(blocks->WriteBlock(0, 0, 0, block), E_NOTIMPL);
}

// Each pass reads two blocks, since a single one would be cached for the second pass.
TEST_F(FunctionSettings, StatisticsSayWhichPassFailed) {
  Store(u"a.tif", {.columns = 1025, .rows = 1, .type = rstU16, .bands = {Values(1025, 7)}});
  const auto edit = DatasetOf(function).Query<IRasterDatasetEdit3>();
  // With 0 reads the first pass fails at once. With 2 the statistics use them up and the histogram
  // pass fails. With 4 both passes just get through.
  for (const auto& [reads, expected] : {std::pair(0, E_STATISTICS), std::pair(2, E_HISTOGRAMS), std::pair(4, S_OK)}) {
    // Set again each time, since a failed pass leaves the count below zero.
    function->readsLeft = reads;
    EXPECT_EQ(edit->ComputeStatistics(/*level=*/0), expected);
  }
}

TEST_F(FunctionSettings, StatisticsAreStoredWithTheValuesThatTheyIgnore) {
  const auto chain = SaveChain(DatasetOf(CreateFunction("IdentityFunction")), u"chain.zfr");
  ASSERT_EQ(chain.Query<IRasterDatasetEdit3>()->ComputeStatsHistograms(
                /*skipX=*/1, /*skipY=*/1, /*ignored=*/Variant(256), /*secondPass=*/VARIANT_TRUE),
            S_OK);
  BandStatistics values;
  // Taken from the file as opened by its path, and not from chain, to show that the values were
  // stored.
  ASSERT_EQ(Open(u"chain.zfr")->Statistics(0)->get_Values(&values), S_OK);
  // Band 0 holds 256 and 512. Without the ignored 256, the minimum is 512.
  EXPECT_EQ(values.minimum, 512);
  EXPECT_EQ(values.ignoredValues, std::vector<double>{256});
}

TEST_F(FunctionSettings, EachInvalidPropertyIsDroppedForGood) {
  // With 0 nothing may be dropped. The others stand for the extent (1), statistics (2), histograms
  // (4) and properties (8), as the checks below show.
  for (const std::int32_t invalid : {0, 1, 2, 4, 8}) {  // the flags of InvalidDatasetProperties
    SCOPED_TRACE(invalid);
    const auto identity = CreateFunction("IdentityFunction");
    const auto dataset = DatasetOf(identity);
    dataset->SetProperty(u"Sensor", Variant(u"eye"));
    ASSERT_EQ(dataset.Query<IRasterDatasetEdit>()->ComputeStatistics(/*level=*/0), S_OK);
    // Stretches the extent from 2 to 4 units in width, so xmax tells whether the transform is
    // still there.
    const auto doubled = MakeRectangleTransform({0, -1, 2, 0}, {0, -2, 4, 0}, nullptr);
    ASSERT_EQ(dataset.Query<IGeoDatasetSchemaEdit2>()->AlterGeodataXform(doubled), S_OK);
    // The second turn clears the flags and refreshes again. What was dropped in the first turn
    // must not come back.
    for (const std::int32_t flags : {invalid, 0}) {
      identity.Query<IRasterFunction2>()->put_InvalidDatasetProperties(flags);
      ASSERT_EQ(dataset->RefreshFromFunction(), S_OK);
      EXPECT_EQ(dataset->About().extent.xmax, invalid == 1 ? 2 : 4);
      EXPECT_EQ(dataset->Statistics(0) == nullptr, invalid == 2);
      EXPECT_EQ(dataset->Histogram(0) == nullptr, invalid == 4);
      EXPECT_EQ(IsEmpty(dataset->FullRaster()->Property(u"Sensor")), invalid == 8);
    }
  }
}

TEST_F(FunctionSettings, ARasterInfoAmongTheArgumentsGivesStatisticsAndNoData) {
  const auto info = Create<IRasterInfo3>(CLSID_RasterInfo);
  // Statistics are given for band 0 with a maximum that does not fit the pixels, so they are not
  // computed ones.
  info->put_Statistics(0, MakeStatistics({.isValid = true, .maximum = 9}));
  info->put_NoData(Variant(512));
  const auto dataset = DatasetOf(CreateFunction("IdentityFunction"), {{u"RasterInfo", Variant(info)}});
  // The NoData value of the info hides the 512.
  ExpectValues(Read(dataset->FullRaster()), {256, hole});
  EXPECT_NE(dataset->Statistics(0), nullptr);
  // The info is still among the arguments, but the deleted statistics must not be taken from it
  // again.
  ASSERT_EQ(dataset.Query<IRasterDatasetEdit>()->DeleteStatsHistograms(), S_OK);
  EXPECT_EQ(dataset->Statistics(0), nullptr);
}

TEST_F(FunctionSettings, ATemplateKeepsNewPropertiesOfItsDatasetButNoStatistics) {
  const auto chain = Create<IRasterFunctionTemplate>(CLSID_RasterFunctionTemplate);
  chain->put_Function(CreateFunction("IdentityFunction"));
  chain->put_Arguments(CreateArguments("IdentityFunction", {{u"Raster", PathOf(u"a.tif")}}));
  // This dataset and next are made from the same template object, which is how a property set on
  // one can reach the other.
  const auto dataset = DatasetOf(chain.Query<IRasterFunction>());
  const ComPtr<IPropertySet> given = MakePropertySet();
  given->SetProperty(u"Sensor", Variant(u"eye"));
  ASSERT_EQ(dataset.Query<IFunctionRasterDataset>()->putref_Properties(given), S_OK);
  ASSERT_EQ(dataset.Query<IRasterDatasetEdit>()->ComputeStatistics(/*level=*/0), S_OK);
  const auto next = DatasetOf(chain.Query<IRasterFunction>());
  EXPECT_EQ(To<String>(next->FullRaster()->Property(u"Sensor")), u"eye");
  // Statistics were computed for the first dataset and stay with it.
  EXPECT_EQ(next->Statistics(0), nullptr);
}

}  // namespace
}  // namespace tovi::test
