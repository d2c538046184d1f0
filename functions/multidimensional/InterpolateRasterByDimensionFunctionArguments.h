// Arguments of the function that interpolates between slices.
#pragma once

#include "platform/host/multidimensional/MultidimensionalDefinition.h"
#include "platform/pelmora/arguments/TypedArguments.h"

namespace tovi {

enum toviSliceInterpolation : std::int32_t { toviSliceLinear = 0, toviSliceNearest = 1 };
// As an inline variable, the table is a single object shared by all files that include this
// header.
inline constexpr Choice sliceInterpolations[] = {{u"Linear", toviSliceLinear}, {u"Nearest", toviSliceNearest}};

// The accessors of DimensionDefinition are declared apart from its row because their types differ:
// the row holds a Variant, the getter hands out a definition, and the setter takes any object, so
// that JSON can be put as well.
struct IInterpolateRasterByDimensionFunctionArguments : ArgumentsInterface {
  static constexpr GUID iid = "3618976A-F0B9-4BE5-9DE6-321EAD6055CC"_guid;
  ARGUMENT(IUnknown*, Raster, .help = u"A raster with slices, like a netCDF file with a time or a depth.")
  // A definition, its text or its JSON.
  ARGUMENT_ROW(Variant, DimensionDefinition, .kind = ArgumentKind::Text, .resolves = false,
               .form = uR"([{"dimension": "StdTime", "values": ["2000-01-01"]}])",
               .help =
                   u"The slices of the output; values that the raster does not have are interpolated, and those beyond "
                   u"its slices have no pixels.")
  virtual HRESULT get_DimensionDefinition(IMultidimensionalDefinition** out) = 0;  // S_FALSE and null for a text
  ARGUMENT_PUT(IUnknown*, put_DimensionDefinition, DimensionDefinition)
  ARGUMENT(toviSliceInterpolation, InterpolationMethod, .choices = sliceInterpolations, .putsAny = true,
           .resolves = false, .whenAbsent = S_OK,
           .help = u"Linear computes a value between the slices on both sides, Nearest takes the closer slice.")
  ARGUMENT(bool, IgnoreNoData, .resolves = false, .whenAbsent = S_OK,
           .help = u"Where only one of two slices has a value, takes that one; otherwise the pixel becomes NoData.")
};

class InterpolateRasterByDimensionFunctionArguments final
    : public FunctionArguments<IInterpolateRasterByDimensionFunctionArguments> {
 public:
  using FunctionArguments::FunctionArguments;

  // S_FALSE is a success code, so a caller has to test the pointer as well as the result before
  // using it. A text remains available through the row itself.
  HRESULT get_DimensionDefinition(IMultidimensionalDefinition** out) override {
    return GuardOut(out, [&]() -> HRESULT {
      // Reads the raw value, which may be a text, and asks for the definition's interface; a value
      // without it is reported as S_FALSE, not as a failure.
      const auto definition = ObjectOf<IMultidimensionalDefinition>(DimensionDefinition(*this));
      return definition ? HandOut(definition, out) : S_FALSE;
    });
  }
};

}  // namespace tovi
