#pragma once
#include <cstdint>

#include "PDF/Font/Encoding/Encodings.h"
#include "PDF/Font/Font.h"

// The 14 fonts that documents may use without embedding them. Their metrics and programs are built in, and
// any thread may use them.
namespace flx::PDF::Fnt {
class StdGlyphWidthTable;

// Measures are in thousandths of the font size.
struct Base14FontRecord {
  const char* name;
  // The font's own encoding; see `GetEncodingTable`.
  EncodingKind encoding;
  std::int16_t ascent, descent;
  std::int16_t llx, lly, urx, ury;
  // Never null.
  const StdGlyphWidthTable* widths;
};

// Throws for `Font::e_null`.
const Base14FontRecord* GetBase14Font(Font::StandardType1Font type);
// Also knows the usual other names, such as "Arial,Bold". `Font::e_null` for null and for any other font.
Font::StandardType1Font Base14FromName(const char* font_name);

// The fonts that draw the standard fonts' glyphs, each made when first asked for and kept to the end.
class StdFontSingleton {
public:
  // Null for `Font::e_null`.
  static FontImpl* GetFont(Font::StandardType1Font type);

private:
  static FontImpl* Init(Font::StandardType1Font type);
};

std::uint16_t GetStdFontUnitsPerEm(Font::StandardType1Font type);
// As `FontImpl::GetGlyphPath` by name. A null name and "space" succeed, and leave the outline alone.
bool GetStdFontGlyphPath(Font::StandardType1Font type, const char* glyph_name, GlyphOutline& outline,
                         bool conics_to_cubics, const Common::Matrix2D* transform = nullptr);

// A new dictionary of the font in the document, for `FontImpl::Create`. With `embed` it brings the program.
SDF::Obj* CreateStdFontDict(SDF::SDFDoc& doc, Font::StandardType1Font type, bool embed);

}  // namespace flx::PDF::Fnt
