// An image with the model of the camera that took it.
#pragma once

#include "functions/radiometry/RadiometricModels.h"

namespace tovi {

struct CameraImage {
  Input input;
  ComPtr<IPropertySet> properties;  // what the camera wrote into the file; null when that is nothing
  std::unique_ptr<RadiometricModel> model;

  // Of a thermal picture it opens the sensor's counts.
  HRESULT Open(const Binding& binding, const char16_t* argument);
  // Refuses an image on the map when the model's quantity depends on the place on the sensor.
  HRESULT CheckPlace(const Binding& binding) const;
  // The output has the quantity that the model is set to; the host learns which ones there are.
  HRESULT Describe(Binding& binding);
  HRESULT Read(const Request& request, PixelBlock& out) const;
};

}  // namespace tovi
