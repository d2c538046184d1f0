#include "functions/change/ClassTransitions.h"

namespace tovi {

// Returns the index of the class with the same value, or -1.
static std::int32_t FindSame(const ClassRecord& record, const std::vector<ClassRecord>& classes) {
  const auto found = std::ranges::find(classes, record.value, &ClassRecord::value);
  return found == classes.end() ? -1 : static_cast<std::int32_t>(found - classes.begin());
}

// The same class may have different values in the two years. If one table contains all names of the other, classes are
// matched by name, and the later classes get the values of the earlier ones.
static void MatchByName(const ClassTable& from, ClassTable& to) {
  std::map<String, std::int32_t> values;
  for (const ClassRecord& record : from.classes)
    if (!values.emplace(record.name, record.value).second) return;  // two classes have the same name
  std::vector<ClassRecord> renumbered = to.classes;
  std::size_t shared = 0;
  std::int32_t largest = std::max(from.largestValue, to.largestValue);
  for (ClassRecord& record : renumbered) {
    const auto known = values.extract(record.name);
    if (known) record.value = known.mapped();
    else if (FindSame(record, from.classes) >= 0) record.value = ++largest;
    shared += !known.empty();
  }
  if (shared < std::min(from.classes.size(), renumbered.size())) return;
  to.classes = std::move(renumbered);
  to.largestValue = largest;
}

static HRESULT ChooseColour(const ClassRecord& from, const ClassRecord& to, TransitionColour choice,
                            std::array<std::int16_t, 3>& out) {
  switch (choice) {
    case TransitionColour::Average:
      for (std::size_t i = 0; i < 3; ++i) out[i] = static_cast<std::int16_t>((from.colour[i] + to.colour[i]) / 2);
      return S_OK;
    case TransitionColour::From: out = from.colour; return S_OK;
    case TransitionColour::To: out = to.colour; return S_OK;
  }
  return E_NOTIMPL;
}

std::int32_t ClassTransitions::Append(ClassRecord record) {
  m_classes.push_back(std::move(record));
  return static_cast<std::int32_t>(m_classes.size()) - 1;
}

// Appends a class that several pairs share. It is transparent white.
std::int32_t ClassTransitions::AppendShared(const char16_t* name, const char16_t* fromAndToName) {
  return Append({m_nextUnusedValue++, name, fromAndToName, fromAndToName, {255, 255, 255}, 0});
}

HRESULT ClassTransitions::AppendPairs(const ClassTable& from, const ClassTable& to, bool keepsUnchanged,
                                      TransitionColour colour) {
  for (const ClassRecord& before : from.classes) {
    for (const ClassRecord& after : to.classes) {
      std::int32_t code = -1;
      if (before.value != after.value) {
        ClassRecord change{m_nextUnusedValue++, before.name + u"->" + after.name, before.name, after.name};
        RETURN_IF_FAILED(ChooseColour(before, after, colour, change.colour));
        code = Append(std::move(change));
      } else if (keepsUnchanged) {
        code = Append(colour == TransitionColour::To ? after : before);
      }
      m_codesOfPairs.push_back(code);
    }
  }
  return S_OK;
}

HRESULT ClassTransitions::Build(ClassTable from, ClassTable to, KeptTransitions kept, TransitionColour colour) {
  if (from.classes.empty() || to.classes.empty()) return E_INVALIDARG;
  MatchByName(from, to);
  const bool hasUnselectedClasses = from.hasUnselectedClasses || to.hasUnselectedClasses;
  const auto pairs = static_cast<std::int64_t>(from.classes.size()) * static_cast<std::int64_t>(to.classes.size());
  const std::int64_t unchangedPairs =
      std::ranges::count_if(from.classes, [&](const ClassRecord& record) { return FindSame(record, to.classes) >= 0; });
  const bool sharesUnchanged = kept == KeptTransitions::Changed, sharesChanged = kept == KeptTransitions::Unchanged;
  const std::int64_t sharedPairs = sharesUnchanged ? unchangedPairs : sharesChanged ? pairs - unchangedPairs : 0;
  const std::int64_t count = pairs - sharedPairs + (sharedPairs > 0) + hasUnselectedClasses;  // with shared classes
  const std::int32_t largest = std::max(from.largestValue, to.largestValue);
  if (count > noData || largest >= std::numeric_limits<std::int32_t>::max() - count) return E_INVALIDARG;
  m_nextUnusedValue = largest + 1;
  m_columns = to.classes.size();

  if (sharesChanged) {
    for (const ClassRecord& record : from.classes) {
      const std::int32_t column = FindSame(record, to.classes);
      if (column < 0) m_codesOfUnchanged.emplace_back();
      else
        m_codesOfUnchanged.push_back(
            {column, Append(colour == TransitionColour::To ? to.classes[static_cast<std::size_t>(column)] : record)});
    }
  } else {
    RETURN_IF_FAILED(AppendPairs(from, to, /*keepsUnchanged=*/!sharesUnchanged, colour));
  }
  if (hasUnselectedClasses) m_codeOfOther = AppendShared(u"Other", u"Other");
  if (sharedPairs > 0 && sharesChanged) m_codeOfChanged = AppendShared(u"Changed", u"Any");
  if (sharedPairs > 0 && sharesUnchanged) std::ranges::replace(m_codesOfPairs, -1, AppendShared(u"No Change", u"Same"));
  m_classOfEarlierValue = std::move(from.indexOfPixel);
  m_classOfLaterValue = std::move(to.indexOfPixel);
  return S_OK;
}

}  // namespace tovi
