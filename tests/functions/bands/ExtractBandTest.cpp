/*
 * Checks which bands ExtractBandFunction selects from its lists of indices, names and wavelengths,
 * and what it does when a band is missing. Most selections run on Sensor, whose bands can be told
 * apart by their pixel values, so that the spectrum of the output shows which bands were taken and
 * in which order. Other tests cover the arguments object, which turns texts and catalog fields
 * into these lists, the merging of nested extractions, and the service that reports wavelengths.
 */
#include "functions/bands/ExtractBandFunctionArguments.h"
#include "platform/toolkit/arguments/Chain.h"
#include "platform/toolkit/arguments/Template.h"
#include "platform/toolkit/kernels/Wavelengths.h"
#include "tests/Folders.h"
#include "tests/functions/bands/Bands.h"

namespace tovi::test {
namespace {

constexpr char extract[] = "ExtractBandFunction";

// The last band is panchromatic: its range includes those of the second and the third.
ComPtr<Raster> Sensor() {
  // The last band has no name, so a test can reach it only by its number, as Band_5.
  return Described(NumberedBands(5),
                   {{c_name_BandName, {u"Blue", u"Green", u"Red", u"NIR", {}}},
                    {c_name_WavelengthMin, {450.0, 530.0, 640.0, 850.0, 500.0}},
                    {c_name_WavelengthMax, {510.0, 590.0, 670.0, 880.0, 700.0}}},
                   {{c_name_SensorName, u"Camera"}});
}

// Returns the lists that select bands, without those that are not set.
Named Stored(IRasterFunctionArguments* arguments) {
  Named lists;
  for (const char16_t* name : {u"BandIDs", u"BandNames", u"BandWavelengths"})
    if (Variant value; arguments->GetValue(name, &value) == S_OK) lists.emplace_back(name, value);
  return lists;
}

// Method is 0 for names, 1 for wavelengths, and 2 for indices; 3 is unknown. By default, the first list that is given
// counts: names, indices, wavelengths. If MissingBandAction is 0, the default, the nearest band replaces a missing one,
// and the first band an unknown name.
TEST(ExtractBandTest, TakesTheListThatTheMethodPrefers) {
  // The three lists select different bands (2, 0, 0 or 3 or 1), so each result shows which list
  // was used. The lower-case "nir" must still match NIR. 560 nm lies in both the green and the
  // panchromatic range, and green is expected.
  const std::pair<const char16_t*, Variant> ids{u"BandIDs", Longs({2, 0, 0})}, names{u"BandNames", Texts({u"nir"})},
      wavelengths{u"BandWavelengths", Doubles({560})};
  // Numbers in a text count from 1, so "3 1" gives 2 and 0, while a list counts from 0 and is
  // clamped: 7 becomes 4 and -4 becomes 0. A preferred list that is absent gives way to the
  // indices, but method 0 ignores wavelengths, so all bands remain. "Thermal" becomes the first
  // band if another name matches; if no name does, the wavelengths are used.
  const std::pair<Named, Values> cases[] = {
      {{}, {0, 1, 2, 3, 4}},
      {{{u"BandIDs", Longs({})}, {u"MissingBandAction", 1}}, {0, 1, 2, 3, 4}},
      {{ids}, {2, 0, 0}},
      {{{u"BandIDs", u"3 1"}}, {2, 0}},
      {{{u"BandIDs", Longs({7, -4})}}, {4, 0}},
      {{ids, names, wavelengths}, {3}},
      {{ids, wavelengths}, {2, 0, 0}},
      {{wavelengths}, {1}},
      {{ids, names, wavelengths, {u"Method", 0}}, {3}},
      {{ids, wavelengths, {u"Method", 0}}, {2, 0, 0}},
      {{wavelengths, {u"Method", 0}}, {0, 1, 2, 3, 4}},
      {{ids, names, wavelengths, {u"Method", 1}}, {1}},
      {{ids, names, {u"Method", 1}}, {2, 0, 0}},
      {{ids, names, wavelengths, {u"Method", 2}}, {2, 0, 0}},
      {{ids, names, wavelengths, {u"Method", 3}}, {2, 0, 0}},
      {{{u"BandNames", Texts({u"Band_5", u"Thermal"})}}, {4, 0}},
      {{{u"BandNames", Texts({u"Thermal"})}, wavelengths}, {1}},
      // 0.66 is in micrometres. 690 nm is only in the range of the panchromatic band, although the centre of red is
      // nearer. 2200 nm is far from all bands.
      {{{u"BandWavelengths", Doubles({0.66, 690, 2200})}}, {2, 4, 3}},
      {{{u"BandWavelengths", Doubles({925})}, {u"MissingBandAction", 1}}, {3}},
  };
  for (const auto& [arguments, expected] : cases)
    EXPECT_EQ(SpectrumOf(Apply(extract, With(Sensor(), arguments))), expected);
}

TEST(ExtractBandTest, RefusesMissingBandsWhenAskedTo) {
  const std::pair<const char16_t*, Variant> fail{u"MissingBandAction", 1};
  // Having no list at all is refused here, whereas an empty BandIDs list with the same action
  // selects all bands in the test above.
  ExpectRefusal(extract, With(Sensor(), {fail}), E_BAND_MISSING, "BandIDs");
  // With five bands, 5 is the first index past the end. Wrong indices are reported against Raster,
  // but unknown names and wavelengths against their own list.
  ExpectRefusal(extract, With(Sensor(), {fail, {u"BandIDs", Longs({5})}}), E_BAND_INDEX, "Raster");
  // Action 2 refuses as well, here for an index below the range.
  ExpectRefusal(extract, With(Sensor(), {{u"MissingBandAction", 2}, {u"BandIDs", Longs({-1})}}), E_BAND_INDEX,
                "Raster");
  ExpectRefusal(extract, With(Sensor(), {fail, {u"BandNames", Texts({u"Thermal"})}}), E_BAND_MISSING, "BandNames");
  // Together with the accepted 925 in the test above, this fixes the tolerance to the nanometre:
  // 45 nm beyond the upper end of NIR, 880, still counts, and 46 nm does not.
  ExpectRefusal(extract, With(Sensor(), {fail, {u"BandWavelengths", Doubles({926})}}), E_BAND_MISSING,
                "BandWavelengths");
}

TEST(ExtractBandTest, BandsKeepTheirPixelsAndProperties) {
  const auto input = MakeRandomRasterWithHoles(4, rstS16);
  // A band may be chosen more than once, and the output then has it at each of those positions.
  const auto output = Apply(extract, With(input, {{u"BandIDs", Longs({3, 1, 1})}}));
  ExpectConsistentReads(output);
  EXPECT_EQ(output->view.pixelType, rstS16);
  ExpectValues(Read(output, 0), Read(input, 3));
  ExpectValues(Read(output, 2), Read(input, 1));

  const auto two = Apply(extract, With(Sensor(), {{u"BandIDs", Longs({3, 0})}}));
  EXPECT_EQ(To<String>(two->BandProperty(c_name_BandName, 0)), u"NIR");
  // Properties of a band move with it: the second output band is input band 0, whose range starts
  // at 450. Properties of the whole raster stay, except that BAND_COUNT follows the selection.
  EXPECT_EQ(To<double>(two->BandProperty(c_name_WavelengthMin, 1)), 450);
  EXPECT_EQ(To<String>(two->Property(c_name_SensorName)), u"Camera");
  EXPECT_EQ(To<std::int32_t>(two->Property(u"BAND_COUNT")), 2);
}

// Records which of its bands were read.
class WatchedDataset final : public NativeRasterDataset {
 public:
  explicit WatchedDataset(std::int32_t bands) {
    m_about.extent = {0, 0, 8, 8};
    // The grid has 8 columns and 8 rows over an extent of 8 by 8, so the cells have size 1.
    m_about.native = {m_about.extent, 8, 8, nullptr};
    m_about.transform = MakeIdentityTransform(/*reference=*/nullptr);
    m_about.bandCount = bands;
    m_about.pixelType = rstU8;
  }
  HRESULT ReadNative(const NativeWindow&, std::span<const std::int32_t> bands, PixelBlock& block) const override {
    // The bands are appended in the order of the request, and repeated requests add them again, so
    // a test sees both the order and the number of reads.
    read.insert(read.end(), bands.begin(), bands.end());
    block.Clear();
    return S_OK;
  }

  // ReadNative is const but has to record, hence mutable. Tests clear the list between reads.
  mutable std::vector<std::int32_t> read;
};

TEST(ExtractBandTest, ReadsOnlyTheChosenBands) {
  const auto dataset = Make<WatchedDataset>(200);
  // The identity function in between checks that the selection is also passed down through another
  // function, so that the other 197 bands are not read.
  const auto below = Apply("IdentityFunction", With(dataset->FullRaster()));
  const auto three = Apply(extract, With(below, {{u"BandIDs", Longs({150, 7, 42})}}));
  Read(three);
  EXPECT_EQ(dataset->read, (std::vector{150, 7, 42}));
  dataset->read.clear();
  // Index 2 counts within the three bands already chosen, {150, 7, 42}, so only band 42 of the
  // dataset may be read.
  Read(Apply(extract, With(three, {{u"BandIDs", Longs({2})}})));
  EXPECT_EQ(dataset->read, std::vector{42});
}

TEST(ExtractBandTest, IsActiveWithNamesOrWavelengths) {
  const auto function = CreateFunction(extract);
  const auto function2 = function.Query<IRasterFunction2>();
  VARIANT_BOOL isActive = VARIANT_FALSE;
  // Before Bind the call fails but must still write true; the variable starts as false to show
  // this.
  EXPECT_EQ(function2->get_IsActive(&isActive), E_INVALIDARG);
  EXPECT_TRUE(isActive);
  const auto arguments = CreateArguments(extract, With(Sensor(), {{u"BandIDs", Longs({1})}}));
  for (const bool hasNames : {false, true}) {
    // The arguments object is changed and bound again. Even an empty list of names makes the
    // function active, while indices alone do not.
    if (hasNames) arguments->PutValue(u"BandNames", Texts({}));
    ASSERT_EQ(function->Bind(arguments), S_OK);
    EXPECT_EQ(function2->get_IsActive(&isActive), S_OK);
    EXPECT_EQ(isActive, ToVariantBool(hasNames));
  }
}

TEST(ExtractBandTest, ASelectionAsTextReplacesAllLists) {
  struct Case {
    const char16_t *text, *list;
    std::vector<double> numbers;
  };
  // Small whole numbers are band numbers from 1 and are stored less one, so "99 100" gives 98 and
  // 99. 650 and 860, or fractions such as 0.66, are wavelengths and are stored as given, without a
  // change of unit. Other texts are names, for which NumbersOf gives an empty list.
  const Case cases[] = {{u" 1;3; 2", u"BandIDs", {0, 2, 1}},
                        {u"99 100", u"BandIDs", {98, 99}},
                        {u"650;860", u"BandWavelengths", {650, 860}},
                        {u"0.66 0.86", u"BandWavelengths", {0.66, 0.86}},
                        {u"Red; NIR", u"BandNames", {}}};
  const auto arguments = CreateArguments(extract, {});
  const auto typed = arguments.Query<IExtractBandFunctionArguments>();
  // The same arguments are used for all cases, so a size of 1 also proves that the list of the
  // previous case is gone.
  for (const Case& c : cases) {
    ASSERT_EQ(typed->put_BandSelection(c.text), S_OK);
    const Named stored = Stored(arguments);
    ASSERT_EQ(stored.size(), 1u);
    EXPECT_EQ(TextView(stored[0].first), c.list);
    EXPECT_EQ(NumbersOf(stored[0].second), c.numbers);
  }
  // An empty text changes nothing: the names of the last case are still there.
  EXPECT_EQ(typed->put_BandSelection(u""), S_FALSE);
  EXPECT_EQ(TextsOf(Stored(arguments).at(0).second), (std::vector<String>{u"Red", u"NIR"}));
  // A negative number, separators alone, and a mixture of numbers and names are refused.
  for (const char16_t* wrong : {u"-1", u" ; ", u"1 Red"}) EXPECT_EQ(typed->put_BandSelection(wrong), E_INVALIDARG);

  const auto variable = Create<IRasterFunctionVariable>(CLSID_RasterFunctionVariable);
  arguments->PutValue(u"BandIDs", Variant(variable));
  ASSERT_EQ(typed->put_BandSelection(u"4"), S_OK);
  // The selection goes into the variable that BandIDs holds, so 4 is found there as index 3.
  EXPECT_EQ(NumbersOf(Dereference(Variant(variable))), std::vector<double>{3});
}

// Texts and single numbers in a field of a catalog count bands from 1. Lists contain indices from 0.
TEST(ExtractBandTest, ReadsBandNumbersFromCatalogs) {
  const std::pair<Variant, std::vector<double>> cases[] = {{u"3 2", {2, 1}}, {4, {3}}, {Longs({3, 2}), {3, 2}}};
  for (const auto& [given, expected] : cases) {
    const auto ids = Create<IRasterFunctionVariable>(CLSID_RasterFunctionVariable);
    const auto unfilled = Create<IRasterFunctionVariable>(CLSID_RasterFunctionVariable);
    ids->put_Name(u"Bands");
    const auto properties = MakePropertySet();
    properties->SetProperty(u"Bands", given);
    // The variable for the names has no name and no value. It must not be stored as a list, or the
    // target would have two.
    const auto source = CreateArguments(extract, {{u"BandIDs", ids}, {u"BandNames", unfilled}});
    // The wavelengths set beforehand must disappear once the update brings in indices.
    const auto target = CreateArguments(extract, {{u"BandWavelengths", Doubles({500})}});
    ASSERT_EQ(target.Query<IRasterFunctionArguments2>()->Update(/*row=*/nullptr, properties, source), S_OK);
    const Named stored = Stored(target);
    ASSERT_EQ(stored.size(), 1u);
    EXPECT_EQ(NumbersOf(stored[0].second), expected);
  }
  const auto bare = CreateArguments(extract, {}).Query<IRasterFunctionArguments2>();
  // With neither a row nor properties there is nothing to fill variables from, and the update
  // fails.
  EXPECT_EQ(bare->Update(/*row=*/nullptr, /*properties=*/nullptr, CreateArguments(extract, {})), E_FAIL);
}

using SimplifyTest = FolderTest;

TEST_F(SimplifyTest, MergesExtractionsByIndex) {
  const Variant file = Store(u"four.tif", {.columns = 1, .rows = 1, .type = rstU8, .bands = {{0}, {1}, {2}, {3}}});
  const auto ids = [](const std::vector<std::int32_t>& list) { return Named{{u"BandIDs", Longs(list)}}; };
  struct Case {
    std::vector<Named> steps;  // the innermost function first
    std::size_t functionsLeft;
    Values bands;
  };
  // Indices are clamped against the bands of their own step before they are combined. In the first
  // case, 5 becomes 2, the last of {3, 1, 0}, so {2, 0, 5} gives 0, 3, 0. An empty list or a list
  // of names prevents merging, and so both functions stay.
  const Case cases[] = {
      {{ids({3, 1, 0}), ids({2, 0, 5})}, 1, {0, 3, 0}},
      {{ids({3, 1}), ids({7})}, 1, {1}},
      {{ids({3, 1, 0}), ids({1, -1}), ids({1, 1, 0})}, 1, {3, 3, 1}},
      {{ids({9, 1}), {{u"BandIDs", Longs({0})}, {u"MissingBandAction", 1}}}, 1, {3}},
      {{ids({3, 1})}, 1, {3, 1}},
      {{ids({3, 1}), ids({})}, 2, {3, 1}},
      {{{{u"BandIDs", Longs({0})}, {u"BandNames", Texts({u"Band_3"})}}, ids({0})}, 2, {2}},
  };
  for (const Case& c : cases) {
    Variant input = file;
    ComPtr<BasicRasterDataset> chain;
    // The step is copied because its input is added to it: the file for the first step, and the
    // output of the previous one after that.
    for (Named step : c.steps) {
      step.emplace_back(u"Raster", input);
      chain = Chain(extract, step);
      input = ValueOf(chain->FullRaster());
    }
    EXPECT_EQ(SpectrumOf(chain->FullRaster()), c.bands);
    // Simplify returns S_OK only if it removed a function. The bands are compared before and after
    // it, since merging must not change the result.
    EXPECT_EQ(chain.Query<IFunctionRasterDataset>()->Simplify(), c.functionsLeft < c.steps.size() ? S_OK : S_FALSE);
    ComPtr<IArray> functions;
    FindMemberFunctionsByName(chain->Identity(), u"Extract Band Function", &functions);
    EXPECT_EQ(ElementsOf(functions).size(), c.functionsLeft);
    EXPECT_EQ(SpectrumOf(chain->FullRaster()), c.bands);
  }
}

TEST(WavelengthServiceTest, ReturnsOnlyListsWithAValueForEachBand) {
  const auto service = Create<IRasterWavelengths>(CLSID_RasterWavelengths);
  // One centre for five bands is incomplete, so the service must leave out the centres but still
  // return the ranges.
  const auto input = Described(Sensor(), {{c_name_Wavelength, {480.0}}});
  BString sensor;
  ComPtr<IDoubleArray> minimums, maximums, centres;
  std::int32_t unit = 0;
  ASSERT_EQ(service->QueryWavelengths(input, &sensor, &minimums, &maximums, &centres, &unit), S_OK);
  EXPECT_EQ(sensor.Text(), u"Camera");
  EXPECT_EQ(ElementsOf(minimums), (std::vector<double>{450, 530, 640, 850, 500}));
  EXPECT_EQ(ElementsOf(maximums), (std::vector<double>{510, 590, 670, 880, 700}));
  EXPECT_FALSE(centres);
  EXPECT_EQ(unit, 1) << "nanometres";
  // Without any wavelengths the query fails.
  EXPECT_EQ(service->QueryWavelengths(NumberedBands(2), &sensor, &minimums, &maximums, &centres, &unit), E_FAIL);
}

}  // namespace
}  // namespace tovi::test
