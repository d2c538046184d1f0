/*
 * Translates system error numbers into result codes, and result codes into messages.
 * ResultFromErrno and RasterErrorMessage each combine a switch with the shared table of system
 * errors, which one searches by number and the other by code. Guard in the header uses
 * ResultFromErrno for a std::system_error.
 */
#include "platform/runtime/Result.h"

#include <cerrno>

namespace tovi {
namespace {

// File errors of the system whose codes are not in Result.h.
struct SystemError {
  int number;
  HRESULT code;
  const char16_t* message;
};
// Several numbers may share a code, but a search by code stops at the first row, so such rows need
// the same message. The table is searched before the switch in RasterErrorMessage, so a row with a
// code from that switch would hide its message.
constexpr SystemError systemErrors[] = {
    {ENXIO, ResultCode(0x800704B0), u"It is a pipe or a device, not a file."},
    {ELOOP, ResultCode(0x80070781), u"The symbolic link refers to itself."},
    {ENOTDIR, ResultCode(0x80070003), u"A part of the path is not a folder."},
    {EMFILE, ResultCode(0x80070004), u"Too many files are open."},
    {ENFILE, ResultCode(0x80070004), u"Too many files are open."},
    {EROFS, ResultCode(0x80070013), u"The disk is read-only."},
    {EBUSY, ResultCode(0x800700AA), u"The file or device is in use."},
    {ENAMETOOLONG, ResultCode(0x800700CE), u"The name is too long."},
    {EFBIG, ResultCode(0x800700DF), u"The file would grow too large."},
    {EIO, ResultCode(0x8007045D), u"Reading or writing failed on the disk."},
};

}  // namespace

const char16_t* RasterErrorMessage(HRESULT code) noexcept {
  for (const SystemError& known : systemErrors)
    if (known.code == code) return known.message;
  switch (code) {
// Turns each entry of the included list into a case. The header expands the same list into
// constants, so one entry defines both the code and its message. A number that occurs twice in
// this switch does not compile.
#define RASTER_CODE(name, number, message) \
  case ResultCode(number):                 \
    return u##message;
#include "platform/runtime/RasterCodes.inc"
#undef RASTER_CODE
    case E_PENDING: return u"The data are not available yet.";
    case E_NOTIMPL: return u"This operation is not supported.";
    case E_NOINTERFACE: return u"The object does not support the required interface.";
    case E_POINTER: return u"A required object is missing.";
    case E_ABORT: return u"Stopped.";
    case E_FAIL: return u"The operation failed.";
    case E_INVALIDARG: return u"The value is missing, of a wrong kind or out of range.";
    case E_OUTOFMEMORY: return u"There is not enough memory.";
    case E_ACCESSDENIED: return u"Access is denied.";
    case E_FILE_NOT_FOUND: return u"There is no such file.";
    case E_FILE_EXISTS: return u"The file exists already.";
    case E_DISK_FULL: return u"The disk is full.";
    case REGDB_E_CLASSNOTREG: return u"There is no such class.";
    case E_WHERE_CLAUSE: return u"The where clause cannot be read. Names with blanks or brackets need double quotes.";
    case E_UNKNOWN_COLUMN: return u"The where clause names an unknown column.";
    // Callers must expect null for a code without a message.
    default: return nullptr;
  }
}

HRESULT ResultFromErrno(int error) noexcept {
  switch (error) {
    case 0: return S_OK;
    case ENOENT: return E_FILE_NOT_FOUND;
    case EACCES:
    case EPERM: return E_ACCESSDENIED;
    case EEXIST: return E_FILE_EXISTS;
    // An exhausted quota is reported like a full disk.
    case EDQUOT:
    case ENOSPC: return E_DISK_FULL;
    case ENOMEM: return E_OUTOFMEMORY;
  }
  for (const SystemError& known : systemErrors)
    if (known.number == error) return known.code;
  // An unlisted number still gives a failure, never a success.
  return E_FAIL;
}

}  // namespace tovi
