// Scores how much each pixel of an image differs from the pixels around it, across all bands.
#include <Eigen/Core>

#include "module/ObjectMap.h"
#include "platform/opencv/OpenCv.h"
#include "platform/parallel/Threads.h"
#include "platform/toolkit/kernels/Wavelengths.h"
#include "platform/toolkit/loops/Maps.h"

namespace tovi {
namespace {

enum toviAnomalyMethod : std::int32_t {
  toviAnomalyRXD = 0,  // the detector of Reed and Xiaoli Yu
  toviAnomalyUTD,      // the uniform target detector, which compares with a pixel of ones
};
constexpr Choice anomalyMethods[] = {{u"RXD", toviAnomalyRXD}, {u"UTD", toviAnomalyUTD}};

struct IAnomalyDetectionFunctionArguments : ArgumentsInterface {
  static constexpr GUID iid = "CB154AE2-E8FD-4E33-86D8-19FF4E21A744"_guid;
  static constexpr bool onlyRastersAcceptCatalogFields = true;
  ARGUMENT(IUnknown*, Raster)
  ARGUMENT(toviAnomalyMethod, DetectionMethod, .choices = anomalyMethods, .codeIfAbsent = S_OK,
           .help =
               u"RXD scores the distance of a pixel from its surroundings; UTD finds targets that are bright in all "
               u"bands. Scores are divided by the number of surrounding pixels minus one. Scores above 1 become 1, or "
               u"NoData if they reach ten times the mean of the first band around the pixel.")
  ARGUMENT(bool, ComputeGlobalMean, .storesBooleanAsShort = true,
           .help = u"Whether pixels are compared with the means in MeanVec, instead of the mean of their surroundings.")
  ARGUMENT(
      std::int32_t, KernelSize, .fallback = 1, .low = 1, .settersAcceptAnyNumber = true,
      .help = u"The width and height of the window around a pixel, in pixels, such as 9. With 1, all scores are 0.")
  ARGUMENT(IDoubleArray*, MeanVec, .need = Need::Depends,
           .help = u"The mean of each band, followed by the lowest valid score.")
};

using Args = FunctionArguments<IAnomalyDetectionFunctionArguments>;

constexpr float nan = std::numeric_limits<float>::quiet_NaN();

using Matrix = Eigen::Matrix<float, Eigen::Dynamic, Eigen::Dynamic, Eigen::RowMajor>;
using Vector = Eigen::VectorXf;

struct Settings {
  toviAnomalyMethod method = toviAnomalyRXD;
  std::int32_t kernelSize = 1;
  Vector globalMean;  // per band; empty if pixels are compared with the mean around them
  const OpenCv* openCv = nullptr;
};

// Returns the pixels of a block as a matrix with one row per band. Invalid pixels are NaN.
Matrix SamplesOf(const PixelBlock& block) {
  Matrix samples(block.Bands(), block.Count());
  for (std::int32_t band = 0; band < block.Bands(); ++band)
    LoadPixelsOrNaN(block, band, 0, block.Count(), samples.row(band).data());
  return samples;
}

// A part of the output whose sums are in memory at the same time.
struct Tile {
  std::int32_t column, row, columns, rows;
};

// Sums of two bands over the pixels that are valid in both. Products are those of deviations from the means, and are
// combined as in Chan, Golub and LeVeque (1979). So small differences between large values stay exact, and equal values
// have none.
struct PairSums {
  double count, meanA, meanB, products;

  static PairSums Of(float a, float b) {
    const bool areValid = a == a && b == b;
    return {areValid ? 1.0 : 0, areValid ? a : 0.0, areValid ? b : 0.0, 0};
  }
  PairSums operator+(const PairSums& other) const {
    const double combined = count + other.count, share = other.count / std::max(combined, 1.0);
    const double stepA = other.meanA - meanA, stepB = other.meanB - meanB;
    return {combined, meanA + stepA * share, meanB + stepB * share,
            products + other.products + stepA * (stepB * (count * share))};
  }
};

// Combines the pixels around each pixel of a tile. Neighbourhoods of any size are composed of sets of one, two, four
// and more pixels, so their size hardly affects the time; and the order is the same in every tile.
class Neighbourhoods {
 public:
  // For a tile of a block that has a border around the output's pixels. `reach` is the size of the neighbourhood.
  Neighbourhoods(const Tile& tile, std::int32_t blockWidth, Border border, Border reach)
      : m_tile(tile),
        m_first(std::int64_t{tile.row + border.above - reach.above} * blockWidth + tile.column + border.left -
                reach.left),
        m_blockWidth(blockWidth),
        m_across(reach.Columns() + 1),  // with the pixel itself
        m_down(reach.Rows() + 1),
        m_width(tile.columns + reach.Columns()),
        m_height(tile.rows + reach.Rows()) {}

  // Calls use(index of a pixel in the tile, sums of its neighbourhood) for two bands of the block.
  template <class Use>
  void ForEach(const float* a, const float* b, const Use& use) {
    m_sets.resize(static_cast<std::size_t>(m_width * m_height));
    for (std::int64_t row = 0; row < m_height; ++row)
      for (std::int64_t column = 0; column < m_width; ++column) {
        const std::int64_t i = m_first + row * m_blockWidth + column;
        m_sets[static_cast<std::size_t>(row * m_width + column)] = PairSums::Of(a[i], b[i]);
      }
    JoinAlong(m_across, 1);
    JoinAlong(m_down, m_width);
    std::size_t pixel = 0;
    for (std::int64_t row = 0; row < m_tile.rows; ++row)
      for (std::int64_t column = 0; column < m_tile.columns; ++column)
        use(pixel++, m_sets[static_cast<std::size_t>(row * m_width + column)]);
  }

 private:
  // Replaces each set by the union of itself and the following ones, `length` in total, which are `step` apart.
  ALSO_FOR_AVX2 void JoinAlong(std::int64_t length, std::int64_t step) {
    const std::int64_t count = std::ssize(m_sets);
    m_joined.assign(m_sets.size(), {});
    PairSums *const sets = m_sets.data(), *const joined = m_joined.data();
    for (std::int64_t span = 1, done = 0; done < length; span *= 2) {  // each of `sets` combines this many
      if (length & span) {
        for (std::int64_t i = 0; i < count - done * step; ++i) joined[i] = joined[i] + sets[i + done * step];
        done += span;
      }
      if (done == length) break;
      for (std::int64_t i = 0; i < count - span * step; ++i) sets[i] = sets[i] + sets[i + span * step];
    }
    m_sets.swap(m_joined);
  }

  const Tile m_tile;
  const std::int64_t m_first, m_blockWidth;                // where the surroundings of the tile begin in the block
  const std::int64_t m_across, m_down, m_width, m_height;  // sizes of a neighbourhood, and of the tile's surroundings
  std::vector<PairSums> m_sets, m_joined;
};

// Scores the pixels of a tile. Missing neighbours count as the mean of the others.
class Scorer {
 public:
  Scorer(const Settings& settings, const Matrix& samples, std::size_t pixels, Neighbourhoods surroundings)
      : m_settings(settings),
        m_samples(samples),
        m_bands(static_cast<int>(samples.rows())),
        m_pixelsOfTile(pixels),
        m_means(pixels * static_cast<std::size_t>(m_bands)),
        m_scatters(pixels * static_cast<std::size_t>(m_bands * (m_bands + 1) / 2)),
        m_mean(m_bands),
        m_centre(m_bands),
        m_scatter(m_bands, m_bands),
        m_inverse(m_bands, m_bands) {
    for (int a = 0; a < m_bands; ++a)
      surroundings.ForEach(samples.row(a).data(), samples.row(a).data(), [&](std::size_t i, const PairSums& sums) {
        Mean(a, i) = sums.count > 0 ? sums.meanA : nan;
        Scatter(a, a, i) = sums.products;
      });
    for (int a = 0; a < m_bands; ++a)
      for (int b = 0; b < a; ++b)  // if pixels are missing in one band only, the means of the common pixels differ
        surroundings.ForEach(
            samples.row(a).data(), samples.row(b).data(), [&](std::size_t i, const PairSums& combined) {
              const double between = (combined.meanA - Mean(a, i)) * (combined.meanB - Mean(b, i));
              Scatter(a, b, i) = combined.products + (combined.count > 0 ? combined.count * between : 0);
            });
  }

  // Returns how many numbers it stores for each pixel of a tile.
  static std::int64_t NumbersPerPixel(std::int64_t bands) { return bands * (bands + 3) / 2; }

  // Returns the score of pixel `i` of the tile, which is pixel `blockIndex` of the block; NaN if it is implausible.
  float Score(std::size_t i, std::int64_t blockIndex) {
    if (std::isnan(m_samples(0, blockIndex))) return nan;
    for (int a = 0; a < m_bands; ++a) {
      m_mean(a) = static_cast<float>(Mean(a, i));
      m_centre(a) = static_cast<float>(m_samples(a, blockIndex) - Mean(a, i));
      for (int b = 0; b <= a; ++b) m_scatter(a, b) = m_scatter(b, a) = static_cast<float>(Scatter(a, b, i));
    }
    m_settings.openCv->invert(m_bands, m_scatter.data(), m_inverse.data());
    const float score = Distance();
    return (score >= 0 && score <= 1) || std::fabs(score) < 10 * m_mean(0) ? score : nan;
  }

 private:
  double& Mean(int band, std::size_t i) { return m_means[static_cast<std::size_t>(band) * m_pixelsOfTile + i]; }
  double& Scatter(int a, int b, std::size_t i) {  // requires b <= a
    return m_scatters[static_cast<std::size_t>(a * (a + 1) / 2 + b) * m_pixelsOfTile + i];
  }

  // For RXD, returns the squared Mahalanobis distance of the pixel from the mean.
  float Distance() {
    const Vector& global = m_settings.globalMean;
    for (int i = 0; i < global.size(); ++i) m_centre(i) = m_centre(i) + m_mean(i) - global(i);
    const Vector& expected = global.size() == 0 ? m_mean : global;
    double distance = 0;
    for (int j = 0; j < m_bands; ++j) {
      double sum = 0;
      for (int i = 0; i < m_bands; ++i) {
        const float factor = m_settings.method == toviAnomalyRXD ? m_centre(i) : 1 - expected(i);
        sum += static_cast<double>(factor) * m_inverse(i, j);
      }
      distance += static_cast<double>(static_cast<float>(sum)) * m_centre(j);
    }
    return m_settings.method == toviAnomalyRXD || m_settings.method == toviAnomalyUTD ? static_cast<float>(distance)
                                                                                      : 0;
  }

  const Settings& m_settings;
  const Matrix& m_samples;
  const int m_bands;
  const std::size_t m_pixelsOfTile;
  std::vector<double> m_means, m_scatters;  // of the surroundings of all pixels in the tile
  Vector m_mean, m_centre;                  // for the current pixel: the mean, and the pixel's difference from it
  Matrix m_scatter, m_inverse;
};

class AnomalyDetectionFunction final : public RasterFunction {
 public:
  HRESULT Bind(Binding& binding) override {
    RETURN_IF_FAILED(binding.Open(Args::Raster, m_input));
    if (!IsReal(m_input.PixelType())) return binding.Refuse(m_input.argument, E_NOTIMPL);
    const std::vector<bool> areUsed = LeaveOutBadBands(*m_input.raster);
    if (m_input.BandCount() == 0) return binding.Refuse(m_input.argument, E_INVALIDARG, allBandsAreBad);
    m_settings.method = Args::DetectionMethod(binding);
    m_settings.kernelSize = Args::KernelSize(binding);
    if (m_settings.kernelSize < 1) return binding.Refuse(Args::KernelSize, E_INVALIDARG);
    // One mean per band, followed by the threshold.
    std::vector<double> numbers = Args::MeanVec(binding);
    if (!numbers.empty()) m_threshold = numbers.back();
    if (Args::ComputeGlobalMean(binding)) {
      if (numbers.size() < areUsed.size()) return binding.Refuse(Args::MeanVec, E_INVALIDARG);
      numbers.resize(areUsed.size());
      LeaveOutBadBands(areUsed, numbers);
      m_settings.globalMean = Eigen::Map<const Eigen::VectorXd>(numbers.data(), m_input.BandCount()).cast<float>();
    }
    RETURN_IF_FAILED(OpenCv::Load(m_settings.openCv));
    return binding.Describe(m_input, {.values = ResultValues::NewQuantity, .pixelType = rstF64, .bands = 1});
  }

  HRESULT Read(const Request& request, PixelBlock& out) const override;

 private:
  Input m_input;
  Settings m_settings;
  double m_threshold = 0;  // pixels with a lower score become NoData
};

HRESULT AnomalyDetectionFunction::Read(const Request& request, PixelBlock& out) const {
  if (!IsReal(out.Type())) return E_NOTIMPL;
  const std::int32_t half = m_settings.kernelSize / 2;
  // There are no pixels outside the raster, however large the neighbourhood is.
  const Border border{std::min(half, request.grid.columns), std::min(half, request.grid.rows)};
  const std::int32_t isOdd = m_settings.kernelSize % 2;  // an even size has one column and row less on the far side
  const Border reach{border.left, border.above, std::max(border.right - 1 + isOdd, 0),
                     std::max(border.below - 1 + isOdd, 0)};
  ComPtr<PixelBlock> surroundings;
  RETURN_IF_FAILED(m_input.ReadNewBlock(request, out, m_input.BandCount(), m_input.PixelType(), surroundings, border));
  const Matrix samples = SamplesOf(*surroundings);
  const auto in = PixelBlock::Create(out.Width(), out.Height(), surroundings->Bands(), surroundings->Type());
  CopyWindow(*surroundings, border.left, border.above, *in, /*column=*/0, /*row=*/0, out.Width(), out.Height());

  constexpr double mostNumbers = 4 << 20;  // limit for the memory of a thread that processes a tile
  const double pixelsInMemory = mostNumbers / static_cast<double>(Scorer::NumbersPerPixel(surroundings->Bands()));
  const std::int32_t side = std::clamp(static_cast<std::int32_t>(std::sqrt(pixelsInMemory)), 8, 128);
  const std::int32_t across = (out.Width() + side - 1) / side, down = (out.Height() + side - 1) / side;
  std::vector<float> scores(static_cast<std::size_t>(out.Count()));
  RETURN_IF_FAILED(ParallelWork(std::int64_t{across} * down, [&](std::int64_t first, std::int64_t end) -> HRESULT {
    for (; first < end; ++first) {
      if (IsCancelled()) return E_CANCELLED;
      const auto column = static_cast<std::int32_t>(first % across) * side;
      const auto row = static_cast<std::int32_t>(first / across) * side;
      const Tile tile{column, row, std::min(side, out.Width() - column), std::min(side, out.Height() - row)};
      Scorer scorer(m_settings, samples, static_cast<std::size_t>(tile.columns) * static_cast<std::size_t>(tile.rows),
                    {tile, surroundings->Width(), border, reach});
      for (std::int64_t y = 0, i = 0; y < tile.rows; ++y)
        for (std::int64_t x = 0; x < tile.columns; ++x, ++i)
          scores[static_cast<std::size_t>((row + y) * out.Width() + column + x)] = scorer.Score(
              static_cast<std::size_t>(i), (row + y + border.above) * surroundings->Width() + column + x + border.left);
    }
    return S_OK;
  }));
  return MapRunsAcrossBands<float>(*in, request, out, /*outputs=*/1, Store::TruncateWrap, [&](const Run<float>& run) {
    BitMask mask = run.mask;
    for (std::int64_t i = 0; i < run.count; ++i) {
      run.Out()[i] = std::clamp(scores[static_cast<std::size_t>(run.first + i)], 0.0f, 1.0f);
      if (!(run.Out()[i] >= m_threshold)) mask.SetInvalid(run.first + i);
    }
  });
}

constexpr FunctionClass about{
    .clsid = "CB382E9E-1DC5-41ED-A2F8-51948F7ABE1B"_guid,
    .name = u"AnomalyDetectionFunction",
    .title = u"Detect anomaly of input raster",
    .description = u"Detect anomaly of input raster",
    .help = u"Finds anomalies: pixels that differ from their surroundings (RXD, UTD).",
    .firstDocumentVersion = 10,
    .streamVersions = {{.sinceDocumentVersion = 4}},
};

const FunctionEntry<about, Args, AnomalyDetectionFunction> entry({.clsid = "87A73D98-E826-4538-8C55-83236C134C7D"_guid,
                                                                  .supportsErrorInfo = false});

}  // namespace
}  // namespace tovi
