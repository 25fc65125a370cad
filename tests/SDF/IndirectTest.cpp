/*
 * Tests the entries of a document's cross-reference table: how they are written, how changes
 * inside their objects reach them, what becomes of them when a target is replaced or freed, and
 * which numbers the shared objects get. The fixture gives each test a new document, and the tests
 * work on the DocImpl beneath it. Entries made with AddObj() belong to that document, while the
 * writing test builds its own on the stack.
 */
#include "SDF/Indirect.h"

#include <gtest/gtest.h>

#include "Common/Exception.h"
#include "Filters/FilterWriter.h"
#include "Filters/IO/MemoryFilter.h"
#include "SDF/Array.h"
#include "SDF/Dict.h"
#include "SDF/DocImpl.h"
#include "SDF/Visitor.h"
#include "SDF/WriteText.h"
#include "SDF/XRefTable.h"

namespace flx::SDF {
namespace {

struct IndirectTest : testing::Test {
  // Has to come before doc, which is initialised from it.
  SDFDoc owner;
  DocImpl& doc = owner.GetImpl();
};

std::string WriteLine(const Indirect& entry) {
  Filters::MemoryFilter output(64, false);
  Filters::FilterWriter writer(output);
  entry.WriteXRefEntry(writer);
  // The data are read from the filter beneath, so what the writer still holds must get there
  // first.
  writer.Flush();
  return {output.GetData().begin(), output.GetData().end()};
}

TEST_F(IndirectTest, WritesReferencesAndTableLines) {
  // 9999999999 is the largest offset that fits in ten digits. The compressed entry is given
  // generation 3 but shows 0 in both forms, because objects in object streams have generation 0.
  const struct {
    std::uint64_t offset;
    std::uint32_t generation;
    Indirect::EntryType type;
    const char *reference, *line;
  } cases[] = {
      {17, 0, Indirect::e_in_use, "12 0 R", "0000000017 00000 n\r\n"},
      {0, 65535, Indirect::e_free, "12 65535 R", "0000000000 65535 f\r\n"},
      {9999999999, 7, Indirect::e_in_use, "12 7 R", "9999999999 00007 n\r\n"},
      {5, 3, Indirect::e_compressed, "12 0 R", "0000000005 00000 n\r\n"},
  };
  for (const auto& c : cases) {
    const Indirect entry(doc, nullptr, c.offset, 12, c.generation, c.type, false);
    EXPECT_EQ(WriteText(entry), c.reference);
    EXPECT_EQ(WriteLine(entry), c.line);
  }
  // An entry whose offset was never set has no line to write, not even a free one.
  EXPECT_THROW(WriteLine(Indirect(doc, nullptr, Indirect::s_unset_offset, 1, 0, Indirect::e_free, false)),
               Common::Exception);
}

TEST_F(IndirectTest, ChangesBelowFlagIt) {
  Indirect& entry = *doc.AddObj(new Dict);
  // Cleared so that the checks below show what SetOffset() and SetMark() do: neither counts as a
  // change of the object.
  entry.SetModified(false);
  entry.SetOffset(99);
  entry.SetMark(true);
  EXPECT_FALSE(entry.IsModified());
  EXPECT_TRUE(entry.IsMarked());

  // The number lies two levels down, in an array in the entry's dictionary, and its changes still
  // reach the entry.
  Obj* const number = entry.PutArray("Kids")->PushBackNumber(1);
  EXPECT_TRUE(entry.IsModified());
  EXPECT_EQ(number->GetObjNum(), entry.GetObjNum());
  entry.SetModified(false);
  number->SetNumber(2);
  EXPECT_TRUE(entry.IsModified());
}

TEST_F(IndirectTest, TakesTargetsOver) {
  Indirect& entry = *doc.AddObj(new Number(1));
  EXPECT_EQ(entry.GetType(), Obj::e_number);
  EXPECT_TRUE(entry.IsIndirect());

  auto* const array = new Array;
  Obj* const element = array->PushBackNumber(5);
  entry.SetTarget(array, true);
  EXPECT_EQ(element->GetObjNum(), entry.GetObjNum());
  // The same target again must not delete the array; the next line still reads the 5 from it.
  entry.SetTarget(array, true);
  EXPECT_EQ(entry.GetAt(0)->GetNumber(), 5);
  EXPECT_TRUE(entry.IsEqual(array));
  EXPECT_TRUE(array->IsEqual(&entry));
  EXPECT_FALSE(entry.IsEqual(doc.AddObj(new Number(1))));
  // Cloning a reference gives the entry itself, so the result isn't a new object for the caller to
  // delete.
  EXPECT_EQ(entry.Clone(), &entry);
  EXPECT_THROW(entry.SetTarget(nullptr, true), Common::Exception);
  EXPECT_THROW(entry.SetTarget(&entry, true), Common::Exception);
}

TEST_F(IndirectTest, FreeEntriesAreNull) {
  Indirect& entry = *doc.AddObj(new Number(1));
  doc.FreeObj(&entry);
  // The entry outlives FreeObj() and can still be asked for its type, where it answers as a null.
  // Only reading a value throws, as the end of this test shows.
  EXPECT_TRUE(entry.IsNull());
  EXPECT_FALSE(entry.IsNumber());
  EXPECT_FALSE(entry.IsDict());
  EXPECT_EQ(entry.GetType(), Obj::e_null);
  EXPECT_EQ(entry.Size(), 1u);
  try {
    entry.GetNumber();
    FAIL();
  } catch (const Common::Exception& error) {
    EXPECT_EQ(error.GetMessage(), "Attempt to load a free object");
  }
}

TEST_F(IndirectTest, WalksPassFreedObjects) {
  Indirect& freed = *doc.AddObj(new Dict);
  Indirect& holder = *doc.AddObj(new Array);
  holder.PushBack(&freed);
  // Stands behind the element that is freed, so the search finds it only if the walk goes on past
  // that one.
  const Obj* const last = holder.PushBack(doc.AddObj(new Number(1)))->GetDirect();
  doc.FreeObj(&freed);
  FindDirectObjVisitor search(last);
  holder.Accept(search);
  EXPECT_TRUE(search.IsFound());
}

TEST_F(IndirectTest, SharedObjectsKeepTheirNumbers) {
  XRefTable& table = doc.GetXRefTable();
  const std::size_t size = table.Size();
  // Both objects get the next free numbers, size and size + 1, and can be found by them, yet the
  // table doesn't grow before Lock() enters the two.
  Indirect* const font = doc.GetDefaultFontObj();
  Indirect* const page = doc.GetTempPageObj();
  EXPECT_EQ(doc.GetDefaultFontObj(), font);
  EXPECT_EQ(table.Size(), size);
  EXPECT_EQ(font->GetObjNum(), size);
  EXPECT_EQ(page->GetObjNum(), size + 1);
  EXPECT_EQ(doc.GetObj(font->GetObjNum()), font);
  doc.Lock();
  EXPECT_EQ(table.Size(), size + 2);
  EXPECT_EQ(doc.GetObj(page->GetObjNum()), page);
  doc.Unlock();
}

}  // namespace
}  // namespace flx::SDF
