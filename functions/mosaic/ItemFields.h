// Where a catalog keeps what a mosaic has to know of its items.
#pragma once

#include "functions/mosaic/MosaicSettings.h"
#include "platform/host/tables/BasicTable.h"

namespace tovi {

// Positions among the table's fields; -1 for those that it lacks.
struct ItemFields {
  ItemFields(const Fields& fields, const MosaicSettings& settings);

  std::int32_t raster;  // see FindRasterField
  std::int32_t identifier, shape;
  std::int32_t minPS, maxPS, lowPS, level;
  std::int32_t category, candidate;
  std::int32_t zOrder, sOrder, sLevelPS, order, lock;
  std::int32_t centerX, centerY, centerZ, nadirX, nadirY;
};

ComPtr<ISpatialReference> ReferenceOfShapes(const Fields& fields);  // null without shapes
// The whole number in a field of the row; `otherwise` when there is none.
std::int32_t WholeNumber(IRow& row, std::int32_t field, std::int32_t otherwise);

enum ItemCategory : std::int32_t { toviItemPrimary = 1 };
// Whether items of this category take part at all.
constexpr bool IsDrawn(std::int32_t category) { return category != 0 && category != 5 && category != 254; }

}  // namespace tovi
