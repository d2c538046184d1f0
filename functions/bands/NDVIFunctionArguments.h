// Arguments of the NDVI function.
#pragma once

#include "functions/bands/BandChoices.h"

namespace tovi {

struct INDVIFunctionArguments : ArgumentsInterface {
  static constexpr GUID iid = "B8C15BA4-ED8C-4E85-9166-F4F149CC3170"_guid;
  ARGUMENT(IUnknown*, Raster, .help = u"An image with a band of red light and one of near infrared.")
  ARGUMENT(std::int32_t, VisibleBandID, .fallback = noBand, .isUnset = true,
           .help =
               u"The band of red light, counted from 0; without it the band is found by its name or wavelength, or is "
               u"the usual one.")
  ARGUMENT(std::int32_t, InfraredBandID, .fallback = noBand, .isUnset = true,
           .help =
               u"The band of near infrared light, counted from 0; without it the band is found by its name or "
               u"wavelength, or is the usual one.")
};

struct INDVIFunctionArguments2 : Interface<INDVIFunctionArguments> {
  static constexpr GUID iid = "191462D1-D3F7-460C-9508-A5E1268E3D5F"_guid;
  ARGUMENT(toviMissingBandAction, MissingBandAction, .choices = missingBandActions,
           .help = u"What happens when a band is not there: the function takes the nearest one, or refuses to work.")
  ARGUMENT(double, WavelengthMatchTolerance, .fallback = usualWavelengthTolerance,
           .help = u"How far a band's wavelength may lie from a wanted one, in nanometres.")
  ARGUMENT(String, VisibleBandName, .onlyWith = {u"InfraredBandName"},
           .help = u"The name of the band of red light; it counts before the numbers.")
  ARGUMENT(String, InfraredBandName, .onlyWith = {u"VisibleBandName"},
           .help = u"The name of the band of near infrared light.")
  ARGUMENT(double, VisibleBandWavelength, .fallback = -1, .isUnset = true, .onlyWith = {u"InfraredBandWavelength"},
           .help = u"The wavelength of red light, in nanometres; it counts before the numbers.")
  ARGUMENT(double, InfraredBandWavelength, .fallback = -1, .isUnset = true, .onlyWith = {u"VisibleBandWavelength"},
           .help = u"The wavelength of near infrared light, in nanometres.")
};

struct INDVIFunctionArguments3 : Interface<INDVIFunctionArguments2> {
  static constexpr GUID iid = "FDAF4A17-AC0A-4CC7-9E95-EE022FC0D928"_guid;
  ARGUMENT(bool, ScientificOutput, .putsShort = true,
           .help =
               u"Whether pixels hold the index itself, from -1 to 1. Otherwise they are whole numbers from 0 to 200, "
               u"where 100 stands for 0.")
};

}  // namespace tovi
