/*
 * Checks how a document points to places and files: destinations, actions, file specifications and
 * bookmarks. Destinations need a page, actions carry a destination, a file or a text, and
 * bookmarks carry a title and an action. The tests compare what the classes report with the PDF
 * objects behind them, and some save the document and open it again to see what was really
 * written. Handles to missing things are objects whose IsValid is false, and many calls on them
 * must fail.
 */
#include <filesystem>
#include <fstream>

#include <folivex/Common/Boxes.h>
#include <folivex/Filters/Filters.h>
#include <folivex/PDF/Action.h>
#include <folivex/PDF/Bookmark.h>
#include <folivex/PDF/Destination.h>
#include <folivex/PDF/FileSpec.h>
#include <folivex/PDF/PDFDoc.h>
#include <folivex/PDF/Page.h>
#include <folivex/SDF/Obj.h>
#include <folivex/SDF/SDFDoc.h>
#include <folivex/SDF/Trees.h>

#include "LumoraWinRT/LibraryTest.h"

namespace folivex::PDF {
namespace {

using ActionTest = LibraryTest;
using BookmarkTest = LibraryTest;
using DestinationTest = LibraryTest;
using FileSpecTest = LibraryTest;

// Returns a new document read from the saved bytes. Handles obtained before belong to the old
// document, so callers must fetch theirs again.
Ref<PDFDoc> SaveAndOpen(const Ref<PDFDoc>& doc) { return PDFDoc::New(doc->SaveToBufferAsync(0)->Get()); }

// An explicit destination is an array of page, fit name and numbers, so the numbers start at index
// 2. Each is cut to an integer and followed by a space: 10, 700 and 0 become "10 700 0 ".
std::string ListNumbers(const Ref<SDF::Obj>& dest) {
  std::string text;
  for (std::uint32_t i = 2; i < dest->Size(); ++i)
    text += std::to_string(static_cast<int>(dest->GetAt(static_cast<std::int32_t>(i))->GetNumber())) + " ";
  return text;
}

TEST_F(DestinationTest, HasWhatItWasMadeFrom) {
  const Ref<PDFDoc> doc = PDFDoc::New(GetTwoPages());
  const Ref<Page> page = doc->GetPage(2);
  const struct {
    Ref<Destination> dest;
    DestinationFitType type;
    const char* numbers;
  } cases[] = {
      {Destination::CreateXYZ(page, 10, 700, 0), DestinationFitType::e_XYZ, "10 700 0 "},
      {Destination::CreateFit(page), DestinationFitType::e_Fit, ""},
      {Destination::CreateFitH(page, 5), DestinationFitType::e_FitH, "5 "},
      {Destination::CreateFitV(page, 6), DestinationFitType::e_FitV, "6 "},
      {Destination::CreateFitR(page, 1, 2, 3, 4), DestinationFitType::e_FitR, "1 2 3 4 "},
      {Destination::CreateFitB(page), DestinationFitType::e_FitB, ""},
      {Destination::CreateFitBH(page, 7), DestinationFitType::e_FitBH, "7 "},
      {Destination::CreateFitBV(page, 8), DestinationFitType::e_FitBV, "8 "},
  };
  for (const auto& c : cases) {
    EXPECT_TRUE(c.dest->IsValid());
    EXPECT_EQ(c.dest->GetFitType(), c.type);
    EXPECT_EQ(c.dest->GetPage()->GetIndex(), 2);
    EXPECT_EQ(ListNumbers(c.dest->GetExplicitDestObj()), c.numbers);
    // Changing the page must keep the fit type's numbers, so the list is compared a second time.
    c.dest->SetPage(doc->GetPage(1));
    EXPECT_EQ(c.dest->GetPage()->GetIndex(), 1);
    EXPECT_EQ(ListNumbers(c.dest->GetSDFObj()), c.numbers);
  }
  // A page of another document is refused, and the destination keeps page 1 from the loop.
  EXPECT_NE(GetFailure([&] { cases[0].dest->SetPage(PDFDoc::New(GetTwoPages())->GetPage(2)); }), S_OK);
  EXPECT_EQ(cases[0].dest->GetPage()->GetIndex(), 1);
}

TEST_F(DestinationTest, MayBeANumberOrAName) {
  const Ref<PDFDoc> doc = PDFDoc::New(GetTwoPages());
  const Ref<Destination> dest = Destination::CreateFit(doc->GetPage(1));
  // A number in place of the page counts from 0, while GetIndex counts from 1. So 1 means page 2,
  // and 2 lies beyond the two pages and gives a null page.
  for (const std::int32_t index : {1, 2}) {
    dest->GetSDFObj()->EraseAt(0);
    dest->GetSDFObj()->InsertNumber(0, index);
    const Ref<Page> page = dest->GetPage();
    EXPECT_EQ(page ? page->GetIndex() : 0, index == 1 ? 2 : 0);
  }
  // The name is looked up in the catalog's Dests dictionary. The destination stored there still
  // has page number 2 from the loop.
  doc->GetRoot()->PutDict("Dests")->Put("Here", dest->GetSDFObj());
  EXPECT_TRUE(Destination::New(doc->CreateIndirectName("Here"))->GetSDFObj()->IsEqual(dest->GetSDFObj()));
  const Ref<Destination> nowhere = Destination::New(doc->CreateIndirectString("Nowhere"));
  EXPECT_FALSE(nowhere->IsValid());
  EXPECT_EQ(nowhere->GetSDFObj(), nullptr);
  EXPECT_NE(GetFailure([&] { nowhere->GetFitType(); }), S_OK);
  // The destination is valid even though its page number leads nowhere: IsValid does not depend on
  // finding the page.
  nowhere->Assign(dest);
  EXPECT_TRUE(nowhere->IsValid());
}

TEST_F(ActionTest, HasWhatItWasMadeFrom) {
  const Ref<PDFDoc> doc = PDFDoc::New(GetTwoPages());
  const Ref<SDF::SDFDoc> objects = doc->GetSDFDoc();
  const Ref<FileSpec> file = FileSpec::Create(objects, "Caf\u00E9.pdf", false);
  // The text is what must be read back from the entry under the key. In URIs the é becomes its
  // UTF-8 bytes C3 A9 as percent escapes, while the question mark and the space stay. The other
  // texts keep their characters.
  const struct {
    Ref<Action> action;
    ActionType type;
    const char* key;
    const char* text;
  } cases[] = {
      {Action::CreateURI(objects, "http://caf\u00E9.org/?a b"), ActionType::e_URI, "URI",
       "http://caf%C3%A9.org/?a b"},
      {Action::CreateJavaScript(objects, "f('\u20AC')"), ActionType::e_JavaScript, "JS", "f('\u20AC')"},
      {Action::CreateLaunch(objects, "Caf\u00E9"), ActionType::e_Launch, "F", "Caf\u00E9"},
      {Action::CreateImportData(objects, "a.fdf"), ActionType::e_ImportData, "F", "a.fdf"},
      {Action::CreateSubmitForm(FileSpec::CreateURL(objects, "http://\u00E9")), ActionType::e_SubmitForm, "F",
       "http://%C3%A9"},
      {Action::CreateResetForm(objects), ActionType::e_ResetForm, nullptr, nullptr},
      {Action::CreateGotoRemote(file, 3), ActionType::e_GoToR, "F", "Caf\u00E9.pdf"},
  };
  for (const auto& c : cases) {
    EXPECT_EQ(c.action->GetType(), c.type);
    // Even the remote action reports no valid destination here, although it has a D entry.
    EXPECT_FALSE(c.action->GetDest()->IsValid());
    EXPECT_EQ(c.action->GetNext(), nullptr);
    const Ref<SDF::Obj> value = c.key ? c.action->GetSDFObj()->FindObj(c.key) : nullptr;
    if (value) {
      // Some actions hold their target as a file specification dictionary, others as a plain
      // string, so the text is read in the way that fits.
      EXPECT_EQ(value->IsDict() ? FileSpec::New(value)->GetFilePath() : value->GetAsPDFText(), c.text);
    }
  }
  // Index 6 is the GotoRemote row, so rows added above it would shift this.
  const Ref<SDF::Obj> remote = cases[6].action->GetSDFObj();
  EXPECT_EQ(remote->FindObj("D")->GetAt(0)->GetNumber(), 3);
  // Without the third argument the entry is left out altogether; an explicit false is written.
  EXPECT_EQ(remote->FindObj("NewWindow"), nullptr);
  EXPECT_FALSE(Action::CreateGotoRemote(file, 3, false)->GetSDFObj()->FindObj("NewWindow")->GetBool());
}

TEST_F(ActionTest, GoesToDestinations) {
  const Ref<PDFDoc> doc = PDFDoc::New(GetTwoPages());
  const Ref<Destination> dest = Destination::CreateFit(doc->GetPage(2));
  const std::uint8_t key[] = {'k', 'e', 'y'};
  // Covers a direct destination, a name given as text, a name given as bytes, and a bare
  // destination array taken as an action. All four must lead to page 2.
  for (const Ref<Action>& action : {Action::CreateGoto(dest), Action::CreateGoto("Caf\u00E9", dest),
                                    Action::CreateGoto(key, 2, dest), Action::New(dest->GetSDFObj())}) {
    EXPECT_EQ(action->GetType(), ActionType::e_GoTo);
    EXPECT_EQ(action->GetDest()->GetPage()->GetIndex(), 2);
  }
  const Ref<SDF::NameTree> names = SDF::NameTree::Find(doc->GetSDFDoc(), "Dests");
  // Just the first two of the three bytes were passed, so the tree has to hold the name "ke".
  EXPECT_NE(names->GetValue(std::span(key, 2)), nullptr);
  // The size must lie within the array of three bytes: -1 and 4 fall on either side.
  for (const std::int32_t size : {-1, 4})
    EXPECT_EQ(GetFailure([&] { Action::CreateGoto(key, size, dest); }), E_INVALIDARG);
  const Ref<Destination> nowhere = Destination::New(doc->CreateIndirectNull());
  EXPECT_NE(GetFailure([&] { Action::CreateGoto(nowhere); }), S_OK);
  EXPECT_NE(GetFailure([&] { Action::CreateGoto("key", nowhere); }), S_OK);
}

TEST_F(ActionTest, KeepsItsFlags) {
  const Ref<Action> action = Action::CreateResetForm(PDFDoc::New(GetTwoPages())->GetSDFDoc());
  EXPECT_FALSE(action->GetFormActionFlag(2));
  // Flags are bits counted from 0. Bit 2 gives 4, and bit 31 adds 2147483648 to make 2147483652.
  // Bit 33 wraps round to bit 1 and adds 2. Clearing bit 2 takes 4 away and leaves 2147483650. The
  // sums pass the signed 32-bit range, so they are compared as doubles.
  const struct {
    std::int32_t flag;
    bool value;
    double flags;
  } steps[] = {{2, true, 4}, {31, true, 2147483652}, {33, true, 2147483654}, {2, false, 2147483650}};
  for (const auto& step : steps) {
    action->SetFormActionFlag(step.flag, step.value);
    EXPECT_EQ(action->GetFormActionFlag(step.flag), step.value);
    EXPECT_EQ(action->GetSDFObj()->FindObj("Flags")->GetNumber(), step.flags);
  }
}

TEST_F(FileSpecTest, CarriesItsFile) {
  const std::filesystem::path folder = testing::TempDir(), path = folder / "caf\u00E9.txt",
                              copy = folder / "copy";
  // The temporary stream closes at the end of this statement, so the contents are on disk before
  // the file is embedded.
  std::ofstream(path) << "contents";
  Ref<PDFDoc> doc = PDFDoc::New(GetTwoPages());
  const Ref<FileSpec> file = FileSpec::Create(doc->GetSDFDoc(), path.string());
  file->SetDesc("\u20AC");
  // An empty key attaches nothing: the EmbeddedFiles tree does not even come into being.
  doc->AddFileAttachment("", file);
  EXPECT_EQ(SDF::NameTree::Find(doc->GetSDFDoc(), "EmbeddedFiles")->GetSDFObj(), nullptr);
  doc->AddFileAttachment("key", file);
  doc = SaveAndOpen(doc);

  const std::uint8_t key[] = {'k', 'e', 'y'};
  const Ref<FileSpec> found =
      FileSpec::New(SDF::NameTree::Find(doc->GetSDFDoc(), "EmbeddedFiles")->GetValue(key));
  EXPECT_EQ(found->GetFilePath(), path.string());
  EXPECT_EQ(found->GetSDFObj()->FindObj("Desc")->GetAsPDFText(), "\u20AC");
  EXPECT_NE(found->GetFileData(), nullptr);
  EXPECT_TRUE(found->Export(copy.string()));
  std::string text;
  std::getline(std::ifstream(copy), text);
  EXPECT_EQ(text, "contents");

  // With false the file is only named, so there is no data to return and Export reports false
  // without failing.
  const Ref<FileSpec> outside = FileSpec::Create(doc->GetSDFDoc(), path.string(), false);
  EXPECT_EQ(outside->GetFileData(), nullptr);
  EXPECT_FALSE(outside->Export(copy.string()));
  // Embedding needs the file to exist, so a missing one fails.
  EXPECT_NE(GetFailure([&] { FileSpec::Create(doc->GetSDFDoc(), (folder / "none").string()); }), S_OK);
  std::filesystem::remove(path);
  std::filesystem::remove(copy);
}

// The titles below an item, each with its indent.
std::string ListTitles(Ref<Bookmark> item) {
  // Goes through the item and the siblings after it, each followed by its children, until GetNext
  // gives an invalid bookmark. The handle is passed by value, so moving it on leaves the caller's
  // alone. An item "d" at indent 2 adds "2d ".
  std::string text;
  for (; item->IsValid(); item = item->GetNext()) {
    text += std::to_string(item->GetIndent()) + item->GetTitle().ToUtf8() + " ";
    if (item->HasChildren()) text += ListTitles(item->GetFirstChild());
  }
  return text;
}

TEST_F(BookmarkTest, BuildsAnOutline) {
  Ref<PDFDoc> doc = PDFDoc::New(GetTwoPages());
  EXPECT_FALSE(doc->GetFirstBookmark()->IsValid());
  const Ref<Bookmark> b = Bookmark::Create(doc, "b");
  // Until it is added to the outline, a bookmark has indent 0 and asking for its parent fails.
  EXPECT_EQ(b->GetIndent(), 0);
  EXPECT_NE(GetFailure([&] { b->GetParent(); }), S_OK);
  doc->AddRootBookmark(b);
  // Each call returns the bookmark it added, so the chain puts a before b, a1 under a, and the
  // euro sign after a1.
  b->AddPrev("a")->AddChild("a1")->AddNext("\u20AC");
  const Ref<Bookmark> c = Bookmark::Create(doc, "c"), d = Bookmark::Create(doc, "d");
  b->AddNext(c);
  c->AddChild(d);
  // The bookmark d already has its place under c and cannot be added a second time.
  EXPECT_NE(GetFailure([&] { b->AddChild(d); }), S_OK);
  // The new item goes directly before b, and so between a and b.
  b->AddPrev(Bookmark::Create(doc, "e"));
  // The item f is added and deleted at once, so it must not show up in the list below.
  c->AddNext("f")->Delete();
  doc = SaveAndOpen(doc);

  const Ref<Bookmark> first = doc->GetFirstBookmark();
  EXPECT_EQ(ListTitles(first), "1a 2a1 2\u20AC 1e 1b 1c 2d ");
  // Find looks below the top level too, and it tells d from D.
  EXPECT_EQ(first->Find("d")->GetParent()->GetTitle(), "c");
  EXPECT_EQ(first->GetLastChild()->GetPrev()->GetTitle(), "a1");
  EXPECT_FALSE(first->Find("D")->IsValid());
  // Going back from the first item gives an invalid bookmark, not a null handle. Moving on from it
  // or changing it fails until Assign points it to a real item.
  const Ref<Bookmark> end = first->GetPrev();
  EXPECT_FALSE(end->IsValid());
  EXPECT_EQ(end->GetSDFObj(), nullptr);
  EXPECT_NE(GetFailure([&] { end->GetPrev(); }), S_OK);
  EXPECT_NE(GetFailure([&] { end->IsOpen(); }), S_OK);
  EXPECT_NE(GetFailure([&] { end->AddChild("x"); }), S_OK);
  end->Assign(first);
  EXPECT_EQ(end->GetTitle(), "a");
}

TEST_F(BookmarkTest, KeepsWhatIsSet) {
  Ref<PDFDoc> doc = PDFDoc::New(GetTwoPages());
  Ref<Bookmark> item = Bookmark::Create(doc, "old");
  doc->AddRootBookmark(item);
  // The child gives the item something to open or close; the open count below is the number of
  // children shown.
  item->AddChild("child");
  EXPECT_FALSE(item->GetAction()->IsValid());
  item->SetTitle("new");
  item->SetFlags(3);
  item->SetColor(0.25, 0.5, 1);
  item->SetAction(Action::CreateGoto(Destination::CreateFit(doc->GetPage(2))));
  // The state is flipped from whatever it was, so the test does not depend on how new items start.
  const bool was_open = item->IsOpen();
  item->SetOpen(!was_open);

  doc = SaveAndOpen(doc);
  item = doc->GetFirstBookmark();
  EXPECT_EQ(item->GetTitle(), "new");
  EXPECT_EQ(item->GetTitleObj()->GetAsPDFText(), "new");
  EXPECT_EQ(item->GetFlags(), 3);
  const Ref<Common::DoubleRef> red = Common::DoubleRef::New(), green = Common::DoubleRef::New(),
                               blue = Common::DoubleRef::New();
  item->GetColor(red, green, blue);
  // These values are exact in binary, so they can be compared without a tolerance.
  EXPECT_EQ(red->GetValue(), 0.25);
  EXPECT_EQ(green->GetValue(), 0.5);
  EXPECT_EQ(blue->GetValue(), 1);
  EXPECT_EQ(item->GetAction()->GetDest()->GetPage()->GetIndex(), 2);
  EXPECT_EQ(item->IsOpen(), !was_open);
  // The size of the count is the one child and its sign tells the state: 1 when open, -1 when
  // closed.
  EXPECT_EQ(item->GetOpenCount(), was_open ? -1 : 1);
  // A Count that is no number reads as closed instead of failing.
  item->GetSDFObj()->PutText("Count", "no number");
  EXPECT_FALSE(item->IsOpen());
  item->RemoveAction();
  EXPECT_FALSE(item->GetAction()->IsValid());
}

}  // namespace
}  // namespace folivex::PDF
