#include "ZIP/OPC.h"

#include <gtest/gtest.h>

#include <numeric>

#include "Filters/IO/ExtBufInputFilter.h"
#include "ZIP/ArchiveTestTools.h"
#include "ZIP/ZipFile.h"

namespace flx::opc {
namespace {

using Filters::zip::Archive;

TEST(OPC, ResolvesPartNames) {
  // A target that begins with a slash or backslash starts at the root, and others are appended to
  // the directory. A ".." with nothing left to remove is dropped, so "word/" with four of them
  // still gives "etc/passwd" and can't climb above the root.
  const struct {
    const char *directory, *target, *name;
  } cases[] = {
      {"", "word/document.xml", "word/document.xml"},
      {"word/", "styles.xml", "word/styles.xml"},
      {"word/", "./styles.xml", "word/styles.xml"},
      {"word/", "../media/image1.png", "media/image1.png"},
      {"word/", "/word/media/image1.png", "word/media/image1.png"},
      {"word/", "\\media\\image1.png", "media/image1.png"},
      {"/Documents/1/", "Pages/1.fpage", "Documents/1/Pages/1.fpage"},
      {"word/", "../../../../etc/passwd", "etc/passwd"},
      {"a/b", "..", "a"},
      {"a/", "b//.//c", "a/b/c"},
      {"", "", ""},
  };
  for (const auto& c : cases) EXPECT_EQ(ResolvePartName(c.directory, c.target), c.name) << c.target;
}

TEST(OPC, NamesRelationshipsParts) {
  EXPECT_EQ(GetRelationshipsPartName(""), "_rels/.rels");
  EXPECT_EQ(GetRelationshipsPartName("word/document.xml"), "word/_rels/document.xml.rels");
  EXPECT_EQ(GetPartDirectory("word/document.xml"), "word/");
  EXPECT_EQ(GetPartDirectory("document.xml"), "");
}

TEST(OPC, OpensPartsUnderEachSpelling) {
  // The names differ in how they are stored: with a blank, with an escape, with a percent sign
  // that begins no escape, and in pieces.
  const Archive archive = Archive({{"my logo.png", "blank"},
                                   {"my%20photo.png", "escape"},
                                   {"50%.png", "percent"},
                                   {"pieces%20here/[0].piece", "in "},
                                   {"pieces%20here/[1].last.piece", "pieces"},
                                   {"one/[0].last.piece", "last"}})
                              .End();
  Filters::zip::ZipFile zip(std::make_unique<Filters::ExtBufInputFilter>(archive.m_bytes));
  const struct {
    const char *name, *text;
    std::size_t entry_count;
  } cases[] = {
      {"my logo.png", "blank", 1},
      {"my%20logo.png", "blank", 1},
      {"/MY%20LOGO.png", "blank", 1},
      {"my photo.png", "escape", 1},
      {"my%20photo.png", "escape", 1},
      {"50%.png", "percent", 1},
      {"pieces here", "in pieces", 2},
      {"one", "last", 1},
      {"other", "none", 0},
  };
  for (const auto& c : cases) {
    // A part that isn't there gives a null stream, told apart by "none".
    const auto stream = OpenPart(zip, c.name);
    EXPECT_EQ(stream ? Filters::ReadText(*stream) : "none", c.text) << c.name;
    EXPECT_EQ(FindPartEntries(zip, c.name).size(), c.entry_count) << c.name;
  }
}

TEST(OPC, RestoresFonts) {
  // With 40 bytes, 8 lie behind the 32 that are changed. Each byte starts as its own index, so the
  // expected values can be read off.
  std::vector<std::uint8_t> font(40);
  std::iota(font.begin(), font.end(), std::uint8_t{0});
  const std::vector<std::uint8_t> original = font;

  // The GUID's bytes are taken from the last to the first: FF meets byte 0, 00 meets byte 15, and
  // byte 16 starts over with FF.
  ASSERT_TRUE(DeobfuscateFont(font, "{00112233-4455-6677-8899-AABBCCDDeeff}"));
  EXPECT_EQ(font[0], 0xFF);
  EXPECT_EQ(font[1], 1 ^ 0xEE);
  EXPECT_EQ(font[15], 15 ^ 0x00);
  EXPECT_EQ(font[16], 16 ^ 0xFF);
  EXPECT_EQ(font[32], 32);
  // XOR undoes itself, so a second call gives the original back. It also shows that braces and
  // hyphens may be absent.
  EXPECT_TRUE(DeobfuscateFont(font, "00112233445566778899aabbccddeeff"));
  EXPECT_EQ(font, original);

  EXPECT_FALSE(DeobfuscateFont(font, "{0011}"));
  EXPECT_FALSE(DeobfuscateFont(font, "no GUID at all, but long enough to be one"));
  EXPECT_FALSE(DeobfuscateFont(std::span(font).first(31), "00112233445566778899aabbccddeeff"));
  EXPECT_EQ(font, original);
}

}  // namespace
}  // namespace flx::opc
