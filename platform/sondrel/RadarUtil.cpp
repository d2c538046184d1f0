#include "platform/sondrel/RadarUtil.h"

namespace tovi {

void SetRadarNoDataValue(IRasterInfo3* info) {
  rstPixelType type = rstUnknown;
  info->get_PixelType(&type);
  const bool holdsNegatives = type == rstS16 || type == rstS32 || IsFloating(type);
  info->put_NoData(Variant(holdsNegatives ? -9999.0 : 0.0));
}

}  // namespace tovi
