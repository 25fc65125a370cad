/*
 * Opens one face of a packaged font through FreeType and measures its glyphs from unscaled font
 * units. The constructor settles whether there is a face, and the lookup and measuring methods
 * test mp_face before they use it. To measure, they load the glyph into the slot of the face, so
 * even these const methods change what FreeType holds.
 */
#include "XPS/XPSFont.h"

#include <ft2build.h>
#include FT_FREETYPE_H
#include FT_TRUETYPE_TABLES_H

#include <cstdlib>

#include "Common/Exception.h"
#include "Common/Numbers.h"
#include "FontSupport/FontCommon.h"
#include "XPS/Package.h"
#include "XPS/Values.h"

namespace flx::xps {
namespace {

constexpr double s_no_length = -1;

// False for a glyph that the font lacks.
bool LoadGlyph(FT_Face face, std::uint32_t glyph) {
  return FT_Load_Glyph(face, glyph,
                       FT_LOAD_NO_SCALE | FT_LOAD_NO_HINTING | FT_LOAD_NO_BITMAP |
                           FT_LOAD_IGNORE_GLOBAL_ADVANCE_WIDTH) == 0;
}

// With 2048 units to the em, a length of 1024 gives 50. The constructor drops a face with 0 units,
// which would make this a division by zero.
double ToHundredths(FT_Face face, double length) { return length * 100 / face->units_per_EM; }

const TT_OS2* GetOS2Table(FT_Face face) {
  return static_cast<const TT_OS2*>(FT_Get_Sfnt_Table(face, FT_SFNT_OS2));
}

}  // namespace

XPSFont::XPSFont(Package& package, const std::string& font_uri)
    : mp_data(std::make_shared<const std::vector<std::uint8_t>>()) {
  const std::size_t hash = font_uri.find('#');
  // "a.ttf#1" gives "1"; a name without "#" gives null, which reads as face 0.
  const char* const face_number = hash == std::string::npos ? nullptr : font_uri.c_str() + hash + 1;
  try {
    // Kept before the face is opened, so GetData() has the file even when opening it throws.
    mp_data = package.GetFontData(font_uri);
    mp_face = FT::GetGlobalFreeTypeLibrary().OpenMemoryFace(
        *mp_data, Common::SaturatedInteger<long>(ParseNumber(face_number)));
  } catch (const Common::Exception& error) {
    package.ReportError(error);
  }
  if (mp_face && mp_face->units_per_EM == 0) mp_face.reset();
  if (mp_face) FontSupport::SelectUnicodeCharMap(mp_face.get());
}

XPSFont::~XPSFont() = default;

std::uint32_t XPSFont::FindGlyph(char32_t character) const {
  return mp_face ? FontSupport::FindGlyphOrSymbol(mp_face.get(), character) : 0;
}

double XPSFont::GetGIDHorzAdvance(std::uint32_t glyph) const {
  if (!mp_face) return s_no_length;
  const bool error = !LoadGlyph(mp_face.get(), glyph);
  FLX_CHECK(!error, "Font does not contain the given glyph index.");
  return ToHundredths(mp_face.get(), mp_face->glyph->metrics.horiAdvance);
}

double XPSFont::GetGIDVertAdvance(std::uint32_t glyph) const {
  if (!mp_face) return s_no_length;
  const bool error = !LoadGlyph(mp_face.get(), glyph);
  FLX_CHECK(!error, "Font does not contain the given glyph index.");
  // Without vertical metrics the line height stands in. Descenders are normally negative, so 1500
  // and -500 add up to 2000 units.
  if (FT_HAS_VERTICAL(mp_face)) return ToHundredths(mp_face.get(), mp_face->glyph->metrics.vertAdvance);
  const TT_OS2* const os2 = GetOS2Table(mp_face.get());
  return ToHundredths(
      mp_face.get(), os2 ? os2->sTypoAscender - os2->sTypoDescender : mp_face->ascender - mp_face->descender);
}

double XPSFont::GetGIDDescender(std::uint32_t glyph) const {
  if (!mp_face) return s_no_length;
  const bool error = !LoadGlyph(mp_face.get(), glyph);
  FLX_CHECK(!error, "Font does not contain the given glyph index.");
  const TT_OS2* const os2 = GetOS2Table(mp_face.get());
  // The same for each glyph of the face; the glyph is loaded only to reject a missing one.
  return ToHundredths(mp_face.get(), std::abs(os2 ? os2->sTypoDescender : mp_face->descender));
}

}  // namespace flx::xps
