// The fields of a catalog that a mosaic uses.
#pragma once

#include "functions/mosaic/MosaicSettings.h"
#include "platform/host/tables/BasicTable.h"

namespace tovi {

// Indices of the table's fields; -1 for missing ones.
struct ItemFields {
  ItemFields(const Fields& fields, const MosaicSettings& settings);

  std::int32_t raster;  // see FindRasterField
  std::int32_t identifier, shape;
  // PS means pixel size. An item is shown at cell sizes from MinPS to MaxPS; its own cell size is LowPS.
  // Without MinPS or MaxPS, it is shown at the pyramid level that the field `level` states.
  std::int32_t minPS, maxPS, lowPS, level;
  std::int32_t category;                                   // see ItemCategory
  std::int32_t candidate;                                  // with seamlines, only items with a number above 0 are shown
  std::int32_t zOrder, sOrder, sLevelPS, order;            // by which items are sorted; S: for seamlines
  std::int32_t lock;                                       // compared with MosaicSettings::lockRasterIds
  std::int32_t centerX, centerY, centerZ, nadirX, nadirY;  // of images, for methods that sort by distance
};

// Returns the integer in a field of the row, or `otherwise` if there is none.
std::int32_t IntegerOrDefault(IRow& row, std::int32_t field, std::int32_t otherwise);

enum ItemCategory : std::int32_t { toviItemPrimary = 1 };
// Whether items of this category are ever drawn: 0, 5 and 254 mark hidden items.
constexpr bool IsDrawn(std::int32_t category) { return category != 0 && category != 5 && category != 254; }

}  // namespace tovi
