/*
 * Checks documents against PDF/A, or converts them, by wrapping a core compliance object for the
 * runtime classes. Both factories lead to Check, which builds the core object from a path or from
 * bytes in memory and tries the password in several encodings until one is accepted. The finished
 * object sits in a holder, and later queries and saves are passed on to it.
 */
#include "PDF/PDFA/PDFACompliance.h"

#include <folivex/PDF/PDFA/PDFACompliance.h>

#include "Common/Exception.h"
#include "LumoraWinRT/Base/Holder.h"
#include "LumoraWinRT/Base/NamedFile.h"
#include "SDF/Security/PasswordText.h"
#include "SDF/WrongPassword.h"

namespace folivex::Internal {

namespace {

using CoreCompliance = core::PDFA::PDFACompliance;

class PDFAComplianceImpl final : public Holder<PDF::PDFA::PDFACompliance, CoreCompliance*> {
public:
  using Holder::Holder;

  std::int32_t GetErrorCount() override { return Call(&CoreCompliance::ErrorCount); }
  PDF::PDFA::PDFAComplianceErrorCode GetError(std::int32_t index) override {
    // The core numbers its errors with plain integers. A code returned here can go back into
    // GetRefObjCount and GetRefObj, which cast it the other way.
    return static_cast<PDF::PDFA::PDFAComplianceErrorCode>(Call(&CoreCompliance::ErrorAt, index));
  }
  std::int32_t GetRefObjCount(PDF::PDFA::PDFAComplianceErrorCode code) override {
    return Call(&CoreCompliance::RefCount, static_cast<std::int32_t>(code));
  }
  std::int32_t GetRefObj(PDF::PDFA::PDFAComplianceErrorCode code, std::int32_t index) override {
    return static_cast<std::int32_t>(Call(&CoreCompliance::RefAt, static_cast<std::int32_t>(code), index));
  }
  void SaveAs(const String& file_path, bool linearize) override {
    Call([&](CoreCompliance& compliance) {
      // The save runs inside NamingFile with its path, as the opening does in the first factory
      // below. The factory for bytes has no path to give.
      NamingFile(file_path, [&] { compliance.Save(Use(file_path), linearize); });
    });
  }
};

// Tries all forms of the password that a program may have stored.
template <class Source>
Ref<PDF::PDFA::PDFACompliance> Check(bool convert, const Source& source, const String& password,
                                     PDF::PDFA::PDFAConformance conformance, std::int32_t max_ref_objs,
                                     bool first_stop) {
  // Each attempt builds a new core object, so one that throws leaves no half-opened document for
  // the next.
  const auto check = [&](const char* password_bytes) {
    return Make<PDFAComplianceImpl>(std::make_unique<CoreCompliance>(
        convert, Use(source), password_bytes, Use(conformance), max_ref_objs, first_stop));
  };
  const flx::UString text = Use(password);
  // An empty password goes in as null and gets a single attempt. A WrongPassword from it reaches
  // the caller directly, since this call lies outside the try block.
  if (text.IsEmpty()) return check(nullptr);
  auto encodings = flx::SDF::ListPasswordEncodings(text);
  for (std::size_t i = 0;; ++i) {
    // The core gets a bare pointer without a length, so the bytes need a zero at their end.
    encodings[i].push_back(0);
    try {
      return check(reinterpret_cast<const char*>(encodings[i].data()));
    } catch (const flx::SDF::WrongPassword&) {
      // With three encodings, a failure at i = 0 or 1 passes, as 1 < 3 and 2 < 3, and the loop
      // goes on. At i = 2 the test 3 < 3 fails and the error is raised. Exceptions of other types
      // aren't caught, so they end the attempts at once.
      FLX_CHECK(i + 1 < encodings.size(),
                flx::Common::FailureText("Document is password protected, and this password is wrong",
                                         "The document needs a password, and this password is wrong"));
    }
  }
}

struct PDFAComplianceStatics final : PDF::PDFA::PDFACompliance::Statics {
  Ref<PDF::PDFA::PDFACompliance> New(bool convert, const String& file_path, const String& password,
                                     PDF::PDFA::PDFAConformance conformance,
                                     const Ref<PDF::PDFA::PDFAComplianceErrorCodeReference>&,
                                     std::int32_t max_ref_objs, bool first_stop) override {
    return Guard([&] {
      return NamingFile(file_path, [&] {
        return Check(convert, file_path, password, conformance, max_ref_objs, first_stop);
      });
    });
  }
  Ref<PDF::PDFA::PDFACompliance> New(bool convert, std::span<const std::uint8_t> file, const String& password,
                                     PDF::PDFA::PDFAConformance conformance,
                                     const Ref<PDF::PDFA::PDFAComplianceErrorCodeReference>&,
                                     std::int32_t max_ref_objs, bool first_stop) override {
    return Guard([&] { return Check(convert, file, password, conformance, max_ref_objs, first_stop); });
  }
  String GetPDFAErrorMessage(PDF::PDFA::PDFAComplianceErrorCode code) override {
    return Guard([&] { return CoreCompliance::MessageFor(static_cast<std::int32_t>(code)); });
  }
};
Registration<PDFAComplianceStatics> pdfa_compliance_registration;

class ErrorCodeReferenceImpl final : public PDF::PDFA::PDFAComplianceErrorCodeReference, private LiveObject {
public:
  std::vector<PDF::PDFA::PDFAComplianceErrorCode> GetErrorCodes() override { return {}; }
};
struct ErrorCodeReferenceStatics final : PDF::PDFA::PDFAComplianceErrorCodeReference::Statics {
  Ref<PDF::PDFA::PDFAComplianceErrorCodeReference> New() override { return Make<ErrorCodeReferenceImpl>(); }
};
Registration<ErrorCodeReferenceStatics> error_code_reference_registration;

}  // namespace

}  // namespace folivex::Internal
