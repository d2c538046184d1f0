// A sequence of functions, each of which gets the output of the previous one. The class is in the class library.
#pragma once

#include "platform/toolkit/arguments/FunctionInterfaces.h"

namespace tovi {

struct IRasterFunctionCollection : Interface<> {
  static constexpr GUID iid = "3A71F515-4156-4275-AAD7-06C16F2C8F18"_guid;
  virtual HRESULT Insert(std::int32_t index, IRasterFunction* function) = 0;  // a negative index appends it
  virtual HRESULT Add(IRasterFunction* function) = 0;
  virtual HRESULT Remove(std::int32_t index) = 0;
  virtual HRESULT Find(IRasterFunction* function, std::int32_t* index) = 0;  // S_FALSE and -1 if it is not found
  // S_FALSE and null if the index is out of range
  virtual HRESULT get_Element(std::int32_t index, IRasterFunction** out) = 0;
  virtual HRESULT put_Element(std::int32_t index, IRasterFunction* function) = 0;
  virtual HRESULT get_Count(std::int32_t* out) = 0;
  virtual HRESULT RemoveAll() = 0;
};
inline constexpr GUID CLSID_RasterFunctionCollection = "1F120F8F-17AA-4B8E-8CD8-6007E0DEDB80"_guid;

}  // namespace tovi
