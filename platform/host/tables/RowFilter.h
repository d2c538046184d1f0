// Decides which rows a query filter selects.
#pragma once

#include "platform/host/tables/BasicTable.h"
#include "platform/host/tables/SqlQuery.h"

class OGRGeometry;

namespace tovi {

// A row must match the identifiers, the geometry and the where clause.
class RowFilter {
 public:
  // Returns E_WHERE_CLAUSE or E_UNKNOWN_COLUMN if the clause does not fit the table.
  HRESULT Prepare(BasicTable& table, IQueryFilter* filter);
  bool Accepts(const Row& row) const { return Accepts(row.identifier, row.Values()); }
  bool Accepts(std::int64_t identifier, const RowValues& values) const;

  const IdentifierSet* Identifiers() const { return m_identifiers; }  // null: any
  bool HasGeometry() const { return m_hasGeometry; }
  // Returns the envelopes of the filter's geometry, in the table's spatial reference. In degrees, there may be several,
  // because the table may count longitudes from any meridian.
  const std::vector<WKSEnvelope>& GeometryEnvelopes() const { return m_envelopes; }

 private:
  bool SatisfiesQuery(std::int64_t identifier, const RowValues& values) const;
  bool MatchesGeometry(const RowValues& values) const;

  ComPtr<IdentifierSet> m_identifiers;
  bool m_hasGeometry = false, m_comparesEnvelopes = false, m_isRectangle = false;
  std::vector<std::shared_ptr<const OGRGeometry>> m_geometries;  // the filter's geometry; in degrees, also 360° away
  std::vector<WKSEnvelope> m_envelopes;                          // of `m_geometries`; empty: no row matches
  std::int32_t m_shapeField = -1, m_oidField = -1;
  std::optional<SqlQuery> m_query;
  std::vector<std::int32_t> m_columns;  // the field of each column of the query
};

}  // namespace tovi
