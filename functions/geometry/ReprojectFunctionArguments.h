// Arguments of the reproject function.
#pragma once

#include "platform/host/geometry/JsonGeometry.h"
#include "platform/pelmora/arguments/TypedArguments.h"

namespace tovi {

struct IReprojectFunctionArguments : ArgumentsInterface {
  static constexpr GUID iid = "13B37F70-95D1-4ADD-93B8-D4CA83B0AF66"_guid;
  ARGUMENT(IUnknown*, Raster, .resolves = false)
  ARGUMENT(IUnknown*, SpatialReference, .kind = ArgumentKind::SpatialReference, .resolves = false, .need = Need::Always,
           .help = u"Coordinate system into which the raster is projected.")
  ARGUMENT(double, XCellsize, .low = 0,
           .help =
               u"Width of the output's cells in units of its coordinate system; 0 stands for their height, and where "
               u"both are 0 they follow from the raster's cells.")
  ARGUMENT(double, YCellsize, .low = 0,
           .help =
               u"Height of the output's cells in units of its coordinate system; 0 stands for their width, and where "
               u"both are 0 they follow from the raster's cells.")
  ARGUMENT(double, XOrigin, .onlyWith = {u"YOrigin"},
           .help = u"X coordinate of a point at which corners of the output's cells lie.")
  ARGUMENT(double, YOrigin, .onlyWith = {u"XOrigin"},
           .help = u"Y coordinate of a point at which corners of the output's cells lie.")
  ARGUMENT_ROW(
      bool, VCS, .resolves = false,
      .help = u"Treats the values as heights, and converts them into the vertical coordinate system of the output too.")
};

class ReprojectFunctionArguments final : public FunctionArguments<IReprojectFunctionArguments> {
 public:
  using FunctionArguments::FunctionArguments;

  // JSON that describes a reference comes out as that reference, anything else as it is.
  HRESULT get_SpatialReference(IUnknown** out) override {
    if (!out) return E_POINTER;
    return Guard([&] {
      const Variant value = SpatialReference.Value(*this);
      const auto json = ObjectOf<IJSONObject>(value);
      const ComPtr<IUnknown> parsed = json ? ParseSpatialReference(json).Query<IUnknown>() : nullptr;
      return HandOut(parsed ? parsed : ObjectOf<IUnknown>(value), out);
    });
  }
};

}  // namespace tovi
