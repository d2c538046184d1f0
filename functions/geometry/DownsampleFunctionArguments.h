// Arguments of the downsample function.
#pragma once

#include "platform/toolkit/arguments/CommonChoices.h"
#include "platform/toolkit/arguments/TypedArguments.h"

namespace tovi {

struct IDownsampleFunctionArguments : ArgumentsInterface {
  static constexpr GUID iid = "1BF50257-9523-4587-95C3-C0CEAA34F0D0"_guid;
  ARGUMENT(IUnknown*, Raster)
  // `.kindInCatalog = ArgumentKind::Raster`: a reference to a catalog's field gets texts and objects, but no numbers.
  ARGUMENT(rstResamplingTypes, ResamplingMethod, .fallback = rstBilinear, .choices = resamplingTypes,
           .kindInCatalog = ArgumentKind::Raster,
           .help = u"The resampling method, also after smoothing. Rasters of classes keep their own method.")
  ARGUMENT(double, StartBlurAtScaleFactor, .fallback = 2, .low = 0, .kindInCatalog = ArgumentKind::Raster,
           .help = u"The raster is smoothed if the requested cells are at least this many times as wide as its own.")
  ARGUMENT(double, StopBlurAllAtScaleFactor, .fallback = 3, .low = 0, .kindInCatalog = ArgumentKind::Raster,
           .help =
               u"Above this ratio of cell widths, only the pixels that resampling needs are smoothed. This is faster, "
               u"and does not change results.")
};

// Hosts get 0 for an absent number, but the function uses the default.
class DownsampleFunctionArguments final : public FunctionArguments<IDownsampleFunctionArguments> {
 public:
  using FunctionArguments::FunctionArguments;

  HRESULT get_ResamplingMethod(rstResamplingTypes* out) override {
    return ZeroWhenAbsent(FunctionArguments::get_ResamplingMethod(out), out);
  }
  HRESULT get_StartBlurAtScaleFactor(double* out) override {
    return ZeroWhenAbsent(FunctionArguments::get_StartBlurAtScaleFactor(out), out);
  }
  HRESULT get_StopBlurAllAtScaleFactor(double* out) override {
    return ZeroWhenAbsent(FunctionArguments::get_StopBlurAllAtScaleFactor(out), out);
  }

 private:
  template <class T>
  static HRESULT ZeroWhenAbsent(HRESULT result, T* out) {
    if (result == S_FALSE) *out = T{};
    return result;
  }
};

}  // namespace tovi
