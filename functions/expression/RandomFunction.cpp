// A raster of random values, without an input. The values are numbered across the whole raster. So a cell only depends
// on the seed and its position, and not on how a reader divides the raster into blocks.
#include "functions/expression/RandomFunctionArguments.h"
#include "module/ObjectMap.h"
#include "platform/host/pixels/PixelRows.h"
#include "platform/parallel/Threads.h"
#include "platform/toolkit/binding/BandDescriptions.h"
#include "platform/toolkit/binding/RasterizingFunction.h"

namespace tovi {
namespace {

using Args = RandomFunctionArguments;

constexpr double infinity = std::numeric_limits<double>::infinity();
// The limits of a parameter are inclusive, so the smallest normal number as the lower limit is
// what excludes 0.
constexpr double aboveZero = std::numeric_limits<double>::min();

// A null name means that the distribution has no such parameter.
struct Parameter {
  const char16_t* name = nullptr;
  double low = -infinity, high = infinity;
};

// The properties of a distribution. Its pixel type is used if none was requested for the output.
struct DistributionInfo {
  Parameter first = {}, second = {};
  rstPixelType pixelType = rstUnknown;
  bool hasMinimumAndMaximum = false;
  const char16_t* parameterOfSpread = nullptr;  // if it is 0, all values are equal
};

// rstUnknown at the integer and binomial distributions means that the type follows from the
// parameters, which ReadDistribution has yet to read.
DistributionInfo InfoOf(toviRandomDistribution distribution) {
  switch (distribution) {
    case toviRandomUniform01: return {.pixelType = rstF32};
    case toviRandomUniform:
      return {{Args::MinimumUniform}, {Args::MaximumUniform}, rstF32, /*hasMinimumAndMaximum=*/true};
    case toviRandomUniformInteger:
      return {{Args::MinimumInteger}, {Args::MaximumInteger}, rstUnknown, /*hasMinimumAndMaximum=*/true};
    case toviRandomNormal:
      return {.first = {Args::NormalMean},
              .second = {Args::StandardDeviation, 0},
              .pixelType = rstF32,
              .parameterOfSpread = Args::StandardDeviation};
    case toviRandomExponential:
      return {.first = {Args::ExponentialMean, 0}, .pixelType = rstF32, .parameterOfSpread = Args::ExponentialMean};
    case toviRandomPoisson:
      return {.first = {Args::ExponentialMean, 0}, .pixelType = rstU32, .parameterOfSpread = Args::ExponentialMean};
    case toviRandomGamma: return {{Args::Alpha, aboveZero}, {Args::Beta, aboveZero}, rstF32};
    case toviRandomBinomial:
      return {.first = {Args::N, 0}, .second = {Args::Probability, 0, 1}, .parameterOfSpread = Args::N};
    // A probability of 0 is excluded because the formula divides by the logarithm of 1 - 0, which
    // is 0.
    case toviRandomGeometric: return {.first = {Args::Probability, aboveZero, 1}, .pixelType = rstU32};
    case toviRandomNegativeBinomial: return {{Args::r, aboveZero}, {Args::Probability, aboveZero, 1}, rstU32};
  }
  return {};
}

// Returns the smallest type that can hold integers up to `high`. The limits themselves already get the next type: 255
// takes 16 bits.
rstPixelType TypeForMaximum(double high) {
  if (high >= 4294967295) return rstF32;
  if (high >= 65535) return rstU32;
  return high >= 255 ? rstU16 : rstU8;
}
// For ranges that start below 0. From -5 to 127 takes rstS8, and from -5 to 128 takes rstS16. A
// low end of -32768 already takes rstS32, and only the full 32-bit range or one beyond it takes
// rstF32.
rstPixelType TypeForRange(double low, double high) {
  if (high > 2147483647 || low < -2147483648 || (high == 2147483647 && low == -2147483648)) return rstF32;
  if (high > 32767 || low < -32767) return rstS32;
  return high > 127 || low < -128 ? rstS16 : rstS8;
}

// Bind sets all members, and Read only uses them. So Bind has to succeed first, and the threads
// that fill a block need no lock for the members.
class RandomFunction final : public RasterFunction {
 public:
  HRESULT Bind(Binding& binding) override;
  HRESULT Read(const Request& request, PixelBlock& out) const override;

 private:
  HRESULT ReadDistribution(const Binding& binding, rstPixelType& type);  // sets m_values, and makes `type` large enough
  std::uint64_t ValueNumber(std::int32_t band, std::int64_t column, std::int64_t row) const;

  // The values' callable, with the tables that MakeRandomValues prepared for it.
  RandomValues m_values;
  RandomGenerator m_generator;
  // The size of the whole raster, not of a block. Bind refuses sizes below 1, so ValueNumber never
  // divides by 0.
  std::int32_t m_columns = 0, m_rows = 0;
};

HRESULT RandomFunction::Bind(Binding& binding) {
  ComPtr<IRasterInfo3> info;
  // The steps below change this description to fit the random raster, so they work on a copy.
  HRESULT result = CopyOfRasterInfo(Args::RasterInfo(binding), info);
  if (Succeeded(result)) result = info->get_Width(&m_columns);
  if (Succeeded(result)) result = info->get_Height(&m_rows);
  if (Failed(result) || m_columns < 1 || m_rows < 1) return binding.Refuse(Args::RasterInfo, E_INVALIDARG);

  rstPixelType type = binding.PixelType();
  RETURN_IF_FAILED(ReadDistribution(binding, type));
  // The casts keep the bits of negative numbers: seed -1 becomes 4294967295, a seed like the
  // others.
  m_generator = RandomGenerator(static_cast<std::uint32_t>(Args::Seed(binding)),
                                static_cast<std::uint32_t>(Args::GeneratorType(binding)));

  const ComPtr<IGeodataXform> transform = CallGetter(info, &IRasterInfo::get_GeodataXform);
  const ComPtr<IEnvelope> extent = CallGetter(info, &IRasterInfo::get_Extent);
  const std::int32_t bands = CallGetter(info, &IRasterInfo::get_BandCount);
  // If the transform moves pixels, the extent is not the native one, so the copied native extent
  // stays.
  if (!MovesPixels(transform)) info->put_NativeExtent(extent);
  // A description without bands still gives a raster with one band.
  info->put_BandCount(std::max(bands, 1));
  info->put_FirstPyramidLevel(1);
  info->put_MaximumPyramidLevel(0);  // below the first level: there are no overviews
  info->put_LODInfos(nullptr);
  info->put_PixelType(type);
  info->put_ComputesOnAnyGrid(VARIANT_FALSE);
  info->put_ComputesOnlyRequestedBands(VARIANT_FALSE);
  // The description may stem from another raster, whose colormap, statistics and histograms do not
  // fit random values.
  RemoveColormapStatsHistograms(info);

  RETURN_IF_FAILED(binding.Describe(info, /*bounds=*/nullptr, {.pixelType = Always(type)}));
  binding.info = info;  // because Describe leaves out the transform
  return S_OK;
}

// Reads and checks the parameters in the order that MakeRandomValues expects, then prepares the
// values and picks the pixel type. A parameter that the distribution lacks stays 0.
HRESULT RandomFunction::ReadDistribution(const Binding& binding, rstPixelType& type) {
  const toviRandomDistribution distribution = Args::Distribution(binding);
  const DistributionInfo info = InfoOf(distribution);
  double values[2] = {};
  std::int32_t index = 0;
  for (const Parameter& parameter : {info.first, info.second}) {
    if (!parameter.name) break;
    // The range check below is negated so that it also refuses NaN, for which both comparisons are
    // false. The comparison with parameterOfSpread is one of pointers, so InfoOf has to take both
    // from the same argument.
    double& value = values[index];
    // An absent parameter arrives as 0 with S_OK. The range check then refuses it as the shape of
    // a gamma distribution, but accepts it as a Poisson mean, with a warning.
    const auto arguments = binding.Typed<IRandomFunctionArguments2>();
    RETURN_IF_FAILED(
        binding.Check(parameter.name, arguments->GetDistributionParameter(index++, parameter.name, &value)));
    // The distribution is undefined for values outside the parameter's range.
    if (!(value >= parameter.low && value <= parameter.high)) return binding.Refuse(parameter.name, E_INVALIDARG);
    // Without spread, a normal distribution returns its mean, which is the first parameter, and the others return 0.
    if (parameter.name == info.parameterOfSpread && value == 0)
      binding.Warn(FormatString(u"All pixels are %g. Set %s=10 for different values.", index > 1 ? values[0] : 0,
                                info.parameterOfSpread));
  }
  // This needs both parameters, so it follows the loop. Equal limits are allowed: with neither
  // limit given, both are 0, and the warning suggests a maximum of 100.
  if (info.hasMinimumAndMaximum && values[0] > values[1]) return binding.Refuse(info.second.name, E_INVALIDARG);
  if (info.hasMinimumAndMaximum && values[0] == values[1])
    binding.Warn(FormatString(u"All pixels are %g. Set %s=%g for different values.", values[0], info.second.name,
                              values[0] + 100));
  // Tables are built here, once for the raster, and not for each block.
  m_values = MakeRandomValues(distribution, values[0], values[1]);

  if (type == rstUnknown) type = info.pixelType;
  // A normal distribution reaches below 0 whatever its mean. The others only do so with a negative
  // minimum.
  const bool isSigned = distribution == toviRandomNormal || (info.hasMinimumAndMaximum && values[0] < 0);
  type = std::max(type, isSigned ? rstS8 : rstU8);  // larger types have larger numbers
  // A requested type can only grow here. Integers from 0 to 300 turn rstU8 into rstU16, and from
  // -5 to 200 they need at least rstS16. A binomial value cannot exceed the number of trials, so
  // 1000 trials need at least rstU16.
  if (distribution == toviRandomUniformInteger && isSigned) type = std::max(type, TypeForRange(values[0], values[1]));
  else if (distribution == toviRandomUniformInteger) type = std::max(type, TypeForMaximum(values[1]));
  else if (distribution == toviRandomBinomial) type = std::max(type, TypeForMaximum(values[0]));
  else if (info.pixelType == rstU32) type = std::max(type, rstU32);  // the distribution has no maximum
  return S_OK;
}

// Numbers the values tile by tile, and row by row within a tile, so that those of a block are close together.
constexpr std::int32_t tileSide = 1024;

// Example: 2500 columns and 1500 rows make 3 tiles across and 2 down. Band 1, column 1030, row 2
// lies in tile (1 * 2 + 0) * 3 + 1 = 7 and gets the number (7 * 1024 + 2) * 1024 + 6 = 7342086.
// Changing this formula or tileSide changes the pixels of existing seeds.
std::uint64_t RandomFunction::ValueNumber(std::int32_t band, std::int64_t column, std::int64_t row) const {
  // A raster smaller than a tile shrinks the tile to its own size. The 64-bit types keep the
  // products below from overflowing 32 bits.
  const std::int64_t width = std::min(m_columns, tileSide), height = std::min(m_rows, tileSide);
  // Rounded up, so tiles at the right and bottom edges count as full ones. Numbers of cells beyond
  // the edge stay unused, and no two cells share a number.
  const std::int64_t across = (m_columns + width - 1) / width, down = (m_rows + height - 1) / height;
  const std::int64_t tile = (band * down + row / height) * across + column / width;
  return static_cast<std::uint64_t>((tile * height + row % height) * width + column % width);
}

HRESULT RandomFunction::Read(const Request& request, PixelBlock& out) const {
  if (!IsReal(out.Type())) return E_NOTIMPL;
  // A request may extend beyond the raster. Only pixels inside it are filled and marked as valid
  // after this.
  out.Clear();
  const std::int64_t firstColumn = std::max<std::int64_t>(request.column, 0);
  const std::int64_t endColumn = std::min<std::int64_t>(request.column + out.Width(), m_columns);
  if (firstColumn >= endColumn) return S_OK;

  const auto fillRow = [&](std::int32_t band, std::int32_t rowOfBlock, std::span<double> values) {
    const std::int64_t row = request.row + rowOfBlock;
    if (row < 0 || row >= m_rows) return;
    // Numbers jump at a tile's border, so each run ends there. Columns 1000 to 2099 are split into
    // 1000 to 1023, 1024 to 2047 and 2048 to 2099.
    for (std::int64_t column = firstColumn, end = 0; column < endColumn; column = end) {
      end = std::min(endColumn, (column / tileSide + 1) * tileSide);  // numbers are consecutive within a tile
      // A run stays within one tile, so it fits the buffer of tileSide values.
      const std::span<double> run = values.first(static_cast<std::size_t>(end - column));
      // The number uses the band of the output, not that of the block, so a band has the same
      // pixels when it is requested alone.
      m_values(m_generator, ValueNumber(request.OutputBand(band), column, row), run);
      // The pixel's index in the block. If the request starts at column -10, raster column 0 is
      // the pixel at offset 10 in its row.
      const std::int64_t first = std::int64_t{rowOfBlock} * out.Width() + column - request.column;
      BitMask mask = out.Mask(band);
      for (std::int64_t pixel = first; pixel < first + end - column; ++pixel) mask.SetValid(pixel);
      StorePixels(run.data(), out, band, first, end - column, Store::TruncateWrap);
    }
  };
  return ParallelRows(out, [&](std::int32_t first, std::int32_t end) -> HRESULT {
    // Each call has its own buffer, so threads do not overwrite each other's values.
    std::vector<double> values(tileSide);
    for (std::int32_t band = 0; band < out.Bands(); ++band)
      for (std::int32_t row = first; row < end; ++row) fillRow(band, row, values);
    return S_OK;
  });
}

class RandomObject final : public FunctionObject<RandomFunction, IRasterizingRasterFunction> {
 public:
  using FunctionObject::FunctionObject;

  HRESULT get_SourceTable(ITable**) override { return S_FALSE; }
  HRESULT get_RasterInfo(IRasterInfo3** out) override {
    // Before the function is bound, there is no description to return, so the caller gets null.
    return Bound() ? BasicFunction::get_RasterInfo(out) : SetOut(nullptr, out);
  }
};

constexpr FunctionClass about{
    .clsid = "655BB482-6B4E-4BFD-A1EE-831DC6B51B3E"_guid,
    .name = u"RandomFunction",
    .description = u"Creates a virtual raster with random values for each cell.",
    .help = u"Creates a raster of random values.",
    .firstDocumentVersion = 10,
    .streamVersions = {{.sinceDocumentVersion = 10, .version = 2}},
    .inputPropertiesNotPassedOn = imageDescriptions,
};

const FunctionEntry<about, Args, RandomObject> entry({.clsid = "B1B794C5-696B-405F-A7AA-5AC2DC651D3E"_guid});

}  // namespace
}  // namespace tovi
