#include "platform/toolkit/binding/BoundArguments.h"

#include "platform/runtime/ErrorInfo.h"
#include "platform/runtime/Files.h"
#include "platform/toolkit/arguments/ArgumentValues.h"
#include "platform/toolkit/arguments/IdleArguments.h"
#include "platform/toolkit/arguments/Naming.h"
#include "platform/toolkit/arguments/Template.h"
#include "platform/toolkit/binding/RasterFunction.h"
#include "platform/toolkit/log/RasterLog.h"

namespace tovi {

// Returns the file that an argument names; empty if it names none.
static String FileNamedBy(const BasicFunctionArguments& arguments, const char16_t* name) {
  const Variant value = arguments.Value(name);
  const ArgumentRow* const row = arguments.FindRow(name);
  const bool isFile = value.vt == VT_BSTR && row && KindOfPaths(row, name) == PathsOf::Files;
  const String path(isFile ? FilePathIn(View(value.bstrVal)) : TextView());
  return ExtensionOf(path).empty() ? String() : path;
}

String BoundArguments::FunctionName() const { return m_function.m_name; }

std::optional<bool> BoundArguments::HostWantsReaderGrid() const {
  if (m_function.m_resampling == resamplingUndecided) return std::nullopt;
  return m_function.m_resampling != VARIANT_FALSE;
}

HRESULT BoundArguments::Refuse(const char16_t* argument, HRESULT code, TextView message) const {
  ComPtr<IUnknown> stored;
  if (argument && message.empty() && IsEmpty(arguments.Value(argument))) arguments.GetObject(argument, &stored);
  const BString variable = CallGetter(stored.Query<IRasterFunctionVariable>(), &IRasterFunctionVariable::get_Name);
  String reason = variable.IsEmpty() ? String(message) : FormatString(u"The variable %s has no value.", variable);
  if (reason.empty()) reason = WhyRefused(arguments, About().rows, argument, code);
  const String file = argument ? FileNamedBy(arguments, argument) : String();
  const bool isMissing = !file.empty() && !FileExists(file) && reason.empty();
  ChainError({.code = isMissing ? E_FILE_NOT_FOUND : code,
              .context = FunctionName(),
              .argument = String(View(argument)),
              .file = file,
              .message = reason});
  return code;
}

void BoundArguments::Warn(TextView sentence) const {
  if (sentence.empty() || std::ranges::find(m_warnings, sentence) != m_warnings.end()) return;
  RasterLogMessage(ToUtf8(sentence));
  m_warnings.emplace_back(sentence);
}

void BoundArguments::WarnOfCount(const char16_t* name, std::size_t given, std::size_t needed) const {
  if (given != needed) Warn(FormatString(u"%s has %d values, and needs %d.", name, given, needed));
}

void BoundArguments::WarnIfGiven(const ArgumentRow& idle, TextView reason) const {
  if (!IsInnerFunction() && DiffersFromDefault(arguments, idle))
    Warn(FormatString(u"%s does nothing: %s", idle.name, reason));
}

void BoundArguments::WarnOfIdleArguments(std::span<const ArgumentRow> rows, const Raster* input) const {
  const BasicFunctionArguments& settings = m_argumentsWithSettings ? *m_argumentsWithSettings : arguments;
  for (const String& sentence : FindIdleArguments(arguments, settings, rows, input)) Warn(sentence);
}

const FunctionClass& BoundArguments::About() const { return m_function.m_about; }
ExpressionPart BoundArguments::Part() const { return m_function.m_expressionPart; }
bool BoundArguments::IsInnerFunction() const { return m_function.m_isInnerFunction; }
rstPixelType BoundArguments::RequestedType() const { return m_function.RequestedType(); }
rstPixelType BoundArguments::RequestedOrDeclaredType() const { return m_function.m_requestedType; }
rstPixelType BoundArguments::RememberedType() const { return m_function.m_requestedOrChosenType; }

}  // namespace tovi
