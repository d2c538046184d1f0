// Lets a file call a function that a higher-level file defines, without including that file. The lower-level file
// declares the function, and the higher-level one provides it with a constant:
//
//   extern ProvidedFunction<HRESULT(const String& path, ComPtr<IUnknown>& out)> openTableAt;          // Names.h
//   const FunctionProvider tablesAt(openTableAt, [](const String& path, ComPtr<IUnknown>& out) {…});  // TableFile.cpp
#pragma once

#include <type_traits>
#include <utility>

namespace tovi {

template <class Signature>
class ProvidedFunction;

// Assigned while the layer is loaded, and not called before.
template <class Result, class... Parameters>
class ProvidedFunction<Result(Parameters...)> {
 public:
  using Routine = Result (*)(Parameters...);

  Result operator()(Parameters... parameters) const { return m_routine(std::forward<Parameters>(parameters)...); }

 private:
  friend struct FunctionProvider;
  Routine m_routine = nullptr;
};

struct FunctionProvider {
  template <class Signature>
  FunctionProvider(ProvidedFunction<Signature>& needed,
                   std::type_identity_t<typename ProvidedFunction<Signature>::Routine> routine) noexcept {
    needed.m_routine = routine;
  }
};

}  // namespace tovi
