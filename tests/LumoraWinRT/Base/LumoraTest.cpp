/*
 * Checks how failures are reported and how the global settings behave. A failed call gives a code,
 * from which LumoraException::New finds the details again, and the exception itself carries a
 * sentence fit for users. The tests compare the two ways, go through a table of failing calls with
 * their exact sentences, and look up codes that have no details. The last one shows that
 * Lumora::Initialize puts colour management back.
 */
#include <functional>

#include <folivex/Lumora.h>

#include <folivex/Common/LumoraException.h>
#include <folivex/FDF/FDFDoc.h>
#include <folivex/PDF/Content/Image.h>
#include <folivex/PDF/Field.h>
#include <folivex/PDF/PDFDoc.h>
#include <folivex/PDF/Page.h>
#include <folivex/PDF/Tools/Convert.h>
#include <folivex/PDF/Tools/PDFDraw.h>
#include <folivex/Runtime/Streams.h>
#include <folivex/SDF/Obj.h>
#include <folivex/SDF/SDFDoc.h>
#include <folivex/SDF/SecurityHandler.h>

#include "LumoraWinRT/LibraryTest.h"
#include "Platform/Scratch.h"

namespace folivex {
namespace {

using Common::LumoraException;
using Failures = LibraryTest;
using Settings = LibraryTest;

TEST_F(Failures, CanBeLookedUp) {
  const auto open_missing_file = [] { PDF::PDFDoc::New("/missing/\u00E9.pdf"); };
  const HResult result = GetFailure(open_missing_file);
  // The upper half marks a failure of the core library. The lower half tells such failures apart,
  // so no fixed value is expected for it.
  EXPECT_EQ(result & 0xFFFF0000, 0xA0BC0000);
  // The same failure again gives the same code.
  EXPECT_EQ(GetFailure(open_missing_file), result);
  const Ref<LumoraException> failure = LumoraException::New(result);
  EXPECT_TRUE(failure->IsCoreException());
  EXPECT_EQ(failure->GetMessage(), "/missing/\u00E9.pdf: File does not exist.");
  EXPECT_FALSE(failure->GetFileName().IsEmpty());
  EXPECT_FALSE(failure->GetFunction().IsEmpty());
  EXPECT_GT(failure->GetLineNumber(), 0);
  // What is looked up by code has to agree with what a caller catches directly.
  try {
    open_missing_file();
  } catch (const Exception& caught) {
    EXPECT_EQ(failure->ToString(), caught.what());
    EXPECT_EQ(failure->GetMessage(), caught.GetSentence());
  }
  // Asking for a page that an empty document doesn't have ends in an ordinary failure, not a
  // crash.
  EXPECT_EQ(GetFailure([] { PDF::PDFDoc::New()->GetPage(1)->GetIndex(); }), E_POINTER);
}

// A stream that fails on the first Write, to see a caller's own message come out at the end of the
// library's sentence.
struct FullDisk final : IOutputStream {
  void Write(std::span<const std::uint8_t>) override { throw Exception(E_FAIL, "The disk is full"); }
  void Flush() override {}
};

TEST_F(Failures, HaveASentenceForUsers) {
  const flx::Scratch files;
  const String locked = files.Path("locked.pdf");
  const auto doc = PDF::PDFDoc::New();
  const auto page = doc->PageCreate();
  doc->PagePushBack(page);
  const auto handler = SDF::SecurityHandler::New(256, 5);
  // The password gives the file two uses below: it can't be converted without one, and it is no
  // Word file either.
  handler->SetUserPassword("secret");
  doc->SetSecurityHandler(handler);
  // Get waits for the save to finish, as the cases below need the file to be there.
  doc->SaveAsync(locked, 0)->Get();
  const struct {
    std::function<void()> call;
    std::string sentence;
  } cases[] = {
      {[&] { doc->SaveAsync("/missing/a.pdf", 0)->Get(); },
       "/missing/a.pdf: The file can't be saved: Unable to open the file, as there is no folder /missing"},
      {[&] { PDF::PDFDraw::New(72)->Export(page, "/missing/a.png"); },
       "/missing/a.png: Unable to open the file, as there is no folder /missing"},
      {[&] { PDF::Image::Create(doc->GetSDFDoc(), "/"); }, "/ is a folder: Unable to open the file"},
      {[&] { SDF::SDFDoc::New(""); }, "The path is empty: File does not exist."},
      {[&] { PDF::PDFDoc::New("/dev/null"); },
       "/dev/null: Header not found, so this is no PDF or FDF document"},
      {[&] { FDF::FDFDoc::CreateFromXFDFAsync("/missing.xfdf")->Get(); },
       "/missing.xfdf: Unable to open the file"},
      {[&] { PDF::Convert::WordToPdf(doc, locked, nullptr); },
       locked.ToUtf8() + ": Unexpected OOXML error during conversion: source has an invalid file header"},
      {[&] { doc->SaveAsync(Ref<IOutputStream>(Make<FullDisk>()), 0)->Get(); },
       "The file can't be saved: An error has occurred while reading data. The disk is full"},
      {[&] { doc->FieldCreate("", PDF::FieldType::e_text, "value"); }, "A field needs a name"},
      {[&] { PDF::Convert::ToXps("/missing/a.pdf", "a.xps"); }, "/missing/a.pdf: Input file does not exist."},
      {[&] { PDF::Convert::ToXps(locked, "a.xps"); }, locked.ToUtf8() + ": The document needs a password"},
  };
  // The sentences are compared whole, so a change of wording in the library has to be followed in
  // the table.
  for (const auto& c : cases) {
    try {
      c.call();
      // Reached when the call didn't fail. Without this line such a case would pass unnoticed.
      ADD_FAILURE() << c.sentence;
    } catch (const Exception& failure) {
      EXPECT_EQ(failure.GetSentence(), c.sentence);
    }
  }
}

TEST_F(Failures, OtherCodesHaveAMessageOnly) {
  const struct {
    // 0xA0BCFFFF has the upper half of a core failure, but no such failure has happened. It is
    // therefore not counted as a core exception: the prefix alone is not enough.
    HResult result;
    const char *condition, *message;
  } cases[] = {
      {S_OK, "", ""},
      {RO_E_CLOSED, "Platform Exception", "The object has been closed, or is no longer there"},
      {0xA0BCFFFF, "Platform Exception", "Unknown error 0xA0BCFFFF"},
  };
  for (const auto& c : cases) {
    const Ref<LumoraException> failure = LumoraException::New(c.result);
    EXPECT_FALSE(failure->IsCoreException());
    EXPECT_EQ(failure->GetCondition(), c.condition);
    EXPECT_EQ(failure->GetMessage(), c.message);
    EXPECT_EQ(failure->GetLineNumber(), 0);
  }
}

TEST_F(Settings, FollowTheRules) {
  // Starts from the defaults, whatever was set before.
  Lumora::Initialize();
  EXPECT_EQ(Lumora::GetVersion(), 6.5436867);
  EXPECT_FALSE(Lumora::SetResourcesPath("none"));
  EXPECT_TRUE(Lumora::SetResourcesPath("/some/folder"));
  EXPECT_FALSE(Lumora::RegisterSubstituteFont("Times", "/missing.ttf"));
  EXPECT_FALSE(Lumora::SetCollectionSubstituteFont(6, "/missing.ttf"));

  // Nobody asks for the profile while colour management is off.
  const auto set_profile = [] { Lumora::SetDefaultDeviceRGBProfile("/missing.icc"); };
  EXPECT_EQ(GetFailure(set_profile), S_OK);
  // 0 does not turn colour management off. From here on the profile is really opened, so the
  // missing file is reported.
  Lumora::SetColorManagement(0);
  EXPECT_EQ(LumoraException::New(GetFailure(set_profile))->GetMessage(), "/missing.icc: Unable to open file");
  // Initializing again turns colour management off, and the missing profile goes unnoticed as
  // before.
  Lumora::Initialize();
  EXPECT_EQ(GetFailure(set_profile), S_OK);

  // GetFailure gives a bare code, so the message has to be looked up from it.
  const HResult no_folder = GetFailure([] { Lumora::SetTempPath(""); });
  EXPECT_EQ(LumoraException::New(no_folder)->GetMessage(), "Could not open TEMP path");
}

}  // namespace
}  // namespace folivex
