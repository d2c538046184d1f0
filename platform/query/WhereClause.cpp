/*
 * Turns the text of a where clause into a tree of SqlNode by recursive descent, and such a tree
 * back into text. Parser holds one current token; its rules call each other in order of
 * precedence, consume the tokens they recognise and fill the node that the caller passes in. If a
 * rule fails, the whole parse fails, and the half-filled tree is dropped. ToText adds the quotes
 * and parentheses that the parser needs to read the same conditions again, so the two sides have
 * to change together.
 */
#include "platform/query/WhereClause.h"

namespace tovi {
namespace {

// The maximum depth of parentheses, so that a malicious clause cannot overflow the stack.
constexpr int deepest = 200;

bool IsBlank(char16_t c) { return c == u' ' || (c >= u'\t' && c <= u'\r'); }
bool BeginsName(char16_t c) { return (c >= u'a' && c <= u'z') || (c >= u'A' && c <= u'Z') || c == u'_' || c >= 0x80; }

// These words cannot be column names unless they are quoted. DATE, LOWER and MIN are absent
// because the parser recognises them by their surroundings.
constexpr TextView reserved[] = {u"AND", u"OR", u"NOT", u"IN", u"BETWEEN", u"LIKE", u"IS", u"NULL", u"SELECT"};
bool IsReserved(TextView word) { return ContainsNoCase(reserved, word); }

// Each function parses one rule of the grammar, and returns false if the text does not match it.
class Parser {
 public:
  // Reads the first token at once, because the rules expect m_token to be the one they have yet to
  // consume. Tokens are views, so the text must outlive the parser.
  explicit Parser(TextView text) : m_text(text) { Next(); }

  // An empty clause leaves `out` as it was, which for a new SqlNode is an And without parts.
  // Otherwise the text has to end after the last test: "a = 1 )" is rejected.
  bool Clause(SqlNode& out) { return m_token.kind == Token::End ? true : Or(out) && m_token.kind == Token::End; }

 private:
  struct Token {
    enum Kind { End, Word, QuotedName, Text, Number, Symbol, Bad } kind = End;
    TextView raw;  // without the outer quotes; inner ones are still doubled
  };

  void Next() {
    while (m_at < m_text.size() && IsBlank(m_text[m_at])) ++m_at;
    const std::size_t start = m_at;
    if (start == m_text.size()) {
      m_token = {};
      return;
    }
    const char16_t c = m_text[start];
    Token::Kind kind = Token::Symbol;
    if (c == u'\'' || c == u'"') {
      m_token = Quoted(c);
      return;
    }
    if (BeginsName(c)) {
      kind = Token::Word;
      SkipName();
    } else if (IsDigit(c) || (c == u'.' && start + 1 < m_text.size() && IsDigit(m_text[start + 1]))) {
      kind = Token::Number;
      SkipNumber();
    } else {
      // Two characters are tried first, or "a <= 1" would become < followed by =. At the last
      // character substr returns just one.
      const TextView two = m_text.substr(start, 2);
      m_at += two == u"<=" || two == u">=" || two == u"<>" || two == u"!=" ? 2 : 1;
    }
    m_token = {kind, m_text.substr(start, m_at - start)};
  }
  void SkipName() {
    while (m_at < m_text.size() && (BeginsName(m_text[m_at]) || IsDigit(m_text[m_at]))) ++m_at;
  }
  void SkipNumber() {
    const auto skipDigits = [&] {
      while (m_at < m_text.size() && IsDigit(m_text[m_at])) ++m_at;
    };
    skipDigits();
    if (m_at < m_text.size() && m_text[m_at] == u'.') {
      ++m_at;
      skipDigits();
    }
    if (m_at < m_text.size() && (m_text[m_at] | 0x20) == u'e') {  // or E
      // An exponent needs a digit: in "1e+5" `sign` is 1 and m_at moves by 2 to the 5. In "1e" it
      // stays, and SkipName adds the e to the token.
      const std::size_t sign = m_at + 1 < m_text.size() && (m_text[m_at + 1] == u'+' || m_text[m_at + 1] == u'-');
      if (m_at + 1 + sign < m_text.size() && IsDigit(m_text[m_at + 1 + sign])) m_at += 1 + sign;
      skipDigits();
    }
    SkipName();  // "12abc" is one token, and not a number
  }
  // Reads up to a quote that is not doubled: 'it''s' gives the raw text it''s. Without a closing
  // quote the token is Bad, which no rule accepts.
  Token Quoted(char16_t quote) {
    const std::size_t start = ++m_at;
    while (m_at < m_text.size()) {
      if (m_text[m_at++] != quote) continue;
      if (m_at == m_text.size() || m_text[m_at] != quote)
        return {quote == u'"' ? Token::QuotedName : Token::Text, m_text.substr(start, m_at - 1 - start)};
      ++m_at;
    }
    return {Token::Bad, {}};
  }
  static String Unquote(TextView raw, TextView quote) {
    String text;
    for (std::size_t i = 0; i < raw.size(); ++i) {
      text += raw[i];
      if (raw[i] == quote[0]) ++i;  // skips the second of two quotes
    }
    return text;
  }

  bool IsWord(TextView word) const { return m_token.kind == Token::Word && EqualNoCase(m_token.raw, word); }
  bool IsSymbol(TextView symbol) const { return m_token.kind == Token::Symbol && m_token.raw == symbol; }
  // Moves on to the next token if the current one matches, and returns whether it does.
  bool Accept(bool matches) {
    if (matches) Next();
    return matches;
  }
  bool AcceptWord(TextView word) { return Accept(IsWord(word)); }
  bool AcceptSymbol(TextView symbol) { return Accept(IsSymbol(symbol)); }

  // Parses one or more of `part`, separated by `word`.
  bool List(Sql kind, TextView word, bool (Parser::*part)(SqlNode&), SqlNode& out) {
    SqlNode first;
    if (!(this->*part)(first)) return false;
    // A single part is passed on without a node around it, so And and Or nodes made here have at
    // least two parts.
    if (!IsWord(word)) {
      out = std::move(first);
      return true;
    }
    out = {kind};
    out.parts.push_back(std::move(first));
    while (AcceptWord(word))
      if (!(this->*part)(out.parts.emplace_back())) return false;
    return true;
  }
  // Or calls And, which calls Not, so AND binds more tightly: a = 1 OR b = 2 AND c = 3 becomes
  // Or(a = 1, And(b = 2, c = 3)).
  bool Or(SqlNode& out) { return List(Sql::Or, u"OR", &Parser::And, out); }
  bool And(SqlNode& out) { return List(Sql::And, u"AND", &Parser::Not, out); }
  // Takes one NOT only; a second one needs parentheses, which TextOfPart writes.
  bool Not(SqlNode& out) {
    if (!AcceptWord(u"NOT")) return Test(out);
    out = {Sql::Not, std::vector<SqlNode>(1)};
    return Test(out.parts[0]);
  }

  bool Test(SqlNode& out) {
    // A parenthesis opens a nested clause unless SELECT follows, which makes it a value. Other
    // values in parentheses, as in (a) = 1, are not accepted.
    if (IsSymbol(u"(") && !IsSelect()) {
      const DepthScope scope(*this);
      return scope.fits && AcceptSymbol(u"(") && Or(out) && AcceptSymbol(u")");
    }
    SqlNode value;
    if (!Value(value)) return false;
    static constexpr std::pair<TextView, Sql> comparisons[] = {
        {u"=", Sql::Equal},   {u"<>", Sql::NotEqual},    {u"!=", Sql::NotEqual},      {u"<", Sql::Less},
        {u">", Sql::Greater}, {u"<=", Sql::LessOrEqual}, {u">=", Sql::GreaterOrEqual}};
    for (const auto& [symbol, kind] : comparisons)
      if (AcceptSymbol(symbol)) {
        out = {kind};
        out.parts.push_back(std::move(value));
        return Value(out.parts.emplace_back());
      }
    if (AcceptWord(u"IS")) {
      const bool negated = AcceptWord(u"NOT");
      out = {Sql::IsNull};
      out.parts.push_back(std::move(value));
      if (negated) Negate(out);
      return AcceptWord(u"NULL");
    }
    // This NOT stands after the value, so it is remembered and wrapped around the finished test.
    // Null stands for no known test; `read` then stays false and the clause is rejected.
    const bool negated = AcceptWord(u"NOT");
    out = {AcceptWord(u"IN")        ? Sql::In
           : AcceptWord(u"BETWEEN") ? Sql::Between
           : AcceptWord(u"LIKE")    ? Sql::Like
                                    : Sql::Null};
    out.parts.push_back(std::move(value));
    bool read = false;
    if (out.kind == Sql::In) {
      read = AcceptSymbol(u"(");
      do read = read && Value(out.parts.emplace_back());
      while (read && AcceptSymbol(u","));
      read = read && AcceptSymbol(u")");
    } else if (out.kind == Sql::Between) {
      // Takes the AND between the bounds itself, before List can see it: a BETWEEN 1 AND 5 AND b =
      // 2 is a Between and a comparison under one And.
      read = Value(out.parts.emplace_back()) && AcceptWord(u"AND") && Value(out.parts.emplace_back());
    } else if (out.kind == Sql::Like) {
      read = m_token.kind == Token::Text && Value(out.parts.emplace_back());
    }
    if (negated) Negate(out);
    return read;
  }
  static void Negate(SqlNode& test) {
    SqlNode negated{Sql::Not};
    negated.parts.push_back(std::move(test));
    test = std::move(negated);
  }

  bool Value(SqlNode& out) {
    const Token token = m_token;
    if (token.kind == Token::Number) {
      out = {Sql::Number, {}, String(token.raw)};
      Next();
      return ParseNumber(out.text, out.number);
    }
    if (token.kind == Token::Text) {
      out = {Sql::Text, {}, Unquote(token.raw, u"'")};
      Next();
      return true;
    }
    if (token.kind == Token::QuotedName) return Name(out);
    if (IsSymbol(u"(")) return Select(out);
    // Minus signs and functions call Value again, so they count towards the depth. A column takes
    // a level too: 199 parentheses around a = 1 fit, 200 do not.
    const DepthScope scope(*this);
    if (!scope.fits) return false;
    if (AcceptSymbol(u"-")) {
      out = {Sql::Negative, std::vector<SqlNode>(1)};
      return Value(out.parts[0]);
    }
    if (token.kind != Token::Word) return false;
    // Words like DATE and TIMESTAMP are column names, unless the next token makes them keywords.
    Next();
    if (m_token.kind == Token::Text && (EqualNoCase(token.raw, u"DATE") || EqualNoCase(token.raw, u"TIMESTAMP"))) {
      out = {Sql::Date, {}, String(m_token.raw)};
      Next();
      const bool isDate = ParseDate(out.text, out.number);
      // `last` got its initial value before ParseDate set the number, so it has to be copied
      // again.
      out.last = out.number;
      return isDate;
    }
    if (IsSymbol(u"(") && (EqualNoCase(token.raw, u"LOWER") || EqualNoCase(token.raw, u"UPPER"))) {
      out = {EqualNoCase(token.raw, u"LOWER") ? Sql::Lower : Sql::Upper, std::vector<SqlNode>(1)};
      return AcceptSymbol(u"(") && Value(out.parts[0]) && AcceptSymbol(u")");
    }
    out = SqlColumn(token.raw);
    return !IsReserved(token.raw);
  }
  bool Name(SqlNode& out) {
    if (m_token.kind == Token::QuotedName) out = SqlColumn(Unquote(m_token.raw, u"\""));
    else if (m_token.kind == Token::Word && !IsReserved(m_token.raw)) out = SqlColumn(m_token.raw);
    else return false;
    Next();
    return true;
  }

  // Looks one token ahead and then goes back. m_at and m_token are all that Next changes, so
  // restoring both is enough; anything else that Next comes to change must be restored too.
  bool IsSelect() {
    const std::size_t at = m_at;
    const Token token = m_token;
    Next();
    const bool select = IsWord(u"SELECT");
    m_at = at;
    m_token = token;
    return select;
  }
  bool Select(SqlNode& out) {
    const DepthScope scope(*this);
    if (!scope.fits || !AcceptSymbol(u"(") || !AcceptWord(u"SELECT")) return false;
    if (!IsWord(u"MIN") && !IsWord(u"MAX")) return false;
    // Chosen before Next moves past the word. A third part is added only for a WHERE, and ToText
    // relies on that.
    out = {IsWord(u"MIN") ? Sql::Minimum : Sql::Maximum, std::vector<SqlNode>(2)};
    Next();
    if (!AcceptSymbol(u"(") || !Name(out.parts[0]) || !AcceptSymbol(u")")) return false;
    if (!AcceptWord(u"FROM") || !Name(out.parts[1])) return false;
    return (!AcceptWord(u"WHERE") || Or(out.parts.emplace_back())) && AcceptSymbol(u")");
  }

  // Counts nested parts of the clause while they are parsed.
  struct DepthScope {
    explicit DepthScope(Parser& parser) : depth(parser.m_depth), fits(++depth <= deepest) {}
    ~DepthScope() { --depth; }
    // Must be declared before `fits`, which is computed from it. The destructor lowers it even if
    // the level did not fit.
    int& depth;
    bool fits;
  };

  TextView m_text;
  std::size_t m_at = 0;  // the end of the current token
  Token m_token;         // the current one
  int m_depth = 0;
};

// ---- writing

String Quote(TextView text, char16_t quote) {
  String quoted(1, quote);
  for (const char16_t c : text) quoted.append(c == quote ? 2 : 1, c);
  return quoted + quote;
}

// Tells whether the parser would read the name as a column without quotes. Reserved words, empty
// names and names with a space or a dot need them.
bool IsPlainName(TextView name) {
  return !name.empty() && BeginsName(name[0]) && !IsReserved(name) &&
         std::all_of(name.begin(), name.end(), [](char16_t c) { return BeginsName(c) || IsDigit(c); });
}

// Depends on the order of the enumeration, where Like, In, Between and IsNull are neighbours.
bool HasOwnNot(const SqlNode& test) { return test.kind >= Sql::Like && test.kind <= Sql::IsNull; }  // like NOT IN

// Returns the text of a part of AND, OR or NOT, in parentheses if it would be read differently without them.
String TextOfPart(Sql parent, const SqlNode& part) {
  // Or gets parentheses under every parent, And under all but Or. Not needs them only inside
  // another Not, as in NOT (NOT a = 1), unless it is written within its test, as in NOT a NOT IN
  // (1).
  const bool needsNoParentheses = part.kind == Sql::Not   ? parent != Sql::Not || HasOwnNot(part.parts[0])
                                  : part.kind == Sql::And ? parent == Sql::Or
                                                          : part.kind != Sql::Or;
  return needsNoParentheses ? ToText(part) : u"(" + ToText(part) + u")";
}

// Joins the texts of the parts from `first` on.
String TextOfParts(Sql parent, const std::vector<SqlNode>& parts, std::size_t first, TextView between) {
  String text;
  for (std::size_t i = first; i < parts.size(); ++i) {
    if (i > first) text += between;
    text += TextOfPart(parent, parts[i]);
  }
  return text;
}

}  // namespace

SqlNode SqlColumn(TextView name) { return {Sql::Column, {}, String(name)}; }
SqlNode SqlNumber(std::int64_t number) { return {Sql::Number, {}, NumberToText(number), static_cast<double>(number)}; }

SqlNode SqlLiteral(const VARIANT& value) {
  const Sql kind = value.vt == VT_BSTR ? Sql::Text : value.vt == VT_DATE ? Sql::Date : Sql::Number;
  SqlNode literal{kind};
  const bool known = value.vt == VT_BSTR || value.vt == VT_DATE || IsNumeric(value);
  if (!known || !To(value, literal.text)) return {Sql::Null};
  if (kind != Sql::Text) To(value, literal.number);
  literal.last = literal.number;
  return literal;
}

std::optional<SqlNode> ParseWhereClause(TextView clause) {
  SqlNode tree;
  if (!Parser(clause).Clause(tree)) return std::nullopt;
  return tree;
}

static void CollectColumns(SqlNode& node, std::vector<String>& names) {
  if (node.kind == Sql::Minimum || node.kind == Sql::Maximum) return;  // columns of another table
  if (node.kind == Sql::Column) {
    const auto known =
        std::find_if(names.begin(), names.end(), [&](const String& name) { return EqualNoCase(name, node.text); });
    // The position is taken before push_back, which may invalidate the iterator. For a new name it
    // is the old size, the index that the name is about to get: b = 1 OR A = 2 OR B = 3 gives the
    // names b and A and the indices 0, 1, 0.
    node.column = static_cast<std::size_t>(known - names.begin());
    if (known == names.end()) names.push_back(node.text);
  }
  for (SqlNode& part : node.parts) CollectColumns(part, names);
}

std::vector<String> ColumnNames(SqlNode& clause) {
  std::vector<String> names;
  CollectColumns(clause, names);
  return names;
}

// Keeps the meaning but not the spelling: != comes back as <>, and DATE as TIMESTAMP, which the
// parser reads with the same ParseDate.
String ToText(const SqlNode& node) {
  const auto part = [&](std::size_t i) { return ToText(node.parts[i]); };
  const auto compare = [&](TextView symbol) { return part(0) + u" " + String(symbol) + u" " + part(1); };
  // Writes the tests that have their own form of NOT, like IS NOT NULL.
  const auto test = [&](const SqlNode& t, TextView negation) -> String {
    const String value = ToText(t.parts[0]);
    switch (t.kind) {
      case Sql::In: return value + String(negation) + u" IN (" + TextOfParts(t.kind, t.parts, 1, u", ") + u")";
      case Sql::Between: return value + String(negation) + u" BETWEEN " + TextOfParts(t.kind, t.parts, 1, u" AND ");
      case Sql::Like: return value + String(negation) + u" LIKE " + ToText(t.parts[1]);
      default: return value + u" IS" + String(negation) + u" NULL";
    }
  };
  switch (node.kind) {
    case Sql::Null: return u"NULL";
    case Sql::Number: return node.text;
    case Sql::Text: return Quote(node.text, u'\'');
    case Sql::Date: return u"TIMESTAMP " + Quote(node.text, u'\'');
    case Sql::Column: return IsPlainName(node.text) ? node.text : Quote(node.text, u'"');
    case Sql::Negative: return u"-" + part(0);
    case Sql::Lower: return u"LOWER(" + part(0) + u")";
    case Sql::Upper: return u"UPPER(" + part(0) + u")";
    case Sql::Minimum:
    case Sql::Maximum:
      return (node.kind == Sql::Minimum ? u"(SELECT MIN(" : u"(SELECT MAX(") + part(0) + u") FROM " + part(1) +
             (node.parts.size() > 2 ? u" WHERE " + part(2) : String()) + u")";
    case Sql::Equal: return compare(u"=");
    case Sql::NotEqual: return compare(u"<>");
    case Sql::Less: return compare(u"<");
    case Sql::LessOrEqual: return compare(u"<=");
    case Sql::Greater: return compare(u">");
    case Sql::GreaterOrEqual: return compare(u">=");
    case Sql::Like:
    case Sql::In:
    case Sql::Between:
    case Sql::IsNull: return test(node, u"");
    case Sql::Not:
      return HasOwnNot(node.parts[0]) ? test(node.parts[0], u" NOT") : u"NOT " + TextOfPart(Sql::Not, node.parts[0]);
    case Sql::And: return TextOfParts(Sql::And, node.parts, 0, u" AND ");
    case Sql::Or: return TextOfParts(Sql::Or, node.parts, 0, u" OR ");
  }
  return {};
}

// Works on the text without parsing it. The parentheses confine an OR to its clause: without them,
// a = 1 OR b = 2 joined with c = 3 would apply the last test only to b = 2.
String CombineQueryExpression(TextView a, TextView b) {
  if (Trim(a).empty()) return String(b);
  if (Trim(b).empty()) return String(a);
  return u"( " + String(a) + u" ) AND ( " + String(b) + u" )";
}

}  // namespace tovi
