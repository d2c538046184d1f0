// Rows as OGR reads them from a layer of a file.
#pragma once

#include <ogrsf_frmts.h>

#include "platform/host/tables/MemoryTable.h"
#include "platform/host/tables/PointFields.h"

namespace tovi {

struct ColumnType {
  toviFieldType field;
  OGRFieldType type;
  OGRFieldSubType subtype = OFSTNone;
};
// The first line that fits is taken, so that each type comes back as it was written.
inline constexpr ColumnType columnTypes[] = {
    {toviFieldSmallInteger, OFTInteger, OFSTInt16},
    {toviFieldSmallInteger, OFTInteger, OFSTBoolean},
    {toviFieldInteger, OFTInteger},
    {toviFieldSingle, OFTReal, OFSTFloat32},
    {toviFieldDouble, OFTReal},
    {toviFieldDouble, OFTInteger64},
    {toviFieldDate, OFTDateTime},
    {toviFieldDate, OFTDate},
    {toviFieldText, OFTString},
};

class LayerReader {
 public:
  // A file .prj beside a table without shapes states the spatial reference of its points.
  LayerReader(OGRLayer& layer, const std::string& file);

  const ComPtr<Fields>& TableFields() const { return m_fields; }
  std::shared_ptr<const RowValues> Read(const OGRFeature& feature) const;
  // What the layer gives, with the filters that it has.
  HRESULT ReadAll(OGRLayer& layer, RowMap& out) const;

 private:
  ComPtr<Fields> m_fields;
  bool m_hasShapes = false;
  PointFields m_points;  // where there are no shapes
  ComPtr<ISpatialReference> m_reference;
};

}  // namespace tovi
