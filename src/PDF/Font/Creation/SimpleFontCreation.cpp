#include <algorithm>
#include <cmath>
#include <optional>
#include <string_view>

#include <freetype/freetype.h>
#include <freetype/ftfntfmt.h>

#include "FontSupport/FontCommon.h"
#include "PDF/Font/Creation/FontObjects.h"
#include "PDF/Font/Creation/FontSource.h"
#include "PDF/Font/Creation/Type1Program.h"
#include "PDF/Font/Encoding/Encodings.h"
#include "PDF/Font/Encoding/GlyphNames.h"
#include "PDF/Font/FontImpl.h"
#include "PDF/Font/FontUtil.h"
#include "SDF/SDFDoc.h"
#include "SDF/Values.h"

namespace flx::PDF {

using Fnt::FontSource;
using SDF::Obj;
using SDF::SDFDoc;

namespace {

// None for a glyph that doesn't load.
using GlyphsByCode = std::array<std::optional<Fnt::GlyphMeasures>, 256>;

template <class FindGlyph>
GlyphsByCode MeasureCodes(FT_Face face, const FindGlyph& find_glyph) {
  GlyphsByCode glyphs;
  for (std::uint32_t code = 0; code < glyphs.size(); ++code)
    glyphs[code] = Fnt::MeasureGlyph(face, find_glyph(code));
  return glyphs;
}

Obj* CreateSimpleFontDict(SDFDoc& doc, const FontSource& source, SDF::StdName subtype,
                          const GlyphsByCode& glyphs) {
  Obj* const font = Fnt::CreateFontDict(doc, subtype, source.GetName());
  font->PutNumber(SDF::e_FirstChar, 0);
  font->PutNumber(SDF::e_LastChar, 255);
  Obj* const widths = font->PutArray(SDF::e_Widths);
  double sum = 0, max_width = 0;
  int count = 0;
  for (const auto& glyph : glyphs) {
    const double width = glyph ? std::round(glyph->advance) : 0;
    widths->PushBackNumber(width);
    sum += width;
    max_width = std::max(max_width, width);
    count += glyph.has_value();
  }
  Obj* const descriptor = source.CreateDescriptor(doc);
  descriptor->PutNumber(SDF::e_AvgWidth, sum / std::max(count, 1));
  descriptor->PutNumber(SDF::e_MaxWidth, max_width);
  font->Put(SDF::e_FontDescriptor, descriptor);
  return font;
}

// --- Type 1

constexpr Fnt::FontMaker s_type1_maker = {"Type1Font.cpp", "flx::PDF::Fnt::Type1Font::Create",
                                          "flx::PDF::Fnt::Type1Font::Create"};

void SelectBuiltInEncoding(const FontSource& source) {
  FT_FaceRec* const face = source.GetFace();
  const std::span maps(face->charmaps, face->num_charmaps);
  const auto map = std::find_if(maps.begin(), maps.end(), [](FT_CharMap map) {
    return map->encoding == FT_ENCODING_ADOBE_CUSTOM || map->encoding == FT_ENCODING_ADOBE_STANDARD ||
           map->encoding == FT_ENCODING_ADOBE_EXPERT || map->encoding == FT_ENCODING_ADOBE_LATIN_1;
  });
  if (map == maps.end() || FT_Set_Charmap(face, *map) != 0)
    source.Fail("!error", "Failed to select font charmap.");
}

Obj* CreateType1Stream(SDFDoc& doc, std::span<const std::uint8_t> file) {
  const Fnt::Type1Program program = Fnt::ReadType1Program(file);
  Obj* const stream = Fnt::CreateFlateStream(doc, program.bytes);
  stream->PutNumber(SDF::e_Length1, static_cast<double>(program.length1));
  stream->PutNumber(SDF::e_Length2, static_cast<double>(program.length2));
  stream->PutNumber(SDF::e_Length3, static_cast<double>(program.length3));
  return stream;
}

Obj* CreateCFFStream(SDFDoc& doc, std::span<const std::uint8_t> file) {
  Obj* const stream = Fnt::CreateFlateStream(doc, file);
  stream->PutName(SDF::e_Subtype, "Type1C");
  return stream;
}

Obj* CreateType1Dict(SDFDoc& doc, const FontSource& source, bool embed) {
  FT_FaceRec* const face = source.GetFace();
  SelectBuiltInEncoding(source);
  const bool is_cff = std::string_view(FT_Get_Font_Format(face)) == "CFF";
  // First, since the file may turn out to be damaged.
  Obj* const program =
      embed ? (is_cff ? CreateCFFStream : CreateType1Stream)(doc, source.GetBytes()) : nullptr;
  const GlyphsByCode glyphs =
      MeasureCodes(face, [&](std::uint32_t code) { return FT_Get_Char_Index(face, code); });
  Obj* const font = CreateSimpleFontDict(doc, source, SDF::e_Type1, glyphs);
  if (program) {
    font->FindObj(SDF::e_FontDescriptor)->Put(is_cff ? SDF::e_FontFile3 : SDF::e_FontFile, program);
    font->PutArray(SDF::e_private_Subst);
  }
  return font;
}

// --- TrueType

constexpr Fnt::FontMaker s_truetype_maker = {"TrueTypeFont.cpp", "flx::PDF::Fnt::TrueTypeFont::Create",
                                             "flx::PDF::Fnt::CreateTrueTypeHelper"};
constexpr Fnt::FontMaker s_truetype_memory_maker = {
    "TrueTypeFont.cpp", "flx::PDF::Fnt::TrueTypeFont::StreamCreate", "flx::PDF::Fnt::CreateTrueTypeHelper"};

// Answers the encoding that goes with the map.
Fnt::EncodingKind SelectTrueTypeCharMap(const FontSource& source) {
  FT_FaceRec* const face = source.GetFace();
  const auto select = [&](int index) {
    if (index >= face->num_charmaps || FT_Set_Charmap(face, face->charmaps[index]) != 0)
      source.Fail("!error && face->num_charmaps>0", "Failed to select the charmap.");
  };
  constexpr std::pair<FontSupport::CharMapKind, Fnt::EncodingKind> choices[] = {
      {FontSupport::e_windows_unicode, Fnt::e_win_ansi_encoding},
      {FontSupport::e_mac_roman, Fnt::e_mac_roman_encoding},
      {FontSupport::e_windows_symbol, Fnt::e_no_encoding}};
  for (const auto& [kind, encoding] : choices) {
    const int index = FontSupport::FindCharMap(face, kind);
    if (index < 0) continue;
    select(index);
    return encoding;
  }
  select(0);
  return Fnt::e_no_encoding;
}

// The way that readers go: only the Unicode map is asked by the glyph's name.
std::uint32_t FindTrueTypeGlyph(FT_Face face, Fnt::EncodingKind encoding, std::uint32_t code) {
  const char* const name =
      encoding == Fnt::e_win_ansi_encoding ? Fnt::GetEncodingTable(encoding)[code] : nullptr;
  const std::u16string_view text = name ? Fnt::GlyphNameToUnicode(name) : u"";
  const std::uint32_t glyph = text.empty() ? 0 : FontSupport::FindGlyphOrSymbol(face, text[0]);
  return glyph != 0 ? glyph : FontSupport::FindGlyphOrSymbol(face, code);
}

// Readers heed the encoding only in a font that isn't symbolic.
void PutEncoding(Obj& font, Obj& descriptor, Fnt::EncodingKind encoding) {
  if (encoding == Fnt::e_no_encoding) return;
  font.PutName(SDF::e_Encoding,
               encoding == Fnt::e_win_ansi_encoding ? "WinAnsiEncoding" : "MacRomanEncoding");
  const std::uint32_t flags = SDF::GetInteger(descriptor.FindObj(SDF::e_Flags));
  descriptor.PutNumber(SDF::e_Flags, (flags & ~FontImpl::e_symbolic) | FontImpl::e_nonsymbolic);
}

// For laying out text; no file gets them.
void PutInkWidths(Obj& font, const GlyphsByCode& glyphs) {
  Obj* const widths = font.PutArray("__flxGlyphWidths");
  for (const auto& glyph : glyphs) widths->PushBackNumber(glyph ? std::round(glyph->width) : 0);
}

Obj* CreateTrueTypeDict(SDFDoc& doc, const FontSource& source, bool embed, bool subset,
                        bool with_ink_widths) {
  FT_FaceRec* const face = source.GetFace();
  const Fnt::EncodingKind encoding = SelectTrueTypeCharMap(source);
  const GlyphsByCode glyphs =
      MeasureCodes(face, [&](std::uint32_t code) { return FindTrueTypeGlyph(face, encoding, code); });
  Obj* const font = CreateSimpleFontDict(doc, source, SDF::e_TrueType, glyphs);
  Obj& descriptor = *font->FindObj(SDF::e_FontDescriptor);
  PutEncoding(*font, descriptor, encoding);
  if (with_ink_widths) PutInkWidths(*font, glyphs);
  if (embed) source.EmbedAsTrueType(*font, descriptor, subset);
  return font;
}

Font CreateTrueTypeFromMemory(SDFDoc& doc, const FontSource& source, bool embed, bool subset) {
  return Font(Fnt::FindOrAddPrivateFont(
      doc, source.GetKey(), [&] { return CreateTrueTypeDict(doc, source, embed, subset, true); }));
}

}  // namespace

Font Font::CreateType1Font(SDFDoc& doc, const UString& path, bool embed) {
  const FontSource source(s_type1_maker, path);
  return Font(
      Fnt::FindOrAddPrivateFont(doc, source.GetKey(), [&] { return CreateType1Dict(doc, source, embed); }));
}

Font Font::CreateTrueTypeFont(SDFDoc& doc, const UString& path, bool embed, bool subset) {
  const FontSource source(s_truetype_maker, path);
  return Font(Fnt::FindOrAddPrivateFont(
      doc, source.GetKey(), [&] { return CreateTrueTypeDict(doc, source, embed, subset, false); }));
}

Font Font::CreateTrueTypeFont(SDFDoc& doc, Filters::Filter& input, bool embed, bool subset) {
  return CreateTrueTypeFromMemory(doc, FontSource(s_truetype_memory_maker, input), embed, subset);
}

Font Font::CreateTrueTypeFont(SDFDoc& doc, std::span<const std::uint8_t> bytes, bool embed, bool subset) {
  return CreateTrueTypeFromMemory(doc, FontSource(s_truetype_memory_maker, bytes), embed, subset);
}

}  // namespace flx::PDF
