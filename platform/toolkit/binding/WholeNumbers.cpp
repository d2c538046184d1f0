#include "platform/toolkit/binding/WholeNumbers.h"

#include "platform/host/rasters/HostOptions.h"
#include "platform/toolkit/binding/Binding.h"

namespace tovi {

// Returns a sentence that tells users how to request another type.
static String WiderType(const char16_t* type, const char16_t* lostParts) {
  return FormatString(u"--type %s keeps %s, or in JSON \"outputPixelType\": \"%s\".", type, lostParts, type);
}

void WarnOfLostFractions(const BoundArguments& binding, TextView advice) {
  if (HostOptions::Include(HostOptions::SavesChains)) return;
  binding.Warn(u"Results are rounded to whole numbers. " +
               (advice.empty() ? WiderType(u"F32", u"their fractions") : String(advice)));
}

// Returns the smallest of the usual types that holds integers in this range.
static rstPixelType TypeOfWholeNumbers(PixelRange range) {
  for (const rstPixelType type : {rstU8, rstS16, rstS32})
    if (const PixelRange held = QueryMinMax(type); Union(range, held) == held) return type;
  return rstF64;
}

// There is no warning if the host has requested an integer type.
void WarnOfClippedResults(const Binding& binding, PixelRange results) {
  const rstPixelType type = binding.PixelTypeBeforeWidening();
  const PixelRange held = QueryMinMax(type);
  if (!IsInteger(type) || IsInteger(binding.RequestedType())) return;
  if (results.low >= held.low && results.high <= held.high) return;
  const String limits = results.low >= held.low     ? FormatString(u"above %.0f", held.high)
                        : results.high <= held.high ? FormatString(u"below %.0f", held.low)
                                                    : FormatString(u"below %.0f and above %.0f", held.low, held.high);
  const rstPixelType wider = TypeOfWholeNumbers(results);
  if (binding.RequestWiderType(wider, TypeLimitation::Range)) return;
  if (HostOptions::Include(HostOptions::SavesChains)) return;
  binding.Warn(FormatString(u"Results %s do not fit the pixel type. ", limits) +
               WiderType(PixelTypeName(std::max(wider, rstS16)), u"them"));
}

PixelRange RangeOfSums(std::span<const double> weights, rstPixelType pixels) {
  constexpr double rounding = 0.5;  // weights that together are 1 may add up to a little more
  const PixelRange held = QueryMinMax(pixels);
  PixelRange sums{rounding, -rounding};
  for (const double weight : weights) {
    sums.low += std::min(weight * held.low, weight * held.high);
    sums.high += std::max(weight * held.low, weight * held.high);
  }
  return sums;
}

void WarnOfLimitedSums(const Binding& binding, rstPixelType ofInputs, std::size_t count) {
  WarnOfClippedResults(binding, {0, static_cast<double>(count) * QueryMinMax(ofInputs).high});
}

}  // namespace tovi
