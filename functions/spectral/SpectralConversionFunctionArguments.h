// Arguments of the spectral conversion function.
#pragma once

#include "platform/pelmora/arguments/TypedArguments.h"

namespace tovi {

// Declares the raster and the weights for converting its bands and, in a second interface built on
// the first, a flag for the names of output bands. With 3 bands the matrix has 9 weights, of which
// numbers 4 to 6 make the second output band.
struct ISpectralConversionFunctionArguments : ArgumentsInterface {
  static constexpr GUID iid = "28B79FD7-9AB2-45C5-97D5-02E2A1EED116"_guid;
  ARGUMENT(IUnknown*, Raster)
  ARGUMENT(IDoubleArray*, ConversionMatrix, .need = Need::Always,
           .help =
               u"Row by row, the weights with which the bands of the raster make each band of the output; there are as "
               u"many rows as bands.")
};
// The flag has an interface and id of its own, so the members behind the first id stay as they
// are.
struct ISpectralConversionFunctionArguments2 : Interface<ISpectralConversionFunctionArguments> {
  static constexpr GUID iid = "071550CE-88C6-4510-86F2-B074139DECC1"_guid;
  ARGUMENT(bool, IsPseudoColorOutput, .resolves = false, .whenAbsent = S_OK,
           .help = u"Names up to three bands of the output as pseudo red, green and blue.")
};

}  // namespace tovi
