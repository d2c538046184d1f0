// Settings and queries of hosts for a function, besides binding and reading it.
#include "platform/toolkit/arguments/ArgumentArray.h"
#include "platform/toolkit/arguments/Template.h"
#include "platform/toolkit/catalogs/Vectorization.h"
#include "tests/Folders.h"
#include "tests/VersionedStream.h"

namespace tovi::test {
namespace {

// Returns whether the function computes on the grid of its caller: -1 yes, 0 no, -2 not decided by the host.
std::int16_t ResamplingOf(IUnknown* function) {
  // 99 is none of the possible answers, so a call that succeeds without writing a value is
  // noticed.
  std::int16_t value = 99;
  EXPECT_EQ(Query<IRasterFunctionImpl>(function)->get_Resampling(&value), S_OK);
  return value;
}

// A template passes the setting on to the function inside it. Setting it on the outside must
// therefore be visible on the inner function, and copying the template must keep it on both
// levels.
TEST(HostSettingsTest, ATemplateAndItsFunctionShareTheirSettings) {
  const auto inner = CreateFunction("SlopeFunction");
  const auto chain = Create<IRasterFunctionTemplate>(CLSID_RasterFunctionTemplate);
  chain->put_Function(inner);
  // Nothing is decided before the host says so. VARIANT_TRUE, which is set next, has the value -1
  // and so equals the answer for yes.
  EXPECT_EQ(ResamplingOf(inner), -2);
  ASSERT_EQ(chain.Query<IRasterFunctionImpl>()->put_Resampling(VARIANT_TRUE), S_OK);
  ComPtr<IRasterFunction> copy, innerCopy;
  ASSERT_EQ(CopyFunction(chain.Query<IRasterFunction>(), copy), S_OK);
  copy.Query<IRasterFunctionTemplate>()->get_Function(&innerCopy);
  for (const auto& function : {inner, chain.Query<IRasterFunction>(), copy, innerCopy})
    EXPECT_EQ(ResamplingOf(function), -1);

  // Flags for stored properties of the function's dataset that are no longer valid.
  std::int32_t invalid = 0;
  inner.Query<IRasterFunction2>()->put_InvalidDatasetProperties(InvalidStatistics);
  // The second call must add its flag to the one that was set on the inner function and not
  // replace it. The template is asked, and it answers for both.
  chain.Query<IRasterFunction2>()->put_InvalidDatasetProperties(InvalidTransform);
  chain.Query<IRasterFunction2>()->get_InvalidDatasetProperties(&invalid);
  EXPECT_EQ(invalid, 3) << "both flags";
}

// Computes on the caller's grid if the host asks for that, and needs the statistics of its input.
class OnRequestedGrid final : public RasterFunction {
 public:
  // An undecided host gives no value here, which is treated like a no: only an explicit yes makes
  // the cells independent of the reader's map.
  HRESULT Bind(Binding& binding) override {
    RETURN_IF_FAILED(binding.Open(u"Raster", m_input));
    return binding.Describe(
        m_input, {.cells = binding.HostWantsReaderGrid().value_or(false) ? Cells::OfReaderOnAnyMap : Cells::OfReader});
  }
  HRESULT Read(const Request& request, PixelBlock& out) const override { return m_input.Read(request, out); }
  // The input is known only after Bind has opened it, so the list is of use only for a bound
  // function.
  std::vector<ComPtr<Raster>> InputsNeedingStatistics() const override { return {m_input.raster}; }

 private:
  Input m_input;
};
// The class identifier stays empty because the test makes the function directly from this
// description. The cost and the height of the block, 2 and 512, are read back through the host's
// interfaces below.
constexpr FunctionClass onRequestedGrid{.clsid = {},
                                        .name = u"OnRequestedGrid",
                                        .title = u"",
                                        .description = u"",
                                        .make = MakeFunction<OnRequestedGrid>,
                                        .processingCost = 2,
                                        .workingBlockSize = {2048, 512}};

TEST(HostSettingsTest, AFunctionDeclaresItsRequirements) {
  const auto input = Chain("IdentityFunction", {{u"Raster", ValueOf(MakeRaster({2, 1, rstU8, {{3, 9}}}))}});
  const auto function = Make<BasicFunction>(onRequestedGrid);
  for (const std::int16_t resampling : {-2, -1, 0}) {
    // The dataset is made anew for each setting, because the function reads the setting while it
    // is bound. Of the three values only -1 may give cells on any map.
    ComPtr<BasicRasterDataset> result;
    function->put_Resampling(resampling);
    ASSERT_EQ(MakeFunctionDataset(function, input->Identity(), result), S_OK);
    EXPECT_EQ(result->About().cells == Cells::OfReaderOnAnyMap, resampling == -1);
  }
  double cost = 0;
  ComPtr<IPnt> size;
  ComPtr<IArray> datasets;
  function->get_ProcessingCost(&cost);
  function->get_WorkingBlockSize(&size);
  function->QueryDatasetsForPrecomputingStats(&datasets);
  EXPECT_EQ(cost, 2);
  EXPECT_EQ(CoordsOf(size).y, 512);
  ASSERT_EQ(ElementsOf(datasets.Get()).size(), 1u);
  // This computes the statistics of the datasets that the function listed, not those of its own
  // result. They are then found on the input, with the mean (3 + 9) / 2 = 6.
  ASSERT_EQ(function->ComputeStatsHistogram(/*anew=*/VARIANT_FALSE), S_OK);
  BandStatistics known;
  ASSERT_TRUE(input->Statistics(0));
  input->Statistics(0)->get_Values(&known);
  EXPECT_EQ(known.mean, 6);
}

template <class I>
void ExpectSupportedFrom(IUnknown* object, std::int32_t first) {
  // Asks about the first supported version and the one just before it, which is enough to find a
  // limit that is off by one.
  const auto support = Query<I>(object);
  ASSERT_TRUE(support);
  for (const std::int32_t version : {first - 1, first}) {
    // The start value 1 is neither VARIANT_TRUE, which is -1, nor VARIANT_FALSE, which is 0. An
    // answer that was never written therefore fails for both versions.
    VARIANT_BOOL isSupported = 1;
    EXPECT_EQ(support->IsSupportedAtVersion(version, &isSupported), S_OK);
    EXPECT_EQ(isSupported, ToVariantBool(version == first)) << version;
  }
}

TEST(HostSettingsTest, ClassesKnowTheOldestVersionThatSupportsThem) {
  const struct {
    const char* function;
    std::int32_t supported, stored;  // the first document versions that support the class, and that can store it
  } cases[] = {{"SelectionFunction", 5, 4},
               {"TableFunction", 5, 5},
               {"BufferedRasterFunction", 7, 6},
               {"ComputeChangeFunction", 11, 6},
               {"LandTrendrFunction", 11, 4}};
  // Being storable and being supported are separate limits. SelectionFunction can be saved for
  // version 4 but not for 3, while it counts as supported only from version 5 on. The arguments of
  // a class have the same limit of support as its function.
  for (const auto& [name, supported, stored] : cases) {
    SCOPED_TRACE(name);
    ExpectSupportedFrom<IDocumentVersionSupport>(CreateFunction(name), supported);
    ExpectSupportedFrom<IDocumentVersionSupport>(CreateArguments(name, {}), supported);
    EXPECT_EQ(SaveObject(CreateFunction(name), Make<VersionedStream>(stored)), S_OK);
    EXPECT_EQ(SaveObject(CreateFunction(name), Make<VersionedStream>(stored - 1)), E_FAIL);
  }
  // The same interface with another identifier.
  ExpectSupportedFrom<IDocumentVersionSupportGEN>(Create<IUnknown>(CLSID_ArgumentArray), 4);
  ExpectSupportedFrom<IDocumentVersionSupportGEN>(Create<IUnknown>(CLSID_RasterFunctionTableName), 10);
}

}  // namespace
}  // namespace tovi::test
