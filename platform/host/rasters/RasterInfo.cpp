#include "platform/host/rasters/RasterInfo.h"

namespace tovi {

void RemoveColormapStatsHistograms(IRasterInfo3* info) {
  info->put_Colormap(nullptr);
  info->RemoveStatisticsAndHistograms();
}

void RemoveTranspose(IRasterInfo3* info) {
  const ComPtr<IUnknown> slices = CallGetter(info, &IRasterInfo3::get_MdInfo);
  if (const auto layout = slices.Query<IMultidimensionalInfo3>()) layout->put_Layout(LayoutSlices);
}

}  // namespace tovi
