/*
 * Runs "ClassifyFunction" on rasters of one row and compares classes, scores and error texts with
 * expected values. TextOf turns a Definition into JSON around the raw bytes of its references,
 * Arguments adds the raster, and Apply or Bind hands both to the function. SAM, NS3, SID and
 * SIDSAM compare pixels with the reference spectra. MF, CEM and ACE take their weights and
 * background statistics from Targets instead, and use the references only for their class indices.
 */
#include "platform/host/documents/Array.h"
#include "platform/names/Names.h"
#include "tests/Support.h"
#include "tests/functions/classification/TrainedTrees.h"

namespace tovi::test {
namespace spectralClassifier {

// One row of the model's array. The index is a position in Classes, so 0 stands for the class with
// the value 5. The class value itself is refused, as the last test shows.
struct Reference {
  std::vector<double> spectrum;  // a value for each band
  double classIndex;
};

// The pointers are not owned, so the strings behind them must live until TextOf has run. Results
// in these tests are positions in Classes: 0 is Oak, 1 is Lake and 2 is OTHER.
struct Definition {
  const char* kind;
  std::vector<Reference> references;
  const char* thresholds = "[]";
  const char* classes = R"([{"ClassValue": 5, "ClassName": "Oak"}, {"ClassValue": 7, "ClassName": "Lake"},
                            {"ClassValue": 9, "ClassName": "OTHER"}])";
};

// Needs at least one reference, since the depth is divided by their number, and spectra of equal
// length, since nothing else separates the rows.
String TextOf(const Definition& definition) {
  std::vector<double> cells;
  for (const auto& [spectrum, classIndex] : definition.references) {
    cells.insert(cells.end(), spectrum.begin(), spectrum.end());
    cells.push_back(classIndex);
  }
  // The model is the plain memory of the doubles, row after row. The two references in axes give
  // 1, 0, 0, 0, 1, 1, which are 48 bytes.
  const std::string bytes(reinterpret_cast<const char*>(cells.data()), cells.size() * sizeof(double));
  // The depth counts the class index too: 6 cells for 2 references make a depth of 3 for two
  // bands.
  const std::size_t count = definition.references.size(), depth = cells.size() / count;
  // LeavesBadBandsOut searches this text for the number of bands, so a change of its spelling or
  // spacing breaks that test.
  return FromUtf8(std::string(R"({"FileVersion": 3, "Definitions": [{"RasterIsSegmented": false, "NumberBands": 2,)") +
                  R"("Classifier": ")" + definition.kind + R"(", "Classes": )" + definition.classes +
                  R"(, "Thresholds": )" + definition.thresholds + R"(, "BlockHeight": 1, "BlockWidth": )" +
                  std::to_string(count) + R"(, "BlockDepth": )" + std::to_string(depth) + ", " + MembersOfModel(bytes) +
                  "}]}");
}

// Makes one row of pixels with two bands.
Named Arguments(const Values& first, const Values& second, const Definition& definition, const Named& more = {}) {
  // The width comes from the first band alone, so both bands need the same number of values.
  const auto columns = static_cast<std::int32_t>(first.size());
  const auto raster = MakeRaster({.columns = columns, .rows = 1, .type = rstF64, .bands = {first, second}});
  Named arguments{{u"Raster", ValueOf(raster)}, {u"ClassifierDefinition", Variant(TextOf(definition))}};
  arguments.insert(arguments.end(), more.begin(), more.end());
  return arguments;
}

constexpr const char* function = "ClassifyFunction";
const Variant enabled(1);
// Two spectra at a right angle, for the classes 0 and 1.
const std::vector<Reference> axes{{{1, 0}, 0}, {{0, 1}, 1}};

// SAM scores are (cos + 1) / 2: 1 for the same direction, 0.5 at a right angle and 0.854 at 45°. A
// NaN is a value and scores 0, whereas a hole stays a hole.
TEST(SpectralClassifierTest, ScoresFollowTheirFormulas) {
  // NS3 scores are 1 / (1 + √(d² + (1 − cos)²)), where d² is the mean squared difference. (0, 1)
  // has d² = 1 and cos = 0, and (3, 0) has d² = 2 and cos = 1, so both reach √2.
  const double none = std::numeric_limits<double>::quiet_NaN(), root = std::sqrt(0.5);
  // The similarity of each pixel to (1, 0). SID first stretches spectra to the range from 0.0001 to 1.
  const std::tuple<const char*, Values, Values, Values> cases[] = {
      {"SAM", {3, 0, 2, -1, none, hole}, {0, 5, 2, -2, 0, 1}, {1, 0.5, (root + 1) / 2, 0, 0, hole}},
      {"NS3", {1, 0, 3, 0}, {0, 1, 0, 0}, {1, 1 / (1 + std::sqrt(2.0)), 1 / (1 + std::sqrt(2.0)), 0}},
      {"SID", {7, 1, 0}, {2, 1, 1}, {1, 1 / (1 + 0.9999 * std::log(1e4)), 1 / (1 + 2 * 0.9999 * std::log(1e4))}},
      {"SIDSAM", {7, 0}, {0, 0}, {1, 0}},
  };
  // For SID, (0, 1) becomes (0.0001, 1) against (1, 0.0001), and each band adds 0.9999 · ln 10⁴.
  // The flat pixel (1, 1) differs from the reference in one band, so it has this term once.
  for (const auto& [kind, first, second, expected] : cases) {
    const auto scores = Apply(function, Arguments(first, second, {kind, axes}, {{u"ComputeScores", enabled}}));
    SCOPED_TRACE(kind);
    ExpectValues(Read(scores), expected, 1e-7);
  }
  // Three classes are defined, but OTHER gets no band of scores. The bands carry the names of
  // their classes.
  const auto scores = Apply(function, Arguments({1}, {2}, {"SAM", axes}, {{u"ComputeScores", enabled}}));
  EXPECT_EQ(scores->BandCount(), 2);
  EXPECT_EQ(scores->view.pixelType, rstF32);
  EXPECT_EQ(To<String>(scores->BandProperty(c_name_BandName, 1)), u"Lake");
  EXPECT_EQ(To<String>(scores->Property(c_name_DataType)), u"Generic");
}

// Thresholds are angles in radians, one for each class except OTHER. With 0.1 and 1.5, the pixel
// (2, 1) is 0.464 from the first reference, which is too far, and 1.107 from the second, so it
// gets 1.
TEST(SpectralClassifierTest, GivesPixelsToTheNearestReferenceWithinItsThreshold) {
  const double rightAngle = std::acos(0.0);
  const auto classify = [](const Definition& definition, const Values& first, const Values& second) {
    return Read(Apply(function, Arguments(first, second, definition)));
  };
  // An angle equal to the threshold still matches. The number is written in full, because a
  // shortened one such as 1.57 is already below the right angle and excludes the pixel.
  const std::string exactly = "[" + ToUtf8(To<String>(Variant(rightAngle))) + "]";
  ExpectValues(classify({"SAM", axes}, {3, 1, 1, 0}, {1, 3, 1, 0}), {0, 1, 0, 0});
  ExpectValues(classify({"SAM", {axes[0]}, exactly.c_str()}, {0, 0}, {1, 0}), {0, 2});
  ExpectValues(classify({"SAM", {axes[0]}, "[1.57]"}, {0}, {1}), {2});
  // The nearest reference exceeds its threshold, but the other one does not. Pixels that match no reference are Other,
  // with the index 2.
  ExpectValues(classify({"SAM", axes, "[0.1, 1.5]"}, {9, 2, 1, 0}, {0.1, 1, 0, 0}), {0, 1, 0, 2});
  // SAM without thresholds gives the pixel (0, 0) to class 0, but SIDSAM finds no match for it.
  ExpectValues(classify({"SIDSAM", axes}, {3, 0}, {0, 0}), {0, 2});
  // Without the class Other, these pixels have no class.
  const char* const only = R"([{"ClassValue": 5}])";
  // (0, 1) is far from the only reference, but is accepted as there is no threshold. Only the
  // pixel of zeros remains without a match.
  ExpectValues(classify({"NS3", {axes[0]}, "[]", only}, {1, 0, 0}, {0, 1, 0}), {0, 0, hole});
  ExpectConsistentReads(Apply(function, {{u"Raster", ValueOf(MakeRandomRasterWithHoles(2))},
                                         {u"ClassifierDefinition", Variant(TextOf({"SIDSAM", axes}))}}));
}

Variant Numbers(const std::vector<double>& values) { return Variant(MakeDoubleArray(values)); }
Variant Flags(const std::vector<std::int32_t>& values) { return Variant(MakeLongArray(values)); }

// Arguments for three classes of two bands. Bands are valid for a class if their number in BandIsValid is above 0, so
// the second class has one valid band, and the third none. The weights of invalid bands, here 9, have no effect.
Named Targets(const std::vector<double>& weights, const std::vector<double>& covariance, const Named& more = {}) {
  // Weights and flags are listed class by class, two for each. BackgroundMean must stay the last
  // entry, because RefusesWhatDoesNotFit drops the last one to get incomplete statistics.
  Named arguments{{u"BandWeights", Numbers(weights)},
                  {u"BandIsValid", Flags({1, 1, 1, -1, 0, 0})},
                  {u"BackgroundCovariance", Numbers(covariance)},
                  {u"BackgroundMean", Numbers({2, 3})}};
  // These come last and may repeat a name from above: the tests of wrong sizes replace BandIsValid
  // and BackgroundMean this way.
  arguments.insert(arguments.end(), more.begin(), more.end());
  return arguments;
}

// Without the bad first band, the pixel matches the second reference.
TEST(SpectralClassifierTest, LeavesBadBandsOut) {
  constexpr std::int32_t byIndex = 0;
  const auto image = Apply("LabelBadBandsFunction",
                           {{u"Raster", ValueOf(MakeRaster({.columns = 1, .rows = 1, .bands = {{9}, {1}, {2}}}))},
                            {u"Method", byIndex},
                            {u"Bands", u"0"}});
  // With its first band, the pixel (9, 1, 2) would be closer to (9, 0, 0), with a cosine of 0.97
  // against 0.24.
  Definition three{"SAM", {{{9, 0, 0}, 0}, {{0, 1, 2}, 1}}};
  String text = TextOf(three);
  // The 16 is the length of the text that is replaced, including its quotes and the space.
  text.replace(text.find(u"\"NumberBands\": 2"), 16, u"\"NumberBands\": 3");
  const Named arguments{{u"Raster", ValueOf(image)}, {u"ClassifierDefinition", Variant(text)}};
  ExpectValues(Read(Apply(function, arguments)), {1});
}

TEST(SpectralClassifierTest, DetectsTargets) {
  // The references are in the order 1, 0, 2, but the first pair of weights belongs to class 0.
  const std::vector<Reference> references{{{0, 0}, 1}, {{0, 0}, 0}, {{0, 0}, 2}};  // the weights replace the spectra
  const double none = std::numeric_limits<double>::quiet_NaN(), infinite = std::numeric_limits<double>::infinity();
  const auto logistic = [](double t) { return 1 / (1 + std::exp(-t)); };
  struct Case {
    const char* kind;
    std::vector<double> weights, covariance;
    Values oak, lake;  // scores of the pixels (2, 3), (4, 2) and (NaN, infinity)
  };
  // MF is logistic(w·d / √(w·Σw)), where d is the pixel minus the mean. NaN and infinity count as
  // 0, so the third pixel has d = (−2, −3), and Oak gets −8 / √16 = −2. Lake uses its first band
  // alone: −6 / √36 = −1.
  const Case cases[] = {
      {"MF", {1, 2, 3, 9, 9, 9}, {4, 0, 0, 3}, {0.5, 0.5, logistic(-2)}, {0.5, logistic(1), logistic(-1)}},
      {"MF", {0, 0, none, 9, 9, 9}, {4, 0, 0, 3}, {0.5, 0.5, 0.5}, {0.5, 0.5, 0.5}},
      {"CEM", {1, 2, 0, 9, 9, 9}, {4, 0, 0, 3}, {0.5, 0.5, logistic(-8 / std::sqrt(80.0))}, {0, 0, 0}},
      // (w·d)²/(w·Σw · d·Σ⁻¹d): 0 for the mean itself, and 0 everywhere if there is no variance.
      {"ACE", {1, 2, 3, 9, 9, 9}, {4, 0, 0, 3}, {0, 0, 1}, {0, 1, 1}},
      {"ACE", {1, 0, 0, 9, 9, 9}, {1, 1, 1, 1}, {0, 1, 0.64}, {0, 0, 0}},
  };
  // CEM divides by √(w·Rw) with R = Σ + mean·meanᵀ, here √80. In the last case of ACE the
  // covariance has no inverse, and its pseudo-inverse has 1/4 everywhere: the third pixel gets 4 /
  // 6.25 = 0.64, and the second would get 16, which is limited to 1.
  for (const auto& [kind, weights, covariance, oak, lake] : cases) {
    const Named more = Targets(weights, covariance, {{u"ComputeScores", enabled}});
    const auto scores = Apply(function, Arguments({2, 4, none}, {3, 2, infinite}, {kind, references}, more));
    SCOPED_TRACE(kind);
    ExpectValues(Read(scores, 0), oak, 1e-7);
    ExpectValues(Read(scores, 1), lake, 1e-7);
  }
  // The pixel (9, 9) has w·d = 19 for Oak and −21 for Lake, and (0, 2) has −4 and 6, so the
  // classes are 0 and 1.
  const Named more = Targets({1, 2, -3, 9, 9, 9}, {4, 0, 0, 3});
  ExpectValues(Read(Apply(function, Arguments({9, 0}, {9, 2}, {"MF", references}, more))), {0, 1});
}

TEST(SpectralClassifierTest, TemplatesCanDescribeTargetsInJson) {
  constexpr GUID classifyArguments = "D0062AA2-D4CB-44A5-A46A-A52BF8D89363"_guid;
  const auto arguments = Create<IRasterFunctionArguments2>(classifyArguments);
  // The weights must arrive as doubles although the first is written as a whole number, and the
  // flags as 32-bit integers.
  const auto json = ParseJSONObject(u"{\"BandWeights\": [1, 2.5], \"BandIsValid\": [1, 0], \"ComputeScores\": 1}");
  ASSERT_EQ(arguments->FromJSON(json, /*mapper=*/nullptr), S_OK);
  const auto value = [&](const char16_t* name) {
    Variant found;
    arguments->GetValue(name, &found);
    return found;
  };
  EXPECT_EQ(NumbersOf(value(u"BandWeights")), (std::vector<double>{1, 2.5}));
  EXPECT_EQ(WholeNumbersOf(value(u"BandIsValid")), (std::vector<std::int32_t>{1, 0}));
  EXPECT_EQ(To<std::int32_t>(value(u"ComputeScores")), 1);
}

TEST(SpectralClassifierTest, RefusesWhatDoesNotFit) {
  // Six weights are three classes times two bands, and four covariances are two bands squared. The
  // cases below break one of these sizes at a time.
  const std::vector<double> weights{1, 2, 3, 4, 5, 6}, covariance{1, 0, 0, 1};
  const std::tuple<Definition, Named, const char16_t*> cases[] = {
      {{"SAM", axes, "[1, 1, 1]"}, {}, u"ClassifierDefinition: Each class"},
      {{"SAM", axes, "[1]", R"([{"ClassValue": 5}, {"ClassValue": 6}])"}, {}, u"ClassifierDefinition: Thresholds"},
      {{"SAM", {{{1, 2, 3}, 0}}}, {}, u"ClassifierDefinition"},
      // Class values instead of indices.
      {{"SAM", {{{1, 0}, 5}, {{0, 1}, 7}}}, {}, u"ClassifierDefinition: The model returns 5"},
      {{"MF", axes}, Targets({1, 2, 3, 4}, covariance), u"BandWeights"},
      {{"MF", axes}, Targets(weights, covariance, {{u"BandIsValid", Flags({1})}}), u"BandIsValid"},
      {{"MF", axes}, Targets(weights, {1, 0, 0}), u"BackgroundCovariance"},
      {{"MF", axes}, Targets(weights, covariance, {{u"BackgroundMean", Numbers({1})}}), u"BackgroundMean"},
  };
  for (const auto& [definition, more, message] : cases) {
    ComPtr<BasicRasterDataset> dataset;
    // Without this, the text of an earlier case could satisfy the search below.
    ClearErrors();
    EXPECT_TRUE(Failed(Bind(function, Arguments({1}, {2}, definition, more), dataset)));
    EXPECT_NE(ErrorText().find(message), String::npos) << ToUtf8(ErrorText());
  }

  // A detector with missing statistics can be bound, but finds nothing.
  const Named complete = Targets(weights, covariance), partly(complete.begin(), complete.end() - 1);
  std::vector<Reference> many(4, axes[0]);  // more than the three classes that have statistics
  for (const auto& [references, more] : {std::pair(axes, partly), std::pair(many, complete)})
    for (const char* kind : {"CEM", "ACE", "MF"})
      for (const std::int32_t scores : {0, 1}) {
        Named arguments = Arguments({1}, {2}, {kind, references}, more);
        arguments.emplace_back(u"ComputeScores", scores);
        // Binding must succeed, as Apply is used here, and the failure appears only when pixels
        // are read, with scores as well as with classes.
        EXPECT_EQ(Apply(function, arguments)->Read(0, 0, *PixelBlock::Create(1, 1, 1, rstF32)), E_FAIL) << kind;
      }
}

}  // namespace spectralClassifier
}  // namespace tovi::test
