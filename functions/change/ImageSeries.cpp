/*
 * Checks that a raster is a series along one dimension, and describes the raster of models that
 * are fitted to it. Open has to succeed first, because it sets the input, the variable and the
 * NoData value on which the other methods rely. Describe derives the output's bands and slices
 * from them, and HasAllBands tells which images of a pixel can be used for fitting.
 */
#include "functions/change/ImageSeries.h"

#include "platform/toolkit/binding/MainVariable.h"
#include "platform/toolkit/kernels/BandMatching.h"

namespace tovi {

HRESULT ImageSeries::Open(const Binding& binding, const char16_t* argument) {
  RETURN_IF_FAILED(binding.Open(argument, input));
  input.UseOwnSettings({});  // reads all bands, whichever models are requested
  if (!IsReal(input.PixelType())) return binding.Refuse(argument, E_PIXEL_TYPE);
  const ComPtr<MultidimensionalInfo> slices = input.raster->Slices();
  if (!slices || slices->cube.variables.empty() || slices->cube.variables.front().dimensions.empty())
    return binding.Refuse(argument, E_INVALIDARG, u"It needs slices along time.");
  variable = slices->cube.variables.front();
  // 20 dates at 3 depths make 60 slices instead of 20 and are refused, because position i in a
  // series must stand for value i of Time().
  if (variable.SliceCount() != std::ssize(Time().values))
    return binding.Refuse(argument, E_INVALIDARG, u"Its slices have more dimensions than time.");
  WarnOfOtherVariables(binding, slices->cube, variable.name);
  input.raster->view.slices = Resolve(slices->cube, {.entries = {{.variable = variable.name}}});
  // If a NoData value is stated, noData stays NaN. That equals no number, so the comparison in
  // HasAllBands then has no effect.
  if (!input.raster->FactsOf(0).noData) To(GetNoDataValue(input.PixelType()), noData);
  return S_OK;
}

HRESULT ImageSeries::Describe(Binding& binding, ChangeAnalysis analysis, std::span<const std::int32_t> bands,
                              std::vector<DimensionValue> times) {
  const std::vector<String> bandNames = DatasetBandNames(*input.raster);
  std::vector<String> names;
  // The names follow the order of `bands`, with all models of one band side by side. Their number
  // becomes the band count of the output.
  for (const std::int32_t band : bands)
    for (String& name : ModelBandNames(analysis, bandNames[static_cast<std::size_t>(band)]))
      names.push_back(std::move(name));
  binding.NameBands(names);
  binding.DefineKeyProperty(c_name_ChangeAnalysisParameters, ChangeAnalysisParameters(analysis, Time().name));

  // The copy keeps whatever else the input's variable states; only its name and the values of its
  // first dimension are replaced.
  CubeVariable models = variable;
  models.name = u"Change_Analysis";
  models.dimensions.front().PutValues(std::move(times));
  const auto slices = Make<MultidimensionalInfo>(
      CubeInfo{.variables = {std::move(models)}, .properties = input.raster->Slices()->cube.properties});
  slices->layout = LayoutSeries;  // because models are fitted to all images of a pixel at once
  const Variant stated = input.raster->view.noData;
  return binding.Describe(input,
                          {.values = ResultValues::Codes,  // the mean of two models is not a model
                           .pixelType = rstF64,
                           .bands = static_cast<std::int32_t>(names.size()),
                           .slices = slices,
                           .noData = IsEmpty(stated) ? GetNoDataValue(input.PixelType()) : NoDataElement(stated, 0),
                           .onlyRequestedBands = true});
}

bool ImageSeries::HasAllBands(const SeriesTable& values, std::size_t image) const {
  // One missing band rules out the whole image. The test for finite values catches NaN, which a
  // comparison with noData would miss.
  for (std::int32_t band = 0; band < values.Bands(); ++band)
    if (const double value = values[band][image]; !std::isfinite(value) || value == noData) return false;
  return true;
}

}  // namespace tovi
