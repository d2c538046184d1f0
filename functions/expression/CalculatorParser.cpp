#include "functions/expression/CalculatorParser.h"

#include <algorithm>
#include <limits>

namespace tovi::RasterCalculator {
namespace {

constexpr TextView longOperators[] = {u"==", u"!=", u"<>", u"<=", u">=", u"&&", u"||", u"**"};
constexpr TextView shortOperators = u"+-*/%^()|&=<>~,";  // without "!", which needs a blank behind it

bool IsSpace(char16_t c) { return c == u' ' || (c >= u'\t' && c <= u'\r') || c == 0x85 || c == 0xA0; }

// What stands between blanks, and operators.
std::vector<String> SplitTokens(TextView text) {
  std::vector<String> tokens;
  bool continues = false;
  for (std::size_t i = 0; i < text.size(); ++i) {
    const TextView pair = text.substr(i, 2);
    if (std::ranges::find(longOperators, pair) != std::end(longOperators)) {
      tokens.emplace_back(pair == u"<>" ? u"!=" : pair);
      continues = false;
      ++i;
    } else if (IsSpace(text[i])) {
      continues = false;
    } else if (shortOperators.find(text[i]) != TextView::npos) {
      tokens.emplace_back(1, text[i]);
      continues = false;
    } else {
      if (!continues) tokens.emplace_back();
      tokens.back() += text[i];
      continues = true;
    }
  }
  return tokens;
}

// A minus at the start, or behind an operator, a function, an opening parenthesis or a comma, has no left operand.
void MarkUnaryMinus(std::vector<String>& tokens) {
  for (std::size_t i = 0; i < tokens.size(); ++i) {
    if (tokens[i] != u"-") continue;
    const bool hasOperand = i > 0 && tokens[i - 1] != u"(" && tokens[i - 1] != u"," && !FindOperator(tokens[i - 1]);
    if (!hasOperand) tokens[i] = unaryMinus;
  }
}

bool HasPointAndExponent(TextView number) {
  return number.find(u'.') != TextView::npos && number.find_first_of(u"eE") != TextView::npos;
}

String WhyUnreadable(const String& token) {
  const TextView begin = TextView(token).substr(0, token.size() - 1);
  const bool lostItsExponent = (token.back() == u'e' || token.back() == u'E') && IsNumber(begin);
  if (lostItsExponent || IsNumber(token))
    return FormatString(u"%s: a number has an exponent only without a point and a sign, like 1e5.", token);
  return FormatString(u"\"%s\" is no number, function or name of an input.", token);
}

// Puts operators behind their operands: Dijkstra's shunting yard.
class Ordering {
 public:
  Ordering(std::span<const String> inputNames, std::vector<Token>& out, String& wrong)
      : m_names(inputNames), m_out(out), m_wrong(wrong) {}

  HRESULT Add(const String& token) {
    if (const OperatorToken* operation = FindOperator(token)) PushOperator(*operation);
    else if (token == u"(") m_stack.push_back({nullptr, 0});
    else if (token == u")") return Close();
    else if (token == u",") Separate();
    else return AddOperand(token);
    return S_OK;
  }

  HRESULT Finish() {
    PopToParenthesis();
    return m_stack.empty() ? S_OK : Wrong(E_INVALIDARG, u"A parenthesis is not closed.");
  }

 private:
  struct Waiting {
    const OperatorToken* operation;  // null for "("
    std::int32_t commas;
  };

  HRESULT Wrong(HRESULT code, String why) {
    m_wrong = std::move(why);
    return code;
  }

  void Pop() {
    m_out.push_back({m_stack.back().operation, {}});
    m_stack.pop_back();
  }
  void PopToParenthesis() {
    while (!m_stack.empty() && m_stack.back().operation) Pop();
  }

  // A function waits for its operands and takes none from before.
  void PushOperator(const OperatorToken& next) {
    const auto bindsCloser = [&](const OperatorToken& waiting) {
      return next.associativity == Associativity::Left ? next.precedence <= waiting.precedence
                                                       : next.precedence < waiting.precedence;
    };
    while (next.isOperator && !m_stack.empty() && m_stack.back().operation && bindsCloser(*m_stack.back().operation))
      Pop();
    m_stack.push_back({&next, 0});
  }

  void Separate() {
    PopToParenthesis();
    if (!m_stack.empty()) ++m_stack.back().commas;
  }

  HRESULT Close() {
    PopToParenthesis();
    if (m_stack.empty()) return S_OK;  // what stood before it is a whole, as if it had been opened there
    const std::int32_t operands = m_stack.back().commas + 1;
    m_stack.pop_back();
    if (m_stack.empty() || !m_stack.back().operation || m_stack.back().operation->isOperator) return S_OK;
    const OperatorToken& function = *m_stack.back().operation;
    if (operands != function.arity)
      return Wrong(
          E_FAIL, FormatString(u"The function %s takes %d operands, not %d.", function.text, function.arity, operands));
    Pop();
    return S_OK;
  }

  HRESULT AddOperand(const String& token) {
    const bool isNumber = IsNumber(token) && !HasPointAndExponent(token);
    if (!isNumber && std::ranges::find(m_names, token) == m_names.end())
      return Wrong(E_INVALIDARG, WhyUnreadable(token));
    const bool isNegative =
        isNumber && !m_stack.empty() && m_stack.back().operation && m_stack.back().operation->text == unaryMinus;
    if (isNegative) m_stack.pop_back();
    m_out.push_back({nullptr, isNegative ? u"-" + token : token});
    return S_OK;
  }

  const std::span<const String> m_names;
  std::vector<Token>& m_out;
  String& m_wrong;
  std::vector<Waiting> m_stack;
};

}  // namespace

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

HRESULT ToPostfix(String& expression, std::span<const String> inputNames, std::vector<Token>& out, String& wrong) {
  out.clear();
  std::vector<String> tokens = SplitTokens(expression);
  MarkUnaryMinus(tokens);
  expression.clear();
  for (const String& token : tokens) expression += (expression.empty() ? u"" : u" ") + token;
  Ordering ordering(inputNames, out, wrong);
  for (const String& token : tokens) RETURN_IF_FAILED(ordering.Add(token));
  return ordering.Finish();
}

}  // namespace tovi::RasterCalculator
