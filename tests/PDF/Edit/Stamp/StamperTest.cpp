/*
 * Checks where stamps land, how they look, which layers and resources they add and what is left
 * after they are deleted. A test configures a Stamper, stamps text, an image or a page onto a set
 * of pages, and then looks at rendered pixels or at the objects of the document. The pixel tests
 * draw on a page of 40 by 40 and compare the box of the ink with one worked out by hand. Stamp
 * repeats the content of the last stamping call with the current settings, so the order of calls
 * on a stamper matters.
 */
#include "PDF/Edit/Stamp/Stamper.h"

#include <gmock/gmock.h>

#include <cmath>

#include "Common/Exception.h"
#include "PDF/Content/PagesDoc.h"
#include "PDF/Edit/PageText.h"
#include "PDF/Forms/FormPage.h"
#include "PDF/Pages/PageSet.h"
#include "PDF/Render/DrawnPage.h"

namespace flx::PDF {
namespace {

using SDF::Obj;

const UString s_text(u"Draft");

// Red on the left, blue on the right.
void StampImage(Stamper& stamper, PDFDoc& doc) {
  // This document ends with the function, before the stamped page is drawn, so the stamped
  // document needs its own copy of the image.
  PDFDoc source;
  const std::uint8_t samples[] = {255, 0, 0, 0, 0, 255};
  stamper.StampImage(doc,
                     Image::Create(source.GetSDFDoc(), samples, 2, 1, 8, ColorSpace::CreateDeviceRGB(),
                                   ImageInputFilter::e_none),
                     PageSet(1));
}

// The same, from a page that is cropped and on its side.
void StampPage(Stamper& stamper, PDFDoc& doc) {
  // The crop box is 10 wide and 20 high, red below and blue above. Turned clockwise by 90 it is 20
  // by 10 with red on the left, like the image. /G sets the opacity back to 1 inside the page, so
  // the stamp's opacity has to act on the page as a whole.
  const PDFDoc source = PagesDoc()
                            .AddPage("/G gs 1 0 0 rg 50 70 10 10 re f 0 0 1 rg 50 80 10 10 re f",
                                     "/CropBox [50 70 60 90] /Rotate 90 "
                                     "/Resources << /ExtGState << /G << /ca 1 >> >> >>")
                            .Open();
  stamper.StampPage(doc, source.GetPage(1), PageSet(1));
}

Rect FindInk(DrawnPage& page) {
  // Starts inside out, so that the first pixel found sets all four sides. Without ink it comes
  // back as it is.
  Rect box(40, 40, 0, 0);
  for (int y = 0; y < 40; ++y) {
    for (int x = 0; x < 40; ++x) {
      // White and pure green both have green at 255 and don't count as ink. Red or blue at half
      // opacity on white has 128 and does.
      if (page.At(x, y).green < 200) box.Unite(Rect(x, y, x + 1, y + 1));
    }
  }
  return box;
}

TEST(Stamper, LandsAlikeAtAllRotationsAndCropBoxes) {
  for (const auto stamp : {StampImage, StampPage}) {
    // Variants 4 to 7 repeat the rotations as annotations, with /Rotate from 360 to 630, which
    // must act like 0 to 270.
    for (int variant = 0; variant < 8; ++variant) {
      SCOPED_TRACE(variant);
      // The content leaves a scale of 2 and an open q behind. A stamp that inherited them would
      // come out at the wrong size and place.
      DrawnPage page("2 0 0 2 0 0 cm q", "",
                     "/MediaBox [0 0 99 99] /CropBox [7 20 47 60] /Rotate " + std::to_string(variant * 90));
      // Half of 40 gives a box of 20 by 20, in which the 2 by 1 image becomes 20 by 10. With 2
      // left free on the right and 4 at the top it covers x 18 to 38 and y 26 to 36.
      Stamper stamper(Stamper::e_relative_scale, 0.5, 0.5);
      stamper.SetAlignment(Stamper::e_horizontal_right, Stamper::e_vertical_top);
      stamper.SetPosition(2, 4);
      stamper.SetOpacity(0.5);
      stamper.SetAsAnnotation(variant >= 4);
      stamp(stamper, page.GetDoc());
      EXPECT_TRUE(FindInk(page).IsEqual(Rect(18, 26, 38, 36)));
      // Half red on white: 255 stays, and 0 becomes 128.
      EXPECT_EQ(page.At(20, 30), (RGB{255, 128, 128}));
      EXPECT_EQ(page.At(36, 30), (RGB{128, 128, 255}));
    }
  }
}

TEST(Stamper, TurnsClockwiseAndFitsWhatIsTurned) {
  DrawnPage page("0 1 0 rg 0 0 40 2 re f");
  // A width of 0 leaves the width to follow from the height. 450 degrees act as 90, so the turned
  // image is 1 by 2, and a height of 20 makes it 10 wide. The position is a share of the page:
  // 0.25 * 40 = 10.
  Stamper stamper(Stamper::e_absolute_size, 0, 20);
  stamper.SetRotation(450);
  stamper.SetAlignment(Stamper::e_horizontal_left, Stamper::e_vertical_bottom);
  stamper.SetPosition(0.25, 0, true);
  // Behind the content, the green strip covers the lowest 2 units of the stamp, so the ink starts
  // at y 2 instead of 0.
  stamper.SetAsBackground(true);
  StampImage(stamper, page.GetDoc());
  EXPECT_TRUE(FindInk(page).IsEqual(Rect(10, 2, 20, 20)));
  // Turned clockwise, the left side of the image is at the top.
  EXPECT_EQ(page.At(15, 18), red);
  EXPECT_EQ(page.At(15, 3), blue);
}

TEST(Stamper, CentresLinesAlongTheTurnedText) {
  for (const int angle : {0, 90, 180, 270}) {
    DrawnPage page("", "", "/Rotate 90");
    Stamper stamper(Stamper::e_relative_scale, 0.8, 0.8);
    stamper.SetRotation(angle);
    stamper.SetTextAlignment(Stamper::e_align_center);
    stamper.StampText(page.GetDoc(), UString(u"H\r\nHHHHHH\rH"), PageSet(1));
    const Rect ink = FindInk(page);
    // The longest line nearly fills 0.8 * 40 = 32. At 90 and 270 degrees it runs up or down the
    // page, so the height is measured there.
    EXPECT_NEAR(angle % 180 ? ink.y2 - ink.y1 : ink.x2 - ink.x1, 31, 2) << angle;
    // The two sides of a box centred on 20 add up to 40.
    EXPECT_NEAR(ink.x1 + ink.x2, 40, 2) << angle;
    EXPECT_NEAR(ink.y1 + ink.y2, 40, 2) << angle;
  }
}

TEST(Stamper, HidesFromTheScreen) {
  DrawnPage page("");
  Stamper stamper(Stamper::e_font_size, 12, 0);
  // The document that the font is made in ends with this statement, so SetFont has to keep what
  // StampText needs later.
  stamper.SetFont(Font::CreateStandardType1Font(PDFDoc().GetSDFDoc(), Font::e_times_bold));
  stamper.SetShowOnScreen(false);
  stamper.StampText(page.GetDoc(), s_text, PageSet(1));
  const Obj* const group = IMPL_FLX_PDFDocGetOCGs(page.GetDoc().GetSDFDoc())->GetAt(0);
  EXPECT_STREQ(group->FindObj("Usage")->FindObj("View")->FindObj("ViewState")->GetName(), "OFF");
  EXPECT_STREQ(group->FindObj("Usage")->FindObj("Print")->FindObj("PrintState")->GetName(), "ON");
}

TEST(Stamper, RefusesBeforeAnyPageChanges) {
  PDFDoc doc = PagesDoc().AddPage("").Open();
  Stamper stamper(Stamper::e_font_size, 12, 0);
  // The cases share one stamper and run in order. A setter that fails must leave the font size in
  // force, or the image and page cases wouldn't be refused for it. Stamp comes before the calls
  // that could set a content type.
  const std::pair<std::function<void()>, const char*> cases[] = {
      {[&] { stamper.SetSize(Stamper::SizeType{}, 1, 1); }, "Not a valid SizeType"},
      {[&] { stamper.SetSize(Stamper::e_font_size, 0, 1); }, "font size must be greater than 0"},
      {[&] { stamper.SetAlignment(Stamper::HorizontalAlignment{2}, {}); }, "Horizontal alignment must be"},
      {[&] { stamper.SetAlignment({}, Stamper::VerticalAlignment{5}); }, "Vertical alignment must be"},
      {[&] { stamper.SetTextAlignment(Stamper::TextAlignment{2}); }, "enum value is out of range"},
      {[&] { stamper.SetFont(Font()); }, "A NULL pointer can't be imported"},
      {[&] { stamper.Stamp(doc, PageSet(1)); }, "content type was not set"},
      {[&] { StampImage(stamper, doc); }, "Font sizes cannot be applied to image stamps"},
      {[&] { StampPage(stamper, doc); }, "Font sizes cannot be applied to PDF::Page stamps"},
      {[&] { stamper.StampText(doc, s_text, PageSet(1, 2)); }, "does not exist"},
      {[&] { stamper.StampText(doc, UString(u"\n"), PageSet(1)); }, "is empty"},
      {[&] { stamper.StampText(doc, UString(u"\uE987"), PageSet(1)); }, "No installed font has the text"},
      {[&] { Stamper(Stamper::e_absolute_size, INFINITY, 0).StampText(doc, s_text, PageSet(1)); }, "finite"},
  };
  for (const auto& [call, message] : cases) {
    try {
      call();
      // Reached if the call didn't throw; the remaining cases still run.
      ADD_FAILURE() << message;
    } catch (const Common::Exception& error) {
      EXPECT_THAT(error.GetMessage(), testing::HasSubstr(message));
    }
  }
  // One case names page 2, which doesn't exist, together with page 1. Pages must be checked before
  // the first is changed, or page 1 would hold a stamp here.
  EXPECT_TRUE(doc.GetPage(1).GetContents()->IsStream());
  EXPECT_FALSE(doc.HasOC());
}

TEST(Stamper, DeletesStampsWithoutTrace) {
  PDFDoc doc = PagesDoc().AddPage("q /I Do").AddPage("/I Do").AddPage("").AddImage(100).Open(
      "/Resources << /XObject << /I 100 0 R >> >>");
  Stamper stamper(Stamper::e_relative_scale, 0.5, 0.5);
  stamper.SetOpacity(0.5);
  stamper.StampText(doc, s_text, PageSet(1, 2));
  // Page 1 now gets the same text a second time, behind its content, so deleting has to remove
  // stamps on both sides of it.
  stamper.SetAsBackground(true);
  stamper.Stamp(doc, PageSet(1));
  doc.GetSDFDoc().Save(0, nullptr, "%PDF-1.7");
  // The document has 3 pages; a set that runs past the end is no error here.
  EXPECT_FALSE(Stamper::HasStamps(doc, PageSet(3, 9)));

  Stamper::DeleteStamps(doc, PageSet(2));
  EXPECT_FALSE(Stamper::HasStamps(doc, PageSet(2)));
  EXPECT_TRUE(Stamper::HasStamps(doc, PageSet(1)));
  Stamper::DeleteStamps(doc, PageSet(1, 3));
  // The open q has to come back as it was, without whatever was put around it for the stamps.
  EXPECT_EQ(GetContentText(doc.GetPage(1).GetContents()), "q /I Do");
  EXPECT_EQ(ListResources(doc.GetPage(1).GetSDFObj(), "XObject"), "I ");
  EXPECT_FALSE(doc.GetPage(1).GetResourceDict()->FindObj("ExtGState"));
  // Without object streams the dictionaries stand in the file as plain text, where the expression
  // can find them. Removing unused objects first makes a hit mean that something still refers to
  // it.
  const auto file =
      doc.GetSDFDoc().Save(SDF::SaveRemoveUnused | SDF::SaveNoObjectStreams, nullptr, "%PDF-1.7");
  EXPECT_THAT(std::string(file.begin(), file.end()), Not(testing::ContainsRegex("Watermark|OCProp|Font")));
}

TEST(Stamper, KeepsTheLayersOfStampsThatRemain) {
  PDFDoc doc = PagesDoc().AddPage("").Open();
  Stamper stamper(Stamper::e_font_size, 12, 0);
  stamper.StampText(doc, s_text, PageSet(1));
  stamper.SetAsAnnotation(true);
  // The same text again, this time as an annotation, which DeleteStamps leaves alone below.
  stamper.Stamp(doc, PageSet(1));
  // Taken before the deletion and read after it, so the list has to be changed in place.
  const Obj* const groups = IMPL_FLX_PDFDocGetOCGs(doc.GetSDFDoc());
  const Obj* const of_annotation = groups->GetAt(1);
  Stamper::DeleteStamps(doc, PageSet(1));
  ASSERT_EQ(groups->Size(), 1);
  EXPECT_EQ(groups->GetAt(0), of_annotation);
  EXPECT_EQ(IMPL_FLX_PDFDocGetOCGConfig(doc.GetSDFDoc())->FindObj("AS")->Size(), 2);
}

TEST(Stamper, CopiesOfALargeSharedDictionaryOnlyWhatThePageNeeds) {
  std::string names;
  for (int i = 0; i < 100; ++i) names += "/I" + std::to_string(i) + " 100 0 R ";
  PDFDoc doc = PagesDoc()
                   .AddPage("/I7 Do")
                   .AddPage("/F Do")
                   .AddImage(100)
                   .AddForm(101, "/I8 Do")
                   .Open("/Resources << /XObject << /F 101 0 R " + names + ">> >>");
  Stamper(Stamper::e_font_size, 12, 0).StampText(doc, s_text, PageSet(1, 2));
  // The shared dictionary has 101 names. Page 1 ends up with the image it draws and its stamp.
  EXPECT_EQ(ListResources(doc.GetPage(1).GetSDFObj(), "XObject"), "Fm0 I7 ");
  // What a form without resources needs counts too.
  EXPECT_EQ(ListResources(doc.GetPage(2).GetSDFObj(), "XObject"), "F Fm1 I8 ");
}

TEST(Stamper, ListsTheLayersOfAFileWithoutAList) {
  // The group is reached through a membership dictionary, and the catalog has no /OCProperties.
  // The list made for the stamp has to take in group 101 as well, which gives 2 entries.
  PDFDoc doc = PagesDoc()
                   .AddPage("/OC /M BDC EMC", "/Resources << /Properties << /M 100 0 R >> >>")
                   .Add(100, "<< /Type /OCMD /OCGs [101 0 R] >>")
                   .Add(101, "<< /Type /OCG /Name (a) >>")
                   .Open();
  Stamper(Stamper::e_font_size, 12, 0).StampText(doc, s_text, PageSet(1));
  const Obj* const groups = doc.GetSDFDoc().GetRoot()->FindObj("OCProperties")->FindObj("OCGs");
  ASSERT_EQ(groups->Size(), 2U);
  EXPECT_EQ(groups->GetAt(0)->GetObjNum(), 101U);
}

TEST(Stamper, SetsHebrewFromRightToLeft) {
  PDFDoc doc = PagesDoc().AddPage("").Open();
  Stamper(Stamper::e_font_size, 12, 0).StampText(doc, UString(u"\u05D0\u05D1 12"), PageSet(1));
  // GetText reads from the left, so the first letter of the string comes last.
  EXPECT_EQ(GetText(doc.GetPage(1)), "12 \u05D1\u05D0\n");
}

TEST(Stamper, LeavesTheFieldsOfAStampedPageBehind) {
  FormPage source("/FT /Tx /V (x)");
  DrawnPage page("");
  Stamper(Stamper::e_relative_scale, 1, 1).StampPage(page.GetDoc(), source.GetDoc().GetPage(1), PageSet(1));
  EXPECT_GT(page.GetInk(), 1);
  // The look of the field is copied, as the ink shows, but the form that it belongs to must not
  // come along.
  EXPECT_EQ(page.GetDoc().GetSDFDoc().GetRoot()->FindObj(SDF::e_AcroForm), nullptr);
}

}  // namespace
}  // namespace flx::PDF
