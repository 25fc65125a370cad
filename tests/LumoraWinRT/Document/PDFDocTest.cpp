/*
 * Checks what a PDFDoc does with its pages, catalog entries, document information, viewer
 * preferences and page labels. The tests build a small document, change it through the wrapper
 * classes and compare either the live document or one that was saved to memory and parsed again,
 * so that a value kept in a wrapper alone would be noticed. Pages are told apart by their widths,
 * which MakePages sets and ListWidths prints in page order. Calls that have to be refused go
 * through GetFailure, whose result is compared with an HRESULT.
 */
#include <folivex/Filters/Filters.h>
#include <folivex/PDF/Action.h>
#include <folivex/PDF/Annot.h>
#include <folivex/PDF/Date.h>
#include <folivex/PDF/Destination.h>
#include <folivex/PDF/OCG/Group.h>
#include <folivex/PDF/PDFDoc.h>
#include <folivex/PDF/PDFDocInfo.h>
#include <folivex/PDF/PDFDocViewPrefs.h>
#include <folivex/PDF/PageLabel.h>
#include <folivex/PDF/PageSet.h>
#include <folivex/PDF/Rect.h>
#include <folivex/SDF/Obj.h>
#include <folivex/SDF/SDFDoc.h>

#include "LumoraWinRT/LibraryTest.h"

namespace folivex::PDF {
namespace {

using PDFDocHostile = LibraryTest;
using PDFDocInfoTest = LibraryTest;
using PDFDocTest = LibraryTest;
using PDFDocViewPrefsTest = LibraryTest;
using PageLabelTest = LibraryTest;

// Waits for the save and parses its bytes as a new document, so the result shows what was written
// and not what doc still holds in memory.
Ref<PDFDoc> SaveAndReopen(const Ref<PDFDoc>& doc) { return PDFDoc::New(doc->SaveToBufferAsync(0)->Get()); }

// Pages of these widths.
Ref<PDFDoc> MakePages(std::initializer_list<int> widths) {
  const Ref<PDFDoc> doc = PDFDoc::New();
  // PageCreate alone gives a page no place in the document; PagePushBack does that, so the order
  // of the widths becomes the page order.
  for (const int width : widths) doc->PagePushBack(doc->PageCreate(Rect::New(0, 0, width, 10)));
  return doc;
}
// Each width is cut to a whole number and followed by a blank. Widths 1 and 2 give "1 2 ", and
// expected texts need that last blank too.
std::string ListWidths(const Ref<PDFDoc>& doc) {
  std::string text;
  for (auto position = doc->GetPageIterator(); position->HasNext(); position->Next())
    text += std::to_string(static_cast<int>(position->Current()->GetPageWidth())) + " ";
  return text;
}

// Page numbers start at 1, and a place past the end means append. The widths go from 1 2 3 to 612
// 1 2 3, to 612 1 9 2 3 and to 612 1 9 2 3 11; removing page 2 then takes out the 1. A page
// created without a rectangle is 612 wide.
TEST_F(PDFDocTest, ChangesItsPages) {
  const Ref<PDFDoc> doc = MakePages({1, 2, 3}), source = MakePages({11, 12, 13, 14});
  doc->PagePushFront(doc->PageCreate());
  doc->PageInsert(doc->GetPageIterator(3), doc->PageCreate(Rect::New(0, 0, 9, 9)));
  doc->PageInsert(doc->GetPageIterator(9), source->GetPage(1));
  doc->PageRemove(doc->GetPageIterator(2));
  EXPECT_EQ(ListWidths(doc), "612 9 2 3 11 ");
  // Source pages 2 to 3, with widths 12 and 13, go in before page 2. Place 99 is past the end, so
  // 14 is appended. The range from 3 to 2 is empty and inserts nothing instead of failing.
  doc->InsertPages(2, source, 2, 3, InsertFlag::e_none);
  doc->InsertPages(99, source, PageSet::New(4), InsertFlag::e_insert_bookmark);
  doc->InsertPages(1, source, 3, 2, InsertFlag::e_none);
  EXPECT_EQ(ListWidths(doc), "612 12 13 9 2 3 11 14 ");
  // A move takes pages out of the source and shifts its numbers. Once 11 has left, page 3 of 12 13
  // 14 is the one with width 14.
  doc->MovePages(1, source, 1, 1, InsertFlag::e_none);
  doc->MovePages(1, source, PageSet::New(3), InsertFlag::e_none);
  EXPECT_EQ(ListWidths(doc), "14 11 612 12 13 9 2 3 11 14 ");
  EXPECT_EQ(ListWidths(source), "12 13 ");

  const std::vector<Ref<Page>> pages = {source->GetPage(2), source->GetPage(1)};
  // The copies come back in the order asked for, 13 before 12. They are not in the page tree yet,
  // so their index is 0 and the page count stays at 10.
  const std::vector<Ref<Page>> copies = doc->ImportPages(pages);
  ASSERT_EQ(copies.size(), 2U);
  EXPECT_EQ(copies[0]->GetPageWidth(), 13);
  EXPECT_EQ(copies[0]->GetIndex(), 0);
  EXPECT_EQ(doc->GetPageCount(), 10U);
  EXPECT_TRUE(doc->ImportPages({}).empty());
  doc->GenerateThumbnails(8);
  EXPECT_TRUE(doc->GetPage(1)->GetSDFObj()->FindObj("Thumb")->IsStream());
}

// Every case works on the same two documents, so a refused call must leave both unchanged or the
// cases after it would start from wrong pages. In a document of two pages, iterator 3 stands at
// the end, where there is nothing to remove. Moving pages 1 to 2 is refused although both exist,
// since the source would be left with no page.
TEST_F(PDFDocHostile, RefusesPagesThatAreNotThere) {
  const Ref<PDFDoc> doc = MakePages({1, 2}), source = MakePages({11, 12});
  const struct {
    const char* name;
    std::function<void()> call;
  } cases[] = {
      {"removed at the end", [&] { doc->PageRemove(doc->GetPageIterator(3)); }},
      {"a huge range", [&] { doc->InsertPages(1, source, 1, 0xFFFFFFFF, InsertFlag::e_none); }},
      {"a huge range moved", [&] { doc->MovePages(1, source, 1, 0xFFFFFFFF, InsertFlag::e_none); }},
      {"all pages", [&] { doc->MovePages(1, source, 1, 2, InsertFlag::e_none); }},
      {"a place in another document",
       [&] { doc->PageInsert(source->GetPageIterator(1), doc->PageCreate()); }},
      {"no page", [&] { doc->PagePushBack(nullptr); }},
  };
  for (const auto& c : cases) {
    EXPECT_NE(GetFailure(c.call), S_OK) << c.name;
    EXPECT_EQ(ListWidths(doc), "1 2 ") << c.name;
    EXPECT_EQ(ListWidths(source), "11 12 ") << c.name;
  }
}

TEST_F(PDFDocTest, TellsWhatItHas) {
  Ref<PDFDoc> doc = PDFDoc::New(GetTwoPages());
  EXPECT_FALSE(doc->IsLinearized() || doc->IsTagged() || doc->HasSignatures() || doc->HasOC());
  EXPECT_EQ(doc->GetOCGs(), nullptr);
  EXPECT_EQ(doc->GetOCGConfig(), nullptr);
  EXPECT_TRUE(doc->GetTrailer()->FindObj("Root")->IsEqual(doc->GetRoot()));
  EXPECT_EQ(doc->GetPages()->FindObj("Count")->GetNumber(), 2);
  // The answers about tags and optional content come from catalog entries, so writing these by
  // hand is enough to change them.
  doc->GetRoot()->PutDict("MarkInfo")->PutBool("Marked", true);
  doc->GetRoot()->PutDict("OCProperties")->PutArray("OCGs")->PushBack(doc->CreateIndirectDict());
  doc->GetRoot()->FindObj("OCProperties")->PutDict("D");
  // Saving with flag 16 is what makes IsLinearized true for the reopened document.
  doc = PDFDoc::New(doc->SaveToBufferAsync(16)->Get());
  EXPECT_TRUE(doc->IsLinearized() && doc->IsTagged() && doc->HasOC());
  EXPECT_EQ(doc->GetOCGs()->Size(), 1U);
  EXPECT_TRUE(doc->GetOCGConfig()->GetSDFObj()->IsDict());
  // The getters look their entries up at each call and give null once these are gone. Pages has to
  // be erased first, because reaching it needs the Root that is erased next.
  doc->GetRoot()->Erase("Pages");
  EXPECT_EQ(doc->GetPages(), nullptr);
  doc->GetTrailer()->Erase("Root");
  EXPECT_EQ(doc->GetRoot(), nullptr);
}

TEST_F(PDFDocTest, MarksHighlights) {
  const Ref<PDFDoc> doc = PDFDoc::New(GetTwoPages());
  const Ref<Page> page = doc->GetPage(1);
  // The key F must match the font name that the content selects with /F. Courier is a standard PDF
  // font, so the dictionary can do without widths and a font file.
  const Ref<SDF::Obj> font = page->GetSDFObj()->PutDict("Resources")->PutDict("Font")->PutDict("F");
  font->PutName("Subtype", "Type1");
  font->PutName("BaseFont", "Courier");
  // The text starts at x 20 in size 10. A Courier glyph is 600/1000 of the size wide, here 6
  // units, so the character at position 1 starts at 20 + 6 = 26, where the highlight is expected.
  // It covers two characters, and pg=0 is the first page.
  const std::string_view content = "BT /F 10 Tf 20 50 Td (word) Tj ET";
  const std::span bytes(reinterpret_cast<const std::uint8_t*>(content.data()), content.size());
  page->GetSDFObj()->Put("Contents", doc->CreateIndirectStream(bytes));
  // The text of such a file does too.
  doc->AddHighlights("<Highlight><loc pg=0 pos=1 len=2></Highlight>");
  ASSERT_EQ(page->GetNumAnnots(), 1);
  EXPECT_EQ(page->GetAnnot(0)->GetType(), AnnotType::e_Highlight);
  EXPECT_NEAR(page->GetAnnot(0)->GetRect()->GetX1(), 26, 1);
  EXPECT_NE(GetFailure([&] { doc->AddHighlights("/no/such/file"); }), S_OK);
}

TEST_F(PDFDocTest, MakesObjects) {
  const Ref<PDFDoc> doc = PDFDoc::New(GetTwoPages());
  const std::uint8_t bytes[] = {'a', 'b'};
  // The last check pours this reader into another stream. Reading from it earlier would leave
  // fewer than the 2 bytes expected there.
  const Ref<Filters::FilterReader> reader =
      Filters::FilterReader::New(doc->CreateIndirectStream(bytes)->GetDecodedStream());
  EXPECT_EQ(doc->CreateIndirectName("a")->GetName(), "a");
  EXPECT_TRUE(doc->CreateIndirectArray()->IsArray());
  EXPECT_TRUE(doc->CreateIndirectBool(true)->GetBool());
  EXPECT_TRUE(doc->CreateIndirectDict()->IsDict());
  EXPECT_TRUE(doc->CreateIndirectNull()->IsNull());
  EXPECT_EQ(doc->CreateIndirectNumber(3)->GetNumber(), 3);
  EXPECT_EQ(doc->CreateIndirectString("\u20AC")->GetAsPDFText(), "\u20AC");
  EXPECT_EQ(doc->CreateIndirectString(bytes)->Size(), 2U);
  EXPECT_EQ(doc->CreateIndirectStream(reader)->GetRawStreamLength(), 2U);
}

TEST_F(PDFDocTest, KeepsItsOpenAction) {
  Ref<PDFDoc> doc = PDFDoc::New(GetTwoPages());
  // A missing open action comes back as an invalid Action and not as a null reference.
  EXPECT_FALSE(doc->GetOpenAction()->IsValid());
  doc->SetOpenAction(Action::CreateJavaScript(doc->GetSDFDoc(), "f()"));
  EXPECT_EQ(SaveAndReopen(doc)->GetOpenAction()->GetType(), ActionType::e_JavaScript);
  // Many documents have it right there.
  doc->GetRoot()->PutDict("OpenAction")->PutName("S", "Named");
  // This action lives in the catalog entry that the next call overwrites with it. Its dictionary
  // has to survive that, or action could not be read afterwards.
  const Ref<Action> action = doc->GetOpenAction();
  doc->SetOpenAction(action);
  EXPECT_EQ(action->GetType(), ActionType::e_Named);
  const Ref<SDF::Obj> other = doc->CreateIndirectDict();
  other->Put("A", action->GetSDFObj());
  doc->SetOpenAction(Action::New(other->FindObj("A")));
  EXPECT_EQ(doc->GetOpenAction()->GetType(), ActionType::e_Named);
  // An object of one document cannot be referred to from another, so an action made elsewhere is
  // refused.
  EXPECT_NE(GetFailure([&] { doc->SetOpenAction(Action::CreateResetForm(SDF::SDFDoc::New())); }), S_OK);
}

TEST_F(PDFDocInfoTest, KeepsWhatIsSet) {
  // Reopening gives a document without pending changes. The IsModified check below needs that to
  // show that reading absent information changes nothing.
  const Ref<PDFDoc> doc = SaveAndReopen(PDFDoc::New(GetTwoPages()));
  Ref<PDFDocInfo> info = doc->GetDocInfo();
  EXPECT_EQ(info->GetTitle(), "");
  EXPECT_EQ(info->GetTitleObj(), nullptr);
  EXPECT_EQ(info->GetCreationDate()->GetYear(), 0);
  EXPECT_FALSE(doc->IsModified());
  // Member pointers let one loop compare the setter, the text getter and the object getter with
  // the key used in the file.
  const struct {
    const char* key;
    void (PDFDocInfo::*set)(const String&);
    String (PDFDocInfo::*get)();
    Ref<SDF::Obj> (PDFDocInfo::*get_obj)();
  } texts[] = {
      {"Title", &PDFDocInfo::SetTitle, &PDFDocInfo::GetTitle, &PDFDocInfo::GetTitleObj},
      {"Author", &PDFDocInfo::SetAuthor, &PDFDocInfo::GetAuthor, &PDFDocInfo::GetAuthorObj},
      {"Subject", &PDFDocInfo::SetSubject, &PDFDocInfo::GetSubject, &PDFDocInfo::GetSubjectObj},
      {"Keywords", &PDFDocInfo::SetKeywords, &PDFDocInfo::GetKeywords, &PDFDocInfo::GetKeywordsObj},
      {"Creator", &PDFDocInfo::SetCreator, &PDFDocInfo::GetCreator, &PDFDocInfo::GetCreatorObj},
      {"Producer", &PDFDocInfo::SetProducer, &PDFDocInfo::GetProducer, &PDFDocInfo::GetProducerObj},
  };
  // Each value begins with its own key, so a setter that writes to the wrong entry is caught. The
  // euro sign covers text beyond ASCII.
  for (const auto& text : texts) ((*info).*text.set)(std::string(text.key) + " \u20AC");
  // One string for both.
  const Ref<SDF::Obj> shared = doc->CreateIndirectString("D:20200102030405Z");
  const Ref<SDF::Obj> dict = info->GetSDFObj()->FindObj("Info");
  dict->Put("CreationDate", shared);
  dict->Put("ModDate", shared);
  // Both dates refer to one string object. Changing that string in place would move the creation
  // date to 2021 as well, so the new date needs an object of its own.
  info->SetModDate(Date::New(2021, 2, 3, 4, 5, 6));
  EXPECT_EQ(info->GetCreationDate()->GetYear(), 2020);

  // The reopened PDFDoc is a temporary, so info has to stay usable after that reference is gone.
  info = SaveAndReopen(doc)->GetDocInfo();
  for (const auto& text : texts) {
    const std::string value = std::string(text.key) + " \u20AC";
    EXPECT_EQ(((*info).*text.get)(), value);
    EXPECT_EQ(((*info).*text.get_obj)()->GetAsPDFText(), value);
    EXPECT_EQ(info->GetSDFObj()->FindObj("Info")->FindObj(text.key)->GetAsPDFText(), value);
  }
  EXPECT_EQ(info->GetModDate()->GetSecond(), 6);
  info->SetCreationDate(info->GetModDate());
  EXPECT_EQ(info->GetCreationDate()->GetYear(), 2021);
}

TEST_F(PDFDocViewPrefsTest, KeepsWhatIsSet) {
  Ref<PDFDoc> doc = PDFDoc::New(GetTwoPages());
  Ref<PDFDocViewPrefs> prefs = doc->GetViewPrefs();
  // With nothing stored the getters answer with defaults, and the null object shows that asking
  // does not create a dictionary.
  EXPECT_TRUE(prefs->GetDirection());
  EXPECT_FALSE(prefs->GetPref(ViewerPref::e_FitWindow));
  EXPECT_EQ(prefs->GetViewArea(), PageBox::e_crop);
  EXPECT_EQ(prefs->GetSDFObj(), nullptr);
  // A destination over a null object is not valid, and setting it must not leave an open action
  // behind.
  prefs->SetInitialPage(Destination::New(doc->CreateIndirectNull()));
  EXPECT_FALSE(doc->GetOpenAction()->IsValid());
  // The initial page is kept as the open action of the document, which is why it is read back from
  // there below.
  prefs->SetInitialPage(Destination::CreateFit(doc->GetPage(2)));
  prefs->SetPageMode(PageMode::e_UseAttachments);
  prefs->SetLayoutMode(PageLayout::e_TwoPageLeft);
  prefs->SetPref(ViewerPref::e_HideToolbar, false);
  prefs->SetPref(ViewerPref::e_DisplayDocTitle, true);
  prefs->SetDirection(false);
  // The four boxes get different values so that swapped entries show up. The cast value 7 reads
  // back as e_art.
  prefs->SetViewArea(PageBox::e_media);
  prefs->SetViewClip(PageBox::e_bleed);
  prefs->SetPrintArea(PageBox::e_trim);
  prefs->SetPrintClip(static_cast<PageBox>(7));

  doc = SaveAndReopen(doc);
  prefs = doc->GetViewPrefs();
  EXPECT_EQ(doc->GetOpenAction()->GetDest()->GetPage()->GetIndex(), 2);
  EXPECT_EQ(prefs->GetPageMode(), PageMode::e_UseAttachments);
  EXPECT_EQ(prefs->GetLayoutMode(), PageLayout::e_TwoPageLeft);
  EXPECT_FALSE(prefs->GetPref(ViewerPref::e_HideToolbar));
  EXPECT_TRUE(prefs->GetPref(ViewerPref::e_DisplayDocTitle));
  EXPECT_FALSE(prefs->GetDirection());
  EXPECT_EQ(prefs->GetViewArea(), PageBox::e_media);
  EXPECT_EQ(prefs->GetViewClip(), PageBox::e_bleed);
  EXPECT_EQ(prefs->GetPrintArea(), PageBox::e_trim);
  EXPECT_EQ(prefs->GetPrintClip(), PageBox::e_art);
  EXPECT_EQ(prefs->GetSDFObj()->FindObj("Direction")->GetName(), "R2L");
  for (const int pref : {-1, 6}) {
    EXPECT_EQ(GetFailure([&] { prefs->GetPref(static_cast<ViewerPref>(pref)); }), E_INVALIDARG);
    EXPECT_EQ(GetFailure([&] { prefs->SetPref(static_cast<ViewerPref>(pref), true); }), E_INVALIDARG);
  }
}

TEST_F(PageLabelTest, NumbersPages) {
  Ref<PDFDoc> doc = MakePages({1, 2, 3, 4});
  // There is no page 0, so this label is invalid. Its getters answer with -1 or an empty text, and
  // the setters below must return without failing.
  const Ref<PageLabel> none = doc->GetPageLabel(0);
  EXPECT_FALSE(none->IsValid());
  EXPECT_EQ(none->GetFirstPageNum(), -1);
  EXPECT_EQ(none->GetLastPageNum(), -1);
  EXPECT_EQ(none->GetLabelTitle(1), "");
  none->SetStart(7);
  none->SetPrefix("x");
  none->SetStyle(PageLabelStyle::e_decimal);

  const Ref<SDF::SDFDoc> objects = doc->GetSDFDoc();
  doc->SetPageLabel(1, PageLabel::Create(objects, PageLabelStyle::e_roman_lowercase));
  // Page 3 starts at number 26, which is Z, so page 4 gets 27, written AA. The roman range before
  // it ends at page 2 because this one begins at page 3.
  doc->SetPageLabel(3, PageLabel::Create(objects, PageLabelStyle::e_alphabetic_uppercase, "\u20AC-", 26));
  doc = SaveAndReopen(doc);
  EXPECT_EQ(doc->GetPageLabel(2)->GetLabelTitle(2), "ii");
  EXPECT_EQ(doc->GetPageLabel(2)->GetLastPageNum(), 2);
  const Ref<PageLabel> label = doc->GetPageLabel(4);
  EXPECT_EQ(label->GetLabelTitle(4), "\u20AC-AA");
  EXPECT_EQ(label->GetStyle(), PageLabelStyle::e_alphabetic_uppercase);
  EXPECT_EQ(label->GetPrefix(), "\u20AC-");
  EXPECT_EQ(label->GetStart(), 26);
  EXPECT_EQ(label->GetFirstPageNum(), 3);
  EXPECT_EQ(label->GetLastPageNum(), 4);
  // The end of the last range is worked out at each call, so a label fetched earlier sees it move
  // from 4 to 5.
  doc->PagePushBack(doc->PageCreate());
  EXPECT_EQ(label->GetLastPageNum(), 5);
  // These values equal the defaults, so their keys are erased and the dictionary ends up empty.
  label->SetStyle(PageLabelStyle::e_none);
  label->SetPrefix("");
  label->SetStart(1);
  EXPECT_EQ(label->GetSDFObj()->Size(), 0U);
  // The bare dictionary does not say which pages it covers, so the end is unknown.
  EXPECT_EQ(PageLabel::New(label->GetSDFObj())->GetLastPageNum(), -1);
  // Page 5 belongs to the range that starts at page 3, and that whole range goes. Page 4 falls
  // back to the roman range from page 1 and becomes iv.
  doc->RemovePageLabel(5);
  EXPECT_EQ(doc->GetPageLabel(4)->GetLabelTitle(4), "iv");
}

}  // namespace
}  // namespace folivex::PDF
