// How the metadata of a radar product are reached.
#pragma once

#include "platform/runtime/Unknown.h"

namespace tovi {

struct IRadarAdapter;

struct IRadarDataset : Interface<> {
  static constexpr GUID iid = "CDB0DFD0-F55C-4E42-9A20-7A4AE98C32AE"_guid;
  virtual HRESULT get_RadarProperties(IRadarAdapter** out) = 0;  // E_NOTIMPL for a dataset that is no radar product
};

struct IRadarRasterFunction : Interface<> {
  static constexpr GUID iid = "5ADA77F9-F74F-4C94-80D8-9B6A863DB220"_guid;
  virtual HRESULT GetRadarProperties(IRadarAdapter** out) = 0;  // of its input's dataset; E_FAIL when there are none
};

}  // namespace tovi
