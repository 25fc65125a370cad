/*
 * Checks documents against PDF/A and converts them, through a name and a password with accented
 * letters. The first argument of New separates the two uses: true converts and allows SaveAs,
 * false only validates. A converted file is saved, then read back by a second object, so the
 * result is judged from disk.
 */
#include <folivex/PDF/PDFA/PDFACompliance.h>

#include <filesystem>
#include <fstream>
#include <string>

#include <folivex/Common/LumoraException.h>
#include <folivex/PDF/PDFDoc.h>
#include <folivex/SDF/SDFDoc.h>
#include <folivex/SDF/SecurityHandler.h>

#include "LumoraWinRT/LibraryTest.h"

namespace folivex::PDF::PDFA {
namespace {

using PDFAComplianceTest = LibraryTest;

bool HasError(const Ref<PDFACompliance>& check, PDFAComplianceErrorCode code) {
  for (std::int32_t i = 0; i < check->GetErrorCount(); ++i)
    if (check->GetError(i) == code) return true;
  return false;
}

TEST_F(PDFAComplianceTest, ChecksAndConverts) {
  constexpr PDFAComplianceErrorCode no_id = PDFAComplianceErrorCode::e_no_file_id;
  const std::string path = std::filesystem::path(testing::TempDir()) / "PDFAé.pdf";
  const Ref<PDFACompliance> source = PDFACompliance::New(true, GetTwoPages(), "", PDFAConformance::PDFA2b);
  // The error list tells what the source lacked, so it still names the missing id although the
  // saved file passes below.
  EXPECT_TRUE(HasError(source, no_id));
  EXPECT_NE(GetFailure([&] { source->GetError(-1); }), S_OK);
  EXPECT_NE(GetFailure([&] { source->GetError(source->GetErrorCount()); }), S_OK);
  EXPECT_NE(GetFailure([&] { source->GetRefObjCount(PDFAComplianceErrorCode::e_xfa); }), S_OK);
  // One past the last reference gives 0, whereas GetError throws for an index outside 0 to count -
  // 1.
  EXPECT_EQ(source->GetRefObj(no_id, source->GetRefObjCount(no_id)), 0);
  source->SaveAs(path);

  const Ref<PDFAComplianceErrorCodeReference> exceptions = PDFAComplianceErrorCodeReference::New();
  EXPECT_TRUE(exceptions->GetErrorCodes().empty());
  const Ref<PDFACompliance> converted =
      PDFACompliance::New(false, path, "", PDFAConformance::PDFA2b, exceptions, 0, false);
  EXPECT_EQ(converted->GetErrorCount(), 0);
  // Starts as blanks, so a missing or short file fails the comparison.
  std::string header(8, ' ');
  std::ifstream(path, std::ios::binary).read(header.data(), 8);
  EXPECT_EQ(header, "%PDF-1.4");
  std::filesystem::remove(path);
}

TEST_F(PDFAComplianceTest, TriesAllFormsOfThePassword) {
  const Ref<PDFDoc> doc = PDFDoc::New(GetTwoPages());
  const Ref<SDF::SecurityHandler> handler = SDF::SecurityHandler::New();
  handler->SetUserPassword("Zoë");
  doc->SetSecurityHandler(handler);
  const Ref<Buffer> file = doc->SaveToBufferAsync(0)->Get();
  const auto check = [&](const String& password) {
    return PDFACompliance::New(false, file->GetBytes(), password, PDFAConformance::PDFA1b);
  };
  // The right password opens the file, and encryption is then reported as an error in the list. A
  // wrong one makes New itself fail.
  EXPECT_TRUE(HasError(check("Zoë"), PDFAComplianceErrorCode::e_encrypted));
  for (const char* const password : {"", "Zoe"}) EXPECT_NE(GetFailure([&] { check(password); }), S_OK);
}

TEST_F(PDFAComplianceTest, ExplainsErrors) {
  const auto get_message = [](int code) {
    return PDFACompliance::GetPDFAErrorMessage(static_cast<PDFAComplianceErrorCode>(code));
  };
  EXPECT_EQ(get_message(0), "Bad id");
  EXPECT_EQ(get_message(783), "'pdfaExtension:schemas' not found. ");
}

}  // namespace
}  // namespace folivex::PDF::PDFA
