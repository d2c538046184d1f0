// What a caller learns about a failure: one error object for each thread. Failures are recorded where they are found
// and on their way up, the newest step in front.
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
HRESULT GetErrorInfo(IErrorInfo** out);  // hands it over and clears it; S_FALSE when there is none

// What one step on the way up says of a failure. Parts that it knows nothing of are empty.
struct ErrorStep {
  HRESULT code = E_FAIL;
  String context = {};   // a function, a class or a file
  String argument = {};  // of the context
  String file = {};      // that the argument names
  String message = {};   // without one the code says what is wrong

  String Place() const;  // "<context>: <argument>: <file>"
  String Text() const;   // "<place>: <message>"
};

// Adds a step to the thread's error and returns its code, so that callers write `return ChainError(…)`.
HRESULT ChainError(const ErrorStep& step);
HRESULT ChainError(HRESULT code, TextView context, TextView argument, TextView message = {});
void ClearErrors();
// The steps so far, newest first; the thread's object stays.
std::vector<ErrorStep> ErrorSteps();
// Their texts, a line for each.
String ErrorText();

}  // namespace tovi
