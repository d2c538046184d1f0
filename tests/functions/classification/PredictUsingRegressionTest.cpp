// Regression with trained random forests.
#include "platform/host/documents/Json.h"
#include "platform/host/multidimensional/MultidimensionalInfo.h"
#include "platform/runtime/Files.h"
#include "tests/Cubes.h"
#include "tests/Folders.h"
#include "tests/functions/classification/TrainedTrees.h"

namespace tovi::test {
namespace {

constexpr const char* function = "PredictUsingRegressionFunction";

// Trains y = 3a - b / 2 with values between 0 and 100.
cv::Ptr<cv::ml::RTrees> TrainPlane() {
  // The answers are floating-point numbers, so OpenCV trains a regression and not a
  // classification.
  cv::Mat samples(400, 2, CV_32F), answers(400, 1, CV_32F);
  for (int i = 0; i < samples.rows; ++i) {
    // The samples form a grid of 20 × 20 points with steps of 5, from 0 to 95. Row 47 has a = 35
    // and b = 10, so its answer is 105 - 5 = 100.
    samples.at<float>(i, 0) = static_cast<float>(i % 20) * 5;
    samples.at<float>(i, 1) = static_cast<float>(i / 20) * 5;
    answers.at<float>(i) = 3 * samples.at<float>(i, 0) - samples.at<float>(i, 1) / 2;
  }
  return TrainTrees(samples, answers, /*trees=*/5);
}

String DefinitionOf(const cv::ml::RTrees& model, const std::string& more = "") {
  // The first entry has another classifier and no further members, so it has to be skipped to find
  // the forest. `more` is followed directly by the model and therefore has to end with a comma.
  return FromUtf8(R"({"FileVersion": 3, "Definitions": [{"Classifier": "SupportVector"}, {"Classifier": "RandomTrees",
      "NumberBands": 2, )" +
                  more + MembersOfModel(TextOfModel(model)) + "}]}");
}

ComPtr<IArray> ListOf(std::initializer_list<ComPtr<Raster>> rasters) {
  const auto list = Create<IArray>(CLSID_Array);
  // The order of the rasters matters, because it decides which variable of the model each band
  // becomes.
  for (const auto& raster : rasters) list->Add(static_cast<IRaster*>(raster));
  return list;
}

Values PredictWith(const cv::ml::RTrees& model, const Values& a, const Values& b) {
  Values expected;
  for (std::size_t i = 0; i < a.size(); ++i) {
    // This asks whether there is a value, not whether it is 0. A hole in one input is enough to
    // make the prediction a hole.
    if (!a[i] || !b[i]) {
      expected.push_back(hole);
      continue;
    }
    cv::Mat sample(1, 2, CV_32F);
    sample.at<float>(0) = static_cast<float>(*a[i]);
    sample.at<float>(1) = static_cast<float>(*b[i]);
    expected.push_back(model.predict(sample));
  }
  return expected;
}

TEST(PredictUsingRegression, GivesWhatTheTrainedModelPredicts) {
  const auto model = TrainPlane();
  // Different seeds and pixel types make sure that the two inputs cannot be mistaken for each
  // other.
  const auto a = MakeRandomRasterWithHoles(1, rstU8, /*seed=*/1), b = MakeRandomRasterWithHoles(1, rstF32, /*seed=*/2);
  const auto output =
      Apply(function, {{u"Rasters", ListOf({a, b})}, {u"RegressionDefinition", ParseJSONObject(DefinitionOf(*model))}});
  ExpectConsistentReads(output);
  EXPECT_EQ(output->view.pixelType, rstF32);
  ExpectValues(Read(output), PredictWith(*model, Read(a), Read(b)));
}

TEST(PredictUsingRegression, PredictsForEachTimeThatAllInputsHave) {
  const auto model = TrainPlane();
  const auto cube = MakeRandomCubeWithHoles(3);
  const auto elevation = MakeRandomRasterWithHoles(1, rstS16, /*seed=*/9);
  // The signatures are in the order of the rasters. The elevation has no variable and no times, so
  // its list is empty and the same pixels are used with each slice of the cube.
  const auto output =
      Apply(function, {{u"Rasters", ListOf({elevation, cube})},
                       {u"RegressionDefinition", ParseJSONObject(DefinitionOf(*model, R"("DimensionNameUsed": "StdTime",
          "VariableSignature": [{"Variables": []}, {"Variables": ["sst"]}], )"))}});
  ExpectConsistentReads(output);
  // The slices are accessed below, so the test has to end here if there are none.
  ASSERT_NE(output->Slices(), nullptr);
  EXPECT_NE(output->Slices()->cube.Find(u"Prediction"), nullptr);
  for (const double day : {1.0, 3.0})
    ExpectValues(Read(At(output, u"StdTime", day)),
                 PredictWith(*model, Read(elevation), Read(At(cube, u"StdTime", day))));
}

TEST(PredictUsingRegression, SaysWhatIsWrongWithItsInputs) {
  const auto model = TrainPlane();
  // Together these two have 1 + 3 = 4 bands, while the model needs 2. Two rasters with one band
  // each have the right number, so the cases that use them get as far as the other checks.
  const auto one = MakeRandomRasterWithHoles(), three = MakeRandomRasterWithHoles(3);
  const String plain = DefinitionOf(*model, R"("InRasterArrayStructureInfo": ["two bands"], )");
  // The length of this list is also the expected number of rasters. Plain rasters have no variable
  // called sst.
  const String named = DefinitionOf(*model, R"("VariableSignature": [{"Variables": ["sst"]}, {"Variables": []}], )");
  const struct {
    ComPtr<IArray> rasters;
    String definition;
    HRESULT result;
    const char* message;
  } cases[] = {
      {ListOf({one}), plain, E_INVALIDARG,
       "It is 1 but should be 2. The input raster array structure should be = \ntwo"},
      {ListOf({one, three}), plain, E_INVALIDARG, "Wrong total number of bands of input rasters. It is 4"},
      {ListOf({one, one}), named, E_INVALIDARG, "MultiDimensional Variable sst not found in input raster(s)."},
      {ListOf({one}), named, E_INVALIDARG, "Wrong number of input rasters. It is 1 but should be 2."},
      {ListOf({one, one}), u"{}", E_DEFINITION, "RegressionDefinition: FileVersion is missing."},
      {ListOf({one, one}), u"", E_NO_DEFINITION, "RegressionDefinitionFile"},
  };
  for (const auto& each : cases) {
    ComPtr<BasicRasterDataset> output;
    Named arguments{{u"Rasters", each.rasters}};
    // If the text gives no object, the argument is left out altogether. The message then has to
    // name RegressionDefinitionFile, the other way to pass a definition.
    if (const auto json = ParseJSONObject(each.definition)) arguments.push_back({u"RegressionDefinition", json});
    EXPECT_EQ(Bind(function, arguments, output), each.result) << each.message;
    EXPECT_NE(ErrorText().find(FromUtf8(each.message)), String::npos) << ToUtf8(ErrorText());
  }
}

class PredictUsingRegressionFiles : public FolderTest {};

// The text of the definition is stored in the arguments.
TEST_F(PredictUsingRegressionFiles, AreNotNeededByStoredArguments) {
  const String path = PathOf(u"model.json");
  const std::string text = ToUtf8(DefinitionOf(*TrainPlane()));
  ASSERT_EQ(WriteFile(path, text), S_OK);
  // Only the path is given here. The arguments have to be saved before the file is deleted,
  // because saving needs its text.
  const auto arguments = CreateArguments(function, {{u"RegressionDefinitionFile", path}});
  const auto stream = CreateMemoryStream();
  ASSERT_EQ(SaveObject(arguments, stream), S_OK);
  ASSERT_EQ(DeleteFile(path), S_OK);

  ComPtr<IRasterFunctionArguments> loaded;
  // Writing leaves the stream at its end, so loading has to start from the beginning again.
  ASSERT_EQ(Rewind(stream), S_OK);
  ASSERT_EQ(LoadObject(loaded, stream), S_OK);
  Variant cachedText, definition;
  loaded->GetValue(u"JcdFileCachedAsString", &cachedText);
  loaded->GetValue(u"RegressionDefinition", &definition);
  EXPECT_TRUE(IsEmpty(cachedText)) << "loading converts it to RegressionDefinition";
  std::int32_t version = 0;
  // A member of the definition is read to show that the loaded value is a parsed object with its
  // content, although the file is gone.
  EXPECT_TRUE(TryGet(ObjectOf<IJSONObject>(definition), u"FileVersion", version));
  EXPECT_EQ(version, 3);
}

}  // namespace
}  // namespace tovi::test
