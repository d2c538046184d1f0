// A list of argument values, which also implements IArray. The class is in the class library.
#pragma once

#include "platform/host/documents/Array.h"

namespace tovi {

struct IArgumentArray : Interface<> {
  static constexpr GUID iid = "6C659D26-29F1-4FD1-A4F3-06335A5CA29E"_guid;
  // Copies the elements of another array. Names of datasets are replaced by the opened datasets. S_FALSE and no change
  // if `source` is empty.
  virtual HRESULT PutFromArray(IArray* source) = 0;
};
inline constexpr GUID CLSID_ArgumentArray = "926DCB90-DA33-45A2-8A24-907B66367AA9"_guid;

}  // namespace tovi
