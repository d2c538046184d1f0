// Spectral unmixing: the share of each of several known materials in a pixel.
#include "functions/spectral/ReferenceSpectra.h"
#include "functions/spectral/SpectralProfileArguments.h"
#include "functions/spectral/Unmixing.h"
#include "module/ObjectMap.h"
#include "platform/host/rasters/LazyBySlice.h"
#include "platform/toolkit/binding/BandDescriptions.h"
#include "platform/toolkit/loops/Maps.h"

namespace tovi {
namespace {

// Turns each pixel of a raster into fractions of known materials, with one output band per
// material. Bind reads the arguments and reference spectra and describes the output, so it must
// run before Read. Read gets the model of the requested slice, which Prepare builds if needed, and
// applies it to runs of pixels. That model is either a set of fixed weights, used by
// UnmixLinearly, or a solver for fractions that are not negative, used by Unmix.
struct ISpectralUnmixingFunctionArguments : ArgumentsInterface {
  static constexpr GUID iid = "89F3F9B6-2E5F-4D91-9125-EA70A1000887"_guid;
  ARGUMENT(IUnknown*, Raster, .help = u"A multispectral or hyperspectral image, in the unit of the spectra.")
  // A path, or the definition's JSON itself.
  ARGUMENT(String, SpectralProfileFile, .kind = ArgumentKind::File, .acceptsCatalogFields = false,
           .need = Need::Depends,
           .help =
               u"A file with the spectra of the pure materials: JSON in the form of SpectralProfileDefinition, with "
               u"one value per band, or a spectral library of reflectances at any wavelengths, like "
               uR"({"FileType": "TOVI Spectral Library", "WavelengthUnit": "nm", "Wavelengths": [400, 700], )"
               uR"("Spectra": [{"Name": "Grass", "Values": [0.04, 0.06]}]}.)")
  ARGUMENT_WITHOUT_ACCESSORS(String, SpectralProfileDefinition, .acceptsCatalogFields = false, .need = Need::Depends,
                             .form = formOfSpectra,
                             .help = u"The spectra of the pure materials in JSON, instead of a file.")
  virtual HRESULT get_SpectralProfileDefinition(IJSONObject** out) = 0;
  // The definition is stored as text but exchanged as a JSON object, so its accessors are declared
  // by hand here and implemented in SpectralProfileArguments. Null stores an empty text.
  virtual HRESULT put_SpectralProfileDefinition(IJSONObject* json) = 0;
  ARGUMENT(bool, NonNegative, .storesBooleanAsShort = true, .help = u"Whether fractions below 0 are excluded.")
  ARGUMENT_WITHOUT_ACCESSORS(
      ITable*, TrainingFeature, .alias = u"Table", .acceptsCatalogFields = false, .need = Need::Depends,
      .help =
          u"Polygons over places with a single material, whose mean spectra are used instead of a file. The field "
          u"Value has the number of the material, and Classname its name, which becomes the name of its band.")
  ARGUMENT_GET(ITable*, get_TrainingFeature, TrainingFeature)
  ARGUMENT_PUT(IUnknown*, put_TrainingFeature, TrainingFeature)
  ARGUMENT(bool, SumToOne, .storesBooleanAsShort = true, .help = u"Whether the fractions of each pixel add up to 1.")
};
// Extends the first interface, and is the one that `about` names as the arguments of the function.
struct ISpectralUnmixingFunctionArguments2 : Interface<ISpectralUnmixingFunctionArguments> {
  static constexpr GUID iid = "D94BE390-4ACD-40C3-B15F-A8BE4282FA91"_guid;
  ARGUMENT(
      bool, ContinuumRemoval, .acceptsCatalogFields = false, .storesBooleanAsShort = true,
      .help = u"Whether only the depth of absorption is compared, not the brightness. It needs a spectral library.")
};

using SpectralUnmixingFunctionArguments =
    SpectralProfileArguments<ISpectralUnmixingFunctionArguments::SpectralProfileFile,
                             ISpectralUnmixingFunctionArguments::SpectralProfileDefinition,
                             ISpectralUnmixingFunctionArguments2>;

using Args = SpectralUnmixingFunctionArguments;

class SpectralUnmixingFunction final : public RasterFunction {
 public:
  HRESULT Bind(Binding& binding) override;
  HRESULT Read(const Request& request, PixelBlock& out) const override;

 private:
  // One of them, or neither if the slice does not show all materials, because the fractions are unknown then.
  struct Model {
    // The same weights serve all pixels of the slice, since without a condition on the sign the
    // best fractions are a linear function of the pixel.
    std::optional<LinearUnmixing> linear;
    // Only a starting point for copies: the model is shared as const, while solving a pixel
    // changes the solver.
    std::optional<NonNegativeUnmixing> nonNegative;
  };
  HRESULT Prepare(const Input& slice, Model& out) const;
  void UnmixLinearly(const LinearUnmixing& linear, const Run<double>& run, PixelRange range) const;

  Input m_input;
  bool m_isNonNegative = false, m_sumsToOne = false;
  // Also the number of output bands. The linear model has weights for one material fewer if the
  // fractions must sum to 1.
  std::int32_t m_materialCount = 0;
  ReferenceSpectra m_spectra;
  // Keyed by the raster of the slice, because spectra from polygons, and with them the model,
  // depend on it.
  LazyBySlice<Model> m_models;
};

HRESULT SpectralUnmixingFunction::Bind(Binding& binding) {
  RETURN_IF_FAILED(binding.Open(Args::Raster, m_input));
  m_isNonNegative = Args::NonNegative(binding);
  m_sumsToOne = Args::SumToOne(binding);
  RETURN_IF_FAILED(ReadReferenceSpectra(
      binding, {Args::TrainingFeature, Args::SpectralProfileFile, Args::SpectralProfileDefinition},
      Args::ContinuumRemoval(binding) ? SpectralLibraries::WithoutContinuum : SpectralLibraries::Accepted, m_input,
      m_spectra));
  // Continuum removal without a library is no error: binding goes on after the warning.
  if (!m_spectra.areOfLibrary)
    binding.WarnIfGiven(Args::ContinuumRemoval, u"the spectra are not from a spectral library.");
  m_materialCount = m_spectra.Count();
  // The linear model would have nothing left to solve here, and the remainder would stay at its
  // initial 1. The check has to follow the reading of the spectra, which gives the count.
  if (m_sumsToOne && m_materialCount == 1)
    return binding.Refuse(Args::SumToOne, E_INVALIDARG, u"A single material would have the fraction 1 everywhere.");
  binding.NameBands(m_spectra.names);
  // For example, 5 materials in a raster of 200 bands give an output of 5 bands.
  return binding.Describe(m_input,
                          {.values = ResultValues::NewQuantity, .pixelType = rstF64, .bands = m_materialCount});
}

// Builds the model of one slice. An empty model with S_OK tells Read that the fractions are
// unknown, while a failed result means that the spectra could not be computed.
HRESULT SpectralUnmixingFunction::Prepare(const Input& slice, Model& out) const {
  ReferenceSpectra spectra = m_spectra;  // a copy, because the means of polygons differ by slice
  RETURN_IF_FAILED(spectra.ComputeFromPolygons(slice));
  // A single NaN is enough to give up the slice, because it would spread through the products of
  // spectra into the fractions of the other materials too.
  if (std::ranges::any_of(spectra.values, [](double value) { return std::isnan(value); })) return S_OK;
  // The values of a spectrum are contiguous, so with 6 bands the third spectrum begins at index
  // 12.
  const auto bands = static_cast<std::size_t>(m_input.BandCount());
  if (m_isNonNegative) out.nonNegative.emplace(spectra.values, bands, m_sumsToOne);
  else out.linear = PrepareUnmixing(spectra.values, bands, m_sumsToOne);
  return S_OK;
}

// If the fractions sum to 1, the last one is 1 minus the other fractions as they are stored. Pixels with infinite
// fractions become invalid.
void SpectralUnmixingFunction::UnmixLinearly(const LinearUnmixing& linear, const Run<double>& run,
                                             PixelRange range) const {
  double rest[pixelsPerRun], isFiniteFlags[pixelsPerRun];  // flags are 1 or 0, as doubles for vectorised loops
  std::fill_n(rest, run.count, 1.0);
  std::fill_n(isFiniteFlags, run.count, 1.0);
  // With a fixed sum there are weights for all materials but the last, whose band is written at
  // the end from `rest`.
  for (std::size_t j = 0; j < linear.weights.size(); ++j) {
    double* const fractions = run.Out(static_cast<std::int32_t>(j));
    std::fill_n(fractions, run.count, linear.offsets[j]);
    for (std::int32_t band = 0; band < run.inputs; ++band) {
      const double* const values = run.In(band);
      const double weight = linear.weights[j][static_cast<std::size_t>(band)];
      for (std::int64_t i = 0; i < run.count; ++i) fractions[i] += weight * values[i];
    }
    for (std::int64_t i = 0; i < run.count; ++i) {
      // The comparison is false for NaN as well as for infinity. Once a flag is 0 it stays 0, so
      // one bad fraction marks the whole pixel.
      isFiniteFlags[i] = std::fabs(fractions[i]) <= std::numeric_limits<double>::max() ? isFiniteFlags[i] : 0;
      // Clamped like the output, so that the last fraction complements what is stored. If the type
      // begins at 0, fractions of -0.25 and 1 count as 0 and 1, and the rest is 0 instead of 0.25.
      rest[i] -= std::clamp(fractions[i], range.low, range.high);
    }
  }
  BitMask mask = run.mask;
  for (std::int64_t i = 0; i < run.count; ++i)
    if (isFiniteFlags[i] == 0) mask.SetInvalid(run.first + i);
  // With 3 materials the loop above filled bands 0 and 1, and this fills band 2.
  if (m_sumsToOne) std::copy_n(rest, run.count, run.Out(m_materialCount - 1));
}

// Solves pixels with some of every material together, which is faster, and the others one by one. A pixel with a
// missing value in a band becomes invalid. `solver` is a copy, because it contains working memory.
void Unmix(NonNegativeUnmixing solver, const Run<double>& run) {
  // The output has one band per material, just as there is one product per spectrum, so the
  // products can be kept there until the fractions replace them in place. The order of the three
  // steps is therefore fixed.
  solver.Project(run.In(0), run.stride, run.count, run.Out());
  std::vector<char> isSolved;
  solver.SolveFullMixtures(run.Out(), run.stride, run.count, isSolved);
  BitMask mask = run.mask;
  for (std::int64_t i = 0; i < run.count; ++i)
    if (!isSolved[static_cast<std::size_t>(i)] && mask.IsValid(run.first + i) &&
        !solver.Solve(run.Out() + i, run.stride))
      mask.SetInvalid(run.first + i);
}

// Fetches or builds the model of the slice, then computes the fractions run by run in doubles and
// leaves the conversion to the output's type to the store step.
HRESULT SpectralUnmixingFunction::Read(const Request& request, PixelBlock& out) const {
  const Input slice = m_input.SliceOf(request);
  std::shared_ptr<const Model> model;
  RETURN_IF_FAILED(m_models.Get({slice.raster}, model, [&](Model& computed) { return Prepare(slice, computed); }));
  // Prepare left both empty because a material has no known spectrum in this slice. That is a
  // result without fractions, not a failure.
  if (!model->linear && !model->nonNegative) {
    out.Clear();
    return S_OK;
  }
  // Taken from the block's type, which limits the values that can be stored, for the remainder in
  // UnmixLinearly.
  const PixelRange range = QueryMinMax(out.Type());
  return MapRunsAcrossBands(m_input, request, out, m_materialCount, Store::RoundClampToType.With(Store::NaN::Invalid),
                            [&](const Run<double>& run) {
                              if (model->nonNegative) Unmix(*model->nonNegative, run);
                              else UnmixLinearly(*model->linear, run, range);
                            });
}

// Band descriptions of the input are not passed on, because an output band stands for a material
// and no longer for a band of the image.
constexpr FunctionClass about{
    .clsid = "4A707BDA-88E8-472D-A356-089ACE433279"_guid,
    .name = u"SpectralUnmixingFunction",
    .description = u"Obtain the friction of each endmember from hyperspectral/multispectral imagery",
    .help = u"Fraction of each material in a pixel, like soil, water and plants.",
    .arguments = ISpectralUnmixingFunctionArguments2::iid,
    .firstDocumentVersion = 10,
    .streamVersions = {{.sinceDocumentVersion = 4}},
    .inputPropertiesNotPassedOn = bandDescriptions,
};

// Ties the description, the argument class and the function together.
const FunctionEntry<about, Args, SpectralUnmixingFunction> entry({.clsid = "8B9E53D4-713E-44A1-9AC4-F5BB61FAA0C3"_guid,
                                                                  .supportsErrorInfo = false});

}  // namespace
}  // namespace tovi
