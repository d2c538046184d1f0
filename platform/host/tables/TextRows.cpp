#include "platform/host/tables/TextRows.h"

#include <cpl_csv.h>
#include <cpl_vsi.h>

#include <algorithm>

#include "platform/host/gdal/FileBytes.h"
#include "platform/host/gdal/GdalSetup.h"

namespace tovi {
namespace {

bool EndsLine(char c) { return c == '\n' || c == '\r'; }

// Writes a value without the quotes around it, where it was or before, and goes on behind it. False when a quote has no
// partner.
bool MoveValue(const char*& at, const char* end, char separator, char*& out) {
  const auto isWithin = [&] { return at < end && *at != separator && !EndsLine(*at); };
  while (isWithin() && *at == ' ') *out++ = *at++;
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

}  // namespace

HRESULT TextRows::Read(const std::string& file, TextView shownPath) {
  GByte* bytes = nullptr;
  vsi_l_offset size = 0;
  if (!VSIIngestFile(nullptr, file.c_str(), &bytes, &size, -1)) return ChainGdalError(shownPath);
  m_text.reset(bytes);
  char* const text = reinterpret_cast<char*>(bytes);
  const char* const stray = Parse(text, text + size);
  if (!stray) return m_names.empty() ? ChainError(E_FAIL, shownPath, {}, u"It is empty.") : S_OK;
  const std::string before = FileBytes(file).At(0, static_cast<std::size_t>(stray - text));
  return ChainError(E_FAIL, shownPath, {},
                    FormatString(u"Line %lld has a quote at the beginning of a value and none at its end.",
                                 static_cast<long long>(std::ranges::count(before, '\n') + 1)));
}

// Names are words: a line with a number that has no quotes is the first row.
bool TextRows::HasNames(const char* line, const char* end) const {
  const std::string_view whole(line, static_cast<std::size_t>(end - line));
  for (std::size_t at = 0; at <= whole.size();) {
    const std::size_t next = std::min(whole.find(m_separator, at), whole.size());
    double number = 0;
    if (ParseNumber(FromUtf8(whole.substr(at, next - at)), number)) return false;
    at = next + 1;
  }
  return true;
}

const char* TextRows::Parse(char* text, const char* end) {
  const char* at = std::string_view(text, end).starts_with("\xEF\xBB\xBF") ? text + 3 : text;
  at = std::find_if_not(at, end, EndsLine);
  const char* const lineEnd = std::find_if(at, end, EndsLine);
  m_separator = CSVDetectSeperator(std::string(at, lineEnd).c_str());
  if (m_separator == ' ' && at < end && *at == '#') ++at;  // "# x y z" names three columns
  const bool hasNames = HasNames(at, lineEnd);
  char* out = text;
  std::size_t columns = 0;
  while (at < end) {
    m_rows.push_back(static_cast<std::size_t>(out - text));
    for (bool goesOn = true; goesOn; *out++ = '\0') {
      while (m_separator == ' ' && *at == ' ') ++at;  // columns of numbers are often aligned
      if (const char* const start = at; !MoveValue(at, end, m_separator, out)) return start;
      goesOn = at < end && *at == m_separator;
      if (m_rows.size() == 1) ++columns;
      if (at < end) ++at;
    }
    at = std::find_if_not(at, end, EndsLine);
  }
  m_rows.push_back(static_cast<std::size_t>(out - text));
  m_names.resize(columns);
  if (!hasNames || columns == 0) return nullptr;
  std::vector<std::string_view> names;
  Split(0, names);
  m_names.assign(names.begin(), names.end());
  m_rows.erase(m_rows.begin());
  return nullptr;
}

void TextRows::Split(std::size_t row, std::vector<std::string_view>& values) const {
  const char* const text = reinterpret_cast<const char*>(m_text.get());
  const char *at = text + m_rows[row], *const end = text + m_rows[row + 1];
  values.assign(m_names.size(), {});
  for (std::string_view& value : values) {
    if (at >= end) break;
    value = at;
    at += value.size() + 1;
  }
}

}  // namespace tovi
