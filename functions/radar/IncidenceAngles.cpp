/*
 * Gives the incidence angle at a pixel from the metadata of a product, in one of two ways.
 * RangeAngles evaluates a polynomial of the distance along a row, and AngleGrid looks the angle up
 * in a grid of tie points. In both, Read takes what it needs from the keys and At uses it
 * afterwards. At does not check this, so it may be called only after Read has succeeded.
 */
#include "functions/radar/IncidenceAngles.h"

#include <cmath>

#include "platform/host/products/SARTexts.h"

namespace tovi {

// A polynomial of order 2 needs three coefficients. Fewer are an error and further ones are
// ignored. Coefficients are appended, so the object must not have been read before.
HRESULT RangeAngles::Read(const SARProperties& keys) {
  const std::optional<std::int32_t> order = keys.Integer(u"SAR_Product_IncidenceAnglePolyOrder");
  const std::optional<double> spacing = keys.Number(u"SAR_Product_RangePixelSpacing");
  ComPtr<IJSONArray> coefficients;
  if (!order || *order < 0 || !spacing ||
      !TryGet(keys.Object(u"SAR_Product_IncidenceAngleCoefficients"), u"coefficients", coefficients))
    return E_FAIL;
  m_spacing = *spacing;
  for (const Variant& element : ElementsOf(coefficients))
    if (std::ssize(m_coefficients) <= *order &&
        !TryGet(ObjectOf<IJSONObject>(element), u"value", m_coefficients.emplace_back()))
      return E_FAIL;
  return std::ssize(m_coefficients) > *order ? S_OK : E_FAIL;
}

// With a spacing of 10 and coefficients 30 and 0.01, column 100 lies at distance 1000 and gets 30
// + 10 = 40.
double RangeAngles::At(std::int64_t column) const {
  const double distance = static_cast<double>(column) * m_spacing;
  double angle = 0;
  for (std::size_t i = 0; i < m_coefficients.size(); ++i)
    angle += m_coefficients[i] * std::pow(distance, static_cast<double>(i));
  return angle;
}

bool AngleGrid::Read(const SARProperties& keys) {
  const std::optional<std::int32_t> width = keys.Integer(u"SAR_Product_GridWidth"),
                                    height = keys.Integer(u"SAR_Product_GridHeight"),
                                    rows = keys.Integer(u"SAR_Product_Rows"),
                                    columns = keys.Integer(u"SAR_Product_Cols");
  const ComPtr<IJSONArray> points = keys.List(u"SAR_Product_GeolocationGridPoints");
  // At least two points are needed each way, because the spacing below divides by the number of
  // points less one.
  if (!points || !width || *width < 2 || !height || *height < 2 || !rows || *rows < 1 || !columns || *columns < 1)
    return false;
  std::vector<double> angles;
  for (const Variant& point : ElementsOf(points))
    if (!TryGet(ObjectOf<IJSONObject>(point), u"incidenceAngle", angles.emplace_back())) return false;
  constexpr double offset = 0.5;
  m_grid = TiePointGrid::NewTiePointGrid(
      offset, offset, static_cast<double>(*columns) / (*width - 1), static_cast<double>(*rows) / (*height - 1),
      static_cast<std::uint64_t>(*height), static_cast<std::uint64_t>(*width), static_cast<std::uint64_t>(*rows),
      static_cast<std::uint64_t>(*columns), SARUtilString::ToString(SARSysCnst::STR_INCIDENCE_ANGLE),
      SARUtilString::ToString(SARSysCnst::STR_DEGREES), std::move(angles));
  m_isDescending = EqualNoCase(keys.Text(u"SAR_Product_PassDirection").value_or(String()), u"DESCENDING");
  return m_grid.has_value();
}

// Converts the pixel to the order of the grid. For a descending pass the columns are mirrored,
// otherwise the rows: with a width of 100, column 0 becomes 99. A product without a pass direction
// is treated as ascending.
double AngleGrid::At(std::int64_t column, std::int64_t row) const {
  return m_isDescending ? m_grid->GetPixelValueAt(row, m_grid->GetRasterWidth() - column - 1)
                        : m_grid->GetPixelValueAt(m_grid->GetRasterHeight() - row - 1, column);
}

}  // namespace tovi
