#include "functions/radiometry/ReflectanceFunctionArguments.h"

namespace tovi {

void ReflectanceFunctionArguments::Complete(const ArgumentRow& argument, const Variant& value) {
  Variant given;
  GetValue(argument.name, &given);
  if (Succeeded(PutValue(argument.name, value))) m_completions.push_back({argument.name, std::move(given), value});
}

void ReflectanceFunctionArguments::TakeBackCompletions() {
  for (const auto& [name, given, completed] : std::exchange(m_completions, {})) {
    Variant value;
    GetValue(name, &value);
    if (!tovi::IsEqual(value, completed)) continue;
    if (IsEmpty(given)) Remove(name);
    else PutValue(name, given);
  }
}

}  // namespace tovi
