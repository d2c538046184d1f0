// Spectral angle mapper (Kruse and others 1993): the angle between the spectrum of a pixel and that of each class. A
// small angle means the same material, however bright it is.
#include <numeric>

#include "functions/spectral/ReferenceSpectra.h"
#include "functions/spectral/SpectralProfileArguments.h"
#include "module/ObjectMap.h"
#include "platform/host/rasters/LazyBySlice.h"
#include "platform/toolkit/binding/BandDescriptions.h"
#include "platform/toolkit/loops/Maps.h"

namespace tovi {
namespace {

struct ISpectralAngleMapperFunctionArguments : ArgumentsInterface {
  static constexpr GUID iid = "8F166F2F-F55B-4A87-B1FD-0EA17F25B10D"_guid;
  static constexpr bool onlyRastersAcceptCatalogFields = true;
  ARGUMENT(IUnknown*, Raster, .help = u"A multispectral or hyperspectral image, in the unit of the spectra.")
  // A path, or the definition's JSON itself.
  ARGUMENT(String, SpectralProfileFile, .kind = ArgumentKind::File, .need = Need::Depends,
           .help =
               u"A JSON file with the spectra of the classes, in the form of SpectralProfileDefinition, with one value "
               u"per band.")
  ARGUMENT_WITHOUT_ACCESSORS(String, SpectralProfileDefinition, .need = Need::Depends, .form = formOfSpectra,
                             .help = u"The spectra of the classes in JSON, instead of a file.")
  virtual HRESULT get_SpectralProfileDefinition(IJSONObject** out) = 0;
  virtual HRESULT put_SpectralProfileDefinition(IJSONObject* json) = 0;
  ARGUMENT(double, Threshold, .fallback = 2, .hasNoEffect = true)
  ARGUMENT_WITHOUT_ACCESSORS(
      ITable*, TrainingFeature, .alias = u"Table", .need = Need::Depends,
      .help =
          u"Polygons over known examples of each class, whose mean spectra are used instead of a file. The field Value "
          u"has the number of the class, and Classname its name, which becomes the name of its band.")
  ARGUMENT_GET(ITable*, get_TrainingFeature, TrainingFeature)
  ARGUMENT_PUT(IUnknown*, put_TrainingFeature, TrainingFeature)
};

using SpectralAngleMapperFunctionArguments =
    SpectralProfileArguments<ISpectralAngleMapperFunctionArguments::SpectralProfileFile,
                             ISpectralAngleMapperFunctionArguments::SpectralProfileDefinition,
                             ISpectralAngleMapperFunctionArguments>;

using Args = SpectralAngleMapperFunctionArguments;

class SpectralAngleMapperFunction final : public RasterFunction {
 public:
  HRESULT Bind(Binding& binding) override;
  HRESULT Read(const Request& request, PixelBlock& out) const override;

 private:
  void MeasureAngles(const ReferenceSpectra& classes, const Run<double>& run) const;

  Input m_input;
  ReferenceSpectra m_classes;
  LazyBySlice<ReferenceSpectra> m_classesOfSlices;
};

double LengthOf(std::span<const double> spectrum) {
  return std::sqrt(std::inner_product(spectrum.begin(), spectrum.end(), spectrum.begin(), 0.0));
}

HRESULT SpectralAngleMapperFunction::Bind(Binding& binding) {
  RETURN_IF_FAILED(binding.Open(Args::Raster, m_input));
  RETURN_IF_FAILED(
      ReadReferenceSpectra(binding, {Args::TrainingFeature, Args::SpectralProfileFile, Args::SpectralProfileDefinition},
                           SpectralLibraries::Refused, m_input, m_classes));
  const auto bands = static_cast<std::size_t>(m_input.BandCount());
  for (std::size_t first = 0; first < m_classes.values.size() && !m_classes.polygons; first += bands)
    if (LengthOf({&m_classes.values[first], bands}) == 0)
      return binding.Refuse(Args::SpectralProfileFile, E_INVALIDARG, u"A class has no spectrum.");
  binding.NameBands(m_classes.names);
  return binding.Describe(m_input,
                          {.values = ResultValues::NewQuantity, .pixelType = rstF64, .bands = m_classes.Count()});
}

// A pixel that is 0 in all bands has no direction and becomes invalid. So do all pixels for a class that the slice does
// not show.
void SpectralAngleMapperFunction::MeasureAngles(const ReferenceSpectra& classes, const Run<double>& run) const {
  const bool isFloat32 = m_input.PixelType() == rstF32;  // then squares are rounded to single precision
  double lengths[pixelsPerRun] = {};                     // of the pixels' spectra; at first, their squares
  for (std::int32_t band = 0; band < run.inputs; ++band) {
    const double* const values = run.In(band);
    for (std::int64_t i = 0; i < run.count; ++i) {
      const double square = values[i] * values[i];
      lengths[i] += isFloat32 ? static_cast<double>(static_cast<float>(square)) : square;
    }
  }
  BitMask mask = run.mask;
  for (std::int64_t i = 0; i < run.count; ++i) {
    if (lengths[i] == 0) mask.SetInvalid(run.first + i);
    lengths[i] = std::sqrt(lengths[i]);
  }
  const double* classValue = classes.values.data();
  for (std::int32_t k = 0; k < run.outputs; ++k) {
    double* const angles = run.Out(k);
    const double length = LengthOf({classValue, static_cast<std::size_t>(run.inputs)});
    std::fill_n(angles, run.count, 0.0);
    for (std::int32_t band = 0; band < run.inputs; ++band, ++classValue) {
      const double* const values = run.In(band);
      for (std::int64_t i = 0; i < run.count; ++i) angles[i] += values[i] * *classValue;
    }
    for (std::int64_t i = 0; i < run.count; ++i)
      angles[i] = std::acos(std::clamp(angles[i] / length / lengths[i], -1.0, 1.0));
  }
}

HRESULT SpectralAngleMapperFunction::Read(const Request& request, PixelBlock& out) const {
  const Input slice = m_input.SliceOf(request);
  std::shared_ptr<const ReferenceSpectra> classes;
  RETURN_IF_FAILED(m_classesOfSlices.Get({slice.raster}, classes, [&](ReferenceSpectra& computed) {
    computed = m_classes;
    return computed.ComputeFromPolygons(slice);
  }));
  return MapRunsAcrossBands(m_input, request, out, m_classes.Count(), Store::RoundClamp.With(Store::NaN::Invalid),
                            [&](const Run<double>& run) { MeasureAngles(*classes, run); });
}

constexpr FunctionClass about{
    .clsid = "099B9897-B117-43B9-A89B-F220AC7572F2"_guid,
    .name = u"SpectralAngleMapperFunction",
    .description = u"Classify hyperspectral/multispectral imagery using spectral angle mapper",
    .help = u"Spectral angles (SAM) between pixels and known materials, in radians.",
    .arguments = ISpectralAngleMapperFunctionArguments::iid,
    .firstDocumentVersion = 11,
    .streamVersions = {{.sinceDocumentVersion = 4}},
    .inputPropertiesNotPassedOn = bandDescriptions,
};

const FunctionEntry<about, Args, SpectralAngleMapperFunction> entry(
    {.clsid = "269ED246-BE9A-439E-BBCA-13F6D335C999"_guid, .supportsErrorInfo = false, .firstDocumentVersion = 10});

}  // namespace
}  // namespace tovi
