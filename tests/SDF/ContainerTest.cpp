/*
 * Checks the dictionary and array objects: order, replacement, erasing, text output, cloning,
 * visitors and the errors for wrong use. Most tests make a few edits and compare the written text,
 * which shows content and order at once. The containers take over the objects made with new that
 * are handed to them, so the tests don't delete those.
 */
#include <gtest/gtest.h>

#include <functional>

#include "Common/Exception.h"
#include "SDF/Array.h"
#include "SDF/Dict.h"
#include "SDF/Visitor.h"
#include "SDF/WriteText.h"

namespace flx::SDF {
namespace {

// Joins the keys in the order of iteration, without separators.
std::string Keys(const Obj& dict) {
  std::string keys;
  for (DictIterator entry = dict.DictBegin(); entry != dict.DictEnd(); ++entry) keys += entry.Key().GetName();
  return keys;
}

TEST(Dict, KeepsByteOrder) {
  Dict dict;
  for (const char* key : {"Type", "A", "b", "Kids", "Tipe", "Count"}) dict.PutNumber(key, 1);
  // Capitals come before small letters in bytes, so b is last, and Tipe precedes Type because i is
  // less than y.
  EXPECT_EQ(Keys(dict), "ACountKidsTipeTypeb");
  std::string backwards;
  // The end has no entry, so the iterator steps back before each read, and the loop stops once the
  // first entry has been read.
  for (DictIterator entry = dict.DictEnd(); entry != dict.DictBegin();)
    backwards += (--entry).Key().GetName();
  EXPECT_EQ(backwards, "bTypeTipeKidsCountA");
}

TEST(Dict, IteratorsSurviveOtherChanges) {
  Dict dict;
  dict.PutNumber("M", 1);
  dict.PutNumber("N", 2);
  DictIterator entry = dict.Find("M");
  const Name& key = entry.Key();
  // Puts twelve keys, A to L, in front of the entry. Neither the iterator nor the reference to its
  // key may be disturbed.
  for (char c = 'A'; c < 'M'; ++c) dict.PutNumber(std::string(1, c), 0);
  EXPECT_STREQ(key.GetName(), "M");
  EXPECT_EQ(entry.Value()->GetNumber(), 1);
  dict.Erase("C");
  EXPECT_STREQ((++entry).Key().GetName(), "N");
  EXPECT_EQ(++entry, dict.DictEnd());
}

TEST(Dict, FindIgnoresNull) {
  Dict dict;
  dict.PutNull(e_K);
  EXPECT_EQ(dict.Size(), 1u);
  // An entry that holds null counts in the size and can be fetched with Get, but the searches
  // treat it as absent.
  EXPECT_EQ(dict.Find(e_K), dict.DictEnd());
  EXPECT_EQ(dict.FindObj(e_K), nullptr);
  EXPECT_TRUE(dict.Get(e_K).Value()->IsNull());
  EXPECT_EQ(WriteText(dict), "<</K null>>");
}

TEST(Dict, PutReplaces) {
  Dict dict;
  Obj* const value = dict.PutNumber(e_A, 1);
  // Putting back the value that is already there must keep the object alive, not free it as the
  // replaced one.
  EXPECT_EQ(dict.Put(e_A, value).Value(), value);
  dict.PutName(e_A, e_B);
  dict.Replace(dict.Find(e_A), new Number(3));
  EXPECT_EQ(WriteText(dict), "<</A 3>>");
}

TEST(Dict, Renames) {
  Dict dict;
  dict.PutNumber("A", 1);
  dict.PutNumber("B", 2);
  // A key that is taken already refuses the new name, and a missing key has nothing to rename.
  // Both give the end and change nothing.
  EXPECT_EQ(dict.Rename("A", "B"), dict.DictEnd());
  EXPECT_EQ(dict.Rename("X", "Y"), dict.DictEnd());
  EXPECT_EQ(dict.Rename("A", "C").Value()->GetNumber(), 1);
  EXPECT_EQ(WriteText(dict), "<</B 2/C 1>>");
  // The entry moves to its new place in the order, and the iterator returned points there.
  const DictIterator renamed = dict.Rename(dict.Find("C"), "A");
  EXPECT_STREQ(renamed.Key().GetName(), "A");
  EXPECT_EQ(WriteText(dict), "<</A 1/B 2>>");
}

TEST(Dict, Erases) {
  Dict dict;
  dict.PutNull(e_A);
  dict.PutNumber(e_B, 1);
  // Erasing by key removes an entry with null too, although Find would not see it. A missing key
  // and the end are accepted and do nothing.
  dict.Erase(e_A);
  dict.Erase(e_X);
  dict.Erase(dict.DictEnd());
  EXPECT_EQ(WriteText(dict), "<</B 1>>");
  dict.Erase(dict.Find(e_B));
  EXPECT_EQ(dict.Size(), 0u);
}

TEST(Dict, WritesWithAnotherValue) {
  Dict dict;
  dict.PutNumber(e_Length, 5);
  dict.PutName(e_Type, e_XObject);
  const struct {
    const char* key;
    const char* expected;
  } cases[] = {
      {"A", "<</A 7/Length 5/Type/XObject>>"},
      {"Length", "<</Length 7/Type/XObject>>"},
      {"Z", "<</Length 5/Type/XObject/Z 7>>"},
  };
  for (const auto& c : cases) {
    Filters::MemoryFilter output(1024, false);
    Filters::FilterWriter writer(output);
    // The extra value is written in its sorted place, or instead of the one under the same key.
    // The dictionary itself stays as it was, which is why Length is 5 again in the last case.
    dict.WriteWith(writer, c.key, Number(7));
    // What the writer still holds must reach the output before it is read.
    writer.Flush();
    EXPECT_EQ(std::string(output.GetData().begin(), output.GetData().end()), c.expected);
  }
}

TEST(Array, Edits) {
  Array array;
  array.PushBackName("B");
  array.PushFront(new Name("A"));
  // An index past the end appends, giving A B D, and the next line puts C before D. Erasing past
  // the end does nothing.
  array.InsertName(99, "D");
  array.InsertName(2, "C");
  EXPECT_EQ(WriteText(array), "[/A /B /C /D]");
  array.Replace(1, new Number(5));
  array.EraseAt(0);
  array.EraseAt(99);
  EXPECT_EQ(WriteText(array), "[5 /C /D]");
  array.Clear();
  EXPECT_EQ(WriteText(array), "[]");
}

TEST(Array, BreaksLongLines) {
  Array array;
  for (int i = 0; i < 120; ++i) array.PushBackNumber(1);
  const std::string text = WriteText(array);
  // One digit and one separator each, after the bracket.
  EXPECT_EQ(text.find('\n'), 51 * 2u);
  EXPECT_EQ(text.find('\n', 51 * 2 + 1), 101 * 2u);
  EXPECT_EQ(text.find('\n', 101 * 2 + 1), std::string::npos);
}

TEST(Container, ClonesDeeply) {
  Dict dict;
  dict.PutArray(e_Kids)->PushBackDict()->PutNumber(e_A, 1);
  // The caller owns the clone. The later change to the original lies two levels down, which a
  // shallow copy would share.
  const std::unique_ptr<Obj> clone(dict.Clone());
  dict.FindObj(e_Kids)->GetAt(0)->PutNumber(e_A, 2);
  EXPECT_EQ(WriteText(*clone), "<</Kids[<</A 1>>]>>");
}

TEST(Container, ReportsWrongUse) {
  Dict dict;
  Array array;
  Number number(1);
  const struct {
    const char* condition;
    const char* function;
    const char* message;
    std::function<void()> call;
  } cases[] = {
      {"false", "flx::SDF::Dict::Get", "The dictionary does not contain required key: Own",
       [&] { dict.Get("Own"); }},
      {"obj", "flx::SDF::Dict::Put", "The value can't be NULL (0)", [&] { dict.Put(e_A, nullptr); }},
      {"index<size()", "flx::SDF::Array::GetAt", "Array::GetAt - Index is out of range",
       [&] { array.GetAt(0); }},
      {"obj", "flx::SDF::Array::Insert", "Obj can't be NULL (0)", [&] { array.PushBack(nullptr); }},
      {"obj", "flx::SDF::Array::Replace", "Obj can't be NULL (0)", [&] { array.Replace(0, nullptr); }},
      {"pos < size()", "flx::SDF::Array::Replace", "Array::Replace: Index is out of range",
       [&] { array.Replace(0, &number); }},
  };
  for (const auto& c : cases) {
    try {
      c.call();
      ADD_FAILURE() << c.message;
    } catch (const Common::Exception& e) {
      EXPECT_EQ(e.GetCondition(), c.condition);
      EXPECT_EQ(e.GetFunction(), c.function);
      EXPECT_EQ(e.GetMessage(), c.message);
    }
  }
  // The failing calls must leave both containers empty.
  EXPECT_EQ(dict.Size() + array.Size(), 0u);
}

TEST(ContainerVisitor, VisitsKeysAndValuesInOrder) {
  // Notes a plus for a container, the text of a name, whether key or value, and a dot for anything
  // else. The result +a+x.b. reads as the dictionary, key a, its array, name x, null, key b and
  // the number.
  class Lister final : public ContainerVisitor {
  public:
    void VisitContainer(Obj*) override { list += "+"; }
    void VisitName(Name* name) override { list += name->GetName(); }
    void VisitObj(Obj*) override { list += "."; }
    std::string list;
  };
  Dict dict;
  dict.PutNumber("b", 1);
  Obj* const array = dict.PutArray("a");
  array->PushBackName("x");
  array->PushBackNull();
  Lister lister;
  dict.Accept(lister);
  EXPECT_EQ(lister.list, "+a+x.b.");
}

TEST(FindDirectObjVisitor, FindsByIdentity) {
  Dict dict;
  Obj* const inner = dict.PutArray(e_A)->PushBackNumber(1);
  const Number other(1);
  // The other number has the same value but is a different object, so it must not be found.
  for (const auto& [target, found] : {std::pair<const Obj*, bool>{inner, true}, {&other, false}}) {
    FindDirectObjVisitor visitor(target);
    dict.Accept(visitor);
    EXPECT_EQ(visitor.IsFound(), found);
  }
}

}  // namespace
}  // namespace flx::SDF
