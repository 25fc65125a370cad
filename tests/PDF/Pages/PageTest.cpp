/*
 * Checks what a page reports about itself and how it is changed: inherited attributes, boxes,
 * rotation, display matrix, scaling and annotations. Small documents are built from text, so that
 * object numbers are known, and results are mostly compared as written text, which also shows
 * whether an object is held directly or by reference. Many checks call the IMPL_FLX functions on
 * the page's object, where the Page methods can't pass null, a position or an extra rotation.
 */
#include "PDF/Pages/Page.h"

#include <gtest/gtest.h>

#include <limits>

#include "Common/Exception.h"
#include "Common/Geometry/Matrix2D.h"
#include "Filters/Filter.h"
#include "Filters/FilterReader.h"
#include "PDF/Annots/Annot.h"
#include "PDF/Base/Rect.h"
#include "PDF/TestDoc.h"
#include "SDF/Dict.h"
#include "SDF/WriteText.h"

namespace flx::PDF {
namespace {

using SDF::Obj;

std::string ToText(const Rect& rect) { return SDF::WriteText(*rect.ToSDFArray()); }

// The page is object 3, with these entries; so is the only node above it, object 2.
PDFDoc MakePage(const std::string& page_entries, const std::string& node_entries = "") {
  return MakeDoc({"<< /Type /Catalog /Pages 2 0 R >>",
                  "<< /Type /Pages /Count 1 /Kids [3 0 R] " + node_entries + " >>",
                  "<< /Type /Page /Parent 2 0 R " + page_entries + " >>"});
}

// The page's own rotation wins over that of the node above, which supplies the resources. What
// neither has, and what is asked of a null page, is null.
TEST(Page, InheritsAttributes) {
  const PDFDoc doc = MakePage("/Rotate 90", "/Rotate 180 /Resources << /Font << >> >>");
  const Obj* const page = doc.GetPage(1).GetSDFObj();
  EXPECT_EQ(IMPL_FLX_PageFindInheritedAttribute(page, SDF::e_Rotate)->GetNumber(), 90);
  EXPECT_EQ(SDF::WriteText(*doc.GetPage(1).GetResourceDict()), "<</Font<<>>>>");
  EXPECT_EQ(IMPL_FLX_PageFindInheritedAttribute(page, "CropBox"), nullptr);
  EXPECT_EQ(IMPL_FLX_PageFindInheritedAttribute(nullptr, SDF::e_Rotate), nullptr);
}

// Object 2 is an array, so a Page made from it is as invalid as an empty one. Most questions then
// get a neutral answer, such as the default media box, but missing resources throw.
TEST(Page, TellsWhatIsNone) {
  const PDFDoc doc = MakeDoc({"<< /Type /Catalog /Pages 2 0 R >>", "[1]"});
  EXPECT_FALSE(Page().IsValid());
  EXPECT_FALSE(Page(doc.GetSDFDoc().GetObj(2)).IsValid());
  EXPECT_EQ(Page(doc.GetSDFDoc().GetObj(2)).GetContents(), nullptr);
  EXPECT_EQ(Page().GetIndex(), 0);
  EXPECT_EQ(ToText(IMPL_FLX_PageGetMediaBox(nullptr)), "[0 0 612 792]");
  try {
    (void)MakePage("").GetPage(1).GetResourceDict();
    ADD_FAILURE();
  } catch (const Common::Exception& e) {
    EXPECT_EQ(e.GetMessage(), "Page resources not found.");
    EXPECT_EQ(e.GetFunction(), "flx::PDF::IMPL_FLX_PageGetResourceDict");
  }
}

// The climb from page 1 goes through objects 4, 5 and 2 and then back to 5, a circle that the page
// itself is not part of, so comparing with the starting page wouldn't end it. Page 2 is its own
// parent. A value met before the circle closes, as the rotation in object 5, is still found.
TEST(PageHostile, EndsCirclesOfParents) {
  const PDFDoc doc = MakeDoc({
      "<< /Type /Catalog /Pages 2 0 R >>",
      "<< /Type /Pages /Count 2 /Kids [3 0 R 6 0 R] /Parent 5 0 R >>",
      "<< /Type /Page /Parent 4 0 R >>",
      "<< /Parent 5 0 R >>",
      "<< /Parent 2 0 R /Rotate 90 >>",
      "<< /Type /Page /Parent 6 0 R >>",
  });
  for (const int page_number : {1, 2}) {
    const Obj* const page = doc.GetPage(page_number).GetSDFObj();
    EXPECT_EQ(IMPL_FLX_PageFindInheritedAttribute(page, SDF::e_Resources), nullptr);
  }
  EXPECT_EQ(doc.GetPage(1).GetRotation(), Page::e_90);
}

// A malformed media box gives way to the default, and one without width gets a width of 0.0001.
// The other boxes are cut to the media box, not to the crop box: the trim box may reach 400 where
// the crop box ends at 300. Outside the media box, a crop box stays as it is but a trim box
// becomes empty. Without a trim box, the crop box counts.
TEST(Page, HasTheBoxesInEffect) {
  const struct {
    const char* entries;
    Page::Box type;
    const char* box;
  } cases[] = {
      {"", Page::e_media, "[0 0 612 792]"},
      {"/MediaBox [1 2 3]", Page::e_media, "[0 0 612 792]"},
      {"/MediaBox [0 0 0 792]", Page::e_media, "[0 0 0.0001 792]"},
      {"/MediaBox [612 792 0 0]", Page::e_media, "[612 792 0 0]"},
      {"/MediaBox [0 0 100 200]", Page::e_crop, "[0 0 100 200]"},
      {"/CropBox [-10 -10 700 900]", Page::e_crop, "[0 0 612 792]"},
      {"/CropBox [1000 1000 1100 1100]", Page::e_crop, "[1000 1000 1100 1100]"},
      {"/CropBox [5 5 5 100]", Page::e_crop, "[0 0 612 792]"},
      {"/CropBox [10 10 300 300]", Page::e_trim, "[10 10 300 300]"},
      {"/CropBox [10 10 300 300] /TrimBox [5 5 400 400]", Page::e_trim, "[5 5 400 400]"},
      {"/TrimBox [700 0 800 100]", Page::e_trim, "[0 0 0 0]"},
      {"/BleedBox [5 5 700 400]", Page::e_bleed, "[5 5 612 400]"},
      {"/ArtBox [5 5 6 6]", Page::e_art, "[5 5 6 6]"},
  };
  for (const auto& c : cases) {
    const PDFDoc doc = MakePage(c.entries);
    EXPECT_EQ(ToText(doc.GetPage(1).GetBox(c.type)), c.box) << c.entries;
    const PDFDoc inherited = MakePage("", c.entries);
    EXPECT_EQ(ToText(inherited.GetPage(1).GetBox(c.type)), c.box) << c.entries;
  }
}

TEST(Page, SetsBoxesOfItsOwn) {
  const PDFDoc doc = MakePage("", "/CropBox [0 0 10 10]");
  Obj* const page = doc.GetPage(1).GetSDFObj();
  // The box goes to the page, with its corners as given, and the node's box that other pages might
  // inherit stays.
  IMPL_FLX_PageSetBox(page, Page::e_crop, Rect(20, 20, 5, 5));
  EXPECT_EQ(SDF::WriteText(*page->FindObj(SDF::e_CropBox)), "[20 20 5 5]");
  EXPECT_EQ(SDF::WriteText(*doc.GetSDFDoc().GetObj(2)->FindObj(SDF::e_CropBox)), "[0 0 10 10]");

  // The box in effect has its corners sorted, 5 5 20 20, and remembers the array it was read from,
  // so that Update can write the change back to the page.
  Rect box = IMPL_FLX_PageGetCropBox(page);
  box.x2 = 30;
  EXPECT_TRUE(box.Update());
  EXPECT_EQ(SDF::WriteText(*page->FindObj(SDF::e_CropBox)), "[5 5 30 20]");
}

// Fractions are cut off, then whole turns are taken away: 450 becomes 90 and -90 becomes 270. What
// is not a quarter turn, or no number, counts as 0. The last value is too large for 32 bits.
TEST(Page, NormalisesTheRotation) {
  const struct {
    const char* rotate;
    Page::Rotate rotation;
  } cases[] = {
      {"-90", Page::e_270}, {"450", Page::e_90},  {"45", Page::e_0},   {"90.9", Page::e_90},
      {"/A", Page::e_0},    {"180", Page::e_180}, {"-0.5", Page::e_0}, {"3600000000090", Page::e_90},
  };
  for (const auto& c : cases) {
    const PDFDoc doc = MakePage("", std::string("/Rotate ") + c.rotate);
    EXPECT_EQ(doc.GetPage(1).GetRotation(), c.rotation) << c.rotate;
  }
  // A quarter turn swaps width and height: the box is 10 wide and 30 high, whatever the order of
  // its corners.
  const PDFDoc doc = MakePage("/Rotate 90 /MediaBox [10 0 0 30]");
  Page page = doc.GetPage(1);
  EXPECT_EQ(IMPL_FLX_PageGetPageWidth(page.GetSDFObj(), Page::e_media), 30);
  EXPECT_EQ(IMPL_FLX_PageGetPageHeight(page.GetSDFObj(), Page::e_media), 10);
  page.SetRotation(Page::e_270);
  EXPECT_EQ(page.GetSDFObj()->FindObj(SDF::e_Rotate)->GetNumber(), 270);
}

// The corner of the page that is displayed at the origin, whatever the rotation.
TEST(Page, PutsTheDisplayedCornerAtTheOrigin) {
  const PDFDoc doc = MakePage("/MediaBox [110 220 10 20]");
  Page page = doc.GetPage(1);
  // Lower left, upper left, upper right, lower right.
  const double corners[][2] = {{10, 20}, {10, 220}, {110, 220}, {110, 20}};
  for (int rotation = 0; rotation < 4; ++rotation) {
    for (const bool flip_y : {false, true}) {
      // The same total comes once from the extra rotation alone and once from the page alone, and
      // must give the same matrix.
      for (const int own_rotation : {0, rotation}) {
        page.SetRotation(static_cast<Page::Rotate>(own_rotation));
        const auto extra = static_cast<Page::Rotate>((rotation - own_rotation + 4) % 4);
        const Common::Matrix2D matrix =
            IMPL_FLX_PageGetDefaultMatrixForBox(page.GetSDFObj(), flip_y, Page::e_media, extra);
        // Turning clockwise brings the next corner to the lower left, and down there is up when flipped.
        const double* const origin = corners[(4 - rotation + (flip_y ? 1 : 0)) % 4];
        const double* const opposite = corners[(4 - rotation + (flip_y ? 3 : 2)) % 4];
        double x = origin[0], y = origin[1];
        matrix.Map(x, y);
        EXPECT_EQ(x, 0) << rotation << flip_y;
        EXPECT_EQ(y, 0) << rotation << flip_y;
        x = opposite[0], y = opposite[1];
        matrix.Map(x, y);
        EXPECT_EQ(x, rotation % 2 ? 200 : 100) << rotation << flip_y;
        EXPECT_EQ(y, rotation % 2 ? 100 : 200) << rotation << flip_y;
      }
    }
  }
  // An extra rotation outside the four values adds nothing. The page's own quarter turn is left,
  // which takes the lower left corner to the upper left, at a height of 612, the former width.
  page.SetRotation(Page::e_90);
  const Common::Matrix2D matrix = IMPL_FLX_PageGetDefaultMatrix(page.GetSDFObj(), false, Rect(0, 0, 612, 792),
                                                                static_cast<Page::Rotate>(7));
  double x = 0, y = 0;
  matrix.Map(x, y);
  EXPECT_EQ(x, 0);
  EXPECT_EQ(y, 612);
}

std::string ReadData(const Obj& stream) {
  const std::unique_ptr<Filters::Filter> data = stream.GetDecodedStream();
  std::vector<std::uint8_t> bytes;
  Filters::FilterReader(*data).ReadAll(bytes);
  return {bytes.begin(), bytes.end()};
}

// Scaling puts a stream with a cm operator in front of the contents, in an array of the page's
// own, since page 2 uses the old array too. The second call finds that stream by its marker and
// multiplies the factor, 2 * 2 = 4, instead of adding another. Boxes the page lacked are written
// as well, 612 * 4 = 2448 wide.
TEST(Page, ScalesItsCopyOfSharedContents) {
  const PDFDoc doc = MakeDoc({"<< /Type /Catalog /Pages 2 0 R >>", "<< /Count 2 /Kids [3 0 R 4 0 R] >>",
                              "<< /Type /Page /Contents 5 0 R /Annots [<< /Rect [1 1 9 9] >> << /A 1 >>] >>",
                              "<< /Type /Page /Contents 5 0 R >>", "[6 0 R 6 0 R]",
                              "<< /Length 1 >>\nstream\nn\nendstream"});
  Page page = doc.GetPage(1);
  page.Scale(2);
  page.Scale(2);
  const Obj* const contents = page.GetContents();
  ASSERT_EQ(contents->Size(), 3u);
  EXPECT_EQ(ReadData(*contents->GetAt(0)), "4 0 0 4 0 0 cm ");
  EXPECT_EQ(contents->GetAt(0)->FindObj("__folivex_xform")->GetNumber(), 4);
  EXPECT_EQ(contents->GetAt(1)->GetObjNum(), 6u);
  for (const SDF::StdName box :
       {SDF::e_CropBox, SDF::e_MediaBox, SDF::e_BleedBox, SDF::e_TrimBox, SDF::e_ArtBox})
    EXPECT_EQ(SDF::WriteText(*page.GetSDFObj()->FindObj(box)), "[0 0 2448 3168]");
  EXPECT_EQ(SDF::WriteText(*page.GetSDFObj()->FindObj(SDF::e_Annots)), "[<</Rect[4 4 36 36]>> <</A 1>>]");
  EXPECT_EQ(SDF::WriteText(*doc.GetPage(2).GetContents()->GetDirect()), "[6 0 R 6 0 R]");
}

// A bad factor, box or annotation rectangle must be found before anything is written, so the
// page's text is compared before and after. The last page has no contents, and is left alone
// without an exception.
TEST(Page, ScalesAllOrNothing) {
  const struct {
    const char* entries;
    double scale;
    bool throws;
  } cases[] = {
      {"/Contents 2 0 R", 0, true},
      {"/Contents 2 0 R", -1, true},
      {"/Contents 2 0 R /TrimBox [1 2]", 2, true},
      {"/Contents 2 0 R /Annots [<< /Rect [1 2 3 /A] >>]", 2, true},
      {"/CropBox [1 2 3 4]", 2, false},
  };
  for (const auto& c : cases) {
    const PDFDoc doc = MakePage(c.entries);
    Page page = doc.GetPage(1);
    const std::string before = SDF::WriteText(*page.GetSDFObj()->GetDirect());
    if (c.throws) {
      EXPECT_THROW(page.Scale(c.scale), Common::Exception) << c.entries;
    } else {
      page.Scale(c.scale);
    }
    EXPECT_EQ(SDF::WriteText(*page.GetSDFObj()->GetDirect()), before) << c.entries;
  }
}

// An empty annotation and one made from an array are passed over. Those taken in get a /P entry
// that refers to the page.
TEST(Page, TakesAnnotations) {
  const PDFDoc doc = MakePage("");
  Page page = doc.GetPage(1);
  page.AnnotPushBack(Annot());
  page.AnnotPushBack(Annot(doc.GetSDFDoc().CreateIndirectArray()));
  EXPECT_EQ(page.GetNumAnnots(), 0u);
  Obj* const annot = doc.GetSDFDoc().CreateIndirectDict();
  page.AnnotPushBack(Annot(annot));
  // The same by its direct object, and a direct one twice.
  IMPL_FLX_PageAnnotInsert(page.GetSDFObj(), 0, annot->GetDirect());
  IMPL_FLX_PageAnnotInsert(page.GetSDFObj(), 1, new SDF::Dict);
  // Position 9 is beyond the three annotations there are, so this one goes to the end.
  IMPL_FLX_PageAnnotInsert(page.GetSDFObj(), 9, page.GetAnnot(1));
  EXPECT_TRUE(page.GetSDFObj()->FindObj(SDF::e_Annots)->IsIndirect());
  const std::string reference = SDF::WriteText(*annot);
  EXPECT_EQ(SDF::WriteText(*page.GetSDFObj()->FindObj(SDF::e_Annots)->GetDirect()),
            "[" + reference + " <</P 3 0 R>> " + reference + " <</P 3 0 R>>]");
  EXPECT_EQ(SDF::WriteText(*annot->GetDirect()), "<</P 3 0 R>>");
  EXPECT_EQ(page.GetAnnot(4), nullptr);
}

// The annotation is given by its direct object, though the array holds a reference. Its popup,
// object 5, goes with it unless another annotation still names it. Of two equal entries only the
// last is removed.
TEST(Page, RemovesAnnotationsWithTheirPopups) {
  const struct {
    const char* name;
    const char *annots, *left;
  } cases[] = {
      {"own popup", "[4 0 R 5 0 R 6 0 R]", "[6 0 R]"},
      {"shared popup", "[4 0 R 5 0 R << /Popup 5 0 R >>]", "[5 0 R <</Popup 5 0 R>>]"},
      {"listed twice", "[4 0 R 6 0 R 4 0 R]", "[4 0 R 6 0 R]"},
      {"not there", "[6 0 R null]", "[6 0 R null]"},
  };
  for (const auto& c : cases) {
    const std::string page = std::string("<< /Type /Page /Annots ") + c.annots + " >>";
    const PDFDoc doc = MakeDoc({"<< /Type /Catalog /Pages 2 0 R >>", "<< /Count 1 /Kids [3 0 R] >>", page,
                                "<< /Popup 5 0 R /P 3 0 R >>", "<< /Parent 4 0 R >>", "<< >>"});
    IMPL_FLX_PageAnnotRemove(doc.GetPage(1).GetSDFObj(), doc.GetSDFDoc().GetObj(4)->GetDirect());
    EXPECT_EQ(SDF::WriteText(*doc.GetPage(1).GetSDFObj()->FindObj(SDF::e_Annots)), c.left) << c.name;
  }
  // Here the popup is a direct dictionary that the array doesn't list.
  const PDFDoc doc = MakePage("/Annots [<< /Popup << >> >>]");
  IMPL_FLX_PageAnnotRemove(doc.GetPage(1).GetSDFObj(), doc.GetPage(1).GetAnnot(0));
  EXPECT_EQ(doc.GetPage(1).GetNumAnnots(), 0u);
}

}  // namespace
}  // namespace flx::PDF
