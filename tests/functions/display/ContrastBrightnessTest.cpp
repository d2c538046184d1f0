/*
 * Checks a function that changes the contrast and brightness of byte rasters, with both offsets in
 * percent. The first test compares hand-computed cells, including clamping at both ends and types
 * that pass unchanged. The second looks at the case in which a valid result equals the NoData
 * value of the input.
 */
#include "tests/functions/display/OneRow.h"

namespace tovi::test::one_row {
namespace {

constexpr char adjust[] = "ContrastBrightnessFunction";

// Even without an offset, each byte rises by 1, because the middle grey, 127.5, becomes 128.
TEST(ContrastBrightness, ChangesBytesOnly) {
  const struct {
    rstPixelType type;
    double contrast, brightness;
    Values input, expected;
  } cases[] = {
      {rstU8, 0, 0, {0, 100, 254, 255, hole}, {1, 101, 255, 255, hole}},
      {rstU8, 50, 0, {100}, {73}},    // 128 - 27.5 · 2: twice as far from the middle grey
      {rstU8, -50, 0, {100}, {114}},  // 128 - 27.5 / 2
      {rstU8, 0, 10, {100}, {126}},   // 10 % of white are 25.5
      {rstU8, 0, -100, {100}, {0}},
      {rstU8, 100, 0, {127, 128}, {0, 255}},
      {rstU8, -120, 0, {3}, {128}},
      {rstS8, 0, 0, {-128, -1, 127}, {-127, 0, 127}},
      {rstS8, -100, 0, {-77}, {0}},
      {rstU16, 50, 50, {100}, {100}},
  };
  for (const auto& c : cases) {
    SCOPED_TRACE(::testing::Message() << "contrast " << c.contrast << ", brightness " << c.brightness);
    const Named offsets{{u"ContrastOffset", c.contrast}, {u"BrightnessOffset", c.brightness}};
    // Both bands get the same values and the second is compared, so the change has to reach beyond
    // the first band.
    const auto output = Apply(adjust, On(Line(c.type, {c.input, c.input}), offsets));
    ExpectConsistentReads(output);
    ExpectValues(Read(output, 1), c.expected);
  }
}

TEST(ContrastBrightness, WhiteIsNeverNoData) {
  const auto input = Line(rstU8, {{254, 255}});
  // The valid 254 rises to 255, the NoData value of the input, and still has to be read as valid
  // beside the real hole.
  input->view.noData = 255;
  ExpectValues(Read(Apply(adjust, On(input))), {255, hole});
}

}  // namespace
}  // namespace tovi::test::one_row
