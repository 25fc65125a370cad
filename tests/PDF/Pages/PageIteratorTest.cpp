/*
 * Compares the ways to reach a page: lookup by number, stepping forward and stepping back. Trees
 * are written as PDF objects, many of them damaged, and each way returns the object numbers of the
 * pages it meets, so that results can be compared as plain lists. Further tests cover trees with
 * rings or huge counts, iterators off the tree, several threads, and changes made by saving or by
 * editing the tree's objects directly.
 */
#include "PDF/Pages/PageIterator.h"

#include <gtest/gtest.h>

#include <atomic>
#include <functional>
#include <thread>

#include "Common/Exception.h"
#include "PDF/Base/DocLock.h"
#include "PDF/TestDoc.h"
#include "SDF/DocImpl.h"

namespace flx::PDF {
namespace {

using SDF::Obj;

// Object numbers of pages; 0 stands for a blank page in place of a damaged entry.
using Pages = std::vector<std::uint32_t>;

std::uint32_t GetPageObjNum(const PDFDoc& doc, const PageIterator& itr) {
  Obj* const page = itr->GetSDFObj();
  // The document lends out one blank page for entries that can't be read. Its own number depends
  // on the document, so the tests write 0 instead.
  return page == doc.GetSDFDoc().GetImpl().GetTempPageObj() ? 0 : page->GetObjNum();
}

// What lookups by number find, up to the first number without a page.
Pages FindPages(const PDFDoc& doc) {
  Pages pages;
  for (std::uint32_t i = 1;; ++i) {
    const PageIterator itr = doc.GetPageIterator(i);
    // A number past the last page gives the end iterator, not an exception. If the root is itself
    // a page this differs, so such a tree must not be passed here.
    if (itr == doc.PageEnd()) return pages;
    pages.push_back(GetPageObjNum(doc, itr));
  }
}

Pages WalkForward(const PDFDoc& doc) {
  Pages pages;
  for (PageIterator itr = doc.GetPageIterator(); itr != doc.PageEnd(); ++itr)
    pages.push_back(GetPageObjNum(doc, itr));
  return pages;
}

Pages WalkBackward(const PDFDoc& doc) {
  Pages pages;
  PageIterator itr = doc.PageEnd();
  // Stepping back from the first page throws, so the page count limits the steps. The result is
  // right only if the count matches the pages that are there.
  for (std::uint32_t left = doc.GetPageCount(); left > 0; --left) {
    --itr;
    pages.insert(pages.begin(), GetPageObjNum(doc, itr));
  }
  return pages;
}

struct TreeCase {
  const char* name;
  // From object 2, the root, on.
  std::vector<std::string_view> nodes;
  // Lookups trust /Count to skip nodes while steps visit the kids, so a wrong count can make the
  // two lists differ.
  Pages found, walked;
};

// Reads nothing but the nodes of the case, and puts the catalog in front of them as object 1.
PDFDoc MakeTree(const TreeCase& tree) {
  std::vector<std::string_view> objs = {"<< /Type /Catalog /Pages 2 0 R >>"};
  objs.insert(objs.end(), tree.nodes.begin(), tree.nodes.end());
  return MakeDoc(objs);
}

TEST(PageIterator, FindsThePagesOfOddTrees) {
  constexpr std::string_view page = "<< /Type /Page >>";
  // In "a node that counts too many", node 3 claims two pages but has one. Page number 2 is looked
  // for inside it and not found, so lookups stop after 4, while a walk goes on to 5. A page
  // written directly into its node has the object number of that node, which is why "a direct
  // page" expects 2 first.
  const TreeCase trees[] = {
      {"empty", {"<< /Type /Pages /Count 0 /Kids [] >>"}, {}, {}},
      {"flat", {"<< /Type /Pages /Count 2 /Kids [4 0 R 3 0 R] >>", page, page}, {4, 3}, {4, 3}},
      {"nested",
       {"<< /Count 3 /Kids [3 0 R 6 0 R] >>", "<< /Count 2 /Kids [4 0 R 5 0 R] >>", page, page, page},
       {4, 5, 6},
       {4, 5, 6}},
      {"empty nodes",
       {"<< /Count 2 /Kids [3 0 R 4 0 R 3 0 R 5 0 R 3 0 R] >>", "<< /Count 0 /Kids [] >>", page, page},
       {4, 5},
       {4, 5}},
      {"without types",
       {"<< /Count 2 /Kids [3 0 R 4 0 R] >>", "<< /Contents [] >>", "<< /Resources << >> >>"},
       {3, 4},
       {3, 4}},
      {"a direct page", {"<< /Count 2 /Kids [<< /Type /Page >> 3 0 R] >>", page}, {2, 3}, {2, 3}},
      {"damaged entries", {"<< /Count 4 /Kids [7 3 0 R null 99 0 R] >>", page}, {0, 3, 0, 0}, {0, 3, 0, 0}},
      {"neither pages nor nodes",
       {"<< /Count 2 /Kids [3 0 R 4 0 R 5 0 R 6 0 R] >>", "<< >>", page, "<< /Type /Pages /Kids 1 >>", page},
       {4, 6},
       {4, 6}},
      {"the root is the page", {page}, {2}, {2}},
      {"more pages than counted", {"<< /Count 1 /Kids [3 0 R 4 0 R] >>", page, page}, {3, 4}, {3, 4}},
      {"no page counted",
       {"<< /Count 0 /Kids [3 0 R 6 0 R] >>", "<< /Count 0 /Kids [4 0 R 5 0 R] >>", page, page, page},
       {4, 5, 6},
       {4, 5, 6}},
      {"a node that counts too few",
       {"<< /Count 3 /Kids [3 0 R 6 0 R] >>", "<< /Count 1 /Kids [4 0 R 5 0 R] >>", page, page, page},
       {4, 5, 6},
       {4, 5, 6}},
      {"beside an empty node too",
       {"<< /Count 1 /Kids [3 0 R 4 0 R] >>", "<< /Count 2 /Kids [5 0 R 6 0 R] >>", "<< /Count 0 /Kids [] >>",
        page, page},
       {5, 6},
       {5, 6}},
      {"a node that counts too many",
       {"<< /Count 2 /Kids [3 0 R 5 0 R] >>", "<< /Count 2 /Kids [4 0 R] >>", page, page},
       {4},
       {4, 5}},
      {"a node without count",
       {"<< /Count 2 /Kids [3 0 R 5 0 R] >>", "<< /Kids [4 0 R] >>", page, page},
       {4, 5},
       {4, 5}},
      {"a negative count",
       {"<< /Count 2 /Kids [3 0 R 5 0 R] >>", "<< /Count -1 /Kids [4 0 R] >>", page, page},
       {4, 5},
       {4, 5}},
      {"a page listed twice", {"<< /Count 2 /Kids [3 0 R 3 0 R] >>", page}, {3, 3}, {3, 3}},
      {"a node listed twice, and more pages than objects",
       {"<< /Count 6 /Kids [3 0 R 3 0 R] >>", "<< /Count 3 /Kids [4 0 R 4 0 R 4 0 R] >>", page},
       {4, 4, 4, 4, 4, 4},
       {4, 4, 4, 4, 4, 4}},
  };
  for (const TreeCase& tree : trees) {
    const PDFDoc doc = MakeTree(tree);
    // If the root is a page, asking for number 2 throws, so FindPages would never get its end.
    if (std::string_view(tree.name) != "the root is the page") {
      // Later lookups go by an index.
      for (int round = 0; round < 3; ++round) EXPECT_EQ(FindPages(doc), tree.found) << tree.name << round;
    }
    EXPECT_EQ(WalkForward(doc), tree.walked) << tree.name;
    // WalkBackward takes its number of steps from the page count, so it is tried just where that
    // count and both lists agree.
    if (tree.found == tree.walked && doc.GetPageCount() == tree.found.size()) {
      EXPECT_EQ(WalkBackward(doc), tree.walked) << tree.name;
    }
    // Lookups and blank pages must not count as changes to the document.
    EXPECT_FALSE(doc.IsModified()) << tree.name;
  }
}

TEST(PageIteratorHostile, LeavesRings) {
  constexpr std::string_view page = "<< /Type /Page /Parent 2 0 R >>";
  const TreeCase trees[] = {
      {"the root below itself", {"<< /Count 9 /Kids [3 0 R 2 0 R 4 0 R] >>", page, page}, {3, 4}, {3, 4}},
      {"a ring of two",
       {"<< /Count 2 /Kids [3 0 R 5 0 R] >>", "<< /Count 9 /Kids [4 0 R] >>", "<< /Count 9 /Kids [3 0 R] >>",
        page},
       {5},
       {5}},
      {"only rings", {"<< /Count 4294967295 /Kids [2 0 R 2 0 R] >>"}, {}, {}},
  };
  for (const TreeCase& tree : trees) {
    const PDFDoc doc = MakeTree(tree);
    // In the ring of two, 3 leads to 4 and back to 3, so 5 is the one page left. The rounds repeat
    // the lookup to show that later ones also come to an end and agree with the first.
    for (int round = 0; round < 3; ++round) EXPECT_EQ(FindPages(doc), tree.found) << tree.name << round;
    EXPECT_EQ(WalkForward(doc), tree.walked) << tree.name;
  }
}

TEST(PageIteratorHostile, CountsNoBillionsOfPages) {
  std::vector<std::string> nodes = {"<< /Type /Catalog /Pages 2 0 R >>"};
  // Objects 2 to 10 each list the next object ten times, and the last of them lists the page,
  // object 11. Followed in full, that makes 10 to the power of 9 ways to the same page.
  for (int kid = 3; kid < 12; ++kid) {
    nodes.push_back("<< /Count 1000000000 /Kids [");
    for (int i = 0; i < 10; ++i) nodes.back() += std::to_string(kid) + " 0 R ";
    nodes.back() += "] >>";
  }
  nodes.push_back("<< /Type /Page >>");
  const PDFDoc doc = MakeDoc({nodes.begin(), nodes.end()});
  EXPECT_EQ(doc.GetPageCount(), 10u);
  // The parentheses matter: this is a list of ten entries, each of them 11.
  EXPECT_EQ(FindPages(doc), Pages(10, 11));
  EXPECT_EQ(WalkForward(doc), Pages(10, 11));
}

// Forty nodes, each listed twice in the one above, and not a single page.
TEST(PageIteratorHostile, GivesUpOnEndlessEmptyTrees) {
  std::vector<std::string> nodes;
  for (int i = 3; i < 43; ++i) {
    const std::string kid = std::to_string(i) + " 0 R ";
    nodes.push_back("<< /Count 9 /Kids [" + kid + kid + "] >>");
  }
  std::vector<std::string_view> objs = {"<< /Type /Catalog /Pages 2 0 R >>",
                                        "<< /Count 9 /Kids [43 0 R 4 0 R] >>"};
  // The first node is left out so that numbers fit: object n lists n + 1 twice, from 3 to 41.
  // Object 42 is an empty node and 43 the page. Below object 4 the empty node can be reached in 2
  // to the power of 38 ways, far too many to visit.
  objs.insert(objs.end(), nodes.begin() + 1, nodes.end());
  objs.push_back("<< /Count 0 /Kids [] >>");
  objs.push_back("<< /Type /Page >>");
  const PDFDoc doc = MakeDoc(objs);
  PageIterator itr = doc.GetPageIterator(1);
  // The lookup may give the page or the end. In either case, the search for a next page has to
  // give up and arrive at the end.
  if (itr != doc.PageEnd()) ++itr;
  EXPECT_TRUE(itr == doc.PageEnd());
}

TEST(PageIterator, KnowsItsPath) {
  const PDFDoc doc = MakeTree({"",
                               {"<< /Count 3 /Kids [3 0 R 6 0 R] >>", "<< /Count 2 /Kids [4 0 R 5 0 R] >>",
                                "<< /Type /Page >>", "<< /Type /Page >>", "<< /Type /Page >>"},
                               {},
                               {}});
  PageIterator itr = doc.GetPageIterator(2);
  // Page 2 is object 5. Its path has one level for the root, where kid 0 is taken, and one for
  // node 3, where kid 1 is taken.
  ASSERT_EQ(itr.GetPath().size(), 2u);
  EXPECT_EQ(itr.GetKidsIndex(0), 0);
  EXPECT_EQ(itr.GetKidsIndex(1), 1);
  EXPECT_EQ(itr.GetPath()[1].node->GetObjNum(), 3u);
  ++itr;
  // Object 6 hangs directly below the root, so the step has to drop the level of node 3 and move
  // the root's index on to 1.
  EXPECT_EQ(itr.GetPath().size(), 1u);
  EXPECT_EQ(itr.GetLastKidsIndex(), 1);
  EXPECT_EQ(itr.GetPageNumber(), 3u);
}

TEST(PageIterator, RefusesStepsOffTheTree) {
  const PDFDoc doc =
      MakeDoc({"<< /Type /Catalog /Pages 2 0 R >>", "<< /Count 1 /Kids [3 0 R] >>", "<< /Type /Page >>"});
  const PDFDoc empty;
  const PDFDoc only_page = MakeDoc({"<< /Type /Catalog /Pages 2 0 R >>", "<< /Type /Page >>"});
  PageIterator before_first = doc.GetPageIterator(1);
  PageIterator end = doc.PageEnd();
  // Stepping back from the end of an empty document does not throw, but gives an iterator without
  // a page. It can then move in neither direction.
  PageIterator nowhere = --empty.PageEnd();
  const struct {
    const char* message;
    const char* function;
    std::function<void()> call;
  } cases[] = {
      {"Invalid increment operation", "flx::PDF::PageIterator::increment", [&] { ++end; }},
      {"Invalid increment operation", "flx::PDF::PageIterator::increment", [&] { ++nowhere; }},
      {"Invalid decrement operation", "flx::PDF::PageIterator::decrement", [&] { --before_first; }},
      {"Invalid decrement operation", "flx::PDF::PageIterator::decrement", [&] { --nowhere; }},
      {"Page root is not valid.", "flx::PDF::PageIterator::Find",
       [&] { (void)only_page.GetPageIterator(2); }},
      {"Kids stack is empty.", "flx::PDF::PageIterator::GetLastKidsIndex",
       [&] { (void)only_page.GetPageIterator(1).GetLastKidsIndex(); }},
      {"Invalid index in Kids index stack.", "flx::PDF::PageIterator::GetKidsIndex",
       [&] { (void)doc.GetPageIterator(1).GetKidsIndex(1); }},
      {"The page does not exist", "flx::PDF::PDFDoc::GetPage", [&] { (void)doc.GetPage(2); }},
  };
  // In only_page the root is the page, so there are no kids to index and the path is empty. In doc
  // the path has a single level, which makes index 1 invalid.
  for (const auto& c : cases) {
    try {
      c.call();
      ADD_FAILURE() << c.message;
    } catch (const Common::Exception& e) {
      EXPECT_EQ(e.GetMessage(), c.message);
      // The exception also names the function that refused, so renaming or moving a check changes
      // what callers see.
      EXPECT_EQ(e.GetFunction(), c.function);
    }
  }
}

TEST(PageIterator, ServesSeveralReaders) {
  PDFDoc doc;
  for (int i = 0; i < 100; ++i) doc.PagePushBack(doc.PageCreate());
  doc.AddRootBookmark(Bookmark::Create(doc.GetSDFDoc(), UString(u"a")));
  // Four threads may count errors at the same time. They count here, and the test compares the sum
  // after they are done.
  std::atomic<int> wrong = 0;
  const auto read = [&] {
    for (int round = 0; round < 5; ++round) {
      // The lock, held for a whole round, keeps the writer from changing the tree between two
      // lookups.
      const DocLock lock(&doc.GetSDFDoc(), false);
      for (int i = 1; i <= 100; ++i) {
        // The writer appends at the end, so the first hundred pages keep their numbers throughout.
        // The one bookmark must have no next one.
        if (doc.GetPage(i).GetIndex() != i || doc.GetFirstBookmark().GetNext().IsValid()) ++wrong;
      }
    }
  };
  const auto write = [&] {
    for (int round = 0; round < 20; ++round) {
      const DocLock lock(&doc.GetSDFDoc(), true);
      doc.PagePushBack(doc.PageCreate());
    }
  };
  std::vector<std::thread> threads;
  for (int i = 0; i < 4; ++i) threads.emplace_back(read);
  threads.emplace_back(write);
  // All threads must be finished before the results are read. The 100 pages from the start and 20
  // from the writer make 120.
  for (std::thread& thread : threads) thread.join();
  EXPECT_EQ(wrong, 0);
  EXPECT_EQ(doc.GetPageCount(), 120u);
}

TEST(PageIteratorHostile, HasABlankPageAgainAfterASaveRemovedIt) {
  const PDFDoc doc = MakeDoc({"<< /Type /Catalog /Pages 2 0 R >>", "<< /Count 1 /Kids [8 0 R] >>"});
  for (const std::uint32_t flags : {SDF::SaveRemoveUnused, SDF::SaveLinearized}) {
    // Object 8 doesn't exist, so the one entry yields the blank page. Nothing in the file refers
    // to that page, so a save that drops unused objects can take it away, and the lookups of the
    // next pass need a new one.
    for (int round = 0; round < 3; ++round) ASSERT_EQ(FindPages(doc), Pages{0});
    doc.GetSDFDoc().Save(flags, nullptr, "%PDF-1.7");
  }
}

TEST(PageIteratorHostile, SavesNoNullAmongPages) {
  const PDFDoc doc = MakeDoc({"<< /Type /Catalog /Pages 2 0 R >>", "<< /Count 2 /Kids [8 0 R 3 0 R] >>",
                              "<< /Type /Page /Parent 2 0 R >>"});
  doc.GetSDFDoc().GetRoot()->SetModified(true);
  const auto file = doc.GetSDFDoc().Save(SDF::SaveNoObjectStreams, nullptr, "%PDF-1.7");
  const PDFDoc saved(file);
  // The entry for the missing object 8 still counts as a page after saving.
  EXPECT_EQ(saved.GetPageCount(), 2u);
  // Both pages must point to the root, including the one written in place of the missing object,
  // so they are real pages of the saved tree.
  for (const std::uint32_t number : {1, 2})
    EXPECT_EQ(saved.GetPage(number).GetSDFObj()->FindObj(SDF::e_Parent), saved.GetSDFDoc().GetObj(2))
        << number;
}

TEST(PageIterator, SeesChangesOfTheTree) {
  const PDFDoc doc = MakeDoc({"<< /Type /Catalog /Pages 2 0 R >>", "<< /Count 2 /Kids [3 0 R 4 0 R] >>",
                              "<< /Type /Page >>", "<< /Type /Page >>"});
  // Repeated lookups come first, so that an index of the old tree exists before the change.
  for (int round = 0; round < 3; ++round) EXPECT_EQ(FindPages(doc), (Pages{3, 4}));
  EXPECT_EQ(doc.GetPage(2).GetIndex(), 2);
  Obj* const root = doc.GetSDFDoc().GetObj(2);
  Obj* const page = doc.GetSDFDoc().CreateIndirectDict();
  page->PutName(SDF::e_Type, SDF::e_Page);
  // This edits the objects directly, without PDFDoc. A stale index would still give 3 as the first
  // page.
  root->FindObj(SDF::e_Kids)->Insert(0, page);
  root->PutNumber(SDF::e_Count, 3);
  for (int round = 0; round < 3; ++round) EXPECT_EQ(FindPages(doc), (Pages{page->GetObjNum(), 3, 4}));
  EXPECT_EQ(Page(page).GetIndex(), 1);
  // A page can be held by its reference or by its dictionary, and both have to lead to the same
  // number.
  EXPECT_EQ(Page(page->GetDirect()).GetIndex(), 1);
  EXPECT_EQ(doc.GetPage(3).GetIndex(), 3);
  // The catalog is no page of the tree, and its index is 0, which no page has since numbers start
  // at 1.
  EXPECT_EQ(Page(doc.GetSDFDoc().GetObj(1)).GetIndex(), 0);
}

}  // namespace
}  // namespace flx::PDF
