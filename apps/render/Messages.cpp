#include "apps/render/Messages.h"

#include <algorithm>
#include <cstdio>
#include <stdexcept>

#include "platform/host/rasters/RasterCatalog.h"
#include "platform/runtime/ErrorInfo.h"

namespace tovi::render {
namespace {

// The line without the message of the code; empty when it ends with another one.
TextView ContextOf(TextView line, HRESULT code) {
  const TextView message = RasterErrorMessage(code);
  return line.ends_with(message) ? line.substr(0, line.size() - message.size()) : TextView();
}

// What may be meant by a name that is no file's.
String ExplainMissing(const String& line) {
  const TextView name = TextView(line).substr(0, line.rfind(u": "));
  if (name.find_first_of(u"*?") != TextView::npos)
    return String(name) +
           (FindRasters(name).front() == name
                ? u": No file has such a name."
                : u": Only lists of rasters take such a pattern, like the Rasters of MergeRasters. Mosaic and "
                  u"RasterCollection need an index of the files, which gdaltindex makes.");
  const std::vector<String> words = Split(name, u", ");
  const auto isFile = [](const String& word) { return word.find(u'.') != String::npos; };
  const bool isList = words.size() > 1 && std::ranges::all_of(words, isFile);
  return isList ? line + uR"( A list is written '["a.tif", "b.tif"]'.)" : line;
}

// Each function on the way up has put a line in front, often without a message of its own. Of such lines only the last
// one is shown, for the argument that it names. A file that is missing speaks for itself.
String ForPeople(const String& error) {
  std::vector<String> lines = Split(error, u"\n");
  if (const TextView ofSystem = u": No such file or directory"; lines.size() > 1 && lines.back().ends_with(ofSystem))
    lines.back() = lines.back().substr(0, lines.back().find(u": ")) + u": " + RasterErrorMessage(E_FILE_NOT_FOUND);
  String shown = lines.back();
  if (lines.size() > 1 && !ContextOf(shown, E_FILE_NOT_FOUND).empty()) return ExplainMissing(shown);
  bool isNamed = false;
  for (std::size_t i = lines.size() - 1; i-- > 0;) {
    TextView context;
    for (const HRESULT code : {E_FAIL, E_PENDING, E_INVALIDARG, E_NOINTERFACE, E_FILE_NOT_FOUND})
      if (context.empty()) context = ContextOf(lines[i], code);
    if (context.empty() && lines[i] != lines[i + 1]) shown = lines[i] + u"\n" + shown;
    if (const String start = shown.substr(0, shown.find(u": ") + 2); context.ends_with(start))
      context.remove_suffix(start.size());  // a path that both lines name
    if (!context.empty() && !isNamed) shown = String(context) + shown;
    isNamed = isNamed || !context.empty();
  }
  return shown;
}

}  // namespace

void Warn(const std::string& message) { std::fprintf(stderr, "render: Warning: %s\n", message.c_str()); }

void Complain(const std::string& message) { throw std::runtime_error(message); }

std::string LibraryError(HRESULT result) {
  if (const String text = ErrorText(); !text.empty()) return ToUtf8(ForPeople(text));
  const char16_t* const meaning = RasterErrorMessage(result);
  return ToUtf8(meaning ? meaning : RasterErrorMessage(E_FAIL));
}

void Require(HRESULT result) {
  if (Failed(result)) Complain(LibraryError(result));
}

std::string Listed(const std::vector<std::string>& items) {
  std::string list;
  for (const std::string& item : items) list += (list.empty() ? "" : ", ") + item;
  return list.empty() ? "none" : list;
}

}  // namespace tovi::render
