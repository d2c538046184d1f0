// Reads the rows of an OGR layer.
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
// For reading and writing. The first matching line is used, so that each type is read as it was written.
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
  // A .prj file beside a table without shapes declares the spatial reference of its points.
  LayerReader(OGRLayer& layer, const std::string& file);

  const ComPtr<Fields>& TableFields() const { return m_fields; }
  std::shared_ptr<const RowValues> Read(const OGRFeature& feature) const;
  // Reads all rows that pass the filters of the layer.
  HRESULT ReadAll(OGRLayer& layer, RowMap& out) const;

 private:
  ComPtr<Fields> m_fields;
  bool m_hasShapes = false;
  PointFields m_points;  // makes points from columns of coordinates if there are no shapes
  ComPtr<ISpatialReference> m_reference;
};

}  // namespace tovi
