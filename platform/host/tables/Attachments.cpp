/*
 * Keeps the attachments of a table in memory, with their bytes as files under GDAL's /vsimem/.
 * Adding one copies the bytes into such a file and appends a value to a list behind a mutex. A
 * request copies the matching values into an enumerator, which hands out an object for each.
 * Copies share the file through a shared pointer, so its path stays readable while one of them
 * exists.
 */
#include "platform/host/tables/Attachments.h"

#include <cpl_vsi.h>

#include "platform/runtime/FileNames.h"
#include "platform/runtime/Path.h"

namespace tovi {
namespace {

// The bytes are a file in memory, which is deleted with the last attachment that refers to it.
class StoredBytes : NotCopied {
 public:
  StoredBytes(std::span<const std::uint8_t> bytes, TextView extension) {
    // The count is shared by all tables, so that no two files get the same path. With the
    // extension jpg, the first is /vsimem/attachment.1.jpg.
    static std::atomic<std::uint64_t> count{0};
    m_path = u"/vsimem/attachment." + NumberToText(++count);
    if (!extension.empty()) m_path.append(u".").append(extension);
    auto* const copy = static_cast<GByte*>(VSIMalloc(std::max<std::size_t>(bytes.size(), 1)));  // 0 may give null
    if (!copy) throw std::bad_alloc();
    std::copy(bytes.begin(), bytes.end(), copy);
    // TRUE hands the buffer to GDAL, which frees it with the file. Closing the handle leaves the
    // file in place until VSIUnlink.
    if (VSILFILE* const file = VSIFileFromMemBuffer(ToFileName(m_path).c_str(), copy, bytes.size(), TRUE))
      VSIFCloseL(file);
  }
  ~StoredBytes() { VSIUnlink(ToFileName(m_path).c_str()); }

  const String& Path() const { return m_path; }

 private:
  String m_path;
};

struct AttachmentValue {
  std::int64_t identifier, row;
  String name, contentType;
  std::shared_ptr<const StoredBytes> bytes;
};

class Attachment final : public Object<IAttachment> {
 public:
  explicit Attachment(AttachmentValue value) : m_value(std::move(value)) {}

  HRESULT get_Identifier(std::int64_t* out) override { return SetOut(m_value.identifier, out); }
  HRESULT get_Name(BSTR* out) override { return CopyToOut(m_value.name, out); }
  HRESULT get_ContentType(BSTR* out) override { return CopyToOut(m_value.contentType, out); }
  HRESULT get_RowIdentifier(std::int64_t* out) override { return SetOut(m_value.row, out); }
  HRESULT get_Path(BSTR* out) override {
    return m_value.bytes ? CopyToOut(m_value.bytes->Path(), out) : SetOut(nullptr, out, S_FALSE);
  }

 private:
  AttachmentValue m_value;
};

class EnumAttachment final : public Object<IEnumAttachment> {
 public:
  explicit EnumAttachment(std::vector<AttachmentValue> values) : m_values(std::move(values)) {}

  HRESULT Next(IAttachment** out) override {
    if (!out) return E_POINTER;
    if (m_next == m_values.size()) return SetOut(nullptr, out, S_FALSE);
    // The object gets a copy of its value, so it does not need the enumerator afterwards.
    return Guard([&] { return CopyToOut(Make<Attachment>(m_values[m_next++]), out); });
  }
  HRESULT Reset() override { return SetMember(m_next, 0); }

 private:
  std::vector<AttachmentValue> m_values;
  std::size_t m_next = 0;
};

class AttachmentManager final : public Object<IAttachmentManager> {
 public:
  HRESULT GetAttachments(IIdentifierSet* rows, VARIANT_BOOL informationOnly, IEnumAttachment** out) override {
    return GuardOut(out, [&] {
      const auto wanted = Query<IdentifierSet>(rows);
      std::vector<AttachmentValue> found;
      // The enumerator gets its own list, so it needs no lock and does not show attachments added
      // later.
      const std::lock_guard lock(m_mutex);
      for (const AttachmentValue& value : m_values)
        if (!wanted || wanted->values.contains(value.row)) {
          found.push_back(value);
          // Drops the pointer in the copy only; the stored attachment keeps its file.
          if (informationOnly) found.back().bytes = nullptr;
        }
      return CopyToOut(Make<EnumAttachment>(std::move(found)), out);
    });
  }

  HRESULT AddAttachment(std::int64_t row, const char16_t* name, const char16_t* contentType, const VARIANT& bytes,
                        std::int64_t* identifier) override {
    // Compares the whole type, so an array passed by reference is refused too.
    if (bytes.vt != (VT_ARRAY | VT_UI1)) return E_INVALIDARG;
    return Guard([&] {
      const auto content = ArrayElements<std::uint8_t>(bytes, VT_UI1);
      const std::lock_guard lock(m_mutex);
      // Must be counted under the lock. Numbers start at 1 and stay unique because nothing is
      // removed from the list: after two attachments comes 3.
      const std::int64_t next = std::ssize(m_values) + 1;
      m_values.push_back({next, row, String(View(name)), String(View(contentType)),
                          std::make_shared<const StoredBytes>(content, ExtensionOf(View(name)))});
      if (identifier) *identifier = next;
    });
  }

 private:
  std::mutex m_mutex;
  std::vector<AttachmentValue> m_values;
};

}  // namespace

ComPtr<IAttachmentManager> MakeAttachmentManager() { return Make<AttachmentManager>(); }

}  // namespace tovi
