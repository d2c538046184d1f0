/*
 * Evaluates the conditions that tie an argument to others or to a kind of input, and words the
 * results for users. FindIdleArguments reports given arguments without an effect, and FindMissing
 * looks for needed ones that are absent while their conditions hold. Both judge another argument's
 * value with Accepts, so they agree on when a condition is met. AcceptedBy and RefusedBy supply
 * the value names for the sentences, including those of WhyNeeded and DependenceOf.
 */
#include "platform/toolkit/arguments/IdleArguments.h"

#include "platform/toolkit/arguments/TypedArguments.h"

namespace tovi {

ProvidedFunction<std::span<const ArgumentRow>(IRasterFunction* function, const BasicFunctionArguments& arguments)>
    declaredRows;

// The result points into `rows`, so it must not outlive them.
static const ArgumentRow* FindRow(std::span<const ArgumentRow> rows, TextView name) {
  const auto found = std::ranges::find(rows, name, [](const ArgumentRow& row) { return TextView(row.name); });
  return found == rows.end() ? nullptr : &*found;
}

// An empty Variant, an empty text and an empty list count as not given. A number 0 or the value
// false is given.
static bool IsGiven(const Variant& value) {
  if (IsEmpty(value) || (value.vt == VT_BSTR && View(value.bstrVal).empty())) return false;
  const auto list = ObjectOf<IArray>(value);
  return !list || !ElementsOf(list.Get()).empty();
}

static bool IsDefault(const ArgumentRow& row, const Variant& value) {
  if (row.kind == ArgumentKind::Boolean) return To<bool>(value) == (row.fallback != 0);
  if (row.kind == ArgumentKind::Text) return EqualNoCase(To<String>(value), View(row.text));
  // A list is the default only if each number equals the fallback: with fallback 1, "1 1 1" is and
  // "1 2 1" is not.
  if (HasDefaultNumbers(row))
    return std::ranges::all_of(NumbersOf(value), [&](double number) { return number == row.fallback; });
  double number = 0;
  // A value that cannot be read as a number counts as different from the default.
  return TakesNumber(row) && To(value, number) && number == row.fallback;
}

// There are three kinds of condition: a certain text, compared without regard to case; any given
// value, if `count` is 0; or one of the listed numbers.
static bool Accepts(const OtherArgument& other, const ArgumentRow& row, const Variant& value) {
  if (other.text) return EqualNoCase(detail::Typed<String>::Read(row, value), other.text);
  if (other.count == 0) return IsGiven(value);
  const std::int32_t number = row.kind == ArgumentKind::Boolean ? std::int32_t{detail::Typed<bool>::Read(row, value)}
                                                                : detail::Typed<std::int32_t>::Read(row, value);
  // Only the first `count` entries are part of the condition. A Boolean is compared as 1 or 0.
  return std::ranges::count(std::span(other.values).first(other.count), number) > 0;
}

// Returns the accepted values, like "PercentClip or Histogram".
static String AcceptedBy(const OtherArgument& other, const ArgumentRow* row) {
  if (other.text) return other.text;
  String list;
  for (std::size_t i = 0; i < other.count; ++i) {
    const std::int32_t number = other.values[i];
    // The digits remain only if neither a Boolean nor a choice supplies a name.
    String name = NumberToText(std::int64_t{number});
    if (row && row->kind == ArgumentKind::Boolean) name = number != 0 ? u"true" : u"false";
    for (const Choice& choice : row ? row->choices : std::span<const Choice>())
      if (choice.value == number) name = choice.name;
    // For three values the separators are none, a comma and "or", which gives "A, B or C".
    list += (i == 0 ? u"" : i + 1 < other.count ? u", " : u" or ") + name;
  }
  return list;
}

// Returns the only choice that is not accepted, which is a shorter text; empty if there are several.
static String RefusedBy(const OtherArgument& other, const ArgumentRow* row) {
  // With four choices and three accepted values, one choice is left over. This relies on the
  // accepted values being different choices of that row.
  if (!row || other.count == 0 || row->choices.size() != other.count + 1) return {};
  const std::span accepted = std::span(other.values).first(other.count);
  const auto isRefused = [&](const Choice& choice) { return std::ranges::count(accepted, choice.value) == 0; };
  const auto refused = std::ranges::find_if(row->choices, isRefused);
  return refused == row->choices.end() ? String() : refused->name;
}

// Returns the text that follows "does nothing"; empty if the argument has an effect.
static String WhyIdle(const BasicFunctionArguments& settings, std::span<const ArgumentRow> rows, const ArgumentRow& row,
                      const Raster* input) {
  // The first condition that fails supplies the text. An argument also takes over the reason of
  // the one it depends on: if A needs B to be 2, and B is 2 but does nothing without C, the text
  // for A is " without C." as well.
  const OtherArgument& other = row.onlyWith;
  // If no row has the name, the pointer is null and the condition counts as met.
  const ArgumentRow* const needed = other.name ? FindRow(rows, other.name) : nullptr;
  const ArgumentRow* const preferred = row.onlyWithout ? FindRow(rows, row.onlyWithout) : nullptr;
  if (row.hasNoEffect) return u".";
  if (needed && !Accepts(other, *needed, settings.ValueOf(*needed))) {
    if (const String refused = RefusedBy(other, needed); !refused.empty())
      return FormatString(u" with %s %s.", other.name, refused);
    const String accepted = AcceptedBy(other, needed);
    return accepted.empty() ? FormatString(u" without %s.", other.name)
                            : FormatString(u" unless %s is %s.", other.name, accepted);
  }
  // Tests the other argument only if it needs certain values: two arguments that require each other would cause endless
  // recursion.
  if (needed && (other.count > 0 || other.text) && DiffersFromDefault(settings, *needed))
    if (String reason = WhyIdle(settings, rows, *needed, input); !reason.empty()) return reason;
  // The preferred argument wins only if it has an effect itself; one that is idle does not
  // displace this one.
  if (preferred && DiffersFromDefault(settings, *preferred) && WhyIdle(settings, rows, *preferred, input).empty())
    return FormatString(u", because %s has priority.", preferred->name);
  // Without an input this condition cannot be tested, and the argument is not reported because of
  // it.
  if (row.onlyFor && input && !row.onlyFor->includes(*input))
    return FormatString(u" here: it is only for %s.", row.onlyFor->name);
  return {};
}

bool DiffersFromDefault(const BasicFunctionArguments& arguments, const ArgumentRow& row) {
  const Variant value = arguments.ValueOf(row);
  return IsGiven(value) && !IsDefault(row, value);
}

std::vector<String> FindIdleArguments(const BasicFunctionArguments& arguments, const BasicFunctionArguments& settings,
                                      std::span<const ArgumentRow> rows, const Raster* input) {
  std::vector<String> sentences;
  for (const ArgumentRow& row : rows) {
    // `arguments` decides what is worth reporting, while WhyIdle tests the conditions on the
    // values in `settings`.
    if (!DiffersFromDefault(arguments, row)) continue;
    if (const String reason = WhyIdle(settings, rows, row, input); !reason.empty())
      sentences.push_back(String(row.name) + u" does nothing" + reason);
  }
  return sentences;
}

// Returns a reference so that callers can change the count. Each thread has its own, starting at
// 0.
std::int64_t& SliceMergeCount() {
  static thread_local std::int64_t count = 0;
  return count;
}

// Returns the first missing argument in the order of the rows, or null if there is none.
const ArgumentRow* FindMissing(Need need, const BasicFunctionArguments& arguments, std::span<const ArgumentRow> rows) {
  for (const ArgumentRow& row : rows) {
    if (row.need != need || IsGiven(arguments.ValueOf(row))) continue;
    const ArgumentRow* const other = FindRow(rows, View(row.onlyWith.name));
    // Another argument that takes its place removes the need, but only if it differs from its
    // default.
    const bool isReplaced = row.onlyWithout && DiffersFromDefault(arguments, *FindRow(rows, row.onlyWithout));
    // If onlyWith names no row, the argument is needed in any case; otherwise only while the other
    // one has an accepted value.
    if (!isReplaced && (!other || Accepts(row.onlyWith, *other, arguments.ValueOf(*other)))) return &row;
  }
  return nullptr;
}

String WhyNeeded(const ArgumentRow& missing, std::span<const ArgumentRow> rows) {
  const OtherArgument& other = missing.onlyWith;
  // The row must have a name in onlyWith, as it begins the sentence: "Method PercentClip or
  // Histogram needs it."
  return FormatString(u"%s %s needs it.", other.name, AcceptedBy(other, FindRow(rows, other.name)));
}

String DependenceOf(const ArgumentRow& row, const ArgumentRow* other) {
  String sentence;
  const auto add = [&](const String& condition) { sentence += (sentence.empty() ? u"Only " : u", ") + condition; };
  // The shorter negative form replaces "Only with". Later conditions are then joined by commas, as
  // in "Not with Method None, without Weights."
  if (const String refused = RefusedBy(row.onlyWith, other); !refused.empty()) {
    sentence = u"Not with " + String(other->name) + u" " + refused;
  } else if (row.onlyWith.name) {
    const String accepted = AcceptedBy(row.onlyWith, other);
    add(u"with " + String(row.onlyWith.name) + (accepted.empty() ? u"" : u" " + accepted));
  }
  if (row.onlyWithout) add(u"without " + String(row.onlyWithout));
  if (row.onlyFor) add(u"for " + String(row.onlyFor->name));
  // A row without conditions gives an empty text, not a lone full stop.
  return sentence.empty() ? sentence : sentence + u'.';
}

}  // namespace tovi
