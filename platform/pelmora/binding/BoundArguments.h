// The arguments that a function is bound with, and what there is to say of them.
#pragma once

#include <any>

#include "platform/pelmora/arguments/FunctionClass.h"

namespace tovi {

class BasicFunction;
enum class ExpressionPart { None, Step, Result };

class BoundArguments {
 public:
  const BasicFunctionArguments& arguments;
  operator const BasicFunctionArguments&() const { return arguments; }  // Args::Radius(binding)

  // The arguments as their class's own interface, for settings that need more than a table.
  template <class I>
  ComPtr<I> Typed() const {
    return Query<I>(const_cast<BasicFunctionArguments*>(&arguments));
  }
  // The object that the host holds, for a class whose FunctionObject keeps data from one Bind to the next. Others may
  // be reading these while a Bind is prepared, so that it ends here.
  template <class T>
  T& Owner() const {
    if (m_isPrepared) throw ResultError(E_PENDING);
    return dynamic_cast<T&>(m_function);
  }
  // The memory of a RememberingObject, as this Bind leaves it.
  template <class T>
  auto& Memory() const {
    if (!m_memory->has_value()) *m_memory = dynamic_cast<const T&>(m_function).memory;
    return std::any_cast<decltype(T::memory)&>(*m_memory);
  }
  String FunctionName() const;
  // Whether the host wants the function to compute on its reader's grid, for functions that can do both; none when it
  // has not decided.
  std::optional<bool> AskedResampling() const;
  // The pixel type that the host asked for; rstUnknown when it did not. It reaches the inputs that are opened here by
  // itself.
  rstPixelType AskedType() const;
  ExpressionPart Part() const;  // that the function is of an expression

  // Chains a failure of an argument (or of the whole, without a name) and returns its code.
  HRESULT Refuse(const char16_t* name, HRESULT code, TextView message = {}) const;
  // Refuses it for the failure of what was done with it: RETURN_IF_FAILED(binding.Check(Args::Table, Read(table))).
  HRESULT Check(const char16_t* name, HRESULT result) const { return Failed(result) ? Refuse(name, result) : S_OK; }

  // What the function has assumed where nobody told it better, as a whole sentence. Hosts show it; the Bind goes on.
  void Warn(TextView sentence) const;  // an empty one says nothing
  // A type with room for the results, and what the function's own lacks. False where nobody lets the function take it.
  bool TakeRoom(rstPixelType type, Lacks lacks) const;
  // Where an argument has too few or too many values for what they belong to, one each.
  void WarnOfCount(const char16_t* name, std::size_t given, std::size_t needed) const;
  // For an argument whose row cannot say on what it depends: "Radius does nothing: " and the reason.
  void WarnIfGiven(const ArgumentRow& idle, TextView reason) const;
  // The arguments together with settings that a host has made on the function itself: these tell which arguments count.
  void PutSettings(ComPtr<BasicFunctionArguments> settings) { m_settings = std::move(settings); }

 protected:
  BoundArguments(const BasicFunctionArguments& values, BasicFunction& function)
      : arguments(values), m_function(function) {}
  // `input` is what the function was given first; or null.
  void WarnOfIdleArguments(std::span<const ArgumentRow> rows, const Raster* input) const;

  // What the function object was told before.
  const FunctionClass& About() const;
  bool ServesAnother() const;           // another function made it, and hands on what it was given itself
  rstPixelType StatedType() const;      // by a host, or by the function's class
  rstPixelType RememberedType() const;  // the same, or what an earlier Bind has chosen

  mutable std::vector<String> m_warnings;
  bool m_isPrepared = false;
  std::any* m_memory = nullptr;  // empty until the Bind asks for it
  // See WholeNumbers.h. What the function's own type lacks, and the one with room that the next Bind takes.
  struct Room {
    rstPixelType type = rstUnknown;
    NarrowType narrow;
  };
  mutable Room m_lacked;
  Room m_taken;

 private:
  BasicFunction& m_function;
  ComPtr<BasicFunctionArguments> m_settings;  // null: the arguments are all of them
};

}  // namespace tovi
