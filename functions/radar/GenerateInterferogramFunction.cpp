// Interferogram: the phase difference of two radar images. Each pixel is the reference's sample times the conjugate
// sample of the other image.
#include "functions/radar/RadarFunction.h"
#include "module/ObjectMap.h"

namespace tovi {
namespace {

struct IGenerateInterferogramFunctionArguments : ArgumentsInterface {
  static constexpr GUID iid = "19931599-6B0E-4955-A5D7-A9EF69E9C3C3"_guid;
  ARGUMENT(IUnknown*, Raster, .help = u"The second complex image, coregistered to the first one.")
  ARGUMENT(IUnknown*, ReferenceRaster,
           .help = u"The first complex image. The phase of the second image is subtracted from its phase.")
};

using Args = FunctionArguments<IGenerateInterferogramFunctionArguments>;

// Replaces the samples in `out` by reference times conjugate. For 1 + 2i and 3 + 4i the result is
// 11 + 2i: 1 * 3 + 2 * 4 and 2 * 3 - 1 * 4. Invalid pixels are computed too, as the mask decides
// what counts.
template <class T>
void MultiplyConjugate(const PixelBlock& reference, PixelBlock& out, std::int32_t band) {
  const T* first = reference.Pixels<T>(band);  // real and imaginary parts
  T* second = out.Pixels<T>(band);             // the other image, which the result replaces
  for (std::int64_t i = 0; i < out.Mask(band).Count(); ++i, first += 2, second += 2) {
    // Kept in a local variable because the next line still needs the old second[0].
    const T real = first[0] * second[0] + first[1] * second[1];
    second[1] = first[1] * second[0] - first[0] * second[1];
    second[0] = real;
  }
}

class GenerateInterferogramFunction final : public RadarFunction {
 public:
  HRESULT Bind(Binding& binding) override {
    RETURN_IF_FAILED(binding.Open(Args::Raster, m_image));
    RETURN_IF_FAILED(binding.Open(Args::ReferenceRaster, m_reference));
    // Read pairs the bands of both images by number and works in pairs of numbers, so one complex
    // band is required of each.
    if (m_reference.BandCount() != 1) return binding.Refuse(Args::ReferenceRaster, E_BAND_COUNT);
    if (m_image.BandCount() != 1) return binding.Refuse(Args::Raster, E_BAND_COUNT);
    if (!IsComplex(m_image.PixelType())) return binding.Refuse(Args::Raster, E_PIXEL_TYPE);
    if (!IsComplex(m_reference.PixelType())) return binding.Refuse(Args::ReferenceRaster, E_PIXEL_TYPE);

    RETURN_IF_FAILED(DescribeRadar(binding, m_image,
                                   {.values = ResultValues::NewQuantity, .pixelType = Always(TypeOfSamples(m_image))}));
    RadarUtil::RemoveGeodataXform(m_reference.raster->view);  // pixels are paired by their columns and rows
    return RecordInterferogram(binding, m_image, m_reference, ProcessingHistoryNames::GenerateInterferogram,
                               /*settings=*/MakePropertySet());
  }

  // ComputeSamples supplies the block `samples` and brings its content to `out`. The image is read
  // straight into that block, and the reference into a second one of the same type, so that
  // MultiplyConjugate can treat both alike.
  HRESULT Read(const Request& request, PixelBlock& out) const override {
    return ComputeSamples(m_image, out, [&](PixelBlock& samples) -> HRESULT {
      ComPtr<PixelBlock> reference;
      RETURN_IF_FAILED(m_image.Read(request, samples));
      RETURN_IF_FAILED(m_reference.ReadNewBlock(request, samples, samples.Bands(), samples.Type(), reference));
      for (std::int32_t band = 0; band < samples.Bands(); ++band) {
        // A phase difference needs both samples, so a pixel stays valid only where both images are
        // valid.
        samples.Mask(band).Intersect(reference->Mask(band));
        // Types other than rstComplexF32 are handled as pairs of double, so TypeOfSamples must
        // give one of these two kinds.
        if (samples.Type() == rstComplexF32) MultiplyConjugate<float>(*reference, samples, band);
        else MultiplyConjugate<double>(*reference, samples, band);
      }
      return S_OK;
    });
  }

 private:
  // The image whose phase is the minuend; m_image is the one that gets conjugated.
  Input m_reference;
};

constexpr FunctionClass about{
    .clsid = "5F5A1E31-7E11-4306-84E6-78EE1CF62335"_guid,
    .name = u"GenerateInterferogramFunction",
    .description = u"Generate Interferogram Function.",
    .help = u"Interferogram: the phase difference of two radar images.",
    .firstDocumentVersion = 11,
};

const FunctionEntry<about, Args, RadarObject<GenerateInterferogramFunction>> entry(
    {.clsid = "AEC2633A-35B5-4627-9AD3-1DEB1002C772"_guid});

}  // namespace
}  // namespace tovi
