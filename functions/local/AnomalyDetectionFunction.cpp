// Scores how much each pixel of an image stands out from the pixels around it, all bands taken together.
#include <algorithm>
#include <limits>
#include <opencv2/core.hpp>

#include "functions/local/AnomalyDetectionFunctionArguments.h"
#include "platform/host/PixelRows.h"
#include "platform/pelmora/RasterFunction.h"
#include "platform/pelmora/Threads.h"

namespace tovi {
namespace {

constexpr float nan = std::numeric_limits<float>::quiet_NaN();

struct Settings {
  std::int32_t method = 0, kernelSize = 1;
  std::vector<float> globalMean;  // of each band; empty when pixels are measured from the mean around them
};

// A block's pixels in single precision, NaN where they are invalid.
struct Samples {
  explicit Samples(const PixelBlock& block)
      : width(block.Width()), height(block.Height()), bands(static_cast<std::size_t>(block.Bands())) {
    const auto count = static_cast<std::size_t>(block.Count());
    for (std::int32_t band = 0; band < block.Bands(); ++band) {
      std::vector<float>& values = bands[static_cast<std::size_t>(band)];
      values.resize(count);
      LoadPixels(block, band, 0, block.Count(), values.data());
      const BitMask mask = block.Mask(band);
      if (mask.AllValid()) continue;
      for (std::size_t i = 0; i < count; ++i)
        if (!mask.IsValid(static_cast<std::int64_t>(i))) values[i] = nan;
    }
  }

  std::int32_t width, height;
  std::vector<std::vector<float>> bands;
};

// Scores one pixel after the other. The matrices hold single-precision numbers; products are summed in double
// precision.
class Scorer {
 public:
  Scorer(const Settings& settings, const Samples& samples)
      : m_settings(settings),
        m_samples(samples),
        m_bands(static_cast<int>(samples.bands.size())),
        m_deviations(m_bands,
                     std::min(settings.kernelSize, samples.width) * std::min(settings.kernelSize, samples.height)),
        m_scatter(m_bands, m_bands),
        m_inverse(m_bands, m_bands),
        m_mean(samples.bands.size()),
        m_centre(samples.bands.size()) {}

  // NaN for a score that is not plausible.
  float Score(std::int32_t column, std::int32_t row) {
    const int count = TakeNeighbourhood(column, row);
    for (int i = 0; i < m_bands; ++i)
      for (int j = 0; j <= i; ++j) {
        const float *const a = m_deviations[i], *const b = m_deviations[j];
        double sum = 0;
        for (int k = 0; k < count; ++k) sum += static_cast<double>(a[k]) * b[k];
        m_scatter(i, j) = m_scatter(j, i) = static_cast<float>(sum);
      }
    cv::invert(m_scatter, m_inverse, cv::DECOMP_LU);  // of a singular matrix all zeros
    const float score = Distance();
    return (score >= 0 && score <= 1) || std::fabs(score) < 10 * m_mean[0] ? score : nan;
  }

 private:
  // The pixels around one as far as they belong to the block, less their mean; missing ones count as the mean. Returns
  // how many they are.
  int TakeNeighbourhood(std::int32_t column, std::int32_t row) {
    const std::int32_t size = m_settings.kernelSize, half = size / 2;
    const std::int32_t left = std::max(column - half, 0), right = std::min(column - half + size, m_samples.width);
    const std::int32_t top = std::max(row - half, 0), bottom = std::min(row - half + size, m_samples.height);
    const int count = (right - left) * (bottom - top), centre = (row - top) * (right - left) + column - left;
    for (int band = 0; band < m_bands; ++band) {
      const auto index = static_cast<std::size_t>(band);
      const float* const values = m_samples.bands[index].data();
      float* const deviations = m_deviations[band];
      float sum = 0, found = 0, *next = deviations;
      for (std::int64_t y = top; y < bottom; ++y)
        for (std::int64_t x = left; x < right; ++x) {
          const float value = values[y * m_samples.width + x];
          *next++ = value;
          if (!std::isnan(value)) sum += value, ++found;
        }
      m_mean[index] = sum / found;
      for (int k = 0; k < count; ++k) deviations[k] = std::isnan(deviations[k]) ? 0 : deviations[k] - m_mean[index];
      m_centre[index] = deviations[centre];
    }
    return count;
  }

  // From the mean to the pixel, in units of the scatter. Method 1 compares with a pixel of ones.
  float Distance() {
    const std::vector<float>& global = m_settings.globalMean;
    for (std::size_t i = 0; i < global.size(); ++i) m_centre[i] = m_centre[i] + m_mean[i] - global[i];
    const std::vector<float>& compared = global.empty() ? m_mean : m_centre;
    double distance = 0;
    for (int j = 0; j < m_bands; ++j) {
      double sum = 0;
      for (int i = 0; i < m_bands; ++i) {
        const auto index = static_cast<std::size_t>(i);
        const float factor = m_settings.method == 0 ? m_centre[index] : 1 - compared[index];
        sum += static_cast<double>(factor) * m_inverse(i, j);
      }
      distance += static_cast<double>(static_cast<float>(sum)) * m_centre[static_cast<std::size_t>(j)];
    }
    return m_settings.method == 0 || m_settings.method == 1 ? static_cast<float>(distance) : 0;
  }

  const Settings& m_settings;
  const Samples& m_samples;
  const int m_bands;
  cv::Mat_<float> m_deviations, m_scatter, m_inverse;  // a row for each band
  std::vector<float> m_mean, m_centre;
};

class AnomalyDetectionFunction final : public RasterFunction {
 public:
  HRESULT Bind(Binding& binding) override {
    RETURN_IF_FAILED(binding.Open(u"Raster", m_input));
    binding.readOptions = ReadGrid | ReadResampling;
    RETURN_IF_FAILED(binding.Describe(m_input));
    if (!IsReal(m_input.PixelType())) return binding.Refuse(m_input.argument, E_NOTIMPL);
    binding.arguments.Get(u"DetectionMethod", &m_settings.method);
    binding.arguments.Get(u"KernelSize", &m_settings.kernelSize);
    if (m_settings.kernelSize < 1) return binding.Refuse(u"KernelSize", E_INVALIDARG);
    // A mean for each band, and last the threshold.
    const std::vector<double> numbers = binding.arguments.Numbers(u"MeanVec");
    if (!numbers.empty()) m_threshold = numbers.back();
    if (binding.arguments.Get<bool>(u"ComputeGlobalMean")) {
      if (std::ssize(numbers) < m_input.BandCount()) return binding.Refuse(u"MeanVec", E_INVALIDARG);
      for (std::int32_t band = 0; band < m_input.BandCount(); ++band)
        m_settings.globalMean.push_back(static_cast<float>(numbers[static_cast<std::size_t>(band)]));
    }
    binding.DescribeNewValues();
    binding.info->put_BandCount(1);
    return binding.info->put_PixelType(rstF64);
  }

  // Neighbourhoods end at the block's edges.
  HRESULT Read(const Request& request, PixelBlock& out) const override {
    if (!IsReal(out.Type())) return E_NOTIMPL;
    ComPtr<PixelBlock> in;
    RETURN_IF_FAILED(m_input.Read(request, out, m_input.BandCount(), m_input.PixelType(), in));
    BitMask mask = out.Mask(0);
    mask.SetAllValid();
    for (std::int32_t band = 0; band < in->Bands(); ++band) mask.Intersect(in->Mask(band));

    const Samples samples(*in);
    std::vector<double> scores(static_cast<std::size_t>(out.Count()));
    ParallelRows(out.Height(), [&](std::int32_t first, std::int32_t end) {
      Scorer scorer(m_settings, samples);
      for (std::int32_t row = first; row < end; ++row)
        for (std::int32_t column = 0; column < out.Width(); ++column)
          if (const std::int64_t pixel = std::int64_t{row} * out.Width() + column; mask.IsValid(pixel))
            scores[static_cast<std::size_t>(pixel)] = std::clamp(scorer.Score(column, row), 0.0f, 1.0f);
    });
    for (std::int64_t pixel = 0; pixel < out.Count(); ++pixel)
      if (!(scores[static_cast<std::size_t>(pixel)] >= m_threshold)) mask.SetInvalid(pixel);
    StorePixels(scores.data(), out, 0, 0, out.Count(), Store::TruncateWrap);
    return S_OK;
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
};

}  // namespace

const Class& AnomalyDetectionFunctionClass() { return FunctionRow<about>; }

}  // namespace tovi
