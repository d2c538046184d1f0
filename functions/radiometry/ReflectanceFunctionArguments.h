// Arguments of the apparent reflectance function. If one is missing, the image's metadata are used. Bind writes the
// values that it has used into the arguments, so that these are complete when they are saved.
#pragma once

#include "platform/toolkit/arguments/TypedArguments.h"

namespace tovi {

inline constexpr std::int32_t chosenByPixelType = std::numeric_limits<std::int32_t>::max();

struct IReflectanceFunctionArguments : ArgumentsInterface {
  static constexpr GUID iid = "A8E7E036-D6F4-48C1-A201-487F3EC757AC"_guid;
  ARGUMENT(
      IUnknown*, Raster,
      .help = u"A satellite image. Its calibration is read from the product's metadata files, unless arguments set it.")
  ARGUMENT(IDoubleArray*, RadianceGainValues, .need = Need::Depends,
           .help = u"One number, or one per band: radiance is value × gain + bias. Others are from the metadata.")
  ARGUMENT(IDoubleArray*, RadianceBiasValues,
           .help = u"One number, or one per band: radiance is value × gain + bias. Others are from the metadata, or 0.")
  ARGUMENT(double, SunElevation, .fallback = std::numeric_limits<double>::max(), .need = Need::Depends,
           .help = u"The elevation of the sun in degrees. Default, also for 0: from the metadata.")
  ARGUMENT(bool, Albedo,
           .help =
               u"Whether the output has reflectances, mostly from 0 to 1. Otherwise, it has whole numbers (see "
               u"ScaleFactor), except for Sentinel-2.")
};
// Adds no members, but hosts may ask for either identifier.
struct IReflectanceFunctionArguments2 : Interface<IReflectanceFunctionArguments> {
  static constexpr GUID iid = "B94271DA-7FEE-4AA7-B695-44A77382C093"_guid;
};
struct IReflectanceFunctionArgumentsImpl : ArgumentsInterface {
  static constexpr GUID iid = "7952C695-FC65-407D-A9A4-5799A0EFB785"_guid;
  ARGUMENT_WITHOUT_ACCESSORS(
      IDoubleArray*, ReflectanceGainValues, .need = Need::Depends,
      .help =
          u"One number, or one per band: reflectance without sun correction is value × gain + bias. Others are from "
          u"the metadata.")
  ARGUMENT_WITHOUT_ACCESSORS(
      IDoubleArray*, ReflectanceBiasValues,
      .help =
          u"One number, or one per band: reflectance without sun correction is value × gain + bias. Others are from "
          u"the metadata, or 0.")
  ARGUMENT_SETTER_FIRST(std::int32_t, ScaleFactor, .fallback = chosenByPixelType,
                        .help =
                            u"The factor for reflectances that are stored as whole numbers. Default: 255 for 8-bit "
                            u"pixels, otherwise 50000.")
  ARGUMENT_SETTER_FIRST(std::int32_t, Offset, .fallback = chosenByPixelType, .onlyWith = {u"ScaleFactor"},
                        .help =
                            u"The offset that is added after ScaleFactor. Default: 0 if ScaleFactor is given or pixels "
                            u"have 8 bits, otherwise 5000.")
  // BOA: bottom of atmosphere.
  ARGUMENT_WITHOUT_ACCESSORS(
      ILongArray*, BOA_Add_OffsetValues, .acceptsCatalogFields = false, .numbersPerBand = 1,
      .help =
          u"For Sentinel-2, a number per band that is added to the values. The metadata of the image have priority.")
  ARGUMENT_WITHOUT_ACCESSORS(
      IDoubleArray*, BOA_QuantificationValues, .acceptsCatalogFields = false, .numbersPerBand = 1,
      .help =
          u"For Sentinel-2, a number per band that divides the values, usually 10000. The metadata of the "
          u"image have priority.")
};

class ReflectanceFunctionArguments final
    : public FunctionArguments<IReflectanceFunctionArguments2, IReflectanceFunctionArgumentsImpl> {
 public:
  using FunctionArguments::FunctionArguments;

  // Sets an argument to the value that Bind has found in the metadata.
  void Complete(const ArgumentRow& argument, const Variant& value) {
    Variant given;
    GetValue(argument.name, &given);
    if (Succeeded(PutValue(argument.name, value))) m_completions.push_back({argument.name, std::move(given), value});
  }
  // Removes the values from the metadata again, because the next image has its own. Arguments that were changed since
  // Bind keep their new value.
  void RemoveCompletions() {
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
