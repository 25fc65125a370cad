/*
 * Checks how page content, and what it draws, is judged and repaired for PDF/A: graphics states,
 * XObjects, fonts, Type 3 glyphs and inline images. The With... helpers put one suspicious thing
 * into an otherwise sound ArchiveFile, and tables passed to Check compare the errors before and
 * after conversion. The later tests convert a file and look into the resulting page, since a clean
 * second run alone would not show whether content, resources or characters were lost. Many cases
 * combine a colour or font set in one place with its use in another.
 */
#include <gmock/gmock.h>
#include <gtest/gtest.h>

#include "PDF/Content/PagesDoc.h"
#include "PDF/Font/SmallFonts.h"
#include "PDF/PDFA/ArchiveFile.h"
#include "PDF/Pages/Page.h"

namespace flx::PDF::PDFA {
namespace {

using SDF::Obj;
using testing::HasSubstr;
using testing::Not;
using testing::StartsWith;

// The fragments have spaces at their ends so that they can be joined with others without running
// operators together.
const std::string s_fill = " 0 0 9 9 re f ";
const std::string s_form = "/Subtype/Form/BBox[0 0 9 9]";
const std::string s_group = s_form + "/Group<</S/Transparency>>";
const std::string s_image = "/Subtype/Image/Width 1/Height 1/BitsPerComponent 8/ColorSpace/DeviceGray";
const std::string s_cmyk = " 0 0 0 1 k ";

// /C is a CMYK space with a profile, there for the overprint cases, which don't want an error for
// device colour as well.
ArchiveFile WithState(Conformance level, const std::string& entries, const std::string& content = s_fill) {
  return {.level = level,
          .resources = "/ExtGState<</G<<" + entries + ">>>>/ColorSpace<</C[/ICCBased 7 0 R]>>",
          .content = "/G gs " + content};
}

// The page names just X. The image in 11 is for tests that refer to it, as a soft mask or as a
// further resource.
ArchiveFile WithXObject(Conformance level, const std::string& entries, const std::string& data,
                        const std::string& content = "/X Do") {
  return {.level = level,
          .resources = "/XObject<</X 10 0 R>>",
          .content = content,
          .streams = {{10, {entries, data}}, {11, {s_image, "x"}}}};
}

// The mask's group is object 10, so group_content is reached through the graphics state and not
// drawn by the page.
ArchiveFile WithSoftMask(Conformance level, const std::string& group_content,
                         const std::string& content = s_fill) {
  ArchiveFile file = WithState(level, "/SMask<</S/Alpha/G 10 0 R>>", content);
  file.streams[10] = {s_group, group_content};
  return file;
}

std::string Repeat(const std::string& text, int count) {
  return count > 0 ? text + Repeat(text, count - 1) : "";
}

// Object 11 is a descriptor. In its program "A" is 600 wide, "B" 650, and the blank 550.
ArchiveFile WithFont(Conformance level, const std::string& entries, const std::string& text, int flags = 32) {
  // The blank is glyph 1, "A" 2 and "B" 3. Composite fonts below use these numbers directly as
  // codes, so <0002> shows "A".
  const SmallTrueType program{.char_maps = {{3, 1, {{' ', 1}, {'A', 2}, {'B', 3}}}}};
  return {.level = level,
          .resources = "/Font<</F<</Type/Font" + entries + ">>>>",
          .content = "BT /F 9 Tf " + text + " ET",
          .objects = {{11, "<</Flags " + std::to_string(flags) + "/FontFile2 12 0 R>>"}},
          .streams = {{12, {"", program.Build()}}}};
}

// The widths are for codes 65 and 66, "A" and "B", in that order; the program has 600 and 650.
std::string TrueType(const std::string& widths, const std::string& encoding = "/Encoding/WinAnsiEncoding") {
  return "/Subtype/TrueType/BaseFont/S/FontDescriptor 11 0 R/FirstChar 65/LastChar 66/Widths[" + widths +
         "]" + encoding;
}

// /W starts at 1, giving the blank 550 and "A" 600, which agrees with the program. "B" has no
// entry.
std::string Composite(const std::string& descendant_entries, const std::string& encoding = "/Identity-H") {
  return "/Subtype/Type0/BaseFont/S/Encoding " + encoding +
         "/DescendantFonts[<</Type/Font/Subtype/CIDFontType2/FontDescriptor 11 0 R/W[1[550 600]]"
         "/CIDSystemInfo<</Registry(Adobe)/Ordering(Identity)/Supplement 0>>" +
         descendant_entries + ">>]";
}

// With the glyphs "a" and "b", which are 500 wide.
ArchiveFile WithType3(const std::string& second_glyph, const std::string& text = "(ab) Tj") {
  ArchiveFile file =
      WithFont(e_Level2B,
               "/Subtype/Type3/FontMatrix[.001 0 0 .001 0 0]/FontBBox[0 0 9 9]/FirstChar 97/LastChar 98"
               "/Widths[500 500]/Encoding<</Differences[97/a/b]>>/CharProcs<</a 13 0 R/b 14 0 R>>"
               "/Resources<</XObject<</Fm0 8 0 R/Other 15 0 R>>>>",
               text);
  // This replaces the font program that WithFont added; its descriptor goes in the next step, as a
  // Type 3 font draws its glyphs from streams. Glyph "a" names a form and fills without setting a
  // colour, so it takes the colour of the text.
  file.streams = {{13, {"", "500 0 d0 /Fm0 Do" + s_fill}}, {14, {"", second_glyph}}, {15, {s_form, ""}}};
  file.objects.clear();
  return file;
}

const std::string s_helvetica = "/Subtype/Type1/BaseFont/Helvetica";

// Takes the first entry without checking that there are no more. Resources and category must
// exist, or a null pointer is followed.
Obj* GetOnlyResource(const Obj& holder, const char* category) {
  return holder.FindObj("Resources")->FindObj(category)->DictBegin().Value();
}

TEST(ContentCheck, JudgesGraphicsStates) {
  // "xyz" is no operator; it brings error 2101 and forces the content to be rewritten. /C cs sets
  // the fill colour and the fill then overprints in CMYK, while /C CS sets the stroke colour,
  // which "f" doesn't use. An unknown intent is left as it is by the conversion.
  Check({
      {"transparency in part 1", WithState(e_Level1B, "/ca .5/CA .5/BM/Multiply"), {44, 45, 46}},
      {"transparency in part 2", WithState(e_Level2B, "/ca .5/CA .5/BM/Multiply"), {}},
      {"soft mask", WithSoftMask(e_Level1B, ""), {41}},
      {"soft mask in content that is rewritten", WithSoftMask(e_Level1B, "", "xyz" + s_fill), {41, 2101}},
      {"content of a soft mask", WithSoftMask(e_Level2B, s_cmyk + s_fill), {2332}},
      {"transfer", WithState(e_Level2B, "/TR/Identity"), {281}},
      {"default transfer", WithState(e_Level2B, "/TR2/Default"), {}},
      {"intent", WithState(e_Level2B, "/RI/Odd"), {291}, {291}},
      {"halftone",
       WithState(e_Level2B, "/HTP[0 0]/HT<</HalftoneType 6/HalftoneName(x)>>"),
       {2510, 2511, 2512}},
      {"overprint", WithState(e_Level2B, "/OP true/OPM 1", "/C cs" + s_fill), {24220}},
      {"overprint on the other side", WithState(e_Level2B, "/OP true/OPM 1", "/C CS" + s_fill), {}},
      {"overprint once CMYK has a profile", WithState(e_Level2B, "/OP true/OPM 1", s_cmyk + s_fill), {2332}},
  });
}

// Drawing a form costs no level by itself: 27 open "q" plus the one in the form make 28, which
// passes, and 28 plus one make 29. A "q" left open in a form ends with it, so 28 more on the page
// still fit.
TEST(ContentCheck, JudgesXObjects) {
  // A form that sets no colour paints with the caller's. It is fine at the first use and wrong
  // after "k", so one look at each form isn't enough. If it sets gray before it paints, the CMYK
  // colour is never used and doesn't count.
  Check({
      {"image",
       WithXObject(e_Level2B, s_image + "/Interpolate true/OPI<<>>/Alternates[]/Intent/Odd", "x"),
       {241, 242, 243, 244}},
      {"masked image", WithXObject(e_Level1B, s_image + "/SMask 11 0 R", "x"), {42}},
      {"form", WithXObject(e_Level1B, s_group + "/OPI<<>>/Ref<<>>", ""), {43, 251, 261}},
      {"PostScript", WithXObject(e_Level2B, s_form + "/Subtype2/PS", "showpage"), {271}},
      {"28 levels", WithXObject(e_Level2B, s_form, "q Q", Repeat("q ", 27) + "/X Do"), {}},
      {"29 levels", WithXObject(e_Level2B, s_form, "q Q", Repeat("q ", 28) + "/X Do"), {1126}, {1126}},
      {"open group of a form", WithXObject(e_Level2B, s_form, "q", "/X Do " + Repeat("q ", 28)), {}},
      {"colour of a later use", WithXObject(e_Level2B, s_form, s_fill, "/X Do" + s_cmyk + "/X Do"), {2332}},
      {"colour that isn't used", WithXObject(e_Level2B, s_form, "0 g" + s_fill, s_cmyk + "/X Do"), {}},
      {"tiling pattern",
       {.resources = "/Pattern<</P 10 0 R>>",
        .content = "/Pattern cs /P scn" + s_fill,
        .streams = {{10,
                     {"/PatternType 1/PaintType 1/TilingType 1/BBox[0 0 9 9]/XStep 9/YStep 9",
                      "xyz" + s_cmyk + s_fill}}}},
       {2101, 2332}},
  });
}

TEST(ContentCheck, JudgesFonts) {
  // The six letters and "+" mark a font as a subset, which brings in the rules for /CIDSet.
  const std::string whole = "/BaseFont/S/CIDToGIDMap/Identity",
                    subset = "/BaseFont/ABCDEF+S/CIDToGIDMap/Identity";
  ArchiveFile damaged = WithFont(e_Level2B, TrueType("600 650"), "(A) Tj");
  damaged.streams[12].data = "junk";
  ArchiveFile short_list = WithFont(e_Level2B, Composite(subset), "<0002> Tj");
  short_list.objects[11] = "<</Flags 4/FontFile2 12 0 R/CIDSet 13 0 R>>";
  // E0 is 1110 0000 in binary and lists the CIDs 0 to 2. The program also has glyph 3, so the list
  // is short although the text shows just glyph 2.
  short_list.streams[13] = {"", "\xE0"};
  // A width may be off by one unit: 601 for 600 passes, 652 for 650 doesn't. Text in mode 3 is
  // invisible and needs no embedded font. Errors named twice in a row survive the conversion, as
  // with "C", for which the program has no glyph.
  Check({
      {"sound", WithFont(e_Level2U, TrueType("601 650"), "(AB) Tj"), {}},
      {"not embedded", WithFont(e_Level2B, s_helvetica, "(A) Tj"), {341}},
      {"invisible", WithFont(e_Level2B, s_helvetica, "3 Tr (A) Tj"), {}},
      {"damaged", damaged, {321, 341}},
      {"program of another kind",
       WithFont(e_Level2B, s_helvetica + "/FontDescriptor 11 0 R", "(A) Tj"),
       {341}},
      {"missing from the resources", {.content = "BT /F 9 Tf (A) Tj ET"}, {341}},
      {"code 0", WithFont(e_Level2U, s_helvetica + "/Encoding<</Differences[0/A]>>", "<0042> Tj"), {341}},
      {"widths", WithFont(e_Level2B, TrueType("600 652"), "(AB) Tj"), {361}},
      {"no glyph", WithFont(e_Level2B, TrueType("600 650"), "(C) Tj"), {62118}, {62118}},
      {"no encoding", WithFont(e_Level2B, TrueType("600 650", ""), "(A) Tj"), {371}},
      {"symbolic with encoding", WithFont(e_Level2B, TrueType("600 650"), "(A) Tj", 4), {372}},
      {"blank glyph", WithFont(e_Level2B, Composite(whole), "<00010002> Tj"), {}},
      {"glyph beyond the program", WithFont(e_Level2B, Composite(whole), "<0009> Tj"), {351, 361}},
      {"no glyph map", WithFont(e_Level2B, Composite("/BaseFont/S"), "<0002> Tj"), {332}},
      {"subset without list", WithFont(e_Level1B, Composite(subset), "<0002> Tj"), {354}},
      {"subset with short list", short_list, {356}},
      {"no Unicode", WithFont(e_Level2U, Composite(whole), "<0002> Tj", 4), {381, 62116}, {381, 62116}},
  });
}

TEST(ContentCheck, AsksForActualTextWherePrivateUseStands) {
  const auto make = [](const char* unit, const std::string& text) {
    ArchiveFile file = WithFont(e_Level2U, TrueType("600 650") + "/ToUnicode 13 0 R", text);
    // Maps code 41, the "A" of the text, to the given UTF-16 unit and leaves the rest of the font
    // sound.
    file.streams[13] = {"", "1 begincodespacerange <00> <FF> endcodespacerange 1 beginbfchar <41> <" +
                                std::string(unit) + "> endbfchar"};
    return file;
  };
  // In the third case the first EMC closes just the inner /B, so "A" is still inside the span with
  // /ActualText. In the fourth the span has ended before the text.
  Check({
      {"private use", make("F8FF", "(A) Tj"), {62117}, {62117}},
      {"mark", make("FFFE", "(A) Tj"), {62115}, {62115}},
      {"inside a span", make("E001", "/Span<</ActualText(x)>>BDC /B BMC EMC (A) Tj EMC"), {}},
      {"behind a span", make("E001", "/Span<</ActualText(x)>>BDC EMC (A) Tj"), {62117}, {62117}},
  });
}

TEST(ContentCheck, ReadsEveryType3Glyph) {
  // /Widths says 500, so 505 is off by exactly a hundredth and 506 by more. The last case shows
  // "a" before and after "k": a glyph started with d0 takes the current colour and has to be
  // judged again when that has changed.
  Check({
      {"width within a hundredth", WithType3("505 0 d0" + s_fill), {}},
      {"width beyond it", WithType3("506 0 d0" + s_fill), {361}, {361}},
      {"no procedure", WithType3("", "(c) Tj"), {352}, {352}},
      {"colour of the second glyph", WithType3("500 0 d0" + s_cmyk + s_fill), {2332}},
      {"colour of later text", WithType3("", "(a) Tj" + s_cmyk + "(a) Tj"), {2332}},
  });
}

TEST(ContentCheck, RewritesInlineImagesThatWantToBeSmooth) {
  const ArchiveFile file{.content = "BI /W 1 /H 1 /BPC 8 /CS /G /I true ID x EI"};
  // /I is the short form of /Interpolate, so the error is the same 244 as for an image XObject.
  EXPECT_EQ(file.Validate(), Errors{244});
  EXPECT_EQ(file.Convert().errors, Errors{});
}

TEST(ContentCheck, RewritesAFormWithWhatItNames) {
  // Both contents hold "xyz", so both are rewritten. The form has no /Resources and finds Y in
  // those of the page, so it needs its own entry afterwards.
  ArchiveFile file = WithXObject(e_Level2B, s_form + "/Matrix[2 0 0 2 0 0]", "xyz /Y Do", "xyz /X Do");
  file.resources = "/XObject<</X 10 0 R/Y 11 0 R>>";
  const ArchiveFile::Converted result = file.Convert();
  EXPECT_EQ(result.errors, Errors());
  const Obj& form = *GetOnlyResource(*result.doc.GetPage(1).GetSDFObj(), "XObject");
  EXPECT_TRUE(form.FindObj("Matrix"));
  // The matrix stays in the dictionary; repeating it as "cm" in the content would scale by 2
  // twice.
  EXPECT_THAT(GetContentText(&form), Not(HasSubstr("cm")));
  EXPECT_EQ(GetContentText(GetOnlyResource(form, "XObject")), "x");
}

TEST(ContentCheck, RewritesAGlyphBehindItsMetrics) {
  const ArchiveFile::Converted result = WithType3("500 0 0 0 9 9 d1 xyz /Other Do").Convert();
  EXPECT_EQ(result.errors, Errors());
  const Obj& font = *GetOnlyResource(*result.doc.GetPage(1).GetSDFObj(), "Font");
  const std::string glyph = GetContentText(font.FindObj("CharProcs")->FindObj("b"));
  // A glyph procedure must begin with its d0 or d1, so nothing written anew may come before it.
  EXPECT_THAT(glyph, StartsWith("500 0 0 0 9 9 d1\n"));
  EXPECT_THAT(glyph, HasSubstr("/Other Do"));
  // Both glyphs share the font's resources: rewriting "b" must keep the form that "a" draws.
  EXPECT_EQ(ListResources(&font, "XObject"), "Fm0 Other ");
}

TEST(ContentCheck, EmbedsTheCodesOfInvisibleTextToo) {
  // The visible "i" makes embedding necessary, but the new program then serves the whole font, so
  // the invisible "W" must be in it too.
  const ArchiveFile::Converted result = WithFont(e_Level2U, s_helvetica, "3 Tr (W) Tj 0 Tr (i) Tj").Convert();
  EXPECT_EQ(result.errors, Errors());
  const Font font(GetOnlyResource(*result.doc.GetPage(1).GetSDFObj(), "Font"));
  EXPECT_TRUE(font.IsEmbedded());
  // 944 is the width of "W" in Helvetica, in thousandths of the font size.
  EXPECT_EQ(font.GetWidth('W'), 944);
  EXPECT_EQ(GetText(font, 'W'), u"W");
  EXPECT_TRUE(font.IsVisible('i'));
}

TEST(ContentCheck, EmbedsTheCharactersOfAFontThatOnlyClaimsToBeSimple) {
  // The three bytes are read as the one-byte code 41 and the two-byte code D6D0, although the font
  // declares a simple type and a one-byte encoding.
  ArchiveFile file{.resources = "/Font<</F 10 0 R>>", .content = "BT /F 9 Tf <41D6D0> Tj ET"};
  file.objects[10] =
      "<</Subtype/TrueType/BaseFont/#CB#CE#CC#E5/Encoding/WinAnsiEncoding/FontDescriptor<</Flags 4>>>>";
  const ArchiveFile::Converted result = file.Convert();
  EXPECT_EQ(result.errors, Errors());
  const Font font(GetOnlyResource(*result.doc.GetPage(1).GetSDFObj(), "Font"));
  EXPECT_TRUE(font.IsEmbedded());
  EXPECT_EQ(GetText(font, 0xD6D0), u"\u4E2D");
}

TEST(ContentCheck, EmbedsWhatAFormShowsInEachFontThatItIsGiven) {
  ArchiveFile file =
      WithXObject(e_Level2B, s_form, "BT (W) Tj ET", "/F 9 Tf /X Do /G 9 Tf /X Do BT (i) Tj ET");
  file.resources += "/Font<</F<<" + s_helvetica + ">>/G<</Subtype/Type1/BaseFont/Courier>>>>";
  const ArchiveFile::Converted result = file.Convert();
  EXPECT_EQ(result.errors, Errors());
  const Obj* const fonts = result.doc.GetPage(1).GetSDFObj()->FindObj("Resources")->FindObj("Font");
  // Fails if the form's text is counted for the first font alone.
  EXPECT_TRUE(Font(fonts->FindObj("G")).IsVisible('W'));
}

TEST(ContentCheckHostile, GoesOnAfterDamageUnlessItConverts) {
  const ArchiveFile missing{.content = "/Missing Do" + s_cmyk + s_fill};
  EXPECT_EQ(missing.Validate(), Errors({12, 2332}));
  // A check can go on past a missing resource, as the CMYK error behind it proves. A conversion
  // throws instead of saving.
  EXPECT_THROW(missing.Convert(), Common::Exception);
  // The form has no resources, so its /X is the page's X, the form itself. The circle is reported
  // once and ends.
  EXPECT_EQ(WithXObject(e_Level2B, s_form, "/X Do").Validate(), Errors({12}));

  // Each form draws the next twice.
  ArchiveFile chain = WithXObject(e_Level2B, "", "");
  // The 190 forms would mean about 2^190 draws if each were followed, so this ends in time only if
  // repeats or depth are limited. The last form names object 200, which doesn't exist.
  for (int number = 10; number < 200; ++number)
    chain.streams[number] = {s_form + "/Resources<</XObject<</X " + std::to_string(number + 1) + " 0 R>>>>",
                             "/X Do /X Do"};
  EXPECT_EQ(chain.Validate(), Errors({12}));
}

}  // namespace
}  // namespace flx::PDF::PDFA
