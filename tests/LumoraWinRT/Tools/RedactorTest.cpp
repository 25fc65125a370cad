#include <folivex/PDF/Tools/Redactor.h>

#include <string>

#include <folivex/PDF/PDFDoc.h>
#include <folivex/PDF/Page.h>
#include <folivex/PDF/Rect.h>
#include <folivex/PDF/Tools/ContentReplacer.h>
#include <folivex/SDF/Obj.h>
#include <folivex/SDF/SDFDoc.h>

#include "LumoraWinRT/LibraryTest.h"
#include "LumoraWinRT/Tools/TextPage.h"

namespace folivex::PDF {
namespace {

using RedactorTest = LibraryTest;
using ContentReplacerTest = LibraryTest;

TEST_F(RedactorTest, LeavesNothing) {
  const Ref<PDFDoc> doc = OpenLines({"public", "secret"});
  const Ref<RedactorAppearance> looks = RedactorAppearance::New();
  // Its corners are in no order, and stay so.
  const Ref<Rect> box = Rect::New(300, 72, 0, 55);
  const Ref<RedactorRedaction> redactions[] = {RedactorRedaction::New(1, box, false, "gone")};
  Redactor::Redact(doc, redactions, looks);
  EXPECT_EQ(box->GetX1(), 300);
  EXPECT_EQ(GetPageText(doc).find("secret"), std::string::npos);
  EXPECT_NE(GetPageText(doc).find("public"), std::string::npos);
  EXPECT_NE(GetPageText(doc).find("gone"), std::string::npos);
  const Ref<Buffer> saved = doc->SaveToBufferAsync(1)->Get();
  const std::string file(saved->GetBytes().begin(), saved->GetBytes().end());
  EXPECT_EQ(file.find("secret"), std::string::npos);
}

TEST_F(ContentReplacerTest, FillsTemplates) {
  const Ref<PDFDoc> doc = OpenLines({"Dear [NAME],", "old text"});
  const Ref<ContentReplacer> replacer = ContentReplacer::New();
  replacer->SetMatchStrings("[", "]");
  replacer->AddString("NAME", "nobody");
  replacer->AddString("NAME", "Ada");
  replacer->AddText(Rect::New(0, 55, 300, 72), "new text");
  replacer->Process(doc->GetPage(1));
  const std::string text = GetPageText(doc);
  EXPECT_NE(text.find("Dear Ada,"), std::string::npos) << text;
  EXPECT_NE(text.find("new text"), std::string::npos) << text;
  EXPECT_EQ(text.find("old"), std::string::npos) << text;
}

// The replacer holds no pointer to an image that may go.
TEST_F(ContentReplacerTest, ImagesMayBeGoneHostile) {
  const Ref<PDFDoc> doc = OpenLines({"text"});
  const Ref<SDF::Obj> image = SDF::SDFDoc::New(doc)->CreateIndirectDict();
  const Ref<ContentReplacer> replacer = ContentReplacer::New();
  replacer->AddImage(Rect::New(0, 0, 10, 10), image);
  EXPECT_NE(GetFailure([&] { replacer->Process(PDFDoc::New(GetTwoPages())->GetPage(1)); }), S_OK);
  doc->Close();
  EXPECT_EQ(GetFailure([&] { replacer->Process(PDFDoc::New(GetTwoPages())->GetPage(1)); }), RO_E_CLOSED);
}

}  // namespace
}  // namespace folivex::PDF
