#include "tests/Support.h"

namespace tovi::test {
namespace {

TEST(IdentityFunctionTest, ShowsItsInput) {
  for (const rstPixelType type : {rstU8, rstS16, rstF64}) {
    const auto input = MakeSpeckledRaster(3, type);
    const auto output = Apply("IdentityFunction", {{u"Raster", ValueOf(input)}});
    ExpectSound(output);
    EXPECT_EQ(output->view.pixelType, type);
    for (const std::int32_t band : {0, 1, 2}) ExpectValues(Read(output, band), Read(input, band));
  }
}

}  // namespace
}  // namespace tovi::test
