/*
 * Supplies widths, outlines and descriptor entries in place of a font's own program. The
 * constructor settles on one source: a registered file, the matching standard font, an installed
 * font, or a standard font of similar style. Later methods branch on that choice. Characters
 * missing from the chosen installed face are sought in other installed ones, and symbol fonts take
 * a way of their own through their codes. Faces are shared, so glyphs are loaded under the mutex
 * of the face.
 */
#include "PDF/Font/Substitutes/FontSubst.h"

#include <cmath>
#include <optional>

#include <freetype/freetype.h>

#include "Common/Numbers.h"
#include "Common/Text/Uni.h"
#include "FontSupport/FontCommon.h"
#include "FontSupport/SystemFonts.h"
#include "FontSupport/TextShaper.h"
#include "PDF/Base/UnicodeSpace.h"
#include "PDF/Font/Encoding/GlyphNames.h"
#include "PDF/Font/FontImpl.h"
#include "PDF/Font/FontUtil.h"
#include "PDF/Font/Substitutes/RegisteredFonts.h"
#include "PDF/Font/Substitutes/StandardFonts.h"
#include "PDF/Font/Substitutes/StdGlyphWidthTable.h"
#include "PDF/Font/Substitutes/SystemFontQuery.h"
#include "SDF/SDFDoc.h"
#include "SDF/Values.h"

namespace flx::PDF::Fnt {

using FontSupport::SharedFace;

namespace {

// Of the standard fonts, and what the outlines of installed fonts are scaled to.
constexpr int s_units_per_em = 1000;

const SDF::Obj* FindDifferences(const SDF::Obj* font_dict) {
  return SDF::FindArray(SDF::FindDict(font_dict, SDF::e_Encoding), SDF::e_Differences);
}

// True as well when there are no differences. The numbers in the array and ".notdef" don't count
// against the font.
bool NamesOnlyStandardGlyphs(const SDF::Obj* font_dict) {
  const SDF::Obj* const differences = FindDifferences(font_dict);
  for (std::size_t i = 0; differences && i < differences->Size(); ++i) {
    const SDF::Obj* const element = differences->GetAt(i);
    if (!element->IsName() || SDF::IsNamed(element, ".notdef")) continue;
    if (!IsStandardGlyphName(element->GetName())) return false;
  }
  return true;
}

bool IsServedByOwnStandardFont(const FontImpl& font) {
  const Font::StandardType1Font type = font.GetStandardType1FontType();
  // These two qualify whatever their differences say. The other standard fonts qualify only while
  // each name in the differences is a standard one.
  if (type == Font::e_symbol || type == Font::e_zapf_dingbats) return true;
  return type != Font::e_null && NamesOnlyStandardGlyphs(font.GetSDFObj());
}

Font::StandardType1Font GetStandardFontOfStyle(const FontImpl& font) {
  // Tested before the serifs, because a fixed-pitch font can have both flags, as Courier does
  // below.
  if (font.IsFixedWidth()) return font.IsItalic() ? Font::e_courier_oblique : Font::e_courier;
  if (font.IsSerif()) return font.IsItalic() ? Font::e_times_italic : Font::e_times_roman;
  return font.IsItalic() ? Font::e_helvetica_oblique : Font::e_helvetica;
}

std::uint32_t GetStandardFontFlags(Font::StandardType1Font type) {
  constexpr std::uint32_t courier = FontImpl::e_fixed_pitch | FontImpl::e_serif;
  switch (type) {
    case Font::e_courier:
      return courier;
    case Font::e_courier_oblique:
      return courier | FontImpl::e_italic;
    case Font::e_helvetica_oblique:
      return FontImpl::e_italic;
    default:
      return 0;
  }
}

char32_t ToOneCharacter(std::u16string_view text) {
  // The letters "f" and "i" become the one character U+FB01. Text that forms no ligature is cut to
  // its first character.
  const char16_t ligature = text.size() > 1 ? Uni::ComposeLigature(text) : 0;
  return ligature != 0 ? ligature : Uni::GetFirstCharacter(text);
}

// What the code of a simple font shows. The glyph's name decides; /ToUnicode helps where that says nothing.
std::optional<char32_t> FindCharacter(const FontImpl& font, std::uint32_t code) {
  for (const bool use_to_unicode : {false, true}) {
    char16_t text[5];
    int count = 0;
    if (font.MapToUnicode(code, text, std::size(text), count, use_to_unicode) && count > 0)
      return ToOneCharacter({text, static_cast<std::size_t>(count)});
  }
  constexpr std::uint32_t first_printed_code = 30;
  // Code 10 of a font that isn't symbolic shows nothing, while code 65 without any known text is
  // taken for "A".
  if (code < first_printed_code && !font.IsSymbolic()) return std::nullopt;
  return code;
}

// For Latin, Greek and Cyrillic letters.
char32_t ToCapital(char32_t character) {
  // The distances suit pairs such as "a" and "A" (32), U+0101 and U+0100 (1), and U+0450 and
  // U+0400 (80). Subtracting from a smaller character wraps round to a huge value, which the first
  // comparison rejects.
  for (const std::int32_t distance : {32, 1, 80}) {
    const char32_t capital = character - distance;
    if (capital < character && Uni::UpperToLowerOffset(capital) == -distance) return capital;
  }
  return character;
}

bool HasSymbolCodes(FT_Face face) {
  return face->charmap && face->charmap->encoding == FT_ENCODING_MS_SYMBOL;
}

// 0 when the face lacks it.
std::uint32_t FindSystemGlyph(FT_Face face, char32_t character) {
  return HasSymbolCodes(face) ? FontSupport::FindGlyphOrSymbol(face, character)
                              : FT_Get_Char_Index(face, character);
}

int GetAdvance(SharedFace& face, char32_t character) {
  const std::lock_guard lock(face.mutex);
  int width = 0;
  GetGlyphAdvanceWidth(face.handle.get(), character, width);
  return width;
}

}  // namespace

FontSubst::FontSubst(const FontImpl& font) : m_font(font) {
  std::optional<FontFile> file = LookupRegisteredFont(font.GetName());
  if (!file) file = LookupOrderingFont(GetFontOrdering(font));
  if (file) {
    // mp_own_face owns the opened file, while mp_face only points at the face in use, be it this
    // one or one of the installed fonts.
    mp_own_face = SharedFace::Open(file->path, file->face_index);
    mp_face = mp_own_face.get();
  }
  // A file that was found but gave no face leaves mp_face null, and the choice goes on with the
  // next source.
  if (mp_face) {
    m_kind = e_font_file;
  } else if (IsServedByOwnStandardFont(font)) {
    m_kind = e_own_standard_font;
    m_standard_font = font.GetStandardType1FontType();
  } else if ((mp_face = GetSystemFonts().GetBestFace())) {
    m_kind = e_system_font;
  } else {
    m_kind = e_standard_font_of_style;
    m_standard_font = GetStandardFontOfStyle(font);
  }
  // Codes need translating only if the face can't take them itself, so a registered file or a face
  // with a symbol map gets no symbol family.
  if (m_kind != e_font_file && !(mp_face && HasSymbolCodes(mp_face->handle.get())))
    m_symbol_family = FindSymbolFamily(font.GetName());
}

FontSubst::~FontSubst() = default;

const FontSupport::SystemFonts& FontSubst::GetSystemFonts() const {
  // The search waits until a face is needed, so a font served by a file or by its own standard
  // font may never cause one.
  return *m_system_fonts.Get([&] { return FontSupport::SystemFonts::Find(MakeSystemFontQuery(m_font)); });
}

SharedFace* FontSubst::FindSystemFaceWith(char32_t character) const {
  if (mp_face) {
    const std::lock_guard lock(mp_face->mutex);
    if (FindSystemGlyph(mp_face->handle.get(), character) != 0) return mp_face;
  }
  // The lock on mp_face has ended with its block. The face comes back unlocked, and null means
  // that no installed font has the character.
  return GetSystemFonts().GetBestFaceWith(character);
}

std::uint16_t FontSubst::GetUnitsPerEm() const {
  // A font file keeps its own units; the other sources answer in thousandths of an em.
  return m_kind == e_font_file ? mp_face->handle->units_per_EM : s_units_per_em;
}

int FontSubst::GetGlyphWidth(char32_t character) const {
  if (mp_face) {
    // Only an installed font looks further for a missing character. A font file answers for
    // itself, and so does the main face when the search finds nothing.
    SharedFace* const face = m_kind == e_system_font ? FindSystemFaceWith(character) : nullptr;
    return GetAdvance(face ? *face : *mp_face, character);
  }
  const char* const name = UnicodeToGlyphName(character);
  // A character without a name or a listed width counts as a full em, 1000.
  return GetBase14Font(m_standard_font)->widths->FindWidth(name ? name : "").value_or(s_units_per_em);
}

bool FontSubst::GetGlyphPath(std::uint32_t code, std::uint32_t width_code, bool is_glyph_index,
                             GlyphOutline& outline, bool conics_to_cubics) const {
  outline.Clear();
  // Goes by the code's glyph name, so neither the character nor the symbol lookup below is needed.
  if (m_kind == e_own_standard_font) return GetOwnStandardGlyphPath(code, outline, conics_to_cubics);
  if (const auto symbol_code = is_glyph_index ? std::nullopt : FindSymbolCode(code))
    return GetSymbolGlyphPath(*symbol_code, m_font.GetWidth(width_code), outline, conics_to_cubics);

  // For a composite font the caller has already put a character or a glyph index into code; only
  // simple fonts need translating here.
  const std::optional<char32_t> found = m_font.IsSimple() ? FindCharacter(m_font, code) : code;
  if (!found) return false;
  const char32_t character = !is_glyph_index && m_font.IsAllCap() ? ToCapital(*found) : *found;
  // Before any face is locked: the font may have to ask its substitute.
  const double width = m_font.GetWidth(width_code);
  if (m_kind == e_font_file) {
    const std::lock_guard lock(mp_face->mutex);
    return LoadGlyphOutline(mp_face->handle.get(), character, is_glyph_index, width, outline,
                            conics_to_cubics);
  }
  // A space leaves the cleared outline empty and returns false. A glyph index is exempt, since its
  // number says nothing about a character.
  if (!is_glyph_index && character <= 0xFFFF && IsUnicodeSpace(static_cast<char16_t>(character)))
    return false;
  if (m_kind == e_system_font)
    return GetSystemGlyphPath(character, is_glyph_index, width, outline, conics_to_cubics);
  const char* const name = UnicodeToGlyphName(character);
  return name && GetStdFontGlyphPath(m_standard_font, name, outline, conics_to_cubics);
}

bool FontSubst::GetOwnStandardGlyphPath(std::uint32_t code, GlyphOutline& outline,
                                        bool conics_to_cubics) const {
  if (code > 0xFF) return false;
  const char* const name = m_font.GetEncoding()[code];
  // Returning here keeps the built-in shape wherever there is one; installed fonts are asked only
  // for the remaining names.
  if (GetStdFontGlyphPath(m_standard_font, name, outline, conics_to_cubics)) return true;
  // The built-in programs lack a few signs of the standard encodings, such as "apple".
  outline.Clear();
  const std::u16string_view text = GlyphNameToUnicode(name);
  return !text.empty() &&
         GetSystemGlyphPath(text[0], false, m_font.GetWidth(code), outline, conics_to_cubics);
}

std::optional<std::uint8_t> FontSubst::FindSymbolCode(std::uint32_t code) const {
  if (m_symbol_family == SymbolFamily::e_none) return std::nullopt;
  // Without differences, the codes of a simple font are already those of the symbol font.
  if (m_font.IsSimple() && !FindDifferences(m_font.GetSDFObj())) return code;
  const char32_t character = m_font.IsSimple() ? FindCharacter(m_font, code).value_or(0) : code;
  // Windows gives the glyphs of symbol fonts these values for private use.
  const bool is_private = character >> 8 == 0xF0;
  const bool is_letter_for_picture = m_symbol_family == SymbolFamily::e_wingdings && character <= 0xFF;
  // U+F04A gives 0x4A in either family, as 0xF04A >> 8 is 0xF0. A plain "J", also 0x4A, counts
  // only for Wingdings; in the Symbol family it gives nothing and is drawn as a letter.
  return is_private || is_letter_for_picture ? std::optional<std::uint8_t>(character & 0xFF) : std::nullopt;
}

bool FontSubst::GetSymbolGlyphPath(std::uint8_t symbol_code, double width, GlyphOutline& outline,
                                   bool conics_to_cubics) const {
  // Symbol has a built-in program, reached by glyph name, and the width plays no part. Wingdings
  // codes are turned into Unicode characters and drawn from installed fonts.
  if (m_symbol_family == SymbolFamily::e_symbol)
    return GetStdFontGlyphPath(Font::e_symbol, GetEncodingTable(e_symbol_encoding)[symbol_code], outline,
                               conics_to_cubics);
  return GetSystemGlyphPath(WingdingsToUnicode(symbol_code), false, width, outline, conics_to_cubics);
}

// A character that no font has is blank.
bool FontSubst::GetSystemGlyphPath(std::uint32_t character, bool is_glyph_index, double width,
                                   GlyphOutline& outline, bool conics_to_cubics) const {
  // A glyph index has meaning only within the chosen face, so no other face may stand in for it.
  SharedFace* const shared = is_glyph_index ? mp_face : FindSystemFaceWith(character);
  if (!shared) return true;
  const std::lock_guard lock(shared->mutex);
  FT_FaceRec* const face = shared->handle.get();
  const auto glyph = MeasureGlyph(face, is_glyph_index ? character : FindSystemGlyph(face, character));
  if (!glyph) return true;
  if (!AppendOutline(face->glyph->outline, outline, conics_to_cubics)) return false;
  const double scale = static_cast<double>(s_units_per_em) / face->units_per_EM;
  // Too wide a glyph is narrowed, but a narrow one is never stretched. An advance of 600 against a
  // width of 500 gives 500/600, applied to x only. A width of 0 leaves the shape alone.
  const double squeeze = width > 0 && glyph->advance > width ? width / glyph->advance : 1;
  outline.Transform({scale * squeeze, 0, 0, scale, 0, 0});
  return true;
}

int FontSubst::GetSyllableWidth(std::u32string_view text) const {
  // The text must not be empty. Its first character picks the face, and the whole syllable is then
  // shaped in that one.
  SharedFace* const shared = FindSystemFaceWith(text[0]);
  if (!shared) return 0;
  const std::lock_guard lock(shared->mutex);
  FT_FaceRec* const face = shared->handle.get();
  // An advance of 1024 in a face of 2048 units per em gives 500.
  return Common::Round(ShapeSyllable(face, text).advance * double{s_units_per_em} / face->units_per_EM);
}

bool FontSubst::GetSyllablePath(std::u32string_view text, GlyphOutline& outline) const {
  outline.Clear();
  SharedFace* const shared = FindSystemFaceWith(text[0]);
  // Unlike a single character, which is left blank, a syllable without a face is reported as a
  // failure.
  if (!shared) return false;
  const std::lock_guard lock(shared->mutex);
  FT_FaceRec* const face = shared->handle.get();
  if (!LoadSyllableOutline(face, ShapeSyllable(face, text).parts, outline)) return false;
  // For a font file's own face this is 1; an installed face of 2048 units is scaled by 1000/2048.
  const double scale = static_cast<double>(GetUnitsPerEm()) / face->units_per_EM;
  outline.Transform({scale, 0, 0, scale, 0, 0});
  return true;
}

SDF::Obj* FontSubst::InitFontDescriptor() const {
  SDF::Obj* const font_dict = m_font.GetSDFObj();
  SDF::Obj* descriptor = SDF::FindDict(font_dict, SDF::e_FontDescriptor);
  if (!descriptor) {
    SDF::SDFDoc* const doc = font_dict->GetDoc();
    // Within a document the descriptor becomes an indirect object; a dictionary outside any
    // document gets a direct one. In both cases the font dictionary itself is changed.
    descriptor = doc ? font_dict->Put(SDF::e_FontDescriptor, doc->CreateIndirectDict()).Value()
                     : font_dict->PutDict(SDF::e_FontDescriptor);
  }
  if (m_kind == e_font_file) {
    const std::lock_guard lock(mp_face->mutex);
    FreeTypeInitFontDescriptor(mp_face->handle.get(), *descriptor);
    // The widest advance becomes the default width, so FreeTypeInitFontDescriptor has to fill the
    // descriptor first.
    font_dict->PutClone(SDF::e_DW, descriptor->FindObj(SDF::e_MaxWidth));
  } else if (m_kind == e_system_font) {
    InitSystemFontDescriptor(*descriptor);
  } else {
    InitStandardFontDescriptor(*descriptor);
  }
  return descriptor;
}

void FontSubst::InitSystemFontDescriptor(SDF::Obj& descriptor) const {
  // Measured before the lock below, since GetAdvance takes the same mutex itself.
  const int widest = GetAdvance(*mp_face, 'W'), typical = GetAdvance(*mp_face, 'x');
  const std::lock_guard lock(mp_face->mutex);
  PutFaceMetrics(mp_face->handle.get(), descriptor);
  // Pitch and slant are those of the font being replaced, not of the face found for it.
  descriptor.PutNumber(SDF::e_Flags, FontImpl::e_symbolic |
                                         (m_font.IsFixedWidth() ? FontImpl::e_fixed_pitch : 0U) |
                                         (m_font.IsItalic() ? FontImpl::e_italic : 0U));
  // An estimate from the advance of "x": 501 gives 250.
  descriptor.PutNumber(SDF::e_StemV, std::trunc(typical / 2.0));
  descriptor.PutNumber(SDF::e_AvgWidth, typical);
  descriptor.PutNumber(SDF::e_MaxWidth, widest);
  m_font.GetSDFObj()->PutNumber(SDF::e_DW, widest);
}

void FontSubst::InitStandardFontDescriptor(SDF::Obj& descriptor) const {
  const Base14FontRecord& font = *GetBase14Font(m_standard_font);
  // The width of "X" serves as both average and maximum, and becomes 0 if the table lacks it.
  const int typical = font.widths->FindWidth("X").value_or(0);
  descriptor.PutName(SDF::e_Type, SDF::e_FontDescriptor);
  descriptor.PutName(SDF::e_FontName, font.name);
  descriptor.PutNumber(SDF::e_Ascent, font.ascent);
  descriptor.PutNumber(SDF::e_CapHeight, font.ascent);
  descriptor.PutNumber(SDF::e_Descent, font.descent);
  descriptor.PutRect(SDF::e_FontBBox, font.llx, font.lly, font.urx, font.ury);
  descriptor.PutNumber(SDF::e_ItalicAngle, 0);
  descriptor.PutNumber(SDF::e_Flags, GetStandardFontFlags(m_standard_font));
  descriptor.PutNumber(SDF::e_StemV, font.widths->FindWidth("l").value_or(0));
  descriptor.PutNumber(SDF::e_AvgWidth, typical);
  descriptor.PutNumber(SDF::e_MaxWidth, typical);
}

}  // namespace flx::PDF::Fnt
