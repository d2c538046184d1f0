#include "apps/render/Listing.h"

#include <cstdio>

#include "apps/render/Functions.h"
#include "apps/render/Values.h"

namespace tovi::render {
namespace {

void PrintLine(const std::string& name, const std::string& text) {
  std::printf("%-28s %s\n", name.c_str(), text.c_str());
}

// Empty for kinds that have none.
std::string DefaultOf(const ArgumentRow& row) {
  if (row.kind == ArgumentKind::Boolean) return row.fallback != 0 ? "true" : "false";
  if (row.kind == ArgumentKind::Text && !View(row.text).empty()) return '"' + ToUtf8(row.text) + '"';
  if (!TakesNumber(row)) return {};
  for (const Choice& choice : row.choices)
    if (choice.value == row.fallback) return ToUtf8(choice.name);
  // A default that nobody may write stands for "not given".
  return Allows(row, row.fallback) ? ToUtf8(NumberToText(row.fallback)) : std::string();
}

// Band numbers in expressions count from 1, so people need to be told that identifiers do not.
std::string CountingOf(TextView name) {
  if (name.ends_with(u"BandIDs")) return "; the first band is 0 (but 1 in a template that gives them as a text)";
  return name.ends_with(u"BandID") ? "; the first band is 0" : "";
}

void PrintArgument(const ArgumentRow& row) {
  std::string text = row.choices.empty() ? ToUtf8(Expected(row)) : "a choice";
  text += CountingOf(row.name);
  if (const std::string fallback = DefaultOf(row); !fallback.empty()) text += "; default " + fallback;
  for (const String& name : NamesOf(row))
    if (name != row.name) text += "; also called " + ToUtf8(name);
  PrintLine(ToUtf8(row.name), text);
  for (const Choice& choice : row.choices) std::printf("%33d  %s\n", choice.value, ToUtf8(choice.name).c_str());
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
  for (const ArgumentRow* row : found.Rows()) PrintArgument(*row);
}

}  // namespace tovi::render
