#include <folivex/SDF/Obj.h>

#include <cmath>
#include <functional>
#include <string>

#include <folivex/Common/LumoraException.h>
#include <folivex/Common/Matrix2D.h>
#include <folivex/Filters/Filters.h>
#include <folivex/PDF/PDFDoc.h>
#include <folivex/PDF/Page.h>
#include <folivex/SDF/SDFDoc.h>

#include "LumoraWinRT/LibraryTest.h"

namespace folivex {
namespace {

using SDF::DictIterator;
using SDF::Obj;

struct ObjTest : LibraryTest {
  static Ref<Obj> GetPage(int page_number) {
    return PDF::PDFDoc::New(GetTwoPages())->GetPage(page_number)->GetSDFObj();
  }
  static String GetMessage(const std::function<void()>& call) {
    return Common::LumoraException::New(GetFailure(call))->GetMessage();
  }
  // The keys in order, and behind each the kind of its value.
  static std::string List(const Ref<Obj>& dict) {
    std::string list;
    for (auto entry = dict->DictBegin(); entry->HasNext(); entry->Next())
      list += entry->Key()->GetName().ToUtf8() + std::to_string(entry->Value()->GetType()) + ' ';
    return list;
  }
};
using Objects = ObjTest;
using ObjectsHostile = ObjTest;

TEST_F(Objects, KeepValuesOfAllKinds) {
  const std::uint8_t bytes[] = {1, 0, 2};
  const Ref<Common::Matrix2D> matrix = Common::Matrix2D::New(1.0, 2.0, 3.0, 4.0, 5.0, 6.0);
  const Ref<Obj> page = GetPage(1);
  const Ref<Obj> dict = page->PutDict("Dict");
  dict->PutNull("0");
  dict->PutBool("1", true);
  dict->PutNumber("2", 2.5);
  dict->PutName("3", "Größe");
  dict->PutText("4", "Größe Ж");
  dict->PutString("4b", bytes);
  dict->PutString("4c", "é");
  dict->PutDict("5");
  dict->PutRect("6", 1, 2, 3, 4);
  dict->PutMatrix("6b", matrix);
  EXPECT_EQ(List(dict), "00 11 22 33 44 4b4 4c4 55 66 6b6 ");
  EXPECT_TRUE(dict->FindObj("1")->GetBool());
  EXPECT_EQ(dict->FindObj("3")->GetName(), "GrÃ¶Ã\u009Fe");
  EXPECT_EQ(dict->FindObj("4")->GetAsPDFText(), "Größe Ж");
  EXPECT_EQ(dict->FindObj("4b")->GetBuffer(), std::vector<std::uint8_t>({1, 0, 2}));
  EXPECT_EQ(dict->FindObj("4c")->GetBuffer(), std::vector<std::uint8_t>({0xC3, 0xA9}));
  EXPECT_EQ(dict->FindObj("6b")->GetAt(5)->GetNumber(), 6);
  EXPECT_EQ(dict->FindObj("0"), nullptr);
  EXPECT_TRUE(dict->Get("0")->Value()->IsNull());

  const Ref<Obj> array = page->PutArray("Array");
  array->PushBackNumber(1);
  array->InsertNumber(0, 0);
  array->InsertNumber(-1, 2);
  array->InsertText(1, "é");
  array->EraseAt(-1);
  array->EraseAt(0);
  ASSERT_EQ(array->Size(), 3u);
  EXPECT_EQ(array->GetAt(0)->GetAsPDFText(), "é");
  EXPECT_EQ(array->GetAt(2)->GetNumber(), 2);
  EXPECT_EQ(GetMessage([&] { array->GetAt(-1); }), "Array::GetAt - Index is out of range");
}

TEST_F(Objects, RefuseNumbersThatFilesCannotHold) {
  const Ref<Obj> dict = SDF::SDFDoc::New()->CreateIndirectDict();
  for (const double number : {std::nan(""), -HUGE_VAL, 1e41}) {
    EXPECT_EQ(GetFailure([&] { dict->PutNumber("N", number); }), E_INVALIDARG) << number;
    EXPECT_EQ(GetFailure([&] { dict->PutRect("N", 0, 0, number, 1); }), E_INVALIDARG) << number;
    EXPECT_EQ(GetFailure([&] { dict->PutNumber("M", 1)->SetNumber(number); }), E_INVALIDARG) << number;
    EXPECT_EQ(GetFailure([&] { dict->GetDoc()->CreateIndirectNumber(number); }), E_INVALIDARG) << number;
  }
  EXPECT_FALSE(dict->FindObj("N"));
}

TEST_F(Objects, AreStoredAsReferenceOrCopy) {
  const Ref<Obj> page = GetPage(1), other_page = GetPage(2);
  const Ref<Obj> number = page->PutNumber("A", 1);
  EXPECT_EQ(page->Put("B", number), number);
  number->SetNumber(2);
  EXPECT_EQ(page->FindObj("B")->GetNumber(), 1);

  const Ref<Obj> array = page->PutArray("Array");
  EXPECT_TRUE(array->PushBack(page)->IsEqual(page));
  EXPECT_TRUE(array->GetAt(0)->IsIndirect());
  EXPECT_FALSE(array->Insert(0, number)->IsEqual(number));
  array->PushBack(other_page->FindObj("MediaBox"));
  EXPECT_EQ(array->GetAt(2)->GetAt(2)->GetNumber(), 300);

  // Neither a reference to another document, nor a copy that has one.
  other_page->PutArray("Pages")->PushBack(other_page);
  for (const Ref<Obj>& stranger : {other_page, other_page->FindObj("Pages")}) {
    const char* const message = "Objects cannot belong to different documents";
    EXPECT_EQ(GetMessage([&] { page->Put("C", stranger); }), message);
    EXPECT_EQ(GetMessage([&] { array->PushBack(stranger); }), message);
  }
  EXPECT_EQ(array->Size(), 3u);
}

TEST_F(Objects, FindKeysInEachEncoding) {
  const struct {
    const char* file_key;
    const char* shown_key;
  } cases[] = {{"K#C3#B6", "KÃ¶"}, {"K#F6", "Kö"}, {"K\\U00F6", "K\\U00F6"}};
  for (const auto& c : cases) {
    const std::string file = std::string(
                                 "%PDF-1.7\n1 0 obj <</Type /Catalog /Pages 2 0 R>> endobj\n"
                                 "2 0 obj <</Type /Pages /Count 1 /Kids [3 0 R]>> endobj\n"
                                 "3 0 obj <</Type /Page /Parent 2 0 R /") +
                             c.file_key + " 1>> endobj\ntrailer <</Root 1 0 R>>\n";
    const auto* const bytes = reinterpret_cast<const std::uint8_t*>(file.data());
    const Ref<Obj> page = PDF::PDFDoc::New(std::span(bytes, file.size()))->GetPage(1)->GetSDFObj();
    EXPECT_EQ(page->DictBegin()->Key()->GetName(), c.shown_key);
    ASSERT_TRUE(page->FindObj("Kö")) << c.file_key;
    page->PutNumber("Kö", 2);
    EXPECT_EQ(page->Size(), 3u) << c.file_key;
    page->Erase("Kö");
    EXPECT_EQ(page->Size(), 2u) << c.file_key;
  }
}

TEST_F(Objects, PassStreamsThroughFilters) {
  const std::uint8_t data[] = {'d', 'a', 't', 'a'};
  const auto read = [](const Ref<Filters::IFilter>& filter) {
    const Ref<Buffer> bytes = Filters::FilterReader::New(filter)->ReadBuffer(100);
    return std::string(bytes->GetBytes().begin(), bytes->GetBytes().end());
  };
  const Ref<SDF::SDFDoc> doc = GetPage(1)->GetDoc();
  const Ref<Filters::IFilter> source = Filters::MemoryFilter::New(4, true);
  const Ref<Obj> zeros = doc->CreateIndirectStream(Filters::FilterReader::New(source));
  EXPECT_EQ(read(zeros->GetDecodedStream()), std::string(4, '\0'));
  zeros->SetStreamData(data);
  EXPECT_EQ(zeros->GetRawStreamLength(), 4u);
  EXPECT_EQ(read(zeros->GetRawStream(true)), "data");
  EXPECT_EQ(GetMessage([&] { zeros->GetDoc()->GetTrailer()->GetRawStream(false); }),
            "GetRawStream() can't be invoked on Obj of this type.");

  const Ref<Filters::MemoryFilter> text = Filters::MemoryFilter::New(0, false);
  const Ref<Filters::FilterWriter> writer = Filters::FilterWriter::New(text);
  const Ref<Obj> page = GetPage(2);
  page->Write(writer);
  page->FindObj("MediaBox")->Write(writer);
  page->Write(nullptr);
  text->SetAsInputFilter();
  EXPECT_EQ(read(text), "4 0 R[0 0 300 100]");
}

TEST_F(ObjectsHostile, IteratorsOutliveTheirEntries) {
  const Ref<Obj> dict = GetPage(1)->PutDict("Dict");
  EXPECT_FALSE(dict->DictBegin()->HasNext());
  for (const char* const key : {"B", "D", "A", "C"}) dict->PutNumber(key, 1);
  const Ref<DictIterator> entry = dict->DictBegin(), copy = dict->DictBegin();
  EXPECT_TRUE(entry->Equals(copy));
  EXPECT_FALSE(entry->Equals(dict));
  entry->Next();
  EXPECT_FALSE(entry->Equals(copy));
  copy->Assign(entry);
  EXPECT_TRUE(entry->Equals(copy));

  const Ref<Obj> key = entry->Key(), value = entry->Value();
  EXPECT_EQ(GetFailure([&] { key->SetName("Z"); }), E_INVALIDARG);
  dict->Erase(entry);
  for (const auto& call : std::initializer_list<std::function<void()>>{
           [&] { key->GetName(); }, [&] { value->GetNumber(); }, [&] { copy->Value(); }})
    EXPECT_EQ(GetFailure(call), RO_E_CLOSED);
  EXPECT_FALSE(dict->Rename("A", "D"));
  EXPECT_TRUE(dict->Rename("D", "E"));
  std::string rest;
  for (copy->Next(); copy->HasNext(); copy->Next()) rest += copy->Key()->GetName().ToUtf8();
  EXPECT_EQ(rest, "CE");
  EXPECT_NE(GetFailure([&] { copy->Value(); }), S_OK);
  EXPECT_EQ(GetFailure([&] { GetPage(2)->Erase(dict->DictBegin()); }), E_INVALIDARG);
}

TEST_F(Objects, RefuseWhatOtherKindsDo) {
  const Ref<Obj> page = GetPage(1), number = page->PutNumber("A", 1);
  const struct {
    const char* operation;
    std::function<void()> call;
  } cases[] = {
      {"DictEnd", [&] { number->DictBegin(); }},     {"DictEnd", [&] { number->Find("é"); }},
      {"FindObj", [&] { number->FindObj("A"); }},    {"Put", [&] { number->PutText("é", "A"); }},
      {"Erase", [&] { number->Erase("é"); }},        {"Erase", [&] { number->Erase(page->DictBegin()); }},
      {"Insert", [&] { page->InsertNull(0); }},      {"PushBack", [&] { page->PushBackRect(0, 0, 1, 1); }},
      {"EraseAt", [&] { page->EraseAt(0); }},        {"GetBuffer", [&] { number->GetBuffer(); }},
      {"SetString", [&] { number->SetString("A"); }}};
  for (const auto& c : cases)
    EXPECT_EQ(GetMessage(c.call), std::string(c.operation) + "() can't be invoked on Obj of this type.");
  EXPECT_EQ(GetMessage([&] { page->Get("Missing"); }),
            "The dictionary does not contain required key: Missing");
}

}  // namespace
}  // namespace folivex
