/*
 * Checks that outlines are built, relinked, opened and closed correctly, and that damaged ones
 * neither hang nor break the code. List turns a tree into a short string, so one comparison covers
 * order, nesting and open counts at once. The hostile tests build links by hand or from text that
 * AddChild and its siblings would not produce: circles, direct neighbours and extreme depth.
 */
#include "PDF/Navigation/Bookmark.h"

#include <gtest/gtest.h>

#include <functional>

#include "Common/Exception.h"
#include "PDF/Navigation/Action.h"
#include "PDF/Navigation/Destination.h"
#include "PDF/TestDoc.h"
#include "SDF/WriteText.h"

namespace flx::PDF {
namespace {

using SDF::Obj;

// Titles with the counts, children in parentheses.
std::string List(Bookmark item) {
  // An item b with the count 3 and the children x and y, where x holds z, gives "b3(x1(z)y)".
  // Siblings are handled in a loop and children by recursion, so the depth of the tree is bound by
  // the stack. A count of 0 is left out.
  std::string list;
  for (; item.IsValid(); item = item.GetNext()) {
    list += item.GetTitle().ConvertToUtf8();
    if (item.GetOpenCount() != 0) list += std::to_string(item.GetOpenCount());
    if (item.HasChildren()) list += "(" + List(item.GetFirstChild()) + ")";
  }
  return list;
}

Bookmark Make(PDFDoc& doc, const char16_t* title) {
  return Bookmark::Create(doc.GetSDFDoc(), UString(title));
}

// Reaches the root through the first bookmark, so the outline must have at least one item.
int GetRootCount(const PDFDoc& doc) { return doc.GetFirstBookmark().GetParent().GetOpenCount(); }

TEST(Bookmark, BuildsAnOutline) {
  PDFDoc doc;
  EXPECT_FALSE(doc.GetFirstBookmark().IsValid());
  Bookmark b = Make(doc, u"b"), x = Make(doc, u"x");
  doc.AddRootBookmark(b);
  b.AddPrev(Make(doc, u"a"));
  b.AddNext(Make(doc, u"d"));
  // Goes directly behind b and so ahead of d, which was added there before.
  b.AddNext(Make(doc, u"c"));
  doc.AddRootBookmark(Make(doc, u"e"));
  b.AddChild(x);
  b.AddChild(Make(doc, u"y"));
  x.AddChild(Make(doc, u"z"));
  EXPECT_EQ(List(doc.GetFirstBookmark()), "ab3(x1(z)y)cde");
  // Counts all visible items: the five at the top, a to e, and x, y and z below b.
  EXPECT_EQ(GetRootCount(doc), 8);
  // The top level has indent 1, so x has 2 and z has 3.
  EXPECT_EQ(x.GetFirstChild().GetIndent(), 3);
  EXPECT_EQ(b.GetPrev().GetTitle(), UString(u"a"));
  EXPECT_EQ(b.GetLastChild().GetTitle(), UString(u"y"));
  EXPECT_EQ(doc.GetFirstBookmark().Find(UString(u"z")).GetIndent(), 3);
  EXPECT_FALSE(doc.GetFirstBookmark().Find(UString(u"w")).IsValid());

  // Closed items count as one.
  x.SetOpen(false);
  EXPECT_EQ(List(b.GetFirstChild()), "x-1(z)y");
  // The closed x hides z, so b falls from 3 visible descendants to 2, x and y.
  EXPECT_EQ(b.GetOpenCount(), 2);
  x.Unlink();
  // Removing x takes one more from b. The item keeps its child and its closed state, as shown when
  // it is added below a.
  EXPECT_EQ(List(doc.GetFirstBookmark()), "ab1(y)cde");
  doc.GetFirstBookmark().AddChild(x);
  EXPECT_EQ(List(doc.GetFirstBookmark()), "a1(x-1(z))b1(y)cde");
  b.GetFirstChild().Unlink();
  EXPECT_FALSE(b.HasChildren());
  doc.GetFirstBookmark().Unlink();
  // Unlinking the first item has to move the root's /First on to b, or the outline would be lost.
  EXPECT_EQ(List(doc.GetFirstBookmark()), "bcde");
}

TEST(Bookmark, AddsBehindWhatCanBeReached) {
  // As Macs write it: the last item is there twice, and /Last names the one that nothing leads to.
  PDFDoc doc =
      MakeDoc({"<< /Type /Catalog /Pages << >> /Outlines 2 0 R >>", "<< /First 3 0 R /Last 5 0 R /Count 2 >>",
               "<< /Title (a) /Parent 2 0 R /Next 4 0 R >>",
               "<< /Title (b) /Parent 2 0 R /Prev 3 0 R /First 6 0 R /Last 7 0 R /Count 1 >>",
               "<< /Title (b) /Parent 2 0 R /Prev 3 0 R >>", "<< /Title (c) /Parent 4 0 R >>",
               "<< /Title (c) /Parent 4 0 R >>"});
  // Object 6 has no /Next to 7, so d must be linked behind 6; linked behind /Last it would never
  // be reached.
  doc.GetFirstBookmark().GetNext().AddChild(UString(u"d"));
  // The same holds at the top level: e has to follow object 4, not 5.
  doc.AddRootBookmark(Make(doc, u"e"));
  doc.AddRootBookmark(Make(doc, u"f"));
  EXPECT_EQ(List(doc.GetFirstBookmark()), "ab2(cd)ef");

  // Here it names the last of all items, whatever their level.
  PDFDoc flat =
      MakeDoc({"<< /Type /Catalog /Pages << >> /Outlines 2 0 R >>", "<< /First 3 0 R /Last 5 0 R /Count 3 >>",
               "<< /Title (a) /Parent 2 0 R /First 4 0 R /Last 5 0 R /Count 2 >>",
               "<< /Title (b) /Parent 3 0 R /Next 5 0 R >>", "<< /Title (c) /Parent 3 0 R /Prev 4 0 R >>"});
  // The root's /Last is c, a child of a. The new item must still become a sibling of a rather than
  // of c.
  flat.AddRootBookmark(Make(flat, u"d"));
  EXPECT_EQ(List(flat.GetFirstBookmark()), "a2(bc)d");
}

TEST(Bookmark, OpensAndCloses) {
  // The counts stand in the dictionaries alone, as no children exist to be counted. This shows
  // that SetOpen works from the stored numbers.
  const PDFDoc doc = MakeDoc({"<< /Type /Catalog /Pages << >> /Outlines 2 0 R >>",
                              "<< /First 3 0 R /Count 6 >>", "<< /Parent 2 0 R /Count 4 >>"});
  Bookmark item = doc.GetFirstBookmark();
  const auto get_counts = [&] {
    return std::to_string(item.GetOpenCount()) + " " + std::to_string(GetRootCount(doc));
  };
  // The count is positive, so the item is open already and nothing may change.
  item.SetOpen(true);
  EXPECT_EQ(get_counts(), "4 6");
  // Closing keeps the number and turns its sign, so that reopening can bring back the 4.
  item.SetOpen(false);
  EXPECT_EQ(get_counts(), "-4 5");
  EXPECT_FALSE(item.IsOpen());
  item.SetOpen(true);
  EXPECT_EQ(get_counts(), "4 5");
}

TEST(Bookmark, HasLooksAndActions) {
  PDFDoc doc;
  doc.PagePushBack(doc.PageCreate());
  Bookmark first = Make(doc, u"a"), second = Make(doc, u"b");
  EXPECT_EQ(first.GetAction(), nullptr);
  // Starts from 1 to prove that GetColor writes all three: without a colour in the item they
  // become 0, which is black.
  double red = 1, green = 1, blue = 1;
  first.GetColor(red, green, blue);
  EXPECT_EQ(red + green + blue, 0);
  first.SetColor(0.5, 0, 1);
  first.SetFlags(Bookmark::e_bold);
  Obj* const dest = first.GetSDFObj()->PutArray(SDF::e_Dest);
  dest->PushBackNumber(0);
  dest->PushBackName("Fit");
  // A direct destination can't stand in two places.
  second.SetAction(first.GetAction());
  // Setting an item's own destination again must not delete it first; the text below shows it
  // still in place.
  first.SetAction(first.GetAction());
  EXPECT_EQ(SDF::WriteText(*first.GetSDFObj()->GetDirect()), "<</C[0.5 0 1]/Dest[0 /Fit]/F 2/Title(a)>>");
  // Wraps the destination in an action, which is an object of its own. /Dest must then go, as
  // checked below, so that the item has a single target.
  second.SetAction(Action::CreateGoto(Destination(second.GetAction())).GetSDFObj());
  EXPECT_EQ(Action(second.GetAction()).GetDest().GetPage(), doc.GetPage(1).GetSDFObj());
  EXPECT_EQ(second.GetSDFObj()->FindObj(SDF::e_Dest), nullptr);
  // A new bookmark has no action, so this passes null, which clears the target.
  second.SetAction(Make(doc, u"c").GetAction());
  EXPECT_EQ(second.GetAction(), nullptr);
}

TEST(BookmarkHostile, EndsCircles) {
  const struct {
    const char* name;
    std::vector<std::string_view> items;
    const char* list;
  } cases[] = {
      {"back to the first", {"<< /Title (a) /Next 4 0 R >>", "<< /Title (b) /Next 3 0 R >>"}, "ab"},
      {"its own child", {"<< /Title (a) /First 3 0 R /Next 4 0 R >>", "<< /Title (b) >>"}, "ab"},
      {"up from below",
       {"<< /Title (a) /First 4 0 R /Next 5 0 R >>", "<< /Title (b) /Next 3 0 R >>", "<< /Title (c) >>"},
       "a(b)c"},
  };
  // The items are objects 3 and up. An item that is its own child is listed as childless, and a
  // link back to an earlier item or up to an ancestor ends the list.
  for (const auto& c : cases) {
    std::vector<std::string_view> objs = {"<< /Type /Catalog /Pages << >> /Outlines 2 0 R >>",
                                          "<< /First 3 0 R >>"};
    objs.insert(objs.end(), c.items.begin(), c.items.end());
    const PDFDoc doc = MakeDoc(objs);
    // A title that doesn't exist forces Find through the whole tree, so its return proves that it
    // ends.
    EXPECT_FALSE(Bookmark(doc.GetSDFDoc().GetObj(3)).Find(UString(u"w")).IsValid()) << c.name;
    EXPECT_EQ(List(doc.GetFirstBookmark()), c.list) << c.name;
    // Listing again shows that the first walk leaves nothing behind that would change the second.
    EXPECT_EQ(List(doc.GetFirstBookmark()), c.list) << c.name;
  }
}

// Neighbours should be indirect objects, as two items refer to each.
TEST(BookmarkHostile, LinksDirectItems) {
  // Both neighbours stand directly inside the item, so they have no number by which another item
  // could refer to them.
  const std::vector<std::string_view> objs = {
      "<< /Type /Catalog /Pages << >> >>",
      "<< /Title (b) /Parent << /Last 2 0 R >> /Prev << /Title (a) >> /Next << /Title (c) >> >>"};
  const auto list_from_first = [](Bookmark item) {
    while (item.GetPrev().IsValid()) item = item.GetPrev();
    return List(item);
  };
  PDFDoc doc = MakeDoc(objs);
  Bookmark item(doc.GetSDFDoc().GetObj(2));
  item.AddPrev(Make(doc, u"x"));
  item.AddNext(Make(doc, u"y"));
  EXPECT_EQ(list_from_first(item), "axbyc");
  item.Unlink();
  EXPECT_EQ(List(item), "b");
  PDFDoc other = MakeDoc(objs);
  // Unlinks at once, with no earlier insertion that might have changed the direct neighbours.
  Bookmark(other.GetSDFDoc().GetObj(2)).Unlink();
}

TEST(BookmarkHostile, TakesVeryDeepOutlines) {
  PDFDoc doc;
  Bookmark top = Make(doc, u"0");
  doc.AddRootBookmark(top);
  Obj* item = top.GetSDFObj();
  // The links are put in by hand, so the depth first matters to Find and GetIndent. A recursion
  // with one call for each level could exhaust the stack here.
  for (int i = 0; i < 200000; ++i) {
    Obj* const child = doc.GetSDFDoc().CreateIndirectDict();
    item->Put(SDF::e_First, child);
    child->Put(SDF::e_Parent, item);
    item = child;
  }
  item->PutText(SDF::e_Title, UString(u"last"));
  const Bookmark last = doc.GetFirstBookmark().Find(UString(u"last"));
  EXPECT_EQ(last.GetSDFObj(), item);
  // The top item has indent 1, and 200000 levels lie below it.
  EXPECT_EQ(last.GetIndent(), 200001);
}

TEST(Bookmark, RefusesWrongLinks) {
  PDFDoc doc;
  Bookmark parent = Make(doc, u"a"), child = Make(doc, u"b");
  doc.AddRootBookmark(parent);
  parent.AddChild(child);
  // The reported function and position are part of what is expected, along with the message.
  const struct {
    const char *message, *function;
    int line;
    std::function<void()> call;
  } cases[] = {
      {"Invalid Bookmark", "flx::PDF::IMPL_FLX_BookmarkGetNext", 44, [] { (void)Bookmark().GetNext(); }},
      {"Invalid Bookmark", "flx::PDF::IMPL_FLX_BookmarkAddChild", 141, [&] { parent.AddChild(Bookmark()); }},
      {"Bookmark is linked to the bookmark tree", "flx::PDF::IMPL_FLX_BookmarkAddNext", 193,
       [&] { parent.AddNext(child); }},
      {"Invalid Bookmark", "flx::PDF::IMPL_FLX_BookmarkAddChild", 141,
       [&] {
         Bookmark loose = Make(doc, u"c");
         // An item can't become its own child, even while it belongs to no outline.
         loose.AddChild(loose);
       }},
  };
  for (const auto& c : cases) {
    try {
      c.call();
      // Reached just when the call didn't throw.
      ADD_FAILURE() << c.function;
    } catch (const Common::Exception& e) {
      EXPECT_EQ(e.GetMessage(), c.message);
      EXPECT_EQ(e.GetFunction(), c.function);
      EXPECT_EQ(e.GetLine(), c.line);
    }
  }
  // The refused calls must leave the outline as it was.
  EXPECT_EQ(List(doc.GetFirstBookmark()), "a1(b)");
}

}  // namespace
}  // namespace flx::PDF
