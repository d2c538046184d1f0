// Creates an object by its type name: a copy of the one that the host has registered, or else one of a known class.

#include "module/ObjectMap.h"
#include "platform/host/documents/JsonConverter.h"
#include "platform/toolkit/arguments/Template.h"

namespace tovi {
namespace {

// The host registers prototypes by name, and the converter asks for objects through CreateObject
// when it has no form of its own for a type. With one instance per thread, both can work with the
// same map.
class RasterJSONTypeMapper final : public Object<IRasterJSONTypeMapper, IRasterFunctionTemplateMapper> {
 public:
  HRESULT CreateObject(const char16_t* typeName, IUnknown** out) override {
    return GuardOut(out, [&]() -> HRESULT {
      ComPtr<IUnknown> object;
      // A registered name hides a class of the same name. The search distinguishes upper and lower
      // case.
      const auto known = m_prototypes.find(View(typeName));
      if (known == m_prototypes.end()) RETURN_IF_FAILED(CreateByTypeName(View(typeName), object));
      else CloneAs<IUnknown>(known->second.Get(), &object);
      return CopyToOut(object, out);
    });
  }
  HRESULT Register(const char16_t* typeName, IUnknown* prototype) override {
    // Replaces an earlier prototype of this name. The map holds the object itself, so later
    // changes to it show in later copies.
    return Guard([&] { m_prototypes[String(View(typeName))] = prototype; });
  }
  HRESULT Unregister(const char16_t* typeNames) override {
    return Guard([&] {
      std::size_t removed = 0;
      // Each name adds 0 or 1. For "A,B" with only A registered, the sum is 1 and the result is
      // S_OK; if neither is registered, it is S_FALSE.
      for (const String& name : Split(View(typeNames), u",")) removed += m_prototypes.erase(name);
      return removed > 0 ? S_OK : S_FALSE;
    });
  }
  HRESULT Clear() override {
    m_prototypes.clear();
    return S_OK;
  }

  HRESULT CreateFunctionTemplate(const char16_t* name, IRasterFunctionTemplate** out) override {
    return GuardOut(out, [&]() -> HRESULT {
      if (View(name).empty() || EqualNoCase(View(name), u"None")) return E_INVALIDARG;
      // Unlike CreateObject, this does not fall back to known classes: a name that is not
      // registered gives E_FAIL.
      const auto known = m_prototypes.find(View(name));
      ComPtr<IRasterFunction> copy;
      if (known == m_prototypes.end() || Failed(CopyFunction(known->second.Query<IRasterFunction>(), copy)))
        return E_FAIL;
      const auto function = copy.Query<IRasterFunctionTemplate>();
      // A registered function that is not a template gives E_NOINTERFACE, which tells it from an
      // unknown name.
      return function ? CopyToOut(function, out) : E_NOINTERFACE;
    });
  }

  HRESULT GetClassID(GUID* out) override { return SetOut(CLSID_RasterJSONTypeMapper, out); }

 private:
  // std::less<> lets find take a text view without building a String first.
  std::map<String, ComPtr<IUnknown>, std::less<>> m_prototypes;
};

const ObjectMapEntry entry({.clsid = CLSID_RasterJSONTypeMapper,
                            .name = u"RasterJSONTypeMapper",
                            .create = CreateObject<RasterJSONTypeMapper>,
                            .oneInstancePerThread = true});

}  // namespace
}  // namespace tovi
