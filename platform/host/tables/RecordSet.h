// Tables that are saved with all their rows, as a stream, XML or JSON.
#pragma once

#include "platform/host/tables/MemoryTable.h"

namespace tovi {

struct IJSONObject;

struct IRecordSet : Interface<> {
  static constexpr GUID iid = "4510A65B-ACD1-4046-B8B0-10F9D0DA673F"_guid;
  virtual HRESULT get_Table(ITable** out) = 0;  // a feature class if it has a field for shapes
  virtual HRESULT get_Fields(IFields** out) = 0;
  virtual HRESULT get_Cursor(VARIANT_BOOL recycling, ICursor** out) = 0;
};

struct IRecordSetFill : Interface<> {
  static constexpr GUID iid = "40D32697-0B40-4023-8D73-20E004B5377B"_guid;
  virtual HRESULT Create(IFields* fields) = 0;           // an empty table; the fields are copied
  virtual HRESULT put_RowLimit(std::int64_t count) = 0;  // for Init: the first rows only; 0 = all
  // Uses the rows of another table. They are copied by Load, or when they are first needed.
  virtual HRESULT Init(ITable* source, IQueryFilter* filter) = 0;
  virtual HRESULT Load() = 0;
  virtual HRESULT CreateRowBuffer(IRowValues** out) = 0;              // an empty row for the cursor of Insert
  virtual HRESULT Insert(VARIANT_BOOL buffering, ICursor** out) = 0;  // `buffering` has no effect
};

inline constexpr GUID CLSID_RecordSet = "B517E8C7-6EC0-46E0-80BB-D61ED691C5CE"_guid;
ComPtr<IRecordSet> MakeRecordSet(ComPtr<BasicTable> table);

// {"fields": [{"name", "type", "alias", "length"}, …], "geometryType": "toviGeometryPoint", "spatialReference": {…},
//   "features": [{"attributes": {…}, "geometry": {…}}, …]}
// Types are "int16", "int32", "float", "double", "text", "date", "oid", "geometry", "blob" and "raster", or their
// codes. Without "fields" or "geometryType", the first feature determines them. Returns E_INVALIDARG if anything does
// not match.
HRESULT ReadTable(IJSONObject* json, ComPtr<BasicTable>& out);
HRESULT WriteTable(ITable* table, IJSONObject* json);

}  // namespace tovi
