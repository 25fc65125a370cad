/*
 * Finds the glyphs of a simple font by way of glyph names. The encoding comes from the dictionary
 * or, failing that, from the font program, and the differences are laid over it. The table from
 * codes to glyph indices is built from those names, or through a character map when the program
 * has no names. Encoding and table are each made on first request and then kept.
 */
#include "PDF/Font/Kinds/Type1Font.h"

#include "Common/Exception.h"
#include "FontSupport/FontCommon.h"
#include "PDF/Font/FontProgram.h"
#include "SDF/Values.h"

namespace flx::PDF::Fnt {

namespace {

// The index of the character map that holds the program's own encoding; -1 for none.
int FindBuiltInCharMap(const FT_FaceRec& face) {
  // An Adobe map wins wherever it stands; otherwise the first map of a known encoding is taken.
  // With a Unicode map at 0 and an Adobe custom map at 1, the result is 1.
  int other = -1;
  for (int i = 0; i < face.num_charmaps; ++i) {
    switch (face.charmaps[i]->encoding) {
      case FT_ENCODING_ADOBE_CUSTOM:
      case FT_ENCODING_ADOBE_STANDARD:
      case FT_ENCODING_ADOBE_EXPERT:
      case FT_ENCODING_ADOBE_LATIN_1:
        return i;
      case FT_ENCODING_NONE:
        break;
      default:
        if (other < 0) other = i;
    }
  }
  return other;
}

SimpleEncoding ReadBuiltInEncoding(const FontProgram& program) {
  // Without glyph names the program's codes can't be turned into names, so the standard encoding
  // stands in.
  if (!FT_HAS_GLYPH_NAMES(&program.GetInfo())) return SimpleEncoding(e_standard_encoding);
  SimpleEncoding encoding(e_no_encoding);
  const FontProgram::Face face = program.Borrow();
  if (!face.SelectCharMap(FindBuiltInCharMap(program.GetInfo()))) return encoding;
  char name[2048];
  for (int code = 0; code < 256; ++code) {
    const FT_UInt glyph = FT_Get_Char_Index(face.Get(), code);
    // FT_Get_Glyph_Name returns 0 on success. Glyph 0 means that the map lacks the code, which
    // then stays without a name.
    if (glyph != 0 && !FT_Get_Glyph_Name(face.Get(), glyph, name, sizeof name) && name[0])
      encoding.SetName(code, name);
  }
  return encoding;
}

}  // namespace

Type1Font::Type1Font(SDF::Obj* font_dict) : SimpleFont(font_dict) {
  RecognizeStandardFont();
  if (IsStrict() && !mp_font_descriptor) {
    // Only the standard fonts may go without a descriptor in strict mode.
    FLX_CHECK(m_base14_type != Font::e_null, "Non-standard font is missing the descriptor");
  }
  CheckEncodingAndWidths();
}

bool Type1Font::IsCFF() const {
  const SDF::Obj* const program = SDF::FindStream(mp_font_descriptor, SDF::e_FontFile3);
  const SDF::Obj* const kind = program ? program->FindObj(SDF::e_Subtype) : nullptr;
  // A program of subtype /OpenType gives false here, and so does a missing stream.
  return SDF::IsNamed(kind, "Type1C") || SDF::IsNamed(kind, "CIDFontType0C");
}

const SimpleEncoding& Type1Font::LoadEncoding() const {
  return m_encoding.Get([this] { return ReadEncoding(); });
}

SimpleEncoding Type1Font::ReadEncoding() const {
  EncodingKind base = GetSymbolFontEncoding();
  if (base == e_no_encoding) base = LoadBaseEncoding();
  SimpleEncoding encoding(base);
  if (base == e_no_encoding) {
    const FontProgram* const program = LoadFontFace();
    encoding = program ? ReadBuiltInEncoding(*program) : SimpleEncoding(e_standard_encoding);
  }
  // Comes last, so that the differences override whichever base was chosen.
  AddEncodingDifferences(encoding);
  return encoding;
}

int Type1Font::GetCharMap(const FontProgram& program) const {
  return LoadBaseEncoding() == e_no_encoding ? FindBuiltInCharMap(program.GetInfo())
                                             : program.GetUnicodeCharMap();
}

bool Type1Font::GetGlyphIndex(std::uint32_t char_code, std::uint32_t& glyph_index) const {
  glyph_index = 0;
  const FontProgram* const program = LoadFontFace();
  if (!program) return false;
  FLX_CHECK(char_code<256, "Invalid charcode");
  glyph_index = m_glyphs.Get([&] { return BuildGlyphTable(*program); })[char_code];
  // True means only that there is a program; the index may still be 0.
  return true;
}

SimpleFont::GlyphTable Type1Font::BuildGlyphTable(const FontProgram& program) const {
  GlyphTable glyphs{};
  if (FT_HAS_GLYPH_NAMES(&program.GetInfo())) {
    FindGlyphsByName(program, GetEncoding(), Namesake::first, glyphs);
    return glyphs;
  }
  // A TrueType program in the wrong kind of font, most likely.
  const GlyphNameText& text = GetNameText();
  const FontProgram::Face face = program.Borrow();
  const bool by_character = face.SelectCharMap(program.GetUnicodeCharMap());
  if (!by_character && !face.SelectCharMap(0)) return glyphs;
  for (int code = 0; code < 256; ++code) {
    const char32_t character = by_character ? text.GetCharacter(code) : 0;
    // A code named "A" is looked up as U+0041. A code without a character is looked up by its own
    // number, as all are when only map 0 could be selected.
    glyphs[code] = FontSupport::FindGlyphOrSymbol(face.Get(), character ? character : code);
  }
  return glyphs;
}

}  // namespace flx::PDF::Fnt
