/*
 * Tests that a watch tells when its object has been deleted, whether by its container, by reuse of
 * its number or with the whole document. After that point the tests ask only the watch and leave
 * the object alone. The last test closes documents on a second thread while a watch is being moved
 * away.
 */
#include "SDF/ObjWatch.h"

#include <gtest/gtest.h>

#include <thread>

#include "SDF/DocImpl.h"
#include "SDF/SDFDoc.h"

namespace flx::SDF {
namespace {

TEST(ObjWatch, SeesObjectsGo) {
  SDFDoc doc;
  Obj* const dict = doc.CreateIndirectDict();
  Obj* const box = dict->PutArray("Box");
  Obj* const other = dict->PutArray("Other");
  const ObjWatch box_watch(box), second_box_watch(box), dict_watch(dict), nothing(nullptr);
  ObjWatch moved_watch(box);
  // A watch follows its latest object only, so the end of box must not show in this one.
  moved_watch.Watch(other);

  dict->Erase("Box");
  EXPECT_TRUE(box_watch.IsGone());
  EXPECT_TRUE(second_box_watch.IsGone());
  EXPECT_FALSE(dict_watch.IsGone());
  EXPECT_FALSE(moved_watch.IsGone());
  // The number takes the array's place under the key, and that deletes the array.
  dict->PutNumber("Other", 1);
  EXPECT_TRUE(moved_watch.IsGone());
  EXPECT_FALSE(nothing.IsGone());

  // A freed number keeps its entry until the next object takes it.
  doc.GetImpl().FreeObj(static_cast<Indirect*>(dict));
  EXPECT_FALSE(dict_watch.IsGone());
  EXPECT_EQ(doc.CreateIndirectDict(), dict);
  EXPECT_TRUE(dict_watch.IsGone());
}

TEST(ObjWatchHostile, OutlivesTheDocument) {
  // Declared outside the block so that it is asked, and destroyed, after the document.
  ObjWatch watch;
  {
    SDFDoc doc;
    watch.Watch(doc.CreateIndirectDict());
    EXPECT_FALSE(watch.IsGone());
  }
  EXPECT_TRUE(watch.IsGone());
}

TEST(ObjWatchThreads, DocumentsGoOnAnyThread) {
  std::thread threads[4];
  for (std::thread& thread : threads) {
    thread = std::thread([] {
      for (int i = 0; i < 300; ++i) {
        auto doc = std::make_unique<SDFDoc>();
        ObjWatch watches[8];
        for (ObjWatch& watch : watches) watch.Watch(doc->CreateIndirectDict());
        std::thread closer([&] { doc.reset(); });
        // Watches may move on while their object goes.
        watches[0].Watch(nullptr);
        closer.join();
        // The document is surely gone only after join(). Watch 0 is left out because it was set to
        // null, and such a watch never reports its object gone.
        for (int k = 1; k < 8; ++k) EXPECT_TRUE(watches[k].IsGone());
      }
    });
  }
  for (std::thread& thread : threads) thread.join();
}

}  // namespace
}  // namespace flx::SDF
