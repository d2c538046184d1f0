// Transforms between a radar image, x = column and y = -row, and the map. Both classes have the interfaces of sensor
// models, see SensorTransform.h, and read the geometry of the image from its dataset.
#pragma once

#include "platform/host/rasters/SensorTransform.h"

namespace tovi {

class BasicRasterDataset;

// Rows are those of the image, which may stack bursts.
struct ISensorModelXform : Interface<> {
  static constexpr GUID iid = "F523D2B0-0CB2-4973-8E7B-768562BD0131"_guid;
  virtual HRESULT put_SensorModelName(const char16_t* name) = 0;  // SARSysCnst::SAR_SENSOR_MODEL_RGZERO
  // Reads the geometry. Returns E_FAIL if the dataset lacks keys.
  virtual HRESULT putref_SourceDataset(IRasterDataset* dataset) = 0;
  // Does the same, and also returns E_FAIL if the middle of the image is not on the ground.
  virtual HRESULT Initialize(IRasterDataset* dataset) = 0;
};
inline constexpr GUID CLSID_SensorModelXform = "109616B1-8DF0-45E1-9F71-782602978635"_guid;

// Rows are lines of one continuous image, even if the product has bursts.
struct IRangeDopplerXform : Interface<> {
  static constexpr GUID iid = "753DCD8B-4CC0-4D8C-912B-77CA2E779285"_guid;
  virtual HRESULT InitializeFromProperties(IRasterDataset* dataset) = 0;  // S_FALSE if the dataset lacks keys
  // Sets the transform of the image to which this one is coregistered. Its elevation raster is used as long as this
  // transform has none.
  virtual HRESULT putref_PairedXform(IGeodataXform* transform) = 0;
};
inline constexpr GUID CLSID_RangeDopplerXform = "7D8C6766-4BA8-46D2-A874-7466CCBC436C"_guid;

namespace RadarUtil {

// Returns an initialized SensorModelXform, or null if the dataset lacks keys. `constantZ` is used if
// `elevation` has no height; if it is NaN, the height comes from the product. `correctsGeoid`: heights are above the
// geoid, and not above the ellipsoid.
ComPtr<IGeodataXform> GetSARXform2(IRasterDataset* dataset, const char16_t* sensorModel, IRaster* elevation,
                                   bool correctsGeoid, double constantZ, double zFactor = 1, double zOffset = 0);

}  // namespace RadarUtil
}  // namespace tovi
