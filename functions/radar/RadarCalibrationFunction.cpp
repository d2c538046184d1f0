// Calibrates the images of several satellites to beta, sigma or gamma nought.
#include <numbers>

#include "functions/radar/RadarFunction.h"
#include "module/ObjectMap.h"
#include "platform/radar/RadarCalibrator.h"
#include "platform/radar/SARPolynomials.h"
#include "platform/radar/TiePointGrid.h"
#include "platform/runtime/ErrorInfo.h"

namespace tovi {
namespace {

// Turns the samples of a radar image into powers and scales them to the requested backscatter
// quantity. The sensor's name selects the rule: products with a table of gains go to a calibrator,
// and for others the power is multiplied by a constant factor and then multiplied or divided by a
// term that may depend on the position. Binding reads the metadata that the rule needs and keeps
// it in members. Reads are const and use these members, so a read relies on a successful bind. An
// unknown sensor passes the bind and fails when pixels are read.
struct IRadarCalibrationFunctionArguments : ArgumentsInterface {
  static constexpr GUID iid = "7C3D23E7-0F17-4EAF-A44B-9E7A97352FBD"_guid;
  ARGUMENT(IUnknown*, Raster, .help = u"A radar image as its provider delivers it.")
  ARGUMENT_SETTER_FIRST(toviRadarCalibration, CalibrationType, .fallback = toviNoCalibration,
                        .choices = radarCalibrations, .codeIfAbsent = S_OK, .help = helpOfCalibrationType)
};

using Args = FunctionArguments<IRadarCalibrationFunctionArguments>;

// Incidence angles in degrees, as a polynomial of the distance from the first column.
class RangeAngles {
 public:
  // Appends to m_coefficients, so it has to be called on a new object, as FindAngles does with
  // emplace.
  HRESULT Read(const SARProperties& keys) {
    const std::optional<std::int32_t> order = keys.Integer(u"SAR_Product_IncidenceAnglePolyOrder");
    const std::optional<double> spacing = keys.Number(u"SAR_Product_RangePixelSpacing");
    ComPtr<IJSONArray> coefficients;
    if (!order || *order < 0 || !spacing ||
        !TryGet(keys.Object(u"SAR_Product_IncidenceAngleCoefficients"), u"coefficients", coefficients))
      return E_FAIL;
    m_spacing = *spacing;
    // An order of n needs n + 1 coefficients. Once there are enough, further elements are skipped
    // without being parsed; too few make the result E_FAIL.
    for (const Variant& element : ElementsOf(coefficients))
      if (std::ssize(m_coefficients) <= *order &&
          !TryGet(ObjectOf<IJSONObject>(element), u"value", m_coefficients.emplace_back()))
        return E_FAIL;
    return std::ssize(m_coefficients) > *order ? S_OK : E_FAIL;
  }
  double At(std::int64_t column) const {
    const double distance = static_cast<double>(column) * m_spacing;
    // With coefficients 20 and 0.001 and a spacing of 10, column 500 lies at a distance of 5000
    // and gets 20 + 5 = 25 degrees. At column 0 the angle is the first coefficient, because
    // std::pow(0, 0) is 1.
    double angle = 0;
    for (std::size_t i = 0; i < m_coefficients.size(); ++i)
      angle += m_coefficients[i] * std::pow(distance, static_cast<double>(i));
    return angle;
  }

 private:
  double m_spacing = 0;
  std::vector<double> m_coefficients;
};

// Incidence angles as a grid over the whole image. Its points are ordered by time and slant range, unlike the image's
// pixels.
class AngleGrid {
 public:
  // Returns false if the product has no complete grid.
  bool Read(const SARProperties& keys) {
    const std::optional<std::int32_t> width = keys.Integer(u"SAR_Product_GridWidth"),
                                      height = keys.Integer(u"SAR_Product_GridHeight"),
                                      rows = keys.Integer(u"SAR_Product_Rows"),
                                      columns = keys.Integer(u"SAR_Product_Cols");
    const ComPtr<IJSONArray> points = keys.List(u"SAR_Product_GeolocationGridPoints");
    // At least two points are needed in each direction, since the spacing below divides by their
    // number minus 1.
    if (!points || !width || *width < 2 || !height || *height < 2 || !rows || *rows < 1 || !columns || *columns < 1)
      return false;
    std::vector<double> angles;
    for (const Variant& point : ElementsOf(points))
      if (!TryGet(ObjectOf<IJSONObject>(point), u"incidenceAngle", angles.emplace_back())) return false;
    constexpr double offset = 0.5;  // of the first point from the image's corner, in pixels
    // The points span the image from edge to edge: 11 points across 1000 columns are 1000 / 10 =
    // 100 pixels apart.
    m_angleGrid = TiePointGrid::NewTiePointGrid(
        offset, offset, static_cast<double>(*columns) / (*width - 1), static_cast<double>(*rows) / (*height - 1),
        static_cast<std::uint64_t>(*height), static_cast<std::uint64_t>(*width), static_cast<std::uint64_t>(*rows),
        static_cast<std::uint64_t>(*columns), SARUtilString::ToString(SARSysCnst::STR_INCIDENCE_ANGLE),
        SARUtilString::ToString(SARSysCnst::STR_DEGREES), std::move(angles));
    // A product that does not state its pass direction is treated as ascending.
    m_isDescending = EqualNoCase(keys.Text(u"SAR_Product_PassDirection").value_or(String()), u"DESCENDING");
    return m_angleGrid.has_value();
  }
  double At(std::int64_t column, std::int64_t row) const {
    // The grid is addressed with row and column exchanged, and one of them mirrored: the column in
    // descending passes, the row in the others. With a raster width of 1000, column 0 of a
    // descending image is looked up at 999, and column 999 at 0.
    return m_isDescending ? m_angleGrid->GetPixelValueAt(row, m_angleGrid->GetRasterWidth() - column - 1)
                          : m_angleGrid->GetPixelValueAt(m_angleGrid->GetRasterHeight() - row - 1, column);
  }

 private:
  std::optional<TiePointGrid> m_angleGrid;
  bool m_isDescending = false;
};

bool BeginsWith(TextView name, TextView beginning) { return FindNoCase(name, beginning) == 0; }

// Determines the rules of calibration. WithFactor: products state a single factor. WithTables: they have a table of
// gains. None: the satellite is unknown.
enum class Satellite { None, Capella, Paz, WithFactor, WithTables };

// The order of the tests matters. The exact name has to be compared before the search for the same
// text within longer names, which leads to a different rule.
Satellite SatelliteNamed(const String& sensor) {
  if (BeginsWith(sensor, u"capella")) return Satellite::Capella;
  if (EqualNoCase(sensor, u"PAZ-1")) return Satellite::Paz;
  if (FindNoCase(sensor, u"ICEYE") >= 0 || FindNoCase(sensor, u"PAZ-1") >= 0) return Satellite::WithFactor;
  if (BeginsWith(sensor, u"rcm") || EqualNoCase(sensor, u"RADARSAT-2")) return Satellite::WithTables;
  return Satellite::None;
}

// Factors that depend on the position in the image. Powers are multiplied or divided by them.
enum class Term { None, Sine, Tangent, Cosine, ScalePolynomial };

// Whatever is neither Sine nor Cosine yields the tangent. Callers must not pass None or
// ScalePolynomial; they check for these first.
double TermOfAngle(Term term, double degrees) {
  constexpr double radian = std::numbers::pi / 180;
  const double angle = degrees * radian;
  return term == Term::Sine ? std::sin(angle) : term == Term::Cosine ? std::cos(angle) : std::tan(angle);
}

// The scale factors of SICD products: a polynomial of the distances from the scene's centre.
struct ScaleFactors {
  RadarUtil::PolynomialRows polynomial;
  double columnSpacing = 0, rowSpacing = 0;
  std::int64_t middleColumn = 0, middleRow = 0;

  HRESULT Read(const SARProperties& keys, std::int32_t type);
  double At(std::int64_t column, std::int64_t row) const;
};

// `type` indexes the array of names directly, so beta, sigma and gamma nought have to be 0, 1 and
// 2. FindRule checks the range before it calls this.
HRESULT ScaleFactors::Read(const SARProperties& keys, std::int32_t type) {
  constexpr const char16_t* names[] = {u"SAR_Product_BetaZeroSFPoly", u"SAR_Product_SigmaZeroSFPoly",
                                       u"SAR_Product_GammaZeroSFPoly"};
  const ComPtr<IJSONObject> scale = keys.Object(names[type]);
  if (!scale) return E_SCALE_POLYNOMIAL;
  RETURN_IF_FAILED(RadarUtil::GetTwoDimensionalPolynomialCoefs(scale, polynomial));
  const auto text = [&](const char16_t* name) { return SARUtilString::ToString(keys.Text(name).value_or(String())); };
  const bool isComplete = SARUtilString::ToDouble(text(u"SAR_Product_ColSS"), columnSpacing) &&
                          SARUtilString::ToDouble(text(u"SAR_Product_RowSS"), rowSpacing) &&
                          SARUtilString::ToInt64(text(u"SAR_Product_SCPPixelCol"), middleColumn) &&
                          SARUtilString::ToInt64(text(u"SAR_Product_SCPPixelRow"), middleRow);
  return isComplete ? S_OK : E_FAIL;
}

// Column and row count from the corner of the whole image. They are cast to unsigned 32-bit
// numbers, so they must not be negative, or they would wrap to huge indices.
double ScaleFactors::At(std::int64_t column, std::int64_t row) const {
  double x1 = 0, x2 = 0, factor = 1;
  RadarUtil::ComputeIndicesGlobalRowColToImgSpatialCoordXRowYCol(
      columnSpacing, rowSpacing, x1, x2, static_cast<std::uint32_t>(column), static_cast<std::uint32_t>(row),
      middleColumn, middleRow);
  RadarUtil::ComputeTwoDimensionalPolynomialValue(polynomial, x1, x2, factor);
  return factor;
}

class RadarCalibrationFunction final : public RadarFunction {
 public:
  HRESULT Bind(Binding& binding) override;
  HRESULT Read(const Request& request, PixelBlock& out) const override;

 private:
  HRESULT FindRule(const Binding& binding);
  void ChooseTerm(bool isSigma);
  HRESULT FindAngles(const SARProperties& keys);
  HRESULT ReadWithFactor(const Request& request, PixelBlock& out) const;
  void ComputeTerms(std::int64_t column, std::int64_t row, std::span<double> out) const;

  Satellite m_satellite = Satellite::None;
  std::int32_t m_calibration = toviNoCalibration;
  RCMCalibrator m_calibrator;  // for satellites with tables

  // For all other satellites: power × factor, then multiplied or divided by the term.
  double m_factor = 1;
  Term m_term = Term::None;
  // Without a term, m_dividesByTerm has no effect. For SICD products it stays false, so that their
  // scale factors multiply.
  bool m_dividesByTerm = false, m_holdsPowers = false;
  bool m_makesAmplitudes = false;  // if a complex output is read as real numbers
  WKSPoint m_corner{};             // the upper left one of the whole image
  // The term is computed from the first of these that exists.
  std::optional<ScaleFactors> m_scalePolynomial;
  std::optional<AngleGrid> m_angleGrid;
  std::optional<RangeAngles> m_rangeAngles;
  // In degrees. It holds for the whole image, and makes the terms of all columns equal.
  double m_sceneAngle = 0;
};

HRESULT RadarCalibrationFunction::Bind(Binding& binding) {
  RETURN_IF_FAILED(binding.Open(Args::Raster, m_image));
  m_calibration = Args::CalibrationType(binding);
  m_satellite = SatelliteNamed(SensorOf(m_image));
  RETURN_IF_FAILED(RefuseCalibrated(binding, m_image));
  // Products with tables can pass their samples through untouched. For the other satellites, even
  // toviNoCalibration turns samples into powers and applies the factor of the product.
  const bool isUnchanged = m_calibration == toviNoCalibration && m_satellite == Satellite::WithTables;
  RETURN_IF_FAILED(DescribePower(binding, m_image, /*changesSamples=*/!isUnchanged));
  if (m_calibration == toviNoCalibration)
    WarnOfNoCalibration(binding, m_satellite == Satellite::WithTables ? u"stay as they are"
                                                                      : u"become powers in the scale of the product");
  if (m_satellite == Satellite::WithTables) {
    // Leaves before the calibrator is initialised and before a calibration is recorded, as Read
    // will hand out the input itself.
    if (isUnchanged) return S_OK;
    RETURN_IF_FAILED(RefuseClippedImage(binding, m_image));
    HRESULT result = m_calibrator.Init(*m_image.raster);
    if (Succeeded(result)) result = m_calibrator.PutRadiometricCalibType(m_calibration);
    if (Failed(result))
      return binding.Refuse(Args::Raster, result, u"The product has no calibration table for these pixels.");
  } else if (m_satellite != Satellite::None) {
    RETURN_IF_FAILED(FindRule(binding));
    m_holdsPowers = HoldsPowers(*m_image.raster);
    m_makesAmplitudes = binding.PixelType() == rstComplexF32;
  }
  RecordCalibration(binding, m_image, m_calibration);
  return S_OK;
}

// Sets the factor, the term and the source of the term for satellites without tables. SICD
// products bring a polynomial for each quantity and need neither a calibration factor nor
// incidence angles.
HRESULT RadarCalibrationFunction::FindRule(const Binding& binding) {
  const SARProperties keys(*m_image.raster);
  BasicRasterDataset* const dataset = m_image.raster->view.Dataset();
  if (!keys || !dataset) return binding.Refuse(Args::Raster, E_FAIL, u"The raster is no radar product.");
  m_corner = RadarUtil::CornerInWholeImage(*dataset);
  const String productType = keys.Text(u"SAR_Product_ProductType").value_or(String());
  const auto isProduct = [&](const char16_t* type) { return EqualNoCase(productType, type); };
  if (isProduct(u"SICD")) {
    // Without a requested quantity, the factor stays 1 and the term None, so the powers keep the
    // scale of the product. The check also guards the array index in ScaleFactors::Read.
    if (m_calibration < toviBetaNought || m_calibration > toviGammaNought) return S_OK;
    m_term = Term::ScalePolynomial;
    const HRESULT result = m_scalePolynomial.emplace().Read(keys, m_calibration);
    return Failed(result) ? binding.Refuse(Args::Raster, result) : RefuseClippedImage(binding, m_image);
  }

  const std::optional<double> factor = keys.Number(u"SAR_Product_CalibrationFactor");
  if (!factor) return binding.Refuse(Args::Raster, E_FAIL, u"The product has no calibration factor.");
  const bool isCapella = m_satellite == Satellite::Capella;
  m_factor = isCapella ? *factor * *factor : *factor;  // Capella states a factor of amplitudes, not of powers
  // Decides whether the scaled powers are sigma nought or beta nought. For Satellite::Paz this is
  // false, so its samples count as beta nought.
  const bool isSigma =
      isCapella ? isProduct(u"GEO") || isProduct(u"GEC") : m_satellite == Satellite::WithFactor && isProduct(u"GRD");
  ChooseTerm(isSigma);
  if (Failed(FindAngles(keys))) return binding.Refuse(Args::Raster, E_FAIL, u"The product has no incidence angles.");
  // Angles from a grid or a polynomial depend on the position in the image, so a clipped raster
  // will not do. A single scene angle fits any part of it.
  return m_angleGrid || m_rangeAngles ? RefuseClippedImage(binding, m_image) : S_OK;
}

// Chooses the term that converts between the quantity of the samples and the requested one: beta nought is sigma / sin
// and gamma / tan.
void RadarCalibrationFunction::ChooseTerm(bool isSigma) {
  // From beta nought, the other quantities are reached by multiplication, from sigma nought by
  // division. At 30 degrees, a beta of 0.2 gives a sigma of 0.2 × 0.5 = 0.1 and a gamma of 0.2 ×
  // 0.577 = 0.115. Starting from that sigma, 0.1 / 0.866 gives the same gamma. If the samples
  // already have the requested quantity, the term stays None.
  m_dividesByTerm = isSigma;
  if (m_calibration == toviBetaNought && isSigma) m_term = Term::Sine;
  if (m_calibration == toviSigmaNought && !isSigma) m_term = Term::Sine;
  if (m_calibration == toviGammaNought) m_term = isSigma ? Term::Cosine : Term::Tangent;
}

HRESULT RadarCalibrationFunction::FindAngles(const SARProperties& keys) {
  // Products with a single factor need angles only if there is a term, so they can be read without
  // them otherwise. The other satellites must state a scene angle in any case.
  if (m_satellite == Satellite::WithFactor) return m_term == Term::None ? S_OK : m_rangeAngles.emplace().Read(keys);
  const std::optional<double> sceneAngle = keys.Number(u"SAR_Product_IncidenceAngle");
  if (!sceneAngle) return E_FAIL;
  m_sceneAngle = *sceneAngle;
  // An incomplete grid is removed again, because the mere presence of m_angleGrid makes
  // ReadWithFactor use it. The scene angle then takes its place.
  if (m_satellite == Satellite::Paz && m_term != Term::None && !m_angleGrid.emplace().Read(keys)) m_angleGrid.reset();
  return S_OK;
}

HRESULT RadarCalibrationFunction::Read(const Request& request, PixelBlock& out) const {
  if (m_satellite == Satellite::None)
    return ChainError(E_FAIL, {}, Args::Raster, u"Radar calibration does not support this sensor.");
  if (m_satellite != Satellite::WithTables) return ReadWithFactor(request, out);
  return m_calibration == toviNoCalibration ? m_image.Read(request, out) : m_calibrator.Read(m_image, request, out);
}

HRESULT RadarCalibrationFunction::ReadWithFactor(const Request& request, PixelBlock& out) const {
  // Relies on the order of the pixel types, in which the real types and rstComplexF32 come before
  // the other complex ones.
  if (out.Type() > rstComplexF32) return E_NOTIMPL;  // the other complex types
  ComPtr<PixelBlock> samples;
  RETURN_IF_FAILED(m_image.ReadNewBlock(request, out, out.Bands(), m_image.PixelType(), samples));
  // the position in the whole image, of which the raster may be a part
  const RadarUtil::ImagePlace place = RadarUtil::AdjustTLC(request, m_corner);

  // Terms from the range polynomial or the scene angle are the same in every row, so they are
  // computed once per request. If this stays empty although there is a term, the term varies by
  // pixel and is computed for each run.
  std::vector<double> columnTerms;
  if (m_term != Term::None && !m_scalePolynomial && !m_angleGrid)
    for (std::int32_t i = 0; i < out.Width(); ++i)
      columnTerms.push_back(TermOfAngle(m_term, m_rangeAngles ? m_rangeAngles->At(place.column + i) : m_sceneAngle));
  // A zero term would make a quotient infinite or undefined. For Satellite::Paz, a zero is an
  // error even where the term multiplies; elsewhere such a product is simply 0.
  const bool failsAtZero = m_dividesByTerm || m_satellite == Satellite::Paz;
  // Whether the output is complex was settled at binding, but a request may still ask for real
  // numbers. These are then amplitudes, the square roots of the powers.
  const bool makesAmplitudes = m_makesAmplitudes && !IsComplex(out.Type());

  // The type of the input, not of the output, decides how results are stored: 7.9 becomes 7 in an
  // integer output if the input holds integers, and 8 if it holds floating-point numbers.
  const bool isFromIntegers = IsInteger(RealPixelType(m_image.PixelType()));
  const Store& rule = isFromIntegers ? Store::TruncateWrap : Store::RoundWrap;
  return MapPower(*samples, m_holdsPowers, out, rule, [&](const PowerRun& run) -> HRESULT {
    const std::size_t count = run.power.size();
    double* const power = run.power.data();
    // The constant factor comes first, then the term, and last the root. A power of 400 with a
    // factor of 0.01 becomes 4, a sine of 0.5 makes it 2, and as an amplitude it is 1.41.
    for (std::size_t i = 0; i < count; ++i) power[i] *= m_factor;
    if (m_term != Term::None) {
      double buffer[pixelsPerRun];
      const double* terms = buffer;
      // The buffer holds pixelsPerRun terms, so a run must not be longer than that. Positions in
      // the whole image are used here, whereas columnTerms is indexed by the column within the
      // block.
      if (columnTerms.empty()) ComputeTerms(place.column + run.column, place.row + run.row, {buffer, count});
      else terms = &columnTerms[static_cast<std::size_t>(run.column)];
      // Invalid pixels may have a zero term, as their result does not count. One valid pixel with
      // a zero term fails the whole read.
      if (failsAtZero)
        for (std::size_t i = 0; i < count; ++i)
          if (terms[i] == 0 && run.IsValid(i)) return E_FAIL;
      if (m_dividesByTerm)
        for (std::size_t i = 0; i < count; ++i) power[i] /= terms[i];
      else
        for (std::size_t i = 0; i < count; ++i) power[i] *= terms[i];
    }
    if (makesAmplitudes)
      for (std::size_t i = 0; i < count; ++i) power[i] = std::sqrt(power[i]);
    return S_OK;
  });
}

// Computes the terms that differ from pixel to pixel, for a part of a row.
void RadarCalibrationFunction::ComputeTerms(std::int64_t column, std::int64_t row, std::span<double> out) const {
  // The length of `out` sets the number of pixels, all in one row. Either m_scalePolynomial or
  // m_angleGrid must exist, which the caller ensures by coming here only when columnTerms is
  // empty.
  for (double& term : out) {
    term = m_scalePolynomial ? m_scalePolynomial->At(column, row) : TermOfAngle(m_term, m_angleGrid->At(column, row));
    ++column;
  }
}

constexpr FunctionClass about{
    .clsid = "8D9F5211-F745-45F8-94CF-205152875D87"_guid,
    .name = u"RadarCalibrationFunction",
    .description = u"Allows selection of radar calibration types for radar imagery.",
    .help = u"Calibrates radar images of several satellites to backscatter.",
    .firstDocumentVersion = 5,
};

const FunctionEntry<about, Args, RadarObject<RadarCalibrationFunction>> entry(
    {.clsid = "A78DFA71-D2D3-4766-85DD-C70C17DBE6B3"_guid});

}  // namespace
}  // namespace tovi
