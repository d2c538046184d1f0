/*
 * Opens a camera's image, describes the output according to its radiometric model and calibrates
 * the pixels run by run. Open fills the input and the properties but not `model`. The caller must
 * set that before it calls the other methods, which use it without a check.
 */
#include "functions/radiometry/CameraImage.h"

#include "platform/host/gdal/RasterOpenOptions.h"
#include "platform/host/stored/Cameras.h"
#include "platform/toolkit/binding/SensorImages.h"

namespace tovi {

HRESULT CameraImage::Open(const Binding& binding, const char16_t* argument) {
  RasterOpenOptions options;  // apply to all files that are opened before this function returns
  options.SetOption(u"JPEG_READ_FLIR", u"YES");
  RETURN_IF_FAILED(binding.Open(argument, input));
  if (BasicRasterDataset* const dataset = input.raster->view.Dataset())
    CameraUtil::QueryRadiometricProps(*dataset, properties);
  return S_OK;
}

HRESULT CameraImage::CheckSensorPosition(const Binding& binding) const {
  return model->NeedsSensorPosition() ? RefuseIfOnMap(binding, input) : S_OK;
}

HRESULT CameraImage::Describe(Binding& binding) {
  RETURN_IF_FAILED(CheckSensorPosition(binding));
  // Quantities are bits. If the model is set to one that it does not support, `chosen` is 0 and no
  // unit is stated below.
  const std::int32_t supported = model->GetSupportedQuantityTypes(), chosen = supported & model->GetQuantityType();
  binding.DefineKeyProperty(u"SupportedRadiometricQuantityType", Variant(supported));
  binding.DefineKeyProperty(u"RadiometricQuantityType", Variant(chosen));
  const char16_t* unit = nullptr;
  if (chosen == QuantityTemperature) unit = SymbolOfUnit(model->GetTemperatureUnits());
  if (chosen == QuantityRadiance) unit = u"W m-2 sr-1 nm-1";
  if (unit) binding.State(wholeRaster, &BandFacts::unit, unit);
  const bool isCalibrated = model->GetQuantityType() != QuantityDigitalNumber || model->ReadsTheFileItself();
  return binding.Describe(input, {.values = isCalibrated ? ResultValues::NewQuantity : ResultValues::SameQuantity,
                                  .pixelType = model->GetOutputPixelType(),
                                  .bands = model->ReadsTheFileItself() ? 1 : 0});  // 0: as many as the input has
}

HRESULT CameraImage::Read(const Request& request, PixelBlock& out) const {
  // The lambda returns nothing, so errors of Calibrate are kept here. A later error replaces an
  // earlier one, and either takes precedence over the result of MapRuns.
  std::atomic<HRESULT> failure = S_OK;
  // Such a model takes its values from the file, so one band is enough to supply the runs and
  // their mask.
  const Operand pixels = model->ReadsTheFileItself() ? FirstBandOf(input) : Operand(input);
  const HRESULT result = MapRuns(pixels, request, out, Store::RoundClamp, [&](const Run<double>& run) {
    if (const HRESULT calibrated = model->Calibrate(request, run); Failed(calibrated)) failure = calibrated;
  });
  return Failed(failure) ? failure.load() : result;
}

}  // namespace tovi
