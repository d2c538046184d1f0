// A function implemented by a host, which wraps another function. Tests override the methods that they need.
#pragma once

#include "platform/toolkit/arguments/FunctionInterfaces.h"
#include "tests/Support.h"

namespace tovi::test {

// Calls are passed on unchanged, including their result codes, so an override changes just one
// aspect of the wrapped function. The additional interfaces are merely inherited: this template
// implements none of their methods.
template <class... Interfaces>
class ForeignFunction : public Object<IRasterFunction, Interfaces...> {
 public:
  // The function must not be null, since the methods use it without a check.
  explicit ForeignFunction(ComPtr<IRasterFunction> inner) : m_inner(std::move(inner)) {}

  HRESULT get_Name(BSTR* out) override { return m_inner->get_Name(out); }
  HRESULT put_Name(const char16_t* text) override { return m_inner->put_Name(text); }
  HRESULT get_Description(BSTR* out) override { return m_inner->get_Description(out); }
  HRESULT put_Description(const char16_t* text) override { return m_inner->put_Description(text); }
  HRESULT get_PixelType(rstPixelType* out) override { return m_inner->get_PixelType(out); }
  HRESULT put_PixelType(rstPixelType type) override { return m_inner->put_PixelType(type); }
  HRESULT Bind(IUnknown* arguments) override { return m_inner->Bind(arguments); }
  HRESULT get_Valid(VARIANT_BOOL* out) override { return m_inner->get_Valid(out); }
  HRESULT Update() override { return m_inner->Update(); }
  HRESULT get_RasterInfo(IRasterInfo3** out) override { return m_inner->get_RasterInfo(out); }
  // The wrapped function fills the caller's own block. An override can therefore call this method
  // first and then change the pixels.
  HRESULT Read(IPnt* topLeft, IRaster* output, IPixelBlock* block) override {
    return m_inner->Read(topLeft, output, block);
  }

 protected:
  // Protected, so that overrides can reach the wrapped function directly.
  const ComPtr<IRasterFunction> m_inner;
};

}  // namespace tovi::test
