/*
 * Checks how page labels are read, spelled, set and removed, and that pages keep their titles when
 * others come and go. The helpers build nine pages from raw label objects and read the titles back
 * through GetPageLabel and GetLabelTitle. Titles are compared as one string, in which an empty
 * title shows up only as an extra space, so the spaces in the expected strings matter.
 */
#include "PDF/Pages/PageLabel.h"

#include <functional>

#include <gtest/gtest.h>

#include "PDF/TestDoc.h"
#include "SDF/Document/NameTree.h"
#include "SDF/WriteText.h"

namespace flx::PDF {
namespace {

using SDF::Obj;

// Nine pages, with labels in object 2, and in further objects.
PDFDoc MakeLabelled(std::string_view labels, std::vector<std::string_view> objs = {}) {
  // Both go in at the front, so the catalog, inserted last, is object 1. The caller's own objects
  // start at 3, the number that /Kids uses first below.
  objs.insert(objs.begin(), labels);
  objs.insert(objs.begin(), "<< /Type /Catalog /Pages << /Count 9 /Kids [] >> /PageLabels 2 0 R >>");
  return MakeDoc(objs);
}

std::string GetTitle(const PDFDoc& doc, int page_number) {
  return doc.GetPageLabel(page_number).GetLabelTitle(page_number).ConvertToUtf8();
}

// Pages 0 and 10 lie just outside the nine pages and have empty titles, so an expected string
// starts with one space and ends with two.
std::string GetTitles(const PDFDoc& doc) {
  std::string titles;
  for (int i = 0; i <= 10; ++i) titles += GetTitle(doc, i) + " ";
  return titles;
}

TEST(PageLabel, NumbersRanges) {
  // Keys in /Nums count pages from 0, so key 4 starts a range at page 5. In the late start, key 2
  // leaves pages 1 and 2 without titles, and page 3 gets number 25, which is y.
  const struct {
    const char* name;
    std::vector<std::string_view> objs;
    const char* titles;
  } cases[] = {
      {"two ranges", {"<< /Nums [0 << /S /D >> 4 << /S /R >>] >>"}, " 1 2 3 4 I II III IV V  "},
      {"a late start", {"<< /Nums [2 << /S /a /St 25 >>] >>"}, "   y z aa bb cc dd ee  "},
      {"a prefix only",
       {"<< /Nums [0 << /P (A-) >> 1 << /P (A-) /S /D /St 7 >>] >>"},
       " A- A-7 A-8 A-9 A-10 A-11 A-12 A-13 A-14  "},
      {"nodes",
       {"<< /Kids [3 0 R 4 0 R] >>", "<< /Limits [0 3] /Nums [0 << /S /r >> 3 << /S /A >>] >>",
        "<< /Limits [6 6] /Nums [6 << /S /D >>] >>"},
       " i ii iii A B C 1 2 3  "},
      {"nodes without limits",
       {"<< /Kids [3 0 R 4 0 R] >>", "<< /Nums [0 << /S /r >>] >>", "<< /Nums [6 << /S /D >>] >>"},
       " i ii iii iv v vi 1 2 3  "},
      {"an emptied leaf",
       {"<< /Kids [3 0 R 4 0 R] >>", "<< /Limits [0 3] /Nums [0 << /S /r >>] >>",
        "<< /Limits [2 2] /Nums [] >>"},
       " i ii iii iv v vi vii viii ix  "},
      {"no labels", {"<< >>"}, "           "},
  };
  for (const auto& c : cases) {
    const std::vector<std::string_view> others(c.objs.begin() + 1, c.objs.end());
    EXPECT_EQ(GetTitles(MakeLabelled(c.objs[0], others)), c.titles) << c.name;
  }
  // A range ends just before the next one begins; the last has no end, given as -1. Page 10 is
  // past the page count and belongs to no range.
  const PDFDoc doc = MakeLabelled("<< /Nums [0 << /S /D >> 4 << /S /R >>] >>");
  EXPECT_EQ(doc.GetPageLabel(4).GetFirstPage(), 1);
  EXPECT_EQ(doc.GetPageLabel(4).GetLastPage(), 4);
  EXPECT_EQ(doc.GetPageLabel(5).GetFirstPage(), 5);
  EXPECT_EQ(doc.GetPageLabel(5).GetLastPage(), -1);
  EXPECT_EQ(doc.GetPageLabel(10).GetFirstPage(), -1);
}

// Letters repeat after z: 53 is 2 * 26 + 1, so a is written three times. Two thousand million
// would take millions of letters, and is written in digits instead.
TEST(PageLabel, SpellsNumbers) {
  const struct {
    PageLabel::Style style;
    int start;
    const char* title;
  } cases[] = {
      {PageLabel::e_roman_uppercase, 1994, "MCMXCIV"},
      {PageLabel::e_roman_lowercase, 49, "xlix"},
      {PageLabel::e_alphabetic_uppercase, 26, "Z"},
      {PageLabel::e_alphabetic_lowercase, 53, "aaa"},
      {PageLabel::e_decimal, 2000000000, "2000000000"},
      {PageLabel::e_alphabetic_uppercase, 2000000000, "2000000000"},
      {PageLabel::e_none, 7, ""},
  };
  for (const auto& c : cases) {
    PDFDoc doc = MakeLabelled("<< >>");
    doc.SetPageLabel(1, PageLabel::Create(doc.GetSDFDoc(), c.style, UString(), c.start));
    EXPECT_EQ(doc.GetPageLabel(1).GetStyle(), c.style);
    EXPECT_EQ(GetTitle(doc, 1), c.title);
  }
  // Numbers below 1 give an empty title in letters and in Roman numerals. In the last check, the
  // distance from page 1 plus the start of -5 doesn't even fit in 32 bits.
  const PDFDoc doc = MakeLabelled("<< /Nums [0 << /S /A /St -5 >> 1 << /S /R /St -5 >>] >>");
  EXPECT_EQ(GetTitle(doc, 1) + GetTitle(doc, 2), "");
  EXPECT_EQ(doc.GetPageLabel(1).GetLabelTitle(-2147483647), UString());
}

TEST(PageLabel, IsSetAndRemoved) {
  PDFDoc doc = MakeDoc({"<< /Type /Catalog /Pages << /Count 9 /Kids [] >> >>"});
  const PageLabel label = PageLabel::Create(doc.GetSDFDoc(), PageLabel::e_roman_lowercase, UString(u"p"), 1);
  // Page 10 doesn't exist and the other label is a null one, so neither call may leave a label
  // tree in the catalog.
  doc.SetPageLabel(10, label);
  doc.SetPageLabel(3, PageLabel());
  EXPECT_EQ(doc.GetSDFDoc().GetRoot()->FindObj(SDF::e_PageLabels), nullptr);
  doc.SetPageLabel(3, label);
  EXPECT_EQ(GetTitles(doc), " 1 2 pi pii piii piv pv pvi pvii  ");
  // Any page of a range stands for the whole of it: page 7 takes away the range from page 3, and
  // the decimal one before it runs on to page 9.
  doc.RemovePageLabel(7);
  EXPECT_EQ(GetTitles(doc), " 1 2 3 4 5 6 7 8 9  ");
  doc.RemovePageLabel(2);
  EXPECT_EQ(doc.GetSDFDoc().GetRoot()->FindObj(SDF::e_PageLabels), nullptr);
}

TEST(PageLabel, StaysWithItsPage) {
  using Change = std::function<void(PDFDoc&)>;
  const auto insert = [](std::uint32_t place) {
    return [place](PDFDoc& doc) {
      PageIterator position = doc.GetPageIterator(place);
      doc.PageInsert(position, doc.PageCreate());
    };
  };
  // Both positions are taken before either insertion, and the second must still mean the page
  // titled 3, which is the sixth by then.
  const auto insert_later = [](PDFDoc& doc) {
    PageIterator front = doc.GetPageIterator(1), position = doc.GetPageIterator(5);
    doc.PageInsert(front, doc.PageCreate());
    doc.PageInsert(position, doc.PageCreate());
  };
  const auto remove = [](std::uint32_t page) {
    return [page](PDFDoc& doc) { doc.PageRemove(doc.GetPageIterator(page)); };
  };
  // The place is counted after the removal, so place 5 is the end of the four pages left.
  const auto put_elsewhere = [](std::uint32_t page, std::uint32_t place) {
    return [page, place](PDFDoc& doc) {
      const Page moved = doc.GetPage(page);
      doc.PageRemove(doc.GetPageIterator(page));
      PageIterator position = doc.GetPageIterator(place);
      doc.PageInsert(position, moved);
    };
  };
  const auto insert_in_front = [](PDFDoc& doc) {
    for (int i = 0; i < 2; ++i) {
      PageIterator position = doc.GetPageIterator(2);
      doc.PageInsert(position, doc.PageCreate());
    }
  };
  const auto insert_two = [](std::uint32_t place) {
    return [place](PDFDoc& doc) {
      PDFDoc source;
      for (int i = 0; i < 2; ++i) source.PagePushBack(source.PageCreate());
      doc.InsertPages(place, source, {1, 2}, e_insert_none);
    };
  };
  const auto move = [](std::uint32_t first, std::uint32_t last) {
    return [first, last](PDFDoc& doc) { PDFDoc().MovePages(1, doc, {first, last}, e_insert_none); };
  };
  // The pages start out as i ii 1 2 3. A new page inside a range gets no title, so that those
  // behind it keep theirs; one at the end of a range counts on, as iii does in insert(3).
  const std::pair<Change, const char*> cases[] = {
      {insert_two(1), "  i ii 1 2 3"},
      {insert_two(2), "i   ii 1 2 3"},
      {insert_two(3), "i ii iii iv 1 2 3"},
      {insert_two(6), "i ii 1 2 3 4 5"},
      {move(1, 2), "1 2 3"},
      {move(2, 3), "i 2 3"},
      {move(3, 5), "i ii"},
      {insert(1), " i ii 1 2 3"},
      {insert(2), "i  ii 1 2 3"},
      {insert(3), "i ii iii 1 2 3"},
      {insert(5), "i ii 1 2  3"},
      {insert(6), "i ii 1 2 3 4"},
      {insert_later, " i ii 1 2  3"},
      {insert_in_front, "i   ii 1 2 3"},
      {remove(1), "ii 1 2 3"},
      {remove(2), "i 1 2 3"},
      {remove(4), "i ii 1 3"},
      {remove(5), "i ii 1 2"},
      {put_elsewhere(2, 2), "i ii 1 2 3"},
      {put_elsewhere(1, 2), "ii i 1 2 3"},
      {put_elsewhere(4, 1), "2 i ii 1 3"},
      {put_elsewhere(1, 5), "ii 1 2 3 i"},
  };
  for (const auto& [change, titles] : cases) {
    // A single decimal range from page 1 says no more than the page numbers, so there the titles
    // count from 1 again after the change.
    for (const bool only_counts : {false, true}) {
      PDFDoc doc;
      for (int i = 0; i < 5; ++i) doc.PagePushBack(doc.PageCreate());
      SDF::SDFDoc& sdf = doc.GetSDFDoc();
      const PageLabel numbers = PageLabel::Create(sdf, PageLabel::e_decimal, UString(), 1);
      doc.SetPageLabel(
          1, only_counts ? numbers : PageLabel::Create(sdf, PageLabel::e_roman_lowercase, UString(), 1));
      if (!only_counts) doc.SetPageLabel(3, numbers);
      change(doc);
      std::string result = GetTitle(doc, 1), page_numbers = "1";
      for (int i = 2; i <= static_cast<int>(doc.GetPageCount()); ++i) {
        result += " " + GetTitle(doc, i);
        page_numbers += " " + std::to_string(i);
      }
      EXPECT_EQ(result, only_counts ? page_numbers : titles) << titles;
    }
  }
}

TEST(PageLabel, CanBeUsedAgain) {
  PDFDoc doc = MakeLabelled("<< /Nums [0 << /S /r >>] >>");
  // Labels read from the document are set in it again. Page 7 must get a dictionary of its own, or
  // SetStart would change the titles from page 1 on as well.
  doc.SetPageLabel(7, doc.GetPageLabel(1));
  doc.SetPageLabel(7, doc.GetPageLabel(7));
  doc.SetPageLabel(1, doc.GetPageLabel(1));
  doc.GetPageLabel(7).SetStart(5);
  EXPECT_EQ(GetTitles(doc), " i ii iii iv v vi v vi vii  ");
}

}  // namespace
}  // namespace flx::PDF
