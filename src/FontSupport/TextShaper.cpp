#include "FontSupport/TextShaper.h"

#include <algorithm>
#include <array>
#include <iterator>
#include <utility>

#include <freetype/freetype.h>
#include <harfbuzz/hb.h>

#include "Common/Exception.h"
#include "Common/Numbers.h"
#include "Common/Text/Uni.h"
#include "Common/Text/ValidUTF8.h"
#include "FontSupport/FreeTypeFace.h"
#include "Platform/SharedLibrary.h"

namespace flx {

namespace {

struct HarfBuzz {
  Platform::SharedLibrary library{"libharfbuzz.so.0"};
  FLX_LIBRARY_FUNCTION(library, hb_blob_create);
  FLX_LIBRARY_FUNCTION(library, hb_blob_destroy);
  FLX_LIBRARY_FUNCTION(library, hb_buffer_add_utf8);
  FLX_LIBRARY_FUNCTION(library, hb_buffer_clear_contents);
  FLX_LIBRARY_FUNCTION(library, hb_buffer_create);
  FLX_LIBRARY_FUNCTION(library, hb_buffer_destroy);
  FLX_LIBRARY_FUNCTION(library, hb_buffer_get_glyph_infos);
  FLX_LIBRARY_FUNCTION(library, hb_buffer_get_glyph_positions);
  FLX_LIBRARY_FUNCTION(library, hb_buffer_set_direction);
  FLX_LIBRARY_FUNCTION(library, hb_buffer_set_script);
  FLX_LIBRARY_FUNCTION(library, hb_face_create);
  FLX_LIBRARY_FUNCTION(library, hb_face_destroy);
  FLX_LIBRARY_FUNCTION(library, hb_font_create);
  FLX_LIBRARY_FUNCTION(library, hb_font_destroy);
  FLX_LIBRARY_FUNCTION(library, hb_font_set_scale);
  FLX_LIBRARY_FUNCTION(library, hb_shape);
  FLX_LIBRARY_FUNCTION(library, hb_unicode_combining_class);
  FLX_LIBRARY_FUNCTION(library, hb_unicode_compose);
  FLX_LIBRARY_FUNCTION(library, hb_unicode_decompose);
  FLX_LIBRARY_FUNCTION(library, hb_unicode_funcs_get_default);
  FLX_LIBRARY_FUNCTION(library, hb_unicode_general_category);
};

const HarfBuzz& GetHarfBuzz() {
  static const HarfBuzz harfbuzz;
  return harfbuzz;
}

// In the order of TextShaper::Feature.
constexpr char s_feature_tags[][5] = {"liga", "rlig", "dlig", "smcp", "sups", "subs", "falt",
                                      "hist", "init", "hlig", "ccmp", "locl", "mark", "mkmk",
                                      "rclt", "curs", "kern", "calt", "clig"};

void ShapeBuffer(hb_font_t* font, hb_buffer_t* buffer, std::uint64_t masks) {
  std::array<hb_feature_t, std::size(s_feature_tags)> features;
  unsigned count = 0;
  for (std::size_t bit = 0; bit < features.size(); ++bit) {
    const bool on = masks >> bit & 1, off = masks >> (32 + bit) & 1;
    if (!on && !off) continue;
    const char* const tag = s_feature_tags[bit];
    features[count++] = {HB_TAG(tag[0], tag[1], tag[2], tag[3]), !off, HB_FEATURE_GLOBAL_START,
                         HB_FEATURE_GLOBAL_END};
  }
  const HarfBuzz& hb = GetHarfBuzz();
  hb.hb_buffer_set_direction(buffer, HB_DIRECTION_LTR);
  hb.hb_buffer_set_script(buffer, HB_SCRIPT_LATIN);
  hb.hb_shape(font, buffer, features.data(), count);
}

bool IsSymbolRun(FT_Face face, std::string_view text) {
  const auto first = static_cast<std::uint8_t>(text.front());
  return face->charmap->encoding == FT_ENCODING_MS_SYMBOL && first >= 1 && first <= 127;
}

void PlaceSymbols(std::vector<ShapedGlyph>& glyphs, double scale, TextShaper::Offset origin, double spacing) {
  double pen = 0;
  for (ShapedGlyph& glyph : glyphs) {
    glyph.x = Common::Round(std::round(pen * scale) + origin.x);
    glyph.y = origin.y;
    pen += glyph.advance + spacing;
    glyph.advance = Common::Round(glyph.advance * scale + spacing);
  }
}

// Appends the glyph, and a record for each character of its text after the first. Takes them off the text.
void AppendGlyph(ShapedGlyph glyph, std::string_view& text, std::vector<ShapedGlyph>& glyphs) {
  const char* const end = text.data() + glyph.byte_count;
  if (glyph.byte_count > 0) glyph.code_point = Uni::TakeUTF8(text).value_or(0);
  glyphs.push_back(glyph);
  glyph.glyph_index = glyph.byte_count = 0;
  while (text.data() < end) {
    const std::optional<char32_t> code_point = Uni::TakeUTF8(text);
    if (!code_point) break;
    glyph.code_point = *code_point;
    glyphs.push_back(glyph);
  }
}

std::uint32_t GetCharacterSize(std::string_view text) {
  std::string_view rest = text;
  Uni::TakeUTF8(rest);
  return static_cast<std::uint32_t>(text.size() - rest.size());
}

// The clusters are offsets in the context, where the run has this start.
void PlaceGlyphs(hb_buffer_t* buffer, std::string_view run, std::size_t start, double scale,
                 TextShaper::Offset origin, TextShaper::Offset spacing, std::vector<ShapedGlyph>& glyphs) {
  unsigned count = 0;
  const hb_glyph_info_t* const infos = GetHarfBuzz().hb_buffer_get_glyph_infos(buffer, &count);
  const hb_glyph_position_t* const positions = GetHarfBuzz().hb_buffer_get_glyph_positions(buffer, nullptr);
  const auto run_end = static_cast<std::uint32_t>(start + run.size());
  double pen_x = 0, pen_y = 0;
  for (unsigned i = 0, cluster_end = 0; i < count; ++i) {
    while (cluster_end < count && infos[cluster_end].cluster == infos[i].cluster) ++cluster_end;
    const std::uint32_t text_end = cluster_end < count ? infos[cluster_end].cluster : run_end;
    const auto text_left = static_cast<std::uint32_t>(text_end - (run_end - run.size()));
    const hb_glyph_position_t& position = positions[i];
    // A letter and its accent have a character each. The last glyph of a cluster has all that are left.
    const bool is_last = i + 1 == cluster_end;
    AppendGlyph({.x = Common::Round(std::round(position.x_offset * scale + pen_x) + origin.x),
                 .y = Common::Round(std::round(position.y_offset * scale + pen_y) + origin.y),
                 .glyph_index = infos[i].codepoint,
                 .advance = Common::Round(position.x_advance * scale + spacing.x),
                 .byte_count = is_last || text_left == 0 ? text_left : GetCharacterSize(run)},
                run, glyphs);
    pen_x += position.x_advance * scale + spacing.x;
    pen_y += position.y_advance * scale + spacing.y;
  }
}

std::u32string Decompose(const std::u32string& text) {
  const HarfBuzz& hb = GetHarfBuzz();
  hb_unicode_funcs_t* const unicode = hb.hb_unicode_funcs_get_default();
  std::u32string parts;
  for (hb_codepoint_t part : text) {
    const std::size_t start = parts.size();
    for (hb_codepoint_t letter = 0, mark = 0; hb.hb_unicode_decompose(unicode, part, &letter, &mark);
         part = letter)
      if (mark) parts.insert(start, 1, mark);
    parts.insert(start, 1, part);
  }
  return parts;
}

// Marks of one class touch each other, so their order counts. 0 for letters.
int GetMarkClass(char32_t character) {
  const HarfBuzz& hb = GetHarfBuzz();
  return hb.hb_unicode_combining_class(hb.hb_unicode_funcs_get_default(), character);
}

std::u32string SortMarks(std::u32string text) {
  const auto is_letter = [](char32_t character) { return GetMarkClass(character) == 0; };
  for (auto start = text.begin(); start != text.end();) {
    start = std::find_if_not(start, text.end(), is_letter);
    const auto end = std::find_if(start, text.end(), is_letter);
    std::stable_sort(start, end, [](char32_t a, char32_t b) { return GetMarkClass(a) < GetMarkClass(b); });
    start = end;
  }
  return text;
}

// The vowels and last consonants of Korean syllables that are written letter by letter.
bool IsJoiningJamo(char32_t character) { return character >= 0x1160 && character <= 0x11FF; }

}  // namespace

bool IsCombiningMark(char32_t character) {
  constexpr char32_t first_mark = 0x300;
  if (character < first_mark) return false;
  const HarfBuzz& hb = GetHarfBuzz();
  switch (hb.hb_unicode_general_category(hb.hb_unicode_funcs_get_default(), character)) {
    case HB_UNICODE_GENERAL_CATEGORY_ENCLOSING_MARK:
    case HB_UNICODE_GENERAL_CATEGORY_NON_SPACING_MARK:
    case HB_UNICODE_GENERAL_CATEGORY_SPACING_MARK:
      return true;
    default:
      return false;
  }
}

char32_t ComposeCharacter(char32_t letter, char32_t mark) {
  const HarfBuzz& hb = GetHarfBuzz();
  hb_codepoint_t composed = 0;
  return hb.hb_unicode_compose(hb.hb_unicode_funcs_get_default(), letter, mark, &composed) ? composed : 0;
}

void ComposeLetter(std::u32string& letter) {
  const std::u32string parts = SortMarks(Decompose(letter));
  letter.assign(1, parts.front());
  std::size_t base = 0;
  // Of the last part that has stayed a mark of its own. One of the same class keeps the next from the letter.
  int last_class = -1;
  for (const char32_t part : parts.substr(1)) {
    const int part_class = GetMarkClass(part);
    const char32_t composed = last_class < part_class ? ComposeCharacter(letter[base], part) : 0;
    if (composed) {
      letter[base] = composed;
      continue;
    }
    if (part_class == 0) base = letter.size();
    last_class = part_class == 0 ? -1 : part_class;
    letter += part;
  }
}

std::string ComposeMarkedLetters(std::string_view text) {
  constexpr std::uint8_t first_byte_of_marks = 0xCC;
  const bool has_marks = std::any_of(
      text.begin(), text.end(), [](char c) { return static_cast<std::uint8_t>(c) >= first_byte_of_marks; });
  if (!has_marks || !IsValidUTF8(text)) return std::string(text);
  std::string composed;
  std::u32string letter;
  const auto add_letter = [&] {
    if (letter.size() > 1) ComposeLetter(letter);
    for (const char32_t character : letter) Uni::AppendUTF8(character, composed);
    letter.clear();
  };
  composed.reserve(text.size());
  while (const std::optional<char32_t> character = Uni::TakeUTF8(text)) {
    if (!IsCombiningMark(*character) && !IsJoiningJamo(*character)) add_letter();
    letter += *character;
  }
  add_letter();
  return composed;
}

bool IsIgnorable(char32_t character) {
  // Of these only control codes.
  if (character < 0xAD) return character < ' ' || (character >= 0x7F && character < 0xA0);
  constexpr std::pair<char32_t, char32_t> ranges[] = {{0xAD, 0xAD},     {0x34F, 0x34F},    {0x61C, 0x61C},
                                                      {0x180B, 0x180F}, {0x200B, 0x200F},  {0x202A, 0x202E},
                                                      {0x2060, 0x206F}, {0xFE00, 0xFE0F},  {0xFEFF, 0xFEFF},
                                                      {0xFFF0, 0xFFF8}, {0xE0000, 0xE0FFF}};
  return std::any_of(std::begin(ranges), std::end(ranges), [&](const auto& range) {
    return character >= range.first && character <= range.second;
  });
}

void ShaperFont::Deleter::operator()(hb_buffer_t* buffer) const { GetHarfBuzz().hb_buffer_destroy(buffer); }

void ShaperFont::Deleter::operator()(hb_font_t* font) const { GetHarfBuzz().hb_font_destroy(font); }

ShaperFont::ShaperFont(FT::FreeTypeFace& face) : m_face(face), m_buffer(GetHarfBuzz().hb_buffer_create()) {
  CreateImpl();
}

// HarfBuzz gets the bytes and not the face: the FreeType that it brings along may be another than ours.
void ShaperFont::CreateImpl() {
  const HarfBuzz& hb = GetHarfBuzz();
  const std::span<const std::uint8_t> bytes = m_face.GetBytes();
  hb_blob_t* const blob = hb.hb_blob_create(reinterpret_cast<const char*>(bytes.data()), bytes.size(),
                                            HB_MEMORY_MODE_READONLY, nullptr, nullptr);
  hb_face_t* const tables = hb.hb_face_create(blob, m_face.GetFaceIndex());
  m_font.reset(hb.hb_font_create(tables));
  hb.hb_face_destroy(tables);
  hb.hb_blob_destroy(blob);
  FLX_CHECK(m_font, "Failed to Create hb_font object");
  const FT_FaceRec& face = *m_face.Get();
  hb.hb_font_set_scale(m_font.get(),
                       static_cast<int>(FT_MulFix(face.units_per_EM, face.size->metrics.x_scale)),
                       static_cast<int>(FT_MulFix(face.units_per_EM, face.size->metrics.y_scale)));
}

void TextShaper::Shape(std::string_view& text, std::vector<ShapedGlyph>& glyphs, ShaperFont& font,
                       double scale, Offset origin, Offset spacing, std::uint64_t features) const {
  glyphs.clear();
  if (text.empty()) return;
  if (IsSymbolRun(font.m_face.Get(), text)) {
    glyphs = font.m_face.GetSymbolGlyphRun(text);
    PlaceSymbols(glyphs, scale, origin, spacing.x);
    return;
  }

  const std::string_view context = m_context.empty() ? text : m_context;
  const std::size_t start =
      reinterpret_cast<std::uintptr_t>(text.data()) - reinterpret_cast<std::uintptr_t>(context.data());
  if (start > context.size()) return;
  text = context.substr(start, text.size());

  hb_buffer_t* const buffer = font.m_buffer.get();
  GetHarfBuzz().hb_buffer_clear_contents(buffer);
  GetHarfBuzz().hb_buffer_add_utf8(buffer, context.data(), static_cast<int>(context.size()),
                                   static_cast<unsigned>(start), static_cast<int>(text.size()));
  ShapeBuffer(font.m_font.get(), buffer, features);
  glyphs.reserve(text.size());
  PlaceGlyphs(buffer, text, start, scale, origin, spacing, glyphs);
}

}  // namespace flx
