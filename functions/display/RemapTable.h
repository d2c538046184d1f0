// The rows of a remapping in a table or a feature class.
#pragma once

#include "functions/display/RemapFunctionArguments.h"
#include "functions/display/ValueMapping.h"

namespace tovi {

class RemapTable {
 public:
  // Finds the table that the arguments name, or else the input's attribute table, and the fields.
  HRESULT Open(const Binding& binding, const Input& input);

  bool HoldsFeatures() const { return m_type == toviRemapFeatures; }
  bool IsReadOnce() const { return m_type == toviRemapReadOnce; }
  rstPixelType OutputType() const { return m_outputType; }  // rstUnknown when the field does not tell

  // Rows without a number in the input field are left out; one without a number as its output makes NoData.
  HRESULT ReadRows(std::vector<RemapRow>& out) const;
  // The same for the features that may touch a part of a grid, with their shapes in its reference.
  HRESULT ForEachFeature(const Grid& grid, const WKSEnvelope& part,
                         FunctionRef<void(const RemapRow&, IGeometry*)> use) const;

 private:
  HRESULT FindFields(const Binding& binding);
  void WarnOfOpenRanges(const Binding& binding, std::vector<RemapRow> rows) const;
  HRESULT ReadAll(std::vector<RemapRow>& out) const;
  // `lower` is NaN without a number in the input field.
  HRESULT ForEachRow(QueryFilter::Terms terms, FunctionRef<HRESULT(const RemapRow&, IRow*)> use) const;

  ComPtr<ITable> m_table;
  ComPtr<ISpatialReference> m_shapeReference;
  std::optional<std::vector<RemapRow>> m_rows;  // of a table that is read once
  toviRemapTableType m_type = toviRemapAutomatic;
  String m_subFields, m_whereClause;
  std::int32_t m_lowerField = -1, m_upperField = -1, m_outputField = -1;
  rstPixelType m_outputType = rstUnknown;
};

}  // namespace tovi
