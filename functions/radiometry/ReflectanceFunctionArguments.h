// Arguments of the apparent reflectance function. What is missing here, the image's own metadata tell; Bind completes
// them with what it has used, so that saved arguments hold everything.
#pragma once

#include <limits>

#include "platform/pelmora/function/TypedArguments.h"

namespace tovi {

inline constexpr std::int32_t chosenByPixelType = std::numeric_limits<std::int32_t>::max();

struct IReflectanceFunctionArguments : ArgumentsInterface {
  static constexpr GUID iid = "A8E7E036-D6F4-48C1-A201-487F3EC757AC"_guid;
  ARGUMENT(IUnknown*, Raster)
  ARGUMENT(IDoubleArray*, RadianceGainValues)  // these have one number for each band
  ARGUMENT(IDoubleArray*, RadianceBiasValues)
  ARGUMENT(double, SunElevation, .fallback = std::numeric_limits<double>::max())  // in degrees
  ARGUMENT(bool, Albedo)  // reflectances as they are, in place of whole numbers
};
struct IReflectanceFunctionArguments2 : Interface<IReflectanceFunctionArguments> {
  static constexpr GUID iid = "B94271DA-7FEE-4AA7-B695-44A77382C093"_guid;
};
struct IReflectanceFunctionArgumentsImpl : ArgumentsInterface {
  static constexpr GUID iid = "7952C695-FC65-407D-A9A4-5799A0EFB785"_guid;
  ARGUMENT_ROW(IDoubleArray*, ReflectanceGainValues)
  ARGUMENT_ROW(IDoubleArray*, ReflectanceBiasValues)
  ARGUMENT_PUT_FIRST(std::int32_t, ScaleFactor, .fallback = chosenByPixelType)
  ARGUMENT_PUT_FIRST(std::int32_t, Offset, .fallback = chosenByPixelType)
  ARGUMENT_ROW(ILongArray*, BOA_Add_OffsetValues, .resolves = false, .inJson = false)
  ARGUMENT_ROW(IDoubleArray*, BOA_QuantificationValues, .resolves = false, .inJson = false)
};

class ReflectanceFunctionArguments final
    : public FunctionArguments<IReflectanceFunctionArguments2, IReflectanceFunctionArgumentsImpl> {
 public:
  using FunctionArguments::FunctionArguments;

  void Complete(const ArgumentRow& argument, const Variant& value);
  // The next image has metadata of its own: what was given stands again, but for arguments that were changed since.
  void TakeBackCompletions();

 private:
  struct Completion {
    const char16_t* name;
    Variant given, completed;
  };
  std::vector<Completion> m_completions;
};

}  // namespace tovi
