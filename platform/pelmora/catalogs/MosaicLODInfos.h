// The levels of detail of a mosaic. The class belongs to the class library.
#pragma once

#include "platform/runtime/Unknown.h"

namespace tovi {

struct IMosaicLODInfos : Interface<> {
  static constexpr GUID iid = "DFD25C61-79F5-4735-8CBC-1606947ACFDE"_guid;
  virtual HRESULT get_Count(std::int32_t* out) = 0;
  virtual HRESULT Add(double cellSize, double value) = 0;
  virtual HRESULT QueryLevel(std::int32_t index, double* cellSize, double* value) = 0;
  virtual HRESULT RemoveAll() = 0;
  // A cell size that is asked for is multiplied and divided by these, once both are put.
  virtual HRESULT put_ScaleDivisor(double value) = 0;  // above 0
  virtual HRESULT get_ScaleDivisor(double* out) = 0;
  virtual HRESULT put_ScaleMultiplier(double value) = 0;
  virtual HRESULT get_ScaleMultiplier(double* out) = 0;
  // The level that serves a cell size, and the value that items of this level have in their level field. E_FAIL when
  // there is none. Between two levels the mode decides: 0 and 2 keep to the finer one, 3 to the coarser one, 1 and 4
  // take the nearer.
  virtual HRESULT FindLevel(double cellSize, std::int32_t mode, double* levelCellSize, double* value) = 0;
};
inline constexpr GUID CLSID_MosaicLODInfos = "E3F15E14-512A-49AF-8078-EF31813D6EAB"_guid;

}  // namespace tovi
