// Reads the keys of a radar product, such as "SAR_Product_Rows", as the types that functions need.
//
//   const SARProperties keys(*input.raster);                       // false when the raster is no radar product
//   keys.Number(u"SAR_Product_AzimuthTimeInterval")                // std::optional; none when missing or ill-typed
//   keys.Time(u"SAR_Product_FirstLineUtcTime")                     // seconds since 1858-11-17
//   ElementsOf(keys.List(u"SAR_Product_OrbitStateVectors"))        // objects in JSON, read by TryGet
//   keys.Text(u"SensorName"), keys.Text(u"Unit")                   // the other key properties too
//
// Keys describe the pixels of their dataset, so a function that changes the grid also defines the keys that change.
// RadarUtil::S1Bursts reads bursts, and SARVectorList reads tables of calibration and noise.
#pragma once

#include "platform/host/products/RadarKeys.h"
#include "platform/host/rasters/RadarDataset.h"

namespace tovi {

class BasicRasterDataset;
class Raster;

class SARProperties {
 public:
  SARProperties() = default;
  SARProperties(ComPtr<IRadarAdapter> adapter) : m_adapter(std::move(adapter)) {}
  SARProperties(BasicRasterDataset& dataset);
  SARProperties(const Raster& raster);

  explicit operator bool() const { return m_adapter; }
  IRadarAdapter* Adapter() const { return m_adapter; }
  ComPtr<BasicRasterDataset> Dataset() const;

  Variant Value(const char16_t* name) const;  // empty when missing
  std::optional<String> Text(const char16_t* name) const;
  std::optional<double> Number(const char16_t* name) const;
  std::optional<std::int32_t> Integer(const char16_t* name) const;
  std::optional<double> Time(const char16_t* name) const;
  // Null if missing. The objects are shared, so do not modify them.
  ComPtr<IJSONObject> Object(const char16_t* name) const;
  ComPtr<IJSONArray> List(const char16_t* name) const;
  // Returns the list for the polarisation of a band, like "SAR_Noise_NoiseVectors_VV" or, if there is none, the one
  // without a suffix. Null if that is for another polarisation, because a composite of several products has the keys of
  // the first one.
  ComPtr<IJSONArray> ListOfBand(const char16_t* name, std::int32_t band) const;

 private:
  ComPtr<IRadarAdapter> m_adapter;
};

}  // namespace tovi
