// Arguments of the band arithmetic function.
#pragma once

#include "functions/bandarithmetic/Indices.h"
#include "platform/pelmora/arguments/TypedArguments.h"

namespace tovi {

// The implementing class overrides a get_ and a put_ function for each of these arguments, so a
// changed name or type must be changed there too. The form of BandIndexes depends on Method: a
// list of numbers or, for UserDefined, a formula. Code that reads the text therefore needs both.
struct IBandArithmeticFunctionArguments : ArgumentsInterface {
  static constexpr GUID iid = "9F61EE8E-8B7F-43ED-B59A-3D866BDF3F10"_guid;
  ARGUMENT(IUnknown*, Raster, .help = u"An image with the bands that the index needs.")
  ARGUMENT(std::int32_t, Method, .fallback = indices::ndvi, .choices = indices::choices, .whenAbsent = S_OK,
           .help =
               u"The index to compute. Beside each stands what BandIndexes must list; NIR is near infrared, SWIR "
               u"short-wave infrared.")
  ARGUMENT(String, BandIndexes, .need = Need::Depends,
           .help =
               u"The bands that the index needs, counted from 1, and then its numbers, like \"4 3 0.5\"; for "
               u"UserDefined an expression like \"(B4 - B3) / (B4 + B3)\". Missing: an index without numbers finds its "
               u"bands itself, in images that tell what these see.")
};

}  // namespace tovi
