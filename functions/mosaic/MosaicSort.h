// Compares two items of a catalog field by field.
#pragma once

#include "platform/host/tables/TableSorter.h"

namespace tovi {

// Returns the number in a value, which may also be a text or a date; NaN for anything else.
double NumberOf(const VARIANT& value);
// Returns the date in a value, like "2022-06" and 20220601. NaN for anything else, and for years, which are numbers.
double DateOf(const VARIANT& value);

// Each sort needs a new object. Fields with the index -1 are not compared. Coordinates are compared by their squared
// distance from a point: Compare gets X, Y and perhaps Z of the same two rows one after the other, and the last call
// returns the result.
class MosaicSort final : public Object<ITableSortCallBack, ITableSortValueCallBack> {
 public:
  double baseValue = 0;  // values of the distance field are compared with this one
  // The same for dates. If it is NaN, dates are compared as numbers.
  double baseDate = std::numeric_limits<double>::quiet_NaN();
  double cellSize = 0;           // the requested cell size
  double finerCellPenalty = 0;   // how strongly cells that are finer than `cellSize` count against an item
  double cellSizeTolerance = 0;  // relative difference up to which cell sizes are equivalent
  // The positions of the catalog's fields ZOrder, with which a host puts single items on top, SOrder, the order of
  // items with seamlines, and LowPS, their cell sizes.
  std::int32_t zOrderField = -1, sOrderField = -1, distanceField = -1, lowPSField = -1;
  std::int32_t xField = -1, yField = -1, zField = -1, lockField = -1;
  std::int32_t sortValueField = -1;              // the rasters, which are compared by ComputeSortValue
  std::vector<std::int32_t> lockIds = {};        // the selected values of the lock field, from the top item down
  double refX = 0, refY = 0, refZ = 0;           // the point to which distances are measured
  double viewerX = 0, viewerY = 0, viewerZ = 0;  // position from which the reference point is viewed

  HRESULT Compare(const VARIANT& a, const VARIANT& b, std::int32_t field, std::int32_t index,
                  std::int32_t* out) override;
  HRESULT DescribeSortValue(const Field* field, std::int32_t* type, std::int32_t* size) override;
  // Returns the angle at the reference point between the viewer and the item's sensor, in classes of 0.35 radians.
  HRESULT ComputeSortValue(const VARIANT& value, std::int32_t field, std::int32_t* out) override;

 private:
  int CompareField(const VARIANT& a, const VARIANT& b, std::int32_t field);
  std::int64_t RankOf(std::int64_t identifier) const;
  double MisfitOf(double size) const;
  double SquaredDistanceTo(double x, double y) const;
  double DistanceOf(const VARIANT& value) const;

  double m_xOfA = 0, m_yOfA = 0, m_xOfB = 0, m_yOfB = 0;  // coordinates of the two rows that are being compared
};

}  // namespace tovi
