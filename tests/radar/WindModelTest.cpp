#include "platform/radar/WindModel.h"

#include "tests/Support.h"

namespace tovi::test {
namespace {

double CosineOf(double degrees) { return std::cos(degrees * M_PI / 180); }

// The expected values are those of xsarsea, another implementation.
TEST(WindModelTest, ConvertsBetweenWindSpeedAndSigmaNought) {
  const struct {
    double incidence, speed, direction, sigmaNought;
  } cases[] = {{20, 1, 0, 0.1069126475},     {20, 10, 90, 0.5156930151},   {30, 1, 180, 0.005759546878},
               {30, 5, 45, 0.04055108714},   {30, 10, 0, 0.1397683467},    {40, 5, 90, 0.006760798117},
               {40, 10, 135, 0.02736674727}, {50, 1, 135, 0.000798107279}, {50, 10, 180, 0.02337122592}};
  for (const auto& [incidence, speed, direction, sigmaNought] : cases) {
    SCOPED_TRACE(testing::Message() << incidence << ' ' << speed << ' ' << direction);
    const WindModel model(incidence);
    EXPECT_NEAR(model.SigmaNoughtOf(speed, CosineOf(direction)) / sigmaNought, 1, 1e-8);
    EXPECT_NEAR(model.SpeedOf(sigmaNought, CosineOf(direction)), speed, 1e-6);
  }
}

// At 30 degrees the sea is brightest at 32.24 m/s when the wind blows towards the radar.
TEST(WindModelTest, ReturnsTheLowestSpeedOrNaNIfTooDarkOrTooBright) {
  const WindModel model(30);
  const double brightest = model.SigmaNoughtOf(32.24, 1);
  EXPECT_GT(brightest, model.SigmaNoughtOf(32.1, 1));
  EXPECT_GT(brightest, model.SigmaNoughtOf(32.4, 1));
  EXPECT_NEAR(model.SpeedOf(brightest * 0.9999999, 1), 32.24, 0.1);
  EXPECT_TRUE(std::isnan(model.SpeedOf(brightest * 1.0001, 1)));
  const double afterwards = model.SpeedOf(model.SigmaNoughtOf(45, 1), 1);
  EXPECT_LT(afterwards, 32);
  EXPECT_NEAR(model.SigmaNoughtOf(afterwards, 1), model.SigmaNoughtOf(45, 1), 1e-9);

  // The lowest speed of the model is 0.2 m/s.
  EXPECT_NEAR(model.SpeedOf(model.SigmaNoughtOf(0.21, 0), 0), 0.21, 1e-6);
  for (const double dark : {model.SigmaNoughtOf(0.19, 0), 0.0, -1.0, std::nan("")})
    EXPECT_TRUE(std::isnan(model.SpeedOf(dark, 0))) << dark;
}

}  // namespace
}  // namespace tovi::test
