#include "platform/host/products/RadarKeys.h"

#include "platform/host/products/SARTexts.h"

namespace tovi {
namespace {

constexpr TextView productKey = u"SAR_Product_";

enum class Form { Text, Integer, Real, Boolean, Time, Object, List };

struct FormOfKeys {
  Form form;
  std::initializer_list<const char16_t*> names;  // without "SAR_Product_"
};
const FormOfKeys forms[] = {
    {Form::Integer,
     {u"Burst_Cols", u"Burst_Rows", u"Cols", u"CycleNumber", u"GridHeight", u"GridWidth", u"IncidenceAnglePolyOrder",
      u"MissionDataTakeId", u"OrbitNumberStart", u"OrbitNumberStop", u"RelOrbitNumberStart", u"RelOrbitNumberStop",
      u"Rows", u"SliceNumber"}},
    {Form::Real,
     {u"AzimuthPixelSpacing", u"AzimuthSteeringRate", u"AzimuthTimeInterval", u"CalibrationFactor", u"IncidenceAngle",
      u"IncidenceAngleMidSwath", u"PlatformHeading", u"ProductQualityIndex", u"RadarFrequency", u"RangePixelSpacing",
      u"RangeSamplingRate", u"ReferenceRange", u"SlantRangeTime", u"ZeroDopMinusAcqTime"}},
    {Form::Boolean,
     {u"AntennaAzimuthElementPatternApplied", u"AntennaAzimuthPatternApplied", u"AntennaElevationPatternApplied",
      u"AttitudeDataFileUsed", u"BistaticDelayCorrectionApplied", u"OrbitDataFileUsed",
      u"RangeSpreadingLossCompensationApplied", u"RawDataAnalysisUsed", u"RxVariationCorrectionApplied",
      u"ThermalNoiseCorrectionPerformed"}},
    {Form::Time,
     {u"AnchorTime", u"AscendingNodeTime", u"CollectStart", u"FirstLineUtcTime", u"LastLineUtcTime", u"StartTime",
      u"StopTime"}},
    {Form::Object, {u"BetaZeroSFPoly", u"GammaZeroSFPoly", u"IncidenceAngleCoefficients", u"SigmaZeroSFPoly"}},
    {Form::List,
     {u"Attitudes", u"AzimuthFmRates", u"Bursts", u"CoordinateConversion", u"DopplerCentroids",
      u"GeolocationGridPoints", u"InputDimensionsList", u"NoiseList", u"OrbitStateVectors", u"Slices",
      u"SwathMergeList", u"SwathProcParamsList", u"TerrainHeights"}},
};

// The beginnings of names that may have an ending like "_VV".
constexpr std::pair<const char16_t*, Form> beginnings[] = {
    {acquisitionKey, Form::Object},
    {u"SAR_Calibration_CalibrationVectors", Form::List},
    {u"SAR_Noise_NoiseVectors", Form::List},
    {u"SAR_Product_AntennaPatternList", Form::List},
    {u"SAR_Product_DownlinkInformationList", Form::List},
    {u"SAR_Product_QualityDataList", Form::List},
    {u"SAR_Product_RawDataAnalysisList", Form::List},
    {u"SAR_Product_ReplicaInformationList", Form::List},
    {u"SAR_Calibration_StartTime", Form::Time},
    {u"SAR_Calibration_StopTime", Form::Time},
    {u"SAR_Noise_StartTime", Form::Time},
    {u"SAR_Noise_StopTime", Form::Time},
};

Form FormOf(TextView name) {
  for (const auto& [beginning, form] : beginnings)
    if (name.starts_with(beginning)) return form;
  if (!name.starts_with(productKey)) return Form::Text;
  for (const auto& [form, names] : forms)
    for (const char16_t* known : names)
      if (name.substr(productKey.size()) == known) return form;
  return Form::Text;
}

bool IsOtherCase(TextView name, TextView known) { return name != known && EqualNoCase(name, known); }

Variant AsBoolean(const VARIANT& value) {
  if (value.vt == VT_BSTR) {
    const TextView text = Trim(View(value.bstrVal));
    if (EqualNoCase(text, u"true") || text == u"1" || text == u"-1") return Variant(true);
    if (EqualNoCase(text, u"false") || text == u"0") return Variant(false);
    return {};
  }
  bool isTrue = false;
  return To(value, isTrue) ? Variant(isTrue) : Variant();
}

Variant AsTime(const VARIANT& value) {
  std::int64_t microseconds = 0;
  if (value.vt == VT_BSTR && ParseTime(Trim(View(value.bstrVal)), microseconds)) return TimeToText(microseconds);
  double seconds = 0;
  if (Failed(RadarUtil::VariantToTime(value, seconds)) || !(std::abs(seconds) < 1e11)) return {};
  return TimeToText(static_cast<std::int64_t>(std::round(seconds * 1e6)));
}

template <class Interface, class Made>
Variant AsJSON(const VARIANT& value, const ComPtr<Made>& made) {
  if (value.vt != VT_BSTR) return Variant(ObjectOf<Interface>(value));
  return Succeeded(made->Parse(value.bstrVal)) ? Variant(made) : Variant();
}

}  // namespace

bool IsMisspeltSARKey(TextView name) {
  for (const auto& [beginning, form] : beginnings)
    if (IsOtherCase(name.substr(0, View(beginning).size()), beginning)) return true;
  const TextView productName = name.substr(std::min(name.size(), productKey.size()));
  if (IsOtherCase(name.substr(0, productKey.size()), productKey)) return true;
  for (const auto& [form, names] : forms)
    for (const char16_t* known : names)
      if (IsOtherCase(productName, known)) return true;
  return false;
}

Variant AsSARValue(TextView name, const VARIANT& value) {
  if (IsEmpty(value)) return {};
  double number = 0;
  Variant result;
  switch (FormOf(name)) {
    case Form::Integer:
      if (std::int32_t whole = 0; Succeeded(RadarUtil::VariantToValue(value, number)) && JSONTo(Variant(number), whole))
        return whole;
      return {};
    case Form::Real: return Succeeded(RadarUtil::VariantToValue(value, number)) ? Variant(number) : Variant();
    case Form::Boolean: return AsBoolean(value);
    case Form::Time: return AsTime(value);
    case Form::Object: result = AsJSON<IJSONObject>(value, MakeJSONObject()); break;
    case Form::List: result = AsJSON<IJSONArray>(value, MakeJSONArray()); break;
    case Form::Text: {
      String text;
      return To(value, text) ? Variant(text) : Variant();
    }
  }
  return result.vt == VT_UNKNOWN && !result.punkVal ? Variant() : result;
}

}  // namespace tovi
