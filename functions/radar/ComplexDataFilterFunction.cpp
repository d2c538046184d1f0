// Calms the phase of interferograms, by Goldstein and Werner 1998: in squares that overlap, frequencies count the more
// the stronger they and their neighbours are.
#include <bit>
#include <cmath>
#include <opencv2/core.hpp>

#include "functions/radar/ComplexDataFilterFunctionArguments.h"
#include "module/ObjectMap.h"
#include "platform/host/pixels/PixelRows.h"
#include "platform/pelmora/parallel/Threads.h"

namespace tovi {
namespace {

using Args = FunctionArguments<IComplexDataFilterFunctionArguments>;

constexpr double noData = -9999;

// Where squares begin: one after another, of which the last one ends with the block.
std::vector<std::int32_t> StartsOf(std::int32_t length, std::int32_t width) {
  std::vector<std::int32_t> starts;
  for (std::int32_t start = 0; start < length; start += width)
    starts.push_back(start > 0 ? std::min(start, length - width) : 0);
  return starts;
}

// A sample that is no number would empty every square that it lies in.
void MaskWhatIsNoNumber(PixelBlock& block, std::int32_t band) {
  VisitPixelType(RealPixelType(block.Type()), [&]<class T>(T) {
    if constexpr (std::is_floating_point_v<T>)
      ParallelRows(block.Height(), [&](std::int32_t firstRow, std::int32_t endRow) {
        BitMask mask = block.Mask(band);
        const T* const samples = block.Pixels<T>(band);
        for (std::int64_t i = std::int64_t{firstRow} * block.Width(); i < std::int64_t{endRow} * block.Width(); ++i)
          if (!std::isfinite(samples[2 * i]) || !std::isfinite(samples[2 * i + 1])) mask.SetInvalid(i);
      });
  });
}

// A square of samples, and room for its spectrum.
class Square {
 public:
  explicit Square(std::int32_t width)
      : m_samples(width, width, CV_64FC2), m_spectrum(width, width, CV_64FC2), m_strengths(width, width, CV_64F) {}

  bool Load(const PixelBlock& in, std::int32_t band, std::int32_t column, std::int32_t row);  // false: all are 0
  void Filter(double alpha);
  const cv::Vec2d& At(std::int32_t column, std::int32_t row) const { return m_samples.at<cv::Vec2d>(row, column); }
  void Clear() { m_samples.setTo(cv::Scalar::all(0)); }

 private:
  cv::Mat m_samples, m_spectrum, m_strengths, m_scratch;
};

bool Square::Load(const PixelBlock& in, std::int32_t band, std::int32_t column, std::int32_t row) {
  Clear();
  bool found = false;
  const BitMask mask = in.Mask(band);
  VisitPixelType(RealPixelType(in.Type()), [&]<class T>(T) {
    const T* const pixels = in.Pixels<T>(band);
    for (std::int32_t y = 0; y < m_samples.rows; ++y) {
      auto* const samples = m_samples.ptr<cv::Vec2d>(y);
      const std::int64_t first = std::int64_t{row + y} * in.Width() + column;
      for (std::int32_t x = 0; x < m_samples.cols; ++x) {
        if (!mask.IsValid(first + x)) continue;
        const T* const pair = pixels + 2 * (first + x);
        samples[x] = {static_cast<double>(pair[0]), static_cast<double>(pair[1])};
        found = found || pair[0] != 0 || pair[1] != 0;
      }
    }
  });
  return found;
}

// Means of five values with the weights 1 2 3 2 1. At the ends there are fewer: the spectrum is not taken for a ring.
void SmoothRows(const cv::Mat& in, cv::Mat& out) {
  constexpr double weights[] = {1, 2, 3, 2, 1};
  out.create(in.size(), CV_64F);
  for (int y = 0; y < in.rows; ++y) {
    double weight = 0;
    double* const sums = out.ptr<double>(y);
    std::fill_n(sums, in.cols, 0);
    for (int each = std::max(y - 2, 0); each <= std::min(y + 2, in.rows - 1); ++each) {
      const double factor = weights[each - y + 2];
      const double* const values = in.ptr<double>(each);
      for (int x = 0; x < in.cols; ++x) sums[x] += values[x] * factor;
      weight += factor;
    }
    for (int x = 0; x < in.cols; ++x) sums[x] /= weight;
  }
}

void Square::Filter(double alpha) {
  // The filter's weights are not the same for a spectrum that runs backwards, and OpenCV's inverse transform is the one
  // with the positive exponent. Neither is scaled.
  cv::dft(m_samples, m_spectrum, cv::DFT_INVERSE);
  const auto forEach = [&](const auto& body) {
    for (int y = 0; y < m_spectrum.rows; ++y)
      for (int x = 0; x < m_spectrum.cols; ++x) body(m_spectrum.at<cv::Vec2d>(y, x), m_strengths.at<double>(y, x));
  };
  forEach([](const cv::Vec2d& value, double& strength) {
    strength = std::sqrt(value[0] * value[0] + value[1] * value[1]);
  });
  cv::transpose(m_strengths, m_scratch);
  SmoothRows(m_scratch, m_strengths);
  cv::transpose(m_strengths, m_scratch);
  SmoothRows(m_scratch, m_strengths);
  double most = 0;
  cv::minMaxLoc(m_strengths, nullptr, &most);
  if (most < 1e-20) return Clear();
  forEach([&](cv::Vec2d& value, double strength) {
    const double part = strength / most;
    value *= alpha == 0.5 ? std::sqrt(part) : std::pow(part, alpha);
  });
  cv::dft(m_spectrum, m_samples);
}

// Magnitudes in a block of real pixels. What happens to be the NoData value moves away from it; magnitudes never are.
template <class T>
void StoreSample(const cv::Vec2d& sample, double scale, bool isPair, std::int64_t pixel, T* values) {
  constexpr bool isFloating = std::is_floating_point_v<T>;
  constexpr double nudge = isFloating ? 0.1 : 1;
  const auto fit = [&](double part) {
    if constexpr (isFloating) return part * scale;
    else return static_cast<double>(StoreValue<T>(part * scale, Store::RoundClamp.With(Store::NaN::High)));
  };
  double real = fit(sample[0]), imaginary = fit(sample[1]);
  if (!isPair) {
    values[pixel] = StoreValue<T>(std::sqrt(real * real + imaginary * imaginary), Store::TruncateClamp);
    return;
  }
  if (real == noData && imaginary == noData) real = imaginary = noData + nudge;
  values[2 * pixel] = static_cast<T>(real);
  values[2 * pixel + 1] = static_cast<T>(imaginary);
}

class ComplexDataFilterFunction final : public RadarFunction {
 public:
  HRESULT Bind(Binding& binding) override;
  HRESULT Read(const Request& request, PixelBlock& out) const override;

 private:
  std::int32_t m_inner = 8, m_outer = 64;
  double m_alpha = 0.5;
};

HRESULT ComplexDataFilterFunction::Bind(Binding& binding) {
  const BasicFunctionArguments& arguments = binding.arguments;
  RETURN_IF_FAILED(binding.Open(Args::Raster, m_image));
  const rstPixelType type = m_image.PixelType();
  if (!IsComplex(type) || !HasSamples(type)) return binding.Refuse(Args::Raster, E_PIXEL_TYPE);
  if (Args::Method(arguments) != 0) return binding.Refuse(Args::Method, E_INVALIDARG);
  m_inner = Args::InnerBlockWidth(arguments) / 2 * 2;
  m_outer = Args::OuterBlockWidth(arguments);
  constexpr std::int32_t widest = 1 << 10;  // each thread needs 50 MB for such a square
  if (m_outer < 1 || m_outer > widest || !std::has_single_bit(static_cast<std::uint32_t>(m_outer)))
    return binding.Refuse(Args::OuterBlockWidth, E_INVALIDARG);
  if (m_inner < 2 || m_inner > m_outer) return binding.Refuse(Args::InnerBlockWidth, E_INVALIDARG);
  const double alpha = Args::SmoothAlpha(arguments);
  m_alpha = alpha < 1 ? std::max(alpha, 0.0) : 1;

  Variant missing;
  RETURN_IF_FAILED(DescribeRadar(binding, m_image, {.dropsStatistics = true, .picksBands = true}));
  HRESULT result = RadarUtil::GetVariantForNoDataValue(noData, type, missing);
  if (Succeeded(result)) result = binding.info->put_NoData(missing);
  if (Failed(result)) return binding.Refuse(nullptr, result);

  const ComPtr<IPropertySet> settings = MakePropertySet();
  settings->SetProperty(u"FilterType", Variant(u"GOLDSTEIN_PHASE_FILTER"));
  settings->SetProperty(u"Alpha", Variant(m_alpha));
  settings->SetProperty(u"InnerWindowSize", Variant(m_inner));
  settings->SetProperty(u"OuterWindowSize", Variant(m_outer));
  binding.DefineProcessingHistory(m_image, u"ComplexDataFilter", settings);
  return S_OK;
}

// Squares are counted from the block's corner. Their samples come out multiplied by their number, which says nothing
// about the phase; integers would have no room for that and are divided by it.
HRESULT ComplexDataFilterFunction::Read(const Request& request, PixelBlock& out) const {
  if (!HasSamples(out.Type())) return E_NOTIMPL;
  const std::int32_t width = out.Width(), height = out.Height(), margin = (m_outer - m_inner) / 2;
  // A block that is narrower than a square still needs a whole one.
  const std::int32_t left = std::max(m_inner - width, 0), top = std::max(m_inner - height, 0);
  const Border border(margin + left, margin + top);
  ComPtr<PixelBlock> in;
  RETURN_IF_FAILED(m_image.Read(request, out, out.Bands(), m_image.PixelType(), in, border));

  const std::vector<std::int32_t> columns = StartsOf(width, m_inner), rows = StartsOf(height, m_inner);
  // Where the last square overlaps the one before it, the last one counts.
  const auto endOf = [](const std::vector<std::int32_t>& starts, std::size_t i, std::int32_t length) {
    return i + 1 < starts.size() ? starts[i + 1] : length;
  };
  const rstPixelType part = RealPixelType(out.Type());
  const bool isInteger = part == rstS16 || part == rstS32;
  const double scale = isInteger ? 1.0 / m_outer / m_outer : 1;
  for (std::int32_t band = 0; band < out.Bands(); ++band) {
    MaskWhatIsNoNumber(*in, band);
    out.Mask(band).Copy(in->Mask(band), 0, 0, border.x, border.y, width, height);
    const BitMask mask = out.Mask(band);
    RETURN_IF_FAILED(ParallelWork(std::ssize(rows), [&](std::int64_t first, std::int64_t end) -> HRESULT {
      Square square(m_outer);
      for (auto i = static_cast<std::size_t>(first); i < static_cast<std::size_t>(end); ++i)
        for (std::size_t j = 0; j < columns.size(); ++j) {
          if (IsCancelled()) return E_CANCELLED;
          if (square.Load(*in, band, columns[j] + left, rows[i] + top)) square.Filter(m_alpha);
          VisitPixelType(RealPixelType(out.Type()), [&]<class T>(T) {
            for (std::int32_t y = rows[i]; y < endOf(rows, i, height); ++y)
              for (std::int32_t x = columns[j]; x < endOf(columns, j, width); ++x)
                if (const std::int64_t pixel = std::int64_t{y} * width + x; mask.IsValid(pixel))
                  StoreSample(square.At(x - columns[j] + margin, y - rows[i] + margin), scale, IsComplex(out.Type()),
                              pixel, out.Pixels<T>(band));
          });
        }
      return S_OK;
    }));
  }
  return S_OK;
}

constexpr FunctionClass about{
    .clsid = "023FD734-B6F0-4FAA-B539-FCAD4A358635"_guid,
    .name = u"ComplexDataFilterFunction",
    .title = u"Complex Data Filter Function",
    .description = u"Filters or smoothes complex valued images.",
    .make = MakeFunction<ComplexDataFilterFunction>,
    .arguments = IComplexDataFilterFunctionArguments::iid,
    .documentVersion = 11,
};

const ObjectMapEntry entry(FunctionRow<about, RadarObject>, CATID_RasterFunction);
const ObjectMapEntry argumentsEntry(ArgumentsOf<about, Args>({.clsid = "F0E7ED5C-CC10-49C7-BB94-4C5062381385"_guid,
                                                              .documentVersion = 11}));

}  // namespace
}  // namespace tovi
