#include "functions/trend/CorrectionSurface.h"

#include "functions/trend/StoreTrend.h"
#include "platform/pelmora/loops/Maps.h"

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

// Where the cells of a reader lie along an axis of the image, in cells of the image; whole numbers are their centres.
// The reader's grid begins at `start`, and its cells are as long as `cell`.
std::vector<double> PlacesOf(std::int64_t first, std::int32_t count, double start, double cell) {
  constexpr double parts = 1 << 20;  // of a cell: finer differences are noise, which must not decide how halves round
  std::vector<double> places;
  for (std::int64_t i = first; i < first + count; ++i)
    places.push_back(std::round((start + (static_cast<double>(i) + 0.5) * cell - 0.5) * parts) / parts);
  return places;
}

}  // namespace

CorrectionSurface::CorrectionSurface(Shape shape, std::vector<double> coefficients, std::int32_t bands)
    : m_shape(shape), m_coefficients(std::move(coefficients)) {
  m_coefficients.resize(static_cast<std::size_t>(bands) * (shape == Shape::Plane ? ofPlane : ofCurve));
}

HRESULT CorrectionSurface::AddTo(const Input& image, const Request& request, PixelBlock& out) const {
  const Grid &own = image.raster->view.grid, &cells = request.grid;
  const double width = own.CellWidth(), height = own.CellHeight();
  const std::vector<double> columns =
                                PlacesOf(request.column, out.Width(), (cells.extent.xmin - own.extent.xmin) / width,
                                         cells.CellWidth() / width),
                            rows = PlacesOf(request.row, out.Height(), (own.extent.ymax - cells.extent.ymax) / height,
                                            cells.CellHeight() / height);
  const auto add = [&](double pixel, At at) {
    const auto band = static_cast<std::size_t>(request.Band(at.band));
    const double column = columns[static_cast<std::size_t>(at.column)], row = rows[static_cast<std::size_t>(at.row)];
    return m_shape == Shape::Plane ? AddPlane(pixel, &m_coefficients[band * ofPlane], column, row)
                                   : AddCurve(pixel, &m_coefficients[band * ofCurve], column, own.columns);
  };
  return MapValues(image, request, out, RoundWithin(out.Type()), add);
}

}  // namespace tovi
