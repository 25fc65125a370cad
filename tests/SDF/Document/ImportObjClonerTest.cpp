/*
 * Copies objects from one document into another with ImportObj and ImportObjs, then checks which
 * references came along, were shared or were dropped. The source holds the awkward cases: pages
 * and their parent refer to each other, a font refers to itself, one reference leads nowhere, and
 * a stream has its filter in another object. List writes out the objects in use, and the tests of
 * refusals compare it before and after to show that the target did not change.
 */
#include "SDF/Document/ImportObjCloner.h"

#include <functional>

#include <gtest/gtest.h>

#include "Common/Exception.h"
#include "Filters/FilterReader.h"
#include "SDF/Dict.h"
#include "SDF/DocImpl.h"
#include "SDF/PDFFile.h"
#include "SDF/WriteText.h"

namespace flx::SDF {
namespace {

std::string ReadAll(const Obj& stream) {
  std::vector<std::uint8_t> bytes;
  // The temporary stream lives until the end of the whole statement, so it outlasts the reading.
  Filters::FilterReader(*stream.GetDecodedStream()).ReadAll(bytes);
  return {bytes.begin(), bytes.end()};
}

std::string Refusal(const std::function<void()>& call) {
  try {
    call();
  } catch (const Common::Exception& e) {
    // Condition and message together tell apart checks that share a message, such as the two for
    // null in a list.
    return e.GetCondition() + ": " + e.GetMessage();
  }
  return "";
}

// GoogleTest constructs a new fixture for each test, so both documents start out untouched.
class ImportObj : public testing::Test {
protected:
  static std::string MakeFile() {
    // Object 7 does not exist, so /Gone leads nowhere. Objects 2, 3 and 4 form cycles through
    // /Parent and /Kids, and object 5 refers to itself.
    return PDFFile()
        .Add(1, "<< /Type /Catalog /Pages 2 0 R >>")
        .Add(2, "<< /Kids [3 0 R 4 0 R] /Count 2 >>")
        .Add(3, "<< /Parent 2 0 R /Font 5 0 R /Contents 6 0 R /Gone 7 0 R /Box [0 0 (a) [1 5 0 R]] >>")
        .Add(4, "<< /Parent 2 0 R /Font 5 0 R >>")
        .Add(5, "<< /Type /Font /Me 5 0 R >>")
        .AddStream(6, "/Filter 8 0 R /Font 5 0 R", "48692E>")
        .Add(8, "/ASCIIHexDecode")
        .AddXRef()
        .Text();
  }
  // The objects in use, by number.
  static std::string List(const SDFDoc& doc) {
    std::string text;
    const XRefTable& xref = doc.GetImpl().GetXRefTable();
    // Starts at 1 because entry 0 is the head of the free list.
    for (std::size_t i = 1; i < xref.Size(); ++i) {
      const Indirect* const entry = xref.Find(i);
      if (!entry || entry->IsFree()) continue;
      // A stream appears just as its number and the word "stream"; its contents are not compared.
      text += std::to_string(i) + (entry->IsStream() ? "stream" : WriteText(*entry->Resolve())) + "\n";
    }
    return text;
  }

  SDFDoc source{AsBytes(MakeFile()), false};
  SDFDoc target;
};

TEST_F(ImportObj, DeepCopiesFollowAllReferences) {
  const Obj* const page = target.ImportObj(source.GetObj(3), true);
  EXPECT_EQ(page->GetDoc(), &target);
  EXPECT_TRUE(page->IsIndirect());
  const Obj* const kids = page->FindObj("Parent")->FindObj("Kids");
  ASSERT_EQ(kids->Size(), 2u);
  // The way through the parent must come back to the same copy. A second copy of the page would
  // mean that the cycle was not recognized.
  EXPECT_EQ(kids->GetAt(0), page);
  const Obj* const font = page->FindObj("Font");
  EXPECT_EQ(kids->GetAt(1)->FindObj("Font"), font);
  EXPECT_EQ(font->FindObj("Me"), font);
  EXPECT_EQ(page->FindObj("Gone"), nullptr);
  const Obj* const contents = page->FindObj("Contents");
  EXPECT_EQ(ReadAll(*contents), "Hi.");
  // The data are copied as they are encoded: "48692E>" has 7 characters, while the decoded text
  // has 3.
  EXPECT_EQ(contents->FindObj("Length")->GetNumber(), 7);
  EXPECT_EQ(contents->FindObj("Font"), font);
  // The number that the font gets in the target is not fixed, so the expected text takes the
  // reference from the font itself.
  EXPECT_EQ(WriteText(*page->FindObj("Box")), "[0 0 (a) [1 " + WriteText(*font) + "]]");
}

TEST_F(ImportObj, ShallowCopiesHaveNoReferences) {
  const struct {
    const Obj* obj;
    const char* text;
  } cases[] = {
      {source.GetObj(3), "<</Box[0 0 (a) [1 null]]/Contents null/Font null/Gone null/Parent null>>"},
      {source.GetObj(3)->FindObj("Box")->GetAt(3), "[1 null]"},
      {source.GetObj(8), "/ASCIIHexDecode"},
  };
  // References turn into null, even inside nested arrays, while direct values such as [0 0 (a)]
  // are kept.
  for (const auto& c : cases) EXPECT_EQ(WriteText(*target.ImportObj(c.obj, false)->GetDirect()), c.text);

  const Obj* const stream = target.ImportObj(source.GetObj(6)->GetDirect(), false);
  // /Filter is a reference in the source, yet the shallow copy must still be decodable.
  EXPECT_EQ(ReadAll(*stream), "Hi.");
  EXPECT_EQ(stream->FindObj("Font"), nullptr);
  const Name loose("Loose");
  // A single object may belong to no document at all. ImportObjs, in contrast, refuses such an
  // object, see FailuresHarmNothing.
  EXPECT_STREQ(target.ImportObj(&loose, true)->GetName(), "Loose");
}

TEST_F(ImportObj, ListsShareWhatTheirMembersReferTo) {
  Obj* const page1 = source.GetObj(3);
  Obj* const page2 = source.GetObj(4);
  Obj* const pages = source.GetObj(2);
  // Maps the dictionary of a page to the objects that are to be skipped for it, here the parent.
  // Otherwise the page would bring the whole tree along.
  const std::map<Obj*, std::set<Obj*>> parents = {{page1->GetDirect(), {pages}},
                                                  {page2->GetDirect(), {pages}}};
  const auto copies = target.ImportObjs({page1, page2, source.GetObj(5), source.GetObj(8)}, &parents);
  ASSERT_EQ(copies.size(), 4u);
  const std::vector<Obj*> copy(copies.begin(), copies.end());
  // The font is in the list as well, so both pages must refer to its listed copy and not to one
  // made on the way. The copies come back in the order of the list.
  EXPECT_EQ(copy[0]->FindObj("Font"), copy[2]);
  EXPECT_EQ(copy[1]->FindObj("Font"), copy[2]);
  EXPECT_EQ(copy[1]->Size(), 1u) << "without /Parent";
  EXPECT_STREQ(copy[3]->GetName(), "ASCIIHexDecode");
}

TEST_F(ImportObj, SetsSkipObjectsEverywhere) {
  std::set<Obj*> skipped = {source.GetObj(5), source.GetObj(2)};
  const Obj* page = target.ImportObjs({source.GetObj(3)}, &skipped).front();
  // A skipped reference vanishes from an array, where a shallow copy would leave null.
  EXPECT_EQ(WriteText(*page->FindObj("Box")), "[0 0 (a) [1]]");
  // Of the five entries, /Parent and /Font are dropped. /Gone still counts although its object is
  // missing.
  EXPECT_EQ(page->Size(), 3u);

  // An object that is in the target already stays in place.
  skipped.erase(source.GetObj(2));
  page = source.ImportObjs({source.GetObj(4)}, &skipped).front();
  // Within one document, the skipped font is referred to in place, while /Parent, no longer in the
  // set, leads to a new copy.
  EXPECT_EQ(page->FindObj("Font"), source.GetObj(5));
  EXPECT_NE(page->FindObj("Parent"), source.GetObj(2));

  // The whole object is skipped, not the reference: nothing may be left half made.
  skipped = {source.GetObj(5)->GetDirect()};
  page = target.ImportObjs({source.GetObj(4)}, &skipped).front();
  EXPECT_EQ(page->FindObj("Font"), nullptr);
}

TEST_F(ImportObj, FailuresHarmNothing) {
  const std::string before = List(target);
  Obj* const page = source.GetObj(3);
  Obj* const font = source.GetObj(5);
  const std::set<Obj*> skipped = {font};
  // A typed null pointer selects the overload that takes a set; a bare nullptr would fit the one
  // with a map just as well.
  const std::set<Obj*>* const nothing = nullptr;
  const struct {
    std::function<void()> import;
    const char* refusal;
  } cases[] = {
      {[&] { target.ImportObj(nullptr, true); }, "obj != NULL: A NULL pointer can't be imported"},
      {[&] {
         target.ImportObjs({page, nullptr}, nothing);
       },
       "obj_list.back() != NULL: A NULL pointer encountered in the object import list"},
      {[&] {
         target.ImportObjs({page, nullptr, page}, nothing);
       },
       "*itr != NULL: A NULL pointer encountered in the object import list"},
      {[&] { target.ImportObjs({std::make_unique<Dict>().get()}, nothing); },
       "src_doc != NULL: An import object does not belong to a document"},
      {[&] {
         target.ImportObjs({page, target.GetTrailer(), page}, nothing);
       },
       "src_doc == (*itr)->GetDoc(): All import objects must belong to the same source document"},
      {[&] {
         target.ImportObjs({page, font}, &skipped);
       },
       "copy_root_obj: Obj is in both Import list and Skip list - cannot proceed."},
  };
  // In several cases a valid page comes before the bad entry, so a copy begun too early would show
  // up in the list.
  for (const auto& c : cases) {
    EXPECT_EQ(Refusal(c.import), c.refusal);
    EXPECT_EQ(List(target), before) << c.refusal;
  }
  EXPECT_TRUE(target.ImportObjs({}, nothing).empty());
}

// Without its password a document has nothing but ciphertext to give.
TEST_F(ImportObj, RefusesLockedDocuments) {
  // No handler is ever set up for this document, so it stays locked.
  const SDFDoc locked(PDFFile()
                          .Add(1, "<< /Type /Catalog /Title (secret) >>")
                          .AddXRef("/Root 1 0 R /Encrypt << /Filter /Other >>")
                          .Bytes(),
                      false);
  const std::string before = List(target);
  const std::set<Obj*>* const nothing = nullptr;
  for (const bool deep : {false, true})
    EXPECT_NE(
        Refusal([&] { target.ImportObj(locked.GetRoot(), deep); }).find("Document authorization failed."),
        std::string::npos);
  // Here it matters only that the call is refused, not with which words.
  EXPECT_NE(Refusal([&] { target.ImportObjs({locked.GetRoot()}, nothing); }), "");
  EXPECT_EQ(List(target), before);
}

}  // namespace
}  // namespace flx::SDF
