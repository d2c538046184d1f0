// Arguments of the CCDC function.
#pragma once

#include "platform/pelmora/function/BandLists.h"
#include "platform/pelmora/function/TypedArguments.h"

namespace tovi {

struct ICCDCFunctionArguments : ArgumentsInterface {
  static constexpr GUID iid = "04D78906-E91D-451B-AAC9-E236FE860448"_guid;
  ARGUMENT(IUnknown*, Raster)
  ARGUMENT(ILongArray*, BandIDs, .resolves = false)       // that are modelled, from 0; none: all
  ARGUMENT(ILongArray*, TmaskBandIDs, .resolves = false)  // in which clouds and shadows are looked for, from 0
  ARGUMENT(double, UpdatingFrequency, .fallback = 1, .low = 0, .resolves = false)  // in years
  ARGUMENT(double, ChiSquareProb, .fallback = 0.99, .low = std::numeric_limits<double>::denorm_min(), .high = 1,
           .resolves = false)
  ARGUMENT(std::int32_t, MinNumberAnomaly, .fallback = 6, .low = 1, .resolves = false)
};

class CCDCFunctionArguments final : public FunctionArguments<ICCDCFunctionArguments> {
 public:
  using FunctionArguments::FunctionArguments;

  HRESULT get_BandIDs(ILongArray** out) override { return GetBands(BandIDs, out); }
  HRESULT get_TmaskBandIDs(ILongArray** out) override { return GetBands(TmaskBandIDs, out); }

 private:
  HRESULT GetBands(const Argument<ILongArray*>& list, ILongArray** out) {
    if (!out) return E_POINTER;
    *out = nullptr;
    return Guard([&]() -> HRESULT {
      const ComPtr<ILongArray> bands = BandIndicesOf(list.Value(*this));
      return bands ? HandOut(bands, out) : S_FALSE;
    });
  }
};

}  // namespace tovi
