/*
 * Opens a font from memory, selects a character map and sets the size, then answers questions
 * about glyphs, names and script sizes. Size and resolution are kept here and handed to FreeType
 * together by ApplyCharSize, which also drops the shaper font made for the old ones. Glyphs are
 * loaded into the single slot of the face, so a caller reads its values before the next load.
 * Syllables get numbers behind the font's own glyphs, which stay theirs as long as the face lives.
 */
#include "FontSupport/FreeTypeFace.h"

#include <algorithm>

#include <freetype/freetype.h>
#include <freetype/ftsnames.h>
#include <freetype/ttnameid.h>
#include <freetype/tttables.h>

#include "Common/Numbers.h"
#include "Common/Text/UString.h"

namespace flx::FT {

namespace {

FaceHandle OpenFace(FreeTypeLibrary& library, std::span<const std::uint8_t> font, std::uint32_t face_index) {
  // Stays in place when there are no bytes, so that a null font throws like an unreadable one.
  int error = FT_Err_Invalid_Argument;
  FaceHandle face = font.data() ? library.OpenMemoryFace(font, face_index, &error) : nullptr;
  FLX_CHECK_FREETYPE(error, "Error loading font file ");
  return face;
}

// Microsoft's names are UTF-16 with the high byte first, and string_len counts bytes, not
// characters.
UString DecodeWindowsName(const FT_SfntName& name) {
  return UString(UString(name.string, name.string_len, UString::e_utf16be).ToWString());
}

bool DescribesItselfAsBoxFont(FT_Face face) {
  // Goes from the last name to the first, and the first Microsoft description it meets decides.
  // Names that can't be read are skipped, whereas GetPostScriptName throws for them.
  for (FT_UInt i = FT_Get_Sfnt_Name_Count(face); i-- > 0;) {
    FT_SfntName name;
    if (FT_Get_Sfnt_Name(face, i, &name) != 0) continue;
    if (name.platform_id == TT_PLATFORM_MICROSOFT && name.name_id == TT_NAME_ID_DESCRIPTION)
      return DecodeWindowsName(name).Units() == u"folivex box font";
  }
  return false;
}

std::pair<double, double> GetScriptScale(FT_Face face, FT_Short TT_OS2::*x_size, FT_Short TT_OS2::*y_size) {
  const auto* const os2 = static_cast<const TT_OS2*>(FT_Get_Sfnt_Table(face, FT_SFNT_OS2));
  const double units_per_em = face->units_per_EM;
  // Without an OS/2 table, or for a font that can't be scaled and so has no units, the text keeps
  // its size. Otherwise a size of 650 in an em of 1000 units gives 0.65.
  if (!os2 || units_per_em == 0) return {1.0, 1.0};
  return {os2->*x_size / units_per_em, os2->*y_size / units_per_em};
}

}  // namespace

FreeTypeFace::FreeTypeFace(FreeTypeLibrary& library, const FontData& font, std::uint32_t char_size,
                           std::uint32_t resolution)
    : FreeTypeFace(library, font ? std::span(*font) : std::span<const std::uint8_t>(), char_size,
                   resolution) {
  // Shares ownership of the bytes that m_bytes and FreeType point into. mp_data is declared before
  // mp_face, so the face is closed before the bytes can go.
  mp_data = font;
}

FreeTypeFace::FreeTypeFace(FreeTypeLibrary& library, std::span<const std::uint8_t> font,
                           std::uint32_t char_size, std::uint32_t resolution, std::uint32_t face_index)
    : m_bytes(font),
      m_face_index(face_index),
      mp_face(OpenFace(library, font, face_index)),
      m_resolution(resolution),
      m_is_box_font(DescribesItselfAsBoxFont(Get())) {
  SelectCharMap();
  // The stored size starts as 0, so a size of 0 returns early here and FreeType isn't asked for
  // any.
  SetCharSize(char_size, char_size);
}

void FreeTypeFace::SelectCharMap() {
  // The first two have the characters beyond U+FFFF too.
  constexpr std::pair<int, int> wanted_maps[] = {{TT_PLATFORM_MICROSOFT, TT_MS_ID_UCS_4},
                                                 {TT_PLATFORM_APPLE_UNICODE, TT_APPLE_ID_UNICODE_32},
                                                 {TT_PLATFORM_MICROSOFT, TT_MS_ID_UNICODE_CS},
                                                 {TT_PLATFORM_APPLE_UNICODE, TT_APPLE_ID_UNICODE_2_0},
                                                 {TT_PLATFORM_MICROSOFT, TT_MS_ID_SYMBOL_CS}};
  const std::span maps(mp_face->charmaps, mp_face->num_charmaps);
  // The order of the wanted maps decides, not that of the font: one with both a Unicode and a
  // symbol map gets the Unicode one.
  for (const auto& [platform, encoding] : wanted_maps) {
    const auto map =
        std::find_if(maps.begin(), maps.end(), [&, platform = platform, encoding = encoding](FT_CharMap map) {
          return map->platform_id == platform && map->encoding_id == encoding;
        });
    if (map == maps.end()) continue;
    FLX_CHECK_FREETYPE(FT_Set_Charmap(Get(), *map), "FT_Set_Charmap(mFace, mFace->charmaps[i])");
    return;
  }
  throw FreeTypeException(__LINE__, __FILE__, "Unable to select UC2 or symbol Charmap", 0);
}

void FreeTypeFace::LoadGlyph(std::uint32_t glyph_index) {
  FLX_CHECK_FREETYPE(FT_Load_Glyph(Get(), glyph_index, FT_LOAD_NO_HINTING),
                     "FT_Load_Glyph(mFace, indx, flags|flags_in)");
}

void FreeTypeFace::SetCharSize(std::uint32_t width, std::uint32_t height) {
  // Returning early keeps the shaper font, and with it the pointers that callers got from
  // GetShaperFont.
  if (width == m_char_width && height == m_char_height) return;
  m_char_width = width;
  m_char_height = height;
  ApplyCharSize();
}

void FreeTypeFace::SetResolution(std::uint32_t resolution) {
  if (resolution == m_resolution) return;
  m_resolution = resolution;
  ApplyCharSize();
}

void FreeTypeFace::ApplyCharSize() {
  mp_shaper_font.reset();
  FT_Set_Char_Size(Get(), m_char_width, m_char_height, m_resolution, m_resolution);
}

ShaperFont* FreeTypeFace::GetShaperFont() {
  // Made at first use, and again after ApplyCharSize has dropped it.
  if (!mp_shaper_font) mp_shaper_font = std::make_unique<ShaperFont>(*this);
  return mp_shaper_font.get();
}

// PDF/Font/Creation/PairCodes.h tells with an example why syllables have another home too.
std::uint32_t FreeTypeFace::AddSyllable(const Syllable& syllable) {
  constexpr std::size_t max_index = 0xFFFF;
  if (const auto known = m_syllables.find(syllable); known != m_syllables.end()) return known->second;
  // In a font of 1000 glyphs the first syllable gets 1000 and the second 1001. This holds because
  // no syllable is ever removed.
  const std::size_t index = mp_face->num_glyphs + m_syllables.size();
  // Indexes have to fit 16 bits, so 65535 is the last one given out.
  if (index > max_index) return 0;
  const auto entry = m_syllables.emplace(syllable, static_cast<std::uint32_t>(index)).first;
  // Nodes of a std::map don't move, so the pointer to the key stays valid as more syllables come.
  m_syllables_by_index.push_back(&entry->first);
  return entry->second;
}

const Syllable* FreeTypeFace::FindSyllable(std::uint32_t glyph_index) const {
  // For one of the font's own glyphs the subtraction wraps around to a huge number, so the one
  // comparison below rejects indexes on either side.
  const std::size_t index = std::size_t{glyph_index} - mp_face->num_glyphs;
  return index < m_syllables_by_index.size() ? m_syllables_by_index[index] : nullptr;
}

std::string FreeTypeFace::GetPostScriptName() const {
  // Looks through all names for a Macintosh one first, so that a Microsoft name counts only when
  // there is none, wherever they stand in the table.
  for (const int platform : {TT_PLATFORM_MACINTOSH, TT_PLATFORM_MICROSOFT}) {
    for (FT_UInt i = 0; i < FT_Get_Sfnt_Name_Count(Get()); ++i) {
      FT_SfntName name;
      FLX_CHECK_FREETYPE(FT_Get_Sfnt_Name(Get(), i, &name), "Sfnt string lookup failed");
      if (name.platform_id != platform || name.name_id != TT_NAME_ID_PS_NAME) continue;
      if (platform == TT_PLATFORM_MICROSOFT) return DecodeWindowsName(name).ConvertToUtf8();
      return {name.string, name.string + name.string_len};
    }
  }
  // Programs without a table of names have it elsewhere.
  const char* const name = FT_Get_Postscript_Name(Get());
  return name ? name : "";
}

std::vector<ShapedGlyph> FreeTypeFace::GetSymbolGlyphRun(std::string_view text) {
  std::vector<ShapedGlyph> glyphs;
  glyphs.reserve(text.size());
  std::int32_t x = 0;
  // The byte has to be unsigned: 0xE9 is looked up as 0xF0E9, but as a negative char it would
  // become 0xEFE9.
  for (const std::uint8_t byte : text) {
    // Symbol fonts have their characters from U+F000 on. A byte without a glyph gives index 0, and
    // the font's glyph for missing characters is measured instead.
    const FT_UInt glyph_index = FT_Get_Char_Index(Get(), 0xF000 + byte);
    LoadGlyph(glyph_index);
    const auto advance = static_cast<std::int32_t>(mp_face->glyph->advance.x);
    glyphs.push_back(
        {.x = x, .glyph_index = glyph_index, .advance = advance, .code_point = byte, .byte_count = 1});
    // A double holds the sum of two 32-bit numbers exactly, so a very long text can't overflow
    // before the sum is brought back into range.
    x = Common::SaturatedInteger<std::int32_t>(static_cast<double>(x) + advance);
  }
  return glyphs;
}

std::pair<double, double> FreeTypeFace::GetSubscriptScale() const {
  return GetScriptScale(Get(), &TT_OS2::ySubscriptXSize, &TT_OS2::ySubscriptYSize);
}

std::pair<double, double> FreeTypeFace::GetSuperscriptScale() const {
  return GetScriptScale(Get(), &TT_OS2::ySuperscriptXSize, &TT_OS2::ySuperscriptYSize);
}

}  // namespace flx::FT
