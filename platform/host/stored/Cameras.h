// What drones' and handheld cameras write into their images beside the pixels.
#pragma once

#include "platform/host/rasters/RasterDataset.h"

class GDALDataset;

namespace tovi {

namespace CameraUtil {

// What turns an image's numbers into physical quantities: "Model" names how, the other values go with it. Lists are
// texts with ", " between the numbers. S_FALSE and null for an image without such data.
HRESULT QueryRadiometricProps(const BasicRasterDataset& dataset, ComPtr<IPropertySet>& out);

}  // namespace CameraUtil

// The counts of a thermal sensor that a camera has hidden behind an ordinary picture; null when there are none.
ComPtr<BasicRasterDataset> ReadThermalCounts(const String& path, GDALDataset& picture);

}  // namespace tovi
