// The levels of detail of a mosaic: cell sizes, and the value of each level in the level field of items. The class is
// in the class library.
#pragma once

#include "platform/runtime/Unknown.h"

namespace tovi {

struct IMosaicLODInfos : Interface<> {
  static constexpr GUID iid = "DFD25C61-79F5-4735-8CBC-1606947ACFDE"_guid;
  virtual HRESULT get_Count(std::int32_t* out) = 0;
  virtual HRESULT Add(double cellSize, double value) = 0;
  virtual HRESULT QueryLevel(std::int32_t index, double* cellSize, double* value) = 0;
  virtual HRESULT RemoveAll() = 0;
  // The requested cell size is multiplied and divided by these, if both are set.
  virtual HRESULT put_ScaleDivisor(double value) = 0;  // must be positive
  virtual HRESULT get_ScaleDivisor(double* out) = 0;
  virtual HRESULT put_ScaleMultiplier(double value) = 0;
  virtual HRESULT get_ScaleMultiplier(double* out) = 0;
  // Returns the level for a cell size, and its value in the level field of items. E_FAIL if there is none. The mode
  // determines the result between two levels: the finer one for 0 and 2, the coarser one for 3, and the nearer one for
  // 1 and 4.
  virtual HRESULT FindLevel(double cellSize, std::int32_t mode, double* levelCellSize, double* value) = 0;
};
inline constexpr GUID CLSID_MosaicLODInfos = "E3F15E14-512A-49AF-8078-EF31813D6EAB"_guid;

}  // namespace tovi
