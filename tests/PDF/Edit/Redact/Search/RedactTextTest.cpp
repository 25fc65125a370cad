#include <gtest/gtest.h>

#include "PDF/Content/PagesDoc.h"
#include "PDF/Edit/PageText.h"
#include "PDF/Edit/Redact/Redactor.h"

namespace flx::PDF {
namespace {

TEST(RedactText, FindsWhatReadersSee) {
  const struct {
    const char* name;
    std::string content, pattern, rest;
    std::size_t hit_count = 1;
  } cases[] = {
      {"letters set apart", "[(a Q)-150(u)-150(i)-150(l)-150(l)-150(o)-150(n b)] TJ", "Quillon", "a\nb\n"},
      {"words set close", "[(a John)-150(Smith b)] TJ", "John Smith", "a\nb\n"},
      {"a short name set apart", "[(T)-150(h)-150(e)-150(o)] TJ 0 -20 Td (the open door) Tj", "Theo",
       "the open door\n"},
      {"distances in place of blanks", "[(the)-500(open)-500(door)] TJ", "Theo", "the open door\n", 0},
      {"part of a word has /ActualText", "(a Qui) Tj /Span << /ActualText (ll) >> BDC (#) Tj EMC (on b) Tj",
       "Quillon", "a\nb\n"},
      {"the next part too",
       "(Q) Tj /Span << /ActualText (ui) >> BDC (#) Tj EMC /Span << /ActualText (llo) >> BDC (#) Tj EMC "
       "(n b) Tj",
       "Quillon", "b\n"},
      {"a picture of its first letter",
       "/Span << /ActualText (Q) >> BDC ET 20 100 9 9 re f BT /F 12 Tf 30 100 Td EMC (uillon b) Tj",
       "Quillon", "b\n"},
      {"a bold look of two copies", "(a Quillon b) Tj .5 0 Td (a Quillon b) Tj", "Quillon", "a\nb\n"},
      {"narrow letters side by side", "(a llll b) Tj /F 6 Tf 0 -40 Td (llll) Tj", "l", "a b\n", 8},
      {"a blank without a width", "[(a Quil) 278 ( lon b)] TJ", "Quillon", "a\nb\n"},
      {"a line end", "(a Quil-) Tj 0 -20 Td (lon b) Tj", "Quillon", "a\nb\n"},
  };
  for (const auto& c : cases) {
    PDFDoc doc =
        PagesDoc()
            .AddPage("BT /F 12 Tf 20 100 Td " + c.content + " ET")
            .Open("/Resources << /Font << /F << /Type /Font /Subtype /Type1 /BaseFont /Helvetica >> >> >>");
    const Redactor::TextResult result = Redactor::RedactText(doc, UString(c.pattern, UString::e_utf8),
                                                             {.m_appearance = {.m_overlay = false}});
    EXPECT_EQ(result.m_hit_count, c.hit_count) << c.name;
    EXPECT_EQ(GetText(doc.GetPage(1)), c.rest) << c.name;
  }
}

}  // namespace
}  // namespace flx::PDF
