/*
 * Removes text from pages by redaction and swaps content through templates, then reads the page
 * text back to see what is left. Redactions are collected first and applied in one call, either
 * from a fixed box or from the quads of a text search. The replacer works likewise: matches are
 * registered, and Process applies them to one page.
 */
#include <folivex/PDF/Tools/Redactor.h>

#include <string>

#include <folivex/Common/Boxes.h>
#include <folivex/PDF/PDFDoc.h>
#include <folivex/PDF/Page.h>
#include <folivex/PDF/Rect.h>
#include <folivex/PDF/Tools/ContentReplacer.h>
#include <folivex/PDF/Tools/TextSearch.h>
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
  // Pages count from 1 and this document has one, so 0 and 2 lie just outside. One bad entry fails
  // the whole call, even beside a good one.
  for (const std::int32_t no_page : {0, 2}) {
    const Ref<RedactorRedaction> beside[] = {redactions[0], RedactorRedaction::New(no_page, box, false, "")};
    EXPECT_NE(GetFailure([&] { Redactor::Redact(doc, beside, looks, true, true); }), S_OK);
  }
  Redactor::Redact(doc, redactions, looks, true, true);
  EXPECT_EQ(box->GetX1(), 300);
  EXPECT_EQ(GetPageText(doc).find("secret"), std::string::npos);
  EXPECT_NE(GetPageText(doc).find("public"), std::string::npos);
  EXPECT_NE(GetPageText(doc).find("gone"), std::string::npos);
  // The raw bytes are searched too, because an old content stream could stay in the file though no
  // page shows it.
  const Ref<Buffer> saved = doc->SaveToBufferAsync(1)->Get();
  const std::string file(saved->GetBytes().begin(), saved->GetBytes().end());
  EXPECT_EQ(file.find("secret"), std::string::npos);
}

// As the header shows it.
TEST_F(RedactorTest, RemovesWhatASearchFoundOnAnyPage) {
  for (const bool is_turned : {false, true}) {
    const Ref<PDFDoc> doc = OpenLines({"public", "secret"});
    // Moves the visible origin to 5, 50. Together with the turned page this sets the two
    // coordinate systems apart, so a box read in the wrong one would miss the word.
    doc->GetPage(1)->SetCropBox(Rect::New(5, 50, 290, 95));
    if (is_turned) doc->GetPage(1)->SetRotation(PageRotate::e_90);
    const auto search = TextSearch::New();
    const auto page = Common::Int32Ref::New();
    const auto text = Common::StringRef::New(), around = Common::StringRef::New();
    const auto match = Highlights::New();
    std::vector<Ref<RedactorRedaction>> redactions;
    search->Begin(doc, "secret", TextSearchModes::MatchHighlights, 0, 0);
    while (search->Run(page, text, around, match) == TextSearchResultCode::Found) {
      for (match->Begin(doc); match->HasNext(); match->Next()) {
        const std::vector<double> quads = match->GetCurrentQuads();
        // A quad is eight numbers, x and y for four corners. Numbers 0, 1 and 4, 5 are opposite
        // corners, enough for a rectangle even when the page is turned.
        for (std::size_t i = 0; i < quads.size(); i += 8) {
          const auto box = Rect::New(quads[i], quads[i + 1], quads[i + 4], quads[i + 5]);
          redactions.push_back(RedactorRedaction::New(match->GetCurrentPageNumber(), box, false, ""));
        }
      }
    }
    ASSERT_EQ(redactions.size(), 1u);
    Redactor::Redact(doc, redactions, RedactorAppearance::New(), false, /*page_coordinates=*/false);
    // The exact text is compared, so the neighbouring line must survive whole.
    EXPECT_EQ(GetPageText(doc), "public\n") << is_turned;
  }
}

TEST_F(ContentReplacerTest, FillsTemplates) {
  const Ref<PDFDoc> doc = OpenLines({"Dear [NAME],", "old text"});
  const Ref<ContentReplacer> replacer = ContentReplacer::New();
  // The delimiters are set apart from the names: the page holds [NAME], while AddString takes
  // NAME.
  replacer->SetMatchStrings("[", "]");
  replacer->AddString("NAME", "nobody");
  // The later value for a name wins, so "nobody" must not appear.
  replacer->AddString("NAME", "Ada");
  // This box spans the second line, whose old text is removed as the new text is put in.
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
  // Closing the document that owns the image turns the failure into RO_E_CLOSED, raised when the
  // image is used and not when it was added.
  EXPECT_EQ(GetFailure([&] { replacer->Process(PDFDoc::New(GetTwoPages())->GetPage(1)); }), RO_E_CLOSED);
}

}  // namespace
}  // namespace folivex::PDF
