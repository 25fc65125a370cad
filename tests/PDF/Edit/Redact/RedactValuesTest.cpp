/*
 * Checks what redaction does to the values of annotations and form fields, apart from the content
 * of pages. The tests build a small document with PagesDoc, run Redactor on it and search the
 * string that SaveAndDecode returns, which holds the saved bytes and the decoded streams behind
 * them. The hit must be missing there, while the text around it must still be found. Object 100 is
 * the annotation under test throughout, and the other numbers from 101 on are what it refers to.
 */
#include "PDF/Edit/Redact/RedactValues.h"

#include <gmock/gmock.h>
#include <gtest/gtest.h>

#include "PDF/Content/PagesDoc.h"
#include "PDF/Edit/Redact/Redactor.h"
#include "PDF/Edit/Redact/SavedBytes.h"

namespace flx::PDF {
namespace {

using testing::HasSubstr;
using testing::Not;

TEST(RedactValues, TakesOnlyTheHits) {
  const std::string widget = "/Type /Annot /Subtype /Widget /Rect [0 0 9 9] ";
  const struct {
    const char* name;
    // Of an annotation.
    std::string entries;
    // Texts that the saved file must still have. In readable values the seven letters of the hit
    // become three asterisks, in names and scripts three underscores, so /T (Quillon1) turns into
    // (___1) while /TU (Quillon) turns into (***).
    std::vector<std::string> rest;
    // The page has a single annotation, which is either changed or removed. The expected number of
    // changed ones and of those left on the page is therefore 1 minus this.
    std::size_t removed_count = 0;
  } cases[] = {
      {"comment", "/Subtype /Text /Contents (a Quillon b)", {"(a *** b)"}},
      {"rich text",
       "/Subtype /Text /RC (<p>a Qu<b>&#105;l</b>lon &amp; b</p>)",
       {"(<p>a ***<b></b> &amp; b</p>)"}},
      {"rich text with the hit in a tag",
       "/Subtype /Text /Contents (b) /RC (<a title=\"Quillon\">b</a>)",
       {"(b)"}},
      {"value of a field",
       widget + "/FT /Tx /T (one) /V (a Quillon b) /DV (Quillon)",
       {"(a *** b)", "/DV(***)"}},
      {"value in a stream", widget + "/FT /Tx /T (one) /V 101 0 R", {"(a *** b)"}},
      {"list",
       widget + "/FT /Ch /T (one) /Opt [(Quillon) [(x) (a Quillon)]] /V (Quillon)",
       {"(a ***)", "/V(***)"}},
      {"names of fields",
       widget + "/FT /Tx /T (Quillon1) /TU (Quillon) /V (b)",
       {"/T(___1)", "/TU(***)", "/V(b)"}},
      {"name that another field has", widget + "/FT /Tx /T (Quillon) /V (b)", {"/T(____2)", "/T(___)"}},
      {"script",
       widget + "/FT /Tx /T (one) /AA << /F << /S /JavaScript /JS (f\\(Quillon\\)) >> >>",
       {"f\\(___\\)"}},
      {"states",
       widget + "/FT /Btn /T (one) /V /Quillon /AS /Quillon /AP << /N << /Quillon 102 0 R /Off 102 0 R >> >>",
       {"/V/____2", "/AS/____2", "/____2 102 0 R", "/Off 102 0 R"}},
      // One that could also be a key of a field.
      {"appearance of a state",
       widget + "/FT /Btn /T (one) /V /Kids /AS /Kids /AP << /N << /Kids 104 0 R >> >>",
       {"/Kids 104 0 R"}},
      {"signature", widget + "/FT /Sig /T (one) /V << /ByteRange [0 1 2 3] /Name (Quillon) >>", {"/T(one)"}},
      {"link", "/Subtype /Link /A << /S /URI /URI (http://x/Quillon) >>", {}, 1},
  };
  for (const auto& c : cases) {
    // Field 103 already has the name that a masked "Quillon" would get. This forces a suffix on
    // the second one: "___" is taken, so the field becomes "____2". Appearance 102 draws nothing,
    // while 104 draws the hit itself.
    PDFDoc doc = PagesDoc()
                     .AddPage("", "/Annots [100 0 R]")
                     .Add(100, "<< " + c.entries + " >>")
                     .AddStream(101, "", "a Quillon b")
                     .AddStream(102, "/Subtype /Form /BBox [0 0 9 9]", "")
                     .Add(103, "<< /FT /Tx /T (___) >>")
                     .AddStream(104, "/Subtype /Form /BBox [0 0 9 9]", "BT /F 9 Tf (a Quillon b) Tj ET")
                     .Open("", "/AcroForm << /Fields [100 0 R 103 0 R] >>");
    const Redactor::TextResult result = Redactor::RedactText(doc, UString(u"Quillon"), {});
    EXPECT_EQ(result.m_removed_annotation_count, c.removed_count) << c.name;
    EXPECT_EQ(result.m_changed_annotation_count, 1 - c.removed_count) << c.name;
    EXPECT_EQ(doc.GetPage(1).GetNumAnnots(), 1 - c.removed_count) << c.name;
    const std::string file = SaveAndDecode(doc);
    EXPECT_THAT(file, Not(HasSubstr("Quillon"))) << c.name;
    for (const std::string& text : c.rest) EXPECT_THAT(file, HasSubstr(text)) << c.name;
  }
}

TEST(RedactValues, BlackensTheHitInAnAppearance) {
  PDFDoc doc =
      PagesDoc()
          .AddPage("", "/Annots [100 0 R]")
          .Add(100, "<< /Subtype /Stamp /Rect [0 0 99 20] /AP << /N 101 0 R >> >>")
          .AddStream(101,
                     "/Subtype /Form /BBox [0 0 99 20] /Matrix [1 0 0 1 5 0] /Resources << /Font << /F << "
                     "/Type /Font /Subtype /Type1 /BaseFont /Courier >> >> >>",
                     "BT /F 10 Tf 2 5 Td (a Quillon b) Tj ET")
          .Open();
  // Glyphs of size 10 are 6 wide. The text starts at 2 and "a " takes 12, so the box begins at 14
  // and is 7 * 6 = 42 wide. The 5 of /Matrix must not be added, as the box is drawn inside the
  // form.
  EXPECT_EQ(Redactor::RedactText(doc, UString(u"Quillon"), {}).m_changed_annotation_count, 1U);
  const std::string file = SaveAndDecode(doc);
  EXPECT_THAT(file, testing::AllOf(Not(HasSubstr("Quillon")), HasSubstr("(a )"), HasSubstr("( b)"),
                                   HasSubstr("|14 "), HasSubstr(" 42 ")));
}

// The value tells what is drawn there.
TEST(RedactValues, BlackensAppearancesThatHideTheHit) {
  // The field in object 102 holds 12345.6, but its widget draws 12,345.60, where a plain search
  // for the pattern finds nothing. The check for "345.6" also catches the drawn digits, so the
  // text must go from both places.
  PDFDoc doc = PagesDoc()
                   .AddPage("", "/Annots [100 0 R]")
                   .Add(100, "<< /Subtype /Widget /Parent 102 0 R /Rect [0 0 99 20] /AP << /N 101 0 R >> >>")
                   .AddStream(101,
                              "/Subtype /Form /BBox [0 0 99 20] /Resources << /Font << /F << "
                              "/Type /Font /Subtype /Type1 /BaseFont /Courier >> >> >>",
                              "BT /F 10 Tf 2 5 Td (12,345.60) Tj ET")
                   .Add(102, "<< /FT /Tx /T (sum) /V (12345.6) /Kids [100 0 R] >>")
                   .Open("", "/AcroForm << /Fields [102 0 R] >>");
  Redactor::RedactText(doc, UString(u"12345.6"), {});
  const std::string file = SaveAndDecode(doc);
  EXPECT_THAT(file, testing::AllOf(Not(HasSubstr("345.6")), HasSubstr("re|f|"), HasSubstr("/V(***)")));
}

// Some files name a page as the parent of a field, or a font.
TEST(RedactValues, DestroysNoParentThatIsNoField) {
  PDFDoc doc = PagesDoc()
                   .AddPage("", "/Annots [100 0 R]")
                   .AddPage("")
                   .Add(100, "<< /Subtype /Widget /FT /Tx /Rect [0 0 9 9] /V (Quillon) /Parent 10 0 R >>")
                   .Open("", "/AcroForm << /Fields [100 0 R] >>");
  // The region covers the widget, so its value has to go. Its /Parent is the first page, which
  // must stay in the document although a removed field names it.
  const Redactor::Redaction regions[] = {{1, Rect(0, 0, 99, 99)}};
  Redactor::Redact(doc, regions, {}, false, false);
  EXPECT_THAT(SaveAndDecode(doc), Not(HasSubstr("Quillon")));
  EXPECT_EQ(doc.GetPageCount(), 2U);
  EXPECT_TRUE(doc.GetPage(1).IsValid());
}

}  // namespace
}  // namespace flx::PDF
