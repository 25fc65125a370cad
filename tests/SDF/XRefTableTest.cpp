/*
 * Checks that a cross-reference table returns what was listed, makes objects only on request, and
 * makes one per number when threads compete. The tests list entries on a table tied to an empty
 * document, then look them up through Find, FindInUse, FindMade or a SaveRecord.
 */
#include "SDF/XRefTable.h"

#include <gtest/gtest.h>

#include <thread>
#include <vector>

#include "SDF/DocImpl.h"
#include "SDF/SDFDoc.h"
#include "SDF/SaveRecord.h"

namespace flx::SDF {

TEST(XRefTable, GivesListedEntriesBack) {
  // The values sit at powers of two: 8388607 is 2^23 - 1, 35184372088831 is 2^45 - 1, and 65536 is
  // one more than 16 bits hold.
  const struct {
    std::uint64_t offset;
    std::uint32_t generation;
    Indirect::EntryType type;
  } cases[] = {
      {0, 65535, Indirect::e_free},
      {17, 3, Indirect::e_in_use},
      {8388607, 99, Indirect::e_compressed},
      {35184372088831, 65535, Indirect::e_in_use},
      // Free entries may hold any nonsense.
      {35184372088832, 0, Indirect::e_free},
      {5, 65536, Indirect::e_compressed},
  };
  const SDFDoc doc;
  XRefTable table(doc.GetImpl());
  for (std::size_t i = 0; i < std::size(cases); ++i)
    table.List(i, cases[i].type, cases[i].offset, cases[i].generation);
  for (std::size_t i = 0; i < std::size(cases); ++i) {
    EXPECT_TRUE(table.IsListed(i)) << i;
    const Indirect* const entry = table.Find(i);
    ASSERT_TRUE(entry) << i;
    EXPECT_EQ(entry->GetObjNum(), i);
    EXPECT_EQ(entry->GetField1(), cases[i].type) << i;
    EXPECT_EQ(entry->GetOffset(), cases[i].offset) << i;
    EXPECT_EQ(entry->GetField3(), cases[i].generation) << i;
    EXPECT_FALSE(entry->IsModified()) << i;
  }
}

// One high number in a small file makes millions of free ones.
TEST(XRefTable, WalksAndSavesMakeNoObjectsForFreeNumbers) {
  const SDFDoc doc;
  XRefTable table(doc.GetImpl());
  table.List(1, Indirect::e_free, 2, 7);
  table.List(3, Indirect::e_in_use, 17, 0);
  // Number 1 is listed as free and 2 is not listed at all, yet both give null.
  EXPECT_EQ(table.FindInUse(1), nullptr);
  EXPECT_EQ(table.FindInUse(2), nullptr);
  ASSERT_NE(table.FindInUse(3), nullptr);

  const SaveRecord record(table);
  EXPECT_EQ(record.GetAt(1).offset, 2u);
  EXPECT_EQ(record.GetAt(1).generation, 7u);
  // Asked last, to show that neither FindInUse nor the save record made an object for number 1.
  EXPECT_EQ(table.FindMade(1), nullptr);
}

TEST(XRefTable, MakesOneObjectForAllThreads) {
  constexpr std::size_t size = 5000;
  const SDFDoc doc;
  XRefTable table(doc.GetImpl());
  for (std::size_t i = 0; i < size; ++i) table.List(i, Indirect::e_in_use, i + 1, 0);
  std::vector<std::vector<const Indirect*>> found(4, std::vector<const Indirect*>(size));
  std::vector<std::thread> threads(found.size());
  for (std::size_t thread = 0; thread < threads.size(); ++thread)
    threads[thread] = std::thread([&, thread] {
      // Four threads walk the same numbers in the same order, so they compete to make each object.
      for (std::size_t i = 0; i < size; ++i) found[thread][i] = table.Find(i);
    });
  for (std::thread& thread : threads) thread.join();
  EXPECT_EQ(found[0][size - 1]->GetOffset(), size);
  // Pointers are compared, so a second object for a number fails even with equal contents.
  for (const auto& objs : found) EXPECT_EQ(objs, found[0]);
}

}  // namespace flx::SDF
