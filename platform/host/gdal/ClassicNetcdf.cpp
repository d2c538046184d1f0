#include "platform/host/gdal/ClassicNetcdf.h"

#include <algorithm>
#include <array>
#include <vector>

#include "platform/host/gdal/FileBytes.h"

namespace tovi {
namespace {

constexpr std::uint64_t Padded(std::uint64_t bytes) { return (bytes + 3) / 4 * 4; }

// Reads the header number by number. Sizes and counts have 4 bytes, or 8 in CDF-5; file positions have 4 bytes in
// CDF-1, and 8 in the others.
class Header {
 public:
  explicit Header(const std::string& file) : m_bytes(file) {
    const std::string mark = m_bytes.At(0, 4);
    m_version = mark.starts_with("CDF") ? mark[3] : 0;
  }

  bool IsKnown() const { return m_version == 1 || m_version == 2 || m_version == 5; }
  bool IsCdf5() const { return m_version == 5; }
  bool IsCutShort() const { return m_isCutShort; }  // whether the file ends within the header
  std::uint64_t FileSize() const { return m_bytes.Size(); }

  std::uint64_t Word() { return Number(4); }
  std::uint64_t Count() { return Number(m_version == 5 ? 8 : 4); }
  std::uint64_t Place() { return Number(m_version == 1 ? 4 : 8); }
  std::uint64_t CountOfList() {
    Word();  // the type of the list
    return Count();
  }
  void SkipText() { Skip(Padded(Count())); }
  void SkipAttributes() {
    for (std::uint64_t left = CountOfList(); left > 0 && !m_isCutShort; --left) {
      SkipText();
      const std::uint64_t size = SizeOf(Word()), count = Count();
      Skip(count > FileSize() ? FileSize() : Padded(count * size));  // avoids an overflow
    }
  }
  static std::uint64_t SizeOf(std::uint64_t type) {
    constexpr std::array<std::uint64_t, 12> sizes{0, 1, 1, 2, 4, 4, 8, 1, 2, 4, 8, 8};
    return type < sizes.size() ? sizes[type] : 0;
  }
  // Whether this number stands for an unknown number of records.
  bool IsOpenEnded(std::uint64_t records) const { return records == (m_version == 5 ? ~std::uint64_t{0} : 0xFFFFFFFF); }

 private:
  std::uint64_t Number(std::size_t count) {
    const std::string read = m_bytes.At(m_place, count);
    m_place += count;
    m_isCutShort = m_isCutShort || read.empty();
    std::uint64_t number = 0;
    for (const char byte : read) number = number << 8 | static_cast<std::uint8_t>(byte);
    return number;
  }
  void Skip(std::uint64_t bytes) {
    m_isCutShort = m_isCutShort || bytes > FileSize() - std::min(m_place, FileSize());
    if (!m_isCutShort) m_place += bytes;
  }

  const FileBytes m_bytes;
  std::uint64_t m_place = 4;  // of the next number; the header begins with a mark of 4 bytes
  int m_version = 0;
  bool m_isCutShort = false;
};

}  // namespace

std::string NameWithFormat(const std::string& file) { return Header(file).IsCdf5() ? "NETCDF:\"" + file + "\"" : file; }

bool IsTruncatedNetcdf(const std::string& file) {
  Header header(file);
  if (!header.IsKnown()) return false;
  const std::uint64_t records = header.Count();
  if (header.IsOpenEnded(records)) return false;
  std::vector<std::uint64_t> dimensions;  // 0 for the record dimension
  for (std::uint64_t left = header.CountOfList(); left > 0 && !header.IsCutShort(); --left) {
    header.SkipText();
    dimensions.push_back(header.Count());
  }
  header.SkipAttributes();

  std::uint64_t end = 0, recordLength = 0;
  struct RecordVariable {
    std::uint64_t place, bytes;
  };
  std::vector<RecordVariable> recordVariables;
  for (std::uint64_t left = header.CountOfList(); left > 0 && !header.IsCutShort(); --left) {
    header.SkipText();
    std::uint64_t numbers = 1;
    bool hasRecords = false;
    for (std::uint64_t more = header.Count(); more > 0 && !header.IsCutShort(); --more) {
      const std::uint64_t dimension = header.Count();
      if (dimension >= dimensions.size()) return header.IsCutShort();
      hasRecords = hasRecords || dimensions[dimension] == 0;
      if (dimensions[dimension] > 0) numbers *= dimensions[dimension];
    }
    header.SkipAttributes();
    const std::uint64_t bytes = numbers * Header::SizeOf(header.Word());
    header.Count();  // the same size, which is wrong for large variables
    const std::uint64_t place = header.Place();
    if (hasRecords) {
      recordVariables.push_back({place, bytes});
      recordLength += Padded(bytes);
    } else if (bytes > 0) {
      end = std::max(end, place + bytes);
    }
  }
  if (recordVariables.size() == 1) recordLength = recordVariables[0].bytes;  // a single record variable is not padded
  for (const RecordVariable& variable : recordVariables)
    if (records > 0) end = std::max(end, variable.place + (records - 1) * recordLength + variable.bytes);
  return header.IsCutShort() || end > header.FileSize();
}

}  // namespace tovi
