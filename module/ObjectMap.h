// The classes that hosts can create by identifier. Each class registers itself with one line in its own file.
#pragma once

#include "platform/toolkit/arguments/TypedArguments.h"
#include "platform/toolkit/binding/RasterFunction.h"

namespace tovi {

// A constant of this type adds its class to the object map when the library is loaded. If two classes have the same
// identifier or name, toviDllRegisterServer fails, so that hosts cannot use the library.
struct ObjectMapEntry : NotCopied {
  explicit ObjectMapEntry(const Class& described, const GUID& ofCategory = {});

  Class info;
  GUID category;  // CATID_RasterFunction for a function that hosts offer to their users; otherwise empty
};

namespace detail {

// Returns "Slope Function" for SlopeFunction.
constexpr std::array<char16_t, 80> TitleOf(const char16_t* name) {
  const auto isCapital = [](char16_t c) { return c >= u'A' && c <= u'Z'; };
  std::array<char16_t, 80> title{};
  for (std::size_t i = 0, length = 0; name[i]; ++i) {
    if (i > 0 && isCapital(name[i]) && (!isCapital(name[i - 1]) || name[i + 1] >= u'a')) title[length++] = u' ';
    title[length++] = name[i];
  }
  return title;
}
template <const FunctionClass& about>
inline constexpr auto titleOf = TitleOf(about.name);

template <class Function, class... Interfaces>
std::type_identity<Function> FunctionOf(const FunctionObject<Function, Interfaces...>&);

// Returns the function that creates T or, if T is a FunctionObject, its raster function. Null for any other type.
template <class T>
consteval decltype(FunctionClass::make) MakerOf() {
  if constexpr (std::is_abstract_v<T>) return nullptr;
  else if constexpr (std::is_base_of_v<RasterFunction, T>) return MakeFunction<T>;
  else if constexpr (requires(T & object) { FunctionOf(object); })
    return MakerOf<typename decltype(FunctionOf(std::declval<T&>()))::type>();
  else return nullptr;
}

}  // namespace detail

// Fills in the fields of a description that can be derived from other fields. If a required field is missing,
// compilation fails.
template <const FunctionClass& given, class Args, class T>
consteval FunctionClass Complete() {
  FunctionClass about = given;
  if (!about.name || !about.description) throw "a function has a name and a description";
  if (!about.title) about.title = detail::titleOf<given>.data();
  if (!about.make) about.make = detail::MakerOf<T>();
  if (!about.make) throw "nothing computes the function: name it in its FunctionEntry";
  if (about.clsid == GUID()) about.clsid = GuidOfName(about.name);
  if constexpr (std::is_base_of_v<BasicFunctionArguments, Args>) {
    if (about.arguments == GUID() && !about.acceptsRasterAsArguments) about.arguments = Args::mainInterface;
  } else {
    if (about.arguments != GUID()) throw "a struct of arguments implements no interface: leave out .arguments";
    about.rows = rowsOf<Args>;
  }
  return about;
}

// A constant of this type registers a function with its arguments. It is at the end of the function's file:
//
//   const FunctionEntry<about, Args, SlopeFunction> entry;
//
// Args is a struct of ARGUMENT_WITHOUT_ACCESSORS lines, or a class of arguments, whose own description can be passed in
// parentheses. `without` lists arguments of a shared interface that the function does not have. T is the function,
// or its FunctionObject if that has further interfaces or its own fields.
template <const FunctionClass& about, class Args, class T = BasicFunction>
class FunctionEntry {
  using Object = std::conditional_t<std::is_base_of_v<RasterFunction, T>, BasicFunction, T>;
  static constexpr FunctionClass completed = Complete<about, Args, T>();

 public:
  FunctionEntry() : FunctionEntry(ArgumentsClass()) {}
  explicit FunctionEntry(const ArgumentsClass& own, std::initializer_list<const char16_t*> without = {})
      : m_function(FunctionRow<completed, Object>, about.isListedForUsers ? CATID_RasterFunction : GUID()) {
    if constexpr (std::is_base_of_v<BasicFunctionArguments, Args>) {
      static_assert(about.arguments == GUID() || Args::HasInterface(about.arguments),
                    "Args do not implement the interface in .arguments");
      m_arguments.emplace(ArgumentsOf<completed, Args>(own, without));
    }
  }

 private:
  ObjectMapEntry m_function;
  std::optional<ObjectMapEntry> m_arguments;
};

// Returns all entries, sorted by the names of their classes.
std::span<const ObjectMapEntry* const> ObjectMap();

}  // namespace tovi
