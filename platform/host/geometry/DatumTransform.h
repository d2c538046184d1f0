// Prepares the transformation between two references, before many shapes are projected.
#pragma once

#include "platform/host/geometry/SpatialReference.h"

namespace tovi {

struct IDatumTransformHelper : Interface<> {
  static constexpr GUID iid = "1E0BD206-6370-4A39-B79A-CAE98F94640B"_guid;
  virtual HRESULT Init(IUnknown* transformation, ISpatialReference* geographic) = 0;  // stored for the host
  // S_OK if a reference is missing. E_FAIL if there is no transformation, but callers may continue.
  virtual HRESULT Prepare(ISpatialReference* from, ISpatialReference* to, std::int32_t reserved) = 0;
  virtual HRESULT get_Transformation(IUnknown** out) = 0;
};
inline constexpr GUID CLSID_DatumTransformHelper = "212F1227-8E51-4545-A7B9-18C5C1531E63"_guid;

}  // namespace tovi
