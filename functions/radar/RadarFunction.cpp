/*
 * Holds the steps that radar functions share: describing an output, checking and extending the
 * processing history, and computing samples. In Bind, a function refuses unsuitable images and has
 * its output described, and PlaceOnMap and the recording helpers then add to that description. The
 * history links one function to the next, because RecordCalibration and RecordNoiseRemoval write
 * the steps that RefuseCalibrated and RefuseDenoised look for in a later input. In Read,
 * ComputeSamples lends the caller a complex block and converts the result.
 */
#include "functions/radar/RadarFunction.h"

#include "platform/host/geometry/Transforms.h"
#include "platform/host/pixels/PixelRows.h"
#include "platform/parallel/Threads.h"

namespace tovi {

// RecordCalibration writes this name and RefuseCalibrated searches for it. If only one of them
// changed, an image could be calibrated twice.
constexpr const char16_t* calibrationStep = u"RadiometricCalibration";
constexpr const char16_t* noiseStep = u"ThermalNoiseRemoval";
constexpr const char16_t* noiseKey = u"SAR_Product_ThermalNoiseCorrectionPerformed";

HRESULT GetRadarPropertiesOf(const RadarFunction* bound, IRadarAdapter** out) {
  // The function, its raster or the raster's dataset may be missing. Each case ends in E_FAIL and
  // leaves `out` untouched.
  BasicRasterDataset* const dataset = bound && bound->Image().raster ? bound->Image().raster->view.Dataset() : nullptr;
  return dataset ? dataset->get_RadarProperties(out) : E_FAIL;
}

HRESULT DescribeRadar(Binding& binding, Input& image, Output output) {
  output.cells = Cells::Own;  // the product's tables refer to its rows and columns
  RETURN_IF_FAILED(binding.Describe(image, output));
  // A NoData value given in `output` is kept; the radar value is only set without one.
  if (!output.noData) RadarUtil::SetRadarNoDataValue(binding.info);
  return S_OK;
}

static void StatePowerUnit(Binding& binding) {
  // Asks the binding and not the image, so this must follow Describe: a complex image whose output
  // is real gets "Intensity".
  binding.DefineKeyProperty(c_name_Unit, IsReal(binding.PixelType()) ? u"Intensity" : u"Complex");
}

HRESULT DescribePower(Binding& binding, Input& image, bool changesSamples) {
  RETURN_IF_FAILED(DescribeRadar(binding, image,
                                 {.values = ResultValues::NewQuantity,
                                  // unless the host requests another type; later Binds keep it
                                  .pixelType = Remembered(IsReal(image.PixelType()) ? rstF32 : rstComplexF32),
                                  .onlyRequestedBands = true}));
  if (changesSamples) StatePowerUnit(binding);
  return S_OK;
}

HRESULT PlaceOnMap(Binding& binding, IGeodataXform& transform, const Grid& pixels) {
  WKSEnvelope placed = pixels.extent;
  // Changes `placed` from pixel to map coordinates in place. The cell size below is therefore an
  // average over the whole image: a placed width of 6000 over 300 columns gives cells 20 wide.
  RETURN_IF_FAILED(TransformExtent(transform, toviNativeToMap, placed));
  binding.info->put_GeodataXform(&transform);
  binding.info->put_Extent(MakeEnvelope(placed, MapReferenceOf(&transform)));
  return binding.info->put_CellSize(Make<Pnt>(placed.Width() / pixels.columns, placed.Height() / pixels.rows));
}

HRESULT RecordInterferogram(Binding& binding, const Input& image, const Input& reference, ProcessingHistoryNames step,
                            const ComPtr<IPropertySet>& settings) {
  String name;
  RETURN_IF_FAILED(RadarUtil::GetFunctionName(step, name));
  // Adds to the caller's own property set, with each product's ID under the name of the argument
  // that supplied it. Both IDs are found before any key property changes, so a failure here leaves
  // the keys as they were.
  for (const Input* input : {&reference, &image}) {
    String product;
    RETURN_IF_FAILED(binding.Check(input->argument, RadarUtil::GetProductID(*input->raster, product)));
    settings->SetProperty(input->argument, Variant(product));
  }
  StatePowerUnit(binding);
  binding.DefineKeyProperty(c_name_SARDataType, u"Interferogram");
  // Interferograms are never calibrated, so files do not need these long tables.
  for (const char16_t* const table : {u"SAR_Calibration_CalibrationVectors", noiseVectorsKey, noiseTablesKey})
    for (const char16_t* const polarisation : {u"", u"_HH", u"_HV", u"_VH", u"_VV"})
      binding.ForgetKeyProperty(String(table) + polarisation);
  binding.DefineProcessingHistory(image, name.c_str(), settings);
  return S_OK;
}

bool IsSupportedSampleType(rstPixelType type) {
  // The test of complex types is a range, so it depends on the order of the enumeration. Of the
  // real types, only the signed and floating ones listed here pass.
  return IsComplex(type) ? type >= rstComplexF32 && type <= rstComplexS32
                         : type == rstS16 || type == rstS32 || type == rstF32 || type == rstF64;
}

void MaskInfinite(PixelBlock& block) {
  const std::int64_t parts = IsComplex(block.Type()) ? 2 : 1;  // of a sample: real and imaginary
  VisitPixelType(RealPixelType(block.Type()), [&]<class T>(T) {
    // Integers can hold neither infinity nor NaN, so blocks of integer samples are left as they
    // are.
    if constexpr (std::is_floating_point_v<T>)
      ParallelRows(block, [&](std::int32_t firstRow, std::int32_t endRow) {
        for (std::int32_t band = 0; band < block.Bands(); ++band) {
          BitMask mask = block.Mask(band);
          const T* const samples = block.Pixels<T>(band);
          // The two parts of a complex sample lie side by side: sample 5 has them at 10 and 11.
          // For real samples both tests read index 5. The indices are formed in 64 bits because
          // rows times width can exceed 32.
          for (std::int64_t i = std::int64_t{firstRow} * block.Width(); i < std::int64_t{endRow} * block.Width(); ++i)
            if (!std::isfinite(samples[parts * i]) || !std::isfinite(samples[parts * i + parts - 1]))
              mask.SetInvalid(i);
        }
      });
  });
}

rstPixelType TypeOfSamples(const Input& image) {
  return image.PixelType() == rstComplexF64 ? rstComplexF64 : rstComplexF32;
}

HRESULT ComputeSamples(const Input& image, PixelBlock& out, FunctionRef<HRESULT(PixelBlock&)> compute) {
  if (out.Type() == rstComplexF32 || out.Type() == rstComplexF64) return compute(out);
  // The precision follows the image and not `out`: a rstF64 block from a rstComplexF32 image is
  // still computed in rstComplexF32, and only then converted.
  const auto samples = PixelBlock::Create(out.Width(), out.Height(), out.Bands(), TypeOfSamples(image));
  RETURN_IF_FAILED(compute(*samples));
  return Convert(*samples, out);
}

String SensorOf(const Input& image) { return To<String>(image.raster->Property(c_name_SensorName)); }

String FileNameOf(const Raster& raster) {
  return String(FileOf(CallGetter(raster.view.Dataset(), &BasicRasterDataset::get_CompleteName).Text()));
}

ComPtr<IPropertySet> FindHistoryStep(const Input& image, const char16_t* step) {
  BasicRasterDataset* const dataset = image.raster->view.Dataset();
  bool found = false;
  ComPtr<IPropertySet> settings;
  // `found` is not passed on, as callers test the returned pointer. It stays null for a raster
  // without a dataset, which thus counts as having no history.
  if (dataset) RadarUtil::IsFunctionInHistory(*dataset, step, found, settings);
  return settings;
}

std::int32_t CalibrationOf(const Input& image) {
  BasicRasterDataset* const dataset = image.raster->view.Dataset();
  return dataset ? RadarUtil::CalibrationInHistory(*dataset) : toviNoCalibration;
}

HRESULT RefuseClippedImage(const Binding& binding, const Input& image, HRESULT code) {
  BasicRasterDataset* const dataset = image.raster->view.Dataset();
  // Without a dataset there is no product to compare with, so such a raster passes.
  if (!dataset || RadarUtil::HasPixelsOfProduct(*dataset)) return S_OK;
  return binding.Refuse(image.argument, code,
                        u"The raster is only a part of its product's image, or is already georeferenced. Apply this "
                        u"function first, then clip the image or georeference it.");
}

HRESULT RefuseCalibrated(const Binding& binding, const Input& image) {
  // The step's presence alone decides; its CalibrationType only serves the message.
  const ComPtr<IPropertySet> earlierStep = FindHistoryStep(image, calibrationStep);
  if (!earlierStep) return S_OK;
  Variant type;
  earlierStep->GetProperty(u"CalibrationType", &type);
  return binding.Refuse(/*argument=*/nullptr, E_INVALIDARG,
                        FormatString(u"Input raster is already calibrated to '%s'.", To<String>(type)));
}

void WarnOfNoCalibration(const Binding& binding, TextView result) {
  // `result` completes the sentence, so it must be a verb phrase: the default gives "The pixels
  // stay as they are."
  binding.Warn(FormatString(u"The pixels %s. Set CalibrationType=SigmaNought to calibrate them.", result));
}

void RecordCalibration(Binding& binding, const Input& image, std::int32_t type) {
  binding.DefineProcessingHistory(image, calibrationStep,
                                  MakePropertySet({{u"CalibrationType", RadarUtil::CalibrationToString(type)}}));
}

HRESULT RefuseDenoised(const Binding& binding, const Input& image) {
  const Variant performed = SARProperties(*image.raster).Value(noiseKey);
  // Either sign is enough: the step in the history, or the product's key if it is true.
  // RecordNoiseRemoval leaves both.
  if (!FindHistoryStep(image, noiseStep) && !To<bool>(performed)) return S_OK;
  return binding.Refuse(/*argument=*/nullptr, E_INVALIDARG,
                        u"Thermal Noise Correction has already been performed on the input raster.");
}

void RecordNoiseRemoval(Binding& binding, const Input& image) {
  binding.DefineKeyProperty(noiseKey, true);
  binding.DefineProcessingHistory(image, noiseStep, MakePropertySet());
}

}  // namespace tovi
