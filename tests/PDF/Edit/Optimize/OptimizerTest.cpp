/*
 * Runs the optimizer over small documents built in memory and checks what it shrinks, recodes,
 * merges, renames or must leave alone. The documents give their objects fixed numbers, often 100
 * for an image and 101 for a form, so that a test can read the same object before and after. Most
 * tests make one call to Optimize; one goes through Begin, ProcessPage and ProcessNextImage in
 * that order. Tests of JBIG2 also save the document before they look at an image. The last two
 * tests cover ProcessAnnotation, which decides whether and where an annotation shows.
 */
#include "PDF/Edit/Optimize/Optimizer.h"

#include <gmock/gmock.h>

#include <random>

#include "PDF/Annots/Annot.h"
#include "PDF/Content/PagesDoc.h"
#include "PDF/Font/Font.h"
#include "PDF/Image/Image.h"
#include "PDF/Render/DrawnPage.h"

namespace flx::PDF {
namespace {

using SDF::Obj;
using Settings = Optimizer::ImageSettings;
using testing::HasSubstr;

// The default seed gives the same bytes on each run. Random bytes hardly compress, so an image
// made of them gets smaller by losing pixels rather than by better packing.
std::string MakeNoise(std::size_t size) {
  std::mt19937 random;
  std::string bytes(size, 0);
  for (char& byte : bytes) byte = static_cast<char>(random());
  return bytes;
}

// One byte a pixel: with the 60 by 60 size below, an image needs exactly 3600 bytes of data.
const std::string s_gray = "/BitsPerComponent 8 /ColorSpace /DeviceGray ";
const std::string s_square = "/Subtype /Image /Width 60 /Height 60 ";
// Ties the names in the content to object numbers: a test that uses this has to add its image as
// 100 and its form as 101.
const std::string s_resources = "/Resources << /XObject << /I 100 0 R /F 101 0 R >> >> ";
// 300 dpi.
const std::string s_draw = "q 14.4 0 0 14.4 0 0 cm /I Do Q ";

Obj* Get(const PDFDoc& doc, std::uint32_t obj_num) { return doc.GetSDFDoc().GetObj(obj_num); }
int GetWidth(const PDFDoc& doc, std::uint32_t obj_num) { return Image(Get(doc, obj_num)).GetImageWidth(); }

// Resolution is pixels * 72 / points. 60 pixels over 14.4 points are 300 dpi and come down to 30
// pixels, which is 150 dpi; over 21.6 points they are 200 dpi and stay. The use with the lowest
// resolution decides, as the image has to serve that one too.
TEST(Optimizer, JudgesAnImageByItsLargestUse) {
  const std::string annot = "/Annots [<< /Subtype /Stamp /Rect [0 0 72 72] /AP << /N 101 0 R >> >>]";
  // In "in a form, twice" the matrices multiply: 7.2 points first, then 7.2 * 2 = 14.4, so the
  // larger use has 300 dpi. "larger units" doubles 14.4 to 28.8 points, or 150 dpi, and nothing is
  // left to gain. An image drawn without size still keeps 5 pixels.
  const struct {
    const char* name;
    std::string content, page_entries;
    int width;
  } cases[] = {
      {"300 dpi", s_draw, "", 30},
      {"200 dpi", "21.6 0 0 21.6 0 0 cm /I Do", "", 60},
      {"turned", ".7071 -.7071 .7071 .7071 0 0 cm " + s_draw, "", 30},
      {"also drawn large", s_draw + "72 0 0 72 0 0 cm /I Do", "", 60},
      {"in a form, twice", "7.2 0 0 7.2 0 0 cm /F Do 2 0 0 2 0 0 cm /F Do", "", 30},
      {"without size", "0 0 0 0 0 0 cm /I Do", "", 5},
      {"larger units", s_draw, "/UserUnit 2", 60},
      {"shared with an appearance", s_draw, annot, 60},
      {"behind an error", "/Missing Do " + s_draw, "", 30},
      {"in a pattern", "/Pattern cs /P scn 0 0 9 9 re f", "", 30},
      {"in a soft mask", "14.4 0 0 14.4 0 0 cm /M gs 0 0 9 9 re f", "", 30},
      {"also in a glyph", s_draw + "BT /T 1 Tf (a) Tj ET", "", 60},
  };
  for (const auto& c : cases) {
    // Every case gets the same objects, and only the content and the page entries choose which of
    // them lead to image 100.
    PDFDoc doc = PagesDoc()
                     .AddPage(c.content,
                              "/Resources << /XObject << /I 100 0 R /F 101 0 R >> /Pattern << /P 102 0 R >> "
                              "/Font << /T 103 0 R >> /ExtGState << /M << /SMask << /S /Alpha /G 101 0 R >> "
                              ">> >> >> " +
                                  c.page_entries)
                     .AddStream(100, s_square + s_gray, MakeNoise(3600))
                     .AddForm(101, "/I Do", s_resources + "/Group << /S /Transparency >>")
                     .AddTilingPattern(102, s_draw, "/PaintType 1 " + s_resources)
                     .AddType3Font(103, "/I Do", s_resources)
                     .Open();
    Optimizer().Optimize(doc);
    EXPECT_EQ(GetWidth(doc, 100), c.width) << c.name;
  }
}

// Without the garbage, what follows it would mean something else.
TEST(Optimizer, LeavesGarbledContentAlone) {
  // The double spaces reveal a rewrite, as they would not survive it. Between BX and EX a PDF may
  // hold unknown operators, so the second content can be rewritten despite its x.
  for (const std::string content : {"1 0 0 rg  x 0 0 9 9 re f", "BX x EX 0  0  9 9 re f"}) {
    PDFDoc doc = PagesDoc().AddPage(content).Open();
    Optimizer().Optimize(doc);
    EXPECT_EQ(GetContentText(doc.GetPage(1).GetContents()) == content, content[0] == '1') << content;
  }
}

// Samples that are looked up or compared by exact value must not be blurred: indexes point into a
// palette, and a colour key hides the grey values 0 to 9. Such images stay Flate even when JPEG is
// forced.
TEST(Optimizer, EncodesImagesAsIsSafe) {
  const std::string indexed = "/BitsPerComponent 8 /ColorSpace [/Indexed /DeviceRGB 1 <ff0000 0000ff>] ";
  // Downsampling is off here, so that a width of 60 together with JPEG shows recoding alone.
  const Settings forced_jpeg = {.m_compression_mode = Settings::e_jpeg,
                                .m_downsample_mode = Settings::e_off,
                                .m_force_recompression = true,
                                .m_force_changes = true};
  // The palette case ends with 3 components because mixing pixels needs colours, not indexes. 3599
  // bytes are one short of 60 * 60, and that image stays as it is. At 30 pixels wide, a limit of
  // 90 pixels would leave 30 * 3 rows a slice; the image stays whole at 60 instead.
  const struct {
    const char* name;
    std::string entries;
    std::size_t size;
    Settings settings;
    int width, components;
    Image::CompressionKind kind;
  } cases[] = {
      {"forced", s_gray, 3600, forced_jpeg, 60, 1, Image::e_dct},
      {"indexes", indexed, 3600, forced_jpeg, 60, 1, Image::e_flate},
      {"palette", indexed + "/Decode [0 255]", 3600, {.m_force_changes = true}, 30, 3, Image::e_flate},
      {"colour key", s_gray + "/Mask [0 9]", 3600, forced_jpeg, 60, 1, Image::e_flate},
      {"fine colour key", s_gray + "/Mask [0 9]", 3600, {}, 60, 1, Image::e_flate},
      {"matte", s_gray + "/SMask 101 0 R", 3600, {}, 60, 1, Image::e_flate},
      {"short data", s_gray, 3599, {}, 60, 1, Image::e_flate},
      {"never enlarged", s_gray, 3600, {.m_resample_dpi = 600}, 60, 1, Image::e_flate},
      {"uncompressed", s_gray, 3600, {.m_compression_mode = Settings::e_none}, 30, 1, Image::e_other},
      {"three rows a slice", s_gray, 3600, {.m_max_pixels = 90}, 60, 1, Image::e_flate},
  };
  for (const auto& c : cases) {
    PDFDoc doc = PagesDoc()
                     .AddPage(s_draw, s_resources)
                     .AddStream(100, s_square + c.entries + " /StructParent 7", MakeNoise(c.size))
                     .AddStream(101, s_square + s_gray + "/Matte [0]", MakeNoise(3600))
                     .Open();
    // The settings are passed twice, since the cases hold both colour and grey images and each
    // kind has its own argument.
    Optimizer().Optimize(doc, c.settings, c.settings);
    const Image image(Get(doc, 100));
    EXPECT_EQ(image.GetImageWidth(), c.width) << c.name;
    EXPECT_EQ(image.GetComponentNum(), c.components) << c.name;
    EXPECT_EQ(image.GetCompressionKind(), c.kind) << c.name;
    EXPECT_TRUE(image.GetSDFObj()->FindObj("StructParent")) << c.name;
    // Only the palette case starts out with /Decode. Its [0 255] describes one component of
    // indexes and would be wrong for the RGB samples that replace them.
    EXPECT_FALSE(image.GetDecodeArray()) << c.name;
    EXPECT_EQ(GetWidth(doc, 101), 60) << c.name;
  }
}

// 600 pixels over 40 points are 1080 dpi, so 540 dpi halves the image, 180 takes a sixth and 720
// takes two thirds, or 400 pixels. 1 dpi would leave less than one pixel, and the result stops at
// 5.
TEST(Optimizer, DownsamplesJPEGByAnyScale) {
  // 1080 dpi: black above white.
  const std::string samples = std::string(600 * 300, '\0') + std::string(600 * 300, '\xFF');
  for (const auto& [dpi, width] :
       {std::pair{540.0, 300}, {270.0, 150}, {180.0, 100}, {720.0, 400}, {1.0, 5}}) {
    DrawnPage page("40 0 0 40 0 0 cm /I Do", "/XObject << /I 5 0 R >>");
    page.AddStream(5, "/Subtype /Image /Width 600 /Height 600 " + s_gray, samples);
    // The limit of 2000 dpi lies above the 1080 of the image, so the first pass turns it into a
    // JPEG at full size and leaves the scaling to the second.
    const Settings to_jpeg = {.m_compression_mode = Settings::e_jpeg,
                              .m_max_dpi = 2000,
                              .m_force_recompression = true,
                              .m_force_changes = true};
    Optimizer().Optimize(page.GetDoc(), {}, to_jpeg);
    Optimizer().Optimize(page.GetDoc(), {}, {.m_resample_dpi = dpi});
    EXPECT_EQ(Image(Get(page.GetDoc(), 5)).GetCompressionKind(), Image::e_dct);
    EXPECT_EQ(GetWidth(page.GetDoc(), 5), width);
    // The square covers 40 * 40 = 1600 points and its upper half is black, hence 800. A flipped or
    // lost half would show, while the tolerance of 40 allows for a blurred edge.
    EXPECT_NEAR(page.GetInk(), 800, 40) << dpi;
  }
}

// With /Decode [1 0] a mask paints its one bits. Stripes of 40 rows take turns between fully
// painted and half painted, so three quarters of 1600 points are inked: 1200. The width of 167 is
// 40 points at 300 dpi, rounded up from 166.7.
TEST(Optimizer, MakesBitonalImagesJBIG2AtTheSave) {
  std::string rows;
  for (int y = 0; y < 800; ++y) rows += std::string(100, y / 40 % 2 ? '\x0F' : '\xFF');
  DrawnPage page("40 0 0 40 0 0 cm /I Do", "/XObject << /I 5 0 R >>");
  page.AddStream(5, "/Subtype /Image /Width 800 /Height 800 /ImageMask true /Decode [1 0]", rows);
  Optimizer optimizer;
  // Rewriting the content would rename the resources, and the image could no longer be found as /I
  // after the save.
  optimizer.m_rewrite_content = false;
  optimizer.Optimize(page.GetDoc());
  page.GetDoc().GetSDFDoc().Save(SDF::SaveRemoveUnused, nullptr, "%PDF-1.7");
  const Image image(page.GetPage().GetResourceDict()->FindObj("XObject")->FindObj("I"));
  EXPECT_EQ(image.GetCompressionKind(), Image::e_jbig2);
  EXPECT_EQ(image.GetImageWidth(), 167);
  EXPECT_NEAR(page.GetInk(), 1200, 40);
}

// The large image has 800 * 72 / 40 = 1440 dpi and must come back bit for bit, so neither scaling
// nor the loss of a speck is allowed. The small one, 80 by 80 in 800 bytes, is expected to end up
// in another coding.
TEST(Optimizer, CanCodeFineBitonalImagesWithoutLoss) {
  std::string rows;
  std::mt19937 random;
  // Specks in every eighth byte.
  for (int i = 0; i < 800 * 100; ++i) rows += static_cast<char>(random() % 8 == 0 ? 1 << random() % 8 : 0);
  DrawnPage page("40 0 0 40 0 0 cm /I Do /J Do", "/XObject << /I 5 0 R /J 6 0 R >>");
  const std::string entries = "/Subtype /Image /BitsPerComponent 1 /ColorSpace /DeviceGray";
  page.AddStream(5, entries + " /Width 800 /Height 800", rows);
  page.AddStream(6, entries + " /Width 80 /Height 80", rows.substr(0, 800));
  Optimizer().Optimize(page.GetDoc(), {}, {},
                       {.m_compression_mode = Optimizer::MonoImageSettings::e_lossless_jbig2});
  page.GetDoc().GetSDFDoc().Save(SDF::SaveRemoveUnused, nullptr, "%PDF-1.7");
  const SDF::Obj& images = *page.GetPage().GetResourceDict()->FindObj("XObject");
  // The images are taken by position, the fine one first, because the rewritten content may have
  // given them new names.
  const Image fine(images.DictBegin().Value());
  EXPECT_EQ(fine.GetCompressionKind(), Image::e_jbig2);
  std::vector<std::uint8_t> samples;
  Filters::FilterReader(*fine.GetImageData()).ReadAll(samples);
  // Comparing with both ends also fails on a different length, not just on different bytes.
  EXPECT_TRUE(
      std::equal(samples.begin(), samples.end(), SDF::AsBytes(rows).begin(), SDF::AsBytes(rows).end()));
  EXPECT_NE(Image((++images.DictBegin()).Value()).GetCompressionKind(), Image::e_jbig2);
}

// 10 * 20 pixels are twice the limit of 100. Five rows are black, ten grey and five white, and
// each row is 2 points high: black fills y 30 to 40, grey 10 to 30 and white 0 to 10. The points
// below check that the slices keep their order and place.
TEST(Optimizer, SlicesImagesWithTooManyPixels) {
  DrawnPage page("40 0 0 40 0 0 cm /I Do", "/XObject << /I 5 0 R >>");
  page.AddStream(5, "/Subtype /Image /Width 10 /Height 20 " + s_gray,
                 std::string(50, '\0') + std::string(100, '\x80') + std::string(50, '\xFF'));
  Optimizer().Optimize(page.GetDoc(), {}, {.m_max_pixels = 100});
  // Object 5 now has resources of its own, with the slices in them, so the reference from the page
  // still leads to the whole picture.
  EXPECT_EQ(ListResources(Get(page.GetDoc(), 5), "XObject"), "Im0 Im1 Im2 ");
  EXPECT_EQ(page.At(20, 33), black);
  EXPECT_EQ(page.At(20, 26), (RGB{128, 128, 128}));
  EXPECT_EQ(page.At(20, 13), (RGB{128, 128, 128}));
  EXPECT_EQ(page.At(20, 6), white);
}

// Page 1 is passed with false, and its image 102 keeps its size; page 2 is passed with true, and
// both 100 and 103 shrink. The lengths 3600, 3601 and 3602 keep the three images from being equal
// streams.
TEST(Optimizer, WorksStepByStep) {
  PDFDoc doc = PagesDoc()
                   .AddPage(s_draw, "/Resources << /XObject << /I 102 0 R >> >> /Thumb 100 0 R")
                   .AddPage(s_draw, s_resources +
                                        "/Annots [<< /Subtype /Stamp /Rect [0 0 14.4 14.4] "
                                        "/AP << /N 101 0 R >> >>]")
                   .AddStream(100, s_square + s_gray, MakeNoise(3600))
                   .AddForm(101, "/J Do", "/Resources << /XObject << /J 103 0 R >> >>")
                   .AddStream(102, s_square + s_gray, MakeNoise(3601))
                   .AddStream(103, s_square + s_gray, MakeNoise(3602))
                   .Open("", "/PieceInfo << >>");
  Optimizer optimizer;
  optimizer.m_rewrite_content = false;
  // Image 103 is drawn only by the appearance of the stamp, so it is reached through the
  // annotations.
  optimizer.m_process_annotations = true;
  optimizer.Begin(doc);
  optimizer.ProcessPage(doc.GetPage(1), false);
  optimizer.ProcessPage(doc.GetPage(2), true);
  // Two images are waiting. The first call returns true as one is left, and the second handles
  // that one and returns false.
  EXPECT_TRUE(optimizer.ProcessNextImage());
  EXPECT_FALSE(optimizer.ProcessNextImage());
  EXPECT_EQ(GetWidth(doc, 100), 30);
  EXPECT_EQ(GetWidth(doc, 102), 60);
  EXPECT_EQ(GetWidth(doc, 103), 30);
  EXPECT_EQ(GetContentText(doc.GetPage(1).GetContents()), s_draw);
  EXPECT_FALSE(doc.GetPage(1).GetSDFObj()->FindObj("Thumb"));
  // The steps leave the catalog alone, whereas a full Optimize drops its /PieceInfo.
  EXPECT_TRUE(doc.GetSDFDoc().GetRoot()->FindObj("PieceInfo"));
}

// Both streams hold the same data, so the dictionaries decide. Two layers with equal entries still
// differ, as a viewer can switch each by itself, and a form without /Resources depends on where it
// is drawn.
TEST(Optimizer, MergesOnlyStreamsThatMeanTheSame) {
  const auto form = [](const std::string& resources) {
    return "/Type /XObject /Subtype /Form /BBox [0 0 1 1] /Resources << " + resources + " >> ";
  };
  // In "one object twice", 110 equals 111 but not 112, so a note that 110 was already matched is
  // not enough; the pair has to be remembered. In the cycle, the two forms are equal as long as
  // they are taken to be equal on the way round.
  const struct {
    const char* name;
    std::string first, second;
    bool merges;
  } cases[] = {
      {"but for the name", form("") + "/Name /A", form("") + "/Name /B", true},
      {"through equal objects", form("/A 110 0 R"), form("/A 111 0 R"), true},
      {"in a cycle", form("/A 101 0 R"), form("/A 100 0 R"), true},
      {"one object twice", form("/A 110 0 R /B 110 0 R"), form("/A 111 0 R /B 112 0 R"), false},
      {"null against a key", form("/A null"), form("/B 1"), false},
      {"two layers", form("") + "/OC 113 0 R", form("") + "/OC 114 0 R", false},
      {"no resources", "/Subtype /Form", "/Subtype /Form", false},
      {"an appearance", form("") + "/X << /AP << /N << /On 101 0 R >> >> >>",
       form("") + "/X << /AP << /N << /On 101 0 R >> >> >>", false},
  };
  for (const auto& c : cases) {
    PDFDoc doc = PagesDoc()
                     .AddStream(100, c.first, "q Q")
                     .AddStream(101, c.second, "q Q")
                     .Add(102, "[[101 0 R]]")
                     .Add(110, "[1]")
                     .Add(111, "[1]")
                     .Add(112, "[2]")
                     .Add(113, "<< /Type /OCG /Name (a) >>")
                     .Add(114, "<< /Type /OCG /Name (a) >>")
                     .Open();
    Optimizer().Optimize(doc);
    // Object 102 refers to 101 from a nested array. After a merge that reference has to lead to
    // 100.
    EXPECT_EQ(Get(doc, 102)->GetAt(0)->GetAt(0), Get(doc, c.merges ? 100 : 101)) << c.name;
  }
}

// The limit lies between 99 and 100 bytes. The digit 4 is valid hex as well, so the same data
// works behind /ASCIIHexDecode. A /Predictor without a filter has no effect at first, but would
// garble the data if it were kept for the new filter.
TEST(Optimizer, CompressesPlainStreams) {
  const struct {
    const char* entries;
    std::size_t size;
    bool is_compressed;
  } cases[] = {{"", 99, false},
               {"", 100, true},
               {"/Filter [/ASCIIHexDecode]", 100, true},
               {"/DecodeParms << /Predictor 12 >>", 100, true},
               {"/Type /Metadata", 100, false}};
  for (const auto& c : cases) {
    PDFDoc doc = PagesDoc().AddStream(100, c.entries, std::string(c.size, '4')).Open();
    // The decoded text is read before the optimizer runs, to compare with it afterwards.
    const std::string data = GetContentText(Get(doc, 100));
    Optimizer().Optimize(doc);
    EXPECT_EQ(Get(doc, 100)->GetRawStreamLength() < c.size, c.is_compressed) << c.entries;
    EXPECT_EQ(GetContentText(Get(doc, 100)), data) << c.entries;
  }
}

// A name without a resource keeps page 1 as it was, while page 2 is rewritten and its form becomes
// Fm0. Form 101 is rewritten too, although page 1 also draws it.
TEST(Optimizer, RewritesOnlyWhatItCanReadWhole) {
  PDFDoc doc = PagesDoc()
                   .AddPage("/F Do /Missing Do", s_resources + "/PieceInfo << >> /AF []")
                   .AddPage("/F   Do", s_resources)
                   .AddPage("BT /Missing 9 Tf (a) Tj ET", s_resources)
                   .AddImage(100)
                   .AddForm(101, "1   g /I Do", s_resources + "/PieceInfo << >>")
                   .Open("", "/PieceInfo << >> /DSS << >>");
  Optimizer().Optimize(doc);
  EXPECT_EQ(GetContentText(doc.GetPage(1).GetContents()), "/F Do /Missing Do");
  EXPECT_THAT(GetContentText(doc.GetPage(3).GetContents()), HasSubstr("/Missing"));
  EXPECT_EQ(ListResources(doc.GetPage(2).GetSDFObj(), "XObject"), "Fm0 ");
  EXPECT_EQ(GetContentText(Get(doc, 101)), "1 g|/Im0 Do|");
  // Object 1 is the catalog and 10 the first page. /PieceInfo goes from both and from the form,
  // even where the content itself stays; /DSS and /AF remain.
  for (const Obj* const dict : {Get(doc, 1), Get(doc, 10), Get(doc, 101)})
    EXPECT_FALSE(dict->FindObj("PieceInfo"));
  EXPECT_TRUE(Get(doc, 1)->FindObj("DSS") && Get(doc, 10)->FindObj("AF"));
}

// Font 101 is also listed in the form's default resources, where a field may need characters that
// no page shows, so it is not embedded.
TEST(Optimizer, EmbedsFontsThatOnlyPagesUse) {
  PDFDoc doc = PagesDoc()
                   .AddPage("BT /A 9 Tf (ab) Tj /B 9 Tf (c) Tj ET",
                            "/Resources << /Font << /A 100 0 R /B 101 0 R >> >>")
                   .Add(100, "<< /Type /Font /Subtype /Type1 /BaseFont /Helvetica >>")
                   .Add(101, "<< /Type /Font /Subtype /Type1 /BaseFont /Courier >>")
                   .Open("", "/AcroForm << /DR << /Font << /B 101 0 R >> >> >>");
  // Asking for subsets alone must not embed a font that has no file in the document.
  Optimizer().Optimize(doc, {}, {}, {}, {.m_subset_fonts = true});
  EXPECT_FALSE(Font(Get(doc, 100)).IsEmbedded());
  Optimizer().Optimize(doc, {}, {}, {}, {.m_embed_fonts = true});
  const Font font(Get(doc, 100));
  EXPECT_TRUE(font.IsEmbedded());
  EXPECT_TRUE(font.IsVisible('b'));
  // The c is drawn with the other font only, so the embedded subset leaves it out.
  EXPECT_FALSE(font.IsVisible('c'));
  EXPECT_FALSE(Font(Get(doc, 101)).IsEmbedded());
}

// Forms 101 to 140 each draw the next one twice, so following every use would reach form 141 2^40
// times, about a trillion. Pattern 142 paints with itself and would never end. The test finishes
// only if repeated and circular uses are cut short.
TEST(OptimizerHostile, EndsOnFormsThatDrawEachOtherTwice) {
  PagesDoc file;
  file.AddPage("/F Do", s_resources).AddImage(100);
  for (int form = 101; form < 141; ++form) {
    file.AddForm(form, "/F Do /F Do",
                 "/Resources << /XObject << /F " + std::to_string(form + 1) + " 0 R >> >>");
  }
  PDFDoc doc =
      file.AddForm(141, "/Pattern cs /P scn 0 0 1 1 re f", "/Resources << /Pattern << /P 142 0 R >> >>")
          .AddTilingPattern(142, "/Pattern cs /P scn 0 0 1 1 re f",
                            "/PaintType 1 /Resources << /Pattern << /P 142 0 R >> >>")
          .Open();
  Optimizer().Optimize(doc);
  EXPECT_THAT(GetContentText(Get(doc, 142)), HasSubstr("re|f|"));
}

// The page is 612 points wide: a box from 562 to 662 keeps 50 of its 100 points, and one that
// starts at 612 shows nothing. Flag 2 hides an annotation, and an appearance of no height has
// nothing to show.
TEST(ProcessAnnotation, PlacesWhatShows) {
  const struct {
    const char* entries;
    bool shows;
    double visible_width;
  } cases[] = {
      {"/Rect [200 300 300 350] /AP << /N 100 0 R >>", true, 100},
      {"/Rect [562 300 662 350] /AP << /N 100 0 R >>", true, 50},
      {"/Rect [612 300 712 350] /AP << /N 100 0 R >>", false, 0},
      {"/Rect [200 300 300 350] /AP << /N 100 0 R >> /F 2", false, 0},
      {"/Rect [200 300 300 350] /AP << /N 101 0 R >>", false, 0},
      {"/Rect [200 300 300 350] /C [0] /F 1", false, 0},
  };
  for (const auto& c : cases) {
    const PDFDoc doc = PagesDoc()
                           .AddPage("")
                           .AddStream(100, "/BBox [0 0 100 50]", "")
                           .AddStream(101, "/BBox [0 0 100 0]", "")
                           .Add(102, std::string("<< /Subtype /Square ") + c.entries + " >>")
                           .Open();
    Annot annot(Get(doc, 102));
    Common::Matrix2D matrix;
    Rect box;
    ASSERT_EQ(ProcessAnnotation(doc.GetPage(1), annot, matrix, box), c.shows) << c.entries;
    // The matrix and the box are checked only for an annotation that shows.
    if (!c.shows) continue;
    // The box of the appearance has the size of /Rect, so the matrix only moves it. The visible
    // box is in the appearance's own coordinates and therefore starts at 0, not at 200 or 562.
    EXPECT_EQ(matrix, Common::Matrix2D(1, 0, 0, 1, annot.GetRect().x1, 300));
    EXPECT_TRUE(box.IsEqual(Rect(0, 0, c.visible_width, 50)));
  }
}

// The square has no /AP, so its appearance has to be made for the occasion. Writing it into the
// annotation would mark the document as modified.
TEST(ProcessAnnotation, MakesAnAppearanceWithoutChangingTheDocument) {
  const PDFDoc doc = PagesDoc().AddPage("").Add(100, "<< /Subtype /Square /Rect [0 0 9 9] /C [0] >>").Open();
  Annot annot(Get(doc, 100));
  Common::Matrix2D matrix;
  Rect box;
  EXPECT_TRUE(ProcessAnnotation(doc.GetPage(1), annot, matrix, box));
  EXPECT_FALSE(doc.IsModified());
}

}  // namespace
}  // namespace flx::PDF
