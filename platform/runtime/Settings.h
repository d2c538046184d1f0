// Named settings for everything that is created or bound within a scope, on the same thread.
#pragma once

#include "platform/runtime/Class.h"
#include "platform/runtime/Variant.h"

namespace tovi {

// Sets values until its destructor runs; the innermost scope has priority.
class ScopedRasterEnvironmentSetting : NotCopied {
 public:
  ScopedRasterEnvironmentSetting() noexcept;
  ~ScopedRasterEnvironmentSetting();

  void put(TextView name, Variant value);

 private:
  std::size_t m_outerCount;  // number of settings of the outer scopes
};

struct IEnvironmentSettings : Interface<> {
  static constexpr GUID iid = "67A6A891-6328-410A-B06C-F838DFC6FBE2"_guid;
  virtual HRESULT Get(const char16_t* name, VARIANT* out) = 0;  // S_FALSE and empty if it is not set
};
inline constexpr GUID CLSID_EnvironmentSettings = "FD11A9D1-5E34-4A95-802A-5B9CEC40AF10"_guid;

}  // namespace tovi
