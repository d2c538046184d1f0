// Prints the first row of a template with a function outside the library: pressures PLUGIN HEIGHTS
#include <cstdio>

#include "quarnel.h"

using namespace tovi;

// The air pressure at a thousand times these heights.
constexpr const char* pressures = R"({"rasterFunction": "AirPressure", "rasterFunctionArguments": {
  "Raster": {"rasterFunction": "Arithmetic", "rasterFunctionArguments": {
    "Raster": "$Heights", "Raster2": 1000, "Operation": "Product"}}}})";

int main(int, char** arguments) {
  ComPtr<Raster> raster;
  std::vector<String> warnings;
  const auto block = PixelBlock::Create(8, 1, 1, rstF32);
  if (Failed(LoadClassLibrary(arguments[1])) ||
      Failed(OpenTemplate({pressures, {{"Heights", arguments[2]}}}, raster, warnings)) ||
      Failed(raster->Read(0, 0, *block)) || !warnings.empty()) {
    std::fprintf(stderr, "%s\n", texts::LibraryError().c_str());
    return 1;
  }
  for (int i = 0; i < 8; ++i) std::printf("%.0f ", block->Pixels<float>(0)[i]);
}
