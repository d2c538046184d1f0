#include "functions/trend/CorrectionSurface.h"

#include "functions/trend/StoreTrend.h"
#include "platform/pelmora/function/Maps.h"

namespace tovi {
namespace {

constexpr std::size_t ofPlane = 5, ofCurve = 3;  // coefficients of one band

// `c` points to the coefficients of the pixel's band.
double AddPlane(double pixel, const double* c, double column, double row) {
  const double perColumn = c[0], perRow = c[1], offset = c[2], zeroColumn = c[3], zeroRow = c[4];
  return (((column - zeroColumn) * perColumn + pixel) + (row - zeroRow) * perRow) + offset;
}

double AddCurve(double pixel, const double* c, double column, double columns) {
  const double amplitude = c[0], exponent = c[1], left = c[2] - column;
  if (exponent <= 1) return (left * (amplitude + amplitude)) / columns + pixel;
  const double corrected = std::pow((left + left) / columns, exponent) * amplitude + pixel;
  return std::isnan(corrected) ? pixel : corrected;  // right of the centre a fractional exponent has no value
}

}  // namespace

CorrectionSurface::CorrectionSurface(Shape shape, std::vector<double> coefficients, std::int32_t bands,
                                     std::int32_t columns)
    : m_shape(shape), m_coefficients(std::move(coefficients)), m_columns(columns) {
  m_coefficients.resize(static_cast<std::size_t>(bands) * (shape == Shape::Plane ? ofPlane : ofCurve));
}

HRESULT CorrectionSurface::AddTo(const Input& image, const Request& request, PixelBlock& out) const {
  const auto add = [&](double pixel, At at) {
    const auto band = static_cast<std::size_t>(request.Band(at.band));
    const auto column = static_cast<double>(request.column + at.column),
               row = static_cast<double>(request.row + at.row);
    return m_shape == Shape::Plane ? AddPlane(pixel, &m_coefficients[band * ofPlane], column, row)
                                   : AddCurve(pixel, &m_coefficients[band * ofCurve], column, m_columns);
  };
  return MapValues(image, request, out, RoundWithin(out.Type()), add);
}

}  // namespace tovi
