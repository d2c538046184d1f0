// The library's creatable classes. No file lists them: each class enters itself, with one line in its own file.
#pragma once

#include <optional>
#include <span>

#include "platform/pelmora/arguments/TypedArguments.h"
#include "platform/pelmora/binding/RasterFunction.h"

namespace tovi {

// A constant of this type puts its class into the object map when the library is loaded. Two classes with the same
// identifier or name keep the library from being loaded.
struct ObjectMapEntry {
  explicit ObjectMapEntry(const Class& described, const GUID& ofCategory = {});
  ObjectMapEntry(const ObjectMapEntry&) = delete;
  ObjectMapEntry& operator=(const ObjectMapEntry&) = delete;

  Class row;
  GUID category;  // CATID_RasterFunction for a function that hosts offer to their users; else none
};

// The description with what follows from the rest. What must be there stops the compiler when it is missing.
template <class Args>
consteval FunctionClass Complete(FunctionClass about) {
  if (!about.name || !about.title || !about.description) throw "a function has a name, a title and a description";
  if (!about.make) throw "nothing computes the function: .make = MakeFunction<…>";
  if (about.clsid == GUID()) about.clsid = GuidOfName(about.name);
  if constexpr (!std::is_base_of_v<BasicFunctionArguments, Args>) {
    if (about.arguments != GUID()) throw "a struct of arguments answers no interface: leave out .arguments";
    about.rows = rowsOf<Args>;
  }
  return about;
}

// A constant of this type enters a function with its arguments. It ends the function's file:
//
//   const FunctionEntry<about, Args> entry;
//
// Args is a struct of ARGUMENT_ROW lines, or a class of arguments, whose own description may stand in the parentheses.
// Object is for a function that answers further interfaces or has fields of its own.
template <const FunctionClass& about, class Args, class Object = BasicFunction>
class FunctionEntry {
  static constexpr FunctionClass completed = Complete<Args>(about);

 public:
  FunctionEntry() : FunctionEntry(ArgumentsClass()) {}
  explicit FunctionEntry(const ArgumentsClass& own, std::initializer_list<const char16_t*> without = {})
      : m_function(FunctionRow<completed, Object>, about.isOffered ? CATID_RasterFunction : GUID()) {
    if constexpr (std::is_base_of_v<BasicFunctionArguments, Args>) {
      static_assert(about.arguments == GUID() || Args::Answers(about.arguments), "Args do not answer .arguments");
      m_arguments.emplace(ArgumentsOf<completed, Args>(own, without));
    }
  }

 private:
  ObjectMapEntry m_function;
  std::optional<ObjectMapEntry> m_arguments;
};

// All entries, in the order of their classes' names.
std::span<const ObjectMapEntry* const> ObjectMap();

}  // namespace tovi
