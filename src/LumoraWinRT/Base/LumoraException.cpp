/*
 * Turns a result code into an exception object that an app can question. The constructor looks for
 * a core exception registered under the code and otherwise builds one from a table of texts. The
 * getters then read that one stored exception, whichever way it came about.
 */
#include <folivex/Common/LumoraException.h>

#include <cstdio>
#include <string>

#include "Common/Exception.h"
#include "LumoraWinRT/Base/Conversions.h"
#include "LumoraWinRT/Base/ExceptionRegistry.h"
#include "Platform/Runtime/Registration.h"

namespace folivex::Internal {

namespace {

// Gives a text for codes that have no core exception. Codes outside the table are shown in
// hexadecimal.
std::string DescribeResult(HResult result) {
  const struct {
    HResult result;
    const char* text;
  } known[] = {
      {E_NOTIMPL, "Not implemented"},
      {E_POINTER, "An object is needed where null was given"},
      {E_FAIL, "Unspecified error"},
      {E_ACCESSDENIED, "Access is denied"},
      {E_OUTOFMEMORY, "Not enough memory"},
      {E_INVALIDARG, "An argument isn't valid"},
      {RO_E_CLOSED, "The object has been closed, or is no longer there"},
      {0x80040111, "The library has no such class"},
      {0x80070002, "The file wasn't found"},
      {0x80070070, "The disk is full"},
  };
  for (const auto& entry : known)
    if (entry.result == result) return entry.text;
  // Enough for the longest result: "Unknown error 0x8000FFFF" has 24 characters and a terminating
  // zero.
  char text[32];
  std::snprintf(text, sizeof text, "Unknown error 0x%08X", result);
  return text;
}

class LumoraExceptionImpl final : public Common::LumoraException, private LiveObject {
public:
  // A registered core exception comes first, as it has the condition, source file and line. S_OK
  // without one leaves the failure as default constructed, with no text from the table.
  explicit LumoraExceptionImpl(HResult result) {
    if (const auto failure = FindCoreException(result)) {
      m_is_core_exception = true;
      m_failure = *failure;
    } else if (result != S_OK) {
      m_failure = flx::Common::Exception("Platform Exception", 0, "", "", DescribeResult(result).c_str());
    }
  }

  bool IsCoreException() override { return m_is_core_exception; }
  String GetMessage() override { return Wrap(m_failure.GetMessage()); }
  String GetCondition() override { return Wrap(m_failure.GetCondition()); }
  String GetFileName() override { return Wrap(m_failure.GetSourceFile()); }
  std::int32_t GetLineNumber() override { return m_failure.GetLine(); }
  String GetFunction() override { return Wrap(m_failure.GetFunction()); }
  // The app's interface has a signed number, so codes with the top bit set come out negative.
  std::int32_t GetErrorCode() override { return static_cast<std::int32_t>(m_failure.GetCode()); }
  String ToString() override { return Wrap(m_failure.ToString()); }

private:
  // A copy, so the getters don't depend on what the registry holds later.
  flx::Common::Exception m_failure;
  bool m_is_core_exception = false;
};

struct LumoraExceptionStatics final : Common::LumoraException::Statics {
  Ref<Common::LumoraException> New(HResult result) override { return Make<LumoraExceptionImpl>(result); }
};
Registration<LumoraExceptionStatics> lumora_exception_registration;

}  // namespace

}  // namespace folivex::Internal
