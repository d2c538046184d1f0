// Classifiers with definitions that are written by hand. tests/render/classification.py tests trained ones.
#include "platform/host/documents/Json.h"
#include "platform/names/Names.h"
#include "platform/runtime/Files.h"
#include "platform/toolkit/kernels/ClassifierDefinition.h"
#include "tests/AttributeTables.h"
#include "tests/Cubes.h"
#include "tests/Folders.h"
#include "tests/functions/classification/TrainedTrees.h"

namespace tovi::test {
namespace classify {

// Makes one row of pixels, with a list for each band.
ComPtr<Raster> Pixels(std::vector<Values> bands, rstPixelType type = rstF32) {
  // The first band sets the width, so there must be at least one band. The width is taken before
  // the lists are moved into the raster.
  const auto columns = static_cast<std::int32_t>(bands.front().size());
  return MakeRaster({.columns = columns, .rows = 1, .type = type, .bands = std::move(bands)});
}

// Returns a definition with one entry, which has these members.
String Definition(const std::string& members) {
  // The members are pasted in as raw JSON, so they need commas between them but none at the end.
  // The suffix closes the entry, the list and the outer object.
  return FromUtf8(R"({"FileVersion": 3, "Definitions": [{"RasterIsSegmented": false, )" + members + "}]}");
}

// Further arguments, such as Raster2, come before the two that are appended here. The list is
// taken by value, so the caller's own list is not extended.
ComPtr<Raster> Classify(const ComPtr<Raster>& raster, const String& definition, Named more = {}) {
  more.insert(more.end(), {{u"Raster", ValueOf(raster)}, {u"ClassifierDefinition", Variant(definition)}});
  return Apply("ClassifyFunction", more);
}

// Three normal distributions over two bands, with the covariances [[1, 0], [0, 1]], [[2, 1], [1, 2]] and
// [[4, 0], [0, 0.25]].
const std::string distributions = R"("NumberBands": 2,
    "Classes": [{"ClassValue": 10, "ClassName": "Water", "Red": 1, "Green": 2, "Blue": 3},
                {"ClassValue": 20, "ClassName": "Forest", "Red": 4, "Green": 5, "Blue": 6}, {"ClassValue": 30}],
    "MLC_Stats": [
      {"LnDet": 0, "Means": [2, 2], "InvCovarMat": [1, 0, 1]},
      {"LnDet": 1.0986122886681098, "Means": [6, 2],
       "InvCovarMat": [0.6666666666666666, -0.3333333333333333, 0.6666666666666666]},
      {"LnDet": 0, "Means": [4, 8], "InvCovarMat": [0.25, 0, 4]}])";
// This constant is built from `distributions`, which has to stay above it: constants of one file
// are initialized in the order of their definitions.
const String maximumLikelihood = Definition(R"("Classifier": "MaximumLikelihood", )" + distributions);

// The pixels of the output are the indices of the classes, not their ClassValues.
TEST(ClassifyFunctionTest, FindsTheLikeliestClass) {
  // The expected classes have the smallest LnDet + dᵀ · InvCovarMat · d, where d is the distance
  // from the mean and InvCovarMat lists the upper triangle of the matrix. The pixel (4, 2) gives 4
  // for class 0 and 2.67 + 1.10 = 3.77 for class 1, so it gets 1. The pixel (4, 5) gives 13 and
  // 12.67 + 1.10 = 13.77, so it gets 0; without LnDet it would get 1. The last two pixels have a
  // hole in one band each, which is enough to make the output a hole.
  const auto raster = Pixels(
      {{2, 6, 4, 4, 3.9, 4.2, 8, 8, 4, 1, 4, -9, 4, hole, 2}, {2, 2, 8, 2, 2, 2.1, 4, 0, 5, 7, 20, 8, 5.9, 2, hole}});
  const auto classes = Classify(raster, maximumLikelihood);
  EXPECT_EQ(classes->view.pixelType, rstU8);
  ExpectValues(Read(classes), {0, 1, 2, 1, 0, 1, 1, 1, 0, 2, 1, 2, 2, hole, hole});
  ExpectConsistentReads(Classify(MakeRandomRasterWithHoles(2), maximumLikelihood));
}

// Values are scaled to 0 … 1 in the first band. The second band has no range, so it is ignored.
TEST(ClassifyFunctionTest, ScalesPixelsForClustersAndSupportVectors) {
  // The text ends with a comma and a space so that other members can follow it. Where it comes
  // last, these two characters are cut off.
  const std::string scaling = R"("NumberBands": 2, "Mins": [0, 5], "Maxs": [10, 5], )";
  const auto raster = Pixels({{3, 6, 5, -40, 8}, {99, -5, 7, 0, 5}});
  // In the first band, the pixels 3, 6 and 8 become 0.3, 0.6 and 0.8, which are compared with the
  // means 0.25 and 0.75. The pixel 5 becomes 0.5 and is equally far from both; the tie goes to the
  // lower index. The large values in the second band would change the result if they counted.
  const String clusters = Definition(R"("Classifier": "IsoCluster", "Classes": [{"ClassValue": 1}, {"ClassValue": 2}],
      "MLC_Stats": [{"LnDet": 0, "Means": [0.25, 0], "InvCovarMat": [1, 0, 1]},
                    {"LnDet": 0, "Means": [0.75, 0], "InvCovarMat": [1, 0, 1]}], )" +
                                     scaling.substr(0, scaling.size() - 2));
  ExpectValues(Read(Classify(raster, clusters)), {0, 1, 0, 0, 1});

  // Both models share these members. There are four classes although nr_class is 2, because the
  // model separates two labels, and each label is an index into the longer list of classes.
  const auto vectors = [&](const std::string& more) {
    return Definition(scaling + R"("Classifier": "SupportVector", "nr_class": 2, "kernel_type": "linear",
        "Classes": [{"ClassValue": 1}, {"ClassValue": 2}, {"ClassValue": 3}, {"ClassValue": 4}], )" +
                      more);
  };
  // The regression returns 10 · x, which is rounded. The two classes are separated at x = 0.55.
  const String regression = vectors(R"("svm_type": "nu_svr", "total_sv": 1, "rho": [0],
      "SV": [{"sv_coeff": [10], "vector": [1, 1]}])");
  // The decision value is 1 · x - 1 · 0 - 0.55. If it is positive, the first label, 3, is the
  // result, otherwise the second, 1. The pixel 6 gives 0.6 - 0.55 > 0 and so 3; the pixel 5 gives
  // 0.5 - 0.55 < 0 and so 1.
  const String labels = vectors(R"("svm_type": "c_svc", "total_sv": 2, "rho": [0.55], "label": [3, 1], "nr_sv": [1, 1],
      "SV": [{"sv_coeff": [1], "vector": [1, 0]}, {"sv_coeff": [-1], "vector": [0, 0]}])");
  // Scaling divides by 10 and the coefficient multiplies by 10, so the prediction equals the
  // pixel. 2.4999 is rounded down to 2 and 2.5 up to 3.
  ExpectValues(Read(Classify(Pixels({{0.4, 2.4999, 2.5, 3.4}, {0, 0, 0, 0}}), regression)), {0, 2, 3, 3});
  ExpectValues(Read(Classify(raster, labels)), {1, 3, 1, 1, 3});
  // Labels are indices of classes, from 0 to 3. Here, one of them is 4.
  const String values = vectors(R"("svm_type": "c_svc", "total_sv": 2, "rho": [0.55], "label": [4, 3], "nr_sv": [1, 1],
      "SV": [{"sv_coeff": [1], "vector": [1, 0]}, {"sv_coeff": [-1], "vector": [0, 0]}])");
  ComPtr<BasicRasterDataset> refused;
  // Labels are part of the definition, so a wrong one is already refused when the function is
  // bound, before pixels are read.
  EXPECT_EQ(Bind("ClassifyFunction", {{u"Raster", ValueOf(raster)}, {u"ClassifierDefinition", values}}, refused),
            E_DEFINITION);
  // The predicted value is not the index of a class.
  ClearErrors();
  // The prediction is 50, but the last index is 3. This depends on the pixel, so binding succeeds
  // and only reading fails. The error has to name the argument that is to blame.
  const auto outside = Classify(Pixels({{50}, {0}}), regression);
  EXPECT_EQ(outside->Read(0, 0, *PixelBlock::Create(1, 1, 1, rstU8)), E_FAIL);
  EXPECT_NE(ErrorText().find(u"ClassifierDefinition"), String::npos);
}

// Returns the definition of a nearest-neighbour classifier. Each sample is a value, followed by its class.
String NeighboursOf(std::int32_t k, const std::vector<double>& samples, const std::string& more = "") {
  // The model is the memory of the doubles, copied byte by byte: value, class, value, class and so
  // on.
  const std::string bytes(reinterpret_cast<const char*>(samples.data()), samples.size() * sizeof(double));
  // Two doubles make one sample. The block is as wide as there are samples and has a depth of 2,
  // for the value and the class.
  const std::string count = std::to_string(samples.size() / 2);
  // The members in `more` come last, so they can override the ones written here. They have to
  // begin with a comma.
  return Definition(R"("Classifier": "kNN", "NumberBands": 1, "Classes": [{"ClassValue": 5}, {"ClassValue": 6}], )" +
                    MembersOfModel(bytes) + R"(, "kNN_Param": )" + std::to_string(k) + R"(, "kNN_NumSamples": )" +
                    count + R"(, "kNN_BlockWidth": )" + count + R"(, "kNN_BlockHeight": 1, "kNN_BlockDepth": 2)" +
                    more);
}

TEST(ClassifyFunctionTest, NeighboursVoteByTheirDistance) {
  // The samples are 2 and -2 of class 1, and 1 of class 0.
  const std::vector<double> samples{2, 1, -2, 1, 1, 0};
  const auto raster = Pixels({{0, 2, 1.5, -1, 1, 50}});
  // The pixel 1.5 is equally far from the samples 2 and 1. Class 1 is expected, which is that of
  // the sample listed first.
  ExpectValues(Read(Classify(raster, NeighboursOf(1, samples))), {0, 1, 1, 1, 0, 1});
  for (const std::int32_t k : {3, 7})  // more than there are samples, so all are used
    ExpectValues(Read(Classify(raster, NeighboursOf(k, samples))), {0, 1, 1, 1, 0, 1});
  // At 0.4, two samples of class 1 have more weight than the nearest one, of class 0.
  ExpectValues(Read(Classify(Pixels({{0.4}}), NeighboursOf(3, {1, 0, -0.25, 1, -0.3, 1}))), {1});
}

TEST(ClassifyFunctionTest, LetsTreesVote) {
  // Labels are stored as whole numbers because OpenCV then trains a classification; with
  // floating-point labels it would train a regression.
  cv::Mat samples(40, 2, CV_32F), labels(40, 1, CV_32S), expected;
  for (int i = 0; i < samples.rows; ++i) {
    samples.at<float>(i, 0) = static_cast<float>(i % 8);
    samples.at<float>(i, 1) = static_cast<float>(i / 8);
    // The first variable separates class 0 from the rest, and the second one separates class 1
    // from class 2. Row 13 has the variables 5 and 1 and gets label 1; row 30 has 6 and 3 and gets
    // label 2.
    labels.at<int>(i) = i % 8 < 4 ? 0 : i / 8 < 2 ? 1 : 2;
  }
  const auto model = TrainTrees(samples, labels, 9);
  const auto define = [](const std::string& bytes) {
    return Definition(R"("Classifier": "RandomTrees", "NumberBands": 2,
        "Classes": [{"ClassValue": 1}, {"ClassValue": 2}, {"ClassValue": 3}], )" +
                      MembersOfModel(bytes));
  };
  const std::string text = TextOfModel(*model);
  std::vector<Values> bands(2);
  Values classes;
  // The reference is what OpenCV predicts with the same model, not the labels. So the comparison
  // also holds for samples that the forest gets wrong.
  model->predict(samples, expected);
  // The rows of the matrix become the pixels of a raster with one row, and its columns become the
  // bands.
  for (int i = 0; i < samples.rows; ++i) {
    for (int band = 0; band < 2; ++band) bands[static_cast<std::size_t>(band)].push_back(samples.at<float>(i, band));
    classes.push_back(expected.at<float>(i));
  }
  ExpectValues(Read(Classify(Pixels(bands), define(text))), classes);
  ExpectConsistentReads(Classify(MakeRandomRasterWithHoles(2), define(text)));
  // A truncated model, one that uses a variable which it does not have, and one whose labels begin with 1.
  std::string wrong = text;
  // The character after the colon is the index of the variable in the first split that the text
  // contains. With two variables, only 0 and 1 are valid.
  wrong[wrong.find("var:") + 4] = '3';
  // The labels are now 1 to 3, but the indices of the three classes end at 2.
  const std::string shifted = TextOfModel(*TrainTrees(samples, labels + 1, 9));
  for (const std::string& damaged : {text.substr(0, text.size() / 2), wrong, shifted}) {
    // Binding succeeds with these models. The damage is reported when pixels are read.
    const auto output = Classify(MakeRandomRasterWithHoles(2), define(damaged));
    EXPECT_EQ(output->Read(0, 0, *PixelBlock::Create(1, 1, 1, rstU8)), E_FAIL);
  }
}

TEST(ClassifyFunctionTest, LeavesOutCategoriesThatTreesHaveNotSeen) {
  cv::Mat soils(30, 1, CV_32F), labels(30, 1, CV_32S);
  for (int i = 0; i < soils.rows; ++i) {
    // The soils 0, 10 and 20 take turns, and only 10 has label 1. No single threshold separates it
    // from both of the others.
    soils.at<float>(i) = static_cast<float>(i % 3 * 10);
    labels.at<int>(i) = i % 3 == 1 ? 1 : 0;
  }
  // OpenCV expects one type for each variable and one for the response, so a single variable needs
  // two entries. If the soil were an ordered number, a split would send 77 down one of its
  // branches like any other value, and it would get a class.
  const cv::Mat kinds(2, 1, CV_8U, cv::Scalar(cv::ml::VAR_CATEGORICAL));
  const auto model = TrainTrees(
      cv::ml::TrainData::create(soils, cv::ml::ROW_SAMPLE, labels, cv::noArray(), cv::noArray(), cv::noArray(), kinds),
      5);
  // The soils 77 and 78 do not occur in the training data, so they become holes. The seen soil
  // between them still gets its class.
  ExpectValues(Read(Classify(Pixels({{0, 10, 77, 20, 78}}), Definition(R"("Classifier": "RandomTrees",
      "NumberBands": 1, "Classes": [{"ClassValue": 1}, {"ClassValue": 2}], )" +
                                                                       MembersOfModel(TextOfModel(*model))))),
               {0, 1, hole, 0, hole});
}

TEST(ClassifyFunctionTest, DescribesItsClasses) {
  const auto classes = Classify(Pixels({{2, 6}, {2, 2}}), maximumLikelihood);
  const std::vector<std::string> rows = TableOf(classes);
  // The rows are accessed by index below, so a wrong count has to end the test here.
  ASSERT_EQ(rows.size(), 3u);
  // A row has the pixel value, the ClassValue, the name and the three parts of the colour.
  EXPECT_EQ(rows[0], "0|10|Water|1|2|3");
  EXPECT_EQ(rows[1], "1|20|Forest|4|5|6");
  EXPECT_EQ(rows[2].substr(0, 8), "2|30|30|");  // its value is also its name; any colour is allowed
  EXPECT_EQ(To<String>(classes->Property(c_name_DataType)), c_value_Thematic);

  // The largest number of classes that fits into bytes together with NoData, and one more.
  for (const std::int32_t count : {254, 255}) {
    std::string names, statistics;
    // Class i has the mean i, and all variances are equal, so a pixel gets the class whose index
    // is nearest. 253.9 is nearest to 253 if there are 254 classes, and to 254 if there are 255.
    // Either way, the last class is expected.
    for (std::int32_t i = 0; i < count; ++i) {
      const std::string comma = i > 0 ? "," : "", value = std::to_string(i);
      names += comma + R"({"ClassValue": )" + value + "}";
      statistics += comma + R"({"LnDet": 0, "InvCovarMat": [1], "Means": [)" + value + "]}";
    }
    const auto many = Classify(Pixels({{253.9, hole}}), Definition(R"("Classifier": "MaximumLikelihood",
        "NumberBands": 1, "Classes": [)" + names + R"(], "MLC_Stats": [)" +
                                                                   statistics + "]"));
    const double noData = count == 254 ? 255 : 32767;  // 32767 also fits signed pixels
    EXPECT_EQ(many->view.pixelType, count == 254 ? rstU8 : rstU16);
    EXPECT_EQ(To<double>(many->view.noData), noData);
    // The block has doubles, so the same check works for outputs of 8 and of 16 bits.
    const auto block = PixelBlock::Create(2, 1, 1, rstF64);
    ASSERT_EQ(many->Read(0, 0, *block), S_OK);
    EXPECT_EQ(block->Pixels<double>(0)[0], count - 1);
  }
}

TEST(ClassifyFunctionTest, TakesBandsOfBothRasters) {
  // Each raster gives one of the two bands, in the order of the arguments, and their pixel types
  // differ. The pixels are exactly the three means. If the bands were swapped, the second pixel
  // would be (2, 6), which belongs to class 0.
  const auto first = Pixels({{2, 6, 4}}), second = Pixels({{2, 2, 8}}, rstU8);
  ExpectValues(Read(Classify(first, maximumLikelihood, {{u"Raster2", ValueOf(second)}})), {0, 1, 2});
}

TEST(ClassifyFunctionTest, PairsRastersByTheirTimes) {
  // Makes a cube with one slice of a single pixel for each pair of day and value. Dimension values
  // and slices are added together, which keeps them in the same order.
  const auto cube = [](const std::vector<std::pair<double, double>>& valueOfDay) {
    CubePicture picture{.dimensions = {{.name = u"StdTime"}}, .slices = {}};
    for (const auto& [day, value] : valueOfDay) {
      picture.dimensions[0].values.push_back({day, day});
      picture.slices.push_back({.columns = 1, .rows = 1, .type = rstF32, .bands = {{value}}});
    }
    return MakeCube(picture);
  };
  // Only the days 2 and 3 occur in both cubes. They give the pixels (6, 2) and (4, 8), the means
  // of classes 1 and 2. Pairing by position would give three slices, beginning with (2, 2).
  const auto first = cube({{1, 2}, {2, 6}, {3, 4}}), second = cube({{2, 2}, {3, 8}, {4, 2}});
  const auto classes = Classify(first, maximumLikelihood, {{u"Raster2", ValueOf(second)}});
  ASSERT_TRUE(classes->Slices());
  EXPECT_EQ(classes->Slices()->cube.variables[0].SliceCount(), 2);
  ExpectValues(Read(At(classes, u"StdTime", 2)), {1});
  ExpectValues(Read(At(classes, u"StdTime", 3)), {2});
}

TEST(ClassifyFunctionTest, RefusesWhatDoesNotFit) {
  const auto two = Pixels({{2}, {2}}), one = Pixels({{2}});
  // These are three samples in six doubles. The overriding members below contradict this: a height
  // of 2^30 makes a size beyond 32 bits, four samples are one too many, and a depth of 1 with a
  // width of 6 has the right size but no room for classes beside the values.
  const std::vector<double> samples{2, 1, -2, 1, 1, 0};
  const struct {
    ComPtr<Raster> raster;
    String definition;
    HRESULT result;
  } cases[] = {
      {one, maximumLikelihood, E_DEFINITION_BANDS},
      {two, u"", E_NO_DEFINITION},
      {two, u"/no/such/file", E_NO_DEFINITION},
      {two, u"{}", E_DEFINITION},
      {one, NeighboursOf(0, samples), E_DEFINITION},
      {one, NeighboursOf(1, {}), E_DEFINITION},
      {one, NeighboursOf(1, {2, 1, 3, 2}), E_DEFINITION},  // there are only two classes
      // These members override the ones before.
      {one, NeighboursOf(1, samples, R"(, "kNN_BlockHeight": 1073741824)"), E_DEFINITION},
      {one, NeighboursOf(1, samples, R"(, "kNN_NumSamples": 4)"), E_DEFINITION},
      {one, NeighboursOf(1, samples, R"(, "kNN_BlockDepth": 1, "kNN_BlockWidth": 6)"), E_DEFINITION},
  };
  for (const auto& each : cases) {
    ComPtr<BasicRasterDataset> output;
    const Named arguments{{u"Raster", ValueOf(each.raster)}, {u"ClassifierDefinition", each.definition}};
    EXPECT_EQ(Bind("ClassifyFunction", arguments, output), each.result) << ToUtf8(each.definition);
  }
}

// ---- the reader of definitions

// Returns the result of reading the definition after one member is replaced, or removed if the value is empty.
HRESULT ReadWith(const std::string& entry, const char16_t* name, const char16_t* value, String& fault) {
  // The entry is a list of members without braces, so that it can also be pasted into a larger
  // definition.
  const auto json = ParseJSONObject(FromUtf8("{" + entry + "}"));
  // Without a name, the entry is read unchanged, and `value` may then be null because it is not
  // looked at.
  if (name) json->Remove(name);
  if (name && *value) {
    Variant parsed;
    VARIANT_BOOL found = VARIANT_FALSE;
    // The value can be a number, a string or a list, but the parser takes objects. So it is
    // wrapped in an object and taken out again.
    ParseJSONObject(u"{\"value\": " + String(value) + u"}")->TryGetValue(u"value", &parsed, &found);
    json->AddValue(name, parsed);
  }
  // The entry under test becomes the second one in the list, which is why messages about it begin
  // with Definitions[1].
  const auto definition = ParseJSONObject(uR"({"FileVersion": 3})");
  const auto entries = MakeJSONArray();
  // This entry is ignored, because names of classifiers are case-sensitive.
  entries->AddValue(Variant(ParseJSONObject(uR"({"Classifier": "maximumlikelihood"})")));
  entries->AddValue(Variant(json));
  definition->AddValue(u"Definitions", Variant(entries));
  ClassifierDefinition out;
  return ReadClassifierDefinition(definition, out, fault);
}

const std::string likelihood = R"("Classifier": "MaximumLikelihood", "RasterIsSegmented": false, )" + distributions;
// The counts agree with each other: nr_sv adds up to total_sv, and two classes form one pair,
// which needs one rho. The cases below break one of these rules at a time. For example, [2, 0] has
// the wrong sum, while [2, -1] has the right sum but a negative count.
const std::string vectors = R"("Classifier": "SupportVector", "RasterIsSegmented": false, "NumberBands": 1,
      "Mins": [0], "Maxs": [1], "Classes": [{"ClassValue": 1}, {"ClassValue": 2}], "svm_type": "c_svc",
      "kernel_type": "rbf", "gamma": 1, "nr_class": 2, "total_sv": 1, "rho": [0], "nr_sv": [1, 0],
      "SV": [{"sv_coeff": [1], "vector": [1]}])";

TEST(ClassifierDefinitionTest, RefusesWhatIsMissingOrDisagrees) {
  const struct {
    // The entry is a reference to one of the constants above, which outlive the table.
    const std::string& entry;
    const char16_t *name, *value;
    HRESULT result;
  } cases[] = {
      {likelihood, nullptr, nullptr, S_OK},
      {likelihood, u"Classifier", u"", E_INVALIDARG},
      {likelihood, u"Classifier", uR"("Unheard")", E_INVALIDARG},
      {likelihood, u"RasterIsSegmented", u"", E_INVALIDARG},
      {likelihood, u"NumberBands", u"", E_INVALIDARG},
      {likelihood, u"NumberBands", u"3", E_FAIL},
      {likelihood, u"NumberBands", u"-2147483648", E_FAIL},
      {likelihood, u"Classes", u"", E_INVALIDARG},
      {likelihood, u"Classes", u"[]", E_FAIL},
      {likelihood, u"Classes", uR"([{"ClassName": "Water"}])", E_INVALIDARG},
      {likelihood, u"Classes", uR"([{"ClassValue": 1}])", E_FAIL},
      {likelihood, u"MLC_Stats", u"", E_INVALIDARG},
      {likelihood, u"MLC_Stats", u"[{}, {}, {}]", E_INVALIDARG},
      {vectors, nullptr, nullptr, S_OK},
      {vectors, u"Mins", u"", E_FAIL},
      {vectors, u"Maxs", u"[1, 2]", E_FAIL},
      {vectors, u"svm_type", uR"("C_SVC")", E_INVALIDARG},
      {vectors, u"gamma", u"", E_INVALIDARG},
      {vectors, u"kernel_type", uR"("precomputed")", E_NOTIMPL},
      {vectors, u"nr_class", u"", E_INVALIDARG},
      {vectors, u"nr_class", u"1", E_FAIL},
      {vectors, u"nr_class", u"2147483647", E_FAIL},
      {vectors, u"total_sv", u"0", E_FAIL},
      {vectors, u"total_sv", u"2147483647", E_FAIL},
      {vectors, u"rho", u"[0, 0]", E_FAIL},
      {vectors, u"label", u"[0, 1, 2]", E_FAIL},
      {vectors, u"nr_sv", u"[2, -1]", E_FAIL},
      {vectors, u"nr_sv", u"[2, 0]", E_FAIL},
      {vectors, u"nr_sv", u"", S_OK},
      {vectors, u"SV", u"", E_FAIL},
      {vectors, u"SV", uR"([{"sv_coeff": [1], "vector": [1, 2]}])", E_FAIL},
      {vectors, u"SV", uR"([{"sv_coeff": [], "vector": [1]}])", E_FAIL},
  };
  for (const auto& each : cases) {
    String fault;
    EXPECT_EQ(ReadWith(each.entry, each.name, each.value, fault), each.result)
        << (each.name ? ToUtf8(each.name) + ": " + ToUtf8(each.value) : "whole");
    // A message has to be there exactly when reading fails, so a code without an explanation is an
    // error too.
    EXPECT_EQ(fault.empty(), each.result == S_OK);
  }
}

TEST(ClassifierDefinitionTest, SaysWhereItIsWrong) {
  const struct {
    const std::string& entry;
    const char16_t *name, *value, *fault;
  } cases[] = {
      {likelihood, u"NumberBands", u"", u"Definitions[1].NumberBands is missing."},
      {likelihood, u"Classes", uR"([{"ClassValue": 1}, {"ClassValue": "one"}])",
       u"Definitions[1].Classes[1].ClassValue is no whole number."},
      {vectors, u"Maxs", u"[1, 2]", u"Definitions[1].Maxs is a list of 2, not of 1."},
      {vectors, u"rho", u"[true]", u"Definitions[1].rho[0] is no number."},
      {vectors, u"svm_type", uR"("svc")", u"Definitions[1].svm_type is unknown: svc."},
  };
  for (const auto& each : cases) {
    String fault;
    // The result is not checked here, only the message. Its path counts list items from 0, so the
    // second class is Classes[1].
    ReadWith(each.entry, each.name, each.value, fault);
    EXPECT_EQ(ToUtf8(fault), ToUtf8(each.fault));
  }
}

// The suite has a class of its own because its tests need a folder for files.
class ClassifierFileTest : public FolderTest {};

TEST_F(ClassifierFileTest, MayBeMissingWhenAChainIsOpened) {
  const String path = PathOf(u"classes.json");
  ASSERT_EQ(WriteFile(path, ToUtf8(maximumLikelihood)), S_OK);
  const Variant image(Store(u"image.tif", {.columns = 3, .rows = 1, .type = rstU8, .bands = {{2, 6, 4}, {2, 2, 8}}}));
  ComPtr<BasicRasterDataset> chain;
  // The chain is bound and saved while the file exists. The file is deleted before the chain is
  // opened, so the classes can only come from what was saved.
  ASSERT_EQ(Bind("ClassifyFunction", {{u"Raster", image}, {u"ClassifierDefinitionFile", path}}, chain), S_OK);
  SaveChain(chain, u"classes.zfr");
  ASSERT_EQ(DeleteFile(path), S_OK);
  const auto opened = Open(u"classes.zfr");
  ASSERT_TRUE(opened);
  ExpectValues(Read(opened->FullRaster()), {0, 1, 2});
}

TEST_F(ClassifierFileTest, IsNamedInTheErrorIfItIsTruncated) {
  const String path = PathOf(u"cut.json");
  // The braces and brackets opened at the beginning are closed only at the very end, so any
  // shorter text is invalid.
  const std::string text = ToUtf8(maximumLikelihood).substr(0, 99);
  ASSERT_EQ(WriteFile(path, text), S_OK);
  ComPtr<BasicRasterDataset> output;
  const Variant raster = ValueOf(Pixels({{2}, {2}}));
  EXPECT_EQ(Bind("ClassifyFunction", {{u"Raster", raster}, {u"ClassifierDefinitionFile", path}}, output),
            E_NO_DEFINITION);
  EXPECT_NE(ErrorText().find(path + u": The text is no valid JSON. See line "), String::npos) << ToUtf8(ErrorText());
  // This text is valid JSON, but a list instead of an object, which needs a different message. Old
  // errors are cleared so that only the second attempt is searched.
  ASSERT_EQ(WriteFile(path, "[]"), S_OK);
  ClearErrors();
  EXPECT_EQ(Bind("ClassifyFunction", {{u"Raster", raster}, {u"ClassifierDefinitionFile", path}}, output),
            E_NO_DEFINITION);
  EXPECT_NE(ErrorText().find(path + u": The text is no object in JSON."), String::npos) << ToUtf8(ErrorText());
}

TEST(ClassifierDefinitionTest, GivesNamesAndMeanSpectra) {
  std::int32_t bands = 0;
  std::vector<String> names;
  std::vector<double> means;
  String fault;
  ASSERT_EQ(ReadClassDefinitions(ParseJSONObject(maximumLikelihood), bands, names, means, fault), S_OK);
  EXPECT_EQ(bands, 2);
  EXPECT_EQ(names, (std::vector<String>{u"Water", u"Forest", u"30"}));
  // The means are stored class after class, with one value for each band: (2, 2), (6, 2), (4, 8).
  // The third class has no name, so its ClassValue serves as one.
  EXPECT_EQ(means, (std::vector<double>{2, 2, 6, 2, 4, 8}));
  // Nearest neighbours have samples instead of means.
  EXPECT_EQ(ReadClassDefinitions(ParseJSONObject(NeighboursOf(1, {2, 1})), bands, names, means, fault), E_INVALIDARG);
}

}  // namespace classify
}  // namespace tovi::test
