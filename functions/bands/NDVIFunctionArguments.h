// Arguments of the NDVI function.
#pragma once

#include "functions/bands/BandChoices.h"

namespace tovi {

struct INDVIFunctionArguments : ArgumentsInterface {
  static constexpr GUID iid = "B8C15BA4-ED8C-4E85-9166-F4F149CC3170"_guid;
  ARGUMENT(IUnknown*, Raster)
  ARGUMENT(std::int32_t, VisibleBandID, .fallback = noBand)  // from 0
  ARGUMENT(std::int32_t, InfraredBandID, .fallback = noBand)
};

// Names and wavelengths count only in pairs, and then before the indices.
struct INDVIFunctionArguments2 : Interface<INDVIFunctionArguments> {
  static constexpr GUID iid = "191462D1-D3F7-460C-9508-A5E1268E3D5F"_guid;
  ARGUMENT(toviMissingBandAction, MissingBandAction, .choices = missingBandActions)
  ARGUMENT(double, WavelengthMatchTolerance, .fallback = usualWavelengthTolerance)
  ARGUMENT(String, VisibleBandName)
  ARGUMENT(String, InfraredBandName)
  ARGUMENT(double, VisibleBandWavelength, .fallback = -1)
  ARGUMENT(double, InfraredBandWavelength, .fallback = -1)
};

struct INDVIFunctionArguments3 : Interface<INDVIFunctionArguments2> {
  static constexpr GUID iid = "FDAF4A17-AC0A-4CC7-9E95-EE022FC0D928"_guid;
  ARGUMENT(bool, ScientificOutput, .putsShort = true)  // the index itself, in place of bytes from 0 to 200
};

}  // namespace tovi
