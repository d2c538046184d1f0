// Settings that most functions over elevations have.
#pragma once

#include "platform/runtime/Unknown.h"
#include "platform/runtime/Variant.h"

namespace tovi {

struct ISlopeScalingArguments : Interface<> {
  static constexpr GUID iid = "B2A1643A-41CD-4B9D-A568-6CA85B7E7031"_guid;
  virtual HRESULT get_PSPower(double* out) = 0;
  virtual HRESULT put_PSPower(double value) = 0;
  virtual HRESULT get_PSZFactor(double* out) = 0;
  virtual HRESULT put_PSZFactor(double value) = 0;
  virtual HRESULT get_SlopeType(std::int32_t* out) = 0;
  virtual HRESULT put_SlopeType(std::int32_t type) = 0;
  // Smooth interpolation, so that the edges of coarse source cells leave no pattern.
  virtual HRESULT get_RemoveEdgeEffect(VARIANT_BOOL* out) = 0;
  virtual HRESULT put_RemoveEdgeEffect(VARIANT_BOOL value) = 0;
};

}  // namespace tovi
