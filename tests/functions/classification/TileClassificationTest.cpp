/*
 * Classifies rasters with convolutional networks in ONNX form and compares the classes with one
 * run of the same network over the whole raster. Classify wraps the bytes of a model in a
 * definition and applies "ClassifyFunction", which has to split the raster into tiles of the
 * network's size. Expected does the same work in one piece, without tiles. The networks at the top
 * are constants that the tests share.
 */
#include "tests/Networks.h"
#include "tests/Support.h"
#include "tests/functions/classification/TrainedTrees.h"

namespace tovi::test {
namespace {

// The definition has two bands and three classes, so a model must have 2 input channels and 3
// outputs, or the class itself. Failures arrive as exceptions, on which the last test relies.
ComPtr<Raster> Classify(const ComPtr<Raster>& raster, const std::string& model, const Named& more = {}) {
  const std::string definition =
      R"({"FileVersion": 3, "Definitions": [{"Classifier": "CNTK", "RasterIsSegmented": false,
      "NumberBands": 2, "Classes": [{"ClassValue": 1}, {"ClassValue": 2}, {"ClassValue": 3}], )" +
      MembersOfModel(model) + "}]}";
  Named values = more;
  values.insert(values.end(), {{u"Raster", ValueOf(raster)}, {u"ClassifierDefinition", Variant(FromUtf8(definition))}});
  return Apply("ClassifyFunction", values);
}

// Networks with a receptive field of 5 × 5 pixels, so the output has 4 columns and rows less than the input.
const ConvolutionalNetwork network(/*sides=*/{3, 3}, /*channels=*/{2, 4, 3}), other({3, 3}, {2, 4, 3}, /*seed=*/2);

// Returns the network's result for the whole raster. Pixels that are missing or outside are 0.
Values Expected(const ConvolutionalNetwork& of, const ComPtr<Raster>& raster, double low, double high) {
  // The size is fixed, so the raster must have 23 columns and 17 rows.
  const std::int32_t columns = 23, rows = 17;
  const Values bands[] = {Read(raster, 0), Read(raster, 1)};
  // A field of 5 × 5 pixels reaches 2 pixels beyond its centre. With this margin on each side, the
  // output has the size of the raster.
  BandImage image(2, rows + 4, columns + 4);
  const auto indexOf = [](std::int32_t row, std::int32_t column) {
    return static_cast<std::size_t>(row * columns + column);
  };
  // Values are scaled by the range of the pixel type, not of the data: for bytes, 51 becomes 0.2.
  // A hole keeps the 0, as if it had the lowest value.
  for (std::int32_t band = 0; band < 2; ++band)
    for (std::int32_t row = 0; row < rows; ++row)
      for (std::int32_t column = 0; column < columns; ++column)
        if (const auto value = bands[band][indexOf(row, column)])
          image.At(band, row + 2, column + 2) = static_cast<float>((*value - low) / (high - low));
  Values classes;
  for (const float found : HighestChannel(of.Run(image), rows, columns)) {
    const std::size_t pixel = classes.size();
    // A hole in either band leaves the pixel without a class, although the network returns one for
    // it.
    classes.push_back(bands[0][pixel] && bands[1][pixel] ? std::optional<double>(found) : hole);
  }
  return classes;
}

TEST(TileClassification, HasTheSameResultAsOneRunOverTheWholeRaster) {
  const auto bytes = MakeRandomRasterWithHoles(2, rstU8), integers = MakeRandomRasterWithHoles(2, rstS16);
  // An input of 10 × 12 pixels gives classes for 6 × 8, so the raster needs several tiles, also at
  // its edges.
  const auto classes = Classify(bytes, network.ToOnnx(/*rows=*/10, /*columns=*/12));
  EXPECT_EQ(classes->view.pixelType, rstU8);
  ExpectConsistentReads(classes);
  ExpectValues(Read(classes), Expected(network, bytes, 0, 255));
  ExpectValues(Read(classes, /*band=*/0, /*blockSize=*/5), Expected(network, bytes, 0, 255));
  constexpr std::int32_t anyBatch = 0;
  ExpectValues(Read(Classify(integers, network.ToOnnx(10, 12, anyBatch))), Expected(network, integers, -32768, 32767));
}

TEST(TileClassification, APixelHasTheSameClassWhateverIsReadWithIt) {
  const auto raster = MakeRandomRasterWithHoles(2, rstU8);
  const Values expected = Expected(network, raster, 0, 255);
  // With 40, the input is larger than the whole raster.
  for (const std::int32_t side : {12, 16, 40}) {  // the first network returns scores, and the others the class
    const auto classes =
        Classify(raster, network.ToOnnx(side, side, /*batch=*/1, {.keepsSize = true, .choosesClass = side > 12}));
    ExpectConsistentReads(classes);
    ExpectValues(Read(classes), expected);
    ExpectValues(Read(classes, /*band=*/0, /*blockSize=*/5), expected);
  }
}

TEST(TileClassification, DistinguishesModelsOfTheSameSize) {
  const auto raster = MakeRandomRasterWithHoles(2, rstU8);
  const std::string models[] = {network.ToOnnx(9, 9), other.ToOnnx(9, 9)};
  // The test says nothing unless the sizes are equal.
  ASSERT_EQ(models[0].size(), models[1].size());
  const ComPtr<Raster> classes[] = {Classify(raster, models[0]), Classify(raster, models[1])};
  // The second round reads each raster after the other network has run. If a network were found
  // again by its size alone, one of the two would get the other's classes.
  for (int round = 0; round < 2; ++round) {
    ExpectValues(Read(classes[0]), Expected(network, raster, 0, 255));
    ExpectValues(Read(classes[1]), Expected(other, raster, 0, 255));
  }
}

TEST(TileClassification, RefusesWhatItCannotClassify) {
  const std::string model = network.ToOnnx(9, 9);
  // A raster of nothing but holes is no error and gives holes.
  const Values none(4, hole);
  const auto empty = MakeRaster({.columns = 2, .rows = 2, .type = rstU8, .bands = {none, none}});
  ExpectValues(Read(Classify(empty, model)), none);
  EXPECT_ANY_THROW(Classify(MakeRandomRasterWithHoles(2, rstU4), model));
  const ConvolutionalNetwork threeBands({3}, {3, 3}), fourClasses({3}, {2, 4}), oneScore({3}, {2, 1});
  // The bad models are cut off, empty, made for three bands, or return 4 or 1 channels where three
  // classes are defined.
  for (const std::string& bad : {model.substr(0, 300), std::string(), threeBands.ToOnnx(9, 9), fourClasses.ToOnnx(9, 9),
                                 oneScore.ToOnnx(9, 9)}) {
    ClearErrors();
    EXPECT_ANY_THROW(Classify(MakeRandomRasterWithHoles(2, rstU8), bad));
    EXPECT_NE(ErrorText().find(u"network"), String::npos) << ToUtf8(ErrorText());
  }
}

}  // namespace
}  // namespace tovi::test
