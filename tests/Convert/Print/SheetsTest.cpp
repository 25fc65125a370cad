/*
 * Checks how pages are composed onto larger sheets by reading the result back as text. MakeSource
 * builds pages that carry a letter at a known place, ComposeSheets puts them on sheets, and
 * ListLetters turns the output into a string of letters and positions, so that one comparison
 * covers order, offset, scale and turning. Compose joins the last two steps for tests that need
 * nothing but the string. The tests of layers and damaged pages call ComposeSheets themselves,
 * since they look into the output document or feed it a broken source.
 */
#include "Convert/Print/Sheets.h"

#include <gtest/gtest.h>

#include <cmath>
#include <functional>

#include "Common/Exception.h"
#include "PDF/Content/PagesDoc.h"
#include "PDF/OCG/Config.h"
#include "PDF/OCG/Group.h"
#include "PDF/Text/Extract/TextExtractor.h"

namespace flx::PDF::Print {
namespace {

// The string stays open so that a letter and the closing operators can be appended. With the text
// at 10,10 the place of a letter in the output directly shows how far its page was moved.
const std::string s_letter = "BT /F 10 Tf 10 10 Td (";
const std::string s_resources = "/Resources << /Font << /F 50 0 R >> >> ";

// Pages with a letter near the lower left corner, 100 points wide and 200 high.
PDFDoc MakeSource(const std::vector<std::string>& entries, const std::string& catalog_entries = "") {
  // Objects 50 to 52 have fixed numbers because the resources and the annotations in the tests
  // refer to them by number.
  PagesDoc source;
  source.Add(50, "<< /Type /Font /Subtype /Type1 /BaseFont /Courier >>");
  char letter = 'a';
  for (const std::string& entry : entries)
    source.AddPage(s_letter + letter++ + ") Tj ET", "/MediaBox [0 0 100 200] " + s_resources + entry);
  // The appearances of annotations.
  source.AddStream(51, "/Subtype /Form /BBox [0 0 50 50] " + s_resources, s_letter + "x) Tj ET");
  source.AddStream(52, "/Subtype /Form /BBox [0 0 50 50] " + s_resources, s_letter + "y) Tj ET");
  return source.Open("", catalog_entries);
}

// All letters with their places, to the nearest ten, and a bar after each sheet. A size other than 10
// follows.
std::string ListLetters(const PDFDoc& doc) {
  std::string letters;
  for (auto page = doc.GetPageIterator(); !(page == doc.PageEnd()); ++page) {
    TextExtractor extractor;
    extractor.Begin(*page);
    for (auto line = extractor.GetFirstLine(); line.IsValid(); line = line.NextLine()) {
      for (auto word = line.FirstWord(); word.IsValid(); word = word.NextWord()) {
        // Rounding to tens hides the small distance between the origin of the text and the corner
        // of its box, so a letter drawn at 10,10 is listed as 10,10.
        const auto to_tens = [](double value) { return std::to_string(std::lround(value / 10) * 10); };
        letters += static_cast<char>(word.GetText().front()) + to_tens(word.GetBBox().x1) + "," +
                   to_tens(word.GetBBox().y1);
        const long size = std::lround(word.GetStyle().GetFontSize());
        if (size != 10) letters += "*" + std::to_string(size);
        letters += " ";
      }
    }
    letters += "|";
  }
  return letters;
}

std::string Compose(const SheetLayout& layout, const PDFDoc& source,
                    const std::vector<std::uint32_t>& pages) {
  PDFDoc output;
  EXPECT_EQ(ComposeSheets(layout, source, pages, output), 0U);
  return ListLetters(output);
}

// The paper is 200 by 400, so each of the 2 by 2 cells has exactly the size of a page. The upper
// left cell starts at 0,200, which moves a letter from 10,10 to 10,210, and the cell to its right
// gives 110,210. A fifth page starts a second sheet, while an empty list gives no sheet at all.
TEST(PrintSheets, PagesFillTheCells) {
  const PDFDoc source = MakeSource({"", "", "", "", ""});
  const struct {
    const char* name;
    SheetLayout::CellOrder order;
    std::vector<std::uint32_t> pages;
    const char* letters;
  } cases[] = {
      {"by rows", SheetLayout::e_by_rows, {1, 2, 3, 4, 5}, "a10,210 b110,210 c10,10 d110,10 |e10,210 |"},
      {"from the right", SheetLayout::e_by_rows_from_right, {1, 2, 3}, "b10,210 a110,210 c110,10 |"},
      {"by columns", SheetLayout::e_by_columns, {1, 2, 3}, "a10,210 c110,210 b10,10 |"},
      {"by columns from the right",
       SheetLayout::e_by_columns_from_right,
       {1, 2, 3},
       "c10,210 a110,210 b110,10 |"},
      {"in any order, also twice", SheetLayout::e_by_rows, {3, 3, 1}, "c10,210 c110,210 a10,10 |"},
      {"none", SheetLayout::e_by_rows, {}, ""},
  };
  for (const auto& c : cases) {
    SheetLayout layout;
    layout.SetPaperBox(Rect(0, 0, 200, 400));
    layout.m_pages_across = layout.m_pages_down = 2;
    layout.m_cell_order = c.order;
    EXPECT_EQ(Compose(layout, source, c.pages), c.letters) << c.name;
  }
}

// A page of 100 by 200 goes on paper of 200 by 400. Centred, it starts at 50,100 and its letter at
// 60,110. Fitted, it is doubled, so the letter moves to 20,20 and has size 20. At half size it
// starts at 75,150, which puts the letter near 80,155.
TEST(PrintSheets, PagesAreScaledAndTurned) {
  const PDFDoc source = MakeSource({"", "/Rotate 180", "/Rotate 90"});
  // Turning is for pages whose orientation differs from that of the cell. Page 2 is upside down
  // but still higher than wide, so it isn't turned further. Page 3 shows as 200 by 100 and is
  // turned back, which puts its letter where the centred page 1 has it. With the landscape flag
  // the paper becomes 400 by 200, and page 1 starts at 150,0.
  const struct {
    const char* name;
    std::function<void(SheetLayout&)> change;
    std::uint32_t page;
    const char* letters;
  } cases[] = {
      {"actual size, centred", [](auto&) {}, 1, "a60,110 |"},
      {"in the upper left corner", [](auto& layout) { layout.m_centers = false; }, 1, "a10,210 |"},
      {"fit", [](auto& layout) { layout.m_scaling = SheetLayout::e_fit; }, 1, "a20,20*20 |"},
      {"only shrunk", [](auto& layout) { layout.m_scaling = SheetLayout::e_shrink_to_fit; }, 1, "a60,110 |"},
      {"a fixed scale",
       [](auto& layout) {
         layout.m_scaling = SheetLayout::e_fixed_scale;
         layout.m_scale_limit = 0.5;
       },
       1, "a80,150*5 |"},
      {"in the printable area", [](auto& layout) { layout.m_printable_area = Rect(100, 200, 200, 400); }, 1,
       "a110,210 |"},
      {"turned into a landscape cell",
       [](auto& layout) {
         layout.m_rotates = true;
         layout.SetPaperBox(Rect(0, 0, 200, 100));
       },
       1, "a10,80 |"},
      {"a page that is turned already fits", [](auto& layout) { layout.m_rotates = true; }, 2, "b130,280 |"},
      {"a landscape page", [](auto& layout) { layout.m_rotates = true; }, 3, "c60,110 |"},
      {"paper in the wrong orientation", [](auto& layout) { layout.m_is_landscape = true; }, 1, "a160,10 |"},
  };
  for (const auto& c : cases) {
    SheetLayout layout;
    layout.SetPaperBox(Rect(0, 0, 200, 400));
    // The change comes after the default paper box, so that a case can replace the box as well.
    c.change(layout);
    EXPECT_EQ(Compose(layout, source, {c.page}), c.letters) << c.name;
  }
}

// Of the two stamps only the first has the print flag, 4. Its letter appears at 10,110, which is
// the corner of its rectangle plus the letter's own offset.
TEST(PrintSheets, OnlyPrintableAnnotationsAreShown) {
  const PDFDoc source =
      MakeSource({"/Annots [<< /Subtype /Stamp /F 4 /Rect [0 100 50 150] /AP << /N 51 0 R >> >> << /Subtype "
                  "/Stamp /Rect [50 100 "
                  "100 150] /AP << /N 52 0 R >> >>]",
                  "/Annots [<< /Subtype /Widget /F 4 /Rect [0 100 50 150] /AP << /N 51 0 R >> >>]"});
  SheetLayout layout;
  layout.SetPaperBox(Rect(0, 0, 100, 200));
  EXPECT_EQ(Compose(layout, source, {1}), "x10,110 a10,10 |");
  layout.m_annotations = SheetLayout::e_without_annotations;
  EXPECT_EQ(Compose(layout, source, {1}), "a10,10 |");
  EXPECT_EQ(Compose(layout, source, {2}), "x10,110 b10,10 |") << "answers are part of the form";
  // Composing must leave the source as it was, with both annotations still on the page.
  EXPECT_EQ(source.GetPage(1).GetNumAnnots(), 2U);
}

TEST(PrintSheets, LayersCanBeHidden) {
  PagesDoc parts;
  const PDFDoc source = parts.Add(60, "<< /Type /OCG /Name (one) >>")
                            .Add(61, "<< /Type /OCG /Name (two) >>")
                            .AddPage("")
                            .Open("", "/OCProperties << /OCGs [60 0 R 61 0 R] /D << >> >>");
  // The keys are the group objects of the source itself, so the source has to outlive the map. The
  // second group isn't listed and is expected to end up hidden.
  const std::map<const SDF::Obj*, bool> visibility = {
      {IMPL_FLX_PDFDocGetOCGs(source.GetSDFDoc())->GetAt(0), true}};
  SheetLayout layout;
  layout.mp_layer_visibility = &visibility;
  PDFDoc output;
  // The second time there are layers already.
  for (int i = 0; i < 2; ++i) ComposeSheets(layout, source, {1}, output);
  const OCG::Config config(IMPL_FLX_PDFDocGetOCGConfig(output.GetSDFDoc()));
  const SDF::Obj& groups = *IMPL_FLX_PDFDocGetOCGs(output.GetSDFDoc());
  ASSERT_EQ(groups.Size(), 4U);
  // Two passes bring two groups each, so the states alternate: shown, hidden, shown, hidden. The
  // second pass must add to the configuration without disturbing the groups of the first.
  for (std::size_t i = 0; i < 4; ++i)
    EXPECT_EQ(OCG::Group(groups.GetAt(i)).GetInitialState(config), i % 2 == 0);
}

TEST(PrintSheets, ShowWhatIsThereOfDamagedPages) {
  PagesDoc source;
  source.Add(50, "<< /Type /Font /Subtype /Type1 /BaseFont /Courier >>");
  // Page 1 has a stream that can't be decoded in front of a good one, and page 2 has a name where
  // its contents should be.
  source.AddPage("", s_resources + "/Contents [100 0 R 101 0 R]")
      .AddPage("", s_resources + "/Contents /None");
  source.AddStream(100, "/Filter /Unknown", "x").AddStream(101, "", s_letter + "a) Tj ET");
  SheetLayout layout;
  layout.m_annotations = SheetLayout::e_with_comment_summary;
  PDFDoc output;
  ComposeSheets(layout, source.Open("/Count 9"), {1, 2}, output);
  // The nine characters are the letter of page 1 with its bar, and the bar of the empty page 2.
  // Whatever follows them, such as sheets for the comment summary, isn't compared.
  EXPECT_EQ(ListLetters(output).substr(0, 9), "a10,10 ||");
}

TEST(PrintSheets, RefuseLayoutsWithoutCells) {
  SheetLayout layout;
  layout.m_pages_down = 0;
  EXPECT_THROW(layout.ComputeCells(), Common::Exception);
  layout.m_pages_down = 257;
  EXPECT_THROW(layout.ComputeCells(), Common::Exception);
}

}  // namespace
}  // namespace flx::PDF::Print
