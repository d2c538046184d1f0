/*
 * Turns a where clause on records into a weaker one on items, so that items without a possible
 * match can be skipped. MakeItemClause starts Rewriter::Rewrite, which descends through NOT, AND
 * and OR with a negation flag and hands comparisons of a column with a literal to
 * RewriteComparison. One rule governs the rewriting: the result may select too many items, but
 * must not miss one. An empty optional means that a test excludes nothing, and RewriteList decides
 * what that does to the tests beside it.
 */
#include "platform/toolkit/catalogs/ItemClause.h"

namespace tovi {
namespace {

// Returns the equivalent comparison with exchanged sides: > for <.
Sql Mirror(Sql test) {
  // Needed for literals on the left: 5 < Depth becomes Depth > 5. Equality reads the same both
  // ways.
  return test == Sql::Less             ? Sql::Greater
         : test == Sql::Greater        ? Sql::Less
         : test == Sql::LessOrEqual    ? Sql::GreaterOrEqual
         : test == Sql::GreaterOrEqual ? Sql::LessOrEqual
                                       : test;
}

// Returns the negated comparison: >= for <.
Sql Opposite(Sql test) {
  // Meant for the six comparisons only: the last branch turns any other kind into Equal, so
  // Rewrite has to sort those out before.
  return test == Sql::Less             ? Sql::GreaterOrEqual
         : test == Sql::Greater        ? Sql::LessOrEqual
         : test == Sql::LessOrEqual    ? Sql::Greater
         : test == Sql::GreaterOrEqual ? Sql::Less
         : test == Sql::Equal          ? Sql::NotEqual
                                       : Sql::Equal;
}

// Returns the value of a numeric literal.
std::optional<double> NumberOf(const SqlNode& value) {
  if (value.kind == Sql::Number || value.kind == Sql::Date) return value.number;
  // Recurses through signs: Negative over the number 5 gives -5. Text and columns have no number.
  const auto positive = value.kind == Sql::Negative ? NumberOf(value.parts[0]) : std::nullopt;
  return positive ? std::optional(-*positive) : std::nullopt;
}
bool IsLiteral(const SqlNode& value) { return value.kind == Sql::Text || NumberOf(value); }

// Joins the tests with AND or OR. A single test is returned unchanged.
SqlNode Connected(Sql kind, std::vector<SqlNode> parts) {
  return parts.size() == 1 ? std::move(parts[0]) : SqlNode{kind, std::move(parts)};
}

class Rewriter {
 public:
  explicit Rewriter(const Fields& items) : m_items(items) {}

  // Returns nothing if the test does not restrict the items.
  std::optional<SqlNode> Rewrite(const SqlNode& test, bool negated) const;

 private:
  std::optional<SqlNode> RewriteList(const SqlNode& list, bool negated) const;
  std::optional<SqlNode> RewriteComparison(Sql comparison, TextView column, const SqlNode& value) const;
  std::optional<SqlNode> RewriteIn(const SqlNode& test) const;

  String ItemIdentifier() const {
    const std::int32_t field = m_items.IndexOf(toviFieldOID);
    return field < 0 ? u"OBJECTID" : m_items[field].name;
  }
  // Replaces TrajectoryID by the identifier of items; false if the test contains other columns.
  bool RenameTrajectories(SqlNode& node) const {
    // The node may be partly renamed when this returns false, so Rewrite passes a copy and
    // discards it then.
    if (node.kind == Sql::Minimum || node.kind == Sql::Maximum) return false;
    if (node.kind == Sql::Column && !EqualNoCase(node.text, u"TrajectoryID")) return false;
    if (node.kind == Sql::Column) node.text = ItemIdentifier();
    return std::all_of(node.parts.begin(), node.parts.end(), [&](SqlNode& part) { return RenameTrajectories(part); });
  }

  // Only a reference, so the fields must outlive the rewriter.
  const Fields& m_items;
};

std::optional<SqlNode> Rewriter::Rewrite(const SqlNode& test, bool negated) const {
  if (test.kind == Sql::Not) return Rewrite(test.parts[0], !negated);
  if (test.kind == Sql::And || test.kind == Sql::Or) return RewriteList(test, negated);
  // All records of an item share its TrajectoryID, so such a test is exact for the item and can be
  // negated as a whole, whatever its operator. A test without any column passes here too,
  // unchanged.
  if (SqlNode same = test; RenameTrajectories(same))
    return negated ? SqlNode{Sql::Not, {std::move(same)}} : std::move(same);
  // Split into two comparisons, so that negation works as for any list: Depth NOT BETWEEN 2 AND 5
  // ends as Depth_Min < 2 OR Depth_Max > 5.
  if (test.kind == Sql::Between)
    return RewriteList(
        {Sql::And,
         {{Sql::GreaterOrEqual, {test.parts[0], test.parts[1]}}, {Sql::LessOrEqual, {test.parts[0], test.parts[2]}}}},
        negated);
  // The range of an item cannot show that all its records are in the list, so NOT IN restricts
  // nothing.
  if (test.kind == Sql::In) return negated ? std::nullopt : RewriteIn(test);
  if (test.kind == Sql::Like || test.kind == Sql::IsNull) return std::nullopt;
  const Sql comparison = negated ? Opposite(test.kind) : test.kind;
  const SqlNode &left = test.parts[0], &right = test.parts[1];
  if (left.kind == Sql::Column && IsLiteral(right)) return RewriteComparison(comparison, left.text, right);
  if (right.kind == Sql::Column && IsLiteral(left)) return RewriteComparison(Mirror(comparison), right.text, left);
  return std::nullopt;
}

std::optional<SqlNode> Rewriter::RewriteList(const SqlNode& list, bool negated) const {
  // Negation swaps AND and OR by De Morgan's laws, while the flag is passed on to each part.
  const bool isAnd = (list.kind == Sql::And) != negated;
  std::vector<SqlNode> parts;
  for (const SqlNode& part : list.parts) {
    std::optional<SqlNode> rewritten = Rewrite(part, negated);
    // Dropping a part of AND only widens the selection. In OR it would lose items, so a single
    // part without a restriction gives up the whole list.
    if (rewritten) parts.push_back(std::move(*rewritten));
    else if (!isAnd) return std::nullopt;  // any item may contain a record that matches this part
  }
  return parts.empty() ? std::nullopt : std::optional(Connected(isAnd ? Sql::And : Sql::Or, std::move(parts)));
}

std::optional<SqlNode> Rewriter::RewriteComparison(Sql comparison, TextView column, const SqlNode& value) const {
  // An item with depths from 2 to 5 may well have records other than 3, so its range does not help
  // here.
  if (comparison == Sql::NotEqual) return std::nullopt;
  if (EqualNoCase(column, u"OBJECTID")) {
    const auto record = NumberOf(value);
    if (!record || std::fabs(*record) > 9e15) return std::nullopt;  // larger doubles are not exact
    const bool isUpper = comparison == Sql::Less || comparison == Sql::LessOrEqual;
    // Strict comparisons become inclusive, because the bound may fall inside an item. OBJECTID >
    // 1048580 gives floor(1048580 / 1048576) = 1 and needs items >= 1, since record 1048581 also
    // belongs to item 1.
    const Sql widened = comparison == Sql::Equal ? Sql::Equal : isUpper ? Sql::LessOrEqual : Sql::GreaterOrEqual;
    const double item = std::floor(std::ldexp(*record, -recordBits));
    return SqlNode{widened, {SqlColumn(ItemIdentifier()), SqlNumber(static_cast<std::int64_t>(item))}};
  }
  const bool isTime = EqualNoCase(column, u"Time");
  const String least = isTime ? u"StartTime" : String(column) + u"_Min";
  const String greatest = isTime ? u"EndTime" : String(column) + u"_Max";
  // Both ends of the range must exist, even though an inequality uses only one of them.
  if (m_items.IndexOf(least) < 0 || m_items.IndexOf(greatest) < 0) return std::nullopt;
  // Depth = 5 becomes Depth_Min <= 5 AND Depth_Max >= 5.
  if (comparison == Sql::Equal)
    return SqlNode{
        Sql::And, {{Sql::LessOrEqual, {SqlColumn(least), value}}, {Sql::GreaterOrEqual, {SqlColumn(greatest), value}}}};
  const bool isUpper = comparison == Sql::Less || comparison == Sql::LessOrEqual;
  // One end decides, and the comparison can stay strict: a record can be below 5 only if Depth_Min
  // < 5, and above 5 only if Depth_Max > 5.
  return SqlNode{comparison, {SqlColumn(isUpper ? least : greatest), value}};
}

// Converts a list of numbers to a test of their range, and a list of record identifiers to the list of their items.
std::optional<SqlNode> Rewriter::RewriteIn(const SqlNode& test) const {
  const std::vector<SqlNode> values(test.parts.begin() + 1, test.parts.end());  // without the column
  if (test.parts[0].kind != Sql::Column || !std::all_of(values.begin(), values.end(), NumberOf)) return std::nullopt;
  const TextView column = test.parts[0].text;
  if (!EqualNoCase(column, u"OBJECTID")) {
    // Depth IN (3, 9, 5) becomes Depth_Min <= 9 AND Depth_Max >= 3. An item with only 6 and 7 is
    // selected as well, which the rule allows.
    const auto [least, greatest] = std::minmax_element(
        values.begin(), values.end(), [](const SqlNode& a, const SqlNode& b) { return *NumberOf(a) < *NumberOf(b); });
    auto upper = RewriteComparison(Sql::LessOrEqual, column, *greatest);
    auto lower = RewriteComparison(Sql::GreaterOrEqual, column, *least);
    return upper && lower ? std::optional(SqlNode{Sql::And, {std::move(*upper), std::move(*lower)}}) : std::nullopt;
  }
  SqlNode items{Sql::In, {SqlColumn(ItemIdentifier())}};
  // Records 1048577, 1048580 and 2097153 lead to the items 1, 1 and 2, and an item that is already
  // listed is not added again.
  for (const SqlNode& value : values) {
    const auto item = RewriteComparison(Sql::Equal, column, value);
    // Leaving out just this value would lose its item, so the whole test is given up.
    if (!item) return std::nullopt;
    const auto isSame = [&](const SqlNode& known) { return known.text == item->parts[1].text; };
    if (std::none_of(items.parts.begin(), items.parts.end(), isSame)) items.parts.push_back(item->parts[1]);
  }
  return items;
}

}  // namespace

std::optional<SqlNode> MakeItemClause(const SqlNode& records, const Fields& items) {
  return Rewriter(items).Rewrite(records, /*negated=*/false);
}

}  // namespace tovi
