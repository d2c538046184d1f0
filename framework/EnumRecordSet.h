// Enumerates the items of a catalog whose functions find features, and returns the records of one item after the other.
#pragma once

#include "platform/toolkit/catalogs/Vectorization.h"

namespace tovi {

struct IEnumRecordSet : Interface<> {
  static constexpr GUID iid = "D95443B0-060C-46F2-9200-0F718AA01E5C"_guid;
  virtual HRESULT Next(IRecordSet** out) = 0;  // S_FALSE after the last item
  virtual HRESULT Reset() = 0;                 // not supported
};

struct IEnumRecordSet2 : Interface<> {
  static constexpr GUID iid = "8A54A300-5C31-4DB8-A105-7F9EFB48EDF3"_guid;
  // Returns the next item's function after starting its query, and the item's row if requested.
  virtual HRESULT NextFunction(IRow** row, IVectorizationFunction** out) = 0;
  // Whether items may have records that are not selected, so that counting all of their records would give too many.
  virtual HRESULT get_IsFiltered(VARIANT_BOOL* out) = 0;
  // Returns the sum of the field's values in the remaining items, and ends the enumeration.
  virtual HRESULT SumField(const char16_t* name, std::int64_t* out) = 0;
};

struct IEnumRecordSetInit : Interface<> {
  static constexpr GUID iid = "B309BBEF-5E87-4EBE-B288-704019263130"_guid;
  // For the records that a filter selects; null selects all. The functions of the items get the properties.
  virtual HRESULT Init(ITable* items, IQueryFilter* records, IPropertySet* properties) = 0;
  // For the records in a part of a raster; null means all of it. S_FALSE for an empty part.
  virtual HRESULT InitTile(ITable* items, const PixelRectangle* window, IRaster* raster, IPropertySet* properties) = 0;
};

inline constexpr GUID CLSID_EnumRecordSet = "86A48C4C-E9C0-484B-A8BB-5D30FC0B7BD3"_guid;

}  // namespace tovi
