// Metadata that cameras of drones and handheld cameras write into their images.
#pragma once

#include "platform/host/rasters/RasterDataset.h"

class GDALDataset;

namespace tovi {

namespace CameraUtil {

// Returns what converts an image's values to physical quantities: "Model" names the method, and the other values are
// its parameters. Lists are texts with ", " between the numbers. S_FALSE and null if the image has no such data.
HRESULT QueryRadiometricProps(const BasicRasterDataset& dataset, ComPtr<IPropertySet>& out);

}  // namespace CameraUtil

// Returns the counts of a thermal sensor, which some cameras store inside an ordinary picture; null if there are none.
ComPtr<BasicRasterDataset> ReadThermalCounts(const String& path, GDALDataset& picture);

}  // namespace tovi
