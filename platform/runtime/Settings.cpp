/*
 * Keeps a stack of named values for each thread. A scope remembers the stack's height when it
 * begins and cuts the stack back to it when it ends, so scopes must end in reverse order, on the
 * thread where they began. EnvironmentSettings reads the values of the calling thread.
 */
#include "platform/runtime/Settings.h"

namespace tovi {
namespace {

struct Setting {
  String name;
  Variant value;
};
thread_local std::vector<Setting> settings;  // innermost last

class EnvironmentSettings final : public Object<IEnvironmentSettings> {
 public:
  HRESULT Get(const char16_t* name, VARIANT* out) override {
    if (!out) return E_POINTER;
    VariantClear(out);
    // The search runs from the newest value to the oldest, so an inner scope hides an outer value
    // of the same name without changing it.
    for (auto setting = settings.rbegin(); setting != settings.rend(); ++setting)
      if (EqualNoCase(setting->name, View(name))) return VariantCopy(out, setting->value);
    return S_FALSE;
  }
  HRESULT GetClassID(GUID* out) override { return SetOut(CLSID_EnvironmentSettings, out); }
};

}  // namespace

ScopedRasterEnvironmentSetting::ScopedRasterEnvironmentSetting() noexcept : m_outerCount(settings.size()) {}
ScopedRasterEnvironmentSetting::~ScopedRasterEnvironmentSetting() { settings.resize(m_outerCount); }
void ScopedRasterEnvironmentSetting::put(TextView name, Variant value) {
  settings.push_back({String(name), std::move(value)});
}

const ClassRegistration EnvironmentSettingsClass{CLSID_EnvironmentSettings, u"EnvironmentSettings",
                                                 CreateObject<EnvironmentSettings>};

}  // namespace tovi
