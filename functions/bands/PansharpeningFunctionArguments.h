// Arguments of the pan-sharpening function.
#pragma once

#include "functions/bands/PansharpeningInputs.h"

namespace tovi {

// The arguments hold the type as a 32-bit number and are saved with it, so a number must keep its
// meaning. Types 0 and 1 estimate the weights, while 2 and 3 are the same formulas with the given
// Weights.
enum toviPansharpeningType : std::int32_t {
  toviPansharpeningAdditive = 0,
  toviPansharpeningRatio = 1,
  toviPansharpeningWeightedAdditive = 2,  // used for any unknown number, too
  toviPansharpeningWeightedRatio = 3,     // the Brovey transform
  toviPansharpeningGramSchmidt = 4,
};
inline constexpr Choice pansharpeningTypes[] = {
    {u"Additive", toviPansharpeningAdditive,
     u"adds the difference between PanImage and the sum of the colours; estimates its weights"},
    {u"Ratio", toviPansharpeningRatio, u"multiplies by the ratio of PanImage to that sum; estimates its weights"},
    {u"WeightedAdditive", toviPansharpeningWeightedAdditive, u"the same as Additive, with Weights"},
    {u"WeightedRatio", toviPansharpeningWeightedRatio, u"the same as Ratio, with Weights"},
    {u"GramSchmidt", toviPansharpeningGramSchmidt,
     u"adds that difference, weighted by how much each colour varies with the sum"}};

struct IPansharpeningFunctionArguments : ArgumentsInterface {
  static constexpr GUID iid = "152F5ADD-6A59-4A06-B826-A949E2CEF3DF"_guid;
  ARGUMENT(IUnknown*, MSImage,
           .help = u"The multispectral image, with three or four bands: red, green, blue and near infrared.")
  ARGUMENT(IUnknown*, PanImage,
           .help = u"The panchromatic image, with one band and smaller cells. The output has its cells.")
  ARGUMENT(IUnknown*, InfraredImage, .need = Need::Never, .onlyWith = {u"UseFourthBandOfMSAsIR", {false}},
           .help = u"A near infrared image that is used if MSImage has three bands.")
  ARGUMENT(toviPansharpeningType, PansharpeningType, .fallback = toviPansharpeningWeightedAdditive,
           .choices = pansharpeningTypes, .codeIfAbsent = S_OK, .help = u"The pansharpening method.")
  ARGUMENT(IDoubleArray*, Weights,
           .help =
               u"The weights of red, green, blue and near infrared in the panchromatic band, which must have the unit "
               u"of MSImage. Default: the weights are estimated.")
  ARGUMENT(bool, KeepStatsHistogram, .fallback = true, .hasNoEffect = true)
};

// Extends the first interface under an iid of its own, because a COM interface must not change
// once clients use its iid.
struct IPansharpeningFunctionArguments2 : Interface<IPansharpeningFunctionArguments> {
  static constexpr GUID iid = "CF0A1F4E-5A42-4DFB-A80F-92B6C3369E37"_guid;
  // 0 is a value with a meaning of its own, no limit, and differs from an absent argument, which
  // stands for the cell size of MSImage.
  ARGUMENT(
      double, MaximumPansharpeningCellsize, .low = 0, .settersAcceptAnyNumber = true, .acceptsCatalogFields = false,
      .helpOmitsDefault = true,
      .help = u"The largest cells that are sharpened, in map units. Default: the cell size of MSImage. 0 is no limit.")
  ARGUMENT_WITHOUT_ACCESSORS(bool, UseFourthBandOfMSAsIR, .acceptsCatalogFields = false,
                             .help = u"Whether the fourth band of MSImage replaces InfraredImage.")
  ARGUMENT_WITHOUT_ACCESSORS(String, Sensor, .hasNoEffect = true)
};

class PansharpeningFunctionArguments final : public PansharpeningArguments<IPansharpeningFunctionArguments2> {
 public:
  explicit PansharpeningFunctionArguments(const ArgumentsClass& about) : PansharpeningArguments(about) {
    // Stores the type as a value, so that a new object already contains 2 and does not depend on
    // the fallback.
    PutDefaultType();
  }

  HRESULT FromJSON(IJSONObject* json, IRasterFunctionTemplateMapper* mapper) override {
    // The base class must read the JSON first, because the switch tested below is one of the
    // arguments that it fills.
    RETURN_IF_FAILED(PansharpeningArguments::FromJSON(json, mapper));
    // The two arguments exclude each other, as onlyWith states in the row of InfraredImage. If the
    // JSON contains both, the switch wins.
    if (UseFourthBandOfMSAsIR(*this)) Remove(InfraredImage);
    return S_OK;
  }
  // The oldest document version has no Gram-Schmidt transform, so the default type is saved instead.
  HRESULT Save(IStream* stream, bool clearDirty) override {
    constexpr std::int32_t oldestDocument = 4;
    // The test for a null stream comes first, so that no version is asked of it; the base class
    // handles that case. A version 4 document with any type but Gram-Schmidt is also saved
    // unchanged.
    if (!stream || GetDocumentVersion(stream) != oldestDocument ||
        PansharpeningType(*this) != toviPansharpeningGramSchmidt)
      return PansharpeningArguments::Save(stream, clearDirty);
    return Guard([&] {
      const ComPtr<BasicFunctionArguments> older = Copy();
      // The cast relies on Copy returning an object of this same class.
      static_cast<PansharpeningFunctionArguments&>(*older).PutDefaultType();
      // This calls the same method again, but only once: the copy now has type 2 instead of 4, so
      // it takes the branch of the base class above.
      return older->Save(stream, clearDirty);
    });
  }

 private:
  void PutDefaultType() { PutValue(PansharpeningType, Variant(std::int32_t{toviPansharpeningWeightedAdditive})); }
};

}  // namespace tovi
