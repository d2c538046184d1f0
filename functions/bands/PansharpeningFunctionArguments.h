// Arguments of the pan-sharpening function.
#pragma once

#include "functions/bands/PansharpeningInputs.h"

namespace tovi {

// With I the weighted sum of the colour bands and P the panchromatic value, a band M becomes M + P - I or M * P / I.
enum toviPansharpeningType : std::int32_t {
  toviPansharpeningAdditive = 0,  // this and the next with equal weights
  toviPansharpeningRatio = 1,
  toviPansharpeningWeightedAdditive = 2,  // numbers that are no choice too
  toviPansharpeningWeightedRatio = 3,     // the Brovey transform
  toviPansharpeningGramSchmidt = 4,
};
inline constexpr Choice pansharpeningTypes[] = {{u"Additive", toviPansharpeningAdditive},
                                                {u"Ratio", toviPansharpeningRatio},
                                                {u"WeightedAdditive", toviPansharpeningWeightedAdditive},
                                                {u"WeightedRatio", toviPansharpeningWeightedRatio},
                                                {u"GramSchmidt", toviPansharpeningGramSchmidt}};

// Of red, green, blue and near infrared.
inline constexpr double usualPanWeights[] = {0.166, 0.167, 0.167, 0.5};

struct IPansharpeningFunctionArguments : ArgumentsInterface {
  static constexpr GUID iid = "152F5ADD-6A59-4A06-B826-A949E2CEF3DF"_guid;
  ARGUMENT(IUnknown*, MSImage)
  ARGUMENT(IUnknown*, PanImage)
  ARGUMENT(IUnknown*, InfraredImage)  // has the fourth weight when MSImage has three bands
  ARGUMENT(toviPansharpeningType, PansharpeningType, .fallback = toviPansharpeningWeightedAdditive,
           .choices = pansharpeningTypes, .whenAbsent = S_OK)
  ARGUMENT(IDoubleArray*, Weights)
  ARGUMENT(bool, KeepStatsHistogram, .fallback = true)  // for the host
};

struct IPansharpeningFunctionArguments2 : Interface<IPansharpeningFunctionArguments> {
  static constexpr GUID iid = "CF0A1F4E-5A42-4DFB-A80F-92B6C3369E37"_guid;
  // Readers of larger cells get the colours as they are. Absent: the colour cells' size; 0: no limit.
  ARGUMENT(double, MaximumPansharpeningCellsize, .resolves = false)
  ARGUMENT_ROW(bool, UseFourthBandOfMSAsIR, .resolves = false)  // in JSON it drops InfraredImage
  ARGUMENT_ROW(String, Sensor)                                  // for the host
};

class PansharpeningFunctionArguments final : public PansharpeningArguments<IPansharpeningFunctionArguments2> {
 public:
  explicit PansharpeningFunctionArguments(const ArgumentsClass& about);

  HRESULT FromJSON(IJSONObject* json, IRasterFunctionTemplateMapper* mapper) override;
  HRESULT Save(IStream* stream, bool clearDirty) override;

 private:
  void PutDefaults();
};

}  // namespace tovi
