#include "functions/trend/TrendParameters.h"

namespace tovi {

constexpr const char16_t *regressionTypeKey = u"RegressionType", *frequencyKey = u"Frequency", *orderKey = u"Order",
                         *dimensionKey = u"DimensionName", *cycleLengthKey = u"CycleLength";

std::int64_t TrendParameters::CoefficientCount() const {
  if (regressionType == toviTrendLinear) return 2;
  if (regressionType == toviTrendHarmonic && frequency >= 0) return 2 * std::int64_t{frequency} + 2;
  if (regressionType == toviTrendPolynomial && order >= 0) return std::int64_t{order} + 1;
  return 0;
}

Variant TrendParameters::ToProperty() const {
  const ComPtr<IPropertySet> set = MakePropertySet();
  set->SetProperty(regressionTypeKey, Variant(regressionType));
  if (regressionType == toviTrendHarmonic) set->SetProperty(frequencyKey, Variant(frequency));
  if (regressionType == toviTrendPolynomial) set->SetProperty(orderKey, Variant(order));
  set->SetProperty(dimensionKey, Variant(dimension));
  if (cycleLength) set->SetProperty(cycleLengthKey, Variant(*cycleLength));
  return Variant(set);
}

HRESULT ReadWholeNumber(IPropertySet* set, const char16_t* name, std::int32_t& out) {
  Variant value = PropertyOf(set, name);
  if (value.vt == VT_BSTR) RETURN_IF_FAILED(value.ChangeType(VT_I4));
  if (!IsEmpty(value)) To(value, out);
  return S_OK;
}

HRESULT ReadTrendParameters(const Raster& raster, TrendParameters& out) {
  const Variant property = raster.Property(c_name_TrendParameters);
  if (property.vt != VT_UNKNOWN) return S_FALSE;
  const ComPtr<IPropertySet> set = ObjectOf<IPropertySet>(property);
  if (!set) return E_INVALIDARG;
  TrendParameters read;
  RETURN_IF_FAILED(ReadWholeNumber(set, regressionTypeKey, read.regressionType));
  RETURN_IF_FAILED(ReadWholeNumber(set, frequencyKey, read.frequency));
  RETURN_IF_FAILED(ReadWholeNumber(set, orderKey, read.order));
  read.dimension = To<String>(PropertyOf(set, dimensionKey));
  if (double length = 0; To(PropertyOf(set, cycleLengthKey), length) && length > 0) read.cycleLength = length;
  out = std::move(read);
  return S_OK;
}

}  // namespace tovi
