// Files that are attached to the rows of a table, like photographs. Only tables in memory have them.
#pragma once

#include "platform/host/tables/QueryFilter.h"

namespace tovi {

struct IAttachment : Interface<> {
  static constexpr GUID iid = "AE518AF2-046D-406F-A711-721859FE4CF1"_guid;
  virtual HRESULT get_Identifier(std::int64_t* out) = 0;  // among all attachments of the table
  virtual HRESULT get_Name(BSTR* out) = 0;
  virtual HRESULT get_ContentType(BSTR* out) = 0;
  virtual HRESULT get_RowIdentifier(std::int64_t* out) = 0;
  // A path from which the bytes can be read, as long as the object exists. S_FALSE if only information was requested.
  virtual HRESULT get_Path(BSTR* out) = 0;
};

struct IEnumAttachment : Interface<> {
  static constexpr GUID iid = "621CFB58-60EF-4BD0-930A-435DF2899B06"_guid;
  virtual HRESULT Next(IAttachment** out) = 0;  // at the end null and S_FALSE
  virtual HRESULT Reset() = 0;
};

struct IAttachmentManager : Interface<> {
  static constexpr GUID iid = "7E55ED81-B71C-49CA-8C42-B653FD9A693E"_guid;
  // Returns the attachments of these rows, or all if `rows` is null, in the order in which they were added.
  virtual HRESULT GetAttachments(IIdentifierSet* rows, VARIANT_BOOL informationOnly, IEnumAttachment** out) = 0;
  // `bytes` is an array of bytes. `identifier` receives that of the attachment, and may be null.
  virtual HRESULT AddAttachment(std::int64_t row, const char16_t* name, const char16_t* contentType,
                                const VARIANT& bytes, std::int64_t* identifier) = 0;
};

struct IAttachmentTable : Interface<> {
  static constexpr GUID iid = "00990BDC-0BC8-4721-828E-D9A48ED95FD2"_guid;
  virtual HRESULT get_HasAttachments(VARIANT_BOOL* out) = 0;
  virtual HRESULT get_AttachmentManager(IAttachmentManager** out) = 0;
};

ComPtr<IAttachmentManager> MakeAttachmentManager();

}  // namespace tovi
