// Expected values are computed by hand; tests/render/stretch.py compares with GDAL and numpy.
#include "functions/display/StretchFunctionArguments.h"
#include "platform/names/BandMeaning.h"
#include "tests/Cubes.h"
#include "tests/Folders.h"
#include "tests/VersionedStream.h"
#include "tests/functions/display/OneRow.h"

namespace tovi::test::one_row {
namespace {

// The tests pass this name to the helpers that create the function or its arguments, so both are
// made for the same function.
constexpr char stretch[] = "StretchFunction";

// Types are 3 (standard deviations), 5 (minimum to maximum), 6 (percent clip) and 9 (sigmoid).
Named Type(std::int32_t type, const Named& more = {}) { return With({{u"StretchType", type}}, more); }
// Gamma values count only together with UseGamma; a row of MapsValues passes Gamma alone and
// expects 64, the value without gamma.
Named Gammas(const std::vector<double>& gammas) { return {{u"UseGamma", true}, {u"Gamma", Numbers(gammas)}}; }
// With this flag the function derives its range from the pixels. A range given in Statistics still
// wins over it.
const Named estimated{{u"EstimateStatsHistogram", true}};

// Each row stretches one line of pixels. An input value v becomes (v - low) / (high - low) of the
// output range, which is 0 to 255 unless Min or Max is given, and values outside the input range
// are clamped. What differs between the rows is where low and high come from.
TEST(Stretch, MapsValues) {
  // Minimum to maximum gives 35 → 0.25 · 255 = 63.75, which is 64 in bytes. With 2.5 deviations
  // the range is 50 ± 25, so 35 → 10 / 50 · 255 = 51. Five deviations would start at 0, but the
  // range is cut at the minimum: 10 to 100, with 55 in the middle.
  const Named tens{{u"Statistics", Range(10, 110, 50, 10)}};  // minimum, maximum, mean, standard deviation
  // Of 100 pixels, one is 10, two are 11, three are 14, and the others are in between.
  const Named clipped{
      {u"Histograms", MakeHistogram({10, 15, {1, 2, 50, 44, 3}})}, {u"MinPercent", 1}, {u"MaxPercent", 3}};
  // A hole in the input must be a hole in the output. In the rows with the clipped histogram, 1 %
  // removes the one pixel of 10 and 3 % the three of 14, so the range is 11 to 13 and 12 is its
  // middle, 127.5, rounded up to 128. Gamma is the exponent 1 / gamma on the scaled value: gamma 2
  // turns 0.25 into 0.5, and gamma 0.5 turns it into 1 / 16. Without a stretch, 51 is 0.2 of a
  // byte's range, and 0.2² · 255 is about 10.
  const struct {
    const char* what;
    rstPixelType type;
    Values input;
    Named arguments;
    Values expected;
  } cases[] = {
      {"no stretch", rstS16, {-5, 300, hole}, tens, {-5, 300, hole}},
      {"minimum to maximum", rstU8, {0, 10, 35, 60, 110, 200, hole}, Type(5, tens), {0, 0, 64, 128, 255, 255, hole}},
      {"an unknown type is minimum to maximum", rstU8, {35}, Type(77, tens), {64}},
      {"floats are not rounded", rstF32, {35}, Type(5, tens), {63.75}},
      {"an inverted output", rstU8, {10, 110}, Type(5, With(tens, {{u"Min", 200}, {u"Max", 100}})), {200, 100}},
      {"2.5 deviations", rstU8, {25, 35, 75}, Type(3, tens), {0, 51, 255}},
      {"deviations end at the minimum",
       rstU8,
       {10, 55, 100},
       Type(3, With(tens, {{u"NumberOfStandardDeviations", 5}})),
       {0, 128, 255}},
      {"a deviation of 0: minimum to maximum", rstU8, {35}, Type(3, {{u"Statistics", Range(10, 110, 50, 0)}}), {64}},
      {"a mean outside the range: minimum to maximum",
       rstU8,
       {35},
       Type(3, {{u"Statistics", Range(10, 110, 5, 1)}}),
       {64}},
      {"percent clip", rstU8, {10, 11, 12, 13, 14}, Type(6, clipped), {0, 0, 128, 255, 255}},
      {"type 4 is percent clip", rstU8, {11, 12, 13}, Type(4, clipped), {0, 128, 255}},
      {"percent clip without a histogram", rstU8, {35}, Type(6, tens), {64}},
      {"an empty range is a step", rstU8, {6, 7, 8}, Type(5, {{u"Statistics", Range(7, 7)}}), {0, 255, 255}},
      {"infinities do not count", rstF32, {2, 3, 6, INFINITY, -INFINITY}, Type(5), {0, 63.75, 255, 255, 0}},
      {"floats without statistics are sampled", rstF32, {2, 3, 6}, Type(5), {0, 63.75, 255}},
      {"whole numbers without statistics are sampled", rstU16, {2, 3, 6, hole}, Type(5), {0, 64, 255, hole}},
      {"bytes without statistics are sampled", rstU8, {2, 3, 6}, Type(5), {0, 64, 255}},
      // The mean is 110, and the standard deviation 20.
      {"bytes are sampled for their deviation",
       rstU8,
       {100, 100, 100, 100, 150},
       Type(3, {{u"NumberOfStandardDeviations", 1}}),
       {0, 0, 0, 0, 255}},
      {"given statistics need no estimate", rstU8, {35, 60}, Type(5, With(tens, estimated)), {64, 128}},
      {"gamma", rstU8, {0, 10, 35, 110, 111}, Type(5, With(tens, Gammas({2}))), {0, 0, 128, 255, 255}},
      {"gamma of floats", rstF64, {35}, Type(5, With(tens, Gammas({0.5}))), {255.0 / 16}},
      {"gamma that is not used", rstU8, {35}, Type(5, With(tens, {{u"Gamma", Numbers({2})}})), {64}},
      {"gamma without a stretch", rstU8, {51}, Gammas({0.5, 2}), {10}},
      {"gammas without a stretch have no effect if one of them is 1", rstU8, {51}, Gammas({0.5, 1}), {51}},
      {"a computed gamma brings the mean to the middle",
       rstF64,
       {0, 0, 0, 25, 100},
       Type(5, {{u"UseGamma", true}, {u"ComputeGamma", true}}),
       {0, 0, 0, 127.5, 255}},
      // (σ(-1) - σ(-2)) / (σ(2) - σ(-2)) = 0.1966, and with strength 4 (σ(-2) - σ(-4)) / (σ(4) - σ(-4)) = 0.1050
      {"sigmoid", rstU8, {0, 25, 50, 100, 250}, Type(9, {{u"Max", 100}}), {0, 20, 50, 100, 100}},
      {"a stronger sigmoid", rstU8, {25}, Type(9, {{u"Max", 100}, {u"SigmoidStrengthLevel", 4}}), {10}},
      // The range is 1000 to 1100, and only the highest value is clipped.
      {"a sigmoid of more than bytes",
       rstU16,
       {1000, 1025, 1050, 1100, 9000},
       Type(9, {{u"Max", 100}, {u"MinPercent", 0}, {u"MaxPercent", 20}}),
       {0, 20, 50, 100, 100}},
  };
  // The trace names the row in each failure, which is needed because the rows share the same
  // checks.
  for (const auto& c : cases) {
    SCOPED_TRACE(c.what);
    const auto output = Apply(stretch, On(Line(c.type, {c.input}), c.arguments));
    ExpectConsistentReads(output);
    // The tolerance matters for floating-point output, where powers may be inexact in the last
    // digits; in integer rows a difference of 1 still fails.
    ExpectValues(Read(output), c.expected, 1e-9);
  }
}

// The output type depends on the input type as well as on the range: 0 to 255 stays in bytes for
// byte input but needs 16 bits for signed bytes. A range that starts at -1 needs a signed type,
// and since signed bytes end at 127, a high of 255 leads to 16 bits.
TEST(Stretch, ChoosesTheFirstTypeThatHoldsItsRange) {
  const struct {
    rstPixelType input;
    double low, high;
    rstPixelType output;
  } cases[] = {{rstU8, 0, 255, rstU8},  {rstU8, 0, 1000, rstU16}, {rstU8, -1, 255, rstS16},
               {rstS8, 0, 255, rstU16}, {rstU4, 0, 255, rstU8},   {rstF32, 0, 1, rstF32}};
  for (const auto& c : cases) {
    const auto output = Apply(stretch, On(Line(c.input, {{1}}), Type(5, {{u"Min", c.low}, {u"Max", c.high}})));
    EXPECT_EQ(output->view.pixelType, c.output) << c.low << " to " << c.high;
    // The statistics of the output are the range asked for in Min and Max, although the raster
    // holds a single pixel.
    EXPECT_EQ(StatisticsOf(output).minimum, c.low);
    EXPECT_EQ(StatisticsOf(output).maximum, c.high);
  }
}

// Statistics are given for two of three bands. The first band maps 50 of 250 to 51, while the
// third takes over the range 0 to 50 of the second, so that the same 50 becomes 255. This holds
// for statistics in the arguments; a band that lacks them in the dataset is sampled instead, as
// the next test shows.
TEST(Stretch, ABandWithoutStatisticsRepeatsTheRangeBefore) {
  const auto output = Apply(
      stretch, On(Line(rstU8, {{50}, {50}, {50}}), Type(5, {{u"Statistics", Objects({Range(0, 250), Range(0, 50)})}})));
  ExpectConsistentReads(output);
  ExpectValues(Read(output, 0), {51});
  ExpectValues(Read(output, 2), {255});
}

// Files often have statistics but no histogram, and composites have statistics for only some of their bands.
TEST(Stretch, SamplesBandsWithoutStatistics) {
  // In a line of ten pixels, 10 % is exactly one pixel at either end.
  const Named clip = Type(6, {{u"MinPercent", 10}, {u"MaxPercent", 10}});
  // Clipping removes the 0 and the 250, which leaves the range 20 to 40, with 30 in its middle.
  // The stored range of 0 to 250 would give 31 for 30, so these values show that a histogram was
  // really sampled.
  const Values strays{0, 20, 20, 20, 30, 30, 40, 40, 40, 250}, clipped{0, 0, 0, 0, 128, 128, 255, 255, 255, 255};
  // The first slice has nine zeros. In a histogram of both slices ten of 20 pixels would be 0, the
  // range would still start at 0 after clipping, and 20 would no longer become 0.
  const auto cube = MakeCube({Line(rstU8, {{0, 0, 0, 0, 0, 0, 0, 0, 0, 250}}), Line(rstU8, {strays})});
  const struct {
    const char* what;
    ComPtr<Raster> input;
    Named arguments;
    Values expected;
  } cases[] = {
      {"a histogram of bytes", Line(rstU8, {strays}), clip, clipped},
      {"a histogram of wider integers", Line(rstU16, {strays}), clip, clipped},
      {"a histogram of a slice", At(cube, u"StdTime", 2), clip, clipped},
      {"a histogram, as asked for", Line(rstU8, {strays}), With(clip, estimated), clipped},
      {"a finer histogram than the stored one", Line(rstU16, {strays}), clip, clipped},
      {"statistics of the second band", Line(rstF32, {{2, 3, 6}, {20, 30, 60}}), Type(5), {0, 63.75, 255}},
  };
  for (const auto& c : cases) {
    SCOPED_TRACE(c.what);
    const auto input = Apply("IdentityFunction", On(c.input));
    // Only the first band gets statistics, and it gets no histogram. Percent clip must therefore
    // sample, and so must the second band of the last row, where 30 in the range 20 to 60 becomes
    // 63.75.
    ASSERT_EQ(input->view.Dataset()->PutStatistics(0, ObjectOf<IRasterStatistics>(Range(0, 250, 30, 70))), S_OK);
    const auto output = Apply(stretch, On(input, c.arguments));
    // Reading the last band checks the only band of most rows and the second band of the last row.
    ExpectValues(Read(output, output->BandCount() - 1), c.expected);
  }
}

// The lowest pixel is stretched to 0, which may be the very value that marks holes in the input.
// It must then still be read as a value, and the hole as a hole.
TEST(Stretch, NoStretchedValueIsTakenForNoData) {
  // The estimated range is 1 to 65535, because the third pixel is no data and does not count.
  const auto stretched = [](double noData, rstPixelType outputType, double high) {
    const auto input = Line(rstU16, {{1, 65535, noData}});
    input->view.noData = noData;
    const auto function = CreateFunction(stretch);
    // The type must be set before the function is bound in Output; rstUnknown leaves the choice to
    // the function.
    function->put_PixelType(outputType);
    return Output(function, CreateArguments(stretch, On(input, Type(5, With(estimated, {{u"Max", high}})))));
  };
  ExpectValues(Read(stretched(0, rstUnknown, 255)), {0, 255, hole});
  // The mark 300 lies outside the output range 0 to 255, so no stretched value can equal it and it
  // may stay.
  EXPECT_EQ(To<double>(stretched(300, rstUnknown, 255)->view.noData), 300);
  // A byte cannot hold 300, so the hole must survive without that mark.
  ExpectValues(Read(stretched(300, rstU8, 255)), {0, 255, hole});
  // Here 300 is a possible result of the stretch, and the output is then scaled to bytes, which
  // turns 65535 into 255.
  ExpectValues(Read(stretched(300, rstU8, 65535)), {0, 255, hole});
}

// The alpha band is not stretched like the colours, or transparent parts of a picture would change
// their opacity. It is only rescaled to the full range of the output type.
TEST(Stretch, APictureKeepsItsOpacity) {
  const std::vector<const char16_t*> colours{u"Red", u"Green", u"Blue", u"Alpha"};
  // The band properties are set on the dataset of this identity function, which the stretch then
  // has as its input.
  const auto picture = Apply("IdentityFunction", On(Line(rstU8, {{0, 50}, {0, 50}, {0, 50}, {51, 255}})));
  for (std::int32_t band = 0; band < 4; ++band)
    picture->view.Dataset()->SetBandProperty(c_name_ColorInterpretation, band,
                                             Variant(colours[static_cast<std::size_t>(band)]));
  for (const double high : {255, 1000}) {  // the second value needs 16-bit pixels
    const auto output = Apply(stretch, On(picture, Type(5, {{u"Max", high}})));
    ExpectConsistentReads(output);
    ExpectValues(Read(output, 0), {0, high});
    // In 16 bits full opacity is 65535 = 255 · 257, so 51 becomes 51 · 257 = 13107, whatever Max
    // is.
    ExpectValues(Read(output, 3), high == 255 ? Values{51, 255} : Values{13107, 65535});
    EXPECT_EQ(To<String>(output->BandProperty(c_name_ColorInterpretation, 3)), u"Alpha");
  }
  // The brightness function has to leave opacity alone too: an offset applied to all bands would
  // change the 51.
  const auto brighter = Apply("ContrastBrightnessFunction", On(picture, {{u"BrightnessOffset", 20}}));
  ExpectValues(Read(brighter, 3), {51, 255});
}

// The stretch maps 0 to 65535 onto itself, so the change comes from the requested type alone.
// Values are divided by 257 and not cut off at 255: 25700 / 257 = 100.
TEST(Stretch, SixteenBitsAreScaledToABlockOfBytes) {
  const auto output = Apply(stretch, On(Line(rstU16, {{0, 25700, 65535}}), Type(5, {{u"Max", 65535}})));
  ExpectValues(Read(ComputedInType(output, rstU8)), {0, 100, 255});
}

// With this adjustment each block has a range of its own. The first is 1 to 5, where 2 becomes
// 63.75, and the second 100 to 300, where 200 is the middle. The check of consistent reads must be
// told that blocks matter, since differing results are intended here.
TEST(Stretch, AdaptsToEachBlock) {
  const Named dynamic{{u"DRA", true}};  // dynamic range adjustment
  const auto output = Apply(stretch, On(Line(rstU16, {{1, 2, 5, 100, 300, 200}}), Type(5, dynamic)));
  ExpectValues(Read(output, /*band=*/0, /*blockSize=*/3), {0, 64, 255, 0, 255, 128});
  ExpectConsistentReads(Apply(stretch, On(MakeRandomRasterWithHoles(3), Type(6, dynamic))), Blocks::Matter);
}

class StretchFilesTest : public FolderTest {};

// The result must not depend on the blocks in which a file is written.
TEST_F(StretchFilesTest, AdaptsToTheWholeWindowThatIsWritten) {
  // The ramp has ten input steps for each output step, so over the whole raster a value v becomes
  // v / 10.
  Values ramp;
  for (int value = 0; value <= 2550; ++value) ramp.emplace_back(value);
  for (const std::int32_t type : {5, 6}) {  // no pixel is clipped
    const Named whole{{u"DRA", true}, {u"MinPercent", 0}, {u"MaxPercent", 0}};
    const auto output = Apply(stretch, On(Line(rstU16, {ramp}), Type(type, whole)));
    // An empty window stands for the whole raster. The file is opened again after saving, so the
    // check covers what was written.
    const auto write = [&](const PixelWindow& window) {
      EXPECT_EQ(SaveRaster(*output, PathOf(u"out.tif"), {.window = window}), S_OK);
      return Read(Open(u"out.tif")->FullRaster());
    };
    // The part covers the values 1020 to 1030. Its range is taken from the window alone, so its
    // ends become 0 and 255; in the whole raster the same pixels are 102 and 103.
    const Values all = write({}), part = write({.column = 1020, .row = 0, .width = 11, .height = 1});
    for (const std::size_t column : {0U, 1020U, 1030U, 2550U})
      EXPECT_NEAR(*all[column], static_cast<double>(column) / 10, 0.5) << type;
    EXPECT_EQ(part[0], 0) << type;
    EXPECT_EQ(part[10], 255) << type;
  }
}

// Statistics and histogram of the output are derived from those given for the input. The raster's
// single pixel plays no part, as the pixel count of 4 shows.
TEST(Stretch, DescribesTheStretchedValues) {
  // The centres 0.5 … 3.5 become 0, 85, 170, 255.
  const Named given{{u"Statistics", Range(0.5, 3.5)}, {u"Histograms", MakeHistogram({0, 4, {2, 0, 1, 1}})}};
  const auto output = Apply(stretch, On(Line(rstU8, {{1}}), Type(5, given)));
  const BandStatistics statistics = StatisticsOf(output);
  // The mean is (2 · 0 + 170 + 255) / 4.
  EXPECT_DOUBLE_EQ(statistics.mean, 106.25);
  // The squared differences from the mean add up to 48768.75. Divided by 3, one less than the
  // number of pixels, this is 16256.25, the square of 127.5.
  EXPECT_NEAR(statistics.standardDeviation, 127.5, 1e-9);
  EXPECT_EQ(statistics.median, 0);
  EXPECT_EQ(statistics.pixelCount, 4);
  const BandHistogram histogram = HistogramOf(output);
  ASSERT_EQ(histogram.counts.size(), 256u);
  // Each of the 256 bins is centred on a whole number, so the first starts half a step below 0 and
  // bin 170 counts the value 170.
  EXPECT_EQ(histogram.low, -0.5);
  EXPECT_EQ(histogram.counts[0], 2);
  EXPECT_EQ(histogram.counts[170], 1);
  EXPECT_EQ(histogram.counts[255], 1);

  // With Max equal to Min all four pixels fall on 0. The histogram must cope with a range of no
  // width and count them all in its first bin.
  const auto constant = Apply(stretch, On(Line(rstU16, {{1}}), Type(5, With(given, {{u"Max", 0}}))));
  ASSERT_EQ(HistogramOf(constant).counts.size(), 2048u);  // because the input has 16 bits
  EXPECT_EQ(HistogramOf(constant).counts[0], 4);
}

// Functions often know only the possible range of their results. Mean and deviation are then computed from pixels.
TEST(Stretch, ComputesMissingDeviationsFromPixels) {
  // The inner stretch maps 0 to 1000 onto itself. It serves as an input whose statistics have a
  // range but no moments, which the next checks confirm before the outer stretch relies on it.
  const auto input = Apply(stretch, On(Line(rstF32, {{0, 0, 0, 500, 1000}}), Type(5, {{u"Max", 1000}})));
  EXPECT_EQ(StatisticsOf(input).maximum, 1000);
  EXPECT_FALSE(StatisticsOf(input).HasMoments());
  // The mean is 300, and the standard deviation 400.
  const auto output = Apply(stretch, On(input, Type(3, {{u"NumberOfStandardDeviation", 0.5}})));
  ExpectValues(Read(output), {0, 0, 0, 255, 255});
}

// An estimate is made when the function is bound, and it is saved with the function. A narrow
// range of 0 to 50 and a wide one of 0 to 250 tell which estimate is in use: 50 becomes 255 or 51.
TEST(Stretch, StoresItsEstimateUntilUpdate) {
  const auto narrow = CreateArguments(stretch, On(Line(rstU8, {{0, 50}}), Type(5, estimated)));
  const auto wide = CreateArguments(stretch, On(Line(rstU8, {{0, 50, 250}}), Type(5, estimated)));
  const auto function = CreateFunction(stretch);
  const auto first = Output(function, narrow);
  const auto loaded = Reloaded(function);  // before any read
  // The loaded function keeps the stored range 0 to 50, even though its new raster reaches 250.
  ExpectValues(Read(Output(loaded, wide)), {0, 255, 255});
  ASSERT_EQ(loaded->Update(), S_OK);
  // Update has discarded the estimate, so that the reloaded function makes a new one from the wide
  // raster.
  ExpectValues(Read(Output(Reloaded(loaded), wide)), {0, 51, 255});
  ExpectValues(Read(Output(function, wide)), {0, 51, 255});  // the second dataset uses a copy
  // Binding the function to another raster must not change the output that already exists.
  ExpectValues(Read(first), {0, 255});

  const auto old = Make<VersionedStream>(4);  // streams of this version contain no estimate
  const auto fromOld = CreateFunction(stretch);
  ASSERT_EQ(function.Query<IPersistStream>()->Save(old, /*clearDirty=*/false), S_OK);
  // Saving leaves the stream at its end, and loading must begin at its start.
  Rewind(old);
  ASSERT_EQ(fromOld.Query<IPersistStream>()->Load(old), S_OK);
  ExpectValues(Read(Output(fromOld, wide)), {0, 51, 255});
}

TEST(Stretch, EachSliceHasAnEstimateOfItsOwn) {
  const auto cube = MakeCube({Line(rstU8, {{0, 10, 50}}), Line(rstU8, {{100, 120, 200}})});
  const auto function = CreateFunction(stretch);
  const auto output = Output(function, CreateArguments(stretch, On(cube, Type(5, estimated))));
  // The second slice is read first, so an estimate kept from one slice for the other would show in
  // either order. Both slices have their second pixel at a fifth of their own range, which gives
  // 51.
  ExpectValues(Read(At(output, u"StdTime", 2)), {0, 51, 255});
  ExpectValues(Read(At(output, u"StdTime", 1)), {0, 51, 255});
  // The slices have different ranges, and no single histogram is reported for the whole output.
  EXPECT_TRUE(HistogramOf(output).counts.empty());
  // Estimates of single slices are not stored.
  const auto line = CreateArguments(stretch, On(Line(rstU8, {{0, 50, 250}}), Type(5, estimated)));
  ExpectValues(Read(Output(Reloaded(function), line)), {0, 51, 255});

  // Computed gammas are also made for each slice. The first has its mean in the middle and needs
  // no correction; the second has it at 25 %, needs gamma 2 and expects 127.5. With the first
  // slice's gamma, 25 would become 63.75.
  const auto bent =
      Apply(stretch, On(MakeCube({Line(rstF64, {{0, 50, 100, 50, 50}}), Line(rstF64, {{0, 0, 0, 25, 100}})}),
                        Type(5, {{u"UseGamma", true}, {u"ComputeGamma", true}})));
  ExpectValues(Read(At(bent, u"StdTime", 2)), {0, 0, 0, 127.5, 255}, 1e-9);
}

// The reloaded function brings its stored range of 0 to 50 to a raster that reaches 250. Updating
// the dataset, not the function directly, must also discard that estimate.
TEST(Stretch, EstimatesAgainWhenItsDatasetIsUpdated) {
  const auto function = CreateFunction(stretch);
  ASSERT_EQ(function->Bind(CreateArguments(stretch, On(Line(rstU8, {{0, 50}}), Type(5, estimated)))), S_OK);
  const auto changed = CreateArguments(stretch, On(Line(rstU8, {{0, 50, 250}}), Type(5, estimated)));
  const ComPtr<BasicRasterDataset> dataset = Output(Reloaded(function), changed)->view.Dataset();
  ExpectValues(Read(dataset->FullRaster()), {0, 255, 255});
  ASSERT_TRUE(Succeeded(dataset.Query<IFunctionRasterDataset2>()->Update()));
  ExpectValues(Read(dataset->FullRaster()), {0, 51, 255});
}

TEST(Stretch, WritesComputedGammasIntoItsArguments) {
  const auto input = Apply("IdentityFunction", On(Line(rstU8, {{0, 0, 0, 25, 100}})));
  // The mean must be known, because the gamma is computed from its place between minimum and
  // maximum.
  ASSERT_EQ(input->view.Dataset()->PutStatistics(0, ObjectOf<IRasterStatistics>(Range(0, 100, 25))), S_OK);
  const auto arguments = CreateArguments(stretch, On(input, Type(5, {{u"ComputeGamma", true}})));
  // The output itself is not needed: binding the function is what writes the gammas into the
  // arguments.
  Output(CreateFunction(stretch), arguments);
  ComPtr<IDoubleArray> gammas;
  arguments.Query<IStretchFunctionArguments>()->get_Gamma(&gammas);
  EXPECT_EQ(ElementsOf(gammas.Get()), std::vector{2.0});  // the mean, 25 %, becomes 0.25^(1 / 2) = 50 %
}

TEST(Stretch, IsActiveOnceItHasSomethingToDo) {
  const auto function = CreateFunction(stretch);
  const auto isActive = [&] {
    // The initial 5 is neither VARIANT_TRUE nor VARIANT_FALSE, so a call that leaves the flag
    // untouched fails the checks.
    VARIANT_BOOL flag = 5;
    function.Query<IRasterFunction2>()->get_IsActive(&flag);
    return flag;
  };
  EXPECT_EQ(isActive(), VARIANT_FALSE);
  // Being bound is not enough. Without a stretch type the function passes pixels through and stays
  // inactive.
  ASSERT_EQ(function->Bind(CreateArguments(stretch, On(Line(rstU8, {{1}})))), S_OK);
  EXPECT_EQ(isActive(), VARIANT_FALSE);
  ASSERT_EQ(function->Bind(CreateArguments(stretch, On(Line(rstU8, {{1}}), Type(5)))), S_OK);
  EXPECT_EQ(isActive(), VARIANT_TRUE);
}

// The last argument is the name of the argument at fault. Statistics must be records, so two bare
// numbers are refused.
TEST(Stretch, Refuses) {
  const auto input = Line(rstU8, {{1}});
  ExpectRefused(stretch, Type(5), "Raster");
  ExpectRefused(stretch, On(input, Type(9, {{u"Max", -1}})), "Max");
  ExpectRefused(stretch, On(input, Type(5, {{u"Statistics", Numbers({1, 2})}})), "Statistics");
}

// Arguments can be set by name or read from JSON, and both ways are checked, because they differ
// when both spellings are present: JSON then yields the value of the singular name, and setting by
// name that of the plural.
TEST(StretchArguments, AcceptTwoNamesForTheDeviationsAndSeveralFormsOfStatistics) {
  const auto deviations = [](const ComPtr<IStretchFunctionArguments>& arguments) {
    double count = 0;
    arguments->get_NumberOfStandardDeviations(&count);
    return count;
  };
  const auto json = [](const char16_t* text) { return FromJson<IStretchFunctionArguments>(stretch, text); };
  const auto named = [](const Named& values) {
    return CreateArguments(stretch, values).Query<IStretchFunctionArguments>();
  };
  // Without either name the count is 2.5, the default that the deviation rows of MapsValues use.
  EXPECT_EQ(deviations(json(u"{}")), 2.5);
  EXPECT_EQ(deviations(json(uR"({"NumberOfStandardDeviations": 3})")), 3);
  EXPECT_EQ(deviations(json(uR"({"NumberOfStandardDeviations": 3, "NumberOfStandardDeviation": 1})")), 1);
  EXPECT_EQ(deviations(named({{u"NumberOfStandardDeviations", 3}, {u"NumberOfStandardDeviation", 1}})), 3);

  ComPtr<IArray> list;
  // A single record is accepted in place of a list and returned as a list of one.
  EXPECT_EQ(named({{u"Statistics", Range(0, 1)}})->get_Statistics(&list), S_OK);
  EXPECT_EQ(ElementsOf(list.Get()).size(), 1u);
  EXPECT_EQ(json(uR"({"Statistics": [{"min": 0, "max": 1}, {"min": 2, "max": 3}]})")->get_Statistics(&list), S_OK);
  EXPECT_EQ(RecordOf(ElementsOf(list.Get()).at(1).Query<IRasterStatistics>().Get()).maximum, 3);
  // A list whose element is not a valid record is treated like one that was not given: the getter
  // returns S_FALSE.
  EXPECT_EQ(named({{u"Statistics", Objects({Numbers({1})})}})->get_Statistics(&list), S_FALSE);
  EXPECT_EQ(named({})->get_Histograms(&list), S_FALSE);
  // The getter has to clear the list when it has nothing to return, since earlier calls had filled
  // this variable.
  EXPECT_FALSE(list);
}

}  // namespace
}  // namespace tovi::test::one_row
