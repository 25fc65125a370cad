/*
 * Draws pages with images through the display list cache and compares the pixels with those of a
 * plain element reader. MakePage builds the document; ImagePage draws it both ways and reaches
 * into the cached build of page 1. Equal pixels alone cannot show that stored samples were used,
 * so EraseLevels overwrites them with zeros, after which a cached drawing has to differ from a
 * fresh one. Where an edit or a new color setting must drop the samples, the same zeros must not
 * show. Further tests cover failing storage, impossible sizes, encryption, and threads that draw
 * while the document or the cache changes.
 */
#include <thread>

#include <gmock/gmock.h>

#include "CMS/CMSBase.h"
#include "PDF/Content/Read/ElementReader.h"
#include "PDF/DispCache/CachedDoc.h"
#include "PDF/DispCache/DispListBuilder.h"
#include "PDF/DispCache/HybridReader.h"
#include "PDF/Image/Draw/CachedImage.h"
#include "PDF/Image/Draw/ILevelFile.h"
#include "PDF/Image/Image.h"
#include "PDF/Render/PDFRasterizer.h"
#include "SDF/Indirect.h"
#include "SDF/Security/StdSecurityHandler.h"

namespace flx::PDF {
namespace {

using Pixels = std::vector<std::uint8_t>;
constexpr int s_image = 100, s_gray_image = 101, s_stencil = 102;

// The result depends on the size alone, so documents made alike hold the same image. Byte i is the
// low byte of i * i / 128: bytes 0 to 11 are 0, and byte 12 is 1, from 144 / 128.
std::string MakeSamples(std::size_t size) {
  std::string samples(size, 0);
  for (std::size_t i = 0; i < size; ++i) samples[i] = static_cast<char>(i * i >> 7);
  return samples;
}

// The images have 200 by 200 samples, and the first one fills as many units unless the matrix says otherwise.
PagesDoc MakePage(const std::string& entries = "/BitsPerComponent 8 /ColorSpace /DeviceRGB",
                  std::size_t size = 120000, const std::string& matrix = "200 0 0 200 0 0") {
  // Objects 101 and 102 are added whatever the entries say, so the entries may name them as /SMask
  // or /Mask. The red fill color matters for /ImageMask, which paints with the current color.
  const std::string start = "/Subtype /Image /Width 200 /Height 200 ";
  PagesDoc pages;
  pages.AddPage("1 0 0 rg " + matrix + " cm /I Do", "/Resources << /XObject << /I 100 0 R >> >>");
  pages.AddStream(s_image, start + entries, MakeSamples(size));
  pages.AddStream(s_gray_image, start + "/BitsPerComponent 8 /ColorSpace /DeviceGray", MakeSamples(40000));
  return pages.AddStream(s_stencil, start + "/ImageMask true", MakeSamples(5000));
}

struct ImagePage : CachedDoc {
  using CachedDoc::CachedDoc;

  // The margin at the top and at the left is left out.
  Pixels Draw(IPDFElementReader& reader, double scale, int margin) {
    // With scale 1.5 and margin 130 the side is 170 pixels. The matrix turns y around: page point
    // (0, 200) lands at (-130, -130), outside the buffer, and the bottom edge of the page at 170.
    const int side = static_cast<int>(200 * scale) - margin;
    Pixels pixels(std::size_t{4} * side * side, 255);
    const DocLock lock(GetSDFDoc(), false);
    PDFRasterizer().GetRasterizer().Rasterize(
        reader, doc->GetPage(1),
        {.buffer = pixels.data(),
         .width = side,
         .height = side,
         .device_matrix = {scale, 0, 0, -scale, -1.0 * margin, 1.0 * side}});
    return pixels;
  }
  Pixels DrawCached(double scale, int margin = 0) {
    return Draw(*CreateViewElementReader(*doc), scale, margin);
  }
  Pixels DrawFresh(double scale, int margin = 0) { return Draw(*CreateElementReader(), scale, margin); }

  SDF::Indirect* GetObj(int obj_num) { return GetSDFDoc()->GetImpl().GetObj(obj_num); }
  DispHandle GetBuild() { return GetCache().GetDispView(GetPage(1), BuildDispList); }
  // For a drawing that any level would do for.
  CachedImageHandle Request(Disp& disp, int obj_num, std::uint32_t out_comp_num = 3, bool is_image = true) {
    const auto coarsest = [](const CachedImage&) { return CachedImage::LevelRange(7, 7); };
    return disp.GetCachedImage(Image(GetObj(obj_num)), {out_comp_num, false, coarsest}, is_image);
  }
  // Zeros where the decoded image was, which only a drawing that doesn't decode it again can show.
  void EraseLevels() {
    const DispHandle build = GetBuild();
    // The component count has to be the one the drawing asked for, 1 for a stencil and 3
    // otherwise, or the request would not reach the record that the drawing filled.
    const CachedImageHandle image = Request(*build, s_image, Image(GetObj(s_image)).IsImageMask() ? 1 : 3);
    // A failed assertion leaves this helper but not the test that called it.
    ASSERT_TRUE(image->HasFlag(CachedImage::e_complete));
    EXPECT_FALSE(image->m_data || image->m_data2);
    const Pixels zeros(image->GetTotalSize());
    // The levels lie either in memory or in a file, and one run of zeros from the start covers
    // their total size.
    if (image->m_pixels) {
      std::copy(zeros.begin(), zeros.end(), image->m_pixels);
    } else {
      EXPECT_TRUE(image->mp_level_file->Write(0, zeros));
    }
  }
};

TEST(DispImages, ASecondDrawingIsTheSameAndDecodesNothing) {
  // The second case is cut short: 70001 bytes make 116 full rows of 600 bytes and 401 bytes of the
  // next.
  const struct {
    const char* entries;
    std::size_t size;
  } cases[] = {
      {"/BitsPerComponent 8 /ColorSpace /DeviceRGB", 120000},
      {"/BitsPerComponent 8 /ColorSpace /DeviceRGB", 70001},
      {"/BitsPerComponent 8 /ColorSpace /DeviceCMYK", 160000},
      {"/BitsPerComponent 8 /ColorSpace /DeviceGray /Decode [1 0]", 40000},
      {"/BitsPerComponent 1 /ColorSpace /DeviceGray /Decode [1 0]", 5000},
      {"/BitsPerComponent 1 /ColorSpace [/Indexed /DeviceRGB 1 <ff000000ff00>]", 5000},
      {"/BitsPerComponent 2 /ColorSpace [/Indexed /DeviceGray 3 <ff804000>]", 10000},
      {"/BitsPerComponent 8 /ColorSpace /DeviceRGB /Mask [0 99 0 200 0 255]", 120000},
      {"/BitsPerComponent 8 /ColorSpace /DeviceRGB /SMask 101 0 R", 120000},
      {"/BitsPerComponent 8 /ColorSpace /DeviceRGB /Mask 102 0 R", 120000},
      {"/ImageMask true", 5000},
  };
  for (const auto& c : cases) {
    // The second matrix turns the image, with corners at (70, 10), (190, 70), (130, 190) and (10,
    // 130). The third squeezes 200 rows into 9 units, so height and width are reduced very
    // differently.
    for (const char* const matrix : {"200 0 0 200 0 0", "120 60 -60 120 70 10", "200 0 0 9 0 0"}) {
      SCOPED_TRACE(std::string(c.entries) + " at " + matrix);
      ImagePage page(MakePage(c.entries, c.size, matrix));
      // Each needs finer levels than the one before.
      for (const double scale : {0.2, 0.5, 1.5}) {
        const Pixels expected = page.DrawFresh(scale);
        // The first cached drawing may have to add levels to the record, and the second finds them
        // there. Comparing inside EXPECT_TRUE keeps gtest from printing whole pixel buffers on a
        // failure.
        EXPECT_TRUE(page.DrawCached(scale) == expected) << scale;
        EXPECT_TRUE(page.DrawCached(scale) == expected) << scale;
      }
      // Draws the lower right 170 by 170 of the 300 by 300 pixels, so a part of the image is
      // needed.
      EXPECT_TRUE(page.DrawCached(1.5, 130) == page.DrawFresh(1.5, 130));
      page.EraseLevels();
      // These scales were drawn before the erasure, so their levels are in the record and the
      // zeros must show.
      for (const double scale : {1.5, 0.5}) EXPECT_FALSE(page.DrawCached(scale) == page.DrawFresh(scale));
    }
  }
}

TEST(DispImages, AnIconThatIsRepeatedIsNotDecodedAgainEither) {
  const std::string start =
      "/Subtype /Image /BitsPerComponent 8 /ColorSpace /DeviceRGB /Width 160 /Height 160";
  PagesDoc pages;
  // The later matrices act in the space scaled by 150, so .1 is a step of 15 units. The copies
  // start at 0, 15 and 30 and end at 150, 165 and 180.
  pages.AddPage("150 0 0 150 0 0 cm /I Do 1 0 0 1 .1 .1 cm /I Do 1 0 0 1 .1 .1 cm /I Do",
                "/Resources << /XObject << /I 100 0 R >> >>");
  ImagePage page(pages.AddStream(s_image, start, MakeSamples(76800)));
  EXPECT_TRUE(page.DrawCached(1) == page.DrawFresh(1));
  ASSERT_EQ(page.ListFiles().size(), 1);
  page.EraseLevels();
  // Only the last of the three covers the pixel at the top of this diagonal.
  EXPECT_EQ(page.DrawCached(1).at(4 * (200 * 25 + 175)), 0);
  EXPECT_NE(page.DrawFresh(1).at(4 * (200 * 25 + 175)), 0);
}

TEST(DispImages, OtherSettingsGetARecordOfTheirOwn) {
  ImagePage page(MakePage("/BitsPerComponent 8 /ColorSpace /DeviceRGB /SMask 101 0 R /Mask 102 0 R"));
  const DispHandle build = page.GetBuild();
  // The bare pointer serves for the comparison below; the build stays held until the end of the
  // test.
  const CachedImage* const stored = page.Request(*build, s_image).Get();
  // A request for four components finds a record made for three. It gets one without storage, and
  // the earlier record has to remain in place.
  EXPECT_FALSE(page.Request(*build, s_image, 4)->HasStorage());
  EXPECT_EQ(page.Request(*build, s_image).Get(), stored);

  // One stream as a mask and as an image.
  const CachedImageHandle mask = page.Request(*build, s_image, 1, false);
  const CachedImageHandle image = page.Request(*build, s_gray_image, 1);
  // The mask request names object 100 but ends at its /SMask, stream 101, which the other request
  // names directly. The flag tells the two records apart.
  EXPECT_EQ(mask->m_image_obj->GetDirect(), image->m_image_obj->GetDirect());
  EXPECT_TRUE(mask->m_pixels && mask->HasFlag(CachedImage::e_soft_mask));
  EXPECT_TRUE(image->m_pixels && !image->HasFlag(CachedImage::e_soft_mask));
}

TEST(DispImages, AreKeptForOneDefaultColorSpaceOnly) {
  // A /DefaultRGB resource takes the place of /DeviceRGB, also as the base of an indexed space.
  // Gamma 1 and gamma 3 therefore give the same image two different sets of colors.
  const auto resources = [](const std::string& gamma) {
    return "/Resources << /XObject << /I 100 0 R >> /ColorSpace << /DefaultRGB [/CalRGB << /WhitePoint "
           "[.95 1 1.09] /Matrix [.41 .21 .02 .36 .72 .12 .18 .07 .95] /Gamma [" +
           gamma + "] >>] >> >>";
  };
  for (const std::string space : {"/DeviceRGB", "[/Indexed /DeviceRGB 1 <804020204080>]"}) {
    PagesDoc pages;
    // Objects 101 and 102 are forms here, not the images of MakePage. The second is moved by one
    // scaled unit, which is 90 page units, so the two drawings of the image do not overlap.
    pages.AddPage("90 0 0 90 0 0 cm /A Do 1 0 0 1 1 1 cm /B Do",
                  "/Resources << /XObject << /A 101 0 R /B 102 0 R >> >>");
    pages.AddStream(s_image, "/Subtype /Image /Width 9 /Height 9 /BitsPerComponent 8 /ColorSpace " + space,
                    MakeSamples(243));
    ImagePage page(pages.AddForm(101, "/I Do", resources("1 1 1")).AddForm(102, "/I Do", resources("3 3 3")));
    for (int i = 0; i < 2; ++i) EXPECT_TRUE(page.DrawCached(1) == page.DrawFresh(1)) << space;
  }
}

TEST(DispImages, ARecordThatWasNeverFilledIsFilledByTheNextDrawing) {
  ImagePage page(MakePage());
  const auto finest = [](const CachedImage&) { return CachedImage::LevelRange(0, 0); };
  // The handle is dropped at once and no samples are stored, so the drawing that follows meets a
  // record that exists but is still empty.
  page.GetBuild()->GetCachedImage(Image(page.GetObj(s_image)), {3, false, finest}, true);
  EXPECT_TRUE(page.DrawCached(1) == page.DrawFresh(1));
}

TEST(DispImagesHostile, LevelsThatCannotBeWrittenCostOnlyTheCache) {
  // Declared before the page, so it is destroyed after the record that points to it.
  struct : ILevelFile {
    bool Write(std::uint64_t, std::span<const std::uint8_t>) override { return false; }
    bool Read(std::uint64_t, std::span<std::uint8_t>) override { return false; }
  } full_disk;
  ImagePage page(MakePage());
  const auto finest = [](const CachedImage&) { return CachedImage::LevelRange(0, 0); };
  page.GetBuild()->GetCachedImage(Image(page.GetObj(s_image)), {3, false, finest}, true)->mp_level_file =
      &full_disk;
  EXPECT_TRUE(page.DrawCached(1) == page.DrawFresh(1));
}

TEST(DispImagesHostile, AFileThatWasCutOrRemovedCostsOnlyTheCache) {
  for (const bool removes : {false, true}) {
    ImagePage page(MakePage());
    const Pixels expected = page.DrawCached(1);
    // Keeps the file open.
    const DispHandle build = removes ? DispHandle() : page.GetBuild();
    EXPECT_TRUE(page.DrawCached(1) == expected);
    page.GetCache().WaitForWorkers();
    const std::string path = page.temp.Path(page.temp.Names().at(0)) + "/" + page.ListFiles().at(0);
    // The cast gives both branches the type void, since remove returns a bool and resize_file
    // returns nothing.
    removes ? void(std::filesystem::remove(path)) : std::filesystem::resize_file(path, 10);
    EXPECT_TRUE(page.DrawCached(1) == expected);
  }
}

TEST(DispImages, AreDecodedAgainAfterAnEditOrANewColorSetting) {
  // The first change writes the default value of /Interpolate, so the right pixels stay as they
  // were. The others put the gray image in the place of the first, free the object, or replace the
  // color management.
  const std::function<void(ImagePage&)> changes[] = {
      [](ImagePage& page) { page.GetObj(s_image)->PutBool("Interpolate", false); },
      [](ImagePage& page) { page.GetSDFDoc()->GetImpl().Swap(s_image, s_gray_image); },
      [](ImagePage& page) { page.GetSDFDoc()->GetImpl().FreeObj(page.GetObj(s_image)); },
      [](ImagePage&) { CMS::CMSBase::Install(nullptr); },
  };
  for (const auto& change : changes) {
    ImagePage page(MakePage());
    page.DrawCached(1);
    // Without the zeros, a stale image would go unnoticed after the first change, which leaves the
    // picture alone.
    page.EraseLevels();
    page.GetCache().WaitForWorkers();
    change(page);
    EXPECT_TRUE(page.DrawCached(1) == page.DrawFresh(1));
  }
}

TEST(DispImages, AreRightAfterASaveThatRenumbers) {
  for (const char* const entries :
       {"/BitsPerComponent 1 /ColorSpace /DeviceGray /Decode [1 0] /SMask 101 0 R",
        "/BitsPerComponent 2 /ColorSpace [/Indexed /DeviceGray 3 <ff804000>]",
        "/BitsPerComponent 1 /ColorSpace [/CalGray << /WhitePoint [1 1 1] /Gamma 2 >>]"}) {
    ImagePage page(MakePage(entries));
    const Pixels expected = page.DrawCached(1);
    {
      // The lock ends with this block, before the next drawing takes its own.
      const DocLock lock = DispCache::CancelPendingViews(page.GetSDFDoc());
      page.GetSDFDoc()->GetImpl().Save(SDF::SaveLinearized, nullptr, "%PDF-1.7");
    }
    EXPECT_TRUE(page.DrawCached(1) == expected) << entries;
    // The line above compares with the drawing from before the save; this one asks for a new scale
    // and compares with the streams as saved.
    EXPECT_TRUE(page.DrawCached(2) == page.DrawFresh(2)) << entries;
  }
}

TEST(DispImages, ReachAFileOnlyWhereTheyMay) {
  // In the last case 200 * 200 samples of three bytes make 120,000 bytes, more than the limit of
  // 100,000.
  const struct {
    DispCache::Settings settings;
    bool is_protected;
    std::size_t file_count;
  } cases[] = {
      {{}, false, 1}, {{}, true, 0}, {{.use_disk = false}, false, 0}, {{.max_size = 100000}, false, 0}};
  for (const auto& c : cases) {
    ImagePage page(MakePage(), c.settings);
    if (c.is_protected)
      page.doc->SetSecurityHandler(std::make_unique<SDF::StdSecurityHandler>(128, 2, "Standard"));
    for (int i = 0; i < 2; ++i) EXPECT_TRUE(page.DrawCached(1) == page.DrawFresh(1));
    EXPECT_EQ(page.ListFiles().size(), c.file_count);
  }
}

TEST(DispImagesHostile, SizesThatNothingHoldsGetNoMemory) {
  // At four bytes a sample, a side of 100000 means 40,000,000,000 bytes, and 2147483647 means 2^64
  // - 2^34 + 4, which no signed 64-bit number holds. The stream itself has one byte.
  for (const char* const side : {"0", "100000", "2147483647"}) {
    PagesDoc pages;
    pages.AddPage("").AddStream(
        s_image,
        std::string("/Subtype /Image /BitsPerComponent 8 /ColorSpace /DeviceCMYK /Width ") + side +
            " /Height " + side,
        "x");
    ImagePage page(pages);
    const auto all = [](const CachedImage&) { return CachedImage::LevelRange(0, 1); };
    const DispHandle build = page.GetBuild();
    EXPECT_FALSE(build->GetCachedImage(Image(page.GetObj(s_image)), {4, false, all}, true)->HasStorage());
  }
}

TEST(DispImagesHostileThreads, DrawingsStayRightBesideSavesAndEncryption) {
  std::string content = "200 0 0 200 0 0 cm /I Do BT /T .1 Tf ";
  // The many matrices that change nothing lengthen the content, so that a save may come while the
  // list is being built.
  for (int i = 0; i < 6000; ++i) content += "1 0 0 1 0 0 cm ";
  PagesDoc pages;
  pages.AddPage(content + "[(a) 9 (a)] TJ ET",
                "/Resources << /XObject << /I 100 0 R >> /Font << /T 101 0 R >> >>");
  pages.AddStream(s_image,
                  "/Subtype /Image /Width 300 /Height 300 /BitsPerComponent 8 /ColorSpace [/Indexed "
                  "/DeviceGray 1 <c040>]",
                  MakeSamples(90000));
  ImagePage page(pages.AddType3Font(101, "0 0 500 500 re f"));
  const Pixels expected = page.DrawFresh(1);
  std::atomic<int> drawings = 0;
  const auto draw = [&](const std::stop_token& stop) {
    while (!stop.stop_requested()) {
      EXPECT_TRUE(page.DrawCached(1) == expected);
      ++drawings;
      drawings.notify_all();
    }
  };
  const auto await_drawings = [&] {
    // Returns after three more drawings have finished. With two threads at most two were under way
    // at the call, so at least one of the three began after it.
    for (int seen = drawings, end = seen + 3; seen < end; seen = drawings) drawings.wait(seen);
  };
  // Declared after what they use: their destructors ask them to stop and join them before the
  // counter and the page go away.
  std::jthread first(draw), second(draw);
  for (int i = 0; i < 6; ++i) {
    // Waits before the lock is taken, because the drawings need a lock of their own to get on.
    await_drawings();
    const DocLock lock = DispCache::CancelPendingViews(page.GetSDFDoc());
    if (i == 3) page.doc->SetSecurityHandler(std::make_unique<SDF::StdSecurityHandler>(128, 2, "Standard"));
    page.GetSDFDoc()->GetImpl().Save(i % 2 ? SDF::SaveLinearized : SDF::SaveRemoveUnused, nullptr,
                                     "%PDF-1.7");
  }
  await_drawings();
}

TEST(DispImagesThreads, DrawingsShareRecordsThatAreReplacedAndRemoved) {
  ImagePage page(MakePage("/BitsPerComponent 8 /ColorSpace /DeviceRGB /SMask 101 0 R"));
  const Pixels expected = page.DrawFresh(1);
  SDF::Obj* const dict = page.GetPage(1);
  std::vector<std::jthread> threads;
  for (int thread = 0; thread < 3; ++thread) {
    threads.emplace_back([&, thread] {
      for (int i = 0; i < 10; ++i) {
        page.DrawCached(0.2 * (thread + 1));
        EXPECT_TRUE(page.DrawCached(1) == expected);
        // Thread 0 removes the view in rounds 0, 3, 6 and 9, thread 1 in 1, 4 and 7, and thread 2
        // in 2, 5 and 8, so a view may go while other threads draw from it.
        if (i % 3 == thread) page.GetCache().RemoveDispView(dict);
      }
    });
  }
}

}  // namespace
}  // namespace flx::PDF
