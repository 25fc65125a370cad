/*
 * Tests how objects inside a document's indirect objects find their owner and what follows from
 * it: the number and document they report, the flags they pass up, and the refusal of objects that
 * belong to another document or container. The rest is about references between indirect objects,
 * with clones, freed targets, values made indirect, and walks over chains that are very long or
 * closed.
 */
#include <gtest/gtest.h>

#include <functional>

#include "Common/Exception.h"
#include "SDF/Array.h"
#include "SDF/Dict.h"
#include "SDF/DocImpl.h"
#include "SDF/Ownership.h"
#include "SDF/SDFDoc.h"
#include "SDF/Visitor.h"
#include "SDF/WriteText.h"

// Objects inside the indirect objects of a document.
namespace flx::SDF {
namespace {

// Owned and so deleted with the document.
Obj* MakeChain(SDFDoc& doc, int length, bool closed) {
  Obj* const last = doc.CreateIndirectDict();
  // The chain grows from its end: each new dictionary refers to the one made before it and becomes
  // the head. A length of 3 gives two /Next entries, and closing it adds a third, from the last
  // dictionary back to the head.
  Obj* first = last;
  for (int i = 1; i < length; ++i) {
    Obj* const next = first;
    first = doc.CreateIndirectDict();
    first->Put(e_Next, next);
  }
  if (closed) last->Put(e_Next, first);
  return first;
}

TEST(Owner, ReachesTheWholeTree) {
  SDFDoc doc;
  Obj* const holder = doc.CreateIndirectDict();
  // Built before it has an owner. The Put() below gives one to the whole tree, down to the number
  // in a dictionary in an array, and to the keys as well.
  auto* const tree = new Dict;
  Obj* const leaf = tree->PutArray(e_Kids)->PushBackDict()->PutNumber(e_A, 1);
  EXPECT_EQ(leaf->GetOwner(), nullptr);
  holder->Put(e_K, tree);
  EXPECT_EQ(leaf->GetObjNum(), holder->GetObjNum());
  EXPECT_EQ(tree->DictBegin().Key().GetObjNum(), holder->GetObjNum());
  EXPECT_EQ(leaf->GetDoc(), &doc);

  holder->SetModified(false);
  leaf->SetNumber(2);
  EXPECT_TRUE(holder->IsModified() && leaf->IsModified());
  leaf->SetMark(true);
  EXPECT_TRUE(holder->IsMarked() && leaf->IsMarked());
  // Cloned from the dictionary itself, since the clone of a reference is the reference. The copy
  // belongs to no document, so what it holds has no owner, and the unique_ptr has to delete it.
  const std::unique_ptr<Obj> clone(holder->GetDirect()->Clone());
  EXPECT_EQ(clone->FindObj(e_K)->GetOwner(), nullptr);
}

TEST(Owner, IsFlaggedByRealChangesOnly) {
  SDFDoc doc;
  Obj* const dict = doc.CreateIndirectDict();
  Obj* const value = dict->PutArray(e_A);
  value->PushBackNumber(1);
  // The order matters, for the cases share one dictionary: the insertion makes [1 1], the next
  // case takes one element out again, the renaming moves the array to /B, and the last case erases
  // it there.
  const struct {
    const char* name;
    bool modifies;
    std::function<void()> call;
  } cases[] = {
      {"erase an absent key", false, [&] { dict->Erase(e_X); }},
      {"put the same value", false, [&] { dict->Put(e_A, value); }},
      {"erase past the end", false, [&] { value->EraseAt(5); }},
      {"insert", true, [&] { value->InsertNumber(0, 1); }},
      {"erase an element", true, [&] { value->EraseAt(0); }},
      {"rename", true, [&] { dict->Rename(e_A, e_B); }},
      {"erase", true, [&] { dict->Erase(e_B); }},
  };
  for (const auto& c : cases) {
    // Cleared each time so that the flag can only come from the call that follows.
    dict->SetModified(false);
    c.call();
    EXPECT_EQ(dict->IsModified(), c.modifies) << c.name;
  }
}

TEST(Owner, RefusesReferencesToOtherDocuments) {
  SDFDoc doc, other_doc;
  Obj* const dict = doc.CreateIndirectDict();
  Obj* const array = dict->PutArray(e_A);
  array->PushBackNull();
  Obj* const foreign = other_doc.CreateIndirectDict();
  // The messages are compared letter by letter, and the one from Dict's Replace() says "can't"
  // where the others say "cannot".
  const struct {
    const char* message;
    std::function<void()> call;
  } cases[] = {
      {"Objects cannot belong to different documents", [&] { dict->Put(e_B, foreign); }},
      {"Objects can't belong to different documents", [&] { dict->Replace(dict->DictBegin(), foreign); }},
      {"Objects cannot belong to different documents", [&] { array->PushBack(foreign); }},
      {"Objects cannot belong to different documents", [&] { array->Replace(0, foreign); }},
  };
  for (const auto& c : cases) {
    try {
      c.call();
      ADD_FAILURE();
    } catch (const Common::Exception& e) {
      EXPECT_EQ(e.GetMessage(), c.message);
      EXPECT_EQ(e.GetCondition(), "this_doc == obj->GetDoc()");
    }
  }
  // No refused call has left a trace: there is no /B, and the array still holds its null.
  EXPECT_EQ(WriteText(*dict->GetDirect()), "<</A[null]>>");
  // A tree without document takes any.
  Array alone;
  alone.PushBack(foreign);
}

TEST(Owner, FreedObjectsAreAbsent) {
  SDFDoc doc;
  Obj* const value = doc.CreateIndirectDict();
  Dict dict;
  dict.Put(e_A, value);
  EXPECT_EQ(dict.FindObj(e_A), value);
  doc.GetImpl().FreeObj(static_cast<Indirect*>(value));
  // The lookup treats an entry with a freed target as missing, but the entry stays in the
  // dictionary and counts in its size. Code that goes by Size() will still meet it.
  EXPECT_EQ(dict.FindObj(e_A), nullptr);
  EXPECT_EQ(dict.Size(), 1u);
}

TEST(References, ClonesStayReferences) {
  SDFDoc doc;
  Obj* const target = doc.CreateIndirectDict();
  Dict dict;
  dict.Put(e_A, target);
  const std::unique_ptr<Obj> clone(dict.Clone());
  // The clone copies the dictionary but not what it refers to, so both lead to the same target.
  EXPECT_EQ(clone->FindObj(e_A), target);
  EXPECT_TRUE(target->IsEqual(target->GetDirect()) && target->GetDirect()->IsEqual(target));
  EXPECT_FALSE(target->IsEqual(doc.CreateIndirectDict()));
}

// Damaged files have catalogs and page nodes that are streams, or no containers at all.
TEST(ReferencesHostile, ValuesBecomeIndirectInWhateverHoldsThem) {
  SDFDoc doc;
  for (Obj* const holder : {doc.CreateIndirectDict(), doc.CreateIndirectStream({})}) {
    Obj* const value = holder->PutDict(e_A);
    // The value isn't copied: the new entry takes over the same object, and the holder then refers
    // to that entry.
    Obj* const entry = MakeValueIndirect(*holder, e_A);
    EXPECT_TRUE(entry->IsIndirect() && entry->GetDirect() == value);
    EXPECT_EQ(holder->FindObj(e_A), entry);
    // A key that isn't there throws, and so does asking a holder that isn't an array for an
    // element.
    EXPECT_THROW(MakeValueIndirect(*holder, e_B), Common::Exception);
    EXPECT_THROW(MakeElementIndirect(*holder, 0), Common::Exception);
  }
  EXPECT_THROW(MakeValueIndirect(*doc.CreateIndirectArray(), e_A), Common::Exception);
}

// Chains as long as these would exhaust the stack of a recursive walk.
TEST(ReferencesHostile, LongAndClosedChainsAreFollowed) {
  SDFDoc doc;
  constexpr int length = 200000;
  for (const bool closed : {false, true}) {
    Obj* const a = MakeChain(doc, length, closed);
    Obj* const b = MakeChain(doc, length, closed);
    EXPECT_TRUE(a->IsValueEqual(b));
    // The change is in the third dictionary of b, so a comparison has to follow two references to
    // see it.
    b->FindObj(e_Next)->FindObj(e_Next)->PutNull(e_A);
    EXPECT_FALSE(a->IsValueEqual(b));

    // One step less than the length leads to the last dictionary; in a closed chain one more would
    // be back at a.
    Obj* end = a;
    for (int i = 1; i < length; ++i) end = end->FindObj(e_Next);
    // The first target lies at the end of a's own chain and has to be found. The second is in b,
    // which a can't reach, so the walk must also come to an end in a closed chain without finding
    // it.
    for (const Obj* target : {end->PutNumber(e_A, 1), b->PutNumber(e_A, 1)}) {
      FindDirectObjVisitor visitor(target);
      a->Accept(visitor);
      EXPECT_EQ(visitor.IsFound(), target->GetOwner() == end);
    }
  }
}

TEST(ExcludeVisitor, CollectsDirectReferences) {
  SDFDoc doc;
  Obj* const first = MakeChain(doc, 3, false);
  Obj* const second = doc.CreateIndirectDict();
  Dict dict;
  dict.Put(e_A, first);
  dict.PutArray(e_B)->PushBack(second);
  std::set<const Obj*> refs;
  ExcludeVisitor visitor(refs);
  dict.Accept(visitor);
  // Only the head of the chain is collected, for the visitor doesn't go on through a reference. It
  // does enter the direct array under /B, where it meets second.
  EXPECT_EQ(refs, (std::set<const Obj*>{first, second}));
}

TEST(Owner, ContainersRefuseWhatAnotherOwns) {
  SDFDoc doc;
  Obj& dict = *doc.CreateIndirectDict();
  Obj& array = *dict.PutArray("Array");
  // Has its place in dict already. Any further place would give it two owners, and both would
  // delete it.
  Obj* const owned = dict.PutNumber("Owned", 1);
  array.PushBackNull();
  EXPECT_THROW(dict.Put("Again", owned), Common::Exception);
  EXPECT_THROW(dict.Replace(dict.Find("Array"), owned), Common::Exception);
  EXPECT_THROW(array.PushBack(owned), Common::Exception);
  // This is the dictionary that holds the array, so the array would come to contain its own
  // container.
  EXPECT_THROW(array.Replace(0, dict.GetDirect()), Common::Exception);
  // Putting a value back under its own key makes no second place, so it is accepted and must not
  // delete the value.
  dict.Put("Owned", owned);
  EXPECT_EQ(WriteText(*dict.GetDirect()), "<</Array[null]/Owned 1>>");
}

}  // namespace
}  // namespace flx::SDF
