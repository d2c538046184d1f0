// An image with the model of the camera that took it.
#pragma once

#include "functions/radiometry/RadiometricModels.h"

namespace tovi {

struct CameraImage {
  Input input;
  ComPtr<IPropertySet> properties;  // metadata that the camera wrote into the file; null if there is none
  std::unique_ptr<RadiometricModel> model;

  // Opens the image and its metadata. For a thermal JPEG file, the pixels are the sensor's raw values.
  HRESULT Open(const Binding& binding, const char16_t* argument);
  // Refuses an image that is placed on the map if the model needs the positions of pixels on the sensor.
  HRESULT CheckSensorPosition(const Binding& binding) const;
  // The output has the quantity that the model is set to. Also reports the supported quantities to the host.
  HRESULT Describe(Binding& binding);
  HRESULT Read(const Request& request, PixelBlock& out) const;
};

}  // namespace tovi
