// Saves radar images as GeoTIFF in the satellite's own pixels, unless a function has georeferenced them.
#include "platform/host/geometry/Transforms.h"
#include "platform/radar/RadarUtil.h"
#include "platform/toolkit/arguments/GeodataXformFunction.h"
#include "platform/toolkit/texts/ChainWarnings.h"
#include "platform/toolkit/writing/Saving.h"

namespace tovi {

// Returns whether the dataset is a radar image in the satellite's own pixels, which no function has georeferenced.
static bool IsInSensorPixels(BasicRasterDataset& image) {
  const ComPtr<IGeodataXform> transform = WithoutTolerance(image.About().transform);
  if (!transform.Query<IControlPointXform>() || !RadarUtil::HasRadarProperties(image)) return false;
  Variant type;
  image.GetProperty(c_name_DataType, &type);
  if (To<String>(type) == c_value_Vector_UV) return false;  // wind over the sea, which is computed from an image
  for (BasicRasterDataset* part = &image; part;) {
    const ComPtr<BasicFunction> function = FunctionOfDataset(*part);
    if (function.Query<IGeodataXformFunction>()) return false;
    const ComPtr<Raster> input =
        function && !function->Inputs().empty() ? function->Inputs().front() : ComPtr<Raster>();
    part = input ? input->view.Dataset() : nullptr;
  }
  return true;
}

const FunctionProvider sensorPixels(showRadarPixels, [](RasterView& view) {
  if (BasicRasterDataset* const image = view.Dataset(); image && IsInSensorPixels(*image))
    RadarUtil::RemoveGeodataXform(view);
});

}  // namespace tovi
