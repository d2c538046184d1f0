/*
 * Recognises radar datasets by the prefix of their property names, moves views onto their native
 * pixel grid and chooses NoData by pixel type.
 */
#include "platform/sondrel/RadarUtil.h"

#include <algorithm>

namespace tovi {

bool HasRadarProperties(BasicRasterDataset& dataset) {
  ComPtr<IStringArray> names;
  ComPtr<IVariantArray> values;
  dataset.GetAllProperties(&names, &values);
  return std::ranges::any_of(ElementsOf(names), [](const String& name) { return name.starts_with(u"SAR_Product_"); });
}

void RemoveGeodataXform(RasterView& view) {
  if (view.bands.empty() || !IsRealTransform(view.transform)) return;
  view.grid = view.bands.front().dataset->About().native;
  view.transform = nullptr;
}

void SetRadarNoDataValue(IRasterInfo3* info) {
  rstPixelType type = rstUnknown;
  info->get_PixelType(&type);
  // A signed type too narrow for -9999 gets 0, like the unsigned ones.
  const bool holdsNegatives = type == rstS16 || type == rstS32 || IsFloating(type);
  info->put_NoData(Variant(holdsNegatives ? -9999.0 : 0.0));
}

}  // namespace tovi
