/*
 * Turns the text of a formula into postfix steps and computes these for runs of pixels. The parser
 * goes through the text once, adds operands to the steps at once and operators when their operands
 * are complete. On the way it collects the distinct bands and the greatest number of operands that
 * wait at the same time. Evaluate sizes its buffer by that number, and EvaluateRun carries out the
 * steps in it, so only an expression that was parsed successfully may be evaluated.
 */
#include "functions/bandarithmetic/Expression.h"

#include "platform/runtime/SyntaxErrors.h"
#include "platform/toolkit/binding/PackedValues.h"

namespace tovi {
namespace {

constexpr TextView signs = u"+-*/^";  // in the order of Step::Kind, beginning with Add
constexpr const char16_t* onlySigns = u"Only + - * / ^ work here. Use RasterCalculator for functions and comparisons";

// Leaves the parser from any depth and is caught in Expression::Parse, which returns its message
// with E_INVALIDARG.
struct SyntaxError {
  String message;
};

}  // namespace

// ---- reading

// Operators are kept on a separate stack until their operands are complete, so parentheses may be nested to any depth.
class Expression::Parser {
 public:
  Parser(TextView text, BandFinder& finder, Expression& out) : m_text(text), m_finder(finder), m_out(out) {}

  void Parse() {
    // Decides what a sign means: in "3 - -2" the first minus follows an operand and subtracts, the
    // second stands where an operand is expected and negates.
    bool expectsOperand = true;
    for (SkipBlanks(); m_position < m_text.size(); SkipBlanks()) {
      const char16_t c = m_text[m_position];
      if (expectsOperand) {
        if (c == u'(') Push(Opening);
        else if (c == u'-') Push(Step::Negate);
        else if (c == u'+') ++m_position;
        else {
          ReadOperand();
          expectsOperand = false;
        }
      } else if (c == u')') {
        CloseParenthesis();
      } else {
        ReadOperator();
        expectsOperand = true;
      }
    }
    // Catches an empty text as well as one that ends too early, like "B4 +".
    if (expectsOperand) Fail(m_position, u"A band or a number is missing");
    // Opening is not a kind of step, so it must be reported here before PopOperator could add it
    // to the steps.
    for (; !m_pending.empty(); PopOperator())
      if (m_pending.back().kind == Opening) Fail(m_pending.back().at, u"This parenthesis is not closed");
  }

 private:
  static constexpr int Opening = -1;
  struct PendingOperator {
    int kind;        // of the resulting step, or Opening
    std::size_t at;  // its position in the text
  };

  // Opening ranks below every operator, which keeps ReadOperator from taking operators out of an
  // enclosing parenthesis.
  static int Precedence(int kind) {
    switch (kind) {
      case Opening: return 0;
      case Step::Add:
      case Step::Subtract: return 1;
      case Step::Multiply:
      case Step::Divide: return 2;
      case Step::Negate: return 3;
      default: return 4;
    }
  }

  [[noreturn]] void Fail(std::size_t at, TextView what) const { throw SyntaxError{PointAt(m_text, at, what)}; }

  void SkipBlanks() {
    while (m_position < m_text.size() && (m_text[m_position] == u' ' || m_text[m_position] == u'\t')) ++m_position;
  }
  // Stores the position of the sign and also steps past it, so callers must not advance again.
  void Push(int kind) { m_pending.push_back({kind, m_position++}); }
  // Adds the step of the last pending operator. Call it when all operands of this operator have been read.
  void PopOperator() {
    Add({.kind = static_cast<Step::Kind>(m_pending.back().kind)});
    m_pending.pop_back();
  }
  void Add(const Step& step) {
    // Counts the operands as evaluation will stack them. For "(B4 - B3) / (B4 + B3)" the count
    // runs 1, 2, 1, 2, 3, 2, 1, so the depth is 3. Negate replaces its operand and changes
    // nothing.
    if (step.kind <= Step::Band) m_out.m_stackDepth = std::max(m_out.m_stackDepth, ++m_operands);  // an operand
    else if (step.kind != Step::Negate) --m_operands;
    m_out.m_steps.push_back(step);
  }

  void ReadOperator() {
    const std::size_t sign = signs.find(m_text[m_position]);
    if (sign == TextView::npos) {
      const bool isOperand = !Word().empty() || m_text[m_position] == u'(';
      Fail(m_position, isOperand ? u"An operator is missing" : onlySigns);
    }
    const int kind = Step::Add + static_cast<int>(sign);
    // In "8 - 3 - 2" the pending minus has 1 >= 1 and is added first, giving 3. In "2^3^2" the
    // pending power has 4, less than 5, and waits, giving 2^9 = 512.
    const int precedence = Precedence(kind) + (kind == Step::Power);  // powers are evaluated from right to left
    while (!m_pending.empty() && Precedence(m_pending.back().kind) >= precedence) PopOperator();
    Push(kind);
  }

  void CloseParenthesis() {
    while (!m_pending.empty() && m_pending.back().kind != Opening) PopOperator();
    if (m_pending.empty()) Fail(m_position, u"This parenthesis was not opened");
    m_pending.pop_back();
    ++m_position;
  }

  // Returns the letters, digits and "_" that begin here.
  TextView Word() const {
    const TextView rest = m_text.substr(m_position);
    const auto isOfWord = [](char16_t c) { return IsDigit(c) || LowerCase(c) != UpperCase(c) || c == u'_'; };
    return rest.substr(0, static_cast<std::size_t>(std::ranges::find_if_not(rest, isOfWord) - rest.begin()));
  }

  void ReadOperand() {
    const std::size_t start = m_position;
    double number = 0;
    if (IsDigit(m_text[m_position]) || m_text[m_position] == u'.') {
      constexpr bool mayHaveExponent = true;
      if (!ReadNumber(mayHaveExponent, number)) Fail(start, u"This is not a number");
      return Add({.kind = Step::Number, .number = static_cast<float>(number)});
    }
    const TextView word = Word(), next = Trim(m_text.substr(m_position + word.size()));
    const char16_t letter = LowerCase(m_text[m_position]);
    const bool mayBeWavelength = letter == u'n' || letter == u'u';
    // "N 650" is a wavelength, even if a band is called N.
    const bool isNumberNext = mayBeWavelength && word.size() == 1 && !next.empty() && IsDigit(next.front());
    // Names are tried before wavelengths, so a band that is called N650 wins over the wavelength
    // 650.
    if (const std::int32_t band = isNumberNext ? noBand : m_finder.FindByName(word); band != noBand) {
      m_position += word.size();
      return AddBand(band);
    }
    if (next.starts_with(u'(') && word.size() > 1) Fail(start, onlySigns);
    // Only a lone N or U, or one with a digit behind it, may begin a wavelength. "NIR" without
    // such a band ends here with the message about missing bands.
    if (!mayBeWavelength || (word.size() > 1 && !IsDigit(word[1])))
      Fail(start, word.empty() ? u"A band or a number is missing" : m_finder.MissingBandMessage(word));
    ++m_position;
    SkipBlanks();
    constexpr bool mayHaveExponent = false;
    if (!ReadNumber(mayHaveExponent, number)) Fail(start, u"A wavelength is missing");
    if (!m_finder.HasWavelengths()) Fail(start, u"The raster does not state the wavelengths of its bands");
    const std::int32_t band = m_finder.FindByWavelength(letter == u'n' ? number : number * 1000);
    if (band == noBand) Fail(start, u"The raster has no such band");
    AddBand(band);
  }

  void AddBand(std::int32_t band) {
    std::vector<std::int32_t>& bands = m_out.m_bands;
    const auto known = std::find(bands.begin(), bands.end(), band);
    // For a new band, known is the end of the list, so the difference is already the index that
    // the band gets below. It must be taken before push_back, which may invalidate the iterator.
    Add({.kind = Step::Band, .band = static_cast<std::int32_t>(known - bands.begin())});
    if (known == bands.end()) bands.push_back(band);
  }

  // Reads digits with a decimal point and, in a plain number, an exponent.
  bool ReadNumber(bool mayHaveExponent, double& number) {
    const auto isDigit = [&](std::size_t i) { return i < m_text.size() && m_text[i] >= u'0' && m_text[i] <= u'9'; };
    const std::size_t start = m_position;
    while (isDigit(m_position) || (m_position < m_text.size() && m_text[m_position] == u'.')) ++m_position;
    // The exponent is taken only if a digit follows: "2e3" is read whole, but "2e" stops after the
    // 2, and the e is then reported as a missing operator.
    if (mayHaveExponent && m_position > start && m_position < m_text.size() && LowerCase(m_text[m_position]) == u'e') {
      std::size_t exponent = m_position + 1;
      if (exponent < m_text.size() && (m_text[exponent] == u'-' || m_text[exponent] == u'+')) ++exponent;
      if (isDigit(exponent))
        for (m_position = exponent; isDigit(m_position);) ++m_position;
    }
    return ParseNumber(m_text.substr(start, m_position - start), number);
  }

  TextView m_text;
  BandFinder& m_finder;
  Expression& m_out;
  std::size_t m_position = 0, m_operands = 0;
  std::vector<PendingOperator> m_pending;
};

// Discards what out held before. After a failure it may contain the steps up to the error, so use
// it only after S_OK.
HRESULT Expression::Parse(TextView text, BandFinder& finder, Expression& out, String& message) {
  out = {};
  try {
    Parser(text, finder, out).Parse();
    return S_OK;
  } catch (const SyntaxError& error) {
    message = error.message;
    return E_INVALIDARG;
  }
}

// ---- computing

void Expression::EvaluateRun(const Run<float>& run, float* stack) const {
  const std::int64_t count = run.count;
  float* end = stack;
  const auto push = [&] { return std::exchange(end, end + count); };
  const auto combine = [&](auto&& operation) {
    // The right operand lies on top. The result overwrites the left one, which becomes the new
    // top.
    const float* right = end -= count;
    float* left = end - count;
    for (std::int64_t i = 0; i < count; ++i) left[i] = operation(left[i], right[i]);
  };
  for (const Step& step : m_steps) {
    switch (step.kind) {
      case Step::Number: std::fill_n(push(), count, step.number); break;
      case Step::Band: std::copy_n(run.In(step.band), count, push()); break;
      case Step::Negate: std::transform(end - count, end, end - count, std::negate<float>()); break;
      case Step::Add: combine(std::plus<float>()); break;
      case Step::Subtract: combine(std::minus<float>()); break;
      case Step::Multiply: combine(std::multiplies<float>()); break;
      case Step::Divide: combine([](float l, float r) { return r == 0 ? 0 : l / r; }); break;
      case Step::Power: combine([](float l, float r) { return std::pow(l, r); }); break;
    }
  }
}

HRESULT Expression::Evaluate(const Input& input, const Request& request, PixelBlock& out) const {
  const rstPixelType type = out.Type();
  if (!IsFloating(type) && type > rstU8 && type != rstU16 && type != rstS16) return E_NOTIMPL;
  // The truncating store relies on the rounding below. For rstS16, -1.6 becomes floor(-1.1) = -2,
  // while truncating -1.1 would give -1.
  return MapRunsAcrossBands<float>(input, request, out, /*outputs=*/1, Store::TruncateWrap, [&](const Run<float>& run) {
    const auto stack = std::make_unique_for_overwrite<float[]>(m_stackDepth * static_cast<std::size_t>(run.count));
    // One operand remains after the last step, so the result fills the first run.count floats of
    // the stack.
    const float* const values = stack.get();
    EvaluateRun(run, stack.get());
    // Unsigned integers are truncated after 0.5 is added, and signed ones are rounded down, both in single precision.
    for (std::int64_t i = 0; i < run.count; ++i)
      run.Out()[i] = IsFloating(type) ? values[i] : type == rstS16 ? std::floor(values[i] + 0.5f) : values[i] + 0.5f;
  });
}

}  // namespace tovi
