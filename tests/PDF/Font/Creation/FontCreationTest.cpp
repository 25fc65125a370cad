/*
 * Creates fonts from files, bytes in memory and names, and checks that their codes keep the same
 * boxes, widths and text when a document is saved and read back. Use writes codes on page 1,
 * records in m_shown what the font shows for them and stores the font in the page's resources.
 * SaveAndCheck saves and holds both the open document and the saved one to that record, so Use has
 * to come first. Other tests cover the reuse of fonts, failed creations and failed saves, and the
 * rewriting of a font that is already embedded.
 */
#include <functional>

#include <gmock/gmock.h>

#include "Filters/FilterReader.h"
#include "FontSupport/TestFonts.h"
#include "PDF/Content/Build/ElementBuilder.h"
#include "PDF/Content/Write/ElementWriter.h"
#include "PDF/Font/Creation/CFFWriter.h"
#include "PDF/Font/Creation/EmbeddedFontWriter.h"
#include "PDF/Font/Creation/FontObjects.h"
#include "PDF/Font/Creation/SmallType1.h"
#include "PDF/Font/FontProgram.h"
#include "PDF/Font/Outlines.h"
#include "PDF/PDFDoc.h"
#include "Platform/Scratch.h"
#include "SDF/DocImpl.h"
#include "SDF/WriteText.h"

namespace flx::PDF {
namespace {

using SDF::Obj;
using SDF::SDFDoc;
using testing::DoubleNear;
using testing::ElementsAre;
using testing::HasSubstr;
using testing::Not;
using testing::Pointwise;

const UString s_sans(s_liberation_sans, UString::e_utf8);

// Follows a reference to its value. A missing key gives "none", which no PDF name can equal as
// names are written with a slash, so one comparison can also check for absence.
std::string GetEntry(const Obj* dict, const char* key) {
  const Obj* const value = dict->FindObj(key);
  return value ? SDF::WriteText(*value->GetDirect()) : "none";
}

// Reads through the stream's filters, so the answer is the decoded content and not the bytes as
// they are stored.
std::string GetData(const Obj* stream) {
  std::vector<std::uint8_t> bytes;
  Filters::FilterReader(*stream->GetDecodedStream()).ReadAll(bytes);
  return {bytes.begin(), bytes.end()};
}

// What a font shows for a code.
struct Shown {
  Shown(const Font& font, std::uint32_t code)
      : box(GetBox(font, code)), width(font.GetWidth(code)), text(GetText(font, code)) {}
  std::vector<double> box;
  double width;
  std::u16string text;
};

// Widths and text must match exactly, while a box may be off by 1.01. Pointwise also wants lists
// of equal length, so an empty box matches only an empty one.
void ExpectToShow(const Font& font, const std::map<std::uint32_t, Shown>& expected) {
  for (const auto& [code, shown] : expected) {
    // FreeType rounds the points of the new program.
    EXPECT_THAT(GetBox(font, code), Pointwise(DoubleNear(1.01), shown.box)) << code;
    EXPECT_EQ(font.GetWidth(code), shown.width) << code;
    EXPECT_TRUE(GetText(font, code) == shown.text) << code;
  }
}

class NewFonts : public testing::Test {
protected:
  // Use and GetFontOfPage ask for page 1, so it has to exist before a test starts.
  NewFonts() { m_pdf.PagePushBack(m_pdf.PageCreate()); }

  // The count of names already in m_scratch becomes the new name, so several files of one test
  // don't overwrite each other.
  UString WriteFile(const std::string& data) {
    return {m_scratch.Write(std::to_string(m_scratch.Names().size()), data), UString::e_utf8};
  }

  // Writes the codes on the page, and gives the font a name to find it by.
  void Use(const Font& font, std::u16string_view codes) {
    std::string text;
    for (const char16_t code : codes) {
      // A simple font reads one byte for a code, so the high byte is cut off: 0x80 is written as
      // 80 there, and as 00 80 for a composite font.
      text += Words({code}).substr(font.IsSimple() ? 1 : 0);
      // A code that is used twice keeps its first record, so later saves are still measured
      // against what the font showed at the start.
      m_shown.emplace(code, Shown(font, code));
    }
    ElementBuilder builder;
    ElementWriter writer;
    writer.Begin(m_pdf.GetPage(1));
    writer.WriteElement(builder.CreateTextBegin(font, 10));
    writer.WriteElement(builder.CreateTextRun(text));
    writer.WriteElement(builder.CreateTextEnd());
    writer.End();
    // A later call replaces this entry, so GetFontOfPage finds the font that was used last.
    m_pdf.GetPage(1).GetSDFObj()->FindObj("Resources")->Put("Last", font.GetSDFObj());
  }
  // Takes the document as an argument, so the same lookup serves m_pdf, a file read back and a
  // document that got the page by import.
  static Font GetFontOfPage(const PDFDoc& pdf) {
    return Font(pdf.GetPage(1).GetSDFObj()->FindObj("Resources")->FindObj("Last"));
  }
  // Answers the file.
  std::string SaveAndCheck(std::uint32_t flags = SDF::SaveNoObjectStreams) {
    const std::span<const std::uint8_t> file = m_doc.Save(flags, nullptr, "%PDF-1.7");
    // The open document is checked too, since a save must not spoil the font for further use.
    ExpectToShow(GetFontOfPage(m_pdf), m_shown);
    const PDFDoc saved(file);
    ExpectToShow(GetFontOfPage(saved), m_shown);
    EXPECT_TRUE(GetFontOfPage(saved).IsEmbedded());
    return {file.begin(), file.end()};
  }

  Scratch m_scratch;
  PDFDoc m_pdf;
  // Has to stay below m_pdf: members are initialised in the order of their declaration, and this
  // one refers into that document.
  SDFDoc& m_doc = m_pdf.GetSDFDoc();
  std::map<std::uint32_t, Shown> m_shown;
};

TEST_F(NewFonts, TrueTypeIsMeasuredThroughItsEncoding) {
  const Font sans = Font::CreateTrueTypeFont(m_doc, s_sans, true, false);
  EXPECT_STREQ(sans.GetName(), "LiberationSans");
  // In WinAnsiEncoding these codes are the euro sign, the right single quote and the em dash.
  // Taken as Unicode values they would be control characters, so the widths show that the encoding
  // is applied.
  EXPECT_EQ(std::tuple(sans.GetWidth(0x80), sans.GetWidth(0x92), sans.GetWidth(0x97)),
            std::tuple(556, 222, 1000));
  EXPECT_EQ(GetEntry(sans.GetDescriptor(), "CapHeight"), "688");
  // Length1 counts the program before compression. As the last argument above is false, the
  // program goes in whole and has the size of its file.
  EXPECT_EQ(GetEntry(sans.GetEmbeddedFont(), "Length1"),
            std::to_string(std::filesystem::file_size(s_liberation_sans)));
  const Font mono =
      Font::CreateTrueTypeFont(m_doc, UString(s_liberation_mono_italic, UString::e_utf8), false);
  // The sum of 1 for fixed pitch, 32 for nonsymbolic and 64 for italic.
  EXPECT_EQ(GetEntry(mono.GetDescriptor(), "Flags"), "97");
  EXPECT_EQ(GetEntry(mono.GetDescriptor(), "ItalicAngle"), "-12");
  EXPECT_FALSE(mono.IsEmbedded());

  // Where two maps compete, the wrong one leads to glyph 2 and the right one to glyph 3. A Unicode
  // map wins, and 0x80 is looked up in it as the euro sign, 20AC. Without one, the Macintosh map
  // goes before the symbol map. A symbol map alone has 0x80 at F080 and leaves the font without an
  // encoding.
  const struct {
    std::vector<SmallTrueType::CharMap> maps;
    const char *encoding, *flags;
  } cases[] = {{{{1, 0, {{0x80, 2}}}, {3, 1, {{0x20AC, 3}}}}, "/WinAnsiEncoding", "32"},
               {{{1, 0, {{0x80, 3}}}, {3, 0, {{0xF080, 2}}}}, "/MacRomanEncoding", "32"},
               {{{3, 0, {{0xF080, 3}}}}, "none", "4"}};
  for (const auto& c : cases) {
    const Font font = Font::CreateTrueTypeFont(m_doc, BytesOf(SmallTrueType{.char_maps = c.maps}.Build()));
    EXPECT_EQ(GetEntry(font.GetSDFObj(), "Encoding"), c.encoding);
    EXPECT_EQ(GetEntry(font.GetDescriptor(), "Flags"), c.flags);
    EXPECT_EQ(std::pair(GetGlyph(font, 0x80), font.GetWidth(0x80)), std::pair(3, 650.0)) << c.encoding;
    EXPECT_EQ(font.GetSDFObj()->FindObj("__flxGlyphWidths")->GetAt(0x80)->GetNumber(), 45);
  }
}

TEST_F(NewFonts, CodesAreCharactersOrGlyphIndices) {
  // Some characters share a glyph, A and B glyph 2 and three others glyph 5, so it matters which
  // of them is chosen when a glyph is turned back into text.
  const SmallTrueType program = {
      .char_maps = {
          {3,
           10,
           {{'A', 2}, {'B', 2}, {'a', 3}, {'b', 4}, {0x2F00, 5}, {0x4E00, 5}, {0xF967, 5}, {0x1D400, 6}}}}};
  // The program is the second in the collection, and the last argument of the calls below, 1,
  // selects it.
  const UString path = WriteFile(MakeCollection({SmallTrueType().Build(), program.Build()}));
  const Font by_unit = Font::CreateCIDTrueTypeFont(m_doc, path, true, false, Font::e_IdentityH, 1);
  // Neighbours of equal width form a range, so A and B become 65 66 600. The widths of a and b
  // differ and go into an array that starts at 97.
  EXPECT_THAT(GetEntry(by_unit.GetDescendant().GetSDFObj(), "W"),
              testing::ContainsRegex("^.65 66 600 97 ?.650 700."));
  EXPECT_EQ(GetGlyph(by_unit, 0x4E00), 5);
  EXPECT_TRUE(GetText(by_unit, 0x4E00) == u"一");
  Filters::MemoryFilter map(1024, false);
  Filters::FilterWriter writer(map);
  // What this writes must equal the decoded CIDToGIDMap of the font, byte for byte.
  by_unit.WriteFontEncodingSimple(writer);
  EXPECT_TRUE(std::string(map.GetData().begin(), map.GetData().end()) ==
              GetData(by_unit.GetDescendant().GetSDFObj()->FindObj("CIDToGIDMap")));

  const Font by_index = Font::CreateCIDTrueTypeFont(m_doc, path, true, false, Font::e_Indices, 1);
  // Glyph 2 reads as A rather than B, and glyph 5 as 4E00, though 2F00 is lower and F967 also
  // leads there. 1D400 is written as its surrogate pair, D835 DC00.
  EXPECT_THAT(GetData(by_index.GetSDFObj()->FindObj("ToUnicode")),
              HasSubstr("<0000> <FFFF>\nendcodespacerange\n5 beginbfchar\n<0002> <0041>\n<0003> <0061>\n"
                        "<0004> <0062>\n<0005> <4E00>\n<0006> <D835DC00>\nendbfchar"));
  EXPECT_EQ(by_index.GetWidth(6), 800);
}

// Codes have two bytes, so a character above FFFF can't be its own code. It gets one from the
// surrogates, which stand for no character alone: D800 for the first such character and D801 for
// the next.
TEST_F(NewFonts, HaveOneCodeForACharacterAboveFFFF) {
  const SmallTrueType program = {.char_maps = {{3, 10, {{'A', 2}, {0x1D400, 6}}}}};
  const UString path = WriteFile(program.Build());
  for (const bool is_from_name : {false, true}) {
    const Font font =
        is_from_name ? Font::CreateFromName(m_doc, "Arial") : Font::CreateCIDTrueTypeFont(m_doc, path);
    ElementBuilder builder;
    builder.CreateTextBegin(font, 1);
    // The second round must find the codes of the first instead of handing out new ones.
    for (int i = 0; i < 2; ++i) {
      EXPECT_THAT(builder.CreateUnicodeTextRun(u"A\U0001D400")->GetTextBytes(), ElementsAre(0, 'A', 0xD8, 0));
      // The small program has no glyph for this character, but it gets a code all the same, so its
      // text can still be read back.
      EXPECT_THAT(builder.CreateUnicodeTextRun(u"\U00020BB7")->GetTextBytes(), ElementsAre(0xD8, 1));
    }
    EXPECT_TRUE(GetText(font, 0xD801) == u"\U00020BB7");
    // Here D800 is the code handed out above and not half of a surrogate pair.
    Use(font, u"A\xD800");
    EXPECT_TRUE(m_shown.at(0xD800).text == u"\U0001D400");
    SaveAndCheck();
    // Use would otherwise keep the old record of D800, and the next font would be held to the
    // boxes of this one.
    m_shown.clear();
  }
}

// In this word for water, the ring of the last letter comes to stand below the mark before it.
TEST_F(NewFonts, HaveOneCodeForLettersThatChangeTheirOrder) {
  const Font font = Font::CreateFromName(m_doc, "DejaVu Sans");
  const std::u16string water = u"\u0E99\u0EC9\u0EB3";
  ElementBuilder builder;
  builder.CreateTextBegin(font, 1);
  // The three letters together become the single code D800, while the plain letter after them
  // keeps its own value, 0E99.
  EXPECT_THAT(builder.CreateUnicodeTextRun(water + u"\u0E99")->GetTextBytes(),
              ElementsAre(0xD8, 0, 0x0E, 0x99));
  Use(font, u"\xD800");
  EXPECT_TRUE(m_shown.at(0xD800).text == water);
  EXPECT_THAT(m_shown.at(0xD800).box, Not(testing::IsEmpty()));
  SaveAndCheck();
}

TEST_F(NewFonts, AreMadeOnceForEachSource) {
  // Builds the program anew on each call, so the comparisons below show that its content decides
  // and not its place in memory.
  const auto from_memory = [&](std::size_t glyph) {
    return Font::CreateTrueTypeFont(m_doc,
                                    BytesOf(SmallTrueType{.char_maps = {{3, 1, {{'A', glyph}}}}}.Build()))
        .GetSDFObj();
  };
  EXPECT_EQ(from_memory(2), from_memory(2));
  EXPECT_NE(from_memory(2), from_memory(3));
  // One object serves both calls, though one passes false for embedding and the other leaves the
  // default.
  EXPECT_EQ(Font::CreateTrueTypeFont(m_doc, s_sans, false).GetSDFObj(),
            Font::CreateTrueTypeFont(m_doc, s_sans).GetSDFObj());

  // The tag before the plus sign is dropped, and the style after the comma becomes part of the
  // name.
  const Font bold = Font::CreateFromName(m_doc, "ABCDEF+Arial,Bold");
  EXPECT_STREQ(bold.GetName(), "Arial-Bold");
  EXPECT_EQ(bold.GetWidth('A'), 722);
  EXPECT_EQ(Font::CreateFromFont(m_doc, bold).GetSDFObj(), bold.GetSDFObj());
  const UString greek(u"αβγ");
  // Without a text CreateFromFont hands back the font it was given; with one it answers another
  // font.
  EXPECT_NE(Font::CreateFromFont(m_doc, bold, &greek).GetSDFObj(), bold.GetSDFObj());
  EXPECT_EQ(GetFailure([&] { Font::CreateFromFont(m_doc, Font()); }), "Bad font");
}

TEST_F(NewFonts, ThatFailLeaveTheDocumentAlone) {
  const std::string unreadable = "The font file could not be opened or read";
  // One case cuts five bytes off the end, which leaves only "clearto" of the closing cleartomark,
  // so the third section can't be recognised.
  const std::string pfa = SmallType1().BuildPFA();
  const struct {
    std::function<void()> create;
    std::string function, message;
  } cases[] = {
      {[&] { Font::CreateTrueTypeFont(m_doc, WriteFile("")); }, "TrueTypeFont::Create", unreadable},
      {[&] { Font::CreateCIDTrueTypeFont(m_doc, BytesOf("no font")); }, "Type0Font::CreateCIDTrueTypeFont",
       unreadable},
      {[&] { Font::CreateTrueTypeFont(m_doc, BytesOf(SmallTrueType().Build())); }, "CreateTrueTypeHelper",
       "Failed to select the charmap."},
      {[&] { Font::CreateType1Font(m_doc, s_sans); }, "Type1Font::Create", "Failed to select font charmap."},
      {[&] { Font::CreateType1Font(m_doc, WriteFile(pfa.substr(0, pfa.size() - 5))); },
       "DetermineType1Lengths", "Could not parse PFA font - section 3"},
  };
  // A failed creation must not leave objects behind, which would raise this count.
  const std::size_t size = m_doc.GetImpl().GetXRefTable().Size();
  for (const auto& c : cases) {
    try {
      c.create();
      ADD_FAILURE() << c.message;
    } catch (const Common::Exception& failure) {
      EXPECT_EQ(failure.GetMessage(), c.message);
      EXPECT_EQ(failure.GetFunction(), "flx::PDF::Fnt::" + c.function);
    }
  }
  EXPECT_EQ(m_doc.GetImpl().GetXRefTable().Size(), size);
}

// A font, and codes of it to show.
struct Creator {
  const char* name;
  std::function<Font(SDFDoc&, const Scratch&)> create;
  // What these mean depends on the font: single bytes for a simple font, UTF-16 units, or glyph
  // indices such as 2B, 4A and 3.
  std::u16string codes;
};

// The file name has a letter outside ASCII, so the path must be handled as UTF-8 for the font to
// open.
Font CreateType1(SDFDoc& doc, const Scratch& scratch, const std::string& data) {
  return Font::CreateType1Font(doc, UString(scratch.Write("fönt", data), UString::e_utf8));
}

// Embeds a standard font in a document of its own just to take the decoded program out. GetData
// copies the bytes, so they outlive that document.
Font CreateFromBareCFF(SDFDoc& doc, const Scratch& scratch) {
  SDFDoc other;
  return CreateType1(
      doc, scratch,
      GetData(Font::CreateStandardType1Font(other, Font::e_times_roman, true).GetEmbeddedFont()));
}

// Glyphs 0 to 2 are triangles with sides of 1, 20 and 300. A is mapped to glyph 2, so a mix-up of
// glyphs shows at once in the size of its box.
Font CreateFromOpenType(SDFDoc& doc, const Scratch&) {
  Fnt::CFFWriter writer;
  std::uint16_t cid = 0;
  for (const double size : {1, 20, 300})
    writer.AddGlyph(cid++, 500, {{1, 2, 2, 6}, {0, 0, size, 0, 0, -size}});
  const std::vector<std::uint8_t> cff = writer.Write("Small", "Small");
  const std::string font =
      SmallTrueType{.glyph_count = 3, .char_maps = {{3, 1, {{'A', 2}}}}, .cff = {cff.begin(), cff.end()}}
          .Build();
  Filters::ExtBufInputFilter input(BytesOf(font));
  return Font::CreateTrueTypeFont(doc, input, true, false);
}

const Creator s_creators[] = {
    {"TrueType", [](SDFDoc& doc, auto&) { return Font::CreateTrueTypeFont(doc, s_sans); }, u"Hg \x80\xE4"},
    {"Units", [](SDFDoc& doc, auto&) { return Font::CreateCIDTrueTypeFont(doc, s_sans); }, u"Hg €Жא"},
    {"Indices",
     [](SDFDoc& doc, auto&) { return Font::CreateCIDTrueTypeFont(doc, s_sans, true, true, Font::e_Indices); },
     u"\x2B\x4A\x03"},
    {"Name", [](SDFDoc& doc, auto&) { return Font::CreateFromName(doc, "Times New Roman"); }, u"Hg Ж漢한"},
    {"PFB", [](SDFDoc& doc, auto& scratch) { return CreateType1(doc, scratch, SmallType1().BuildPFB()); },
     u"B"},
    {"PFA", [](SDFDoc& doc, auto& scratch) { return CreateType1(doc, scratch, SmallType1().BuildPFA()); },
     u"B"},
    {"CFF", CreateFromBareCFF, u"Hg"},
    {"OpenType", CreateFromOpenType, u"A"},
};

class SavedFonts : public NewFonts, public testing::WithParamInterface<Creator> {
protected:
  Font Create() { return GetParam().create(m_doc, m_scratch); }
};
INSTANTIATE_TEST_SUITE_P(All, SavedFonts, testing::ValuesIn(s_creators),
                         [](const auto& info) { return info.param.name; });

TEST_P(SavedFonts, ShowTheSameFromAFewBytes) {
  Use(Create(), GetParam().codes);
  // Two empty boxes compare equal, so the first code needs an outline for the later checks to
  // prove anything.
  ASSERT_THAT(m_shown.at(GetParam().codes[0]).box, Not(testing::IsEmpty()));
  const std::string file = SaveAndCheck();
  EXPECT_LT(file.size(), 5000);
  // The first four are for use while the document is open and must not reach the file. FontFile2
  // has to be absent as well, even for a font that was made from a TrueType file.
  for (const char* const working_entry : {"_Subst", "_CharSet", "__flx", "__lumora", "FontFile2"})
    EXPECT_THAT(file, Not(HasSubstr(working_entry)));
  // A second save, after a change and with other flags, must find all it needs to write the same
  // font again.
  m_doc.GetRoot()->PutBool("Changed", true);
  SaveAndCheck(0);
}

TEST_P(SavedFonts, GoWithTheirPageIntoAnotherDocument) {
  Use(Create(), GetParam().codes);
  // This font is on no page. It must still be valid after the import.
  const Font bystander = Font::CreateStandardType1Font(m_doc, Font::e_courier);
  PDFDoc other;
  other.PagePushBack(other.ImportPages({m_pdf.GetPage(1)}).at(0));
  ExpectToShow(GetFontOfPage(other), m_shown);
  EXPECT_TRUE(bystander);
  EXPECT_LT(SaveAndCheck().size(), 5000);
}

// A small file can have thousands of programs that fill memory with zeros.
TEST_F(NewFonts, ArentReadFromWhatIsPackedTooTightly) {
  std::string program = SmallTrueType{.char_maps = {{3, 1, {{'A', 2}}}}}.Build();
  // Both are the same short program padded with zeros. Half a megabyte is loaded, but 20 megabytes
  // pack into so little that the stream is refused; 1 << 20 below only separates the two.
  for (const std::size_t size : {1 << 19, 20 << 20}) {
    program.resize(size);
    const Obj* const stream = Fnt::CreateFlateStream(m_doc, BytesOf(program));
    EXPECT_EQ(Fnt::FontProgram::Load(*stream, 0) != nullptr, size < 1 << 20) << size;
  }
}

class GivingUp : public SDF::ProgressMonitor {
  void SetRange(std::size_t, std::size_t) override {}
  void Start(int) override {}
  // Stops a save that has already begun, at its first step.
  void Step() override { throw std::runtime_error("given up"); }
};

TEST_F(NewFonts, TakeMoreTextAfterAFailedSave) {
  // Gives the incremental save in the loop an earlier file to add to.
  m_doc.Save(0, nullptr, "%PDF-1.7");
  for (const std::uint32_t flags :
       {0U, +SDF::SaveIncremental, +SDF::SaveLinearized, +SDF::SaveRemoveUnused}) {
    m_shown.clear();
    const Font font = Font::CreateCIDTrueTypeFont(m_doc, s_sans);
    Use(font, u"Ab");
    GivingUp monitor;
    // The runtime_error of the monitor reaches the caller as a Common::Exception.
    EXPECT_THROW(m_doc.Save(flags, &monitor, "%PDF-1.7"), Common::Exception);
    // After the failure the same font must be found again, still able to take new codes.
    ASSERT_EQ(Font::CreateCIDTrueTypeFont(m_doc, s_sans).GetImpl(), font.GetImpl());
    Use(font, u"cD");
    EXPECT_LT(SaveAndCheck(flags).size(), 12000) << flags;
  }
}

TEST_F(NewFonts, NeedNotBeUsedOrCutDown) {
  // With no codes nothing is recorded, so this checks just that an unused font can be saved and is
  // embedded.
  Use(Font::CreateFromName(m_doc, "Arial"), u"");
  SaveAndCheck();
  Use(Font::CreateTrueTypeFont(m_doc, BytesOf(SmallTrueType{.char_maps = {{3, 1, {{'A', 2}}}}}.Build()), true,
                               false),
      u"A");
  // The font was made with false as its last argument, so its program stays as it is, under
  // FontFile2.
  EXPECT_THAT(SaveAndCheck(), testing::AllOf(HasSubstr("FontFile2"), Not(HasSubstr("__flx"))));
}

TEST(EmbeddedFontWriter, OrdersGlyphsByCID) {
  // The codes have one or two bytes and lead to CIDs out of order: 41 and 8102 share CID 3, 8001
  // has CID 2 and 42 has CID 0. Triangles with sides of 30, 20 and 1 tell these apart.
  FontDoc doc(
      "/Subtype /Type0 /BaseFont /ABCDEF+Small /Encoding 5 0 R /ToUnicode 6 0 R /DescendantFonts [<< "
      "/Subtype "
      "/CIDFontType2 /FontDescriptor << /FontFile2 7 0 R /CIDSet 6 0 R /XHeight 5 >> /W [2 [200 300]] /DW2 "
      "[1 2] >>]");
  Fnt::CFFWriter writer;
  std::uint16_t cid = 0;
  for (const double size : {1, 10, 20, 30})
    writer.AddGlyph(cid++, 500, {{1, 2, 2, 6}, {0, 0, size, 0, 0, -size}});
  const std::vector<std::uint8_t> cff = writer.Write("Small", "Small");
  doc.AddStream(5,
                "2 begincodespacerange <00> <7F> <8000> <FFFF> endcodespacerange "
                "4 begincidchar <41> 3 <42> 0 <8001> 2 <8102> 3 endcidchar")
      .AddStream(6, "2 beginbfchar <41> <00660069> <8001> <0078> endbfchar")
      .AddStream(7, std::string(cff.begin(), cff.end()));
  const Font old_font = doc.GetFont();
  std::map<std::uint32_t, Shown> shown;
  // This has to be recorded before the rewrite, as old_font is no longer valid after it.
  for (const std::uint32_t code : {0x41, 0x42, 0x8001, 0x8102}) shown.emplace(code, Shown(old_font, code));

  // The number beside each code is its length in bytes.
  Fnt::WriteEmbeddedFont(*doc.GetDoc().GetObj(2), {{0x41, 1}, {0x42, 1}, {0x8001, 2}, {0x8102, 2}}, "7");
  EXPECT_FALSE(old_font);
  const Font font = doc.GetFont();
  ExpectToShow(font, shown);
  EXPECT_STREQ(font.GetName(), "Small");
  // CIDSet is dropped in the rewrite, XHeight is kept, and CapHeight, which the descriptor lacked,
  // is added.
  EXPECT_EQ(GetEntry(font.GetDescriptor(), "CIDSet"), "none");
  EXPECT_EQ(GetEntry(font.GetDescriptor(), "XHeight"), "5");
  EXPECT_EQ(GetEntry(font.GetDescriptor(), "CapHeight"), "950");
  EXPECT_THAT(GetEntry(font.GetDescendant().GetSDFObj(), "DW2"), HasSubstr("1 2"));
  EXPECT_THAT(GetData(font.GetDescendant().GetEmbeddedFont()), HasSubstr("Generic7-Regular"));
  // Just 41 and 8001 have text. Their ranges keep the lengths of one and two bytes, and the longer
  // one covers all codes that begin with 80.
  EXPECT_THAT(GetData(font.GetSDFObj()->FindObj("ToUnicode")), HasSubstr("<41> <41>\n<8000> <80FF>\n"));
}

// The file offers its object 2 as the library's own Arial. CreateFromName has to build a new
// composite font instead, and the save must leave object 2 as it was.
TEST(LibraryFontsHostile, AreNotTakenFromAFile) {
  const std::string file =
      SDF::PDFFile()
          .Add(1, "<< /Type /Catalog /__lumora_private << /Font << /Arial_1 2 0 R >> >> >>")
          .Add(2, "<< /Subtype /Type3 /_Subst [4294967296] >>")
          .AddXRef("/Root 1 0 R")
          .Text();
  SDFDoc doc(BytesOf(file), false);
  EXPECT_EQ(Font::CreateFromName(doc, "Arial").GetType(), Font::e_Type0);
  doc.Save(0, nullptr, "%PDF-1.7");
  EXPECT_EQ(GetEntry(doc.GetObj(2), "Subtype"), "/Type3");
}

}  // namespace
}  // namespace flx::PDF
