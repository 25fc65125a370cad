/*
 * Checks which edits make four kinds of cache identifier report that their cached result is out of
 * date. Each identifier is built on a root object and later asked about changes made since. The
 * fixture holds a small document whose pages share a parent, so the tests can tell what an
 * identifier follows from what it leaves aside.
 */
#include "SDF/CacheIdentifier.h"

#include <gtest/gtest.h>

#include <functional>

#include "SDF/Array.h"
#include "SDF/Dict.h"
#include "SDF/DocImpl.h"

namespace flx::SDF {
namespace {

// Two pages with contents, one with an annotation, and optional content.
struct CacheIdentifierTest : testing::Test {
  CacheIdentifierTest() {
    owner.GetTrailer()->Put("Root", catalog);
    catalog->PutName("Type", "Catalog");
    catalog->Put("Pages", pages);
    outlines = catalog->Put("Outlines", Add(new Dict)).Value();
    properties = catalog->PutDict("OCProperties");
    group = properties->PutArray("OCGs")->PushBack(Add(new Dict));
    pages->PutName("Type", "Pages");
    pages->PutArray("Kids");
    // Contents and annotations are objects of their own in the document, reached from the page by
    // reference, so an edit there doesn't touch the page's own dictionary.
    for (Obj* const one : {page, other_page}) {
      one->PutName("Type", "Page");
      one->Put("Parent", pages);
      one->PutNumber("Rotate", 0);
      one->Put("Contents", Add(new Dict));
      one->PutArray("Annots")->PushBack(Add(new Dict));
      pages->FindObj("Kids")->PushBack(one);
    }
  }
  Obj* Add(Obj* obj) { return owner.GetImpl().AddObj(obj); }

  // The owner must stand before the objects below, because their initialisers already add to it.
  SDFDoc owner;
  Obj* const catalog = Add(new Dict);
  Obj* const pages = Add(new Dict);
  Obj* const page = Add(new Dict);
  Obj* const other_page = Add(new Dict);
  Obj *outlines, *properties, *group;
};

// The edits pile up in one document. Those that use the optional content pointers must come before
// the case that replaces that dictionary. Annotations and outlines matter to none of the four;
// rotation and optional content matter to the thumbnail but not to the display.
TEST_F(CacheIdentifierTest, NoticesWhatMatters) {
  const struct {
    const char* name;
    std::function<void()> change;
    bool thumb, display, order, content;
  } cases[] = {
      {"nothing", [] {}, false, false, false, false},
      {"new annotations", [&] { page->PutArray("Annots"); }, false, false, false, false},
      {"one more annotation", [&] { page->FindObj("Annots")->PushBackNumber(1); }, false, false, false,
       false},
      {"an annotation", [&] { other_page->FindObj("Annots")->GetAt(0)->PutNumber("F", 4); }, false, false,
       false, false},
      {"rotation", [&] { page->PutNumber("Rotate", 90); }, true, false, false, false},
      {"contents", [&] { page->FindObj("Contents")->PutNumber("A", 1); }, true, true, false, false},
      {"contents of the other page", [&] { other_page->FindObj("Contents")->PutNumber("A", 1); }, false,
       false, false, false},
      {"the page", [&] { page->PutNumber("UserUnit", 2); }, true, true, false, false},
      {"the order of pages", [&] { pages->FindObj("Kids")->EraseAt(1); }, false, false, true, false},
      {"outlines", [&] { catalog->PutDict("Outlines"); }, false, false, false, false},
      {"optional content", [&] { properties->PutDict("D")->PutName("BaseState", "OFF"); }, true, false, false,
       true},
      {"an optional content group", [&] { group->PutNumber("A", 1); }, true, false, false, true},
      {"other optional content", [&] { catalog->Put("OCProperties", Add(new Dict)); }, true, false, false,
       true},
      {"no optional content", [&] { catalog->Erase("OCProperties"); }, true, false, false, true},
  };
  for (const auto& c : cases) {
    // The identifiers are built anew before each edit, so that earlier cases don't count.
    ThumbCacheIdentifier thumb(page);
    DispCacheIdentifier display(page);
    SkipPagesCacheIdentifier order(pages);
    OCGCacheIdentifier content(catalog);
    c.change();
    // Asking twice shows that the answer stays the same and isn't used up by the first question.
    for (int round = 0; round < 2; ++round) {
      EXPECT_EQ(thumb.IsInvalidated(), c.thumb) << c.name;
      EXPECT_EQ(display.IsInvalidated(), c.display) << c.name;
      EXPECT_EQ(order.IsInvalidated(), c.order) << c.name;
      EXPECT_EQ(content.IsInvalidated(), c.content) << c.name;
    }
  }
}

TEST_F(CacheIdentifierTest, SeesOnlyWhatCameAfterIt) {
  Obj* const contents = page->FindObj("Contents");
  // Reports a change straight to the invalidator without altering the object, so the test depends
  // on the notice alone.
  const auto edit = [&] { owner.GetImpl().GetCacheInvalidator().OnObjModified(contents, nullptr); };
  ThumbCacheIdentifier first(page);
  edit();
  ThumbCacheIdentifier second(page);
  outlines->PutNumber("A", 1);
  // The outlines can't be reached from the page's content, so a change there leaves the identifier
  // valid.
  EXPECT_FALSE(second.IsInvalidated());
  edit();
  ThumbCacheIdentifier third(page);
  // The second edit comes after the first two identifiers but before the third, so only the third
  // is still valid.
  EXPECT_TRUE(first.IsInvalidated());
  EXPECT_TRUE(second.IsInvalidated());
  EXPECT_FALSE(third.IsInvalidated());
}

TEST_F(CacheIdentifierTest, OutlivesItsRoot) {
  ThumbCacheIdentifier thumb(page);
  DispCacheIdentifier other(other_page);
  owner.GetImpl().FreeObj(static_cast<Indirect*>(page));
  // The root no longer exists, so the identifier must give its answer without reading it. The
  // other page's identifier is unaffected.
  EXPECT_TRUE(thumb.IsInvalidated());
  EXPECT_FALSE(other.IsInvalidated());
}

TEST_F(CacheIdentifierTest, FollowsLongChains) {
  Obj* last = page->Put("Contents", Add(new Dict)).Value();
  // A walk that called itself for each link would need 200000 nested calls and could exhaust the
  // stack.
  for (int i = 0; i < 200000; ++i) last = last->Put("Next", Add(new Dict)).Value();
  // Closes the chain into a ring, so the walk also has to notice objects it has already seen. The
  // edit at the far end must still be found.
  last->Put("Next", page);
  ThumbCacheIdentifier thumb(page);
  last->PutNumber("A", 1);
  EXPECT_TRUE(thumb.IsInvalidated());
}

}  // namespace
}  // namespace flx::SDF
