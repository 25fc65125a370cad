/*
 * Edits the page tree through PDFDoc and checks after each kind of edit that the tree is still
 * well formed and the pages are in the right order. Pages carry a name under /PZ, by which
 * GetPages lists them in document order after it has checked parents, counts and node sizes.
 * MakePage only creates a page; it joins the tree when the test inserts it. Some trees grow from
 * an empty document, others are written as PDF objects to get shapes that the editing code would
 * not make itself.
 */
#include <gtest/gtest.h>

#include <ctime>
#include <functional>
#include <random>

#include "Common/Exception.h"
#include "PDF/TestDoc.h"
#include "SDF/DocImpl.h"
#include "SDF/WriteText.h"

// Pages that come, go and move within a document.
namespace flx::PDF {
namespace {

using SDF::Obj;

// References are followed, so direct and indirect values give the same text. A missing key gives
// "none" instead of a crash.
std::string Text(const Obj* obj) { return obj ? SDF::WriteText(*obj->GetDirect()) : "none"; }

// The pages by the /N that the tests give them, after a check of the whole tree.
std::string GetPages(const PDFDoc& doc) {
  // Returns the number of pages below a node, with the parent being null for the root. It is a
  // std::function because it calls itself, which a lambda held by auto can't do by its own name.
  const std::function<double(const Obj&, const Obj*)> check = [&](const Obj& node,
                                                                  const Obj* parent) -> double {
    if (parent) {
      EXPECT_TRUE(parent->IsEqual(node.FindObj(SDF::e_Parent)));
    }
    if (IsPageLeaf(node)) return 1;
    const Obj& kids = *node.FindObj(SDF::e_Kids);
    // Edits keep nodes to ten kids. A tree read from a file may be wider, so this holds only once
    // an edit has split its nodes.
    EXPECT_LE(kids.Size(), 10u);
    double count = 0;
    for (std::size_t i = 0; i < kids.Size(); ++i) count += check(*kids.GetAt(i), &node);
    // Each node must count the pages below it, not its direct kids: a root with two nodes of 5 and
    // 6 pages has a /Count of 11.
    EXPECT_EQ(node.FindObj(SDF::e_Count)->GetNumber(), count);
    // Or each lookup would count all pages.
    EXPECT_TRUE(HasCrediblePageTreeCount(node));
    return count;
  };
  const Obj& root = *IMPL_FLX_PDFDocGetPageTreeRoot(doc.GetSDFDoc());
  EXPECT_EQ(root.FindObj(SDF::e_Parent), nullptr);
  check(root, nullptr);

  std::string pages;
  for (PageIterator itr = doc.GetPageIterator(); itr != doc.PageEnd(); ++itr) {
    const Obj* const name = itr->GetSDFObj()->FindObj("PZ");
    // A page without the name shows up as "-", so it changes the list and the comparison fails.
    pages += (name ? name->GetName() : std::string("-")) + " ";
  }
  return pages;
}

Page MakePage(PDFDoc& doc, const std::string& name) {
  Page page = doc.PageCreate();
  page.GetSDFObj()->PutName("PZ", name);
  return page;
}

PDFDoc MakePages(int count) {
  PDFDoc doc;
  // The pages go in one by one through PagePushBack, so the tree has the shape that the editing
  // code gives it.
  for (int i = 1; i <= count; ++i) doc.PagePushBack(MakePage(doc, std::to_string(i)));
  return doc;
}

TEST(PageEdit, CreatesBlankPages) {
  PDFDoc doc;
  const Page page = doc.PageCreate(Rect(5, 4, 3, 2));
  // The corners are written in the order given, 5 4 3 2, without sorting them. The page has no
  // /Parent yet.
  EXPECT_EQ(Text(page.GetSDFObj()),
            "<</MediaBox[5 4 3 2]/Resources<</ProcSet[/PDF /Text /ImageB /ImageC /ImageI]>>/Type/Page>>");
  EXPECT_EQ(doc.GetPageCount(), 0u);
}

TEST(PageEdit, InsertsPages) {
  PDFDoc doc;
  PageIterator end = doc.PageEnd();
  doc.PageInsert(end, MakePage(doc, "b"));
  doc.PageInsert(end, MakePage(doc, "c"));
  // The same end iterator serves for both inserts and puts c after b. Its page number still reads
  // 1 although there are two pages by now.
  EXPECT_EQ(end.GetPageNumber(), 1u);
  PageIterator first = doc.GetPageIterator(1);
  doc.PageInsert(first, MakePage(doc, "a"));
  // The iterator is stale, but the page is still there.
  doc.PageInsert(first, MakePage(doc, "x"));
  // The iterator was taken when b was page 1. After a went in front, it still stands for b, so x
  // lands between a and b rather than at the start.
  EXPECT_EQ(GetPages(doc), "a x b c ");
  // No helper key may stay behind in the page dictionaries after inserts.
  EXPECT_EQ(doc.GetPage(1).GetSDFObj()->FindObj("__folivex_tag"), nullptr);
}

TEST(PageEdit, SplitsFullNodes) {
  PDFDoc doc = MakePages(10);
  const Obj* const old_root = IMPL_FLX_PDFDocGetPageTreeRoot(doc.GetSDFDoc());
  doc.PagePushBack(MakePage(doc, "11"));
  const Obj* const root = IMPL_FLX_PDFDocGetPageTreeRoot(doc.GetSDFDoc());
  // Ten kids fit into the root, so the eleventh splits it. A new root goes on top, and the old one
  // stays as its first kid with 5 of the pages, which leaves 6 for the second.
  ASSERT_EQ(root->FindObj(SDF::e_Kids)->Size(), 2u);
  EXPECT_EQ(root->FindObj(SDF::e_Kids)->GetAt(0), old_root);
  EXPECT_EQ(old_root->FindObj(SDF::e_Count)->GetNumber(), 5);
  EXPECT_EQ(GetPages(doc), "1 2 3 4 5 6 7 8 9 10 11 ");

  // Emptied nodes stay.
  doc = MakePages(55);
  // Page 1 is removed 55 times, and GetPages checks the tree after each removal. This empties the
  // nodes from the left, one after another, and they must go on counting correctly at 0.
  while (doc.GetPageCount() > 0) {
    doc.PageRemove(doc.GetPageIterator(1));
    (void)GetPages(doc);
  }
  EXPECT_EQ(GetPages(doc), "");
  // Inserting must also work in a tree that consists of empty nodes.
  doc.PagePushBack(MakePage(doc, "a"));
  doc.PagePushBack(MakePage(doc, "b"));
  EXPECT_EQ(GetPages(doc), "a b ");
}

TEST(PageEdit, SplitsWideNodesOfFiles) {
  std::string kids;
  std::vector<std::string> pages;
  for (int i = 0; i < 1234; ++i) {
    // The catalog is object 1 and the root object 2, so the page named i is object i + 3.
    kids += std::to_string(i + 3) + " 0 R ";
    pages.push_back("<< /Type /Page /Parent 2 0 R /PZ /" + std::to_string(i) + " >>");
  }
  const std::string root = "<< /Type /Pages /Count 1234 /Kids [" + kids + "] >>";
  std::vector<std::string_view> objs = {"<< /Type /Catalog /Pages 2 0 R >>", root};
  // The views point into root and pages, so neither may change until MakeDoc has read them. That
  // is why the pages are collected first: a growing vector would move its strings.
  objs.insert(objs.end(), pages.begin(), pages.end());
  PDFDoc doc = MakeDoc(objs);
  PageIterator place = doc.GetPageIterator(1000);
  doc.PageInsert(place, MakePage(doc, "new"));
  const std::string all = GetPages(doc);
  // Names start at 0, so page number 1000 is named 999, and the new page goes between 998 and 999.
  EXPECT_NE(all.find(" 998 new 999 1000 "), std::string::npos);
  EXPECT_TRUE(all.starts_with("0 1 2 ") && all.ends_with(" 1232 1233 "));
}

TEST(PageEdit, CopiesPagesThatAreInTheTree) {
  PDFDoc doc =
      MakeDoc({"<< /Type /Catalog /Pages 2 0 R >>",
               "<< /Type /Pages /Count 1 /Kids [3 0 R] /Resources << /Font << >> >> /Rotate 90 >>",
               "<< /Type /Page /Parent 2 0 R /PZ /a /Annots 4 0 R >>", "[5 0 R]", "<< /Subtype /Text >>"});
  // The page is in the tree already. One object can't have two places with a sound /Parent, so the
  // second place gets a copy.
  doc.PagePushBack(doc.GetPage(1));
  EXPECT_EQ(GetPages(doc), "a a ");
  const Page copy = doc.GetPage(2);
  EXPECT_NE(copy.GetSDFObj(), doc.GetPage(1).GetSDFObj());
  // The copy has a page object of its own but lists the same annotation, object 5. Rotation and
  // resources still come from the root, which both pages inherit from.
  EXPECT_EQ(copy.GetAnnot(0)->GetObjNum(), 5u);
  EXPECT_EQ(copy.GetRotation(), Page::e_90);
  EXPECT_EQ(Text(copy.GetResourceDict()), "<</Font<<>>>>");
  IMPL_FLX_PageAnnotRemove(copy.GetSDFObj(), copy.GetAnnot(0));
  // The /Annots array was a separate object, 4 0 R. Had the copy kept that reference, removing its
  // annotation would have taken it from the first page too.
  EXPECT_EQ(doc.GetPage(1).GetNumAnnots(), 1u);
}

TEST(PageEdit, KeepsWhatPagesInherit) {
  // Two levels on the way, and a node beside it.
  PDFDoc doc =
      MakeDoc({"<< /Type /Catalog /Pages 2 0 R >>",
               "<< /Type /Pages /Count 4 /Kids [3 0 R 6 0 R] /MediaBox [0 0 1 1] /Resources << /A 1 >> >>",
               "<< /Type /Pages /Parent 2 0 R /Count 2 /Kids [4 0 R 5 0 R] /MediaBox [0 0 2 2] >>",
               "<< /Type /Page /Parent 3 0 R /PZ /a >>",
               "<< /Type /Page /Parent 3 0 R /PZ /b /MediaBox [0 0 3 3] /Resources << >> >>",
               "<< /Type /Pages /Parent 2 0 R /Count 2 /Kids [7 0 R 8 0 R] /MediaBox [0 0 4 4] >>",
               "<< /Type /Page /Parent 6 0 R /PZ /c >>", "<< /Type /Page /Parent 6 0 R /PZ /d >>"});
  PageIterator first = doc.GetPageIterator(1);
  // Page 1 is below node 3, so the insert passes through objects 2 and 3. Their inheritable
  // entries have to move down, or the new page would inherit them as well.
  doc.PageInsert(first, MakePage(doc, "new"));
  EXPECT_EQ(GetPages(doc), "new a b c d ");
  const auto& sdf = doc.GetSDFDoc();
  const struct {
    int obj_num;
    const char *media_box, *resources;
  } cases[] = {{2, "none", "none"},      {3, "none", "none"},      {4, "[0 0 2 2]", "<</A 1>>"},
               {5, "[0 0 3 3]", "<<>>"}, {6, "[0 0 4 4]", "none"}, {7, "none", "<</A 1>>"},
               {8, "none", "<</A 1>>"}};
  // Page 4 gets the box of node 3, the nearer one, and the resources of the root. Page 5 keeps its
  // own values, even the empty dictionary. Node 6 is beside the path and keeps its box, while the
  // root's resources pass it by and go to its pages 7 and 8.
  for (const auto& c : cases) {
    EXPECT_EQ(Text(sdf.GetObj(c.obj_num)->FindObj(SDF::e_MediaBox)), c.media_box) << c.obj_num;
    EXPECT_EQ(Text(sdf.GetObj(c.obj_num)->FindObj(SDF::e_Resources)), c.resources) << c.obj_num;
  }
  // As an indirect object the dictionary can be shared by the pages, rather than copied into each.
  EXPECT_TRUE(sdf.GetObj(7)->FindObj(SDF::e_Resources)->IsIndirect());
}

TEST(PageEdit, MovesRemovedPages) {
  PDFDoc doc =
      MakeDoc({"<< /Type /Catalog /Pages 2 0 R >>",
               "<< /Type /Pages /Count 2 /Kids [3 0 R 4 0 R] /MediaBox [0 0 5 5] /Resources << /A 1 >> >>",
               "<< /Type /Page /Parent 2 0 R /PZ /a >>", "<< /Type /Page /Parent 2 0 R /PZ /b >>"});
  Page page = doc.GetPage(1);
  doc.PageRemove(doc.GetPageIterator(1));
  // The handle outlives the removal, and the page no longer points to the tree it left.
  EXPECT_EQ(Text(page.GetSDFObj()->FindObj(SDF::e_Parent)), "none");
  EXPECT_EQ(GetPages(doc), "b ");
  doc.PagePushBack(page);
  EXPECT_EQ(GetPages(doc), "b a ");
  EXPECT_EQ(doc.GetPage(2).GetSDFObj(), page.GetSDFObj());
  // The box and resources came from the root before the removal. They must be in the page itself
  // by now, since a page that is moved can end up below other nodes.
  EXPECT_EQ(Text(page.GetSDFObj()->FindObj(SDF::e_MediaBox)), "[0 0 5 5]");
  EXPECT_EQ(Text(page.GetResourceDict()), "<</A 1>>");
}

TEST(PageEdit, SavesPagesSoThatAllReadersFindThem) {
  for (const std::uint32_t flags :
       {std::uint32_t{SDF::SaveNoObjectStreams}, std::uint32_t{SDF::SaveRemoveUnused},
        std::uint32_t{SDF::SaveLinearized}}) {
    const PDFDoc doc =
        MakeDoc({"<< /Type /Catalog /Pages 2 0 R >>",
                 "<< /Type /Pages /Count 0 /Kids [<< /Type /Page /Parent 2 0 R /PZ /a >> 3 0 R] >>",
                 "<< /Type /Pages /Parent 2 0 R /Kids [<< /Type /Page /Parent 3 0 R /PZ /b >>] >>"});
    const PDFDoc saved(doc.GetSDFDoc().Save(flags, nullptr, "%PDF-1.7"));
    // Object 2 counts 0 and object 3 has no /Count at all, yet GetPages demands right counts, so
    // saving has to correct them.
    EXPECT_EQ(GetPages(saved), "a b ") << flags;
    // Both pages were written directly into /Kids. The saved file must hold them as objects of
    // their own, whichever flag is used.
    for (int page = 1; page <= 2; ++page) EXPECT_TRUE(saved.GetPage(page).GetSDFObj()->IsIndirect()) << flags;
  }
}

TEST(PageEdit, GoesByThePathInOddTrees) {
  const struct {
    const char* name;
    std::vector<std::string_view> nodes;
    const char* without_second;
    // After a page was put in front of the one then second.
    const char* with_new;
  } cases[] = {
      {"a wrong parent",
       {"<< /Type /Pages /Count 3 /Kids [3 0 R 4 0 R] >>",
        "<< /Type /Pages /Parent 2 0 R /Count 2 /Kids [5 0 R 6 0 R] >>",
        "<< /Type /Page /Parent 2 0 R /PZ /c >>", "<< /Type /Page /Parent 3 0 R /PZ /a >>",
        "<< /Type /Page /Parent 2 0 R /PZ /b >>"},
       "a c ",
       "a new c "},
      {"no parents",
       {"<< /Count 3 /Kids [3 0 R 4 0 R 5 0 R] >>", "<< /Type /Page /PZ /a >>", "<< /Type /Page /PZ /b >>",
        "<< /Type /Page /PZ /c >>"},
       "a c ",
       "a new c "},
      {"counts of 0",
       {"<< /Count 0 /Kids [3 0 R 4 0 R] >>", "<< /Count 0 /Kids [5 0 R 6 0 R] >>",
        "<< /Type /Page /PZ /c >>", "<< /Type /Page /PZ /a >>", "<< /Type /Page /PZ /b >>"},
       "a c ",
       "a new c "},
      {"a damaged entry",
       {"<< /Count 3 /Kids [3 0 R null 4 0 R] >>", "<< /Type /Page /PZ /a >>", "<< /Type /Page /PZ /c >>"},
       "a c ",
       "a new c "},
      {"direct pages and nodes",
       {"<< /Count 3 /Kids [<< /Count 2 /Kids [<< /Type /Page /PZ /a >> << /Type /Page /PZ /b >>] >> "
        "<< /Type /Page /PZ /c >>] >>"},
       "a c ",
       "a new c "},
  };
  for (const auto& c : cases) {
    std::vector<std::string_view> objs = {"<< /Type /Catalog /Pages 2 0 R >>"};
    // The nodes follow the catalog, so the first one is object 2 and the root of the tree.
    objs.insert(objs.end(), c.nodes.begin(), c.nodes.end());
    PDFDoc doc = MakeDoc(objs);
    // This walks the pages without the checks of GetPages, which these trees need not pass: they
    // have wrong or missing parents and counts that don't add up.
    const auto get_names = [&doc] {
      std::string names;
      for (PageIterator itr = doc.GetPageIterator(); itr != doc.PageEnd(); ++itr)
        names += itr->GetSDFObj()->FindObj("PZ")->GetName() + std::string(" ");
      return names;
    };
    // Page 2 is b, or in the damaged tree the null entry between a and c. After that c is page 2,
    // and the new page goes in front of it.
    doc.PageRemove(doc.GetPageIterator(2));
    EXPECT_EQ(get_names(), c.without_second) << c.name;
    PageIterator second = doc.GetPageIterator(2);
    doc.PageInsert(second, MakePage(doc, "new"));
    EXPECT_EQ(get_names(), c.with_new) << c.name;
  }
}

TEST(PageEdit, TurnsAPageIntoATree) {
  // The root is itself a page, once as an object and once written directly into the catalog. In
  // the second form object 2 is there but unused.
  for (const char* const catalog :
       {"<< /Type /Catalog /Pages 2 0 R >>", "<< /Type /Catalog /Pages << /Type /Page /PZ /a >> >>"}) {
    PDFDoc doc = MakeDoc({catalog, "<< /Type /Page /PZ /a >>"});
    doc.PagePushBack(MakePage(doc, "b"));
    // GetPages requires a root without /Parent and pages that point to their node, so a real node
    // must have taken the place of the page as the root.
    EXPECT_EQ(GetPages(doc), "a b ");
    PDFDoc other = MakeDoc({catalog, "<< /Type /Page /PZ /a >>"});
    other.PageRemove(other.GetPageIterator(1));
    EXPECT_EQ(GetPages(other), "");
  }
}

// A page that shows its number.
Page MakeTextPage(PDFDoc& doc, int number) {
  Page page = MakePage(doc, std::to_string(number));
  const std::string text = "BT /F 24 Tf 72 700 Td (Page " + std::to_string(number) + ") Tj ET";
  page.GetSDFObj()->Put(SDF::e_Contents,
                        doc.GetSDFDoc().CreateIndirectStream(
                            {reinterpret_cast<const std::uint8_t*>(text.data()), text.size()}));
  // The content selects its font as /F, so the font has to be in the resources under that name.
  Obj* const font = page.GetResourceDict()->PutDict(SDF::e_Font)->PutDict(SDF::e_F);
  font->PutName(SDF::e_Type, SDF::e_Font);
  font->PutName(SDF::e_Subtype, "Type1");
  font->PutName(SDF::e_BaseFont, "Helvetica");
  return page;
}

TEST(PageEdit, LeavesASoundTreeAfterManyEdits) {
  // With a fixed seed, each run makes the same edits, so a failure can be repeated.
  std::mt19937 random(5);
  const auto pick = [&random](std::size_t limit) { return static_cast<std::uint32_t>(random() % limit); };
  PDFDoc doc;
  // The pages that should be there.
  std::vector<int> expected;
  const auto insert = [&](const Page& page, int number) {
    // There is one more place than there are pages, the last being the end. Positions start at 0
    // and page numbers at 1, hence the + 1 for the iterator.
    const std::uint32_t position = pick(expected.size() + 1);
    PageIterator itr = position < expected.size() ? doc.GetPageIterator(position + 1) : doc.PageEnd();
    doc.PageInsert(itr, page);
    expected.insert(expected.begin() + position, number);
  };
  for (int edit = 0; edit < 1000; ++edit) {
    const std::uint32_t page = expected.empty() ? 0 : pick(expected.size());
    // An empty document leaves nothing to copy, move or remove, so it always gets a new page.
    // Otherwise four of the six choices add a page and one removes one, which makes the document
    // grow by about half a page per edit.
    switch (expected.empty() ? 0 : pick(6)) {
      case 0:
      case 1:
        insert(MakeTextPage(doc, edit), edit);
        break;
      case 2: {
        PDFDoc other;
        other.PagePushBack(MakeTextPage(other, edit));
        // The source document is destroyed at the end of this case, so the inserted page must not
        // depend on it in later edits and saves.
        insert(other.GetPage(1), edit);
        break;
      }
      case 3:
        // The page stays where it is and a copy goes to the new place, so its number is then
        // listed twice.
        insert(doc.GetPage(page + 1), expected[page]);
        break;
      case 4: {
        // Page and number are taken before the removal, because afterwards this position belongs
        // to the next page.
        const Page moved = doc.GetPage(page + 1);
        const int number = expected[page];
        doc.PageRemove(doc.GetPageIterator(page + 1));
        expected.erase(expected.begin() + page);
        insert(moved, number);
        break;
      }
      default:
        doc.PageRemove(doc.GetPageIterator(page + 1));
        expected.erase(expected.begin() + page);
    }
    // This happens after edits 249, 499, 749 and 999. The first and third save the whole file, the
    // others incrementally, and the edits go on with the document read back.
    if (edit % 250 == 249) {
      const std::span<const std::uint8_t> file =
          doc.GetSDFDoc().Save(edit % 500 == 249 ? 0U : SDF::SaveIncremental, nullptr, "%PDF-1.7");
      // The span doesn't own its bytes, so they are copied before the document that was saved is
      // replaced.
      doc = PDFDoc(std::vector<std::uint8_t>(file.begin(), file.end()));
    }
  }
  std::string names;
  for (const int number : expected) names += std::to_string(number) + " ";
  EXPECT_EQ(GetPages(doc), names);
}

TEST(PageEdit, CountsNoPagesToMoveOne) {
  PDFDoc doc = MakePages(10000);
  doc.SetPageLabel(1, PageLabel::Create(doc.GetSDFDoc(), PageLabel::e_roman_lowercase, UString(), 1));
  PageIterator place = doc.GetPageIterator(5000);
  const std::clock_t start = std::clock();
  // Each round moves the first page to just in front of what was page 5000. After 4000 rounds the
  // document starts with the old pages 4001 to 4999, followed by 1 to 4000 and then 5000.
  for (int i = 0; i < 4000; ++i) {
    const PageIterator first = doc.GetPageIterator(1);
    const Page page = *first;
    doc.PageRemove(first);
    doc.PageInsert(place, page);
  }
  // std::clock measures processor time, so waiting for other programs hardly counts. The limit
  // fails if lookups start to count pages on each move.
  EXPECT_LT(std::clock() - start, 4 * CLOCKS_PER_SEC) << "counting takes 10 seconds and more";
  // Labels travel with their pages. The first page is the old 4001, which is mmmmi, and after the
  // 999 pages up to 4999 the old page 1 follows as number 1000 with its i.
  EXPECT_EQ(doc.GetPageLabel(1).GetLabelTitle(1), UString(u"mmmmi"));
  EXPECT_EQ(doc.GetPageLabel(1000).GetLabelTitle(1000), UString(u"i"));
}

TEST(PageEdit, RefusesWhatIsNoPage) {
  PDFDoc doc = MakePages(2);
  PageIterator end = doc.PageEnd();
  PageIterator nowhere = doc.GetPageIterator(1);
  try {
    // Stepping back from page 1 throws, as expected here, and leaves an iterator that stands
    // nowhere. PageInsert must refuse it below.
    --nowhere;
  } catch (const Common::Exception&) {
  }
  PageIterator removed = doc.GetPageIterator(2);
  // The iterator is kept although its page is gone, so that removing the same page twice can be
  // tried.
  doc.PageRemove(removed);
  const char* const not_removed = "Page can't be removed. PageIterator does not point to an existing page";
  const struct {
    const char* message;
    std::function<void()> call;
  } cases[] = {
      {"NULL page can't be added to the document", [&] { doc.PagePushBack(Page()); }},
      {"A node of the page tree can't be added as a page", [&] { doc.PagePushBack(*end); }},
      {"invalid iterator", [&] { doc.PageInsert(nowhere, doc.PageCreate()); }},
      {not_removed, [&] { doc.PageRemove(end); }},
      {not_removed, [&] { doc.PageRemove(removed); }},
  };
  for (const auto& c : cases) {
    try {
      c.call();
      ADD_FAILURE() << c.message;
    } catch (const Common::Exception& e) {
      EXPECT_EQ(e.GetMessage(), c.message);
    }
  }
  // Apart from the removal above, the refused calls have changed nothing.
  EXPECT_EQ(GetPages(doc), "1 ");
}

}  // namespace
}  // namespace flx::PDF
