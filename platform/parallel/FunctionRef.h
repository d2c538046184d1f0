// Passes a lambda to a function that is not a template.
#pragma once

#include <type_traits>
#include <utility>

namespace tovi {

template <class Signature>
class FunctionRef;

// Refers to the callable, and must not outlive it. Unlike std::function, never allocates memory, and compiles fast.
template <class Result, class... Parameters>
class FunctionRef<Result(Parameters...)> {
 public:
  template <class Callable>
  requires std::is_invocable_r_v<Result, const Callable&, Parameters...> FunctionRef(const Callable& callable)
      : m_callable(&callable), m_call([](const void* erased, Parameters... parameters) -> Result {
          return (*static_cast<const Callable*>(erased))(std::forward<Parameters>(parameters)...);
        }) {}

  Result operator()(Parameters... parameters) const {
    return m_call(m_callable, std::forward<Parameters>(parameters)...);
  }

 private:
  const void* m_callable;
  Result (*m_call)(const void*, Parameters...);
};

}  // namespace tovi
