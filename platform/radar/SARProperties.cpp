/*
 * Turns the loosely typed properties of a radar adapter into optional values and JSON objects. The
 * typed getters all fetch through Value, so a missing adapter, a missing key and a value of the
 * wrong type end alike, as none or null. ListOfBand builds on these getters to choose among lists
 * by polarisation.
 */
#include "platform/radar/SARProperties.h"

#include "platform/host/products/SARTexts.h"
#include "platform/host/rasters/Raster.h"

namespace tovi {
SARProperties::SARProperties(BasicRasterDataset& dataset) { dataset.get_RadarProperties(&m_adapter); }
SARProperties::SARProperties(const Raster& raster) {
  // A raster without a dataset leaves the adapter null, which makes this object false.
  if (BasicRasterDataset* dataset = raster.view.Dataset()) dataset->get_RadarProperties(&m_adapter);
}

ComPtr<BasicRasterDataset> SARProperties::Dataset() const {
  return CallGetter(m_adapter, &IRadarAdapter::get_Dataset).Query<BasicRasterDataset>();
}

Variant SARProperties::Value(const char16_t* name) const {
  Variant value;
  // Without an adapter the variant stays empty, and the getters below then find nothing to
  // convert.
  if (m_adapter) m_adapter->GetProperty(name, &value);
  return value;
}

std::optional<String> SARProperties::Text(const char16_t* name) const {
  const Variant value = Value(name);
  // Only real strings count: a number is not turned into text here.
  return value.vt == VT_BSTR ? std::optional<String>(View(value.bstrVal)) : std::nullopt;
}
std::optional<double> SARProperties::Number(const char16_t* name) const {
  double number = 0;
  return Succeeded(RadarUtil::VariantToValue(Value(name), number)) ? std::optional(number) : std::nullopt;
}
std::optional<std::int32_t> SARProperties::Integer(const char16_t* name) const {
  // Goes through double, so a key that Number can read as text or number is accepted if JSONTo can
  // then make it an integer.
  const std::optional<double> number = Number(name);
  std::int32_t whole = 0;
  return number && JSONTo(Variant(*number), whole) ? std::optional(whole) : std::nullopt;
}
std::optional<double> SARProperties::Time(const char16_t* name) const {
  double seconds = 0;
  return Succeeded(RadarUtil::VariantToTime(Value(name), seconds)) ? std::optional(seconds) : std::nullopt;
}
ComPtr<IJSONObject> SARProperties::Object(const char16_t* name) const { return ObjectOf<IJSONObject>(Value(name)); }
ComPtr<IJSONArray> SARProperties::List(const char16_t* name) const { return ObjectOf<IJSONArray>(Value(name)); }

ComPtr<IJSONArray> SARProperties::ListOfBand(const char16_t* name, std::int32_t band) const {
  constexpr TextView polarisations[] = {u"HH", u"HV", u"VH", u"VV"};
  Variant value;
  if (const ComPtr<BasicRasterDataset> dataset = Dataset()) dataset->GetBandProperty(c_name_BandName, band, &value);
  const String polarisation = To<String>(value);
  if (const auto listOfBand = List((String(name) + u"_" + polarisation).c_str())) return listOfBand;
  // If the product states no polarisation, that of the band stands in, and the test below cannot
  // reject the band.
  const String productPolarisation = Text(u"SAR_Product_Polarisation").value_or(polarisation);
  // A VV band in a product of "HH HV" gets null, and in one of "VV VH" the list without a suffix.
  // A band whose name is no polarisation gets that list as well.
  const bool isOfOtherProduct = std::ranges::find(polarisations, polarisation) != std::end(polarisations) &&
                                FindNoCase(productPolarisation, polarisation) < 0;
  return isOfOtherProduct ? nullptr : List(name);
}

}  // namespace tovi
