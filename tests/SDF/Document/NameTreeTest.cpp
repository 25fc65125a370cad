/*
 * Tests name trees and number trees, which keep sorted keys in nodes linked by /Kids, with the
 * entries in the leaves. Trees filled through Put are checked for order, node size and correct
 * /Limits; others are parsed or assembled by hand with shapes that Put would not produce. Lookups
 * return an iterator that has no next entry when the key is missing, and changes are verified by
 * listing the whole tree as text. Put takes over the value it is given only if it succeeds.
 */
#include "SDF/Document/NameTree.h"

#include <algorithm>
#include <functional>
#include <random>

#include <gtest/gtest.h>

#include "Common/Exception.h"
#include "SDF/Array.h"
#include "SDF/Dict.h"
#include "SDF/PDFFile.h"
#include "SDF/SDFDoc.h"
#include "SDF/WriteText.h"

namespace flx::SDF {
namespace {

// All entries, as in "1=one 2=two".
template <class Tree>
std::string List(const Tree& tree) {
  std::string text;
  for (auto position = tree.GetIterator(); !(position == tree.End()); position.Next())
    text += (text.empty() ? "" : " ") + WriteText(*position.Key()) + "=" + WriteText(*position.Value());
  return text;
}

std::string Refusal(const std::function<void()>& call) {
  try {
    call();
  } catch (const Common::Exception& e) {
    // Reports the function instead of the condition, so that tests can tell whether the search or
    // the insertion refused.
    return e.GetFunction() + ": " + e.GetMessage();
  }
  return "";
}

// Checks the nodes below the root, and returns how many there are on each level.
void CheckNodes(const Obj& node, std::size_t level, std::vector<std::size_t>& counts) {
  counts.resize(std::max(counts.size(), level + 1));
  ++counts[level];
  const Obj* const kids = node.FindObj(e_Kids);
  const Obj* const nums = node.FindObj(e_Nums);
  // A node has either kids or entries, never both or neither. The assertion returns from this call
  // alone, and needs a function returning void, which is why the counts go through a parameter.
  ASSERT_NE(kids == nullptr, nums == nullptr);
  // The root is the one node without /Limits.
  EXPECT_EQ(node.FindObj(e_Limits) == nullptr, level == 0);
  // 40 elements are 20 entries in a leaf, where keys and values alternate, or 40 kids in an inner
  // node.
  EXPECT_LE((kids ? kids : nums)->Size(), 40u);
  if (level > 0) {
    const Obj& limits = *node.FindObj(e_Limits);
    const Obj& lowest = kids ? *kids->GetAt(0)->FindObj(e_Limits)->GetAt(0) : *nums->GetAt(0);
    // The last key of a leaf is at Size() - 2, since its value takes the final place.
    const Obj& highest =
        kids ? *kids->GetAt(kids->Size() - 1)->FindObj(e_Limits)->GetAt(1) : *nums->GetAt(nums->Size() - 2);
    EXPECT_TRUE(limits.GetAt(0)->IsValueEqual(&lowest) && limits.GetAt(1)->IsValueEqual(&highest));
  }
  for (std::size_t i = 0; kids && i < kids->Size(); ++i) CheckNodes(*kids->GetAt(i), level + 1, counts);
}

std::vector<std::size_t> CheckNodes(const NumberTree& tree) {
  std::vector<std::size_t> counts;
  CheckNodes(*tree.GetSDFObj(), 0, counts);
  return counts;
}

void Fill(NumberTree& tree, int first, int last) {
  for (int i = first; i <= last; ++i) tree.Put(i, new Number(i));
}

}  // namespace

TEST(NameTree, KeepsItsKeysInOrder) {
  SDFDoc doc;
  EXPECT_EQ(NameTree::FindTree(doc, e_Dests), nullptr);
  NameTree tree = NameTree::Create(doc, e_Dests);
  // Create returns the existing tree if there is one, so calling it again loses nothing.
  EXPECT_EQ(NameTree::FindTree(doc, e_Dests), NameTree::Create(doc, e_Dests).GetSDFObj());
  EXPECT_EQ(List(tree), "");
  // The values are the indices. "ab" occurs at 1 and 5, and the second Put replaces the first
  // value. "\xE4" must come last, which holds only if bytes are compared as unsigned.
  const std::string keys[] = {"b", "ab", "\xE4", "", "a", "ab"};
  for (int i = 0; i < 6; ++i) tree.Put(AsBytes(keys[i]), new Number(i));
  EXPECT_EQ(List(tree), "()=3 (a)=4 (ab)=5 (b)=0 (\\344)=2");
  EXPECT_EQ(tree.Find(AsBytes(std::string("ab"))).Value()->GetNumber(), 5);
  // "abc" begins with a key that exists, but only an exact match counts.
  EXPECT_FALSE(tree.Find(AsBytes(std::string("abc"))).HasNext());

  NameTreeIterator position = tree.Find(AsBytes(std::string("ab")));
  tree.Erase(position);
  // Erasing sets the iterator to the end, and erasing at the end does nothing.
  EXPECT_EQ(position, tree.End());
  tree.Erase(position);
  EXPECT_EQ(List(tree), "()=3 (a)=4 (b)=0 (\\344)=2");
  EXPECT_EQ(Refusal([&] { position.Key(); }),
            "flx::SDF::NTreeNode::Key: Dereferencing NULL NameTreeIterator");
}

TEST(NumberTree, SplitsFullNodes) {
  SDFDoc doc;
  const struct {
    int last;
    std::vector<std::size_t> nodes;
  } cases[] = {{20, {1}}, {21, {1, 2}}, {410, {1, 40}}, {411, {1, 2, 41}}};
  for (const auto& c : cases) {
    NumberTree tree(doc.CreateIndirectDict());
    Fill(tree, 1, c.last);
    EXPECT_EQ(CheckNodes(tree), c.nodes) << c.last;
  }
}

TEST(NumberTree, TakesManyKeysInAnyOrder) {
  SDFDoc doc;
  NumberTree tree(doc.CreateIndirectDict());
  std::vector<int> keys(100000);
  for (int i = 0; i < 100000; ++i) keys[static_cast<std::size_t>(i)] = i - 50000;
  // The fixed seed repeats the same order from run to run, so a failure can be reproduced.
  std::shuffle(keys.begin(), keys.end(), std::mt19937(1));
  for (const int key : keys) {
    Obj* const value = new Number(key);
    tree.Put(key, value);
    // The tree must hold the very object it was given, not a copy, even when the insertion splits
    // a node.
    ASSERT_EQ(tree.Find(key).Value(), value) << "callers go on using the object";
  }
  CheckNodes(tree);
  int expected = -50000;
  for (auto position = tree.GetIterator(); position.HasNext(); position.Next(), ++expected)
    ASSERT_EQ(position.Key()->GetNumber(), expected);
  // One more than the last key, 49999, which proves that none was missing at the end.
  EXPECT_EQ(expected, 50000);
}

TEST(NumberTree, SkipsEmptyLeaves) {
  SDFDoc doc;
  NumberTree tree(doc.CreateIndirectDict());
  Fill(tree, 1, 21);
  // With 21 entries the leaves hold 1 to 10 and 11 to 21. The first ten rounds empty the first
  // leaf and the last one removes 21, so iteration has to begin in the second leaf.
  for (int i = 1; i <= 11; ++i) {
    NumberTreeIterator position = tree.Find(i == 11 ? 21 : i);
    tree.Erase(position);
  }
  EXPECT_EQ(List(tree), "11=11 12=12 13=13 14=14 15=15 16=16 17=17 18=18 19=19 20=20");
  tree.Put(3, new Number(3));
  EXPECT_EQ(tree.GetIterator().Key()->GetNumber(), 3);
}

// Trees of other writers.
TEST(NumberTree, ReadsForeignTrees) {
  const struct {
    const char *name, *objs[4], *list;
    int key;
    const char* value;
  } cases[] = {
      {"null values", {"<< /Nums [1 null 2 9 0 R 3 /c 4 null 5 /e] >>"}, "3=/c 4=null 5=/e", 4, ""},
      {"keys out of order", {"<< /Nums [5 /e 1 /a 3 /c] >>"}, "5=/e 1=/a 3=/c", 1, "/a"},
      {"limits that are too narrow",
       {"<< /Kids [2 0 R 3 0 R] >>", "<< /Limits [2 2] /Nums [1 /a] >>", "<< /Nums [1 /b] >>"},
       "1=/a 1=/b",
       1,
       "/b"},
      {"missing kids", {"<< /Kids [9 0 R null 2 0 R] >>", "<< /Nums [1 /a] >>"}, "1=/a", 1, "/a"},
      {"empty nodes",
       {"<< /Kids [2 0 R 3 0 R 4 0 R] >>", "<< /Kids [] >>", "<< /Nums [] >>", "<< /Nums [1 /a] >>"},
       "1=/a",
       1,
       "/a"},
      {"no entries", {"<< >>"}, "", 1, ""},
  };
  // Null entries before the first value are passed over; a later one, 4, is listed but not found.
  // Where two leaves hold key 1, the search skips the one whose /Limits exclude it and finds /b.
  for (const auto& c : cases) {
    PDFFile file;
    for (int i = 0; i < 4 && c.objs[i]; ++i) file.Add(i + 1, c.objs[i]);
    SDFDoc doc(AsBytes(file.AddXRef().Text()), false);
    const NumberTree tree(doc.GetObj(1));
    EXPECT_EQ(List(tree), c.list) << c.name;
    const NumberTreeIterator found = tree.Find(c.key);
    EXPECT_EQ(found.HasNext() ? WriteText(*found.Value()) : "", c.value) << c.name;
  }
}

TEST(NumberTree, FindsKeysInLongArrays) {
  SDFDoc doc;
  for (const bool in_order : {true, false}) {
    Obj* const root = doc.CreateIndirectDict();
    Obj* const nums = root->PutArray(e_Nums);
    for (int i = 0; i < 1000; ++i) {
      // i ^ 1 exchanges neighbours, so the keys run 2, 0, 6, 4 and so on. Each even key still
      // occurs once, but a search that relies on order would miss some.
      nums->PushBackNumber(in_order ? 2 * i : 2 * (i ^ 1));
      nums->PushBackNumber(i);
    }
    const NumberTree tree(root);
    for (int key = -1; key <= 2000; ++key) {
      const bool exists = key >= 0 && key < 2000 && key % 2 == 0;
      ASSERT_EQ(tree.Find(key).HasNext(), exists) << key;
      if (!exists) continue;
      // The same exchange undoes itself: key 4 gives 2 ^ 1 = 3, and entry 3 was stored with key 2
      // * (3 ^ 1) = 4.
      ASSERT_EQ(tree.Find(key).Value()->GetNumber(), in_order ? key / 2 : (key / 2) ^ 1);
    }
    // What was found out about the order ends with any change.
    nums->GetAt(1998)->SetNumber(7);
    EXPECT_TRUE(tree.Find(7).HasNext());
    nums->GetAt(0)->SetNumber(5000);
    EXPECT_TRUE(tree.Find(5000).HasNext());
  }
}

TEST(NumberTree, FindsKeysBelowLongArraysOfKids) {
  SDFDoc doc;
  Obj* const root = doc.CreateIndirectDict();
  Obj* const kids = root->PutArray(e_Kids);
  for (int i = 0; i < 1000; ++i) {
    Obj* const leaf = kids->PushBack(doc.CreateIndirectDict());
    // Both arrays get the same two numbers: as /Nums they are one key with its value, as /Limits
    // the lowest and highest key of the leaf.
    for (const StdName key : {e_Nums, e_Limits}) {
      Obj* const numbers = leaf->PutArray(key);
      numbers->PushBackNumber(2 * i);
      numbers->PushBackNumber(2 * i);
    }
  }
  NumberTree tree(root);
  for (int key = -1; key <= 2000; ++key)
    ASSERT_EQ(tree.Find(key).HasNext(), key >= 0 && key < 2000 && key % 2 == 0) << key;
  NumberTreeIterator position = tree.Find(1000);
  // Each leaf has a single entry, so this step has to cross into the next leaf.
  position.Next();
  EXPECT_EQ(position.Key()->GetNumber(), 1002);
  // 1001 lies between the limits of two leaves, and the root has far more kids than Put itself
  // would allow.
  tree.Put(1001, new Number(1001));
  EXPECT_EQ(tree.Find(1001).Value()->GetNumber(), 1001);
}

TEST(NumberTree, RefusedEntriesChangeNothing) {
  SDFDoc doc, other;
  NumberTree tree(doc.CreateIndirectDict());
  Fill(tree, 1, 3);
  // Refused are a null value, an object of another document and a value that the tree already
  // holds. The listing afterwards proves that key 0 was not left behind.
  EXPECT_THROW(tree.Put(0, nullptr), Common::Exception);
  EXPECT_THROW(tree.Put(0, other.CreateIndirectDict()), Common::Exception);
  EXPECT_THROW(tree.Put(0, tree.Find(1).Value()), Common::Exception);
  EXPECT_EQ(List(tree), "1=1 2=2 3=3");
  EXPECT_THROW(NumberTree().Put(0, nullptr), Common::Exception);
}

TEST(NumberTreeHostile, EndsAndReports) {
  const char* const odd = "The size of Names array in the NameTree is not an even number";
  const struct {
    const char *name, *objs[3], *list;
    std::string find, put;
  } cases[] = {
      {"odd leaf",
       {"<< /Nums [1 /a 2] >>"},
       nullptr,
       std::string("flx::SDF::NTreeNode::FindImpl: ") + odd,
       std::string("flx::SDF::PutNode: ") + odd},
      {"kid leads back to the root",
       {"<< /Kids [2 0 R 3 0 R] >>", "<< /Limits [0 9] /Kids [2 0 R 1 0 R] >>",
        "<< /Limits [0 9] /Nums [1 /a] >>"},
       "1=/a",
       "",
       "flx::SDF::PutNode: A node of the NameTree is below itself"},
      {"the same kid again",
       {"<< /Kids [2 0 R 2 0 R] >>", "<< /Limits [1 1] /Nums [1 /a] >>"},
       "1=/a",
       "",
       ""},
      {"kid without limits",
       {"<< /Kids [2 0 R] >>", "<< /Nums [1 /a] >>"},
       "1=/a",
       "",
       "flx::SDF::Dict::Get: The dictionary does not contain required key: Limits"},
  };
  for (const auto& c : cases) {
    PDFFile file;
    for (int i = 0; i < 3 && c.objs[i]; ++i) file.Add(i + 1, c.objs[i]);
    SDFDoc doc(AsBytes(file.AddXRef().Text()), false);
    NumberTree tree(doc.GetObj(1));
    const auto list = [&] { return c.list ? List(tree) : ""; };
    // A null list means that the tree can't be listed, as with the odd leaf; an empty text stands
    // in for it.
    EXPECT_EQ(list(), c.list ? c.list : "") << c.name;
    EXPECT_EQ(Refusal([&] { tree.Find(5); }), c.find) << c.name;
    auto value = std::make_unique<Number>(5);
    EXPECT_EQ(Refusal([&] {
                tree.Put(5, value.get());
                // Runs only if Put did not throw, so the object has exactly one owner either way.
                value.release();
              }),
              c.put)
        << c.name;
    // The pointer is still set exactly when Put refused, and then the listing must be unchanged;
    // after a success it must differ.
    EXPECT_EQ(list() == (c.list ? c.list : ""), value != nullptr) << c.name;
  }
}

TEST(NumberTreeHostile, DeepTreesNeedNoStack) {
  SDFDoc doc;
  // Each node refers to the next one twice, so that there are 2^100000 ways down.
  Obj* const root = doc.CreateIndirectDict();
  Obj* node = root;
  for (int i = 0; i < 100000; ++i) {
    Obj* const kid = doc.CreateIndirectDict();
    Obj* const kids = node->PutArray(e_Kids);
    // The kid is an indirect object, so both places refer to the same node.
    kids->PushBack(kid);
    kids->PushBack(kid);
    Obj* const limits = kid->PutArray(e_Limits);
    // The limits include key 1 on each level, so the search can't stop early and has to go down to
    // the bottom.
    limits->PushBackNumber(0);
    limits->PushBackNumber(9);
    node = kid;
  }
  node->PutArray(e_Nums);
  NumberTree tree(root);
  // Finding nothing is the hard case: a walk that tried each path anew would not end in any
  // reasonable time.
  EXPECT_EQ(List(tree), "");
  EXPECT_FALSE(tree.Find(1).HasNext());
  tree.Put(1, new Number(1));
  // The new entry can be reached in countless ways but must be listed once.
  EXPECT_EQ(List(tree), "1=1");
}

}  // namespace flx::SDF
