// Arguments of the apparent reflectance function. If one is missing, the image's metadata are used. Bind writes the
// values that it has used into the arguments, so that these are complete when they are saved.
#pragma once

#include "platform/pelmora/arguments/TypedArguments.h"

namespace tovi {

inline constexpr std::int32_t chosenByPixelType = std::numeric_limits<std::int32_t>::max();

struct IReflectanceFunctionArguments : ArgumentsInterface {
  static constexpr GUID iid = "A8E7E036-D6F4-48C1-A201-487F3EC757AC"_guid;
  ARGUMENT(IUnknown*, Raster,
           .help = u"A satellite image. Its product's documents tell how it is calibrated, unless arguments do.")
  ARGUMENT(IDoubleArray*, RadianceGainValues, .need = Need::Depends, .forEachBand = 1,
           .help = u"A number for each band: radiance is value × gain + bias; missing: as the image's metadata say.")
  ARGUMENT(
      IDoubleArray*, RadianceBiasValues, .forEachBand = 1,
      .help = u"A number for each band: radiance is value × gain + bias; missing: as the image's metadata say, or 0.")
  ARGUMENT(double, SunElevation, .fallback = std::numeric_limits<double>::max(), .need = Need::Depends,
           .help = u"Height of the sun above the horizon in degrees; missing or 0: as the image's metadata say.")
  ARGUMENT(
      bool, Albedo,
      .help = u"Gives reflectances, mostly from 0 to 1; false: whole numbers (ScaleFactor), but not of Sentinel-2.")
};
struct IReflectanceFunctionArguments2 : Interface<IReflectanceFunctionArguments> {
  static constexpr GUID iid = "B94271DA-7FEE-4AA7-B695-44A77382C093"_guid;
};
struct IReflectanceFunctionArgumentsImpl : ArgumentsInterface {
  static constexpr GUID iid = "7952C695-FC65-407D-A9A4-5799A0EFB785"_guid;
  ARGUMENT_ROW(IDoubleArray*, ReflectanceGainValues, .need = Need::Depends, .forEachBand = 1,
               .help =
                   u"A number for each band: reflectance with the sun overhead is value × gain + bias; missing: as the "
                   u"image's metadata say.")
  ARGUMENT_ROW(IDoubleArray*, ReflectanceBiasValues, .forEachBand = 1,
               .help =
                   u"A number for each band: reflectance with the sun overhead is value × gain + bias; missing: as the "
                   u"image's metadata say, or 0.")
  ARGUMENT_PUT_FIRST(
      std::int32_t, ScaleFactor, .fallback = chosenByPixelType,
      .help =
          u"Multiplies reflectances that are stored as whole numbers; missing: 255 in pixels of 8 bits, else 50000.")
  ARGUMENT_PUT_FIRST(std::int32_t, Offset, .fallback = chosenByPixelType, .onlyWith = {u"ScaleFactor"},
                     .help =
                         u"Added to reflectances after ScaleFactor, and 0 when only that is given; without ScaleFactor "
                         u"it is 0 in pixels of 8 bits, else 5000.")
  ARGUMENT_ROW(ILongArray*, BOA_Add_OffsetValues, .resolves = false, .forEachBand = 1,
               .help =
                   u"Only for Sentinel-2, a number for each band: it is added to the values. What the image itself "
                   u"says counts more.")
  ARGUMENT_ROW(IDoubleArray*, BOA_QuantificationValues, .resolves = false, .forEachBand = 1,
               .help =
                   u"Only for Sentinel-2, a number for each band by which the values are divided, usually 10000. What "
                   u"the image itself says counts more.")
};

class ReflectanceFunctionArguments final
    : public FunctionArguments<IReflectanceFunctionArguments2, IReflectanceFunctionArgumentsImpl> {
 public:
  using FunctionArguments::FunctionArguments;

  void Complete(const ArgumentRow& argument, const Variant& value) {
    Variant given;
    GetValue(argument.name, &given);
    if (Succeeded(PutValue(argument.name, value))) m_completions.push_back({argument.name, std::move(given), value});
  }
  // Restores the given arguments, because the next image has its own metadata. Arguments that were changed since Bind
  // keep their new value.
  void TakeBackCompletions() {
    for (const auto& [name, given, completed] : std::exchange(m_completions, {})) {
      Variant value;
      GetValue(name, &value);
      if (!tovi::IsEqual(value, completed)) continue;
      if (IsEmpty(given)) Remove(name);
      else PutValue(name, given);
    }
  }

 private:
  struct Completion {
    const char16_t* name;
    Variant given, completed;
  };
  std::vector<Completion> m_completions;
};

}  // namespace tovi
