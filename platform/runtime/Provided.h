// Routines that a file calls though they belong further up: names lead to rasters, but come before them. The lower file
// declares what it needs, and the higher one, which has it, provides it with a constant of its own.
//
//   extern Provided<HRESULT(const String& path, ComPtr<IUnknown>& out)> openTableAt;         // Names.h
//   const Provider tablesAt(openTableAt, [](const String& path, ComPtr<IUnknown>& out) {…});  // TableFile.cpp
#pragma once

#include <type_traits>
#include <utility>

namespace tovi {

template <class Signature>
class Provided;

// Filled while the layer is loaded, and only called from then on.
template <class Result, class... Parameters>
class Provided<Result(Parameters...)> {
 public:
  using Routine = Result (*)(Parameters...);

  Result operator()(Parameters... parameters) const { return m_routine(std::forward<Parameters>(parameters)...); }

 private:
  friend struct Provider;
  Routine m_routine = nullptr;
};

struct Provider {
  template <class Signature>
  Provider(Provided<Signature>& needed, std::type_identity_t<typename Provided<Signature>::Routine> routine) noexcept {
    needed.m_routine = routine;
  }
};

}  // namespace tovi
