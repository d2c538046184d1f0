// Arguments of the CCDC function.
#pragma once

#include "platform/toolkit/arguments/BandLists.h"
#include "platform/toolkit/arguments/TypedArguments.h"

namespace tovi {

// CCDCFunction::ReadSettings checks the limits of the three numbers again and refuses values
// outside them, so a changed limit has to be changed in both places. It also converts
// UpdatingFrequency to days: the fallback of 1 year becomes 365.25.
struct ICCDCFunctionArguments : ArgumentsInterface {
  static constexpr GUID iid = "04D78906-E91D-451B-AAC9-E236FE860448"_guid;
  static constexpr bool onlyRastersAcceptCatalogFields = true;
  ARGUMENT(IUnknown*, Raster,
           .help =
               u"A multidimensional raster of images: at least twelve, over more than a year. If it has several "
               u"variables, the first one is used.")
  ARGUMENT(ILongArray*, BandIDs,
           .help =
               u"The bands that are modelled, counted from 0. Default: all bands. Only in a template file, a text like "
               u"\"1 2\" counts from 1.")
  ARGUMENT(ILongArray*, TmaskBandIDs,
           .help =
               u"The bands that show clouds and shadows, such as green and short-wave infrared, counted from 0. "
               u"Default: clouds are not masked. Only in a template file, a text counts from 1.")
  ARGUMENT(double, UpdatingFrequency, .fallback = 1, .low = 0,
           .help = u"The interval after which the model of a pixel is fitted again, in years.")
  ARGUMENT(double, ChiSquareProb, .fallback = 0.99, .low = above0, .high = 1,
           .help = u"The confidence at which an image counts as an anomaly. Lower numbers find more changes.")
  ARGUMENT(std::int32_t, MinNumberAnomaly, .fallback = 6, .low = 1,
           .help = u"The number of successive anomalies that count as a change.")
};

// Overrides the getters of both band lists so that callers receive band indices, whatever form the
// stored value has.
class CCDCFunctionArguments final : public FunctionArguments<ICCDCFunctionArguments> {
 public:
  using FunctionArguments::FunctionArguments;

  HRESULT get_BandIDs(ILongArray** out) override { return GetBands(BandIDs, out); }
  HRESULT get_TmaskBandIDs(ILongArray** out) override { return GetBands(TmaskBandIDs, out); }

 private:
  // Uses the same BandIndicesOf conversion as CCDCFunction::ReadSettings, so a caller reads the
  // indices that the function works with.
  HRESULT GetBands(const Argument<ILongArray*>& list, ILongArray** out) {
    return GuardOut(out, [&]() -> HRESULT {
      const ComPtr<ILongArray> bands = BandIndicesOf(list.Value(*this));
      // A missing list is no error, but S_FALSE passes a check for failure, so callers have to
      // look at the result before they use it.
      return bands ? CopyToOut(bands, out) : S_FALSE;
    });
  }
};

}  // namespace tovi
