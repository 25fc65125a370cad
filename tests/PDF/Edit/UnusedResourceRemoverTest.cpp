/*
 * Checks which named resources survive RemoveUnusedResources. Tests build a small document in
 * which pages, forms, patterns, fonts or masks draw images by name, run the removal and list the
 * names that are left. The rule behind the expected lists is that a name goes once all content
 * that could look it up is known not to use it. When that can't be told, the names stay.
 */
#include "PDF/Edit/UnusedResourceRemover.h"

#include <gtest/gtest.h>

#include "PDF/Content/PagesDoc.h"

namespace flx::PDF {
namespace {

// Two pages that inherit resources with the images A and B, and ways to draw A.
PDFDoc MakeDoc(std::string_view first, std::string_view second = "", const std::string& second_entries = "",
               const std::string& catalog_entries = "") {
  // X, P and T draw A, and M reaches it through form 103 as its mask. Form 108 uses the shared
  // dictionary as its own, while 109 has an empty one. The last code of T is more than a signed
  // 32-bit number holds, so its range can't be taken at its word.
  return PagesDoc()
      .AddPage(first)
      .AddPage(second, second_entries)
      .Add(100,
           "<< /XObject << /A 101 0 R /B 102 0 R /X 103 0 R /PS 104 0 R >> /Pattern << /P 105 0 R >> /Font "
           "<< /T 106 0 R >> "
           "/ExtGState << /M << /SMask << /S /Alpha /G 103 0 R >> >> >> "
           "/Shading << /S << /ShadingType 2 >> >> >>")
      .AddImage(101)
      .AddImage(102)
      .AddForm(103, "/A Do", "/Group << /S /Transparency >>")
      .AddStream(104, "/Subtype /PS", "")
      .AddTilingPattern(105, "/A Do")
      .AddType3Font(106, "/A Do", "/FirstChar -5 /LastChar 4000000000")
      .AddForm(108, "", "/Resources 100 0 R")
      .AddForm(109, "", "/Resources << >>")
      .Open("/Resources 100 0 R", catalog_entries);
}

std::string ListNames(const PDFDoc& doc) {
  // Object 2 is the node from which both pages inherit their resources.
  const SDF::Obj* const root = doc.GetSDFDoc().GetObj(2);
  return ListResources(root, "XObject") + ListResources(root, "Shading");
}

constexpr const char* s_all = "A B PS X S ";

TEST(UnusedResources, GoUnlessContentDrawsThem) {
  // PS stays even if nothing draws it. With /M the name X goes although its form is still used as
  // the mask, and A stays because that form has no resources of its own. A name that can't be
  // found keeps everything.
  const struct {
    const char *content, *left;
  } cases[] = {
      {"", "PS "},
      {"/B Do /S sh", "B PS S "},
      {"/X Do", "A PS X "},
      {"/Pattern CS /P SCN 0 0 1 1 re S", "A PS "},
      {"/M gs 0 0 1 1 re f", "A PS "},
      {"BT /T 1 Tf 0 0 Td (b) Tj ET /B Do", "A B PS "},
      {"/Missing Do", s_all},
  };
  for (const auto& c : cases) {
    PDFDoc doc = MakeDoc("", c.content);
    RemoveUnusedResources(doc);
    EXPECT_EQ(ListNames(doc), c.left) << c.content;
  }
}

TEST(UnusedResources, StayWhereOthersReachThem) {
  // Form 103 has no resources, so as an appearance it gives no hint where A is looked up, and
  // everything stays. In the last row form 109 has its own, and the 7 among the annotations is
  // passed over.
  const struct {
    const char *page_entries, *catalog_entries, *left;
  } cases[] = {
      {"/Annots [<< /AP << /N << /On 108 0 R >> >> >>]", "", s_all},
      {"/Annots [<< /AP << /D 103 0 R >> >>]", "", s_all},
      {"", "/AcroForm << /DR << /XObject << /F 108 0 R >> >> >>", s_all},
      {"/Annots [<< /AP << /N 109 0 R >> >> 7]", "", "PS "},
  };
  for (const auto& c : cases) {
    PDFDoc doc = MakeDoc("", "", c.page_entries, c.catalog_entries);
    RemoveUnusedResources(doc);
    EXPECT_EQ(ListNames(doc), c.left) << c.page_entries << c.catalog_entries;
  }
  PDFDoc doc = MakeDoc("");
  // With this option set everything stays, although neither page draws anything.
  RemoveUnusedResources(doc, {true});
  EXPECT_EQ(ListNames(doc), s_all);
}

TEST(UnusedResources, StayForAFormThatFindsThemOnEachPage) {
  PDFDoc doc = PagesDoc()
                   .AddPage("/X Do", "/Resources << /XObject << /X 100 0 R /I 101 0 R >> >>")
                   .AddPage("/X Do", "/Resources << /XObject << /X 100 0 R /I 102 0 R /J 103 0 R >> >>")
                   .AddForm(100, "/I Do /X Do", "/Resources << /XObject << /J 103 0 R >> >>")
                   .AddImage(101)
                   .AddImage(102)
                   .AddImage(103)
                   .Open();
  RemoveUnusedResources(doc);
  EXPECT_EQ(ListResources(doc.GetPage(2).GetSDFObj(), "XObject"), "I X ");
  EXPECT_EQ(ListResources(doc.GetSDFDoc().GetObj(100), "XObject"), "");
}

TEST(UnusedResourcesHostile, ResourcesThatAreTheirOwnShadings) {
  // Object 100 is also its own /Shading, so removing unused shadings can take entries from the
  // dictionary that is being worked through.
  PDFDoc doc = PagesDoc()
                   .AddPage("", "/Resources 100 0 R")
                   .Add(100, "<< /Shading 100 0 R /XObject << /I 101 0 R >> >>")
                   .AddImage(101)
                   .Open();
  RemoveUnusedResources(doc);
  EXPECT_EQ(ListResources(doc.GetPage(1).GetSDFObj(), "XObject"), "");
}

}  // namespace
}  // namespace flx::PDF
