/*
 * Checks documents saved in linearized form, from small PDF sources that the tests assemble as
 * text. A source is opened as an SDFLinarDoc, saved, and handed to LinearizedFile, whose view of
 * page hints, object groups and file order is compared with what the source implies. Saving also
 * changes the open document, which takes on the new object numbers, so several tests go on to use
 * that document after the save. Two tests at the end cover damaged input and progress reports
 * before the last ones return to the grouping of shared objects and to incremental updates.
 */
#include <gtest/gtest.h>

#include <cstdlib>
#include <fstream>

#include "Common/Exception.h"
#include "Common/MessageOf.h"
#include "Filters/IO/MemoryFilter.h"
#include "PDF/Base/Rect.h"
#include "PDF/Linearization/LinearizedFile.h"
#include "PDF/Linearization/SDFLinarDoc.h"
#include "PDF/PDFDoc.h"
#include "PDF/Pages/Page.h"
#include "PDF/Pages/PageIterator.h"
#include "SDF/DocImpl.h"
#include "SDF/PDFFile.h"
#include "SDF/Security/DefaultSecurityHandler.h"

namespace flx::SDF {
namespace {

constexpr const char* header = "%PDF-1.7";

// A document of pages, which are objects 11, 12 and so on. Others begin at 100.
struct Shape {
  // Shown when an expectation fails, and part of the file name when results are kept. Tests that
  // need neither leave it empty.
  const char* name;
  // Raw dictionary entries that MakeFile pastes into the catalog, after /Type and /Pages.
  std::string catalog;
  // What each page has besides a size and, unless it is named here, /Resources.
  std::vector<std::string> pages;
  // Bodies of the objects from 100 on, in order, so inserting one shifts the numbers of those
  // behind it and the references to them have to follow. A body that starts with "stream " becomes
  // a stream.
  std::vector<std::string> objs;
};

// Objects 1 and 2 are the catalog and a flat page tree, so a shape can have at most 89 pages
// before their numbers run into those of the other objects.
std::string MakeFile(const Shape& shape) {
  PDFFile file;
  std::string kids;
  for (std::size_t i = 0; i < shape.pages.size(); ++i) {
    const int obj_num = 11 + static_cast<int>(i);
    kids += std::to_string(obj_num) + " 0 R ";
    // This is a plain text search over the page's entries, so /Resources counts as present
    // wherever it occurs in them, even in a nested dictionary.
    const bool has_resources = shape.pages[i].find("/Resources") != std::string::npos;
    file.Add(obj_num, "<< /Type /Page /Parent 2 0 R /MediaBox [0 0 9 9] " + shape.pages[i] +
                          (has_resources ? "" : " /Resources << >>") + " >>");
  }
  file.Add(1, "<< /Type /Catalog /Pages 2 0 R " + shape.catalog + " >>");
  file.Add(2, "<< /Type /Pages /Count " + std::to_string(shape.pages.size()) + " /Kids [" + kids + "] >>");
  int obj_num = 100;
  for (const std::string& obj : shape.objs) {
    // What follows the seven characters of the prefix goes into the stream's dictionary. The data
    // repeats the whole text, so "stream /Length1 3" holds "data of stream /Length1 3", and
    // streams with different entries differ in their data too.
    if (obj.starts_with("stream "))
      file.AddStream(obj_num++, obj.substr(7), "data of " + obj);
    else
      file.Add(obj_num++, obj);
  }
  // The catalog serves as /Info as well, so the trailer reaches object 1 in two ways.
  return file.AddXRef("/Root 1 0 R /Info 1 0 R").Text();
}

// Builds an array of references to consecutive objects: Refs(100, 2) gives "[100 0 R 101 0 R ]".
std::string Refs(int first, int count) {
  std::string refs = "[";
  for (int i = first; i < first + count; ++i) refs += std::to_string(i) + " 0 R ";
  return refs + "]";
}

std::vector<std::string> Repeat(int count, const char* obj) { return std::vector<std::string>(count, obj); }

// A list of bookmarks. The first object is its root.
std::vector<std::string> MakeOutlines(int count) {
  // The root is object 100 and item i is object 100 + i, so this works only where the list is the
  // whole of a shape's objs. MakeOutlines(3) yields four objects, with /Last 103 0 R. The items
  // point to object 12, so the shape needs two pages or more.
  std::vector<std::string> items = {"<< /First 101 0 R /Last " + std::to_string(100 + count) + " 0 R >>"};
  // Item i links to object 101 + i, and the last item gets no /Next, which ends the chain.
  for (int i = 1; i <= count; ++i)
    items.push_back("<< /Title (t) /Parent 100 0 R /Dest [12 0 R /Fit]" +
                    (i < count ? " /Next " + std::to_string(101 + i) + " 0 R" : "") + " >>");
  return items;
}

std::vector<Shape> MakeShapes() {
  // The position matters for the third shape, which WritesToAnyOutput picks by index and expects
  // to have four pages. Its font 100 is used by the first two pages and brings 101 and 106 along,
  // font 103 is used by the second and third, and the contents and the image belong to one page
  // each. The shapes with 1, 100 and 101 objects a page vary how many objects two pages have, next
  // to a third page with none.
  return {
      {"one page", "", {"/Contents 100 0 R"}, {"stream "}},
      {"an empty page", "", {""}, {}},
      {"shared and private objects",
       "",
       {"/Resources << /Font << /F 100 0 R >> >> /Contents 102 0 R",
        "/Resources << /Font << /F 100 0 R /G 103 0 R >> /XObject << /I 104 0 R >> >> /Contents [105 0 R]",
        "/Resources << /Font << /G 103 0 R >> >>", ""},
       {"<< /Type /Font /FontDescriptor 101 0 R >>", "<< /FontFile 106 0 R >>", "stream ",
        "<< /Type /Font >>", "stream /Subtype /Image", "stream ", "stream /Length1 3"}},
      {"1 object a page", "", {"/Annots " + Refs(100, 1), "/Annots " + Refs(101, 1), ""}, Repeat(2, "<< >>")},
      {"100 objects a page",
       "",
       {"/Annots " + Refs(100, 100), "/Annots " + Refs(200, 100), ""},
       Repeat(200, "<< >>")},
      {"101 objects a page",
       "",
       {"/Annots " + Refs(100, 101), "/Annots " + Refs(201, 101), ""},
       Repeat(202, "<< >>")},
      {"pages that fill object streams of their own",
       "",
       {"", "/Annots " + Refs(100, 350), "/Annots [100 0 R]"},
       Repeat(350, "<< >>")},
      {"outlines", "/Outlines 100 0 R", {"", "", ""}, MakeOutlines(150)},
      {"outlines first", "/Outlines 100 0 R /PageMode /UseOutlines", {"", "", ""}, MakeOutlines(150)},
      {"a form",
       "/AcroForm 100 0 R",
       {"/Annots [102 0 R]", "/Annots [103 0 R]", "/Annots [104 0 R]"},
       {"<< /Fields [101 0 R 104 0 R] >>", "<< /T (a) /FT /Tx /Kids [102 0 R 103 0 R] >>",
        "<< /Subtype /Widget /Parent 101 0 R /P 11 0 R >>",
        "<< /Subtype /Widget /Parent 101 0 R /P 12 0 R >>", "<< /Subtype /Widget /FT /Sig /T (s) >>"}},
      {"widgets without a form",
       "",
       {"/Annots [101 0 R]", "/Annots [102 0 R]", "/Annots [103 0 R]"},
       {"<< /Kids [101 0 R 102 0 R 103 0 R] >>", "<< /Parent 100 0 R >>", "<< /Parent 100 0 R >>",
        "<< /Parent 100 0 R /AP << /N 104 0 R >> >>", "stream "}},
      {"an article",
       "/Threads [100 0 R]",
       {"/B [101 0 R]", "/B [102 0 R]"},
       {"<< /F 101 0 R >>", "<< /T 100 0 R /N 102 0 R /V 102 0 R /P 11 0 R >>",
        "<< /N 101 0 R /V 101 0 R /P 12 0 R >>"}},
      {"a page's objects that the document needs too",
       "/Names << /Dests 100 0 R >> /StructTreeRoot 102 0 R /OpenAction 103 0 R",
       {"/Annots [104 0 R]", "/Annots [105 0 R 106 0 R]", "/Annots [107 0 R]"},
       {"<< /Names [(a) 101 0 R] >>", "<< /D [13 0 R /Fit] >>", "<< /K [104 0 R 105 0 R 107 0 R] >>",
        "<< /S /GoTo /D [12 0 R /Fit] >>", "<< >>", "<< >>", "<< /A 101 0 R >>", "<< /Next 106 0 R >>"}},
      {"references to nothing",
       "/Foo 500 0 R",
       {"/Annots [500 0 R 100 0 R]", "/Annots [501 0 R] /Foo 100 0 R"},
       {"null"}},
  };
}

// Callers often pass a temporary string and keep the document beyond that statement, so the
// document must not depend on the caller's bytes after it is built.
std::unique_ptr<SDFLinarDoc> Open(std::string_view file) {
  return std::make_unique<SDFLinarDoc>(
      std::span(reinterpret_cast<const std::uint8_t*>(file.data()), file.size()), true);
}

std::string Save(SDFDoc& doc, std::uint32_t flags = SaveLinearized) {
  // Save returns a view, which is copied into a string here so that the result outlives the
  // document. Calls such as Save(*Open(...)) need this, as their document is gone at the end of
  // the statement.
  const std::span<const std::uint8_t> file = doc.Save(flags, nullptr, header);
  return {file.begin(), file.end()};
}

void SetPassword(SDFDoc& doc, std::uint32_t revision) {
  auto handler = std::make_unique<DefaultSecurityHandler>(128, 2, "Standard");
  // This has to come before the handler moves into the document, which owns it from then on. The
  // password "u" is the one that LinearizedFile is given to read the result.
  handler->SetRevision(revision);
  handler->SetUserPassword({'u'});
  doc.SetSecurityHandler(std::move(handler));
}

std::string GetMessage(SDFDoc& doc) {
  // The saved bytes are dropped, as the message of the exception is what the caller compares.
  return MessageOf([&] { Save(doc); });
}

TEST(Linearization, LetsAViewerFindEachPage) {
  for (const Shape& shape : MakeShapes()) {
    // The braces around the first flag turn it into the same type as the combined value, without
    // which the list has no single type to deduce.
    for (const std::uint32_t flags : {std::uint32_t{SaveLinearized}, SaveLinearized | SaveNoObjectStreams}) {
      // Revision 0 stands for a document without a security handler; the others encrypt it.
      for (const std::uint32_t revision : {0, 3, 6}) {
        SCOPED_TRACE(std::string(shape.name) + ", flags " + std::to_string(flags) + ", revision " +
                     std::to_string(revision));
        const std::unique_ptr<SDFLinarDoc> doc = Open(MakeFile(shape));
        if (revision) SetPassword(*doc, revision);
        const std::string file = Save(*doc, flags);
        // The folder named by the variable has to exist already, since std::ofstream creates no
        // directories. Shape, flags and revision together keep the names of the files apart.
        if (const char* const folder = std::getenv("KEEP_LINEARIZED"))
          std::ofstream(std::string(folder) + "/" + shape.name + std::to_string(flags) +
                        std::to_string(revision) + ".pdf")
              << file;
        LinearizedFile linearized(file, revision ? "u" : "");
        EXPECT_EQ(linearized.GetHintedPageCount(), shape.pages.size());
        // Nothing got lost, neither in the file nor in the document, which reads from it now.
        EXPECT_TRUE(doc->GetRoot()->IsValueEqual(linearized.GetDoc().GetRoot()));
        // Without its handler the document is saved unencrypted, so that the next Open can read it
        // with no password. The plain result is then compared with a fresh copy of the source,
        // which shows that the content survived both saves.
        linearized.GetDoc().SetSecurityHandler(nullptr);
        const std::unique_ptr<SDFLinarDoc> plain = Open(Save(linearized.GetDoc(), 0));
        EXPECT_TRUE(Open(MakeFile(shape))->GetRoot()->IsValueEqual(plain->GetRoot()));
        // Equal numbers show that the open document has adopted the numbering of the file it
        // wrote, instead of keeping that of the source.
        EXPECT_EQ(doc->GetRoot()->GetObjNum(), linearized.GetDoc().GetRoot()->GetObjNum());
        EXPECT_TRUE(doc->GetImpl().IsLinearized());
        EXPECT_FALSE(doc->IsModified());
      }
    }
  }
}

TEST(Linearization, PutsOutlinesWhereTheyAreNeeded) {
  for (const bool outlines_first : {false, true}) {
    const Shape shape{"",
                      outlines_first ? "/Outlines 100 0 R /PageMode /UseOutlines" : "/Outlines 100 0 R",
                      {"", ""},
                      MakeOutlines(3)};
    LinearizedFile file(Save(*Open(MakeFile(shape)), SaveLinearized | SaveNoObjectStreams));
    const auto [first, count] = file.GetGroup("O");
    EXPECT_EQ(first, file.GetDoc().GetRoot()->FindObj(e_Outlines)->GetObjNum());
    // The root and its three items.
    EXPECT_EQ(count, 4u);
    // In the saved file the second page is object 1, whatever its number was in the source.
    const std::uint32_t second_page = 1;
    // The positions are compared as iterators, which is meaningful only because both searches run
    // over the same sequence. With /UseOutlines the group stands ahead of the second page,
    // otherwise behind it.
    EXPECT_EQ(std::ranges::find(file.GetOrder(), first) < std::ranges::find(file.GetOrder(), second_page),
              outlines_first);
  }
}

TEST(Linearization, ListsNamedDestinations) {
  LinearizedFile file(Save(*Open(MakeFile({"",
                                           "/Dests 100 0 R /Names << /Dests 102 0 R >>",
                                           {"", ""},
                                           {"<< /a 101 0 R >>", "[12 0 R /Fit]", "<< /Names [(b) 103 0 R] >>",
                                            "<< /D [11 0 R /Fit] >>"}})),
                           SaveLinearized | SaveNoObjectStreams));
  const auto [first, count] = file.GetGroup("E");
  EXPECT_EQ(first, file.GetDoc().GetRoot()->FindObj("Dests")->GetObjNum());
  // Objects 100 to 103 belong together: the old-style dictionary with its array, and the name tree
  // with its destination dictionary. The /Names dictionary is written inside the catalog and adds
  // no object.
  EXPECT_EQ(count, 4u);
}

TEST(Linearization, GivesThumbnailsASectionOfTheirOwn) {
  const std::string image = "stream /Subtype /Image /ColorSpace 100 0 R";
  const Shape shape{"",
                    "",
                    {"/Resources << /ColorSpace << /C 100 0 R >> >>", "", "/Thumb 102 0 R", "/Thumb 103 0 R",
                     "/Thumb 103 0 R", ""},
                    {"[/Indexed /DeviceRGB 1 101 0 R]", "(abcdef)", image, image + " /SMask 104 0 R",
                     "stream /Subtype /Image"}};
  for (const std::uint32_t flags : {std::uint32_t{SaveLinearized}, SaveLinearized | SaveNoObjectStreams}) {
    LinearizedFile file(Save(*Open(MakeFile(shape)), flags));
    const auto thumbnails = file.GetThumbnails();
    ASSERT_EQ(thumbnails.size(), 2u);
    const std::uint32_t first = thumbnails[0].first;
    // Pages count from 0 here. Page 2 has an image alone, hence 1 object. Page 3 has an image with
    // a soft mask, hence 2, which start right behind the first. Page 4 uses the same image as page
    // 3 and gets no entry of its own.
    EXPECT_EQ(thumbnails, (std::vector<LinearizedFile::Thumbnail>{{2, first, 1}, {3, first + 1, 2}}));
    const Obj* const color_space = file.GetDoc().GetObj(first)->FindObj(e_ColorSpace);
    // The first page uses color space 100 as well, so the thumbnail carries a direct copy, which
    // keeps its section free of references to it. Element 3 is the palette, object 101 in the
    // source, and has to be direct too.
    EXPECT_FALSE(color_space->IsIndirect() || color_space->GetAt(3)->IsIndirect());
    EXPECT_TRUE(color_space->IsValueEqual(Open(MakeFile(shape))->GetObj(100)));
  }
}

TEST(Linearization, GivesPagesWhatTheyInherit) {
  const PDFFile source =
      PDFFile()
          .Add(1, "<< /Type /Catalog /Pages 2 0 R >>")
          .Add(2, "<< /Kids [3 0 R 6 0 R] /Count 3 /Rotate 90 /Resources << /Font << /F 7 0 R >> >> >>")
          .Add(3, "<< /Type /Pages /Parent 2 0 R /Kids [4 0 R 5 0 R] /Count 2 /MediaBox [0 0 5 5] >>")
          .Add(4, "<< /Type /Page /Parent 3 0 R >>")
          .Add(5, "<< /Type /Page /Parent 3 0 R /Rotate 0 /Resources << >> >>")
          .Add(6, "<< /Type /Page /Parent 2 0 R >>")
          .Add(7, "<< /Type /Font >>")
          .AddXRef("/Root 1 0 R");
  LinearizedFile file(Save(*Open(source.Text())));
  const Obj& root = *file.GetDoc().GetRoot()->FindObj(e_Pages);
  // The first page takes its rotation from the root and its box from the node between. The second
  // overrides rotation and resources with 0 and an empty dictionary, which must not be mistaken
  // for missing entries. The third finds no box anywhere and gets the default width of 612.
  const struct {
    int rotation;
    double width;
    std::size_t font_count;
  } expected[] = {{1, 5, 1}, {0, 5, 0}, {1, 612, 1}};
  // Page numbers start at 1 for the iterator.
  PDF::PageIterator page(const_cast<Obj*>(&root), 1);
  for (const auto& e : expected) {
    // Climbs from the page to the root. The inheritable entries must be gone from the nodes on the
    // way, since the pages now hold them.
    for (Obj* node = page->GetSDFObj()->FindObj(e_Parent); node; node = node->FindObj(e_Parent))
      EXPECT_FALSE(node->FindObj(e_Rotate) || node->FindObj(e_Resources) || node->FindObj(e_MediaBox));
    // The rotation is in quarter turns, so /Rotate 90 gives 1.
    EXPECT_EQ(PDF::IMPL_FLX_PageGetRotation(page->GetSDFObj()), static_cast<PDF::Page::Rotate>(e.rotation));
    EXPECT_EQ(PDF::IMPL_FLX_PageGetMediaBox(page->GetSDFObj()).x2, e.width);
    // Size counts the entries of the resource dictionary itself: 1 for /Font, 0 where the page
    // brought an empty one.
    EXPECT_EQ(page->GetResourceDict()->Size(), e.font_count);
    ++page;
  }
  // One copy serves all pages.
  EXPECT_EQ(PDF::PageIterator(const_cast<Obj*>(&root), 1)->GetResourceDict(),
            PDF::PageIterator(const_cast<Obj*>(&root), 3)->GetResourceDict());
}

TEST(Linearization, MakesEachPageAnObject) {
  const std::string page =
      "<< /Type /Page /Parent 2 0 R /MediaBox [0 0 9 9] /Resources << >> /Annots [4 0 R] >>";
  // Three kinds of /Kids that give a page no object to itself: one object listed three times,
  // dictionaries written in place, and references to an absent object mixed with null. Each must
  // still come out as three pages of equal value.
  for (const std::string& kids :
       {std::string("3 0 R 3 0 R 3 0 R"), std::string(page).append(page).append(page),
        std::string("9 0 R null 9 0 R")}) {
    const PDFFile source = PDFFile()
                               .Add(1, "<< /Type /Catalog /Pages 2 0 R >>")
                               .Add(2, "<< /Type /Pages /Count 3 /Kids [" + kids + "] >>")
                               .Add(3, page)
                               .Add(4, "<< /Subtype /Link >>")
                               .AddXRef("/Root 1 0 R");
    LinearizedFile file(Save(*Open(source.Text())));
    EXPECT_EQ(file.GetHintedPageCount(), 3u);
    const Obj& saved_kids = *file.GetDoc().GetRoot()->FindObj(e_Pages)->FindObj(e_Kids);
    for (std::size_t i = 0; i < 3; ++i) EXPECT_TRUE(saved_kids.GetAt(i)->IsValueEqual(saved_kids.GetAt(0)));
  }
}

TEST(Linearization, NeedsAPage) {
  const std::unique_ptr<SDFDoc> doc = PDF::IMPL_FLX_PDFDocCreate();
  EXPECT_EQ(GetMessage(*doc), "An error occurred during linearization: The document contains no pages.");
  // The failed save must leave the document usable, so a change followed by a plain save has to
  // work.
  doc->GetRoot()->PutBool("Changed", true);
  EXPECT_TRUE(Open(Save(*doc, 0))->GetRoot()->FindObj("Changed"));
}

TEST(Linearization, LeavesADocumentToWorkOn) {
  const std::unique_ptr<SDFLinarDoc> doc =
      Open(MakeFile({"",
                     "",
                     {"/Annots [100 0 R]", "/Contents 101 0 R"},
                     {"<< /T (note) >>", "stream ", "(nobody needs this)"}}));
  // Both pointers are held across the save, to see what becomes of an object that is kept and of
  // one that nothing refers to.
  Obj* const page = doc->GetObj(12);
  Obj* const unused = doc->GetObj(102);
  EXPECT_TRUE(unused->IsString());
  // Made for later.
  Obj* const new_page = doc->CreateIndirectDict();
  new_page->Put(e_Contents, doc->CreateIndirectStream(std::vector<std::uint8_t>{'q'}));

  std::string file = Save(*doc);
  EXPECT_FALSE(doc->IsModified());
  EXPECT_EQ(file.find("nobody"), std::string::npos);
  EXPECT_TRUE(unused->IsFree());
  // The same pointer now answers with the new number, 1 for the second page instead of 12.
  EXPECT_EQ(page->GetObjNum(), 1u);
  // Nothing referred to the new dictionary during the save, yet unlike the unused string from the
  // source it has to remain usable, because it is linked only now.
  page->Put("New", new_page);
  const std::string updated = Save(*doc, SaveIncremental);
  // An incremental save appends, so the linearized bytes must stand unchanged at the front.
  EXPECT_TRUE(updated.starts_with(file));
  const std::unique_ptr<SDFLinarDoc> opened = Open(updated);
  // Had the appended cross-reference data been wrong, the parser would have had to rebuild it.
  EXPECT_FALSE(opened->GetImpl().GetFileStructure().repaired);
  EXPECT_EQ(opened->GetObj(1)->FindObj("New")->FindObj(e_Contents)->GetRawStreamLength(), 1u);

  // The old form leaves nothing behind.
  file = Save(*doc);
  const std::size_t table_size = doc->GetImpl().GetXRefTable().Size();
  // Each round replaces the same short entry, so the file may grow by a few bytes once, but not
  // per save. Objects left over from an earlier save would show in the file size or in the number
  // of table entries.
  for (int i = 0; i < 3; ++i) {
    page->PutNumber("Round", i);
    EXPECT_LT(Save(*doc).size(), file.size() + 20);
    EXPECT_EQ(doc->GetImpl().GetXRefTable().Size(), table_size);
  }
}

TEST(Linearization, WritesToAnyOutput) {
  const std::string source = MakeFile(MakeShapes()[2]);
  Filters::MemoryFilter output(100, false);
  // The caller owns this output and reads it after the document is gone.
  Open(source)->Save(output, SaveLinearized, nullptr, header);
  EXPECT_EQ(LinearizedFile({output.GetData().begin(), output.GetData().end()}).GetHintedPageCount(), 4u);
  // Here the document is handed ownership of the filter, and it has to count as linearized
  // afterwards.
  const std::unique_ptr<SDFLinarDoc> doc = Open(source);
  doc->Save(std::make_unique<Filters::MemoryFilter>(100, false), SaveLinearized, nullptr, header);
  EXPECT_TRUE(doc->GetImpl().IsLinearized());
}

TEST(LinearizationHostile, EndsWithDamagedDocuments) {
  // In the first shape object 101 refers to itself twice, to the page and back to the thumbnail.
  // In the second, 101 to 108 each list the next object twice, so writing out every reference in
  // place would give 2 to the power of 8, or 256, copies of [1 2 3].
  const Shape shapes[] = {
      {"a thumbnail that contains itself",
       "",
       {"/Thumb 100 0 R"},
       {"stream /A 101 0 R", "<< /A 101 0 R /B 101 0 R /P 11 0 R /T 100 0 R >>"}},
      {"lists that double",
       "",
       {"/Thumb 100 0 R"},
       {"stream /A 101 0 R", "[102 0 R 102 0 R]", "[103 0 R 103 0 R]", "[104 0 R 104 0 R]",
        "[105 0 R 105 0 R]", "[106 0 R 106 0 R]", "[107 0 R 107 0 R]", "[108 0 R 108 0 R]",
        "[109 0 R 109 0 R]", "[1 2 3]"}},
      {"unreadable objects", "/Names 100 0 R", {"/Annots 100 0 R /Resources 101 0 R"}, {"<< ((", "]]"}},
  };
  for (const Shape& shape : shapes) {
    SCOPED_TRACE(shape.name);
    // There is nothing to compare: the test passes if saving and reading come to an end without an
    // exception.
    const LinearizedFile file(Save(*Open(MakeFile(shape))));
  }

  // Object 9 is left out, and goes while the parser still has a reference to it.
  const PDFFile littered = PDFFile()
                               .Add(1, "<< /Type /Catalog /Pages 2 0 R >>")
                               .Add(2, "<< /Type /Page >> [9 0 R]")
                               .Add(9, "9")
                               .AddXRef("/Root 1 0 R");
  EXPECT_TRUE(Open(Save(*Open(littered.Text())))->GetImpl().IsLinearized());

  // Nodes 2 and 3 name each other as parent, so climbing from page 4 goes 3, 2, 3, 2 and so on
  // without reaching a root. The page is also listed twice, by a node that is not its parent.
  const PDFFile ring = PDFFile()
                           .Add(1, "<< /Type /Catalog /Pages 2 0 R >>")
                           .Add(2, "<< /Type /Pages /Parent 3 0 R /Kids [4 0 R 4 0 R] /Count 2 >>")
                           .Add(3, "<< /Type /Pages /Parent 2 0 R /Kids [2 0 R] /Count 1 >>")
                           .Add(4, "<< /Type /Page /Parent 3 0 R >>")
                           .AddXRef("/Root 1 0 R");
  EXPECT_TRUE(Open(Save(*Open(ring.Text())))->GetImpl().IsLinearized());
}

// --- Progress

struct Counter final : ProgressMonitor {
  // Keeps the length of the announced range, against which the calls to Step are counted.
  void SetRange(std::size_t first, std::size_t last) override { size = last - first; }
  void Start(int) override {}
  void Step() override { ++done; }
  std::size_t size = 0, done = 0;
};

TEST(Linearization, ReportsItsProgress) {
  const std::string file = MakeFile({"plain", "", Repeat(50, ""), {}});
  SDFLinarDoc doc(std::span(reinterpret_cast<const std::uint8_t*>(file.data()), file.size()), true);
  Counter counter;
  doc.Save(SaveLinearized, &counter, header);
  // The cross-reference data and the entry for the dictionary in front are no steps.
  EXPECT_GE(counter.done + 5, counter.size);
  // Going past the announced range is an error, while falling short by up to five steps is
  // tolerated. The check above adds 5 to one side instead of subtracting it from the other, as an
  // unsigned size below 5 would wrap around.
  EXPECT_LE(counter.done, counter.size);
}

TEST(Linearization, PagesListWhatTheyShareWithOutlinesAndThumbnails) {
  // The outline item 101 and the link 102 both lead to structure element 103, and from there to
  // 104. The thumbnail 105 and the second page both use the profile 106.
  const Shape shape = {
      "",
      "/Outlines 100 0 R /PageMode /UseOutlines",
      {"", "/Annots [102 0 R] /Thumb 105 0 R /Resources << /ColorSpace << /C [/ICCBased 106 0 R] >> >>"},
      {"<< /First 101 0 R >>", "<< /SE 103 0 R >>", "<< /A << /SD [103 0 R /Fit] >> >>", "<< /P 104 0 R >>",
       "<< >>", "stream /ColorSpace [/ICCBased 106 0 R]", "stream /N 1"}};
  const LinearizedFile file(Save(*Open(MakeFile(shape)), SaveLinearized | SaveNoObjectStreams));
  // Being used by a thumbnail does not make the profile shared: it still counts among the page's
  // own objects, while the thumbnail itself does not.
  EXPECT_EQ(file.CountOwnObjs(1), 3u) << "the page, its link and its profile";
  // Objects 103 and 104, which the outlines reach too.
  EXPECT_EQ(file.CountSharedObjs(1), 2u) << "the structure elements";
}

TEST(Linearization, TheNextUpdateListsEveryNumberThatItCounts) {
  // Object 100 is referred to by nothing, so the linearized save has no use for it.
  const auto doc = Open(MakeFile({"", "", {""}, {"(unused)"}}));
  doc->GetObj(100)->GetDirect();
  Save(*doc, SaveLinearized | SaveNoObjectStreams);
  doc->GetRoot()->PutBool("Changed", true);
  const auto saved = Open(Save(*doc, SaveIncremental));
  const auto size = static_cast<std::size_t>(saved->GetTrailer()->FindObj(e_Size)->GetNumber());
  // /Size is one more than the highest object number, so a size of 8 covers the numbers 0 to 7,
  // and the last of them must have an entry in the table.
  EXPECT_TRUE(saved->GetImpl().GetXRefTable().IsListed(size - 1));
}

}  // namespace
}  // namespace flx::SDF
