// The names of what becomes of pixels that several rasters have.
#pragma once

#include "platform/pelmora/arguments/TypedArguments.h"
#include "platform/pelmora/binding/Promise.h"
#include "platform/pelmora/catalogs/Composition.h"

namespace tovi {

inline constexpr Choice mosaicOperators[] = {
    {u"First", rstMosaicFirst}, {u"Last", rstMosaicLast},   {u"Min", rstMosaicMin}, {u"Max", rstMosaicMax},
    {u"Mean", rstMosaicMean},   {u"Blend", rstMosaicBlend}, {u"Sum", rstMosaicSum},
};
inline constexpr const char16_t* helpOfMosaicOperators =
    u"What a pixel gets where rasters overlap: the value of the first or the last one, the smallest, largest or mean "
    u"value, the sum, or a blend, where the first one lies on top and fades towards its edges.";

// The one that an argument chooses; rstMosaicUnknown where that names none.
inline rstMosaicOperatorType OperatorOf(const BasicFunctionArguments& arguments,
                                        const Argument<rstMosaicOperatorType>& argument) {
  const rstMosaicOperatorType type = argument(arguments);
  const bool isKnown = argument.Value(arguments).vt != VT_BSTR && type >= rstMosaicFirst && type <= rstMosaicSum;
  return isKnown ? type : rstMosaicUnknown;
}

// What the numbers of a mosaic are.
constexpr Numbers NumbersOf(rstMosaicOperatorType type) {
  return type == rstMosaicSum                              ? Numbers::Measured
         : type == rstMosaicMean || type == rstMosaicBlend ? Numbers::Mixed
                                                           : Numbers::Some;
}
// With bands of these kinds: a blend mixes no codes.
inline Numbers NumbersOf(rstMosaicOperatorType type, const std::vector<NumberKind>& kinds) {
  const bool keepsCodes = type == rstMosaicBlend && std::ranges::find(kinds, NumberKind::Codes) != kinds.end();
  return keepsCodes ? Numbers::Some : NumbersOf(type);
}

// Whether only one raster is seen where several lie.
constexpr bool HidesOthers(rstMosaicOperatorType type) {
  return type == rstMosaicFirst || type == rstMosaicLast || type == rstMosaicBlend;
}

// Rasters that share their cells are joined on these, whatever cells a reader has, unless footprints cut through them.
constexpr Judges JudgesOf(rstMosaicOperatorType type, bool shareCells) {
  const bool isExtreme = type == rstMosaicMin || type == rstMosaicMax;
  return isExtreme ? Judges::Results : shareCells ? Judges::Joins : Judges::Nothing;
}

}  // namespace tovi
