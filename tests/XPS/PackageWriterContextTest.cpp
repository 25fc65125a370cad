/*
 * Tests how a PackageWriterContext names and classifies the parts of a package being written.
 * SetLayout chooses between the XPS layout, with long absolute names, and a second one with short
 * names, and most answers depend on it. Names taken from a source package are replaced and queued
 * for copying, and a listener hears of each use.
 */
#include "XPS/PackageWriterContext.h"

#include <gtest/gtest.h>

#include "XPS/XPSTestTools.h"

namespace flx::xps {
namespace {

using Context = PackageWriterContext;

TEST(XPSPackageWriterContext, NamesNewParts) {
  Context context;
  EXPECT_EQ(context.NewPartName(Context::e_jpeg_image), "/Documents/1/Resources/Images/1.jpg");
  // The images share one counter whatever their format, so the PNG is 2, while dictionaries count
  // on their own.
  EXPECT_EQ(context.NewPartName(Context::e_png_image), "/Documents/1/Resources/Images/2.png");
  EXPECT_EQ(context.NewPartName(Context::e_dictionary), "/Documents/1/Resources/Patterns/1.dict");
  EXPECT_EQ(context.NewPartName(Context::e_page), "");
  // The twelve bytes are written backwards, from ab down to 00, and the number 31 fills the last
  // eight digits as 0000001f.
  EXPECT_EQ(Context::MakeFontPartName({0, 1, 2, 3, 4, 5, 6, 7, 8, 9, 10, 0xAB}, 31),
            "ab0a0908-0706-0504-0302-01000000001f.odttf");
  context.Reset();
  context.SetLayout(false);
  EXPECT_EQ(context.NewPartName(Context::e_icc_profile), "Profiles/1.icc");
}

TEST(XPSPackageWriterContext, RenamesOnlyPartsOfASourcePackage) {
  struct Listener : PartListener {
    void OnPart(const std::string& part_name, std::uint32_t page_number) override {
      m_heard += part_name + "@" + std::to_string(page_number) + " ";
    }
    std::string m_heard;
  } listener;
  TestPackage package(OnePage(""));
  Context context;
  context.SetLayout(false);
  context.mp_listener = &listener;
  context.m_page_number = 7;
  EXPECT_EQ(context.GetResourcePartName("Images/x.jpg", Context::e_jpeg_image), "/Images/x.jpg");
  context.mp_source_package = &*package;
  // With a source package the image gets a new name, and asking again returns the same one. The
  // listener hears both uses, but the source name is queued only once.
  for (int i = 0; i < 2; ++i)
    EXPECT_EQ(context.GetResourcePartName("/other/x.jpg", Context::e_jpeg_image), "/Images/1.jpg");
  EXPECT_EQ(listener.m_heard, "Images/x.jpg@7 Images/1.jpg@7 Images/1.jpg@7 ");
  EXPECT_EQ(context.m_pending_names, std::deque<std::string>{"/other/x.jpg"});
}

TEST(XPSPackageWriterContext, KnowsKindsByExtension) {
  Context context;
  EXPECT_EQ(context.GetImageKind("/a.JPEG"), Context::e_jpeg_image);
  EXPECT_EQ(context.GetImageKind("/a.wdp"), Context::e_tiff_image);
  context.SetLayout(false);
  EXPECT_EQ(context.GetImageKind("/a.wdp"), Context::e_png_image);
  // The folder matters as well as the extension: 1.png is an image in Images but a thumbnail in
  // Thumbs. Unlike GetImageKind, this is sensitive to case.
  const struct {
    const char* name;
    Context::PartKind kind;
  } cases[] = {
      {"Images/1.png", Context::e_png_image},  {"Thumbs/1.png", Context::e_thumbnail},
      {"Images/1.PNG", Context::e_other_part}, {"Fonts/a.odttf", Context::e_font},
      {"Text/1.xml", Context::e_other_part},   {"Annot/1.xml", Context::e_other_xml},
      {"Pages/1.xaml", Context::e_page},       {"dict", Context::e_dictionary},
  };
  for (const auto& c : cases) EXPECT_EQ(context.ClassifyPartName(c.name), c.kind) << c.name;
}

TEST(XPSPackageWriterContext, JoinsAndSplitsKeys) {
  std::string image, profile = "none";
  Context::SplitCompositeKey(Context::JoinCompositeKey("a", "b"), image, profile);
  EXPECT_EQ(image + profile, "ab");
  // A key without a profile leaves the variable as it was, so b remains from the first split.
  Context::SplitCompositeKey("c", image, profile);
  EXPECT_EQ(image + profile, "cb");
}

}  // namespace
}  // namespace flx::xps
