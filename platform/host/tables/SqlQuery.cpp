#include "platform/host/tables/SqlQuery.h"

#include <compare>

#include "platform/host/tables/Dates.h"
#include "platform/runtime/NamedTime.h"

namespace tovi {
namespace {

// ---- types

enum class Type { None, Number, Text, Date, Other };  // None: of null, or of a value with unsuitable parts

Type TypeOf(toviFieldType type) {
  if (IsNumeric(type)) return Type::Number;
  return type == toviFieldText ? Type::Text : type == toviFieldDate ? Type::Date : Type::Other;
}

// Returns the type of a value; None if the types of its parts do not match.
Type TypeOf(const SqlNode& value, std::span<const toviFieldType> columns) {
  const auto only = [&](Type type) { return TypeOf(value.parts[0], columns) == type ? type : Type::None; };
  switch (value.kind) {
    case Sql::Column: return TypeOf(columns[value.column]);
    case Sql::Number: return Type::Number;
    case Sql::Text: return Type::Text;
    case Sql::Date: return Type::Date;
    case Sql::Null: return Type::Other;
    case Sql::Negative: return only(Type::Number);
    case Sql::Lower:
    case Sql::Upper: return only(Type::Text);
    default: return Type::None;  // a SELECT that was not replaced by its value
  }
}

bool TypesFit(const SqlNode& test, std::span<const toviFieldType> columns) {
  if (test.kind == Sql::Not || test.kind == Sql::And || test.kind == Sql::Or)
    return std::all_of(test.parts.begin(), test.parts.end(), [&](const SqlNode& t) { return TypesFit(t, columns); });
  const Type first = TypeOf(test.parts[0], columns);
  if (test.kind == Sql::IsNull) return first != Type::None;
  if (test.kind == Sql::Like) return first == Type::Text || first == Type::Number || first == Type::Date;
  return std::all_of(test.parts.begin(), test.parts.end(), [&](const SqlNode& part) {
    const Type type = TypeOf(part, columns);
    if (type == Type::None || first == Type::None) return false;
    if (part.kind == Sql::Null || test.parts[0].kind == Sql::Null) return true;
    if (type == Type::Other) return false;
    const auto isTextColumn = [](const SqlNode& value, Type valueType) {
      return value.kind == Sql::Column && valueType == Type::Text;
    };
    return type == first || type == Type::Number || first == Type::Number || isTextColumn(part, type) ||
           isTextColumn(test.parts[0], first);
  });
}

// ---- dates

// Converts a text to a date, or to the range of a day, month or year.
bool ReadDate(SqlNode& text) {
  const String spaced = WithDateSeparators(text.text);
  NamedTime time;
  if (!ReadNamedTime(spaced, time)) return false;
  SqlNode date{Sql::Date, {}, text.text};
  if (time.span == NamedTime::Moment) {
    if (!ParseDate(spaced, date.number)) return false;
    date.last = date.number;
  } else {
    if (!ParseDate(ToText(time), date.number)) return false;
    if (time.span == NamedTime::Year) time.month = 12;
    if (time.span != NamedTime::Day) time.day = 31;
    time.clock = std::chrono::days(1) - std::chrono::milliseconds(1);
    while (!ParseDate(ToText(time), date.last)) --time.day;  // for months with fewer than 31 days
  }
  text = std::move(date);
  return true;
}

// Converts texts and numbers like 2020 and 20200131 to dates if they are compared with dates. Returns false if one is
// no date, but is compared by order.
bool ReadDates(SqlNode& test, std::span<const toviFieldType> columns) {
  if (test.kind == Sql::Not || test.kind == Sql::And || test.kind == Sql::Or)
    return std::ranges::all_of(test.parts, [&](SqlNode& part) { return ReadDates(part, columns); });
  const auto isDate = [&](const SqlNode& part) { return TypeOf(part, columns) == Type::Date; };
  if (test.kind == Sql::Like || std::ranges::none_of(test.parts, isDate)) return true;
  // Of all tests, only Equal comes before NotEqual in the enumeration.
  const bool canBeWords = test.kind <= Sql::NotEqual || test.kind == Sql::In;
  bool areRead = true;
  for (SqlNode& part : test.parts) {
    if (part.kind == Sql::Number)
      if (String named = DateInDigits(part.number); !named.empty()) part = {Sql::Text, {}, std::move(named)};
    if (part.kind == Sql::Text) areRead = (ReadDate(part) || canBeWords) && areRead;
  }
  return areRead;
}

// ---- values

struct Value {
  Type type = Type::None;  // for null
  double number = 0;
  double last = number;  // the end of a date that is a day, a month or a year
  TextView text = {};    // also of a date that was converted from a text
  String computed = {};  // a computed text, which neither a row nor the clause owns

  TextView Text() const { return computed.empty() ? text : TextView(computed); }
};

Value ValueOf(const VARIANT& value) {
  if (value.vt == VT_EMPTY || value.vt == VT_NULL || (value.vt == VT_UNKNOWN && !value.punkVal)) return {};
  if (value.vt == VT_BSTR)
    return {.type = Type::Text, .text = {value.bstrVal ? value.bstrVal : u"", SysStringLen(value.bstrVal)}};
  double number = 0;
  if (value.vt == VT_UNKNOWN || value.vt & VT_ARRAY || !To(value, number)) return {Type::Other};
  return {value.vt == VT_DATE ? Type::Date : Type::Number, number};
}

// Converts a text or a number to a date if it has the form of one, like "2020-12-31" or 20201231. Returns any other
// value unchanged.
Value AsDateIfPossible(const Value& value) {
  SqlNode date{Sql::Text, {}, value.type == Type::Number ? DateInDigits(value.number) : String(value.Text())};
  return !date.text.empty() && ReadDate(date) ? Value{Type::Date, date.number, date.last, value.text} : value;
}

using Columns = std::span<const VARIANT* const>;

Value ValueOf(const SqlNode& node, Columns columns) {
  switch (node.kind) {
    case Sql::Column: return ValueOf(*columns[node.column]);
    case Sql::Number: return {Type::Number, node.number};
    case Sql::Text: return {.type = Type::Text, .text = node.text};
    case Sql::Date: return {Type::Date, node.number, node.last};
    case Sql::Null: return {};
    default: break;
  }
  Value value = ValueOf(node.parts[0], columns);
  if (value.type == Type::None) return value;
  if (node.kind == Sql::Negative) return {value.type, -value.number};
  String computed(value.Text());
  std::transform(computed.begin(), computed.end(), computed.begin(), node.kind == Sql::Lower ? LowerCase : UpperCase);
  return {.type = Type::Text, .computed = std::move(computed)};
}

// Before day 0, the days are negative, but the fraction still counts forwards.
double Milliseconds(double date) {
  const double day = std::trunc(date);
  return day * 86400000 + std::round(std::fabs(date - day) * 86400000);
}

std::partial_ordering Compare(const Value& a, const Value& b) {
  if (a.type == Type::None || b.type == Type::None) return std::partial_ordering::unordered;
  const auto isText = [](const Value& value) { return value.type == Type::Text || !value.Text().empty(); };
  if (isText(a) && isText(b) && (a.type == Type::Text || b.type == Type::Text)) return a.Text() <=> b.Text();
  if (a.type == Type::Date && b.type != Type::Date)
    if (const Value date = AsDateIfPossible(b); date.type == Type::Date) return Compare(a, date);
  if (b.type == Type::Date && a.type != Type::Date)
    if (const Value date = AsDateIfPossible(a); date.type == Type::Date) return Compare(date, b);
  double x = a.number, y = b.number;
  for (const auto& [value, number] : {std::pair(&a, &x), {&b, &y}})
    if (value->type == Type::Text) {
      if (ParseNumber(value->Text(), *number)) continue;
      const Value date = AsDateIfPossible(*value);
      if (date.type == Type::Date) return value == &a ? Compare(date, b) : Compare(a, date);
      return std::partial_ordering::unordered;
    }
  if (a.type != Type::Date && b.type != Type::Date) return x <=> y;
  // A time within a day, a month or a year is equal to it.
  const auto lastOf = [](const Value& value, double number) { return value.type == Type::Date ? value.last : number; };
  if (Milliseconds(lastOf(a, x)) < Milliseconds(y)) return std::partial_ordering::less;
  if (Milliseconds(lastOf(b, y)) < Milliseconds(x)) return std::partial_ordering::greater;
  return std::partial_ordering::equivalent;
}

// "%" matches any characters, and "_" a single one, which may consist of two code units.
bool IsLike(TextView text, TextView pattern) {
  const auto isLowSurrogate = [](char16_t c) { return c >= 0xDC00 && c < 0xE000; };
  std::size_t t = 0, p = 0, retryText = 0, retryPattern = TextView::npos;
  while (t < text.size()) {
    if (p < pattern.size() && pattern[p] == u'%') {
      retryPattern = ++p;
      retryText = t;
    } else if (p < pattern.size() && (pattern[p] == u'_' || pattern[p] == text[t])) {
      ++t;
      if (pattern[p++] == u'_' && t < text.size() && isLowSurrogate(text[t])) ++t;
    } else if (retryPattern != TextView::npos) {  // the last "%" matches one more character
      p = retryPattern;
      t = ++retryText;
    } else {
      return false;
    }
  }
  while (p < pattern.size() && pattern[p] == u'%') ++p;
  return p == pattern.size();
}

// ---- tests

enum class Truth { No, Unknown, Yes };  // AND is the minimum of its parts, OR the maximum

Truth Opposite(Truth truth) { return static_cast<Truth>(2 - static_cast<int>(truth)); }

Truth Holds(Sql comparison, const Value& a, const Value& b) {
  const std::partial_ordering order = Compare(a, b);
  // A text that is no date is neither earlier nor later than one, but it is different.
  const bool differs = std::min(a.type, b.type) == Type::Text && std::max(a.type, b.type) == Type::Date;
  if (order == std::partial_ordering::unordered && (!differs || comparison > Sql::NotEqual)) return Truth::Unknown;
  const bool holds = comparison == Sql::Equal         ? order == 0
                     : comparison == Sql::NotEqual    ? order != 0
                     : comparison == Sql::Less        ? order < 0
                     : comparison == Sql::LessOrEqual ? order <= 0
                     : comparison == Sql::Greater     ? order > 0
                                                      : order >= 0;
  return holds ? Truth::Yes : Truth::No;
}

Truth Test(const SqlNode& test, Columns columns) {
  if (test.kind == Sql::Not) return Opposite(Test(test.parts[0], columns));
  if (test.kind == Sql::And || test.kind == Sql::Or) {
    const Truth decisive = test.kind == Sql::And ? Truth::No : Truth::Yes;
    Truth truth = Opposite(decisive);
    for (const SqlNode& part : test.parts) {
      const Truth next = Test(part, columns);
      truth = test.kind == Sql::And ? std::min(truth, next) : std::max(truth, next);
      if (truth == decisive) break;
    }
    return truth;
  }
  const Value first = ValueOf(test.parts[0], columns);
  if (test.kind == Sql::IsNull) return first.type == Type::None ? Truth::Yes : Truth::No;
  if (test.kind == Sql::Like) {
    if (first.type == Type::None) return Truth::Unknown;
    const String computed = first.type == Type::Number                         ? NumberToText(first.number)
                            : first.type == Type::Date && first.Text().empty() ? DateToText(first.number)
                                                                               : String();
    return IsLike(computed.empty() ? first.Text() : computed, test.parts[1].text) ? Truth::Yes : Truth::No;
  }
  if (test.kind == Sql::Between)
    return std::min(Holds(Sql::GreaterOrEqual, first, ValueOf(test.parts[1], columns)),
                    Holds(Sql::LessOrEqual, first, ValueOf(test.parts[2], columns)));
  const Sql comparison = test.kind == Sql::In ? Sql::Equal : test.kind;
  Truth truth = Truth::No;
  for (std::size_t i = 1; i < test.parts.size() && truth != Truth::Yes; ++i)
    truth = std::max(truth, Holds(comparison, first, ValueOf(test.parts[i], columns)));
  return truth;
}

}  // namespace

SqlQuery::SqlQuery(TextView clause) {
  std::optional<SqlNode> tree = ParseWhereClause(clause);
  if (tree) *this = SqlQuery(std::move(*tree));
  else m_code = DoesNotParse;
}

SqlQuery::SqlQuery(SqlNode clause) : m_clause(std::move(clause)), m_columns(ColumnNames(m_clause)) {
  if (m_columns.empty()) SetColumnTypes({});
}

void SqlQuery::SetColumnTypes(std::span<const toviFieldType> types) {
  if (m_code == DoesNotParse) return;
  const bool fit = types.size() == m_columns.size() && ReadDates(m_clause, types);
  m_code = fit && TypesFit(m_clause, types) ? Ready : TypesDoNotFit;
}

bool SqlQuery::Evaluate(std::span<const VARIANT* const> values) const { return Test(m_clause, values) == Truth::Yes; }

}  // namespace tovi
