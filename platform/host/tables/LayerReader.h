// Rows as OGR reads them from a layer of a file.
#pragma once

#include <ogrsf_frmts.h>

#include "platform/host/gdal/PointColumns.h"
#include "platform/host/tables/MemoryTable.h"
#include "platform/host/tables/TextColumns.h"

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
  // Of a file that states the types of its columns; else what its texts say of them.
  explicit LayerReader(OGRLayer& layer, TextColumns texts = {});

  const ComPtr<Fields>& TableFields() const { return m_fields; }
  const TextColumns& Texts() const { return m_texts; }
  std::shared_ptr<const RowValues> Read(const OGRFeature& feature) const;
  // What the layer gives, with the filters that it has.
  HRESULT ReadAll(OGRLayer& layer, RowMap& out) const;

 private:
  Variant ValueOf(const OGRFeature& feature, int column) const;

  const TextColumns m_texts;
  ComPtr<Fields> m_fields;
  int m_columns = 0;
  std::vector<int> m_timesInDigits;  // columns
  bool m_hasShapes = false;
  // Of a text whose rows are points.
  std::optional<PointColumns> m_pointColumns;
  ComPtr<ISpatialReference> m_reference;
};

}  // namespace tovi
