// Error information for callers: one error object per thread. Each function that detects a failure or passes it on adds
// a step, the newest first.
#pragma once

#include "platform/runtime/Text.h"
#include "platform/runtime/Unknown.h"

namespace tovi {

struct IErrorInfo : Interface<> {
  static constexpr GUID iid = "1CF2B120-547D-101B-8E65-08002B2BD119"_guid;
  virtual HRESULT GetGUID(GUID* out) = 0;
  virtual HRESULT GetSource(BSTR* out) = 0;
  virtual HRESULT GetDescription(BSTR* out) = 0;
  virtual HRESULT GetHelpFile(BSTR* out) = 0;
  virtual HRESULT GetHelpContext(std::uint32_t* out) = 0;
};

struct ICreateErrorInfo : Interface<> {
  static constexpr GUID iid = "22F03340-547D-101B-8E65-08002B2BD119"_guid;
  virtual HRESULT SetGUID(const GUID& guid) = 0;
  virtual HRESULT SetSource(const char16_t* text) = 0;
  virtual HRESULT SetDescription(const char16_t* text) = 0;
  virtual HRESULT SetHelpFile(const char16_t* text) = 0;
  virtual HRESULT SetHelpContext(std::uint32_t context) = 0;
};

HRESULT CreateErrorInfo(ICreateErrorInfo** out);
HRESULT SetErrorInfo(IErrorInfo* info);  // replaces the thread's object; null clears it
HRESULT GetErrorInfo(IErrorInfo** out);  // returns the object and clears it; S_FALSE if there is none

// One step of the error chain. Unknown parts are empty.
struct ErrorStep {
  HRESULT code = E_FAIL;
  String context = {};   // a function, a class or a file
  String argument = {};  // an argument of the context
  String file = {};      // the file that the argument names
  String message = {};   // if empty, the message of the code is used

  String Place() const;  // "<context>: <argument>: <file>"
  String Text() const;   // "<place>: <message>"
};

// Adds a step to the thread's error and returns its code, so that callers can write `return ChainError(…)`.
HRESULT ChainError(const ErrorStep& step);
HRESULT ChainError(HRESULT code, TextView context, TextView argument, TextView message = {});
void ClearErrors();
// Returns the steps so far, newest first, without clearing them.
std::vector<ErrorStep> ErrorSteps();
String ErrorText();  // the texts of the steps, one per line

}  // namespace tovi
