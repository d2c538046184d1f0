// Arguments of the flow direction function.
#pragma once

#include "platform/pelmora/function/Arguments.h"

namespace tovi {

enum toviFlowDirectionType : std::int32_t {
  toviFlowDirectionD8 = 1,   // the steepest of eight directions
  toviFlowDirectionDrop,     // the descent along it in percent
  toviFlowDirectionWeights,  // eight weights
  toviFlowDirectionVector,   // azimuth and descent
  toviFlowDirectionPartition,
  toviFlowDirectionPattern,
  toviFlowDirectionAllPatterns,
};

struct IFlowDirectionFunctionArguments : Interface<> {
  static constexpr GUID iid = "FD89A54B-05D2-4377-B610-8E2EDDED3E42"_guid;
  virtual HRESULT get_DEM(IUnknown** out) = 0;
  virtual HRESULT put_DEM(IUnknown* raster) = 0;
  virtual HRESULT get_FlowDirectionType(std::int32_t* out) = 0;
  virtual HRESULT put_FlowDirectionType(std::int32_t type) = 0;
  virtual HRESULT get_ForceFlow(VARIANT_BOOL* out) = 0;  // towards missing cells before all others
  virtual HRESULT put_ForceFlow(VARIANT_BOOL value) = 0;
  virtual HRESULT get_ZFactor(double* out) = 0;
  virtual HRESULT put_ZFactor(double factor) = 0;
};

}  // namespace tovi
