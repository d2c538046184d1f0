/*
 * Reads polynomial coefficients from JSON and evaluates polynomials of two variables. A table
 * filled by GetTwoDimensionalPolynomialCoefs goes to ComputeTwoDimensionalPolynomialValue, with
 * variables that the last function derives from a cell's column and row.
 */
#include "platform/radar/SARPolynomials.h"

#include "platform/host/products/SARTexts.h"

namespace tovi::RadarUtil {

// Appends to `out` and then tests it for being empty, so pass an empty vector. It may hold some
// numbers after a failure.
bool ReadCoefficients(IJSONObject* json, const char16_t* name, std::vector<double>& out) {
  String text;
  std::vector<std::string_view> tokens;
  if (!TryGet(json, name, text)) return false;
  // The tokens are views into this string, so it must live until they are parsed.
  const std::string narrow = ToUtf8(text);
  SARUtilString::Tokenize(" ", narrow, tokens);
  for (const std::string_view token : tokens)
    if (!SARUtilString::ToDouble(token, out.emplace_back())) return false;
  return !out.empty();
}

HRESULT GetTwoDimensionalPolynomialCoefs(IJSONObject* polynomial, PolynomialRows& rows) {
  constexpr std::int32_t highestOrder = 20;
  const auto isWithin = [](std::int32_t number, std::int32_t maximum) { return number >= 0 && number <= maximum; };
  std::int32_t order1 = 0, order2 = 0;
  ComPtr<IJSONArray> coefficients;
  if (!TryGet(polynomial, u"order1", order1) || !isWithin(order1, highestOrder) ||
      !TryGet(polynomial, u"order2", order2) || !isWithin(order2, highestOrder) ||
      !TryGet(polynomial, u"coefficients", coefficients))
    return E_INVALIDARG;
  // Starts with zeros: orders 1 and 2 give 2 rows of 3 numbers. `rows` is replaced only at the
  // end, so a failure leaves it as it was.
  PolynomialRows found(static_cast<std::size_t>(order1) + 1, std::vector<double>(static_cast<std::size_t>(order2) + 1));
  for (const Variant& element : ElementsOf(coefficients.Get())) {
    const auto coefficient = ObjectOf<IJSONObject>(element);
    std::int32_t m = 0, n = 0;
    double value = 0;
    if (!TryGet(coefficient, u"exponent1", m) || !isWithin(m, order1) || !TryGet(coefficient, u"exponent2", n) ||
        !isWithin(n, order2) || !TryGet(coefficient, u"value", value))
      return E_INVALIDARG;
    // If a pair of exponents occurs twice, the last value counts.
    found[static_cast<std::size_t>(m)][static_cast<std::size_t>(n)] = value;
  }
  rows = std::move(found);
  return S_OK;
}

// Uses Horner's scheme, from the highest exponent down, first in x2 within each row and then in x1
// across the rows. For rows {1, 2} and {3, 4} with x1 = 2 and x2 = 10, the rows give 43 and then
// 21, and the sum is 43 * 2 + 21 = 107.
void ComputeTwoDimensionalPolynomialValue(const PolynomialRows& rows, double x1, double x2, double& value) {
  if (rows.empty()) return;
  double sum = 0;
  for (auto row = rows.rbegin(); row != rows.rend(); ++row) {
    double ofRow = 0;
    for (auto coefficient = row->rbegin(); coefficient != row->rend(); ++coefficient) ofRow = ofRow * x2 + *coefficient;
    sum = sum * x1 + ofRow;
  }
  value = sum;
}

void ComputeIndicesGlobalRowColToImgSpatialCoordXRowYCol(double columnSpacing, double rowSpacing, double& x1,
                                                         double& x2, std::uint32_t column, std::uint32_t row,
                                                         std::int64_t middleColumn, std::int64_t middleRow) {
  // The subtraction is done in signed 64 bits, so cells above or left of the middle give negative
  // metres: row 10 with middle 50 and spacing 10 gives -400.
  x1 = static_cast<double>(row - middleRow) * rowSpacing;
  x2 = static_cast<double>(column - middleColumn) * columnSpacing;
}

}  // namespace tovi::RadarUtil
