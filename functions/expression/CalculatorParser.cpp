/*
 * Turns an expression into postfix tokens in one pass over its pieces. ToPostfix splits the text,
 * marks each unary minus, joins the pieces to the normalised form, and feeds them one by one to a
 * PostfixConverter, whose Finish must come last. Operands go straight to the output, while
 * operators, functions and parentheses wait on a stack. Each piece carries its place along, so
 * that errors can point into the text as it was written.
 */
#include "functions/expression/CalculatorParser.h"

#include "platform/runtime/SyntaxErrors.h"

namespace tovi::RasterCalculator {
namespace {

// Tried before the single characters, so that "<=" does not fall apart into "<" and "=".
constexpr TextView longOperators[] = {u"==", u"!=", u"<>", u"<=", u">=", u"&&", u"||", u"**"};
constexpr TextView shortOperators = u"+-*/%^()|&=<>~,";  // without "!", which must be followed by a blank

bool IsSpace(char16_t c) { return c == u' ' || (c >= u'\t' && c <= u'\r') || c == 0x85 || c == 0xA0; }

struct Piece {
  String text;
  std::size_t place;  // in the expression
};

// Splits the text at blanks and operators.
std::vector<Piece> SplitPieces(TextView text) {
  std::vector<Piece> pieces;
  bool continues = false;
  for (std::size_t i = 0; i < text.size(); ++i) {
    const TextView pair = text.substr(i, 2);
    if (std::ranges::find(longOperators, pair) != std::end(longOperators)) {
      pieces.push_back({String(pair == u"<>" ? u"!=" : pair), i});
      continues = false;
      ++i;
    } else if (IsSpace(text[i])) {
      continues = false;
    } else if (shortOperators.find(text[i]) != TextView::npos) {
      pieces.push_back({String(1, text[i]), i});
      continues = false;
    } else {
      if (!continues) pieces.push_back({{}, i});
      pieces.back().text += text[i];
      continues = true;
    }
  }
  return pieces;
}

// Marks a minus at the start, or after an operator, a function, an opening parenthesis or a comma, as unary.
void MarkUnaryMinus(std::vector<Piece>& pieces) {
  const Piece* before = nullptr;
  for (Piece& piece : pieces) {
    // A closing parenthesis counts as an operand, so the minus in (A) - B stays binary. In A - -B
    // the second minus follows an operator and becomes unary.
    const bool hasOperand = before && before->text != u"(" && before->text != u"," && !FindOperator(before->text);
    if (piece.text == u"-" && !hasOperand) piece.text = unaryMinus;
    before = &piece;
  }
}

bool HasPointAndExponent(TextView number) {
  return number.find(u'.') != TextView::npos && number.find_first_of(u"eE") != TextView::npos;
}

// The token must not be empty, and AddOperand has already refused it. So a name that matches here
// differs only in case, and a token that is still a number has both a point and an exponent, like
// 2.5e3.
String WhyUnreadable(const String& token, std::span<const String> names) {
  const auto isMeant = [&](TextView word) { return EqualNoCase(word, token); };
  if (const auto name = std::ranges::find_if(names, isMeant); name != names.end())
    return FormatString(u"The input is called %s, not %s", *name, token);
  if (token.size() > 1 && token.front() == u'!')
    return FormatString(u"\"%s\" is no name. Write a blank after the logical not: ! %s", token, token.substr(1));
  const TextView begin = TextView(token).substr(0, token.size() - 1);
  // SplitPieces cuts 1e-5 into 1e, - and 5, so a number with a bare e at its end arrives here.
  const bool lostItsExponent = (token.back() == u'e' || token.back() == u'E') && IsNumber(begin);
  if (lostItsExponent || IsNumber(token))
    return u"Exponents need a whole number without a sign: write 1e5, and 0.000001";
  return FormatString(u"\"%s\" is no number, function or name of an input", token);
}

// Converts infix to postfix notation with Dijkstra's shunting-yard algorithm.
class PostfixConverter {
 public:
  PostfixConverter(TextView expression, std::span<const String> inputNames, std::vector<Token>& out, String& errorText)
      : m_expression(expression), m_names(inputNames), m_out(out), m_errorText(errorText) {}

  HRESULT Add(const Piece& piece) {
    // AddOperand reads m_followsValue as the previous piece left it, so the update comes
    // afterwards. A closing parenthesis counts as a value: in (A) B, the B is marked.
    const HRESULT result = HandlePiece(piece);
    const bool isValue = piece.text != u"(" && piece.text != u"," && !FindOperator(piece.text);
    m_followsValue = isValue || (m_followsValue && piece.text == u"(");  // also in "A (B"
    return result;
  }

  // Once the waiting operators are written out, only an open parenthesis can be on top; the
  // innermost one is reported.
  HRESULT Finish() {
    PopToParenthesis();
    return m_stack.empty() ? S_OK : Fail(E_INVALIDARG, m_stack.back().place, u"This parenthesis is not closed");
  }

 private:
  struct StackEntry {
    const OperatorToken* operation;  // null for "("
    std::size_t place;
    std::int32_t commas = 0;
  };

  HRESULT HandlePiece(const Piece& piece) {
    // The table is asked first, so min is the function even if an input bears that name.
    if (const OperatorToken* operation = FindOperator(piece.text)) PushOperator(*operation, piece.place);
    else if (piece.text == u"(") m_stack.push_back({nullptr, piece.place});
    else if (piece.text == u")") return Close();
    else if (piece.text == u",") HandleComma();
    else return AddOperand(piece);
    return S_OK;
  }

  HRESULT Fail(HRESULT code, std::size_t place, TextView what) {
    m_errorText = PointAt(m_expression, place, what);
    return code;
  }

  // Only for entries with an operation: a parenthesis would come out as an operand without text.
  void Pop() {
    m_out.push_back({.operation = m_stack.back().operation, .place = m_stack.back().place});
    m_stack.pop_back();
  }
  void PopToParenthesis() {
    while (!m_stack.empty() && m_stack.back().operation) Pop();
  }

  // Functions are always pushed, because they take no operands from the left.
  void PushOperator(const OperatorToken& next, std::size_t place) {
    // At equal precedence only left association pops: A - B - C becomes A B - C -, but A ** B ** C
    // becomes A B C ** **. The unary minus (14) binds more tightly than ** (13), so -A ** B is
    // (-A) ** B.
    const auto bindsCloser = [&](const OperatorToken& waiting) {
      return next.associativity == Associativity::Left ? next.precedence <= waiting.precedence
                                                       : next.precedence < waiting.precedence;
    };
    while (next.isOperator && !m_stack.empty() && m_stack.back().operation && bindsCloser(*m_stack.back().operation))
      Pop();
    m_stack.push_back({.operation = &next, .place = place});
  }

  void HandleComma() {
    PopToParenthesis();
    if (!m_stack.empty()) ++m_stack.back().commas;
  }

  HRESULT Close() {
    PopToParenthesis();
    if (m_stack.empty()) return S_OK;  // an unmatched ")" closes everything before it
    // Must be read before the entry leaves the stack. The two commas of con(A > 1, B, C) mean
    // three operands; an empty pair of parentheses counts as one.
    const std::int32_t operands = m_stack.back().commas + 1;
    m_stack.pop_back();
    if (m_stack.empty() || !m_stack.back().operation || m_stack.back().operation->isOperator) return S_OK;
    const OperatorToken* const function = m_stack.back().operation;
    const std::size_t place = m_stack.back().place;
    if (operands != function->arity)
      return Fail(
          E_FAIL, place,
          FormatString(u"The function %s takes %d operands, not %d", function->text, function->arity, operands));
    Pop();
    return S_OK;
  }

  HRESULT AddOperand(const Piece& piece) {
    const auto& [text, place] = piece;
    const bool isNumber = IsNumber(text) && !HasPointAndExponent(text);
    if (!isNumber && std::ranges::find(m_names, text) == m_names.end())
      return Fail(E_INVALIDARG, place, WhyUnreadable(text, m_names));
    // In -2 ** 2 the waiting minus leaves the stack and joins the number, which gives -2 2 ** and
    // so 4. Before a name it stays an operation.
    const bool isNegative =
        isNumber && !m_stack.empty() && m_stack.back().operation && m_stack.back().operation->text == unaryMinus;
    if (isNegative) m_stack.pop_back();
    m_out.push_back({/*operation=*/nullptr, isNegative ? u"-" + text : text, place, m_followsValue});
    return S_OK;
  }

  const TextView m_expression;
  const std::span<const String> m_names;
  std::vector<Token>& m_out;
  String& m_errorText;
  std::vector<StackEntry> m_stack;
  bool m_followsValue = false;  // whether the next piece directly follows a value
};

}  // namespace

// Writes the value only on success. The words match in any case and may have one minus: -INF gives
// negative infinity.
bool IsNumber(TextView text, double* value) {
  double number = 0;
  if (!ParseNumber(text, number)) {
    const bool isNegative = text.starts_with(u'-');
    if (isNegative) text.remove_prefix(1);
    if (EqualNoCase(text, u"nan")) number = std::numeric_limits<double>::quiet_NaN();
    else if (EqualNoCase(text, u"inf") || EqualNoCase(text, u"infinity"))
      number = std::numeric_limits<double>::infinity();
    else return false;
    if (isNegative) number = -number;
  }
  if (value) *value = number;
  return true;
}

HRESULT ToPostfix(String& expression, std::span<const String> inputNames, std::vector<Token>& out, String& errorText) {
  out.clear();
  std::vector<Piece> pieces = SplitPieces(WithPlainSigns(expression));
  MarkUnaryMinus(pieces);
  // The minus signs must be marked by now, because the joined text shows them: -A+2 becomes u- A +
  // 2. The expression stays replaced even if the conversion fails. The converter keeps only a view
  // of the written text, which must therefore outlive it.
  const String written = std::exchange(expression, Join(pieces, u" ", &Piece::text));
  PostfixConverter converter(written, inputNames, out, errorText);
  for (const Piece& piece : pieces) RETURN_IF_FAILED(converter.Add(piece));
  return converter.Finish();
}

}  // namespace tovi::RasterCalculator
