// Result codes: signed 32-bit integers, negative for failures.
#pragma once

#include <cstdint>
#include <exception>
#include <new>
#include <string>
#include <system_error>
#include <type_traits>

namespace tovi {

using HRESULT = std::int32_t;

constexpr HRESULT ResultCode(std::uint32_t code) { return static_cast<HRESULT>(code); }
constexpr bool Failed(HRESULT result) { return result < 0; }
constexpr bool Succeeded(HRESULT result) { return result >= 0; }

inline constexpr HRESULT S_OK = 0;
inline constexpr HRESULT S_FALSE = 1;  // succeeded, without a result
inline constexpr HRESULT E_PENDING = ResultCode(0x8000000A);
inline constexpr HRESULT E_ILLEGAL_METHOD_CALL = ResultCode(0x8000000E);
inline constexpr HRESULT E_UNEXPECTED = ResultCode(0x8000FFFF);
inline constexpr HRESULT E_NOTIMPL = ResultCode(0x80004001);
inline constexpr HRESULT E_NOINTERFACE = ResultCode(0x80004002);
inline constexpr HRESULT E_POINTER = ResultCode(0x80004003);
inline constexpr HRESULT E_ABORT = ResultCode(0x80004004);
inline constexpr HRESULT E_FAIL = ResultCode(0x80004005);
inline constexpr HRESULT E_INVALIDARG = ResultCode(0x80070057);
inline constexpr HRESULT E_OUTOFMEMORY = ResultCode(0x8007000E);
inline constexpr HRESULT E_ACCESSDENIED = ResultCode(0x80070005);
inline constexpr HRESULT E_FILE_NOT_FOUND = ResultCode(0x80070002);
inline constexpr HRESULT E_FILE_EXISTS = ResultCode(0x80070050);
inline constexpr HRESULT E_DISK_FULL = ResultCode(0x80070070);
inline constexpr HRESULT DISP_E_TYPEMISMATCH = ResultCode(0x80020005);
inline constexpr HRESULT DISP_E_OVERFLOW = ResultCode(0x8002000A);
inline constexpr HRESULT E_NO_CONNECTIONS = ResultCode(0x80040004);
inline constexpr HRESULT CLASS_E_NOAGGREGATION = ResultCode(0x80040110);
inline constexpr HRESULT CLASS_E_CLASSNOTAVAILABLE = ResultCode(0x80040111);
inline constexpr HRESULT REGDB_E_CLASSNOTREG = ResultCode(0x80040154);
inline constexpr HRESULT CO_E_CLASSSTRING = ResultCode(0x800401F3);
inline constexpr HRESULT CONNECT_E_NOCONNECTION = ResultCode(0x80040200);
inline constexpr HRESULT SELFREG_E_CLASS = ResultCode(0x80040201);
inline constexpr HRESULT CONNECT_E_CANNOTCONNECT = ResultCode(0x80040202);
inline constexpr HRESULT E_WHERE_CLAUSE = ResultCode(0x80040207);
inline constexpr HRESULT E_UNKNOWN_COLUMN = ResultCode(0x80040358);
inline constexpr HRESULT E_METADATA_DOCUMENT = ResultCode(0x80040365);
inline constexpr HRESULT E_VALUE_32BIT = ResultCode(0x80040959);
inline constexpr HRESULT E_READONLY_CURSOR = ResultCode(0x80041051);
inline constexpr HRESULT E_PYTHON = ResultCode(0x80041217);

#define RASTER_CODE(name, code, message) inline constexpr HRESULT name = ResultCode(code);
#include "platform/runtime/RasterCodes.inc"
#undef RASTER_CODE

// Returns the message of a result code; null if it has none.
const char16_t* RasterErrorMessage(HRESULT code) noexcept;

// Converts a system error number (`errno`) to a result code.
HRESULT ResultFromErrno(int error) noexcept;

// Carries a result code through functions that cannot return one. Its text is the message of the code.
class ResultError : public std::exception {
 public:
  explicit ResultError(HRESULT code);
  HRESULT Code() const noexcept { return m_code; }
  const char* what() const noexcept override { return m_text.c_str(); }

 private:
  HRESULT m_code;
  std::string m_text;
};

// Stores the exception's text in the thread's error information, and returns E_FAIL.
HRESULT ResultFromException(const std::exception& exception) noexcept;

// Runs `body` and converts exceptions to result codes, since exceptions must not cross interfaces. Returns S_OK if
// `body` returns nothing.
template <class Body>
HRESULT Guard(Body&& body) noexcept {
  try {
    if constexpr (!std::is_void_v<std::invoke_result_t<Body&>>) return body();
    else body();
    return S_OK;
  } catch (const std::bad_alloc&) {
    return E_OUTOFMEMORY;
  } catch (const ResultError& error) {
    return error.Code();
  } catch (const std::system_error& error) {
    return ResultFromErrno(error.code().value());
  } catch (const std::exception& error) {
    return ResultFromException(error);
  } catch (...) {
    return E_FAIL;
  }
}

}  // namespace tovi

#define RETURN_IF_FAILED(expression)                                                  \
  do {                                                                                \
    if (const ::tovi::HRESULT failure_ = (expression); failure_ < 0) return failure_; \
  } while (false)
