#include "functions/spectral/ReferenceSpectra.h"

#include "platform/runtime/ErrorInfo.h"
#include "platform/toolkit/arguments/Definitions.h"
#include "platform/toolkit/binding/PackedValues.h"
#include "platform/toolkit/catalogs/ClassMeans.h"
#include "platform/toolkit/inputs/InputSample.h"
#include "platform/toolkit/kernels/ClassifierDefinition.h"
#include "platform/toolkit/kernels/SpectralLibrary.h"
#include "platform/toolkit/kernels/Wavelengths.h"

namespace tovi {

static HRESULT ComputeClassMeans(const Input& input, ITable* polygons, ReferenceSpectra& out) {
  const HRESULT result = ComputeClassMeanSpectra(input.raster, polygons, out.names, out.values);
  return Failed(result) ? E_TRAINING_MEANS : S_OK;
}

// For a multidimensional raster, reads only the names, because each slice has its own means. `reason` explains the
// returned code, also in the next functions.
static HRESULT ReadPolygons(Binding& binding, const ComPtr<ITable>& polygons, Input& input, ReferenceSpectra& out,
                            String& reason) {
  toviGeometryType shape = toviGeometryNull;
  RETURN_IF_FAILED(polygons.Query<IFeatureClass>()->get_ShapeType(&shape));
  if (shape != toviGeometryPolygon) return E_TRAINING_SHAPE;
  if (!ClassFieldOf(*polygons)) return E_TRAINING_FIELDS;
  RETURN_IF_FAILED(UnpackInput(binding, Formula::IgnoresCommonScale, /*outputBands=*/0, input));
  if (!input.raster->Slices()) {
    RETURN_IF_FAILED(ComputeClassMeans(input, polygons, out));
    const auto gap = std::ranges::find_if(out.values, [](double value) { return std::isnan(value); });
    if (gap == out.values.end()) return S_OK;
    const auto place = static_cast<std::size_t>(gap - out.values.begin()) / (out.values.size() / out.names.size());
    reason = u"The raster has no valid cell in the polygons of the class \"" + out.names[place] + u"\".";
    return E_TRAINING_MEANS;
  }
  std::map<std::int32_t, String> classes;
  if (!IsReal(input.PixelType()) || Failed(ReadClassNames(*polygons, classes))) return E_TRAINING_MEANS;
  for (const auto& [value, name] : classes) out.names.push_back(name);
  out.polygons = polygons;
  return S_OK;
}

// A definition has values for all bands of the image, or for all except the bad ones.
static bool HasValidBandCount(std::int32_t bands, const std::vector<bool>& isGoodBand) {
  return bands == std::ssize(isGoodBand) || bands == std::ranges::count(isGoodBand, true);
}

static HRESULT ReadEndmembers(IJSONObject* definition, const std::vector<bool>& isGoodBand, ReferenceSpectra& out,
                              String& reason) {
  const DocumentPart document(definition, reason);
  std::int32_t count = 0, bands = 0;
  if (Failed(document.Get(u"NumberOfEndmembers", count)) || Failed(document.Get(u"NumberOfBands", bands)))
    return E_ENDMEMBERS;
  if (!HasValidBandCount(bands, isGoodBand)) return E_ENDMEMBER_BANDS;
  std::vector<DocumentPart> endmembers;
  if (Failed(document.GetParts(u"Endmembers", count, endmembers))) return E_ENDMEMBERS;
  for (const DocumentPart& part : endmembers) {
    IJSONObject* const endmember = part.Json();
    std::int32_t identifier = 0;
    String name;
    TryGet(endmember, u"ID", identifier);
    out.names.push_back(TryGet(endmember, u"Name", name) ? name : FormatString(u"ID_%d", identifier));
    ComPtr<IJSONArray> profile;
    TryGet(endmember, u"SpectralProfile", profile);
    const std::vector<Variant> values = profile ? ElementsOf(profile) : std::vector<Variant>();
    for (std::size_t band = 0; band < static_cast<std::size_t>(bands); ++band) {
      if (band < values.size() && JSONTo(values[band], out.values.emplace_back())) continue;
      reason = FormatString(u"The \"SpectralProfile\" of \"%s\" needs a number for each of the %d bands.",
                            out.names.back(), bands);
      return E_FAIL;
    }
  }
  return S_OK;
}

static HRESULT ReadClasses(IJSONObject* definition, const std::vector<bool>& isGoodBand, ReferenceSpectra& out,
                           String& reason) {
  std::int32_t bands = 0;
  if (Failed(ReadClassDefinitions(definition, bands, out.names, out.values, reason))) return E_ENDMEMBER_CLASSES;
  return HasValidBandCount(bands, isGoodBand) ? S_OK : E_ENDMEMBER_BANDS;
}

// Returns the raster's value for the reflectance 1.
static double FullReflectance(const Binding& binding, const Raster& raster) {
  if (IsFloating(raster.view.pixelType)) return 1;
  if (raster.view.pixelType == rstU8) return 255;
  if (raster.view.pixelType == rstS8) return 127;
  double full = -1;
  for (std::int32_t band = 0; band < raster.BandCount(); ++band) {
    BandStatistics values;
    if (!GetStoredStatistics(raster, band, values)) break;
    full = std::max(full, values.maximum);
  }
  if (full == -1) full = 1;
  binding.Warn(FormatString(u"The raster states no scale, so %s counts as full reflectance. Apply Reflectance first.",
                            To<String>(Variant(full))));
  return full;
}

static HRESULT ReadLibrary(Binding& binding, IJSONObject* definition, bool removesContinuum, Input& input,
                           ReferenceSpectra& out, String& reason) {
  ComPtr<ISpectralLibrary> library;
  RETURN_IF_FAILED(ReadSpectralLibrary({definition, reason}, library));
  if (const HRESULT result = library->MatchToRaster(input.raster, /*reserved=*/0); Failed(result)) {
    reason =
        u"Without wavelengths of the raster's bands and of the library, each spectrum needs a value for each band.";
    return result;
  }
  if (removesContinuum) RETURN_IF_FAILED(library->RemoveContinuum());

  ComPtr<IArray> list;
  RETURN_IF_FAILED(library->get_Spectra(&list));
  const std::vector<ComPtr<IUnknown>> spectra = ElementsOf(list.Get());
  RETURN_IF_FAILED(UnpackInput(binding, Formula::NeedsUnpacked, static_cast<std::int32_t>(spectra.size()), input));
  const double full = removesContinuum ? 1 : FullReflectance(binding, *input.raster);
  for (const ComPtr<IUnknown>& element : spectra) {
    const auto spectrum = element.Query<ILibrarySpectrum>();
    BString name;
    double scale = 1;
    ComPtr<IDoubleArray> values;
    if (!spectrum) return E_FAIL;
    RETURN_IF_FAILED(spectrum->get_Name(&name));
    if (name.IsEmpty()) {
      reason = u"A spectrum of the library has no \"Name\".";
      return E_FAIL;
    }
    RETURN_IF_FAILED(spectrum->get_ScaleFactor(&scale));
    RETURN_IF_FAILED(spectrum->get_Values(&values));
    out.names.emplace_back(name.Text());
    const std::vector<double> measured = ElementsOf(values.Get());
    if (std::ranges::all_of(measured, [](double value) { return std::isnan(value); })) {
      reason = FormatString(u"The spectrum \"%s\" has no value at the wavelengths of the raster's bands.", name.Text());
      return E_FAIL;
    }
    for (const double value : measured) {
      const double reflectance = value * scale;
      out.values.push_back(reflectance >= 0 ? reflectance * full : 0);  // also 0 for NaN, which was not measured
    }
  }
  if (!removesContinuum) return S_OK;
  return binding.OpenResult(input.argument, {u"ContinuumRemovalFunction", {{u"Raster", input}}}, input);
}

static HRESULT ReadDefinition(Binding& binding, IJSONObject* definition, SpectralLibraries libraries,
                              const std::vector<bool>& isGoodBand, Input& input, ReferenceSpectra& out,
                              String& reason) {
  std::int32_t mark = 0;
  String type;
  if (TryGet(definition, u"ToviEndmemberDefinitionFile", mark))
    return ReadEndmembers(definition, isGoodBand, out, reason);
  if (TryGet(definition, u"ToviClassifierDefinitionFile", mark))
    return ReadClasses(definition, isGoodBand, out, reason);
  const bool isLibrary = TryGet(definition, u"FileType", type) &&
                         (EqualNoCase(type, u"TOVI Spectral Library") || EqualNoCase(type, u"ENVI Spectral Library"));
  if (!isLibrary || libraries == SpectralLibraries::Refused) return E_ENDMEMBER_KIND;
  out.areOfLibrary = true;
  return ReadLibrary(binding, definition, libraries == SpectralLibraries::WithoutContinuum, input, out, reason);
}

HRESULT ReferenceSpectra::ComputeFromPolygons(const Input& slice) {
  const HRESULT result = polygons ? ComputeClassMeans(slice, polygons, *this) : S_OK;
  return Failed(result) ? ChainError(result, {}, slice.argument) : S_OK;
}

HRESULT ReadReferenceSpectra(Binding& binding, const SpectraArguments& arguments, SpectralLibraries libraries,
                             Input& input, ReferenceSpectra& out) {
  out = {};
  const std::vector<bool> isGoodBand = LeaveOutBadBands(*input.raster);
  const std::int32_t bands = input.BandCount();
  if (bands == 0) return binding.Refuse(input.argument, E_INVALIDARG, allBandsAreBad);
  const char16_t* source = arguments.file.name;
  const ComPtr<ITable> polygons = arguments.polygons(binding);
  HRESULT result = S_OK;
  String reason;
  if (polygons.Query<IFeatureClass>()) {
    source = arguments.polygons.name;
    for (const ArgumentRow* ignored : {&arguments.file, &arguments.definition})
      binding.WarnIfGiven(*ignored, FormatString(u"%s replaces it.", source));
    result = ReadPolygons(binding, polygons, input, out, reason);
  } else {
    binding.WarnIfGiven(arguments.polygons, u"the table has no shapes.");
    ComPtr<IJSONObject> definition = FindDefinition(binding, arguments.file, arguments.definition, reason);
    // The text that should name the file may be the definition itself.
    if (!definition) definition = ParseJSONObject(To<String>(binding.arguments.ValueOf(arguments.file)));
    result =
        definition ? ReadDefinition(binding, definition, libraries, isGoodBand, input, out, reason) : E_NO_ENDMEMBERS;
  }
  if (Failed(result)) return binding.Refuse(source, result, reason);
  if (out.names.empty()) return binding.Refuse(source, E_NO_ENDMEMBERS);
  if (out.values.size() == out.names.size() * isGoodBand.size()) LeaveOutBadBands(isGoodBand, out.values);
  if (!out.polygons && out.values.size() != out.names.size() * static_cast<std::size_t>(bands))
    return binding.Refuse(source, E_FAIL, u"The reference spectra have another number of bands than the raster.");
  if (out.Count() > bands)
    return binding.Refuse(source, E_FAIL, u"There are more reference spectra than bands in the raster.");
  return S_OK;
}

}  // namespace tovi
