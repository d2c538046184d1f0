#include "apps/render/Listing.h"

#include <algorithm>
#include <cstdio>

#include "apps/render/Functions.h"
#include "apps/render/Values.h"

namespace tovi::render {
namespace {

void PrintLine(const std::string& name, const std::string& text) {
  std::printf("%-28s %s\n", name.c_str(), text.c_str());
}

void PrintArgument(const ArgumentRow& row) {
  PrintLine(ToUtf8(row.name), ToUtf8(HelpOf(row)));
  std::string text = IsNeeded(row) ? "required; " : row.need == Need::Depends ? "sometimes required; " : "";
  text += row.choices.empty() ? ToUtf8(Expected(row)) : "a choice";
  if (const String fallback = DefaultOf(row); !fallback.empty()) text += "; default " + ToUtf8(fallback);
  for (const String& name : NamesOf(row))
    if (name != row.name) text += "; also called " + ToUtf8(name);
  PrintLine("", text);
  for (const Choice& choice : row.choices)
    std::printf("%33d  %s%s\n", choice.value, ToUtf8(choice.name).c_str(),
                choice.help ? (": " + ToUtf8(choice.help)).c_str() : "");
}

}  // namespace

void ListFunctions() {
  for (const NamedFunction& each : AllFunctions()) {
    BString title;
    each.function->get_Name(&title);
    PrintLine(each.name, ToUtf8(title));
  }
}

void ListArguments(const std::string& function) {
  const NamedFunction found = RequireFunction(function);
  BString title, description;
  found.function->get_Name(&title);
  found.function->get_Description(&description);
  std::printf("%s\n%s\n\n", ToUtf8(title).c_str(), ToUtf8(description).c_str());
  std::vector<const ArgumentRow*> rows = found.Rows();
  std::stable_partition(rows.begin(), rows.end(), [](const ArgumentRow* row) { return IsNeeded(*row); });
  for (const ArgumentRow* row : rows) PrintArgument(*row);
}

}  // namespace tovi::render
