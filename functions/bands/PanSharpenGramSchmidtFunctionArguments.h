// Arguments of the Gram-Schmidt pan-sharpening function.
#pragma once

#include "platform/pelmora/arguments/TypedArguments.h"

namespace tovi {

// Carries the inputs of Gram-Schmidt pan-sharpening: two images and an optional list of weights.
// The images are plain IUnknown pointers, so the type alone does not show whether an object is a
// raster.
struct IPanSharpenGramSchmidtFunctionArguments : ArgumentsInterface {
  static constexpr GUID iid = "88BCA949-23FB-432C-9375-F35C75EDC335"_guid;
  ARGUMENT(IUnknown*, MSImage,
           .help = u"The image with the colours, of three or four bands: red, green, blue and near infrared.")
  ARGUMENT(IUnknown*, PanImage, .help = u"The sharper image, of one band, whose cells the output gets.")
  ARGUMENT(IDoubleArray*, Weights,
           .help = u"The share of each colour band in the sharper one; without them they are estimated.")
};

}  // namespace tovi
