// Arguments of the selection function.
#pragma once

#include "platform/host/tables/QueryFilter.h"
#include "platform/pelmora/function/Arguments.h"

namespace tovi {

struct ISelectionFunctionArguments : Interface<> {
  static constexpr GUID iid = "E36DC2E7-0A56-4824-8468-7C0CA449AA09"_guid;
  virtual HRESULT put_Raster(IUnknown* raster) = 0;
  virtual HRESULT get_Raster(IUnknown** out) = 0;
  // An array of numbers; whole ones also select the fractions above them. Absent: null and S_FALSE.
  virtual HRESULT get_UniqueValues(IUnknown** out) = 0;
  virtual HRESULT put_UniqueValues(IUnknown* values) = 0;
  virtual HRESULT get_QueryFilter(IQueryFilter** out) = 0;
  virtual HRESULT put_QueryFilter(IUnknown* filter) = 0;
};

}  // namespace tovi
