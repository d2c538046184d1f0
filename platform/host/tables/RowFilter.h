// Which rows a filter lets through.
#pragma once

#include "platform/host/tables/BasicTable.h"
#include "platform/host/tables/SqlQuery.h"

class OGRGeometry;

namespace tovi {

// Identifiers, place and values must all agree.
class RowFilter {
 public:
  // E_WHERE_CLAUSE and E_UNKNOWN_COLUMN for clauses that do not fit the table.
  HRESULT Prepare(BasicTable& table, IQueryFilter* filter);
  bool Accepts(const Row& row) const { return Accepts(row.identifier, row.Values()); }
  bool Accepts(std::int64_t identifier, const RowValues& values) const;

  const IdentifierSet* Identifiers() const { return m_identifiers; }  // null: any
  bool HasPlace() const { return m_hasPlace; }
  // In the table's reference; several where that counts longitudes, which may begin anywhere.
  const std::vector<WKSEnvelope>& PlaceEnvelopes() const { return m_envelopes; }

 private:
  bool SatisfiesQuery(std::int64_t identifier, const RowValues& values) const;
  bool IsInPlace(const RowValues& values) const;

  ComPtr<IdentifierSet> m_identifiers;
  bool m_hasPlace = false, m_comparesEnvelopes = false, m_isRectangle = false;
  std::vector<std::shared_ptr<const OGRGeometry>> m_places;
  std::vector<WKSEnvelope> m_envelopes;  // of the places; empty: no row is there
  std::int32_t m_shapeField = -1, m_oidField = -1;
  std::optional<SqlQuery> m_query;
  std::vector<std::int32_t> m_columns;  // the field of each column of the query
};

}  // namespace tovi
