// Arguments of the CCDC function.
#pragma once

#include "platform/pelmora/arguments/BandLists.h"
#include "platform/pelmora/arguments/TypedArguments.h"

namespace tovi {

struct ICCDCFunctionArguments : ArgumentsInterface {
  static constexpr GUID iid = "04D78906-E91D-451B-AAC9-E236FE860448"_guid;
  ARGUMENT(IUnknown*, Raster,
           .help =
               u"A multidimensional raster of images over more than a year, at least twelve of them. Of several "
               u"variables only the first counts.")
  ARGUMENT(ILongArray*, BandIDs, .resolves = false,
           .help =
               u"The bands that are modelled, counted from 0; without them all are. A text in a template, like \"1 "
               u"2\", counts from 1.")
  ARGUMENT(ILongArray*, TmaskBandIDs, .resolves = false,
           .help =
               u"The bands in which clouds and shadows are looked for, such as green and short-wave infrared, counted "
               u"from 0; without them none are. A text in a template counts from 1.")
  ARGUMENT(double, UpdatingFrequency, .fallback = 1, .low = 0, .resolves = false,
           .help = u"After how many years of new images the model of a pixel is fitted again.")
  ARGUMENT(double, ChiSquareProb, .fallback = 0.99, .low = above0, .high = 1, .resolves = false,
           .help = u"How sure it must be that an image does not fit the model; a lower number finds more changes.")
  ARGUMENT(std::int32_t, MinNumberAnomaly, .fallback = 6, .low = 1, .resolves = false,
           .help = u"How many images in a row must not fit the model to count as a change.")
};

class CCDCFunctionArguments final : public FunctionArguments<ICCDCFunctionArguments> {
 public:
  using FunctionArguments::FunctionArguments;

  HRESULT get_BandIDs(ILongArray** out) override { return GetBands(BandIDs, out); }
  HRESULT get_TmaskBandIDs(ILongArray** out) override { return GetBands(TmaskBandIDs, out); }

 private:
  HRESULT GetBands(const Argument<ILongArray*>& list, ILongArray** out) {
    return GuardOut(out, [&]() -> HRESULT {
      const ComPtr<ILongArray> bands = BandIndicesOf(list.Value(*this));
      return bands ? HandOut(bands, out) : S_FALSE;
    });
  }
};

}  // namespace tovi
