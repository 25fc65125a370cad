/*
 * Puts entries into name and number trees of a document, erases them and walks over them with
 * iterators. A tree object is a view of a dictionary in the document, so several of them can show
 * the same entries, and closing the document ends them. The tests check the sorted order, what
 * missing keys and trees give, and what becomes of iterators when the tree changes under them.
 */
#include <folivex/SDF/Trees.h>

#include <string>
#include <string_view>

#include <folivex/Common/LumoraException.h>
#include <folivex/PDF/PDFDoc.h>
#include <folivex/SDF/Obj.h>
#include <folivex/SDF/SDFDoc.h>

#include "LumoraWinRT/LibraryTest.h"

namespace folivex {
namespace {

using SDF::NameTree;
using SDF::NumberTree;
using SDF::SDFDoc;

using Trees = LibraryTest;
using TreesHostile = LibraryTest;

// Refers to the text without copying it, so the text has to outlive the call. The length is
// explicit, which lets keys contain zero bytes.
std::span<const std::uint8_t> AsKey(std::string_view text) {
  return {reinterpret_cast<const std::uint8_t*>(text.data()), text.size()};
}

TEST_F(Trees, KeepTheirEntriesInOrder) {
  const Ref<SDFDoc> doc = SDFDoc::New(GetTwoPages());
  // A tree that isn't there gives an object all the same. It reads as empty, and writing to it is
  // refused.
  const Ref<NameTree> missing = NameTree::Find(doc, "Dests");
  EXPECT_FALSE(missing->IsValid());
  EXPECT_EQ(missing->GetSDFObj(), nullptr);
  EXPECT_EQ(missing->GetValue(AsKey("a")), nullptr);
  EXPECT_FALSE(missing->GetIterator()->HasNext());
  EXPECT_EQ(GetFailure([&] { missing->Put(AsKey("a"), doc->CreateIndirectNull()); }), E_INVALIDARG);

  const Ref<NameTree> names = NameTree::Create(doc, "Dests");
  // From here on both objects show the same tree, so what is put through one is found through the
  // other.
  missing->Assign(names);
  const Ref<SDF::Obj> value = doc->CreateIndirectNumber(1);
  // Out of order, and with "b" twice: the second one replaces the first entry and doesn't add
  // another.
  for (const std::string_view key : {"b", "c", "a", "b"}) names->Put(AsKey(key), value);
  names->Put(AsKey({"a\0b", 3}), value->GetDoc()->GetTrailer()->FindObj("Size"));
  EXPECT_TRUE(missing->GetValue(AsKey("b"))->IsEqual(value));
  // The trailer of the two-page file says /Size 5.
  EXPECT_EQ(names->GetValue(AsKey({"a\0b", 3}))->GetNumber(), 5);
  names->Erase(AsKey("c"));
  // Erasing a key that is gone does nothing.
  names->Erase(AsKey("c"));
  // Collects the key lengths as decimal digits, in the order of the walk. The keys left are "a",
  // "a\0b" and "b", so it goes 1, 13, 131. Another order or a duplicate would give another number.
  std::size_t total_length = 0;
  for (auto entry = names->GetIterator(); entry->HasNext(); entry->Next())
    total_length = 10 * total_length + entry->Key()->Size();
  EXPECT_EQ(total_length, 131u);

  const Ref<NumberTree> numbers = NumberTree::New(doc->CreateIndirectDict());
  // The largest key and a negative one, to see that keys are ordered as signed numbers.
  for (const std::int32_t key : {2147483647, -1, 0}) numbers->Put(key, value);
  const auto first = numbers->GetIterator();
  EXPECT_EQ(first->Key()->GetNumber(), -1);
  EXPECT_TRUE(first->Equals(numbers->GetIterator(-1)));
  EXPECT_FALSE(first->Equals(names->GetIterator()));
  // The iterator whose entry is erased ends up at no entry, while a new one starts at the next
  // key, 0.
  numbers->EraseAt(first);
  EXPECT_FALSE(first->HasNext());
  EXPECT_EQ(Common::LumoraException::New(GetFailure([&] { first->Key(); }))->GetMessage(),
            "Dereferencing NULL NameTreeIterator");
  EXPECT_EQ(numbers->GetIterator()->Key()->GetNumber(), 0);
}

TEST_F(TreesHostile, IteratorsFollowChanges) {
  const Ref<SDFDoc> doc = SDFDoc::New(GetTwoPages());
  const Ref<NumberTree> tree = NumberTree::New(doc->CreateIndirectDict());
  // PutNumber returns the number and not the dictionary, so the value of the entries is 7.
  const Ref<SDF::Obj> value = doc->CreateIndirectDict()->PutNumber("A", 7);
  tree->Put(10, value);
  tree->Put(20, value);
  // Both are made before the tree grows. The first has to stay on its entry, the second loses it.
  const auto entry = tree->GetIterator(10), gone = tree->GetIterator(20);
  // Splits the root several times.
  for (std::int32_t key = 1000; key > 20; --key) tree->Put(key, value);
  tree->Erase(20);
  EXPECT_EQ(entry->Value()->GetNumber(), 7);
  // An iterator whose key was erased through the tree throws on Next instead of going on from
  // somewhere else.
  EXPECT_EQ(Common::LumoraException::New(GetFailure([&] { gone->Next(); }))->GetMessage(),
            "NameTreeIterator is corrupt");
  std::int32_t count = 0;
  for (; entry->HasNext(); entry->Next()) ++count;
  // Keys 21 to 1000 are 980 entries, and 10 makes 981, as 20 was erased.
  EXPECT_EQ(count, 981);

  const Ref<SDFDoc> other = SDFDoc::New(GetTwoPages());
  // A value of another document is refused, and the key isn't left behind without one.
  EXPECT_NE(GetFailure([&] { tree->Put(5, other->GetTrailer()->FindObj("Root")); }), S_OK);
  EXPECT_EQ(tree->GetValue(5), nullptr);
  // An iterator erases just in the tree it was made from.
  EXPECT_EQ(GetFailure([&] { NumberTree::New(doc->CreateIndirectDict())->EraseAt(tree->GetIterator()); }),
            E_INVALIDARG);
  doc->Close();
  EXPECT_EQ(GetFailure([&] { tree->GetValue(10); }), RO_E_CLOSED);
}

}  // namespace
}  // namespace folivex
