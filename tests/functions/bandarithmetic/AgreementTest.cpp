// Computes random pixels with every index and pair of pixel types, and with random expressions. Then agreement.py
// computes them with numpy.
#include <filesystem>
#include <fstream>
#include <random>

#include "platform/host/pixels/PixelRows.h"
#include "tests/Support.h"

namespace tovi::test {
namespace {

// Each record in the cases file has 4 leading numbers, then values and flags for 6 + 3 bands of 64
// pixels: 4 + 2 * 9 * 64 = 1156 doubles. Changing these counts changes the layout that the script
// has to read.
constexpr std::int32_t pixels = 64, inputBands = 6, outputBands = 3;
constexpr rstPixelType types[] = {rstU8, rstU16, rstS16, rstU32, rstS32, rstF32, rstF64};

// Each test gets its own folder and a generator with the default seed, so a rerun of the same
// program draws the same numbers. Compute appends records, and ExpectAgreement must come last,
// because it closes their file.
class Agreement : public ::testing::Test {
 protected:
  Agreement() {
    std::string folder = std::filesystem::temp_directory_path() / "quarnel-XXXXXX";
    m_folder = mkdtemp(folder.data());
    m_cases.open(m_folder / "cases", std::ios::binary);
  }
  ~Agreement() override { std::filesystem::remove_all(m_folder); }

  // Returns a random number below `count`.
  std::uint32_t Any(std::uint32_t count) { return static_cast<std::uint32_t>(m_random() % count); }

  // Returns small numbers, reflectances, numbers from the whole range, or its ends.
  double Value(rstPixelType type) {
    const auto [low, high] = QueryMinMax(type);
    const double share = static_cast<double>(m_random()) / 4294967296.0;
    if (IsFloating(type)) {
      // BandArithmeticTest expects 0 from an index whose bands are 0.1 and 0.06, a pair that
      // random numbers would hardly hit.
      constexpr double ends[] = {
          0,     -0.0, 1,   std::numeric_limits<double>::quiet_NaN(), std::numeric_limits<double>::infinity(),
          -1e30, 0.1,  0.06};
      const double values[] = {Any(12) - 3.0, share, (share - 0.5) * std::pow(10, Any(20)), ends[Any(8)]};
      const double value = values[Any(4)];
      // The file must hold what an F32 band can hold, otherwise the script would start from more
      // digits than the function.
      return type == rstF32 ? static_cast<double>(static_cast<float>(value)) : value;
    }
    const double ends[] = {0, 1, low, high};
    // For U8 the first two often leave the range, and the clamp below turns -3 into 0 and 5000
    // into 255.
    const double values[] = {Any(12) - 3.0, std::floor(share * 10000), low + std::floor(share * (high - low)),
                             ends[Any(4)]};
    return std::clamp(values[Any(4)], low, high);
  }

  Picture RandomPicture(rstPixelType type) {
    Picture picture{.columns = pixels / 4, .rows = 4, .type = type, .bands = {}};
    for (std::int32_t band = 0; band < inputBands; ++band) {
      Values values(pixels);
      // A value starts as a hole, and about one in ten stays one. Each band has holes of its own.
      for (auto& value : values)
        if (Any(10)) value = Value(type);
      picture.bands.push_back(std::move(values));
    }
    return picture;
  }

  // Writes everything as doubles, which can represent all values of all types.
  void Write(double number) { m_cases.write(reinterpret_cast<const char*>(&number), sizeof number); }
  void Write(const std::vector<Values>& bands, std::int32_t count) {
    // Bands that the picture lacks become zeros with the flag 0, which keeps the length of a
    // record fixed. A hole is also written as 0, and its flag tells it from a real 0.
    for (std::int32_t band = 0; band < count; ++band)
      for (std::size_t i = 0; i < pixels; ++i)
        Write(band < std::ssize(bands) ? bands[static_cast<std::size_t>(band)][i].value_or(0) : 0);
    for (std::int32_t band = 0; band < count; ++band)
      for (std::size_t i = 0; i < pixels; ++i)
        Write(band < std::ssize(bands) && bands[static_cast<std::size_t>(band)][i].has_value());
  }

  void Compute(std::int32_t method, const String& bands, const Picture& picture, rstPixelType outputType) {
    const auto output =
        ComputedInType(Apply("BandArithmeticFunction",
                             {{u"Raster", ValueOf(MakeRaster(picture))}, {u"Method", method}, {u"BandIndexes", bands}}),
                       outputType);
    // This block is thrown away. The read shows whether the method supports the output type:
    // E_NOTIMPL is accepted and recorded as a 0 in fourth place, with no computed bands.
    const HRESULT result =
        output->Read(0, 0, *PixelBlock::Create(picture.columns, picture.rows, output->BandCount(), outputType));
    ASSERT_TRUE(result == S_OK || result == E_NOTIMPL);
    std::vector<Values> computed;
    for (std::int32_t band = 0; band < output->BandCount() && result == S_OK; ++band)
      computed.push_back(Read(output, band));
    for (const std::int32_t number : {method, static_cast<std::int32_t>(picture.type),
                                      static_cast<std::int32_t>(outputType), result == S_OK ? 1 : 0})
      Write(number);
    Write(picture.bands, inputBands);
    Write(computed, outputBands);
  }

  void ExpectAgreement() {
    // Without closing, the last records could still be in the stream's buffer when the script
    // reads the file.
    m_cases.close();
    const std::string script = SourceFile("tests/functions/bandarithmetic/agreement.py");
    EXPECT_EQ(std::system(("/usr/bin/python3 " + script + " " + m_folder.string()).c_str()), 0);
  }

  // Adds few parentheses, so that the precedence of operators matters.
  std::string RandomExpression(int depth) {
    constexpr const char* numbers[] = {"2", "0.5", "3.", ".25", "1e-2", "10"};
    const char* const blank = Any(2) ? " " : "";
    if (depth == 0) return Any(3) ? (Any(2) ? "B" : "b") + std::to_string(Any(inputBands) + 1) : numbers[Any(6)];
    switch (Any(7)) {
      case 0: return std::string("-") + blank + RandomExpression(depth - 1);
      case 1: return "(" + RandomExpression(depth - 1) + blank + ")";
      default:
        // The right side gets a depth from 0 to depth - 1, so both sides shrink and the recursion
        // ends.
        return RandomExpression(depth - 1) + blank + "+-*/^"[Any(5)] + blank +
               RandomExpression(static_cast<int>(Any(static_cast<std::uint32_t>(depth))));
    }
  }

  std::mt19937 m_random;
  std::filesystem::path m_folder;
  std::ofstream m_cases;
};

TEST_F(Agreement, OfIndicesWithNumpy) {
  for (const rstPixelType inputType : types) {
    const Picture picture = RandomPicture(inputType);
    constexpr std::int32_t savi = 2, tsavi = 3, pvi = 6, wndwi = 23,
                           last = 29;  // of functions/bandarithmetic/Indices.h
    // Method 0 is left to the next test. The loops write 7 * 29 * 7 = 1421 records.
    for (std::int32_t method = 1; method <= last; ++method) {
      // Some formulas have constants after the bands.
      const String bands = method == savi    ? u"1 2 0.5"
                           : method == tsavi ? u"1 2 1.2 0.04 0.08"
                           : method == pvi   ? u"1 2 1.7 0.3"
                           : method == wndwi ? u"1 2 3 0.3"
                                             : u"1 2 3 4 5 6";
      for (const rstPixelType outputType : types) Compute(method, bands, picture, outputType);
    }
  }
  ExpectAgreement();
}

TEST_F(Agreement, OfExpressionsWithAnotherEvaluator) {
  std::ofstream texts(m_folder / "expressions");
  for (int i = 0; i < 500; ++i) {
    // A formula without a band, such as "5 + 3", fails with E_FAIL, which Compute does not accept.
    // The leading term gives each formula a band.
    const std::string text = "B1 * 0 + " + RandomExpression(static_cast<int>(Any(5)));
    constexpr rstPixelType outputTypes[] = {rstF32, rstF64, rstU8, rstU16, rstS16};
    // Line n belongs to record n, so texts and records must be written in the same order.
    texts << text << '\n';
    constexpr std::int32_t userDefined = 0;
    Compute(userDefined, FromUtf8(text), RandomPicture(types[Any(7)]), outputTypes[Any(5)]);
  }
  texts.close();
  ExpectAgreement();
}

}  // namespace
}  // namespace tovi::test
