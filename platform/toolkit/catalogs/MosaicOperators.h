// The names of the mosaic operators.
#pragma once

#include "platform/toolkit/arguments/TypedArguments.h"
#include "platform/toolkit/binding/OutputDescription.h"
#include "platform/toolkit/catalogs/Composition.h"

namespace tovi {

inline constexpr Choice mosaicOperators[] = {
    {u"First", rstMosaicFirst}, {u"Last", rstMosaicLast},   {u"Min", rstMosaicMin}, {u"Max", rstMosaicMax},
    {u"Mean", rstMosaicMean},   {u"Blend", rstMosaicBlend}, {u"Sum", rstMosaicSum},
};
inline constexpr const char16_t* helpOfMosaicOperators =
    u"The value where rasters overlap: of the first or last raster, the minimum, maximum, mean or sum, or a blend, in "
    u"which the first raster is on top and fades towards its edges.";

// Returns the operator that an argument selects; rstMosaicUnknown if it is not valid.
inline rstMosaicOperatorType OperatorOf(const BasicFunctionArguments& arguments,
                                        const Argument<rstMosaicOperatorType>& argument) {
  const rstMosaicOperatorType type = argument(arguments);
  const bool isKnown = argument.Value(arguments).vt != VT_BSTR && type >= rstMosaicFirst && type <= rstMosaicSum;
  return isKnown ? type : rstMosaicUnknown;
}

// Returns how the values of a mosaic relate to those of its rasters.
constexpr ResultValues ResultValuesOf(rstMosaicOperatorType type) {
  return type == rstMosaicSum                              ? ResultValues::NewQuantity
         : type == rstMosaicMean || type == rstMosaicBlend ? ResultValues::SameQuantity
                                                           : ResultValues::SomeFromInput;
}
// Also considers the kinds of the bands, because codes are not blended.
inline ResultValues ResultValuesOf(rstMosaicOperatorType type, const std::vector<NumberKind>& kinds) {
  const bool keepsCodes = type == rstMosaicBlend && std::ranges::find(kinds, NumberKind::Codes) != kinds.end();
  return keepsCodes ? ResultValues::SomeFromInput : ResultValuesOf(type);
}

// Rasters with common cells are combined on these, regardless of the reader's cells, unless they are clipped to
// footprints.
constexpr PixelDecision PixelDecisionOf(rstMosaicOperatorType type, bool shareCells) {
  const bool isExtreme = type == rstMosaicMin || type == rstMosaicMax;
  return isExtreme ? PixelDecision::Results : shareCells ? PixelDecision::Joins : PixelDecision::Nothing;
}

}  // namespace tovi
