// Reduces the speckle of radar images. Complex images keep their phase, and only the power is filtered.
#include "functions/radar/SpeckleFilter.h"
#include "module/ObjectMap.h"
#include "platform/radar/RadarPower.h"

namespace tovi {
namespace {

using Args = FunctionArguments<ISpeckleFunctionArguments>;

// Bind checks the arguments and fixes the filter's settings, which Read then only uses. Read
// fetches a block with a border around the request; real samples go straight to the filter, and
// complex ones take the way through ReadComplex.
class SpeckleFunction final : public RasterFunction {
 public:
  HRESULT Bind(Binding& binding) override;
  HRESULT Read(const Request& request, PixelBlock& out) const override;

 private:
  HRESULT ReadComplex(const Request& request, const PixelBlock& samples, PixelBlock& out) const;

  Input m_image;
  SpeckleFilter m_filter{};
};

HRESULT SpeckleFunction::Bind(Binding& binding) {
  RETURN_IF_FAILED(binding.Open(Args::Raster, m_image));
  if (HoldsDecibels(*m_image.raster))
    return binding.Refuse(Args::Raster, E_DECIBEL_REFUSED,
                          u"The raster is in decibels, whose means are too low. Filter it before the conversion to "
                          u"decibels, or after UnitConversion with FromUnit=IntensityDB and ToUnit=Intensity.");
  const toviSpeckleFilterType type = Args::FilterType(binding);
  const toviSpeckleFilterKernel kernel = Args::FilterSize(binding);
  const toviSpeckleNoiseModel model = Args::NoiseModel(binding);
  // The range checks compare with the first and the last enumerator, so a value added after the
  // last one is refused until the check is changed too.
  if (type < toviSpeckleEnhancedLee || type > toviSpeckleRefinedLee)
    return binding.Refuse(Args::FilterType, E_INVALIDARG);
  // This filter reads cells up to 3 away from the pixel whatever the size is, so a smaller border
  // would not hold them. The check comes before the general one and has its own error code.
  if (type == toviSpeckleRefinedLee && kernel != toviSpeckleKernel7x7)
    return binding.Refuse(Args::FilterSize, E_SPECKLE_KERNEL);
  if (kernel < toviSpeckleKernel3x3 || kernel > toviSpeckleKernel11x11)
    return binding.Refuse(Args::FilterSize, E_INVALIDARG);
  if (model < toviSpeckleNoiseMultiplicative || model > toviSpeckleNoiseBoth)
    return binding.Refuse(Args::NoiseModel, E_INVALIDARG);

  constexpr bool mayBeZero = true;
  // The comparison is written so that NaN fails it as well. NLooks = 0 becomes 1 and NoiseVar = 0
  // becomes 0.25, while DampFactor = 0 is kept. The filters divide by the looks and by the
  // multiplicative mean, so these must not be 0.
  const auto orDefault = [&](const auto& argument, bool allowsZero = false) {  // replaces impossible values
    const auto value = argument(binding);
    return value > 0 || (allowsZero && value == 0) ? value : static_cast<decltype(value)>(argument.fallback);
  };
  // The size is always odd, which puts the pixel at the centre: toviSpeckleKernel7x7 is 2, which
  // gives 3 + 2 × 2 = 7 and a border of 3.
  m_filter = {.type = type,
              .size = 3 + 2 * kernel,  // toviSpeckleKernel3x3 is 0
              .noiseModel = model,
              .noiseVariance = orDefault(Args::NoiseVar),
              .additiveMean = orDefault(Args::AdditiveNoiseMean, mayBeZero),
              .multiplicativeMean = orDefault(Args::MultiplicativeNoiseMean),
              .looks = orDefault(Args::NLooks),
              .dampFactor = orDefault(Args::DampFactor, mayBeZero)};

  // A filtered image no longer has the noise statistics that the filters assume, so a second pass
  // is refused. The message names the filter of the earlier step.
  if (const ComPtr<IPropertySet> earlierStep = FindHistoryStep(m_image, u"Speckle")) {
    Variant filter;
    earlierStep->GetProperty(u"FilterType", &filter);
    return binding.Refuse(
        /*argument=*/nullptr, E_INVALIDARG,
        FormatString(u"Input raster has already been despeckled using '%s' filter.", To<String>(filter)));
  }
  const rstPixelType output = IsReal(m_image.PixelType()) ? rstF32 : rstComplexF32;
  RETURN_IF_FAILED(DescribeRadar(binding, m_image, {.pixelType = Always(output), .onlyRequestedBands = true}));
  // The step must have the same name as the one looked up above, or a second filter in a chain
  // would not be noticed. It records the settings in m_filter, after impossible values were
  // replaced, and not the arguments as given.
  binding.DefineProcessingHistory(m_image, u"Speckle",
                                  RadarUtil::GetDespeckleProcessingHistory(
                                      type, kernel, m_filter.looks, m_filter.dampFactor, m_filter.noiseVariance,
                                      m_filter.additiveMean, m_filter.multiplicativeMean, model));
  return S_OK;
}

HRESULT SpeckleFunction::Read(const Request& request, PixelBlock& out) const {
  ComPtr<PixelBlock> samples;
  // The border gives pixels at the edge of the request a full window. For a 7 × 7 window and a
  // request 256 pixels wide, the block is 262 wide.
  RETURN_IF_FAILED(m_image.ReadNewBlock(request, out, out.Bands(), m_image.PixelType(), samples, m_filter.Border()));
  MaskInfinite(*samples);  // a single infinite sample would spoil all means around it
  return IsReal(m_image.PixelType()) ? m_filter.Compute(*samples, request, out) : ReadComplex(request, *samples, out);
}

// Filters the powers of the samples, then puts the filtered powers in place of the original ones
// while the samples are converted to the output.
HRESULT SpeckleFunction::ReadComplex(const Request& request, const PixelBlock& samples, PixelBlock& out) const {
  const std::int32_t width = out.Width(), height = out.Height(), bands = out.Bands();
  // Has the size of `samples`, border included, because the filter needs the neighbours' powers
  // too.
  const auto powers = PixelBlock::Create(samples.Width(), samples.Height(), bands, rstF64);
  const auto unchanged = [](const PowerRun&) { return S_OK; };
  RETURN_IF_FAILED(MapPower(samples, /*arePowers=*/false, *powers, Store::RoundClamp, unchanged));
  // Read has masked infinite samples, but the power of a very large finite one can still overflow.
  MaskInfinite(*powers);
  const auto filtered = PixelBlock::Create(width, height, bands, rstF64);
  RETURN_IF_FAILED(m_filter.Compute(*powers, request, *filtered));

  const auto inner = PixelBlock::Create(width, height, bands, samples.Type());
  // Drops the border, so that a pixel has the same index in `inner`, `filtered` and `out`.
  CopyWindow(samples, m_filter.Border(), m_filter.Border(), *inner, /*column=*/0, /*row=*/0, width, height);
  // A pixel stays valid only if both its sample and its filtered power are valid. Otherwise the
  // callback below could use a power that was never computed.
  for (std::int32_t band = 0; band < bands; ++band) inner->Mask(band).Intersect(filtered->Mask(band));
  return MapPower(*inner, /*arePowers=*/false, out, Store::RoundClamp, [&](const PowerRun& run) {
    // Widened before the multiplication, so that large blocks don't overflow 32 bits. In a block
    // 512 wide, row 2 and column 10 give 1034.
    const std::int64_t first = std::int64_t{run.row} * width + run.column;
    LoadPixels(*filtered, run.band, first, std::ssize(run.power), run.power.data());
    return S_OK;
  });
}

constexpr FunctionClass about{
    .clsid = "1C11C9E1-25F1-4042-B6E8-E9953D85392F"_guid,
    .name = u"SpeckleFunction",
    .description = u"Reduces speckle noise from Synthetic Aperture Radar imagery.",
    .help = u"Filters the speckle noise of radar images.",
    .firstDocumentVersion = 5,
    .reads = Reads::UnpackedValues,  // speckle is proportional to the power
};

const FunctionEntry<about, Args, SpeckleFunction> entry({.clsid = "E0A62507-3AB0-42E9-B3A0-A58CD1FF0D6E"_guid});

}  // namespace
}  // namespace tovi
