// A host in one file. It chains two functions, and prints where the ground is steep. First install the library:
//
//   cmake --install build/release --prefix DIR
//   c++ -std=c++20 -IDIR/include/quarnel host.cpp -LDIR/lib -lquarnelplatform -Wl,-rpath,DIR/lib -o host
//   ./host elevation.tif
#include <cstdio>

#include "platform/pelmora/function/FunctionCall.h"
#include "platform/runtime/ErrorInfo.h"
#include "platform/runtime/FileNames.h"
#include "platform/runtime/Files.h"
#include "platform/runtime/Path.h"

using namespace tovi;

// 1 where the slope is above 30 degrees. Nothing is computed yet.
HRESULT FindSteepGround(const char* elevation, ComPtr<Raster>& out) {
  constexpr std::int32_t constant = 0;  // a ThresholdType; `render --list Threshold` names them
  ComPtr<Raster> slope;
  RETURN_IF_FAILED(LoadClassLibrary(ToFileName(JoinPath(InstallFolder(), u"libquarnel.so"))));
  RETURN_IF_FAILED(ApplyFunction({u"SlopeFunction", {{u"DEM", FromFileName(elevation)}}}, slope));
  return ApplyFunction(
      {u"ThresholdFunction", {{u"Raster", slope}, {u"ThresholdType", constant}, {u"Thresholds", 30.0}}}, out);
}

HRESULT Print(const Raster& raster) {
  const ComPtr<PixelBlock> block = PixelBlock::Create(64, 24, 1, rstU8);
  RETURN_IF_FAILED(raster.Read(0, 0, *block));
  for (std::int64_t i = 0; i < block->Count(); ++i) {
    std::putchar(!block->Mask(0).IsValid(i) ? ' ' : block->Pixels(0)[i] ? '#' : '.');
    if ((i + 1) % block->Width() == 0) std::putchar('\n');
  }
  return S_OK;
}

int main(int count, char** words) {
  ComPtr<Raster> steep;
  if (count == 2 && Succeeded(FindSteepGround(words[1], steep)) && Succeeded(Print(*steep))) return 0;
  std::fprintf(stderr, "host: %s\n", count == 2 ? ToUtf8(ErrorText()).c_str() : "name a file of heights");
  return 1;
}
