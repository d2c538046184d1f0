// The object of a function that stores what it has found out about its input.
#pragma once

#include "platform/toolkit/binding/PreparedBind.h"

namespace tovi {

// An updated dataset calls Forget and binds its functions again, instead of calling their Update.
struct IRememberingFunction : Interface<> {
  static constexpr GUID iid = "02E9F5E5-94A2-475A-A76C-6DD8855FD76C"_guid;
  virtual HRESULT Forget() = 0;  // the next Bind looks at the input anew
};

// `Kept` is the type of `memory`, which stays from one Bind to the next, until Update, like data that was loaded with
// the function. What a Bind finds out about its input is saved, too, but is not valid for other inputs.
template <class Function, class Kept, class... Interfaces>
class RememberingObject : public FunctionObject<Function, IRememberingFunction, Interfaces...> {
 public:
  using FunctionObject<Function, IRememberingFunction, Interfaces...>::FunctionObject;

  Kept memory;

  HRESULT Forget() override { return SetMember(memory, {}); }
  HRESULT Update() override {
    std::optional<PreparedBind> prepared;
    if (!IsReadingOrEditing()) prepared.emplace(this, this->Arguments().Get(), PreparedBind::Forgetting::Function);
    const EditScope edit;
    Forget();
    return BasicFunction::Update();
  }

  // Save would also store what was found out about this function's input, but the copy is bound to another one.
  HRESULT Copy(ComPtr<BasicFunction>& out) override {
    out = Create<BasicFunction>(this->About().clsid);
    if (!out) return REGDB_E_CLASSNOTREG;
    auto& copy = static_cast<RememberingObject&>(*out);
    copy.memory = memory;
    const ComPtr<IStream> settings = CreateMemoryStream();
    RETURN_IF_FAILED(this->WriteFields(settings.Get()));
    RETURN_IF_FAILED(Rewind(settings));
    return copy.ReadFields(settings.Get());
  }

 protected:
  void SetMemory(std::any&& afterBind) override {
    if (afterBind.has_value()) memory = std::any_cast<Kept&&>(std::move(afterBind));
  }
  std::any Memory(bool isNew) const override { return isNew ? Kept() : memory; }
};

}  // namespace tovi
