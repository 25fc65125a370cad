/*
 * Tests the kinds of objects by themselves, without a document around them. WriteText() turns an
 * object into PDF syntax, so that one comparison checks a whole tree. Calls that a kind doesn't
 * support are held to the exact message, condition and function name of the exception, so a change
 * of those texts fails here. The last test makes objects on one thread and deletes them on
 * another.
 */
#include "SDF/Obj.h"

#include <gtest/gtest.h>

#include <functional>
#include <thread>
#include <vector>

#include "Common/Exception.h"
#include "Common/Geometry/Matrix2D.h"
#include "Common/Text/UString.h"
#include "SDF/Array.h"
#include "SDF/Dict.h"
#include "SDF/WriteText.h"

namespace flx::SDF {
namespace {

// Takes bytes rather than a literal so that a case can hold NUL and 0xFF.
std::string Text(const std::vector<std::uint8_t>& bytes) { return WriteText(Str(bytes)); }

TEST(StdName, FindsExactlyTheKnownTexts) {
  EXPECT_EQ(StdNameTable::Find("Type"), e_Type);
  EXPECT_EQ(StdNameTable::Find("Page Element"), e_PageElement);
  EXPECT_EQ(StdNameTable::Find("thumbnail_size_in_bytes"), e_thumbnail_size_in_bytes);
  EXPECT_STREQ(StdNameTable::GetText(e_notdef), ".notdef");
  // Near misses of a known text: a wrong letter, one too few, one too many and the wrong case.
  for (const char* text : {"", "Tipe", "Typ", "Type ", "type", "\xFF\xFF\xFF", "AVeryLongNameThatNobodyUses"})
    EXPECT_FALSE(StdNameTable::Find(text)) << text;
}

TEST(Name, ComparesByBytes) {
  // In ascending order, so that one name is less than another just when its index is lower; equal
  // indexes check that a name isn't less than itself. "\xE9" can only be last if bytes compare as
  // unsigned, for as a signed char it is -23 and would precede "A".
  const Name names[] = {"", ".notdef", "A", "Tipe", "Type", "Type0", "Typf", "a", "\xE9"};
  for (std::size_t i = 0; i < std::size(names); ++i)
    for (std::size_t j = 0; j < std::size(names); ++j)
      EXPECT_EQ(names[i].Compare(names[j]) < 0, i < j) << names[i].GetName() << " " << names[j].GetName();
}

// The length of 10 brings the NUL and the text behind it into the std::string; without it the
// literal would end at the NUL anyway and the test would show nothing.
TEST(Name, EndsAtNul) { EXPECT_STREQ(Name(std::string("Type\0Type0", 10)).GetName(), "Type"); }

TEST(Name, ChangesItsText) {
  Name name("Tipe");
  // The argument points into the name's own text, so SetName() must not release the old text
  // before it has read the new one.
  name.SetName(name.GetName() + 1);
  EXPECT_STREQ(name.GetName(), "ipe");
  name.SetName("Type");
  EXPECT_TRUE(StdNameTable::Holds(name.GetName()));
}

TEST(Obj, WritesSyntax) {
  // Names escape in hexadecimal and strings in octal: the space in "A B#" is 0x20 and becomes #20,
  // while 0x7F in a string becomes \177. Characters with a short escape, such as the tab, use that
  // instead.
  const struct {
    std::string text;
    const char* expected;
  } cases[] = {
      {WriteText(Null()), "null"},
      {WriteText(Bool(true)), "true"},
      {WriteText(Bool(false)), "false"},
      {WriteText(Number(612)), "612"},
      {WriteText(Number(-0.5)), "-0.5"},
      {WriteText(Name(e_Type)), "/Type"},
      {WriteText(Name("A B#")), "/A#20B#23"},
      {WriteText(Name("\xE9(")), "/#E9#28"},
      {WriteText(Name("")), "/"},
      {Text({}), "()"},
      {Text({0x28, 0x29, 0x5C, 0x0A, 0x00, 0xFF}), "(\\(\\)\\\\\\n\\000\\377)"},
      {Text({'a', 8, 9, 12, 13, 0x7F}), "(a\\b\\t\\f\\r\\177)"},
  };
  for (const auto& c : cases) EXPECT_EQ(c.text, c.expected);
}

TEST(Obj, RefusesWhatItsKindLacks) {
  Dict dict;
  Array array;
  Number number(1);
  Name name("A");
  // The operation is the name in the message, which can differ from the method called:
  // PushBackNumber() reports PushBack and PutDict() reports Put.
  const struct {
    const char* operation;
    std::function<void()> call;
  } cases[] = {
      {"GetNumber", [&] { name.GetNumber(); }},
      {"GetName", [&] { number.GetName(); }},
      {"SetString", [&] { number.SetString(UString()); }},
      {"GetObjNum", [&] { number.GetObjNum(); }},
      {"IsFree", [&] { number.IsFree(); }},
      {"Replace", [&] { static_cast<Obj&>(dict).Replace(0, &number); }},
      {"Erase", [&] { array.Erase(e_A); }},
      {"FindObj", [&] { array.FindObj(e_A); }},
      {"GetDecodedStream", [&] { dict.GetDecodedStream(); }},
      {"PushBack", [&] { dict.PushBackNumber(1); }},
      {"Put", [&] { array.PutDict(e_A); }},
  };
  for (const auto& c : cases) {
    try {
      c.call();
      // Records the failure and lets the remaining cases run, where FAIL() would leave the test.
      ADD_FAILURE() << c.operation;
    } catch (const Common::Exception& e) {
      EXPECT_EQ(e.GetMessage(), std::string(c.operation) + "() can't be invoked on Obj of this type.");
      EXPECT_EQ(e.GetCondition(), "false");
      EXPECT_EQ(e.GetFunction(), "flx::SDF::Obj::IllegalFunctionException");
    }
  }
}

TEST(Obj, AnswersWithoutOwner) {
  Number number(1);
  // Mark and modified flag belong to the indirect object above. Without one, the calls are
  // accepted and both flags read false, though the value does change.
  number.SetMark(true);
  number.SetNumber(2);
  EXPECT_FALSE(number.IsMarked());
  EXPECT_FALSE(number.IsModified());
  EXPECT_EQ(number.GetDoc(), nullptr);
  EXPECT_EQ(number.Size(), 1u);
  EXPECT_EQ(number.GetNumber(), 2);
}

TEST(Obj, HelpersStoreWhatTheyMake) {
  Dict dict;
  dict.PutName(e_Type, e_Page);
  dict.PutName("Own", "Value");
  dict.PutRect(e_MediaBox, 0, 0, 612, 792.5);
  dict.PutMatrix(e_Matrix, Common::Matrix2D(1, 2, 3, 4, 5, 6));
  // The length of 3 keeps the NUL and the b behind it, which come out as \000b.
  dict.PutString(e_ID, std::string_view("a\0b", 3));
  // Written as UTF-16 with a byte order mark: U+0416 gives the bytes FE FF 04 16, in octal
  // \376\377\004\026.
  dict.PutText(e_Title, UString(u"\u0416"));
  dict.PutNull(e_K);
  dict.PutClone(e_C, dict.FindObj(e_MediaBox));
  Obj* const kids = dict.PutArray(e_Kids);
  kids->PushBackBool(true);
  kids->InsertNumber(0, 7);
  kids->PushBackDict();
  // Keys come out sorted, not in the order of the calls above. The 7 stands before true because it
  // was inserted at index 0.
  EXPECT_EQ(WriteText(dict),
            "<</C[0 0 612 792.5]/ID(a\\000b)/K null/Kids[7 true <<>>]/Matrix[1 2 3 4 5 6]"
            "/MediaBox[0 0 612 792.5]/Own/Value/Title(\\376\\377\\004\\026)/Type/Page>>");
}

TEST(Str, HoldsText) {
  Str str(UString(u"\u0416a"));
  UString text;
  str.GetAsPDFText(text);
  EXPECT_EQ(text, UString(u"\u0416a"));
  str.SetString(UString());
  EXPECT_EQ(str.Size(), 0u);
  // An empty string has no buffer at all, so code that reads one has to go by the size and not
  // expect a pointer.
  EXPECT_EQ(str.GetBuffer(), nullptr);
  str.GetAsPDFText(text);
  EXPECT_TRUE(text.IsEmpty());
}

TEST(Obj, ComparesValues) {
  const auto make = [](double number) {
    auto array = std::make_unique<Array>();
    array->PushBackNumber(number);
    array->PushBackDict()->PutName(e_A, "x");
    return array;
  };
  const auto a = make(1), b = make(1), c = make(2);
  EXPECT_TRUE(a->IsValueEqual(b.get()));
  EXPECT_FALSE(a->IsEqual(b.get()));
  EXPECT_TRUE(a->IsEqual(a.get()));
  EXPECT_FALSE(a->IsValueEqual(c.get()));
  // An entry with a null value counts in the comparison: b now has a /B that a lacks, and that
  // makes them differ.
  b->GetAt(1)->PutNull(e_B);
  EXPECT_FALSE(a->IsValueEqual(b.get()));
  EXPECT_FALSE(a->IsValueEqual(nullptr));
  EXPECT_FALSE(Name("A").IsValueEqual(std::make_unique<Str>("A").get()));
  EXPECT_TRUE(Null().IsValueEqual(std::make_unique<Null>().get()));
}

TEST(Obj, PassesBetweenThreads) {
  // The vector is filled on a new thread in each round and emptied on this one. join() comes
  // between the two, so they never touch it at once. std::exchange() hands each number to a
  // temporary that deletes it when the statement ends, and the last round sums to 10000.
  std::vector<std::unique_ptr<Obj>> objs(5000);
  for (int round = 0; round < 3; ++round) {
    std::thread([&] {
      for (auto& obj : objs) obj = std::make_unique<Number>(round);
    }).join();
    double sum = 0;
    for (auto& obj : objs) sum += std::exchange(obj, nullptr)->GetNumber();
    EXPECT_EQ(sum, 5000.0 * round);
  }
}

}  // namespace
}  // namespace flx::SDF
