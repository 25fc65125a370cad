/*
 * Stamps text, pages and images onto documents, and shrinks images under given settings. The
 * stamper keeps its options between calls, so the kind of size chosen first decides which stamps
 * work until it is changed. The optimizer test stamps an image itself to fix its printed size,
 * then reads the width back from the saved file.
 */
#include <folivex/PDF/Tools/Stamper.h>

#include <vector>

#include <folivex/PDF/ColorPt.h>
#include <folivex/PDF/Content/ColorSpace.h>
#include <folivex/PDF/Content/Image.h>
#include <folivex/PDF/PDFDoc.h>
#include <folivex/PDF/Page.h>
#include <folivex/PDF/PageSet.h>
#include <folivex/PDF/Tools/Optimizer.h>
#include <folivex/SDF/Obj.h>
#include <folivex/SDF/SDFDoc.h>

#include "LumoraWinRT/LibraryTest.h"
#include "LumoraWinRT/Tools/TextPage.h"

namespace folivex::PDF {
namespace {

using StamperTest = LibraryTest;
using OptimizerTest = LibraryTest;

// One byte a sample, all mid gray, so side * side bytes fill the image exactly.
Ref<Image> MakeGrayImage(const Ref<PDFDoc>& doc, std::int32_t side) {
  const std::vector<std::uint8_t> samples(static_cast<std::size_t>(side * side), 0x80);
  return Image::Create(SDF::SDFDoc::New(doc), std::span(samples), side, side, 8,
                       ColorSpace::CreateDeviceGray());
}

TEST_F(StamperTest, StampsPages) {
  const Ref<PDFDoc> doc = PDFDoc::New(GetTwoPages());
  const Ref<PageSet> pages = PageSet::New(1, 2);
  const Ref<Stamper> stamper = Stamper::New(StamperSizeType::e_font_size, 20, 0);
  stamper->SetFontColor(ColorPt::New(1, 0, 0));
  stamper->SetOpacity(0.5);
  // More than a full turn is accepted: 405 is 360 + 45.
  stamper->SetRotation(405);
  stamper->SetAsBackground(true);
  stamper->SetAsAnnotation(false);
  stamper->SetAlignment(StamperHorizontalAlignment::e_horizontal_left,
                        StamperVerticalAlignment::e_vertical_top);
  stamper->SetPosition(0.1, 0.1, true);
  stamper->SetTextAlignment(StamperTextAlignment::e_align_right);
  stamper->ShowsOnPrint(true);
  stamper->ShowsOnScreen(false);
  EXPECT_FALSE(Stamper::HasStamps(doc, pages));
  stamper->StampText(doc, "Draft", pages);
  EXPECT_TRUE(Stamper::HasStamps(doc, pages));
  // As a background the stamp comes before the page's own content, so its text is read first.
  EXPECT_EQ(GetPageText(doc).substr(0, 5), "Draft");
  Stamper::DeleteStamps(doc, pages);
  EXPECT_FALSE(Stamper::HasStamps(doc, pages));

  const Ref<Page> source = OpenLines({"A page"})->GetPage(1);
  const Ref<Image> image = MakeGrayImage(PDFDoc::New(), 2);
  // A font size gives no measure for a page or an image, so both fail until SetSize picks an
  // absolute size.
  EXPECT_NE(GetFailure([&] { stamper->StampPage(doc, source, pages); }), S_OK);
  EXPECT_NE(GetFailure([&] { stamper->StampImage(doc, image, pages); }), S_OK);
  stamper->SetSize(StamperSizeType::e_absolute_size, 50, 50);
  stamper->SetPosition(0, 0);
  stamper->StampPage(doc, source, pages);
  EXPECT_EQ(GetPageText(doc).substr(0, 6), "A page");
  stamper->StampImage(doc, image, pages);

  // The values 4 here and 2 below lie outside what the library accepts; a cast lets them through
  // the compiler, so they are checked at run time.
  EXPECT_EQ(GetFailure([&] { Stamper::New(static_cast<StamperSizeType>(4), 1, 1); }) == S_OK, false);
  EXPECT_NE(GetFailure([&] { stamper->SetTextAlignment(static_cast<StamperTextAlignment>(2)); }), S_OK);
}

TEST_F(OptimizerTest, FollowsItsSettings) {
  // Builds a new document for each call, so one run cannot shrink the image for the next. It
  // returns the width found after saving and reopening, or 0 if no image is left.
  const auto optimize = [&](const Ref<OptimizerOptimizerSettings>& settings) {
    const Ref<PDFDoc> doc = PDFDoc::New(GetTwoPages());
    const Ref<Image> image = MakeGrayImage(doc, 200);
    const Ref<Stamper> stamper = Stamper::New(StamperSizeType::e_absolute_size, 10, 10);
    stamper->StampImage(doc, image, PageSet::New(1, 1));
    Optimizer::Optimize(doc, settings);
    std::int32_t width = 0;
    const Ref<SDF::SDFDoc> objects = SDF::SDFDoc::New(PDFDoc::New(doc->SaveToBufferAsync(2)->Get()));
    // Object 0 heads the list of free objects in a PDF and is never a real one.
    for (std::uint32_t i = 1; i < objects->GetXRefSize(); ++i) {
      const Ref<SDF::Obj> obj = objects->GetObj(i);
      if (obj->IsStream() && obj->FindObj("Width"))
        width = static_cast<std::int32_t>(obj->FindObj("Width")->GetNumber());
    }
    return width;
  };
  const Ref<OptimizerImageSettings> gray = OptimizerImageSettings::New();
  gray->SetCompressionMode(1);
  gray->SetQuality(8);
  gray->ForceRecompression(true);
  gray->ForceChanges(true);
  const Ref<OptimizerOptimizerSettings> settings = OptimizerOptimizerSettings::New();
  settings->SetGrayscaleImageSettings(gray);
  settings->SetTextSettings(OptimizerTextSettings::New());
  settings->SetMonoImageSettings(OptimizerMonoImageSettings::New());
  // 10 points at 150 and at 72 dots an inch.
  EXPECT_EQ(optimize(settings), 21);
  // What changes later counts too.
  gray->SetImageDPI(100, 72);
  EXPECT_EQ(optimize(settings), 10);
  // Mode 0 turns downsampling off, so all 200 samples stay.
  gray->SetDownsampleMode(0);
  EXPECT_EQ(optimize(settings), 200);
  Optimizer::Optimize(PDFDoc::New(GetTwoPages()));
}

}  // namespace
}  // namespace folivex::PDF
