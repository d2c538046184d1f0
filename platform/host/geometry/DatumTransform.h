// The way between two references, prepared before many shapes take it.
#pragma once

#include "platform/host/geometry/SpatialReference.h"

namespace tovi {

struct IDatumTransformHelper : Interface<> {
  static constexpr GUID iid = "1E0BD206-6370-4A39-B79A-CAE98F94640B"_guid;
  virtual HRESULT Init(IUnknown* transformation, ISpatialReference* geographic) = 0;  // kept for the host
  // S_OK for missing references, E_FAIL when there is no way; the work can go on then.
  virtual HRESULT Prepare(ISpatialReference* from, ISpatialReference* to, std::int32_t reserved) = 0;
  virtual HRESULT get_Transformation(IUnknown** out) = 0;
};
inline constexpr GUID CLSID_DatumTransformHelper = "212F1227-8E51-4545-A7B9-18C5C1531E63"_guid;

}  // namespace tovi
