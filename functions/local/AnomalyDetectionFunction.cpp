// Scores how much each pixel of an image stands out from the pixels around it, all bands taken together.
#include <algorithm>
#include <limits>
#include <opencv2/core.hpp>

#include "functions/local/AnomalyDetectionFunctionArguments.h"
#include "module/ObjectMap.h"
#include "platform/pelmora/function/Maps.h"

namespace tovi {
namespace {

using Args = FunctionArguments<IAnomalyDetectionFunctionArguments>;

constexpr float nan = std::numeric_limits<float>::quiet_NaN();

using Matrix = cv::Mat_<float>;  // vectors are matrices of one column

struct Settings {
  toviAnomalyMethod method = toviAnomalyRXD;
  std::int32_t kernelSize = 1;
  Matrix globalMean;  // of each band; empty when pixels are measured from the mean around them
};

// A block's pixels, a row for each band, with NaN where they are invalid.
Matrix SamplesOf(const PixelBlock& block) {
  Matrix samples(block.Bands(), static_cast<int>(block.Count()));
  for (std::int32_t band = 0; band < block.Bands(); ++band)
    LoadPixelsOrNaN(block, band, 0, block.Count(), samples[band]);
  return samples;
}

// Scores one pixel of a block after the other, in single precision; only sums of products are made in double precision.
class Scorer {
 public:
  Scorer(const Settings& settings, const Matrix& samples, std::int32_t width, std::int32_t height)
      : m_settings(settings),
        m_samples(samples),
        m_width(width),
        m_height(height),
        m_deviations(samples.rows, std::min(settings.kernelSize, width) * std::min(settings.kernelSize, height)),
        m_mean(samples.rows, 1),
        m_centre(samples.rows, 1),
        m_scatter(samples.rows, samples.rows),
        m_inverse(samples.rows, samples.rows) {}

  // NaN for a score that is not plausible.
  float Score(std::int32_t column, std::int32_t row) {
    const int count = TakeNeighbourhood(column, row);
    for (int i = 0; i < m_scatter.rows; ++i)
      for (int j = 0; j <= i; ++j) {
        const float *const a = m_deviations[i], *const b = m_deviations[j];
        double sum = 0;
        for (int k = 0; k < count; ++k) sum += static_cast<double>(a[k]) * b[k];
        m_scatter(i, j) = m_scatter(j, i) = static_cast<float>(sum);
      }
    cv::invert(m_scatter, m_inverse, cv::DECOMP_LU);  // of a singular matrix all zeros
    const float score = Distance();
    return (score >= 0 && score <= 1) || std::fabs(score) < 10 * m_mean(0) ? score : nan;
  }

 private:
  // Takes the pixels around (column, row), less their mean; missing ones count as the mean. Returns how many they are.
  int TakeNeighbourhood(std::int32_t column, std::int32_t row) {
    const std::int32_t size = m_settings.kernelSize, half = size / 2;
    const std::int32_t left = std::max(column - half, 0), right = std::min(column - half + size, m_width);
    const std::int32_t top = std::max(row - half, 0), bottom = std::min(row - half + size, m_height);
    const int count = (right - left) * (bottom - top), centre = (row - top) * (right - left) + column - left;
    for (int band = 0; band < m_samples.rows; ++band) {
      float* const deviations = m_deviations[band];
      float sum = 0, found = 0, *next = deviations;
      for (std::int32_t y = top; y < bottom; ++y)
        for (std::int32_t x = left; x < right; ++x) {
          const float value = m_samples[band][y * m_width + x];
          *next++ = value;
          if (!std::isnan(value)) {
            sum += value;
            ++found;
          }
        }
      const float mean = m_mean(band) = sum / found;
      for (int k = 0; k < count; ++k) deviations[k] = std::isnan(deviations[k]) ? 0 : deviations[k] - mean;
      m_centre(band) = deviations[centre];
    }
    return count;
  }

  // From the mean to the pixel, in units of the scatter.
  float Distance() {
    const Matrix& global = m_settings.globalMean;
    for (int i = 0; i < global.rows; ++i) m_centre(i) = m_centre(i) + m_mean(i) - global(i);
    const Matrix& compared = global.empty() ? m_mean : m_centre;
    double distance = 0;
    for (int j = 0; j < m_inverse.cols; ++j) {
      double sum = 0;
      for (int i = 0; i < m_inverse.rows; ++i) {
        const float factor = m_settings.method == toviAnomalyRXD ? m_centre(i) : 1 - compared(i);
        sum += static_cast<double>(factor) * m_inverse(i, j);
      }
      distance += static_cast<double>(static_cast<float>(sum)) * m_centre(j);
    }
    return m_settings.method == toviAnomalyRXD || m_settings.method == toviAnomalyUTD ? static_cast<float>(distance)
                                                                                      : 0;
  }

  const Settings& m_settings;
  const Matrix& m_samples;
  const std::int32_t m_width, m_height;
  Matrix m_deviations, m_mean, m_centre, m_scatter, m_inverse;
};

class AnomalyDetectionFunction final : public RasterFunction {
 public:
  HRESULT Bind(Binding& binding) override {
    RETURN_IF_FAILED(binding.Open(Args::Raster, m_input));
    if (!IsReal(m_input.PixelType())) return binding.Refuse(m_input.argument, E_NOTIMPL);
    m_settings.method = Args::DetectionMethod(binding.arguments);
    m_settings.kernelSize = Args::KernelSize(binding.arguments);
    if (m_settings.kernelSize < 1) return binding.Refuse(Args::KernelSize, E_INVALIDARG);
    // A mean for each band, and last the threshold.
    const std::vector<double> numbers = Args::MeanVec(binding.arguments);
    if (!numbers.empty()) m_threshold = numbers.back();
    if (Args::ComputeGlobalMean(binding.arguments)) {
      if (std::ssize(numbers) < m_input.BandCount()) return binding.Refuse(Args::MeanVec, E_INVALIDARG);
      for (std::int32_t band = 0; band < m_input.BandCount(); ++band)
        m_settings.globalMean.push_back(static_cast<float>(numbers[static_cast<std::size_t>(band)]));
    }
    return binding.Describe(m_input, {.pixelType = rstF64, .bands = 1, .newValues = true});
  }

  HRESULT Read(const Request& request, PixelBlock& out) const override {
    if (!IsReal(out.Type())) return E_NOTIMPL;
    const std::int32_t half = m_settings.kernelSize / 2;
    // Nothing lies beyond the raster, however large the neighbourhood.
    const Border border{std::min(half, request.grid.columns), std::min(half, request.grid.rows)};
    ComPtr<PixelBlock> around;
    RETURN_IF_FAILED(m_input.Read(request, out, m_input.BandCount(), m_input.PixelType(), around, border));
    const Matrix samples = SamplesOf(*around);
    const auto in = PixelBlock::Create(out.Width(), out.Height(), around->Bands(), around->Type());
    CopyWindow(*around, border.left, border.above, *in, 0, 0, out.Width(), out.Height());
    return MapRunsAcross<float>(*in, request, out, 1, Store::TruncateWrap, [&](const Run<float>& run) {
      Scorer scorer(m_settings, samples, around->Width(), around->Height());
      BitMask mask = run.mask;
      for (std::int64_t i = 0; i < run.count; ++i) {
        const At at = run.PlaceOf(i);
        run.Out()[i] = mask.IsValid(run.first + i)
                           ? std::clamp(scorer.Score(at.column + border.left, at.row + border.above), 0.0f, 1.0f)
                           : nan;
        if (!(run.Out()[i] >= m_threshold)) mask.SetInvalid(run.first + i);
      }
    });
  }

 private:
  Input m_input;
  Settings m_settings;
  double m_threshold = 0;  // pixels with a lower score become invalid
};

constexpr FunctionClass about{
    .clsid = "CB382E9E-1DC5-41ED-A2F8-51948F7ABE1B"_guid,
    .name = u"AnomalyDetectionFunction",
    .title = u"Detect anomaly of input raster",
    .description = u"Detect anomaly of input raster",
    .make = MakeFunction<AnomalyDetectionFunction>,
    .arguments = IAnomalyDetectionFunctionArguments::iid,
    .documentVersion = 10,
    .streamVersions = {{.fromDocument = 4}},
};

const FunctionEntry<about, Args> entry({.clsid = "87A73D98-E826-4538-8C55-83236C134C7D"_guid,
                                        .namesErrorSource = false});

}  // namespace
}  // namespace tovi
