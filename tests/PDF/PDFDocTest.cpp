/*
 * Checks how a document opens, finds its catalog and pages in damaged files, and answers questions
 * about both. The tests write small PDFs as lists of object texts numbered from 1 in list order,
 * so that 5 0 R names the fifth text. SDF::PDFFile leaves the trailer to the test, while MakeDoc
 * takes just the objects. Results are read through PDFDoc or from the SDF objects below it.
 */
#include "PDF/PDFDoc.h"

#include <gtest/gtest.h>

#include <functional>

#include "Common/Exception.h"
#include "Common/Text/UString.h"
#include "Filters/IO/MemoryFilter.h"
#include "PDF/Base/FileSpec.h"
#include "PDF/OCG/Context.h"
#include "PDF/OCG/Group.h"
#include "PDF/TestDoc.h"
#include "SDF/EncryptedFiles.h"
#include "SDF/WriteText.h"

namespace flx::PDF {
namespace {

using SDF::Obj;

TEST(PDFDoc, StartsWithoutPages) {
  const PDFDoc doc;
  const Obj* const catalog = doc.GetSDFDoc().GetRoot();
  EXPECT_STREQ(catalog->FindObj(SDF::e_Version)->GetName(), "1.4");
  // The page tree of a new document is there from the start, as a root with an empty /Kids, so the
  // first page has a place to go.
  EXPECT_EQ(SDF::WriteText(*catalog->FindObj(SDF::e_Pages)->GetDirect()), "<</Count 0/Kids[]/Type/Pages>>");
  EXPECT_EQ(doc.GetPageCount(), 0u);
  EXPECT_TRUE(doc.GetPageIterator() == doc.PageEnd());
}

// A trailer without /Root.
PDFDoc OpenRootless(const std::vector<std::string_view>& objs) {
  SDF::PDFFile file;
  int obj_num = 0;
  for (const std::string_view obj : objs) file.Add(++obj_num, obj);
  return PDFDoc(file.AddXRef("").Bytes());
}

TEST(PDFDoc, FindsALostCatalog) {
  const PDFDoc doc = OpenRootless(
      {"<< /Type /Catalog >>", "<< /Pages 5 0 R >>", "<< broken", "<< /Type /Catalog /Pages 5 0 R >>",
       "<< /Type /Pages /Count 3 /Kids [] >>", "<< /Type /Catalog /Pages << >> >>"});
  // Object 1 has no /Pages, object 2 no /Type, object 3 can't be parsed, and the /Pages of object
  // 6 is an empty dictionary. That leaves object 4. The count of 3 is the /Count of object 5,
  // although its /Kids is empty.
  EXPECT_EQ(doc.GetSDFDoc().GetRoot()->GetObjNum(), 4u);
  EXPECT_EQ(doc.GetPageCount(), 3u);
  const PDFDoc lost = OpenRootless({"<< /Type /Catalog >>"});
  // With neither /Pages nor a page object anywhere in the file, counting throws instead of
  // returning 0.
  EXPECT_THROW((void)lost.GetPageCount(), Common::Exception);
}

TEST(PDFDoc, FindsLostPages) {
  // This page is object 2 in each case, and its box is 7 wide so that the test can tell it from a
  // blank page.
  constexpr const char* page = "<< /Type /Page /Parent 3 0 R /MediaBox [0 0 7 7] >>";
  const struct {
    const char *name, *catalog, *tree;
  } cases[] = {
      {"no /Pages", "<< /Type /Catalog >>", "<< /Type /Pages /Count 1 /Kids [2 0 R] >>"},
      {"wrong /Pages", "<< /Type /Catalog /Pages 2 0 R >>", "<< /Type /Pages /Count 1 /Kids [2 0 R] >>"},
      {"no /Kids", "<< /Type /Catalog /Pages 3 0 R >>", "<< /Type /Pages /Count 1 /Kidx [2 0 R] >>"},
      {"a ring", "<< /Type /Catalog /Pages 3 0 R >>", "<< /Type /Pages /Count 1 /Kids [3 0 R] >>"},
      {"no tree", "<< /Type /Catalog /Pages 3 0 R >>", "<< broken"},
  };
  for (const auto& c : cases) {
    const PDFDoc doc(SDF::PDFFile().Add(1, c.catalog).Add(2, page).Add(3, c.tree).AddXRef().Bytes());
    ASSERT_EQ(doc.GetPageCount(), 1u) << c.name;
    EXPECT_EQ(doc.GetPage(1).GetBox(Page::e_media).x2, 7) << c.name;
  }
  // These never had any.
  const PDFDoc empty(SDF::PDFFile()
                         .Add(1, "<< /Type /Catalog /Pages 3 0 R >>")
                         .Add(2, page)
                         .Add(3, "<< /Type /Pages /Count 0 /Kids [] >>")
                         .AddXRef()
                         .Bytes());
  // An empty /Kids with a /Count of 0 is a sound tree without pages. Object 2 is a page outside of
  // it and must not be picked up.
  EXPECT_EQ(empty.GetPageCount(), 0u);
}

TEST(PDFDoc, RemovedPagesStayAway) {
  PDFDoc doc =
      MakeDoc({"<< /Type /Catalog /Pages 3 0 R >>", "<< /Type /Page /Parent 3 0 R /MediaBox [0 0 7 7] >>",
               "<< /Type /Pages /Count 2 /Kids [2 0 R 4 0 R] >>", "<< broken"});
  // The width of 7 marks the page that is removed next; the other entry, object 4, is damaged.
  ASSERT_EQ(doc.GetPage(1).GetBox(Page::e_media).x2, 7);
  doc.PageRemove(doc.GetPageIterator(1));
  // The page that is left can't be read, which makes the search for others begin.
  const PDFDoc saved(doc.GetSDFDoc().Save(0, nullptr, "%PDF-1.7"));
  ASSERT_EQ(saved.GetPageCount(), 1u);
  // One page is still counted, for the damaged entry. If it had the width 7, the search would have
  // brought back the page that the user removed.
  EXPECT_NE(saved.GetPage(1).GetBox(Page::e_media).x2, 7);
}

TEST(PDFDoc, CountsPagesAsTheRootSays) {
  const struct {
    const char* root;
    std::uint32_t count;
  } cases[] = {
      {"<< /Type /Pages /Kids [] >>", 1},
      {"<< /Count 3.9 /Kids [] >>", 3},
      {"<< /Count -1 /Kids [] >>", 0},
      {"<< /Count 99999999999 /Kids [] >>", 0},
  };
  // A missing /Count reads as 1 and 3.9 is cut to 3. A negative count, or one too large for 32
  // bits such as 99999999999, reads as 0.
  for (const auto& c : cases)
    EXPECT_EQ(MakeDoc({"<< /Type /Catalog /Pages 2 0 R >>", c.root}).GetPageCount(), c.count) << c.root;
  // A /Count that is a name is an error, unlike a number out of range.
  EXPECT_THROW(
      (void)MakeDoc({"<< /Type /Catalog /Pages 2 0 R >>", "<< /Count /A /Kids [] >>"}).GetPageCount(),
      Common::Exception);
}

TEST(PDFDoc, ReadsTheCatalog) {
  const struct {
    const char* entries;
    bool tagged, has_layers;
  } cases[] = {
      {"", false, false},
      {"/MarkInfo << /Marked true >> /OCProperties << /OCGs [3 0 R] /D << >> >>", true, true},
      {"/MarkInfo << /Marked 1 >> /OCProperties << /OCGs [] /D << >> >>", false, false},
      {"/MarkInfo true /OCProperties << /OCGs [3 0 R] >>", false, false},
      {"/OCProperties [1]", false, false},
  };
  // Tagged needs the boolean true, so /Marked 1 doesn't do. Layers need both a filled /OCGs and a
  // /D: the third case has an empty /OCGs, the fourth no /D, and the fifth an array in place of
  // the dictionary.
  for (const auto& c : cases) {
    const std::string catalog = std::string("<< /Type /Catalog /Pages 2 0 R ") + c.entries + " >>";
    const PDFDoc doc = MakeDoc({catalog, "<< /Count 0 /Kids [] >>", "<< /Type /OCG >>"});
    EXPECT_EQ(IMPL_FLX_PDFDocIsTagged(doc.GetSDFDoc()), c.tagged) << c.entries;
    EXPECT_EQ(doc.HasOC(), c.has_layers) << c.entries;
    EXPECT_EQ(IMPL_FLX_PDFDocGetOpenAction(doc.GetSDFDoc()), nullptr);
    EXPECT_EQ(IMPL_FLX_PDFDocGetStructTreeRoot(doc.GetSDFDoc()), nullptr);
    // Asking questions must not mark the document as changed.
    EXPECT_FALSE(doc.IsModified());
  }
}

// Apps may forget to ask whether a handle is valid.
TEST(PDFDoc, ThrowsForWhatIsNotThere) {
  PDFDoc doc;
  const SDF::SDFDoc& sdf_doc = doc.GetSDFDoc();
  const std::function<void()> calls[] = {
      [&] { doc.GetFirstBookmark().SetTitle(doc.GetFirstBookmark().GetTitle()); },
      [&] { doc.GetPageLabel(1).SetPrefix(UString()); },
      [&] { (void)doc.GetFieldIterator(UString(u"a"))->IsMergedWithWidget(); },
      [&] { OCG::Context(OCG::Config(IMPL_FLX_PDFDocGetOCGConfig(sdf_doc))); },
      [] { (void)OCG::Group().GetName(); },
      [] { FileSpec().SetDesc(UString()); },
      [] { Page().SetRotation(Page::e_90); },
  };
  // The difference of the pointers is the index of the call, which tells a failure apart in the
  // output.
  for (const auto& call : calls) EXPECT_THROW(call(), Common::Exception) << &call - calls;
}

TEST(PDFDoc, TellsWhetherThePasswordFits) {
  const SDF::EncryptedFile& security = SDF::s_encrypted_files[0];
  // The strings for /O and /U stand between angle brackets, so they are written as hex.
  const std::string encrypt = std::string("/Encrypt << /Filter /Standard /V 1 /R 2 /P -8 /O <") +
                              security.owner + "> /U <" + security.user + "> >> ";
  PDFDoc doc(SDF::PDFFile()
                 .Add(1, "<< /Type /Catalog /Pages 2 0 R >>")
                 .Add(2, "<< /Count 0 /Kids [] >>")
                 .AddXRef("/Root 1 0 R /ID [<31415926535897932384626433832795> <>] " + encrypt)
                 .Bytes());
  const auto open = [&doc](std::string_view password) {
    return doc.InitStdSecurityHandler(
        {reinterpret_cast<const std::uint8_t*>(password.data()), password.size()});
  };
  // The handler is tried twice on the same document, so a wrong password must leave it able to
  // accept the right one.
  EXPECT_FALSE(open("wrong"));
  EXPECT_TRUE(open("user"));
  EXPECT_EQ(doc.GetPageCount(), 0u);
}

}  // namespace
}  // namespace flx::PDF
