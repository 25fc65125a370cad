/*
 * Checks how destinations are found, written and refused. MakeDocWith puts each form under test
 * into the same small document, where it can name a page directly, by number or through either of
 * the two kinds of name lookup. The writing test reads each result back, and the last tests cover
 * missing objects and objects that belong to no document.
 */
#include "PDF/Navigation/Destination.h"

#include <gtest/gtest.h>

#include "Common/Exception.h"
#include "PDF/Navigation/Action.h"
#include "PDF/TestDoc.h"
#include "SDF/Dict.h"
#include "SDF/WriteText.h"

namespace flx::PDF {
namespace {

using SDF::Obj;

// Object 6 is what each case is about; 4 and 5 are the pages.
PDFDoc MakeDocWith(const char* obj) {
  // Strings are looked up in the name tree of object 2 and names in the catalog's own /Dests, so
  // (a) is found but /a isn't. The entries with the value 7 exist but are no destinations.
  return MakeDoc({
      "<< /Type /Catalog /Pages 3 0 R /Dests << /old [5 0 R /FitH 7] /number 7 >> /Names 7 0 R >>",
      "<< /Names [(a) [4 0 R /FitB] (b) << /D [5 0 R /Fit] >> (c) 7] >>",
      "<< /Type /Pages /Count 2 /Kids [4 0 R 5 0 R] >>",
      "<< /Type /Page /Parent 3 0 R >>",
      "<< /Type /Page /Parent 3 0 R >>",
      obj,
      "<< /Dests 2 0 R >>",
  });
}

TEST(Destination, FindsItsPage) {
  // Page numbers count from 0 and lose their fraction: 1.7 becomes 1, the second page, which is
  // object 5. An unknown fit name such as /Fitness is read as e_Fit, but a missing one or a string
  // makes the destination invalid.
  const struct {
    const char* obj;
    // 0 when the handle isn't valid.
    std::uint32_t page_obj_num;
    Destination::FitType fit_type;
  } cases[] = {
      {"[4 0 R /XYZ]", 4, Destination::e_XYZ},
      {"[4 0 R /FitBV 3]", 4, Destination::e_FitBV},
      {"[4 0 R /Fitness]", 4, Destination::e_Fit},
      {"<< /D [5 0 R /FitR 1 2 3 4] >>", 5, Destination::e_FitR},
      {"[0 /Fit]", 4, Destination::e_Fit},
      {"[1.7 /Fit]", 5, Destination::e_Fit},
      // These pages don't exist, so the number itself comes back.
      {"[2 /Fit]", 6, Destination::e_Fit},
      {"[-1 /Fit]", 6, Destination::e_Fit},
      {"[99999999999 /Fit]", 6, Destination::e_Fit},
      {"(a)", 4, Destination::e_FitB},
      {"(b)", 5, Destination::e_Fit},
      {"(c)", 0, {}},
      {"(d)", 0, {}},
      {"/old", 5, Destination::e_FitH},
      {"/number", 0, {}},
      {"/a", 0, {}},
      {"[4 0 R]", 0, {}},
      {"[/XYZ 4 0 R]", 0, {}},
      {"[4 0 R (Fit)]", 0, {}},
      {"<< /D 7 >>", 0, {}},
      {"<< >>", 0, {}},
      {"7", 0, {}},
      {"null", 0, {}},
  };
  for (const auto& c : cases) {
    const PDFDoc doc = MakeDocWith(c.obj);
    const Destination dest(doc.GetSDFDoc().GetObj(6));
    ASSERT_EQ(dest.IsValid(), c.page_obj_num != 0) << c.obj;
    // An invalid destination has no page or fit type to ask for, so the {} in those cases is never
    // compared.
    if (!dest.IsValid()) continue;
    // A number that comes back in place of a page stands directly inside object 6 and reports the
    // number of that object.
    EXPECT_EQ(dest.GetPage()->GetObjNum(), c.page_obj_num) << c.obj;
    EXPECT_EQ(dest.GetFitType(), c.fit_type) << c.obj;
  }
  EXPECT_FALSE(Destination(nullptr).IsValid());
}

TEST(Destination, WritesAllKinds) {
  PDFDoc doc;
  doc.PagePushBack(doc.PageCreate());
  Obj* const page = doc.GetPage(1).GetSDFObj();
  const struct {
    Obj* dest;
    const char* parameters;
  } cases[] = {
      {IMPL_FLX_DestinationCreateXYZ(page, 1, 2, 0), " /XYZ 1 2 0]"},
      {IMPL_FLX_DestinationCreateFit(page), " /Fit]"},
      {IMPL_FLX_DestinationCreateFitH(page, 5), " /FitH 5]"},
      {IMPL_FLX_DestinationCreateFitV(page, 5), " /FitV 5]"},
      // Not normalised.
      {IMPL_FLX_DestinationCreateFitR(page, 30, 20, 10, 40), " /FitR 30 20 10 40]"},
      {IMPL_FLX_DestinationCreateFitB(page), " /FitB]"},
      {IMPL_FLX_DestinationCreateFitBH(page, 5), " /FitBH 5]"},
      {IMPL_FLX_DestinationCreateFitBV(page, 5), " /FitBV 5]"},
  };
  // The page must be written as a reference, and the parameters just as given, including the 0 of
  // /XYZ.
  for (const auto& c : cases) {
    EXPECT_EQ(SDF::WriteText(*c.dest->GetDirect()), "[" + SDF::WriteText(*page) + c.parameters);
    // Reading the result back must lead to the very same page object.
    EXPECT_EQ(Destination(c.dest).GetPage(), page);
  }
}

TEST(Destination, RefusesNull) {
  try {
    Destination().GetFitType();
    // Reached just when GetFitType returns; the test demands an exception.
    FAIL();
  } catch (const Common::Exception& e) {
    EXPECT_EQ(e.GetMessage(), "The Destination is not valid");
    EXPECT_EQ(e.GetLine(), 123);
  }
}

TEST(DestinationHostile, NeedsADocument) {
  // These dictionaries stand alone. Creating a destination or an action needs the document of the
  // object passed in, and here there is none, just as with null.
  SDF::Dict page, file;
  EXPECT_THROW(IMPL_FLX_DestinationCreateFit(&page), Common::Exception);
  EXPECT_THROW(IMPL_FLX_DestinationCreateFit(nullptr), Common::Exception);
  EXPECT_THROW(IMPL_FLX_ActionCreateGotoRemote(&file, 1), Common::Exception);
  EXPECT_THROW(IMPL_FLX_ActionCreateGotoRemote(nullptr, 1), Common::Exception);
}

}  // namespace
}  // namespace flx::PDF
