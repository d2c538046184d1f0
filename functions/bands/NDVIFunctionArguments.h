// Arguments of the NDVI function.
#pragma once

#include "functions/bands/BandChoices.h"

namespace tovi {

// Describes the inputs of an NDVI calculation as three interfaces, each built on the one before.
// The first has the image and the two band numbers, the second adds other ways to find the bands
// and the action for a missing one, and the third chooses the form of the output. A band can thus
// be given by number, name or wavelength, and noBand stands for a number that was not given.
struct INDVIFunctionArguments : ArgumentsInterface {
  static constexpr GUID iid = "B8C15BA4-ED8C-4E85-9166-F4F149CC3170"_guid;
  ARGUMENT(IUnknown*, Raster, .help = u"An image with a red and a near infrared band.")
  ARGUMENT(std::int32_t, VisibleBandID, .fallback = noBand, .helpOmitsDefault = true,
           .help =
               u"The red band, counted from 0. Default: the band is found by its name or wavelength, or assumed with a "
               u"warning.")
  ARGUMENT(std::int32_t, InfraredBandID, .fallback = noBand, .helpOmitsDefault = true,
           .help =
               u"The near infrared band, counted from 0. Default: the band is found by its name or wavelength, or "
               u"assumed with a warning.")
};

// Names and wavelengths come in pairs: .onlyWith ties the red value to the near infrared one in
// both directions, so a change to one entry needs the same change in its partner. A wavelength of
// -1 stands for none given.
struct INDVIFunctionArguments2 : Interface<INDVIFunctionArguments> {
  static constexpr GUID iid = "191462D1-D3F7-460C-9508-A5E1268E3D5F"_guid;
  ARGUMENT(toviMissingBandAction, MissingBandAction, .choices = missingBandActions,
           .help = u"What happens if a band does not exist: the function selects the nearest band, or fails.")
  ARGUMENT(double, WavelengthMatchTolerance, .fallback = usualWavelengthTolerance,
           .help = u"The largest allowed difference from a band's wavelength, in nanometres.")
  ARGUMENT(String, VisibleBandName, .onlyWith = {u"InfraredBandName"},
           .help = u"The name of the red band, instead of VisibleBandID.")
  ARGUMENT(String, InfraredBandName, .onlyWith = {u"VisibleBandName"}, .help = u"The name of the near infrared band.")
  ARGUMENT(double, VisibleBandWavelength, .fallback = -1, .helpOmitsDefault = true,
           .onlyWith = {u"InfraredBandWavelength"},
           .help = u"The wavelength of the red band, in nanometres, instead of VisibleBandID.")
  ARGUMENT(double, InfraredBandWavelength, .fallback = -1, .helpOmitsDefault = true,
           .onlyWith = {u"VisibleBandWavelength"}, .help = u"The wavelength of the near infrared band, in nanometres.")
};

// Has its own iid, so the members behind the first two ids stay as they are for callers that ask
// for those.
struct INDVIFunctionArguments3 : Interface<INDVIFunctionArguments2> {
  static constexpr GUID iid = "FDAF4A17-AC0A-4CC7-9E95-EE022FC0D928"_guid;
  ARGUMENT(bool, ScientificOutput, .storesBooleanAsShort = true,
           .help =
               u"Whether the output has the NDVI from -1 to 1. Otherwise, it has whole numbers from 0 to 200; 100 is "
               u"an NDVI of 0.")
};

}  // namespace tovi
