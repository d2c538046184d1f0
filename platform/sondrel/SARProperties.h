// The keys of a radar product, such as "SAR_Product_Rows", in the kinds that functions need.
//
//   const SARProperties keys(*input.raster);                       // false when the raster is no radar product
//   keys.Number(u"SAR_Product_AzimuthTimeInterval")                // std::optional; none when missing or ill-typed
//   keys.Time(u"SAR_Product_FirstLineUtcTime")                     // seconds, see SARTexts.h
//   ElementsOf(keys.List(u"SAR_Product_OrbitStateVectors"))        // objects in JSON, read by TryGet
//   keys.Text(u"SensorName"), keys.Text(u"Unit")                   // the other key properties too
//
// Keys describe the pixels of the dataset that answers them: a function that changes the grid defines those that it
// changes. Bursts are read by RadarUtil::S1Bursts, tables of calibration and noise by SARVectorList.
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
  // Null when missing. Others hold the same objects, so nobody changes them.
  ComPtr<IJSONObject> Object(const char16_t* name) const;
  ComPtr<IJSONArray> List(const char16_t* name) const;
  // The list of a band's own polarisation, like "SAR_Noise_NoiseVectors_VV", else the one without a suffix. Null when
  // that is for another polarisation: a composite of several products has the keys of the first.
  ComPtr<IJSONArray> ListOfBand(const char16_t* name, std::int32_t band) const;

 private:
  ComPtr<IRadarAdapter> m_adapter;
};

}  // namespace tovi
