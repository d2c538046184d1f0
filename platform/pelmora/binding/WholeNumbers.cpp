#include "platform/pelmora/binding/WholeNumbers.h"

#include "platform/pelmora/binding/Binding.h"

namespace tovi {

String WiderType(const char16_t* type) {
  return FormatString(
      u"--type %s avoids that in the last function, and \"outputPixelType\": \"%s\" beside \"rasterFunction\" in JSON "
      u"in any.",
      type, type);
}

void WarnOfLimitedSums(const Binding& binding, rstPixelType ofInputs) {
  constexpr double many = 1000;
  const rstPixelType type = binding.PixelType();
  if (!IsInteger(type) || QueryMinMax(type).high >= many * QueryMinMax(ofInputs).high) return;
  binding.Warn(FormatString(u"Sums are cut off at %.0f, the largest number of the pixel type %s. ",
                            QueryMinMax(type).high, PixelTypeName(type)) +
               WiderType(type <= rstS16 ? u"S32" : u"F64"));
}

}  // namespace tovi
