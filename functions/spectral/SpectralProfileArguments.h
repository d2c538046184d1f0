// The common base of arguments that contain reference spectra.
#pragma once

#include "platform/toolkit/arguments/Definitions.h"

namespace tovi {

// An example of a definition, for the help.
inline constexpr const char16_t* formOfSpectra =
    uR"({"ToviEndmemberDefinitionFile": 1, "NumberOfEndmembers": 1, "NumberOfBands": 3, )"
    uR"("Endmembers": [{"Name": "Water", "SpectralProfile": [20, 10, 5]}]})";

// Stores the definition as text, even if it is given as an object.
template <const auto& file, const auto& definition, class... Interfaces>
class SpectralProfileArguments : public DefinitionArguments<file, definition, Interfaces...> {
  using Base = DefinitionArguments<file, definition, Interfaces...>;

 public:
  using Base::Base;

  HRESULT PutValue(const char16_t* name, const VARIANT& value) override {
    const auto json = EqualNoCase(View(name), definition.name) ? ObjectOf<IJSONObject>(value) : nullptr;
    if (!json) return Base::PutValue(name, value);
    return Guard([&]() -> HRESULT {
      String text;
      RETURN_IF_FAILED(TextOf(json, text));
      return Base::PutValue(name, Variant(text));
    });
  }
  // S_FALSE and null if the text is not a definition.
  HRESULT get_SpectralProfileDefinition(IJSONObject** out) override {
    return GuardOut(out, [&]() -> HRESULT {
      const ComPtr<IJSONObject> json = ParseJSONObject(definition(*this));
      return json ? CopyToOut(json, out) : S_FALSE;
    });
  }
  HRESULT put_SpectralProfileDefinition(IJSONObject* json) override {
    return this->PutValue(definition.name, json ? Variant(json) : Variant(String()));
  }
};

}  // namespace tovi
