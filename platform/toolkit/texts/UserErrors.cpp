#include "platform/toolkit/texts/UserErrors.h"

#include <stdexcept>

#include "platform/host/rasters/RasterCatalog.h"
#include "platform/parallel/Threads.h"
#include "platform/runtime/ErrorInfo.h"
#include "platform/toolkit/texts/NamedFunctions.h"

namespace tovi::texts {

static thread_local WarningListener* innermost = nullptr;

// Explains why there is no such file, if the name is a pattern or a list.
static String ExplainMissing(const ErrorStep& step) {
  const String& name = step.file.empty() ? step.context : step.file;
  if (name.find_first_of(u"*?") != String::npos)
    return name + (name.starts_with(u"/vsi") ? u": Patterns do not work in archives."
                   : FindRasters(name).front() == name
                       ? u": No file has such a name."
                       : u": Only lists of rasters accept a pattern, like Rasters of MosaicRasters. Mosaic needs an "
                         u"index of the files, which gdaltindex makes.");
  if (name.find(u';') != String::npos)
    return name + u": Only multidimensional files can be joined by ';'. RasterCollection joins dated images.";
  // JSON turns \t into a tab. Lists of files that were written on Windows have other line ends.
  const auto isControl = [](char16_t letter) { return letter < u' '; };
  if (std::ranges::any_of(name, isControl))
    return step.Text() + u" The name contains an invisible character. In JSON, write each backslash twice.";
  const std::vector<String> words = Split(name, u", ");
  const auto isFile = [](const String& word) { return word.find(u'.') != String::npos; };
  const bool isList = words.size() > 1 && std::ranges::all_of(words, isFile);
  return step.Text() + (isList ? uR"( A list is written '["a.tif", "b.tif"]'.)" : u"");
}

// Replaces the titles of functions by the names that users type.
static void UseTypedNames(std::vector<ErrorStep>& steps) {
  for (const NamedFunction& each : AllFunctions()) {
    BString title;
    if (Failed(each.function->get_Name(&title)) || title.IsEmpty()) continue;
    for (ErrorStep& step : steps)
      if (step.context == title.Text()) step.context = FromUtf8(each.name);
  }
}

// Returns whether the step only passes on the error of a deeper one.
static bool OnlyPassesOn(const ErrorStep& step, const ErrorStep& deeper) {
  constexpr HRESULT vague[] = {E_FAIL, E_PENDING, E_INVALIDARG, E_NOINTERFACE, E_FILE_NOT_FOUND};
  return step.message.empty() && (step.code == deeper.code || std::ranges::find(vague, step.code) != std::end(vague));
}

// Returns the error itself, after its place (the nearest function and argument above it), and then what the steps on
// the way up add. A missing file and a cancelled read need no place.
static String FormatForUsers(std::vector<ErrorStep> steps) {
  UseTypedNames(steps);
  const ErrorStep& failure = steps.back();
  if (steps.size() > 1 && failure.code == E_FILE_NOT_FOUND && failure.message.empty()) return ExplainMissing(failure);
  if (steps.front().code == E_CANCELLED) return failure.Text();
  String shown = failure.Text();
  bool isPlaced = false;
  for (std::size_t i = steps.size() - 1; i-- > 0;) {
    ErrorStep step = steps[i];
    if (!OnlyPassesOn(step, steps[i + 1])) {
      // Without an argument or a file, a repeated code only means that a function fails if its input does.
      const bool namesFile = step.context.find(u'/') != String::npos;
      const bool isRepeated = step.code == steps[i + 1].code && step.argument.empty() && !namesFile;
      if (!isRepeated && step.Text() != steps[i + 1].Text()) shown += u"\n" + step.Text();
      continue;
    }
    if (step.file == steps[i + 1].context || step.file == steps[i + 1].file) step.file.clear();
    if (const String place = step.Place(); !place.empty() && !isPlaced) {
      shown = place + u": " + shown;
      isPlaced = true;
    }
  }
  return shown;
}

// Fewer threads need less memory, because each thread has its own blocks.
static String AdviceFor(HRESULT failure) {
  const bool usesSeveralThreads = failure == E_OUTOFMEMORY && AllowedThreads(GetProcessorCount()) > 1;
  return usesSeveralThreads ? u" --threads 1 needs less." : u"";
}

WarningListener::WarningListener(std::function<void(const std::string&)> receive)
    : m_receive(std::move(receive)), m_outer(std::exchange(innermost, this)) {}
WarningListener::~WarningListener() { innermost = m_outer; }

void Warn(const std::string& message) {
  if (innermost && innermost->m_received.insert(message).second) innermost->m_receive(message);
}

void ThrowError(const std::string& message) { throw std::runtime_error(message); }

std::string LibraryError(HRESULT result) {
  if (const std::vector<ErrorStep> steps = ErrorSteps(); !steps.empty())
    return ToUtf8(FormatForUsers(steps) + AdviceFor(steps.back().code));
  const char16_t* const meaning = RasterErrorMessage(result);
  return ToUtf8((meaning ? meaning : RasterErrorMessage(E_FAIL)) + AdviceFor(result));
}

void ThrowIfFailed(HRESULT result) {
  if (Failed(result)) ThrowError(LibraryError(result));
}

std::string JoinNames(const std::vector<std::string>& items) {
  std::string list;
  for (const std::string& item : items) list += (list.empty() ? "" : ", ") + item;
  return list.empty() ? "none" : list;
}

}  // namespace tovi::texts
