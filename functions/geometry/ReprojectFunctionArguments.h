// Arguments of the reproject function.
#pragma once

#include "platform/host/geometry/JsonGeometry.h"
#include "platform/pelmora/function/TypedArguments.h"

namespace tovi {

struct IReprojectFunctionArguments : ArgumentsInterface {
  static constexpr GUID iid = "13B37F70-95D1-4ADD-93B8-D4CA83B0AF66"_guid;
  ARGUMENT(IUnknown*, Raster, .resolves = false)
  ARGUMENT(IUnknown*, SpatialReference, .kind = ArgumentKind::SpatialReference, .resolves = false)
  // In the output's units. Unless both are positive, both are derived from the input's.
  ARGUMENT(double, XCellsize, .low = 0)
  ARGUMENT(double, YCellsize, .low = 0)
  // A corner of some cell of the output. One alone does not count.
  ARGUMENT(double, XOrigin)
  ARGUMENT(double, YOrigin)
  ARGUMENT_ROW(bool, VCS, .resolves = false)  // the values are heights, and go into the output's vertical system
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
