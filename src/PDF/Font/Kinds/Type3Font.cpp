/*
 * Leads from a code to its name in the encoding, and from there to the content stream of that name
 * in /CharProcs. The constructor completes the encoding, while the stream table and the font
 * matrix wait for their first request and are then kept. Requests that only a font program could
 * answer fail their check.
 */
#include "PDF/Font/Kinds/Type3Font.h"

#include "Common/Exception.h"
#include "SDF/Values.h"

namespace flx::PDF::Fnt {

Type3Font::Type3Font(SDF::Obj* font_dict)
    : SimpleFont(font_dict),
      mp_char_procs(font_dict->Get(SDF::e_CharProcs).Value()),
      m_encoding(LoadBaseEncoding()) {
  AddEncodingDifferences(m_encoding);
  CheckEncodingAndWidths();
  // In a constructor this runs the version of this class, which the base constructor could not
  // have reached.
  ReadFontDescriptor();
}

void Type3Font::ReadFontDescriptor() {
  FontImpl::ReadFontDescriptor();
  // Read after the base class has done its part, so the box from the font dictionary is the one
  // that stays.
  m_bbox = ReadBBox(mp_font_dict->FindObj(SDF::e_FontBBox));
}

const char* Type3Font::GetName() const {
  const SDF::Obj* const name = mp_font_dict->FindObj(SDF::e_Name);
  return name && name->IsName() ? name->GetName() : "";
}

bool Type3Font::MapToUnicode(std::uint32_t code, char16_t* text, int capacity, int& count,
                             bool use_to_unicode) const {
  if (capacity < 1) return false;
  if (SimpleFont::MapToUnicode(code, text, capacity, count, use_to_unicode)) return true;
  // Codes above 255 get private use characters. Below that, code 65 gives "A", and codes under 32
  // give no text at all.
  if (code > 255) return MapToStandIn(s_private_use_area + code, text, count);
  // The names are made up more often than not, while the codes are ASCII.
  return code >= 32 && MapToStandIn(code, text, count);
}

SDF::Obj* Type3Font::GetType3GlyphStream(std::uint32_t char_code) const {
  FLX_CHECK(char_code<256, "Invalid charcode");
  return m_glyph_streams.Get([this] { return FindGlyphStreams(); })[char_code];
}

Type3Font::GlyphStreams Type3Font::FindGlyphStreams() const {
  GlyphStreams streams{};
  for (std::size_t code = 0; code < streams.size(); ++code) {
    // A code without a name keeps its null stream.
    if (const char* const name = m_encoding.GetNames()[code])
      streams[code] = SDF::FindStream(mp_char_procs, name);
  }
  return streams;
}

Common::Matrix2D Type3Font::GetType3FontMatrix() const {
  return m_matrix.Get([this] { return ReadMatrixFromArray(mp_font_dict->Get(SDF::e_FontMatrix).Value()); });
}

std::uint16_t Type3Font::GetUnitsPerEm() const {
  FLX_CHECK(false, "GetUnitsPerEm() can't be applied to Type3 font.");
}

bool Type3Font::GetGlyphPath(std::uint32_t, GlyphOutline&, bool, bool, std::uint32_t*) const {
  FLX_CHECK(false, "GetGlyphPath() can't be applied to Type3 font.");
}

SDF::Obj* Type3Font::GetEmbeddedFont() const {
  FLX_CHECK(false, "GetEmbeddedFont() can't be applied to Type3 font.");
}

std::uint32_t Type3Font::GetEmbeddedFontBufSize() const {
  FLX_CHECK(false, "GetEmbeddedFontBufSize() can't be applied to Type3 font.");
}

}  // namespace flx::PDF::Fnt
