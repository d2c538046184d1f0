#include "apps/render/Source.h"

#include <filesystem>

#include "platform/runtime/ShellText.h"
#include "platform/toolkit/texts/NamedFunctions.h"
#include "platform/toolkit/texts/TemplatesWithTexts.h"

namespace tovi::render {
namespace {

// The arguments that the user gives to a function, each of them once.
class GivenArguments {
 public:
  explicit GivenArguments(const NamedFunction& function) : m_function(function) {}

  void Put(const ArgumentRow& row, const Assignment& given) {
    if (!m_names.insert(row.name).second)
      ThrowError(given.name + " is given twice, because " + ToUtf8(row.name) + " is another name for it.");
    if (Failed(m_function.arguments->PutValue(row.name, ValueFor(row, given.name, given.text))))
      ThrowError(given.name + ": " + LibraryError());
    WarnOfIgnoredMembers(given.text);
  }

  bool Lacks(const ArgumentRow& row) const { return !m_names.contains(row.name); }

 private:
  const NamedFunction& m_function;
  std::set<String> m_names;
};

ComPtr<BasicRasterDataset> BindFunction(const Settings& settings) {
  NamedFunction found = RequireFunction(settings.function);
  GivenArguments arguments(found);
  std::vector<Assignment> unknown;
  for (const Assignment& given : settings.assignments) {
    if (const ArgumentRow* row = found.Row(FromUtf8(given.name))) arguments.Put(*row, given);
    else unknown.push_back(given);
  }
  if (!unknown.empty()) found.AddParameters();  // a Python class has its own arguments, which its module defines
  for (const Assignment& given : unknown) {
    const ArgumentRow* row = found.Row(FromUtf8(given.name));
    if (!row) ThrowError(found.NoSuchArgument(FromUtf8(given.name)));
    arguments.Put(*row, given);
  }
  const ArgumentRow* const method = found.Row(u"ResamplingType");
  if (settings.resampling && method && arguments.Lacks(*method))
    found.arguments->PutValue(method->name, Variant(static_cast<std::int32_t>(*settings.resampling)));
  for (const ArgumentRow* row : found.Rows())
    if (IsNeeded(*row) && arguments.Lacks(*row))
      ThrowError(found.name + " needs " + ToUtf8(row->name) + ": " + ToUtf8(DescribeAcceptedValues(*row)) + ".");
  const auto values = found.arguments.Query<IUnknown>();
  return Bind(found.function, values, /*chain=*/values, settings.type);  // a single function is the whole chain
}

// Suggests "DEM=elevation.tif" for a word without the name of its argument.
void RefuseUnnamedWords(const Settings& settings) {
  const auto unnamed = std::ranges::find(settings.assignments, std::string(), &Assignment::name);
  if (unnamed == settings.assignments.end()) return;
  if (!FindFunction(settings.function) && FindFunction(unnamed->text))
    ThrowError("The function comes first: render " + unnamed->text +
               (settings.function.find('=') == std::string::npos ? " NAME=" : " ") + QuoteForShell(settings.function) +
               " -o " + QuoteForShell(settings.out) + ".");
  std::string name = "NAME";
  if (!std::filesystem::is_regular_file(settings.function)) {
    const NamedFunction function = RequireFunction(settings.function);
    const std::string word = unnamed->text.substr(0, unnamed->text.find(':'));  // of "ZFactor" or "ZFactor:2"
    if (const ArgumentRow* const row = function.Row(FromUtf8(word)))
      ThrowError(word + " needs a value, as in " + word + "=VALUE. It takes " + ToUtf8(DescribeAcceptedValues(*row)) +
                 ".");
    const auto rowOf = [&](const Assignment& each) { return function.Row(FromUtf8(each.name)); };
    for (const ArgumentRow* row : function.Rows())
      if (IsNeeded(*row) && name == "NAME" && std::ranges::count(settings.assignments, row, rowOf) == 0)
        name = ToUtf8(row->name);
  }
  ThrowError(unnamed->text + " has no argument name. Write it as in " + name + "=" + QuoteForShell(unnamed->text) +
             ". render " + QuoteForShell(settings.function) + " --help names the arguments.");
}

}  // namespace

ComPtr<BasicRasterDataset> OpenSource(const Settings& settings) {
  RefuseUnnamedWords(settings);
  return std::filesystem::is_regular_file(settings.function)
             ? BindTemplate(settings.function, settings.assignments, settings.type)
             : BindFunction(settings);
}

}  // namespace tovi::render
