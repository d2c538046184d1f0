#include "platform/host/gdal/StrayQuotes.h"

#include <cpl_conv.h>
#include <cpl_csv.h>
#include <cpl_string.h>
#include <cpl_vsi.h>

#include <algorithm>
#include <atomic>
#include <string_view>

namespace tovi {
namespace {

// Walks through the values of a text. A quote belongs around a value where the value starts with it and another one
// ends the value; all others are part of what they stand in.
class QuoteMender {
 public:
  explicit QuoteMender(std::string_view text) : m_text(text) {
    const std::string header(text.substr(0, text.find_first_of("\r\n")));
    m_separator = CSVDetectSeperator(header.c_str());
    m_separatorsInRow = std::ranges::count(header, m_separator);
  }
  // Empty when all quotes are in their places.
  std::string Mend();

 private:
  static constexpr std::size_t none = std::string_view::npos;

  bool EndsValue(std::size_t at) const {
    return at >= m_text.size() || m_text[at] == m_separator || m_text[at] == '\n' || m_text[at] == '\r';
  }
  std::size_t SkipBlanks(std::size_t at) const {
    while (m_separator != ' ' && at < m_text.size() && m_text[at] == ' ') ++at;
    return at;
  }
  std::size_t FindPartner(std::size_t opening, bool& hasOthers) const;
  bool AreWholeRows(std::size_t start, std::size_t end) const;
  void Replace(std::size_t start, std::size_t end, std::string_view value, bool hasPairs);

  const std::string_view m_text;
  char m_separator;
  std::ptrdiff_t m_separatorsInRow;
  std::string m_mended;
  std::size_t m_copied = 0;  // up to here
};

// Of the quote that a value starts with; none when it is a stray one. `hasOthers`: there are single quotes between
// them.
std::size_t QuoteMender::FindPartner(std::size_t opening, bool& hasOthers) const {
  hasOthers = false;
  const std::size_t line = m_text.find('\n', opening);  // ends there
  for (std::size_t at = opening + 1; (at = m_text.find('"', at)) != none; ++at) {
    if (at + 1 < m_text.size() && m_text[at + 1] == '"') {
      ++at;
      continue;
    }
    const bool hasLines = at > line;
    if (EndsValue(SkipBlanks(at + 1))) return hasLines && (hasOthers || AreWholeRows(opening, at)) ? none : at;
    // The next value starts with a quote of its own, or one further down has an inch.
    if (hasLines || m_text[at - 1] == m_separator) return none;
    hasOthers = true;
  }
  return none;
}

// Whether each line from one quote to the other has all columns: a text of several lines looks different.
bool QuoteMender::AreWholeRows(std::size_t start, std::size_t end) const {
  std::size_t line = m_text.rfind('\n', start) + 1;  // 0 in the first one
  std::ptrdiff_t lines = 0;
  for (; line <= end; ++lines) {
    const std::size_t next = std::min(m_text.find('\n', line), m_text.size());
    if (std::ranges::count(m_text.substr(line, next - line), m_separator) != m_separatorsInRow) return false;
    line = next + 1;
  }
  // Lines of an address may have as many commas as the table by chance.
  return m_separator == '\t' || (lines > 2 && m_separatorsInRow > 1);
}

void QuoteMender::Replace(std::size_t start, std::size_t end, std::string_view value, bool hasPairs) {
  m_mended += m_text.substr(m_copied, start - m_copied);
  m_mended += '"';
  for (std::size_t i = 0; i < value.size(); ++i) {
    m_mended += value[i];
    if (value[i] != '"') continue;
    m_mended += '"';
    if (hasPairs && i + 1 < value.size() && value[i + 1] == '"') ++i;
  }
  m_mended += '"';
  m_copied = end;
}

std::string QuoteMender::Mend() {
  std::size_t at = m_text.starts_with("\xEF\xBB\xBF") ? 3 : 0;
  for (; at < m_text.size(); ++at) {  // from the start of a value to that of the next with a quote
    std::size_t start = m_text.find('"', at);
    if (start == none) break;
    while (start > at && !EndsValue(start - 1)) --start;
    at = start;
    const std::size_t opening = SkipBlanks(at);
    bool hasOthers = false;
    const std::size_t partner =
        opening < m_text.size() && m_text[opening] == '"' ? FindPartner(opening, hasOthers) : none;
    if (partner != none) {
      at = SkipBlanks(partner + 1);
      if (hasOthers) Replace(start, at, m_text.substr(opening + 1, partner - opening - 1), true);
      continue;
    }
    while (!EndsValue(at)) ++at;
    const std::string_view value = m_text.substr(start, at - start);
    if (value.find('"') != none) Replace(start, at, value, false);
  }
  if (m_copied > 0) m_mended += m_text.substr(m_copied);
  return std::move(m_mended);
}

// Larger ones are no lists that people have typed, and would take too much memory.
bool IsTextTable(const std::string& file) {
  constexpr vsi_l_offset mostBytes = 1 << 28;
  const std::string extension = CPLGetExtension(file.c_str());
  VSIStatBufL state;
  return (EQUAL(extension.c_str(), "csv") || EQUAL(extension.c_str(), "tsv")) && VSIStatL(file.c_str(), &state) == 0 &&
         VSI_ISREG(state.st_mode) && static_cast<vsi_l_offset>(state.st_size) <= mostBytes;
}

}  // namespace

TextWithoutStrayQuotes::TextWithoutStrayQuotes(const std::string& file) : m_name(file) {
  GByte* bytes = nullptr;
  vsi_l_offset size = 0;
  if (!IsTextTable(file) || !VSIIngestFile(nullptr, file.c_str(), &bytes, &size, -1)) return;
  const std::string mended = QuoteMender({reinterpret_cast<const char*>(bytes), size}).Mend();
  VSIFree(bytes);
  if (mended.empty()) return;
  static std::atomic<int> copies{0};
  m_folder = "/vsimem/quotes" + std::to_string(++copies);
  m_name = m_folder + "/" + CPLGetFilename(file.c_str());
  VSILFILE* const copy = VSIFOpenL(m_name.c_str(), "wb");
  if (copy) {
    VSIFWriteL(mended.data(), 1, mended.size(), copy);
    VSIFCloseL(copy);
  }
  // What GDAL reads beside it: the spatial reference and the types of the columns.
  for (const char* const extension : {"prj", "csvt"}) {
    const std::string beside = CPLResetExtension(file.c_str(), extension);
    VSIStatBufL state;
    if (VSIStatL(beside.c_str(), &state) == 0)
      CPLCopyFile((m_folder + "/" + CPLGetFilename(beside.c_str())).c_str(), beside.c_str());
  }
}

TextWithoutStrayQuotes::~TextWithoutStrayQuotes() {
  if (!m_folder.empty()) VSIRmdirRecursive(m_folder.c_str());
}

}  // namespace tovi
