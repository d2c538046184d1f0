// A function object that has no raster info before it is bound.
#pragma once

#include "platform/toolkit/binding/RasterFunction.h"

namespace tovi {

template <class Object>
class InfoOnlyIfBound : public Object {
 public:
  using Object::Object;

  HRESULT get_RasterInfo(IRasterInfo3** out) override {
    return this->Bound() ? Object::get_RasterInfo(out) : SetOut(nullptr, out, S_FALSE);
  }
};

}  // namespace tovi
