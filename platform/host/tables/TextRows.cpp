#include "platform/host/tables/TextRows.h"

#include <cpl_string.h>
#include <ogrsf_frmts.h>

#include <map>

#include "platform/host/gdal/FileBytes.h"
#include "platform/host/gdal/GdalSetup.h"
#include "platform/host/tables/TableText.h"

namespace tovi {
namespace {

constexpr std::size_t enoughRows = 100;  // to learn how a text is written

bool EndsLine(char c) { return c == '\n' || c == '\r'; }
bool IsBlank(std::string_view text) { return text.find_first_not_of(' ') == text.npos; }

std::string ReadWhole(const FileBytes& file) {
  std::string bytes = file.At(0, file.Size());
  // Office programs write tables also in UTF-16, with a mark of their bytes' order.
  const std::size_t low = bytes.starts_with("\xFF\xFE") ? 0 : 1;
  if (low == 1 && !bytes.starts_with("\xFE\xFF")) return bytes;
  const auto at = [&](std::size_t place) { return static_cast<unsigned char>(bytes[place]); };
  String text;
  for (std::size_t i = 2; i + 1 < bytes.size(); i += 2)
    text += static_cast<char16_t>(at(i + low) | at(i + 1 - low) << 8);
  return ToUtf8(text);
}

// The mark that stands equally often in most of the first lines, outside quotes. Blanks part columns in all lines
// alike, but for comments.
char FindSeparator(const char* at, const char* end) {
  constexpr std::string_view marks = "\t;|, ";
  std::map<std::size_t, std::size_t> lines[marks.size()];  // with so many of a mark
  std::size_t counts[marks.size()] = {}, lineCount = 0;
  bool isQuoted = false, isComment = false, hasText = false;
  for (char before = '\n'; lineCount < enoughRows; before = *at++) {
    const bool isEnd = at == end || EndsLine(*at);
    if (!isQuoted && isEnd && !EndsLine(before)) {
      lineCount += !isComment;
      for (std::size_t i = 0; i < marks.size(); ++i) lines[i][std::exchange(counts[i], 0)] += !isComment;
      hasText = false;
    }
    if (at == end) break;
    if (EndsLine(before)) isComment = *at == '#';
    const std::size_t mark = marks.find(*at);
    if (*at == '"' && (isQuoted || before == '"' || EndsLine(before) || marks.find(before) != marks.npos))
      isQuoted = !isQuoted;
    else if (!isQuoted && mark != marks.npos && *at != ' ') ++counts[mark];
    if (isQuoted || isEnd || *at == ' ') continue;
    if (before == ' ' && hasText) ++counts[marks.size() - 1];
    hasText = true;
  }
  char found = ',';
  std::size_t most = 0;
  for (std::size_t i = 0; i < marks.size(); ++i)
    for (const auto& [count, times] : lines[i])
      if (count > 0 && times > most && (marks[i] != ' ' || (most == 0 && times == lineCount))) {
        most = times;
        found = marks[i];
      }
  return found;
}

// Writes a value without the quotes around it, where it was or before, and goes on behind it. False when a quote has no
// partner.
bool MoveValue(const char*& at, const char* end, char separator, char*& out) {
  const auto isWithin = [&] { return at < end && *at != separator && !EndsLine(*at); };
  while (isWithin() && *at == ' ') *out++ = *at++;
  if (at + 1 < end && *at == '=' && at[1] == '"') ++at;  // ="007" keeps office programs from taking it for a number
  if (at < end && *at == '"') {
    for (++at; at < end; ++at) {
      if (*at == '"' && *++at != '"') break;  // behind the text there is a zero
      if (*at != '\r') *out++ = *at;
    }
    if (at[-1] != '"') return false;
    while (isWithin() && *at == ' ') *out++ = *at++;
    return !isWithin();
  }
  while (isWithin()) *out++ = *at++;
  return true;
}

// ---- what a row is

enum class Kind { Gap, Word, Number, Year };  // years, and months and days in digits, may be names of columns

Kind KindOf(std::string_view value) {
  const String text(Trim(FromTableText(value)));
  if (IsGap(text)) return Kind::Gap;
  double date = 0;
  const std::optional<WrittenNumber> number = ReadWrittenNumber(text);
  if (!number) {
    const auto isDate = [&](const String& read) { return ParseDate(read, date); };
    return isDate(SpacedDate(text)) || isDate(DateWithYearBehind(text, false)) ? Kind::Number : Kind::Word;
  }
  return number->isWhole && !DateInDigits(number->value).empty() ? Kind::Year : Kind::Number;
}

// Behind the marks between values, as in a sentence.
bool HasBlanks(std::span<const std::string_view> values) {
  return std::ranges::any_of(values.subspan(1), [](std::string_view value) { return value.starts_with(' '); });
}

using Kinds = std::vector<Kind>;
Kinds KindsOf(const std::vector<std::string_view>& values) { return ListOf(values, KindOf); }

// Whether a row with numbers holds names all the same: years above other values, or numbers beside a word that stands
// above numbers.
bool AreNames(const Kinds& row, std::span<const Kinds> below) {
  const auto areBelow = [&](std::size_t column, auto fits) {
    std::ptrdiff_t most = 0;
    for (const Kinds& one : below)
      if (column < one.size() && one[column] != Kind::Gap) most += fits(one[column]) ? 1 : -1;
    return most > 0;
  };
  bool areYears = true, isAboveOthers = false;
  for (std::size_t i = 0; i < row.size(); ++i) {
    if (row[i] == Kind::Word && areBelow(i, [](Kind kind) { return kind != Kind::Word; })) return true;
    areYears = areYears && row[i] != Kind::Number;
    isAboveOthers =
        isAboveOthers || (row[i] == Kind::Year && areBelow(i, [](Kind kind) { return kind != Kind::Year; }));
  }
  return areYears && isAboveOthers;
}

}  // namespace

HRESULT TextRows::Read(const std::string& file, TextView shownPath) {
  const FileBytes bytes(file);
  m_text = ReadWhole(bytes);
  if (m_text.empty() && (bytes.Size() > 0 || !bytes.IsOpen()))
    return ChainError(E_FAIL, shownPath, {}, u"It cannot be read.");
  const char* const stray = Parse();
  if (!stray) {
    FindNames();
    return m_names.empty() ? ChainError(E_FAIL, shownPath, {}, u"It is empty.") : S_OK;
  }
  std::string before = ReadWhole(bytes);  // the beginning of the first one has been written over
  before.resize(static_cast<std::size_t>(stray - m_text.data()));
  return ChainError(E_FAIL, shownPath, {},
                    FormatString(u"Line %lld has a quote at the beginning of a value and none at its end.",
                                 static_cast<long long>(std::ranges::count(before, '\n') + 1)));
}

// GDAL finds names only in the first row, and only above values of other types.
void TextRows::Read(OGRLayer& sheet) {
  const OGRFeatureDefn& columns = *sheet.GetLayerDefn();
  const int count = columns.GetFieldCount();
  bool hasNames = false;
  for (int i = 0; i < count; ++i) {
    const OGRFieldType type = columns.GetFieldDefn(i)->GetType();
    m_cells.push_back(type == OFTInteger || type == OFTInteger64 || type == OFTReal ? Cells::Numbers : Cells::Texts);
    hasNames = hasNames || !EQUAL(columns.GetFieldDefn(i)->GetNameRef(), CPLSPrintf("Field%d", i + 1));
  }
  if (hasNames) {
    for (int i = 0; i < count; ++i) m_text.append(columns.GetFieldDefn(i)->GetNameRef()) += '\0';
    AddRow(0, true);
  }
  m_separator = '\0';
  const bool areTexts = !hasNames && std::ranges::count(m_cells, Cells::Texts) == count;  // even below their names
  sheet.ResetReading();
  while (const OGRFeatureUniquePtr row{sheet.GetNextFeature()}) {
    const std::size_t start = m_text.size();
    bool hasWords = true, isEmpty = true;
    for (int i = 0; i < count; ++i) {
      const OGRFieldType type = columns.GetFieldDefn(i)->GetType();
      const std::string value = !row->IsFieldSetAndNotNull(i) ? std::string()
                                : type == OFTReal             ? ToUtf8(NumberToText(row->GetFieldAsDouble(i)))
                                                              : row->GetFieldAsString(i);
      isEmpty = isEmpty && IsBlank(value);
      // A word makes GDAL take a column for texts. Without one, all of its numbers are such.
      const bool mayBeWord = !IsBlank(value) && !(areTexts && m_rows.empty());
      Cells& cells = m_cells[static_cast<std::size_t>(i)];
      if (mayBeWord && cells == Cells::Texts && !ReadWrittenNumber(FromTableText(value))) cells = Cells::Both;
      hasWords = hasWords && (m_rows.size() >= enoughRows || KindOf(value) < Kind::Number);
      m_text.append(value) += '\0';
    }
    if (isEmpty) m_text.resize(start);
    else AddRow(start, hasWords);
  }
  m_rows.push_back(m_text.size());
  FindNames();
}

// A line with a number that has no quotes mostly holds no names.
bool TextRows::HasWords(const char* line, const char* end) const {
  const std::string_view whole(line, static_cast<std::size_t>(end - line));
  for (std::size_t at = 0; at <= whole.size();) {
    const std::size_t next = std::min(whole.find(m_separator, at), whole.size());
    const String value(Trim(FromTableText(whole.substr(at, next - at))));
    const bool hasUnit = !value.empty() && (value.back() < u'0' || value.back() > u'9');  // "95%" may be a name
    if (!hasUnit && ReadWrittenNumber(value)) return false;
    at = next + 1;
  }
  return true;
}

const char* TextRows::Parse() {
  char* const text = m_text.data();
  const char* const end = text + m_text.size();
  const char* at = std::string_view(text, end).starts_with("\xEF\xBB\xBF") ? text + 3 : text;
  at = std::find_if_not(at, end, EndsLine);
  // Office programs write and read "sep=;" above a table.
  if (end - at > 5 && EQUALN(at, "sep=", 4) && EndsLine(at[5])) {
    m_separator = at[4];
    at = std::find_if_not(at + 5, end, EndsLine);
  } else {
    m_separator = FindSeparator(at, end);
  }
  char* out = text;
  while (at < end) {
    char* const start = out;
    const bool hasWords = m_haveWords.size() < enoughRows && HasWords(at, std::find_if(at, end, EndsLine));
    bool isEmpty = true;
    for (bool goesOn = true; goesOn; *out++ = '\0') {
      while (m_separator == ' ' && *at == ' ') ++at;  // columns of numbers are often aligned
      const char* const value = out;
      if (const char* const from = at; !MoveValue(at, end, m_separator, out)) return from;
      isEmpty = isEmpty && IsBlank({value, static_cast<std::size_t>(out - value)});
      goesOn = at < end && *at == m_separator;
      if (at < end) ++at;
    }
    if (isEmpty) out = start;
    else AddRow(static_cast<std::size_t>(start - text), hasWords);
    at = std::find_if_not(at, end, EndsLine);
  }
  m_rows.push_back(static_cast<std::size_t>(out - text));
  return nullptr;
}

void TextRows::AddRow(std::size_t start, bool hasWords) {
  m_rows.push_back(start);
  if (m_haveWords.size() < enoughRows) m_haveWords.push_back(hasWords);
}

// Titles and comments above the names have fewer values, and the names may stand behind a mark of comments.
void TextRows::FindNames() {
  if (Count() == 0) return;
  std::vector<Values> rows;
  for (std::size_t i = 0; i < std::min(Count(), enoughRows); ++i) rows.push_back(ValuesOf(i));
  const auto filled = [](const Values& row) {
    return row.size() - static_cast<std::size_t>(std::ranges::count_if(row, IsBlank));
  };
  const auto usual = [&](auto count) {
    std::vector<std::size_t> counts = ListOf(rows, count);
    std::ranges::nth_element(counts, counts.begin() + std::ssize(counts) / 2);
    return counts[counts.size() / 2];
  };
  const auto sizeOf = [](const Values& row) {
    return row.size() -
           static_cast<std::size_t>(std::ranges::find_if_not(row.rbegin(), row.rend(), IsBlank) - row.rbegin());
  };
  const std::size_t usualSize = usual(sizeOf), usualFilled = usual(filled);
  const auto isAbove = [&](std::size_t i) {
    const Values& row = rows[i];
    return row[0].starts_with('#') || sizeOf(row) < usualSize ||
           (usualFilled > 1 && filled(row) == 1 && !IsBlank(row[0])) ||
           (i + 1 < rows.size() && HasBlanks(row) && !HasBlanks(rows[i + 1]));
  };
  std::size_t first = 0;
  while (first < rows.size() && isAbove(first)) ++first;
  std::vector<Kinds> below;
  for (std::size_t i = first + 1; i < rows.size(); ++i) below.push_back(KindsOf(rows[i]));
  std::size_t start = first;
  Values names;
  if (first < rows.size() && (m_haveWords[first] || AreNames(KindsOf(rows[first]), below))) {
    names = rows[first];
    ++start;
  } else if (first > 0) {
    names = rows[first - 1];
    if (names[0].starts_with('#')) names[0].remove_prefix(1);
    if (names.size() > 1 && IsBlank(names[0])) names.erase(names.begin());
    if (names.size() < 2 && usualSize > 1) names.clear();
  }
  if (names.empty()) m_names.resize(first < rows.size() ? rows[first].size() : usualSize);
  else m_names.assign(names.begin(), names.end());
  m_rows.erase(m_rows.begin(), m_rows.begin() + static_cast<std::ptrdiff_t>(start));
  DropRemarks();
}

// Sources and notes below a table, and units below its names, are words in columns of numbers. Such words may go on
// behind a comma. Files that were joined repeat the names.
void TextRows::DropRemarks() {
  const std::size_t count = Count();
  std::vector<std::size_t> words(m_names.size()), numbers(m_names.size());
  for (std::size_t row = 0; row < std::min(count, enoughRows); ++row) {
    const Kinds kinds = KindsOf(ValuesOf(row));
    for (std::size_t i = 0; i < std::min(kinds.size(), m_names.size()); ++i)
      if (kinds[i] != Kind::Gap) ++(kinds[i] == Kind::Word ? words : numbers)[i];
  }
  const bool haveBlanks = count > 0 && HasBlanks(ValuesOf(0));
  const auto isRemark = [&](const Values& row) {
    for (std::size_t i = 0; i < row.size(); ++i) {
      const Kind kind = KindOf(row[i]);
      const bool isWord = kind == Kind::Word && (i >= numbers.size() || numbers[i] > words[i]);
      if (kind != Kind::Gap && !isWord && (i == 0 || haveBlanks || !row[i].starts_with(' '))) return false;
    }
    return m_names.size() > 1;
  };
  std::size_t kept = 0;
  for (std::size_t row = 0; row < count; ++row) {
    const bool isNearEnd = row < enoughRows || row + enoughRows >= count;
    const bool mayRepeat = !m_names[0].empty() && m_text[m_rows[row]] == m_names[0][0];
    const Values values = isNearEnd || mayRepeat ? ValuesOf(row) : Values();
    if ((isNearEnd && isRemark(values)) || (mayRepeat && std::ranges::equal(values, m_names)))
      std::fill(m_text.data() + m_rows[row], m_text.data() + m_rows[row + 1], '\0');  // belongs to the row before
    else m_rows[kept++] = m_rows[row];
  }
  m_rows[kept] = m_rows[count];
  m_rows.resize(kept + 1);
}

TextRows::Values TextRows::ValuesOf(std::size_t row, Values values) const {
  values.clear();
  const char* const end = m_text.data() + m_rows[row + 1];
  for (const char* at = m_text.data() + m_rows[row]; at < end; at += values.back().size() + 1) values.emplace_back(at);
  return values;
}

}  // namespace tovi
