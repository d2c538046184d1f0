// Small images with the metadata of radar products.
#pragma once

#include "platform/names/Names.h"
#include "platform/radar/SARProperties.h"
#include "tests/Support.h"

namespace tovi::test {

// Returns the same pixels with key properties. Lists and objects of the product can be texts in JSON.
inline ComPtr<Raster> MakeProduct(const ComPtr<Raster>& pixels, const Named& keys) {
  const ComPtr<Raster> product = Apply("IdentityFunction", {{u"Raster", ValueOf(pixels)}});
  for (const auto& [name, value] : keys)
    EXPECT_EQ(product->view.Dataset()->SetProperty(name, IsSARKey(name) ? AsSARValue(name, value) : value), S_OK);
  return product;
}

inline Named operator+(Named keys, const Named& more) {
  keys.insert(keys.end(), more.begin(), more.end());
  return keys;
}

// One line per second, from midnight on.
inline const Named lineTimes = {{u"SAR_Product_FirstLineUtcTime", u"2020-01-01T00:00:00"},
                                {u"SAR_Product_LastLineUtcTime", u"2020-01-01T00:01:00"},
                                {u"SAR_Product_AzimuthTimeInterval", 1.0}};

// Two vectors with values for columns 0 and 4. Their times are those of lines 0 and 2 in `lineTimes`.
inline String TableOf(TextView name, const char* early, const char* late) {
  const auto vector = [&](const char16_t* time, const char* values) {
    return FormatString(u"{\"azimuthTime\": \"2020-01-01T00:00:%s\", \"line\": 0, \"pixel\": \"0 4\", \"%s\": \"%s\"}",
                        time, name, FromUtf8(values));
  };
  return u"[" + vector(u"00", early) + u", " + vector(u"02", late) + u"]";
}

// Additional properties of calibrated images.
inline Named CalibratedTo(const char16_t* type) {
  const ComPtr<IPropertySet> settings = MakePropertySet(), history = MakePropertySet();
  settings->SetProperty(u"CalibrationType", Variant(type));
  history->SetProperty(u"RadiometricCalibration", Variant(settings));
  return {{c_name_ProcessingHistory, history}, {c_name_Unit, u"Intensity"}};
}

// Checks that the function fails with this code, and that its message contains these words.
inline void ExpectRefusal(const char* function, const Named& values, HRESULT code, TextView words) {
  ComPtr<BasicRasterDataset> dataset;
  EXPECT_EQ(Bind(function, values, dataset), code) << ToUtf8(words);
  EXPECT_NE(ErrorText().find(words), String::npos) << ToUtf8(words) << ": " << ToUtf8(ErrorText());
}

}  // namespace tovi::test
