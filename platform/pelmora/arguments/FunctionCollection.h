// Functions that act as one: each takes the output of the one before it. The class belongs to the class library.
#pragma once

#include "platform/pelmora/arguments/FunctionInterfaces.h"

namespace tovi {

struct IRasterFunctionCollection : Interface<> {
  static constexpr GUID iid = "3A71F515-4156-4275-AAD7-06C16F2C8F18"_guid;
  virtual HRESULT Insert(std::int32_t index, IRasterFunction* function) = 0;  // a negative index appends
  virtual HRESULT Add(IRasterFunction* function) = 0;
  virtual HRESULT Remove(std::int32_t index) = 0;
  virtual HRESULT Find(IRasterFunction* function, std::int32_t* index) = 0;    // absent: S_FALSE and -1
  virtual HRESULT get_Element(std::int32_t index, IRasterFunction** out) = 0;  // outside the list: S_FALSE and null
  virtual HRESULT put_Element(std::int32_t index, IRasterFunction* function) = 0;
  virtual HRESULT get_Count(std::int32_t* out) = 0;
  virtual HRESULT RemoveAll() = 0;
};
inline constexpr GUID CLSID_RasterFunctionCollection = "1F120F8F-17AA-4B8E-8CD8-6007E0DEDB80"_guid;

}  // namespace tovi
