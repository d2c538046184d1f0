// How two items of a catalog compare, field by field.
#pragma once

#include "platform/host/tables/TableSorter.h"

namespace tovi {

// The number in a value, also in a text, and that of a date; NaN for all else.
double NumberOf(const VARIANT& value);
// The date that a value is or names, like "2022-06" and 20220601. NaN for all else, and for years, which are numbers.
double DateOf(const VARIANT& value);

// Serves one sort. A field whose position is -1 has no rule. Coordinates are compared by the square of their distance:
// X and Y of a pair of rows come one after the other, and the last of them decides.
class MosaicSort final : public Object<ITableSortCallBack, ITableSortValueCallBack> {
 public:
  double baseValue = 0;                                        // with which the distance field is compared
  double baseDate = std::numeric_limits<double>::quiet_NaN();  // the same for dates, which else count as numbers
  double cellSize = 0;                                         // that was asked for
  double finerFactor = 0;  // how much it counts against an item that its cells are finer than that
  double tolerance = 0;    // sizes that differ from it by less, as a part of both, are as good
  std::int32_t zOrderField = -1, sOrderField = -1, distanceField = -1, lowPSField = -1;
  std::int32_t xField = -1, yField = -1, zField = -1, lockField = -1, sortValueField = -1;
  std::vector<std::int32_t> lockIds = {};        // in the order that is wanted
  double refX = 0, refY = 0, refZ = 0;           // to which distances are measured
  double viewerX = 0, viewerY = 0, viewerZ = 0;  // from where the reference point is seen

  HRESULT Compare(const VARIANT& a, const VARIANT& b, std::int32_t field, std::int32_t index,
                  std::int32_t* out) override;
  HRESULT DescribeSortValue(const Field* field, std::int32_t* type, std::int32_t* size) override;
  // In which of the classes of 0.35 radians the item's sensor lies, seen from the reference point against the viewer.
  HRESULT ComputeSortValue(const VARIANT& value, std::int32_t field, std::int32_t* out) override;

 private:
  int CompareField(const VARIANT& a, const VARIANT& b, std::int32_t field);
  std::int64_t RankOf(std::int64_t identifier) const;
  double MisfitOf(double size) const;
  double SquareTo(double x, double y) const;
  double DistanceOf(const VARIANT& value) const;

  double m_x1 = 0, m_y1 = 0, m_x2 = 0, m_y2 = 0;
};

}  // namespace tovi
