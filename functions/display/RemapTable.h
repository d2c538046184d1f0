// The ranges and new values of a remap function, as rows of a table or a feature class.
#pragma once

#include "functions/display/RemapFunctionArguments.h"
#include "functions/display/ValueMapping.h"

namespace tovi {

class RemapTable {
 public:
  // Opens the table in the arguments, or else the input's attribute table, and finds the fields.
  HRESULT Open(const Binding& binding, const Input& input);

  bool HoldsFeatures() const { return m_type == toviRemapFeatures; }
  bool IsReadOnce() const { return m_type == toviRemapReadOnce; }
  rstPixelType OutputType() const { return m_outputType; }  // rstUnknown if the field's type does not determine it

  // Skips rows without a number in the input field. Rows without a number in the output field give NoData.
  HRESULT ReadRows(std::vector<RemapRow>& out) const;
  // Calls `use` for the features that may intersect this part of the grid, with their shapes in its spatial reference.
  HRESULT ForEachFeature(const Grid& grid, const WKSEnvelope& part,
                         FunctionRef<void(const RemapRow&, IGeometry*)> use) const;

 private:
  HRESULT FindFields(const Binding& binding);
  // `lower` is NaN if the input field has no number.
  HRESULT ForEachRow(QueryFilter::Terms terms, FunctionRef<HRESULT(const RemapRow&, IRow*)> use) const;

  ComPtr<ITable> m_table;
  ComPtr<ISpatialReference> m_shapeReference;
  std::optional<std::vector<RemapRow>> m_rowsReadOnce;
  toviRemapTableType m_type = toviRemapAutomatic;
  String m_subFields, m_whereClause;  // the fields and the rows that are read
  std::int32_t m_lowerField = -1, m_upperField = -1, m_outputField = -1;
  rstPixelType m_outputType = rstUnknown;
};

}  // namespace tovi
