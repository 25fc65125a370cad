/*
 * Checks how a font name is split into family, style and suffix, how requests are ordered, and how
 * finders turn a request into a face. The two finders share one library: what the finder by file
 * name loads there, the cached finder can then return.
 */
#include "FontSupport/FontRequest.h"

#include <gmock/gmock.h>

#include "FontSupport/FontFinders.h"
#include "FontSupport/FreeTypeLibrary.h"
#include "FontSupport/TestFonts.h"
#include "Platform/Scratch.h"

namespace flx::FontSupport {
namespace {

TEST(FontRequest, ParsesNames) {
  const struct {
    // In a name with spaces, later words stay only if they are styles, so "Times New Roman"
    // shrinks to "Times". A suffix is cut after 8 letters, and a comma separates nothing.
    const char *name, *styled_name, *suffix;
  } cases[] = {
      {"Arial-BoldMT", "Arial Bold", "MT"},
      {"TimesNewRomanPS-BoldItalicMT", "Times New Roman Bold Italic", "MT"},
      {"--Helvetica--oblique", "Helvetica Oblique", ""},
      {"ArialABCDEFGHIJKL-Narrow", "Arial", "ABCDEFGH"},
      {"DIN-BOLD", "DIN Bold", ""},
      {"  Arial   Bold Italic", "Arial Bold Italic", ""},
      {"Times New Roman", "Times", ""},
      {"Arial,Bold", "Arial,Bold", ""},
      {"-", "", ""},
  };
  for (const auto& c : cases) {
    const FontRequest request(c.name);
    EXPECT_EQ(request.GetStyledName(), c.styled_name) << c.name;
    EXPECT_EQ(request.GetSuffix(), c.suffix) << c.name;
  }
}

TEST(FontRequest, OrdersByNameStyleAndCharacters) {
  FontRequest with_text("Arial");
  with_text.AddCodePoints("bäb");
  // The character cut off at the end is dropped without an error, and the second b adds nothing.
  with_text.AddCodePoints("ab\xE2\x82");
  EXPECT_THAT(with_text.GetCodePoints(), testing::ElementsAre(U'a', U'b', U'ä'));

  // The name decides first, then the style, then the characters: "Arial" with text still comes
  // before "Arial Bold" without text.
  const FontRequest ascending[] = {FontRequest("Arial"), with_text, FontRequest("Arial Bold"),
                                   FontRequest("Arial Italic"), FontRequest("ArialNarrow")};
  for (const FontRequest& a : ascending) {
    for (const FontRequest& b : ascending) EXPECT_EQ(std::pair(a < b, a == b), std::pair(&a < &b, &a == &b));
  }
  EXPECT_TRUE(FontRequest("Arial Italic") == FontRequest("Arial Oblique"));
}

TEST(FontFinders, FindFilesInTheirDirectoriesOnly) {
  const Scratch scratch;
  const std::string font = PDF::SmallTrueType{.char_maps = {{3, 1, {{'A', 2}}}}}.Build();
  std::filesystem::create_directory(scratch.Path("fonts"));
  scratch.Write("fonts/Small Bold.otf", font);
  scratch.Write("Outside.ttf", font);
  FT::FreeTypeLibrary library;
  FilenameFontFinder by_file({scratch.Path("none/"), scratch.Path("fonts/")}, library);
  CachedFontFinder cached(library);

  const FontRequest request("Small-Bold");
  // This has to come before the search by file, which puts the face into the shared library.
  EXPECT_FALSE(cached.FindFont(request, 640, 72));
  const FT::FreeTypeFace* const face = by_file.FindFont(request, 640, 72);
  ASSERT_TRUE(face);
  EXPECT_EQ(cached.FindFont(request, 640, 72), face);
  EXPECT_FALSE(by_file.FindFont(FontRequest("Small"), 640, 72));
  // Outside.ttf does exist one level up, so only the refusal to leave the directory makes this
  // fail.
  EXPECT_FALSE(by_file.FindFont(FontRequest("../Outside"), 640, 72));
}

}  // namespace
}  // namespace flx::FontSupport
