// The arguments of a function that is being bound, and the errors and warnings about them.
#pragma once

#include <any>

#include "platform/toolkit/arguments/FunctionClass.h"

namespace tovi {

class BasicFunction;
// A function's place in a map algebra expression: in none, one of its steps, or the last one, which returns the result.
enum class ExpressionPart { None, Step, Result };

class BoundArguments {
 public:
  const BasicFunctionArguments& arguments;
  operator const BasicFunctionArguments&() const { return arguments; }  // Args::Radius(binding)

  // Returns an interface of the arguments, to call getters that their class overrides, or to change a value.
  template <class I>
  ComPtr<I> Typed() const {
    return Query<I>(const_cast<BasicFunctionArguments*>(&arguments));
  }
  // Returns the object that the host holds, for a class whose FunctionObject keeps data from one Bind to the next.
  // Throws if the Bind is only being prepared (PreparedBind.h), because other threads may be reading that data.
  template <class T>
  T& FunctionAs() const {
    if (m_isOnlyPreparing) throw ResultError(E_PENDING);
    return dynamic_cast<T&>(m_function);
  }
  // Returns the memory of a RememberingObject, which this Bind may modify.
  template <class T>
  auto& Memory() const {
    if (!m_memory->has_value()) *m_memory = dynamic_cast<const T&>(m_function).memory;
    return std::any_cast<decltype(T::memory)&>(*m_memory);
  }
  String FunctionName() const;
  // Returns whether the host wants the function to compute on its reader's grid, for functions that can do both. None
  // if the host has not decided.
  std::optional<bool> HostWantsReaderGrid() const;
  // Returns the pixel type that the host requested; rstUnknown if there is none. Inputs that are functions get the same
  // request.
  rstPixelType RequestedType() const;
  ExpressionPart Part() const;

  // Adds an error about an argument to the error chain, or about the whole function if it is null. Returns `code`.
  HRESULT Refuse(const char16_t* argument, HRESULT code, TextView message = {}) const;
  // Calls Refuse if an operation on the argument failed: RETURN_IF_FAILED(binding.Check(Args::Table, Read(table))).
  HRESULT Check(const char16_t* argument, HRESULT result) const {
    return Failed(result) ? Refuse(argument, result) : S_OK;
  }

  // Adds a warning, which is a whole sentence. Hosts show it, and the Bind continues.
  void Warn(TextView sentence) const;  // an empty sentence is ignored
  // Warns if an argument has too few or too many values.
  void WarnOfCount(const char16_t* name, std::size_t given, std::size_t needed) const;
  // Warns that the argument has no effect: "Radius does nothing: " and the reason. For arguments whose declaration
  // cannot tell on what they depend.
  void WarnIfGiven(const ArgumentRow& idle, TextView reason) const;
  // Sets the arguments as completed by the function object's own settings. They decide which arguments have an effect.
  void PutSettings(ComPtr<BasicFunctionArguments> settings) { m_argumentsWithSettings = std::move(settings); }

 protected:
  BoundArguments(const BasicFunctionArguments& values, BasicFunction& function)
      : arguments(values), m_function(function) {}
  // `input` is the function's first raster; or null.
  void WarnOfIdleArguments(std::span<const ArgumentRow> rows, const Raster* input) const;

  // Settings of the function object.
  const FunctionClass& About() const;
  bool IsInnerFunction() const;                  // another function created it, and passes on its own arguments
  rstPixelType RequestedOrDeclaredType() const;  // requested by a host, or declared by the function's class
  rstPixelType RememberedType() const;           // the same, or the type that an earlier Bind chose

  mutable std::vector<String> m_warnings;
  bool m_isOnlyPreparing = false;
  std::any* m_memory = nullptr;  // empty until the Bind asks for it

 private:
  BasicFunction& m_function;
  ComPtr<BasicFunctionArguments> m_argumentsWithSettings;  // null if there are no such settings
};

}  // namespace tovi
