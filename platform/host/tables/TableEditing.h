// Information that hosts need before they offer to edit a table. If an answer is false, the result is S_FALSE.
#pragma once

#include "platform/runtime/Variant.h"

namespace tovi {

struct IDatasetEditInfo : Interface<> {
  static constexpr GUID iid = "234C31C1-9740-11D1-89E2-006097AFF44E"_guid;
  virtual HRESULT get_CanEdit(VARIANT_BOOL* out) = 0;
  virtual HRESULT get_CanUndo(VARIANT_BOOL* out) = 0;
  virtual HRESULT get_CanRedo(VARIANT_BOOL* out) = 0;
};

struct IDatasetEdit : Interface<> {
  static constexpr GUID iid = "448C5D21-9746-11D1-89E2-006097AFF44E"_guid;
  virtual HRESULT get_IsBeingEdited(VARIANT_BOOL* out) = 0;
};
// A later interface with the same method.
struct IDatasetEditEx : Interface<> {
  static constexpr GUID iid = "60E8162B-1AE0-11D4-9FB1-00C04F6BDF0C"_guid;
  virtual HRESULT get_IsBeingEdited(VARIANT_BOOL* out) = 0;
};

// Hosts lock the fields of a table before they change them. The library's tables have no locks, and return E_FAIL.
struct ISchemaLock : Interface<> {
  static constexpr GUID iid = "DCA648E5-0FBB-11D3-80A5-00C04F686238"_guid;
  virtual HRESULT ChangeSchemaLock(std::int32_t lock) = 0;
  virtual HRESULT GetCurrentSchemaLocks(IUnknown** out) = 0;
};

struct ITableCapabilities : Interface<> {
  static constexpr GUID iid = "8B0338B9-3B3D-11D4-9FBB-00C04F6BDF0C"_guid;
  virtual HRESULT get_CanSelect(VARIANT_BOOL* out) = 0;
};

}  // namespace tovi
