/*
 * Runs small convolutional networks through the C functions of libwelmax.so and compares the
 * classes with those computed directly by ConvolutionalNetwork. The fixture loads the functions
 * with dlopen and gives each test its own context. A test then loads a model from ONNX bytes, asks
 * for its tile sizes and padding, and classifies an image larger than a tile. The padding decides
 * which part of the expected scores is compared. Further tests cover damaged models and wrong
 * sizes.
 */
#include "platform/networks/Welmax.h"

#include <dlfcn.h>

#include <cmath>
#include <random>
#include <thread>

#include "tests/Networks.h"
#include "tests/Support.h"

namespace tovi::test {
namespace {

// The function pointers are members with initialisers, so they are set before the body of the
// constructor calls through them. The destructor must find a valid context, which is why tests
// that delete one use a variable of their own.
class Welmax : public ::testing::Test {
 protected:
  Welmax() {
    EXPECT_EQ(findDevice(&m_device, 512, 2048, 5), 0);  // the numbers are hints, which are ignored
    EXPECT_EQ(createContext(&m_context), 0);
    EXPECT_NE(m_context, 0u);
  }
  ~Welmax() override {
    EXPECT_EQ(deleteContext(&m_context), 0);
    EXPECT_EQ(m_context, 0u);
  }

  std::int32_t LoadModel(const std::string& model) const {
    return loadModel(m_context, model.data(), static_cast<std::int64_t>(model.size()), m_device);
  }

  // The order matters, because the tests fill this by position: width before height, input before
  // output. The padding is what the result lacks on each side of the image.
  struct Dimensions {
    std::int32_t inputWidth, inputHeight, bands, outputWidth, outputHeight, classes, paddingX, paddingY;
    bool operator==(const Dimensions&) const = default;
  };
  Dimensions GetDimensions() const {
    Dimensions d{};
    EXPECT_EQ(getDimensions(m_context, &d.inputWidth, &d.inputHeight, &d.bands, &d.outputWidth, &d.outputHeight,
                            &d.classes, &d.paddingX, &d.paddingY),
              0);
    return d;
  }

  // Returns the classes of the whole image, except its border.
  std::vector<float> Classify(const BandImage& image, std::int32_t batch = 16) const {
    const Dimensions d = GetDimensions();
    // The result has no border, so it is smaller by the padding on both sides. The library gets
    // both sizes and refuses them if they do not match.
    const std::int32_t width = image.columns - 2 * d.paddingX, height = image.rows - 2 * d.paddingY;
    std::vector<float> result(static_cast<std::size_t>(width) * height);
    EXPECT_EQ(classifyTile(m_context, m_device, batch, image.values.data(), image.columns, image.rows, image.bands,
                           result.data(), width, height, /*resultBands=*/1, d.paddingX, d.paddingY),
              0);
    return result;
  }

 private:
  template <class Function>
  static Function* Find(const char* name) {
    // Each instantiation of this template has its own static handle. That does no harm, since
    // dlopen returns the same handle for a library that is already loaded.
    static void* const library = dlopen(BuiltFile("libwelmax.so").c_str(), RTLD_NOW);
    return reinterpret_cast<Function*>(dlsym(library, name));
  }

 protected:
// decltype takes the signature from the header without calling or linking the function, so the
// pointers follow any change there. The name is passed as a string to dlsym.
#define ENTRY(name, function) decltype(function)* const name = Find<decltype(function)>(#function)
  ENTRY(findDevice, Welmax_FindBestComputeDeviceId);
  ENTRY(createContext, Welmax_CreateContext);
  ENTRY(deleteContext, Welmax_DeleteContext);
  ENTRY(loadModel, Welmax_LoadModel);
  ENTRY(getDimensions, Welmax_GetDimensionsAndPaddingFromModel);
  ENTRY(classifyTile, Welmax_ClassifyTile);
  ENTRY(getReason, Welmax_GetReason);
#undef ENTRY

  std::int32_t m_device = -2;
  std::uint64_t m_context = 0;
};

// The same image in every run: the sequence starts at 1 and wraps at 32 bits. The top eight bits
// give 256 levels from 0 to 1; the first state, 1015568748, gives 60 / 255.
BandImage MakeImage(std::int32_t bands, std::int32_t rows, std::int32_t columns) {
  BandImage image{bands, rows, columns};
  std::uint32_t state = 1;
  for (float& value : image.values) value = static_cast<float>((state = state * 1664525 + 1013904223) >> 24) / 255;
  return image;
}

TEST_F(Welmax, ClassifiesLikeAConvolutionOfTheWholeImage) {
  // Kernels of 3 × 3 and 2 × 2 pixels, for 2 bands and 4 classes. The output is 3 pixels smaller than the input.
  const ConvolutionalNetwork network({3, 2}, {2, 5, 4});
  const BandImage image = MakeImage(2, 33, 41);
  const BandImage scores =
      network.Run(image);  // 30 × 38; the padding, 2 on each side, leaves out the last row and column
  for (const std::int32_t batch : {0, 1, 4}) {
    ASSERT_EQ(LoadModel(network.ToOnnx(/*rows=*/12, /*columns=*/10, batch)), 0);
    // The kernels take 3 pixels, so 10 × 12 becomes 7 × 9. The odd loss is rounded up to a padding
    // of 2 on each side, which gives 37 × 29 results for the image of 41 × 33.
    EXPECT_EQ(GetDimensions(), (Dimensions{10, 12, 2, 7, 9, 4, 2, 2}));
    // The batch of 5 differs from the batch sizes of the models, so the library has to adapt it.
    EXPECT_EQ(Classify(image, 5), HighestChannel(scores, 29, 37)) << batch;
  }
}

TEST_F(Welmax, UsesOnlyTheMiddleIfTheOutputIsAsLargeAsTheInput) {
  const ConvolutionalNetwork network({3, 3}, {2, 5, 4});
  const BandImage image = MakeImage(2, 70, 93), scores = network.Run(image);
  for (const bool choosesClass : {false, true})
    for (const std::int32_t batch : {0, 1}) {
      const ConvolutionalNetwork::Form form{
          .keepsSize = true, .choosesClass = choosesClass, .isNewer = batch == 1, .hasBandsLast = batch == 0};
      ASSERT_EQ(LoadModel(network.ToOnnx(32, 24, batch, form)), 0) << getReason();
      const Dimensions d = GetDimensions();
      // If the output contains only classes, the receptive field is unknown, and a wider border is left out.
      EXPECT_EQ(d, choosesClass ? (Dimensions{24, 32, 2, 12, 16, 1, 6, 8}) : (Dimensions{24, 32, 2, 20, 24, 4, 2, 4}));
      const std::int32_t columns = 93 - 2 * d.paddingX, rows = 70 - 2 * d.paddingY;
      BandImage middle(4, rows, columns);
      // The two kernels of 3 × 3 take 2 pixels on each side, so the scores begin 2 pixels inside
      // the image. With a padding of 8, the first row of the result is therefore row 6 of the
      // scores.
      for (std::int32_t band = 0; band < 4; ++band)
        for (std::int32_t row = 0; row < rows; ++row)
          for (std::int32_t column = 0; column < columns; ++column)
            middle.At(band, row, column) = scores.At(band, row + d.paddingY - 2, column + d.paddingX - 2);
      EXPECT_EQ(Classify(image), HighestChannel(middle, rows, columns)) << choosesClass << batch;
    }
}

TEST_F(Welmax, AcceptsNetworksWithDynamicSizes) {
  const ConvolutionalNetwork network({3}, {2, 3});
  for (const bool choosesClass : {false, true}) {
    ASSERT_EQ(LoadModel(network.ToOnnx(/*rows=*/0, /*columns=*/0, /*batch=*/0, {.choosesClass = choosesClass})), 0)
        << getReason();
    const Dimensions d = GetDimensions();
    EXPECT_EQ(d.outputWidth, d.inputWidth - 2);
    // The image is larger than one tile but not by a whole tile, so the last tiles in each
    // direction cannot simply follow the ones before.
    const BandImage image = MakeImage(2, d.inputHeight + 5, d.inputWidth + 9);
    EXPECT_EQ(Classify(image), HighestChannel(network.Run(image), image.rows - 2, image.columns - 2));
  }
}

// If the image is uniform over many pixels, coarse scores are the same as fine ones.
TEST_F(Welmax, ResamplesCoarseScoresToThePixels) {
  const ConvolutionalNetwork network({3}, {1, 4});
  BandImage image(1, 100, 100);
  // Squares of 20 × 20 pixels with the values 0, 0.5 and 1; neighbours in a row or column always
  // differ.
  for (std::int32_t row = 0; row < 100; ++row)
    for (std::int32_t column = 0; column < 100; ++column)
      image.At(0, row, column) = static_cast<float>((row / 20 + column / 20) % 3) / 2;
  ASSERT_EQ(LoadModel(network.ToOnnx(32, 32, 1, {.keepsSize = true})), 0) << getReason();
  const Dimensions fine = GetDimensions();
  const std::vector<float> expected = Classify(image);
  ASSERT_EQ(LoadModel(network.ToOnnx(32, 32, 1, {.keepsSize = true, .isCoarse = true})), 0) << getReason();
  EXPECT_EQ(GetDimensions(), fine);
  const std::vector<float> classes = Classify(image);
  // Only the middles of the squares are compared, about 10 pixels from the nearest edge. Close to
  // an edge, coarse scores may give another class.
  for (std::int32_t row = 10; row < 100; row += 20)
    for (std::int32_t column = 10; column < 100; column += 20) {
      // The result starts after the padding, so both the position and the width of a row must be
      // reduced by it.
      const auto place =
          static_cast<std::size_t>((row - fine.paddingY) * (100 - 2 * fine.paddingX) + column - fine.paddingX);
      EXPECT_EQ(classes[place], expected[place]) << row << " " << column;
    }
}

// With one channel there is no class to choose, so the score itself is returned. It is compared
// with a tolerance because the library may add in another order.
TEST_F(Welmax, ReturnsTheValueOfASingleChannel) {
  const ConvolutionalNetwork network({3}, {1, 1});
  const BandImage image = MakeImage(1, 20, 20), expected = network.Run(image);
  ASSERT_EQ(LoadModel(network.ToOnnx(8, 8)), 0);
  const std::vector<float> values = Classify(image);
  ASSERT_EQ(values.size(), expected.values.size());
  for (std::size_t i = 0; i < values.size(); ++i) EXPECT_NEAR(values[i], expected.values[i], 1e-5);
}

TEST_F(Welmax, RefusesDamagedModelsAndWrongSizes) {
  const std::string model = ConvolutionalNetwork({3}, {2, 3}).ToOnnx(8, 8);
  std::vector<float> tile(2 * 20 * 20), result(18 * 18);
  // The buffers keep their size while the arguments vary, so no call may state more than 2 bands,
  // 20 columns or 18 result columns.
  const auto classify = [&](std::int32_t bands, std::int32_t width, std::int32_t resultWidth) {
    return classifyTile(m_context, m_device, /*batch=*/16, tile.data(), width, 20, bands, result.data(), resultWidth,
                        18, /*resultBands=*/1, /*paddingX=*/1, /*paddingY=*/1);
  };
  EXPECT_NE(classify(2, 20, 18), 0);  // before a model is loaded
  for (const std::size_t length : {std::size_t{0}, std::size_t{1}, model.size() / 3, model.size() - 20})
    EXPECT_NE(LoadModel(model.substr(0, length)), 0) << length;
  EXPECT_NE(LoadModel(std::string(1000, '\xff')), 0);
  ASSERT_EQ(LoadModel(model), 0);
  EXPECT_EQ(classify(2, 20, 18), 0);
  EXPECT_NE(classify(1, 20, 18), 0);  // the model needs two bands
  EXPECT_NE(classify(2, 19, 18), 0);  // the image must be wider than the result by the padding on both sides
  EXPECT_NE(classify(2, 20, 5), 0);
  // A context that was never created cannot take a model, but deleting it still counts as success.
  std::uint64_t unknown = 12345;
  EXPECT_NE(loadModel(unknown, model.data(), static_cast<std::int64_t>(model.size()), m_device), 0);
  EXPECT_EQ(deleteContext(&unknown), 0);
}

// Replaces bytes without changing the length, so that the file can be parsed but contradicts itself.
TEST_F(Welmax, ExplainsWhatIsWrongInADamagedNetwork) {
  const std::string model = ConvolutionalNetwork({3}, {2, 3}).ToOnnx(8, 8);
  // The last case needs the explicit length, because a string made from a literal would end at its
  // zero byte and no longer have the length of the text it replaces.
  const struct {
    std::string before, after, reason;
  } cases[] = {
      {"weights0\n", "weights1\n", "weights1"},  // an input that no node provides
      {"\x08\x03\x08\x02\x08\x03\x08\x03", "\x08\x03\x08\x02\x08\x03\x08\x05",
       "weights0"},  // more weights than the file has
      {std::string("\x40\x03\x40\x03"), std::string("\x40\x00\x40\x03", 4), "kernel_shape"},  // 0 × 3 pixels
  };
  for (const auto& [before, after, reason] : cases) {
    std::string bad = model;
    const std::size_t place = bad.find(before);
    ASSERT_NE(place, std::string::npos) << reason;
    EXPECT_NE(LoadModel(bad.replace(place, before.size(), after)), 0) << reason;
    EXPECT_NE(std::string(getReason()).find(reason), std::string::npos) << getReason();
  }
  // Random damage must not cause a crash.
  std::mt19937 random(1);
  for (int round = 0; round < 60; ++round) {
    std::string bad = model;
    for (int i = 0; i < 3; ++i) bad[random() % bad.size()] = static_cast<char>(random());
    // The result is ignored, since some damage leaves a model that can still be loaded. The
    // undamaged model must load into the same context afterwards.
    LoadModel(bad);
  }
  EXPECT_EQ(LoadModel(model), 0) << getReason();
}

}  // namespace
}  // namespace tovi::test
