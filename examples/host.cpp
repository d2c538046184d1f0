// A host in a single file. It opens a template of two functions, and prints where the ground is steep. First install
// the library:
//
//   cmake --install build/release --prefix DIR
//   c++ -std=c++20 -IDIR/include/quarnel host.cpp -LDIR/lib -lquarnelplatform -Wl,-rpath,DIR/lib -o host
//   ./host elevation.tif
#include <cstdio>

#include "quarnel.h"

using namespace tovi;

// 1 where the slope is above this number of degrees. `render Threshold --help` explains the arguments.
constexpr const char* steepGround = R"({
  "rasterFunction": "Threshold",
  "rasterFunctionArguments": {
    "Raster": {"rasterFunction": "Slope", "rasterFunctionArguments": {"DEM": "$Elevation"}},
    "Thresholds": "$Degrees"
  }
})";

// Opens the template without computing pixels. The values are texts, as they come from a form or a URL.
HRESULT FindSteepGround(const char* elevation, ComPtr<Raster>& out) {
  std::vector<String> warnings;
  const HRESULT result = OpenTemplate({steepGround, {{"Elevation", elevation}, {"Degrees", "30"}}}, out, warnings);
  for (const String& warning : warnings) std::fprintf(stderr, "host: %s\n", ToUtf8(warning).c_str());
  return result;
}

HRESULT Print(const Raster& raster) {
  constexpr std::int32_t columns = 64, rows = 24, bands = 1;
  const ComPtr<PixelBlock> block = PixelBlock::Create(columns, rows, bands, rstU8);
  RETURN_IF_FAILED(raster.Read(/*column=*/0, /*row=*/0, *block));
  for (std::int64_t i = 0; i < block->Count(); ++i) {
    std::putchar(!block->Mask(0).IsValid(i) ? ' ' : block->Pixels(0)[i] ? '#' : '.');
    if ((i + 1) % block->Width() == 0) std::putchar('\n');
  }
  return S_OK;
}

int main(int count, char** arguments) {
  ComPtr<Raster> steep;
  if (count == 2 && Succeeded(FindSteepGround(arguments[1], steep)) && Succeeded(Print(*steep))) return 0;
  std::fprintf(stderr, "host: %s\n", count == 2 ? texts::LibraryError().c_str() : "name a file of heights");
  return 1;
}
