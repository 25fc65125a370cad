#include "Convert/Print/CommentSummary.h"

#include <gtest/gtest.h>

#include <algorithm>

#include "PDF/Content/PagesDoc.h"
#include "PDF/Text/Extract/TextExtractor.h"

namespace flx::PDF::Print {
namespace {

// The lines of each page, with a bar after each page.
std::string GetLines(const PDFDoc& doc) {
  std::string lines;
  for (auto page = doc.GetPageIterator(); !(page == doc.PageEnd()); ++page) {
    TextExtractor extractor;
    extractor.Begin(*page);
    UString text;
    extractor.GetAsText(text);
    lines += text.ConvertToUtf8() + "|";
  }
  return lines;
}

std::string Annot(const std::string& entries) {
  return "<< /Type /Annot /Rect [10 10 20 20] " + entries + " >>";
}

std::string Summarize(const std::string& annots, const std::vector<std::uint32_t>& pages = {1}) {
  PagesDoc source;
  source.AddPage("", "/Annots [" + annots + "]");
  source.AddPage("", "/Annots [" + Annot("/Subtype /Text /Contents (second page)") + "]");
  // Pop-ups with and without a text of their own.
  source.Add(60, Annot("/Subtype /Popup /Contents (in the pop-up)")).Add(61, Annot("/Subtype /Popup"));
  PDFDoc output;
  CreateSummaryDocument(source.Open(), pages, output);
  return GetLines(output);
}

TEST(CommentSummary, ListsWhatHasAText) {
  const struct {
    const char* name;
    std::string annot, lines;
  } cases[] = {
      {"none", "", "|Summary of Comments\n|"},
      {"a note", Annot("/Subtype /Text /Contents (own)"),
       "1\n|Summary of Comments\nPage 1\nNumber: 1\nown\n|"},
      {"everything known", Annot("/Subtype /Square /Contents (own) /T <FEFF00C4014D> /M (D:20140501090705Z)"),
       "1\n|Summary of Comments\nPage 1\nNumber: 1 Date: 2014-05-01 09:07:05 Author: "
       "\xC3\x84\xC5\x8D\nown\n|"},
      {"a damaged date", Annot("/Subtype /Square /Contents (own) /M (yesterday)"),
       "1\n|Summary of Comments\nPage 1\nNumber: 1\nown\n|"},
      {"an empty pop-up", Annot("/Subtype /Text /Contents (own) /Popup 61 0 R") + " 61 0 R",
       "1\n|Summary of Comments\nPage 1\nNumber: 1\nown\n|"},
      {"a pop-up's text goes first", Annot("/Subtype /Text /Contents (own) /Popup 60 0 R") + " 60 0 R",
       "1\n|Summary of Comments\nPage 1\nNumber: 1\nin the pop-up\n|"},
      {"free text", Annot("/Subtype /FreeText /Contents (own)") + " null 7", "|Summary of Comments\n|"},
  };
  for (const auto& c : cases) EXPECT_EQ(Summarize(c.annot), c.lines) << c.name;
}

TEST(CommentSummary, CoversTheSelectedPagesInTheirOrder) {
  const std::string link = "<< /Subtype /Link /Rect [10 100 20 110] /Contents (link) >>";
  const std::string first_page = "Page 1\nNumber: 1\nfirst\nNumber: 2\nlink\n";
  const std::string second_page = "Page 2\nNumber: 1\nsecond page\n";
  const std::string annots = Annot("/Subtype /Text /Contents (first)") + link;
  EXPECT_EQ(Summarize(annots, {2, 1}), "1\n|2\n1\n|Summary of Comments\n" + first_page + second_page + "|");
  EXPECT_EQ(Summarize(annots, {2}), "1\n|Summary of Comments\n" + second_page + "|");
}

TEST(CommentSummary, LongTextGoesOnOnFurtherPages) {
  std::string text;
  for (int i = 1; i <= 3000; ++i) text += std::to_string(i) + " ";
  std::string lines = Summarize(Annot("/Subtype /Text /Contents (" + text + ")"));
  EXPECT_EQ(std::count(lines.begin(), lines.end(), '|'), 5);
  const std::string note = "Summary continued on next page.\n|";
  std::size_t note_count = 0;
  for (std::size_t place; (place = lines.find(note)) != std::string::npos; ++note_count)
    lines.erase(place, note.size());
  EXPECT_EQ(note_count, 3U);
  std::replace(lines.begin(), lines.end(), '\n', ' ');
  EXPECT_NE(lines.find(" " + text), std::string::npos);
}

TEST(CommentSummary, NumbersStandBesideTheirCommentsOnThePage) {
  const struct {
    const char *name, *entries;
    double x, y;
  } cases[] = {
      {"upright", "", 200, 300},
      {"turned", "/Rotate 90", 300, 492},
      {"cropped", "/CropBox [50 100 500 700]", 150, 200},
      {"at the edge", "/CropBox [0 0 205 305]", 195, 290},
  };
  for (const auto& c : cases) {
    PagesDoc source;
    source.AddPage(
        "", "/Annots [<< /Subtype /Text /Rect [200 300 120 100] /Contents (x) >>] " + std::string(c.entries));
    PDFDoc output;
    CreateSummaryDocument(source.Open(), output);
    TextExtractor extractor;
    const Page page = output.GetPage(1);
    extractor.Begin(page);
    ASSERT_EQ(extractor.CountWords(), 1) << c.name;
    const Rect label = extractor.GetFirstLine().FirstWord().GetBBox().Transform(
        IMPL_FLX_PageGetDefaultMatrixForBox(page.GetSDFObj(), false, Page::e_crop, Page::e_0));
    EXPECT_NEAR(label.x1, c.x, 3) << c.name;
    EXPECT_NEAR(label.y1, c.y, 3) << c.name;
  }
}

TEST(CommentSummary, SmallPagesGetALargeList) {
  PagesDoc source;
  source.AddPage("", "/CropBox [0 0 50 50]");
  PDFDoc output;
  CreateSummaryDocument(source.Open(), output);
  EXPECT_EQ(output.GetPage(2).GetBox(Page::e_crop).x2, 612);
}

}  // namespace
}  // namespace flx::PDF::Print
