/*
 * Decides which rows of a table satisfy a query filter. Prepare translates the filter once:
 * identifiers into a set, the geometry into the table's reference, and the where clause into a
 * parsed query whose columns are matched to field positions. Accepts then tests each row against
 * these members, so Prepare must have succeeded first. Prepare adds to the lists without clearing
 * them, so each object can be prepared only once.
 */
#include "platform/host/tables/RowFilter.h"

#include <ogr_geometry.h>

#include <array>

#include "platform/host/geometry/Projecting.h"
#include "platform/host/geometry/Shape.h"
#include "platform/host/tables/FieldNames.h"
#include "platform/runtime/ErrorInfo.h"
#include "platform/runtime/NamedTime.h"

namespace tovi {

// Replaces each "SELECT MIN(column) FROM table WHERE …", or MAX, by its result. The parts of the node are the column,
// the table, which must be the searched one, and the condition, if there is one.
static HRESULT ResolveSelects(BasicTable& table, SqlNode& node) {
  // Walks down to each MIN or MAX and puts a literal in its place. With heights 3, 9 and 5 in the
  // table Trees, height = (SELECT MAX(height) FROM Trees) becomes height = 9.
  if (node.kind != Sql::Minimum && node.kind != Sql::Maximum) {
    for (SqlNode& part : node.parts) RETURN_IF_FAILED(ResolveSelects(table, part));
    return S_OK;
  }
  if (!EqualNoCase(node.parts[1].text, table.Name())) return E_WHERE_CLAUSE;
  const std::int32_t field = table.TableFields()->IndexOf(node.parts[0].text);
  if (field < 0) return E_UNKNOWN_COLUMN;
  const VARTYPE kind = KindOfField((*table.TableFields())[field].type);
  if (kind == VT_UNKNOWN) return E_WHERE_CLAUSE;
  const String where = node.parts.size() > 2 ? ToText(node.parts[2]) : String();
  const Sql comparison = node.kind == Sql::Minimum ? Sql::Less : Sql::Greater;
  // Stays Null if no row matches or all values are null.
  SqlNode best{Sql::Null};
  RETURN_IF_FAILED(ForEachRow(table, MakeQueryFilter({.whereClause = where}), [&](IRow& row) {
    Variant value;
    row.get_Value(field, &value);
    SqlNode literal = SqlLiteral(value);
    if (literal.kind == Sql::Null) return;
    // Comparing through SqlQuery orders values as a where clause does. For MIN over 5, 3 and 8, 5
    // is taken because best is Null, 3 < 5 replaces it, and 8 < 3 does not.
    if (best.kind == Sql::Null || SqlQuery({comparison, {literal, best}}).Evaluate({})) best = std::move(literal);
  }));
  node = std::move(best);
  return S_OK;
}

// Fails if texts that are not like 2024-06-15 are compared with a date by order, because texts are compared
// alphabetically.
static HRESULT CheckDates(BasicTable& table, const SqlNode& test) {
  if (test.kind == Sql::Not || test.kind == Sql::And || test.kind == Sql::Or) {
    for (const SqlNode& part : test.parts) RETURN_IF_FAILED(CheckDates(table, part));
    return S_OK;
  }
  const auto isDate = [](TextView text) {
    NamedTime time;
    // A year alone, such as 2024, does not count as a date here.
    return ReadNamedTime(text, time) && time.span != NamedTime::Year;
  };
  // The range relies on the order of the Sql enumerators from Less to GreaterOrEqual. Equality is
  // not checked, since it does not depend on order.
  const bool comparesOrder = (test.kind >= Sql::Less && test.kind <= Sql::GreaterOrEqual) || test.kind == Sql::Between;
  const bool isByDate = comparesOrder && std::ranges::any_of(test.parts, [&](const SqlNode& part) {
                          return part.kind == Sql::Date || (part.kind == Sql::Text && isDate(part.text));
                        });
  for (const SqlNode& part : test.parts) {
    const std::int32_t field = isByDate && part.kind == Sql::Column ? table.TableFields()->IndexOf(part.text) : -1;
    if (field < 0 || (*table.TableFields())[field].type != toviFieldText) continue;
    ComPtr<ICursor> rows;
    RETURN_IF_FAILED(table.Search(/*filter=*/nullptr, /*recycling=*/VARIANT_TRUE, &rows));
    String text;
    // The first text that is not empty stands for the whole column. If there is none, the
    // comparison is accepted.
    for (ComPtr<IRow> row; text.empty() && rows->Next(&row) == S_OK;) {
      Variant value;
      row->get_Value(field, &value);
      text = To<String>(value);
    }
    if (!text.empty() && !isDate(text))
      return ChainError(
          E_WHERE_CLAUSE, {}, {},
          FormatString(
              u"Texts like \"%s\" in the field %s are not dates that can be ordered. Write them like 2024-06-15.", text,
              part.text));
  }
  return S_OK;
}

HRESULT RowFilter::Prepare(BasicTable& table, IQueryFilter* filter) {
  const QueryFilter::Terms terms = TermsOf(filter);
  const Fields& fields = *table.TableFields();
  m_identifiers = terms.identifiers.Query<IdentifierSet>();
  if ((filter && !Query<QueryFilter>(filter)) || (terms.identifiers && !m_identifiers)) return E_INVALIDARG;
  m_oidField = fields.IndexOf(toviFieldOID);
  m_shapeField = fields.IndexOf(toviFieldGeometry);
  if (terms.geometry && m_shapeField >= 0) {
    ComPtr<IGeometry> wanted;
    ComPtr<IEnvelope> envelope;
    toviGeometryType type = toviGeometryNull;
    // Projects a copy, so the caller's geometry stays unchanged and the shapes of the rows need no
    // projecting.
    RETURN_IF_FAILED(CloneAs(terms.geometry.Get(), &wanted));
    RETURN_IF_FAILED(wanted->Project(fields[m_shapeField].reference));
    RETURN_IF_FAILED(wanted->get_Envelope(&envelope));
    RETURN_IF_FAILED(wanted->get_GeometryType(&type));
    m_hasGeometry = true;
    const WKSEnvelope box = CoordsOf(envelope), longitudes{-180, box.ymin, 360, box.ymax};  // -180 to 180 or 0 to 360
    std::vector<double> shifts = FullTurnShiftsOnto(longitudes, ReferenceOf(wanted), box.xmin, box.xmax);
    // Shift 0 must be among them, so that the geometry is also tested where it is. A shift of -360
    // adds a test in which a box from 190 to 200 becomes -170 to -160.
    if (std::ranges::find(shifts, 0) == shifts.end()) shifts.push_back(0);
    for (const double shift : shifts) {
      // Both lists grow together, because MatchesGeometry uses the same index for a geometry and
      // its envelope.
      m_geometries.push_back(OgrGeometry(shift == 0 ? wanted : MoveShape(wanted, {shift, 0})));
      m_envelopes.push_back({box.xmin + shift, box.ymin, box.xmax + shift, box.ymax});
    }
    m_comparesEnvelopes = terms.relation == toviEnvelopesIntersect;
    m_isRectangle = type == toviGeometryEnvelope;
  }
  if (Trim(terms.whereClause).empty()) return S_OK;

  std::optional<SqlNode> clause = ParseWhereClause(terms.whereClause);
  if (!clause) return E_WHERE_CLAUSE;
  // Comes before CheckDates, which then sees the results of MIN and MAX as plain literals.
  RETURN_IF_FAILED(ResolveSelects(table, *clause));
  RETURN_IF_FAILED(CheckDates(table, *clause));
  m_query.emplace(std::move(*clause));
  std::vector<toviFieldType> types;
  // SatisfiesQuery passes the values in the order of m_columns, so that list and the types must
  // follow Columns().
  for (const String& column : m_query->Columns()) {
    const std::int32_t field = fields.IndexOf(column);
    if (field < 0) return ChainError(E_UNKNOWN_COLUMN, {}, {}, NoSuchField(static_cast<ITable&>(table), column));
    m_columns.push_back(field);
    types.push_back(fields[field].type);
  }
  m_query->SetColumnTypes(types);
  return m_query->IsValid() ? S_OK : E_WHERE_CLAUSE;
}

bool RowFilter::Accepts(std::int64_t identifier, const RowValues& values) const {
  // No set means no restriction, but an empty set accepts no row.
  if (m_identifiers && !m_identifiers->values.contains(identifier)) return false;
  // Shapes are compared last, because that is slowest.
  return SatisfiesQuery(identifier, values) && (!m_hasGeometry || MatchesGeometry(values));
}

bool RowFilter::SatisfiesQuery(std::int64_t identifier, const RowValues& values) const {
  if (!m_query) return true;
  std::array<const VARIANT*, 8> shortRow;  // avoids an allocation for each row of most tables
  std::vector<const VARIANT*> longRow(m_columns.size() > shortRow.size() ? m_columns.size() : 0);
  const auto columns = longRow.empty() ? std::span(shortRow).first(m_columns.size()) : std::span(longRow);
  // Must live until Evaluate returns, because the columns only point to it.
  const Variant identifierValue = IdentifierValue(identifier);
  for (std::size_t i = 0; i < columns.size(); ++i)
    columns[i] =
        m_columns[i] == m_oidField ? &identifierValue : std::addressof(values[static_cast<std::size_t>(m_columns[i])]);
  return m_query->Evaluate(columns);
}

bool RowFilter::MatchesGeometry(const RowValues& values) const {
  const ComPtr<IGeometry> shape = ObjectOf<IGeometry>(values[static_cast<std::size_t>(m_shapeField)]);
  const WKSEnvelope box = CoordsOf(CallGetter(shape, &IGeometry::get_Envelope));
  std::shared_ptr<const OGRGeometry> exact;
  for (std::size_t i = 0; i < m_geometries.size(); ++i) {
    if (m_envelopes[i].Disjoint(box)) continue;
    // The envelopes are not disjoint here, which is all that toviEnvelopesIntersect asks for. A
    // rectangle from 0 to 10 that contains a box from 2 to 4 contains the whole shape, so it needs
    // no exact test.
    if (m_comparesEnvelopes || (m_isRectangle && m_envelopes[i].Contains(box))) return true;
    // Converted only when an exact test is needed, and kept for the other shifts.
    if (!exact) exact = OgrGeometry(shape);
    if (exact && exact->Intersects(m_geometries[i].get())) return true;
  }
  return false;
}

}  // namespace tovi
