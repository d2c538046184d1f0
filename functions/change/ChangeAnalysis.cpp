#include "functions/change/ChangeAnalysis.h"

#include "platform/toolkit/arguments/Arguments.h"

namespace tovi {

constexpr const char16_t* analysisType = u"AnalysisType";
constexpr const char16_t *ccdcType = u"CCDC", *landTrendrType = u"LandTrendr";

std::vector<String> ModelBandNames(ChangeAnalysis analysis, TextView band) {
  const String name(band);
  std::vector<String> names = {FormatString(u"%s_%s", name, c_value_Slope),
                               FormatString(u"%s_%s", name, c_value_Intercept)};
  if (analysis == ChangeAnalysis::CCDC) {
    for (int harmonic = 1; harmonic <= ccdcHarmonics; ++harmonic)
      for (const char16_t* const part : {c_value_Harmonic_sin, c_value_Harmonic_cos})
        names.push_back(FormatString(u"%s_%s_%d", name, part, harmonic));
    names.push_back(FormatString(u"%s_%s", name, c_value_RMSE));
  } else {
    for (const char16_t* const part : {u"Fitted_Value", c_value_RMSE, u"Change_Magnitude"})
      names.push_back(FormatString(u"%s_%s", name, part));
  }
  return names;
}

Variant ChangeAnalysisParameters(ChangeAnalysis analysis, TextView timeDimension) {
  const ComPtr<IPropertySet> parameters = MakePropertySet();
  const bool isCCDC = analysis == ChangeAnalysis::CCDC;
  parameters->SetProperty(analysisType, Variant(isCCDC ? ccdcType : landTrendrType));
  if (isCCDC) {
    parameters->SetProperty(u"RegressionType", Variant(1));  // harmonic regression
    parameters->SetProperty(u"Frequency", Variant(ccdcHarmonics));
  }
  parameters->SetProperty(u"DimensionName", Variant(String(timeDimension)));
  return Variant(parameters.Get());
}

HRESULT AnalysisOf(const Raster& raster, ChangeAnalysis& out) {
  Variant value = raster.Property(c_name_ChangeAnalysisParameters);  // a set of parameters, or the type as a text
  if (value.vt != VT_BSTR) value = PropertyOf(PropertiesOf(value), analysisType);
  if (value.vt != VT_BSTR) return E_NOT_CHANGE_ANALYSIS;
  const TextView type = View(value.bstrVal);
  if (type != ccdcType && type != landTrendrType) return E_NOT_CHANGE_ANALYSIS;
  out = type == ccdcType ? ChangeAnalysis::CCDC : ChangeAnalysis::LandTrendr;
  return S_OK;
}

}  // namespace tovi
