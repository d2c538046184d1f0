#include "apps/render/Functions.h"

#include <algorithm>

#include "apps/render/Messages.h"

namespace tovi::render {
namespace {

constexpr TextView classPrefix = u"toviDataSourcesRaster.", classEnding = u"Function";

template <class I>
ComPtr<I> CreateNamed(const String& className) {
  GUID clsid;
  return Succeeded(CLSIDFromProgID(String(classPrefix) + className, &clsid)) ? Create<I>(clsid) : nullptr;
}

}  // namespace

std::vector<String> NamesOf(const ArgumentRow& row) {
  std::vector<String> names;
  for (const char16_t* name : {row.name, row.alias, row.jsonName})
    if (name && std::ranges::find(names, name) == names.end()) names.emplace_back(name);
  return names;
}

std::span<const ArgumentRow> NamedFunction::Rows() const {
  const auto basic = function.Query<BasicFunction>();
  return basic && !basic->About().rows.empty() ? basic->About().rows : arguments->About().rows;
}

const ArgumentRow* NamedFunction::Row(TextView argument) const {
  for (const ArgumentRow& row : Rows())
    if (EqualNoCase(row.name, argument)) return &row;
  for (const ArgumentRow& row : Rows())
    for (const String& other : NamesOf(row))
      if (EqualNoCase(other, argument)) return &row;
  return nullptr;
}

std::string NamedFunction::NoSuchArgument(TextView argument) const {
  std::vector<std::string> known;
  for (const ArgumentRow& row : Rows()) known.push_back(ToUtf8(row.name));
  return name + " has no argument " + ToUtf8(argument) + ". It has " + Listed(known) + ".";
}

std::optional<NamedFunction> FindFunction(const std::string& name) {
  for (const String& className : {FromUtf8(name) + String(classEnding), FromUtf8(name)}) {
    const auto function = CreateNamed<IRasterFunction>(className);
    if (!function) continue;
    // The arguments class of a function is called like it; functions without one take a raster.
    auto arguments = CreateNamed<BasicFunctionArguments>(className + u"Arguments");
    if (!arguments) arguments = CreateNamed<BasicFunctionArguments>(u"RasterFunctionArguments");
    return NamedFunction{name, function, arguments};
  }
  return std::nullopt;
}

NamedFunction RequireFunction(const std::string& name) {
  const std::optional<NamedFunction> found = FindFunction(name);
  if (!found) Complain("There is no function " + name + ". See render --list.");
  return *found;
}

// Not every function is registered in the functions' category, so the classes themselves are asked.
std::vector<NamedFunction> AllFunctions() {
  std::vector<NamedFunction> functions;
  for (const GUID& clsid : ClassesOfCategory(CATID_Programmable)) {
    BString progId;
    ProgIDFromCLSID(clsid, &progId);
    TextView name = progId.Text();
    if (!name.starts_with(classPrefix) || !name.ends_with(classEnding)) continue;
    name.remove_prefix(classPrefix.size());
    name.remove_suffix(classEnding.size());
    if (const auto function = FindFunction(ToUtf8(name))) functions.push_back(*function);
  }
  std::ranges::sort(functions, {}, &NamedFunction::name);
  return functions;
}

}  // namespace tovi::render
