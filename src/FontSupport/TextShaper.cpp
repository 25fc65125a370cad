/*
 * Turns UTF-8 text into placed glyphs with HarfBuzz, which is loaded at run time. Shape cuts the
 * text into runs of one script where it has to, shapes them one after the other in the font's
 * buffer, and has PlaceGlyphs make records of glyph, place and bytes of text. Clusters of scripts
 * with syllables become single glyphs added to the face, and a second pass then ties marks to
 * Hebrew and Arabic letters. The functions for composing letters and measuring syllables use
 * HarfBuzz's Unicode data. Results of shaping lie in a buffer that is reused, so they have to be
 * read before it is filled again.
 */
#include "FontSupport/TextShaper.h"

#include <algorithm>
#include <array>
#include <iterator>
#include <map>
#include <utility>

#include <freetype/freetype.h>
#include <freetype/tttables.h>
#include <harfbuzz/hb.h>

#include "Common/Exception.h"
#include "Common/Numbers.h"
#include "Common/Text/Uni.h"
#include "Common/Text/ValidUTF8.h"
#include "FontSupport/Bidi.h"
#include "FontSupport/FreeTypeFace.h"
#include "Platform/SharedLibrary.h"

namespace flx {

namespace {

// The library comes first, as the functions below are looked up in it when the members are
// initialized in order.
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
  FLX_LIBRARY_FUNCTION(library, hb_buffer_set_cluster_level);
  FLX_LIBRARY_FUNCTION(library, hb_buffer_set_direction);
  FLX_LIBRARY_FUNCTION(library, hb_buffer_set_script);
  FLX_LIBRARY_FUNCTION(library, hb_face_create);
  FLX_LIBRARY_FUNCTION(library, hb_face_create_for_tables);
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
  FLX_LIBRARY_FUNCTION(library, hb_unicode_script);
};

// Loads the library at the first use. Should the constructor throw, the static stays uninitialized
// and the next call tries again.
const HarfBuzz& GetHarfBuzz() {
  static const HarfBuzz harfbuzz;
  return harfbuzz;
}

// In the order of TextShaper::Feature.
constexpr char s_feature_tags[][5] = {"liga", "rlig", "dlig", "smcp", "sups", "subs", "falt",
                                      "hist", "init", "hlig", "ccmp", "locl", "mark", "mkmk",
                                      "rclt", "curs", "kern", "calt", "clig"};

// The low half of the masks turns features on, the high half turns them off, with the same order
// of bits in both. A feature with neither bit is left to HarfBuzz's default.
void ShapeBuffer(hb_font_t* font, hb_buffer_t* buffer, hb_script_t script, std::uint64_t masks,
                 hb_direction_t direction = HB_DIRECTION_LTR) {
  std::array<hb_feature_t, std::size(s_feature_tags)> features;
  unsigned count = 0;
  for (std::size_t bit = 0; bit < features.size(); ++bit) {
    // For "kern", which is at index 16, bit 16 turns it on and bit 48 off. With both set, off
    // wins, because the value below is taken from that bit.
    const bool on = masks >> bit & 1, off = masks >> (32 + bit) & 1;
    if (!on && !off) continue;
    const char* const tag = s_feature_tags[bit];
    features[count++] = {HB_TAG(tag[0], tag[1], tag[2], tag[3]), !off, HB_FEATURE_GLOBAL_START,
                         HB_FEATURE_GLOBAL_END};
  }
  const HarfBuzz& hb = GetHarfBuzz();
  // Clearing a buffer also drops its direction and script, and hb_shape needs a direction, so they
  // are set before each shaping.
  hb.hb_buffer_set_direction(buffer, direction);
  hb.hb_buffer_set_script(buffer, script);
  hb.hb_shape(font, buffer, features.data(), count);
}

// --- Scripts

constexpr bool IsThaiOrLao(char32_t character) { return character >= 0xE00 && character <= 0xEFF; }
// "น้ำ": the vowel has a ring, which stands below the mark before it.
constexpr bool IsVowelWithRing(char32_t character) { return character == 0xE33 || character == 0xEB3; }

// Whether letters of its script change their order, or have other shapes beside each other. Arabic does so
// too, but comes with its shapes chosen already.
bool BelongsToSyllables(char32_t character) {
  // The gap from 0xE00 to 0xEFF is Thai and Lao, which IsThaiOrLao tests apart: their letters need
  // joining just where a vowel with a ring follows a mark.
  constexpr std::pair<char32_t, char32_t> ranges[] = {{0x900, 0xDFF},   {0xF00, 0x109F},   {0x1100, 0x11FF},
                                                      {0x1700, 0x18AF}, {0x1900, 0x1C4F},  {0xA800, 0xA8FF},
                                                      {0xA930, 0xA9FF}, {0xAA00, 0xAA7F},  {0xAAE0, 0xAAFF},
                                                      {0xABC0, 0xABFF}, {0x11000, 0x11FFF}};
  return std::any_of(std::begin(ranges), std::end(ranges), [&](const auto& range) {
    return character >= range.first && character <= range.second;
  });
}

// Text that is shaped as one script.
struct ScriptRun {
  std::string_view text;
  // Latin stands for the scripts that need no syllables as well, and for text without letters.
  // Shape takes it as the sign that the glyphs can stay single.
  hb_script_t script = HB_SCRIPT_LATIN;
};

// Tells Shape whether the text has to be cut into runs. The letters 0xE19 0xE49 0xE33 say yes, as
// the vowel follows a mark, while 0xE19 0xE33 say no.
bool HasSyllables(std::string_view text) {
  char32_t before = 0;
  while (const std::optional<char32_t> character = Uni::TakeUTF8(text)) {
    if (BelongsToSyllables(*character) || (IsVowelWithRing(*character) && IsCombiningMark(before)))
      return true;
    before = *character;
  }
  return false;
}

// Common characters, such as blanks and digits, belong to the letters before them.
ScriptRun TakeScriptRun(std::string_view& text) {
  const HarfBuzz& hb = GetHarfBuzz();
  // The run starts out as the whole text and is cut where the script changes. So it takes
  // everything when there is no change, and also when reading stops early.
  ScriptRun run = {text};
  std::string_view rest = text;
  bool has_letters = false;
  // The start is where the character just read begins. It moves on in the loop's step, so skipped
  // characters count as well.
  for (std::size_t start = 0; const std::optional<char32_t> character = Uni::TakeUTF8(rest);
       start = text.size() - rest.size()) {
    hb_script_t script = hb.hb_unicode_script(hb.hb_unicode_funcs_get_default(), *character);
    if (script == HB_SCRIPT_COMMON || script == HB_SCRIPT_INHERITED) continue;
    // Scripts without syllables are put together, so Greek amid Latin letters doesn't start
    // another run.
    if (!BelongsToSyllables(*character) && !IsThaiOrLao(*character)) script = HB_SCRIPT_LATIN;
    // Blanks and digits ahead of the first letter go with that letter's run. A cut needs a letter
    // before it, so the run isn't empty for text that isn't, and the loop in Shape moves forward.
    if (has_letters && script != run.script) {
      run.text = text.substr(0, start);
      break;
    }
    run.script = script;
    has_letters = true;
  }
  text.remove_prefix(run.text.size());
  return run;
}

// The text must not be empty and the face must have a character map selected. The first byte
// decides for the whole text.
bool IsSymbolRun(FT_Face face, std::string_view text) {
  const auto first = static_cast<std::uint8_t>(text.front());
  return face->charmap->encoding == FT_ENCODING_MS_SYMBOL && first >= 1 && first <= 127;
}

void PlaceSymbols(std::vector<ShapedGlyph>& glyphs, double scale, TextShaper::Offset origin, double spacing) {
  double pen = 0;
  for (ShapedGlyph& glyph : glyphs) {
    // Rounded from the sum of the advances, so that the errors of single glyphs don't pile up
    // along the line.
    glyph.x = Common::Round(std::round(pen * scale) + origin.x);
    glyph.y = origin.y;
    // Has to come before the next line, which overwrites the advance with the scaled one.
    pen += glyph.advance + spacing;
    glyph.advance = Common::Round(glyph.advance * scale + spacing);
  }
}

// Appends the glyph, and a record for each character of its text after the first. Takes them off the text.
void AppendGlyph(ShapedGlyph glyph, std::string_view& text, std::vector<ShapedGlyph>& glyphs) {
  // The end is fixed before the text is moved forward. A glyph for "fi" of 2 bytes gives two
  // records: one with the glyph, 'f' and 2 bytes, and one for 'i' with glyph 0 and 0 bytes. The
  // byte counts thus still add up to the text taken.
  const char* const end = text.data() + glyph.byte_count;
  // A glyph without bytes, such as a further one for the same character, takes nothing off the
  // text.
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

// In bytes of UTF-8, so 1 for "e" and 2 for "é".
std::uint32_t GetCharacterSize(std::string_view text) {
  std::string_view rest = text;
  Uni::TakeUTF8(rest);
  return static_cast<std::uint32_t>(text.size() - rest.size());
}

// Kept unrounded, and carried on from one run of a text to the next.
struct Pen {
  double x = 0, y = 0;
};

// From what the shaper measures in to the units of the font. 0 when the face has no size.
double GetUnitScale(const FT::FreeTypeFace& face) {
  // The scale is a 16.16 fixed-point number, and the product is the em in 1/64 pixel. For 2048
  // units at 16 pixels it is 1024, so a length of the shaper is multiplied by 2.
  const FT_Long em = FT_MulFix(face.Get()->units_per_EM, face.Get()->size->metrics.x_scale);
  return em > 0 ? static_cast<double>(face.Get()->units_per_EM) / static_cast<double>(em) : 0;
}

// The glyphs of a cluster as one of the face. 0 for a letter that has its own glyph, and for one that the
// face lacks.
std::uint32_t JoinGlyphs(FT::FreeTypeFace& face, std::span<const hb_glyph_info_t> infos,
                         const hb_glyph_position_t* positions, std::string_view text) {
  const double scale = GetUnitScale(face);
  const auto is_missing = [](const hb_glyph_info_t& info) { return info.codepoint == 0; };
  // Glyph 0 is the one for missing characters. A cluster with such a glyph isn't joined, so its
  // glyphs are placed one by one.
  if (scale == 0 || std::any_of(infos.begin(), infos.end(), is_missing)) return 0;
  const auto to_units = [&](double length) { return Common::Round(length * scale); };
  Syllable syllable;
  while (const std::optional<char32_t> character = Uni::TakeUTF8(text)) syllable.text += *character;
  // Adds up in the shaper's measure and is converted anew for each part, so rounding doesn't add
  // up over the cluster.
  std::int32_t pen = 0;
  for (const hb_glyph_info_t& info : infos) {
    syllable.parts.push_back(
        {info.codepoint, to_units(pen + positions->x_offset), to_units(positions->y_offset)});
    pen += positions++->x_advance;
  }
  syllable.advance = to_units(pen);
  // What the letter would look like unshaped: its glyph from the character map, at the origin. If
  // shaping gave just that, there is no need for a new glyph. The caller sees to it that the text
  // isn't empty.
  const Syllable::Part own = {FT_Get_Char_Index(face.Get(), syllable.text[0])};
  if (syllable.text.size() == 1 && syllable.parts == std::vector{own}) return 0;
  return face.AddSyllable(syllable);
}

// The clusters are offsets in the context, where the run has this start. Those of a face that is given become
// a glyph each.
void PlaceGlyphs(hb_buffer_t* buffer, std::string_view run, std::size_t start, double scale,
                 TextShaper::Offset origin, TextShaper::Offset spacing, FT::FreeTypeFace* face, Pen& pen,
                 std::vector<ShapedGlyph>& glyphs) {
  unsigned count = 0;
  const hb_glyph_info_t* const infos = GetHarfBuzz().hb_buffer_get_glyph_infos(buffer, &count);
  const hb_glyph_position_t* const positions = GetHarfBuzz().hb_buffer_get_glyph_positions(buffer, nullptr);
  // HarfBuzz counts clusters from the start of the context and not of the run, so the end of the
  // run is put in the same terms.
  const auto run_end = static_cast<std::uint32_t>(start + run.size());
  // The end of the cluster is kept between rounds and moves on once the loop has reached it.
  for (unsigned i = 0, cluster_end = 0; i < count; ++i) {
    while (cluster_end < count && infos[cluster_end].cluster == infos[i].cluster) ++cluster_end;
    // In text from left to right the clusters ascend, so the text of one ends where the next
    // begins. The last ends with the run.
    const std::uint32_t text_end = cluster_end < count ? infos[cluster_end].cluster : run_end;
    // The run gets shorter as AppendGlyph takes characters off it, so its end less its size is the
    // offset of the first byte not yet taken. With the end at 15, 6 bytes left and a cluster up to
    // 11, that is 11 - 9 = 2 bytes.
    const auto text_left = static_cast<std::uint32_t>(text_end - (run_end - run.size()));
    const hb_glyph_position_t& position = positions[i];
    // Without bytes left there is no text to give a syllable, so such glyphs are placed alone.
    const std::uint32_t syllable = face && text_left > 0 ? JoinGlyphs(*face, {infos + i, infos + cluster_end},
                                                                      positions + i, run.substr(0, text_left))
                                                         : 0;
    if (syllable != 0) {
      double advance = 0;
      // The new glyph advances by the whole cluster. The offsets of its parts are already inside
      // it and aren't added to its place.
      for (; i < cluster_end; ++i) advance += positions[i].x_advance * scale;
      // The index now stands after the cluster, and the step of the outer loop will add one more.
      --i;
      AppendGlyph({.x = Common::Round(std::round(pen.x) + origin.x),
                   .y = Common::Round(std::round(pen.y) + origin.y),
                   .glyph_index = syllable,
                   .advance = Common::Round(advance + spacing.x),
                   .byte_count = text_left},
                  run, glyphs);
      pen.x += advance + spacing.x;
      pen.y += spacing.y;
      continue;
    }
    // A letter and its accent have a character each. The last glyph of a cluster has all that are left.
    const bool is_last = i + 1 == cluster_end;
    // For "e" and an accent of 2 bytes in a cluster of two glyphs, the first takes 1 byte and the
    // second the 2 that remain. If there is one glyph for both, it takes 3. Glyphs beyond the
    // characters get 0.
    AppendGlyph({.x = Common::Round(std::round(position.x_offset * scale + pen.x) + origin.x),
                 .y = Common::Round(std::round(position.y_offset * scale + pen.y) + origin.y),
                 .glyph_index = infos[i].codepoint,
                 .advance = Common::Round(position.x_advance * scale + spacing.x),
                 .byte_count = is_last || text_left == 0 ? text_left : GetCharacterSize(run)},
                run, glyphs);
    // The pen adds up unrounded values, while the places above are rounded from it.
    pen.x += position.x_advance * scale + spacing.x;
    pen.y += position.y_advance * scale + spacing.y;
  }
}

// The glyphs of a Hebrew or Arabic letter and the marks on it, by where their characters start in the text.
// Their places count from the left edge of the letter.
std::multimap<std::uint32_t, Syllable::Part> ShapeFromRight(hb_font_t* font, hb_buffer_t* buffer,
                                                            std::string_view text, char32_t letter,
                                                            double scale) {
  const HarfBuzz& hb = GetHarfBuzz();
  hb.hb_buffer_clear_contents(buffer);
  // The shaper may change the order of the marks, and still tells which is which.
  hb.hb_buffer_set_cluster_level(buffer, HB_BUFFER_CLUSTER_LEVEL_CHARACTERS);
  // The text starts with the letter, so cluster 0 is the letter and the others are the offsets of
  // the marks.
  hb.hb_buffer_add_utf8(buffer, text.data(), static_cast<int>(text.size()), 0, static_cast<int>(text.size()));
  ShapeBuffer(font, buffer, hb.hb_unicode_script(hb.hb_unicode_funcs_get_default(), letter), 0,
              HB_DIRECTION_RTL);
  // Clearing the contents keeps the cluster level. PlaceGlyphs relies on the default one, in which
  // a letter and its marks share a cluster, so it is put back for the next use of the buffer.
  hb.hb_buffer_set_cluster_level(buffer, HB_BUFFER_CLUSTER_LEVEL_DEFAULT);
  unsigned count = 0;
  const hb_glyph_info_t* const infos = hb.hb_buffer_get_glyph_infos(buffer, &count);
  const hb_glyph_position_t* const positions = hb.hb_buffer_get_glyph_positions(buffer, nullptr);
  std::int32_t pen = 0;
  // Text from the right comes out in the order seen from the left, with marks ahead of their
  // letter. Starting at minus their advances puts the pen at 0 when it reaches the letter: with a
  // mark that advances by 100, the mark counts from -100 and the letter from 0.
  for (unsigned i = 0; i < count && infos[i].cluster != 0; ++i) pen -= positions[i].x_advance;
  std::multimap<std::uint32_t, Syllable::Part> parts;
  for (unsigned i = 0; i < count; pen += positions[i++].x_advance) {
    // Glyphs of one cluster keep their order in the multimap, as equal keys stay in the order of
    // insertion.
    parts.emplace(infos[i].cluster,
                  Syllable::Part{infos[i].codepoint, Common::Round((pen + positions[i].x_offset) * scale),
                                 Common::Round(positions[i].y_offset * scale)});
  }
  return parts;
}

// Makes each mark on a Hebrew or Arabic letter a glyph that is drawn from the letter's left edge. Whoever
// reads the line from the right then finds the mark behind the letter.
void AlignMarks(std::span<ShapedGlyph> glyphs, std::string_view text, double scale, hb_font_t* font,
                hb_buffer_t* buffer, FT::FreeTypeFace& face) {
  // The first record is the letter, and the rest are its marks and the characters without a shape
  // of their own.
  ShapedGlyph& letter = glyphs.front();
  const double unit_scale = GetUnitScale(face);
  std::multimap<std::uint32_t, Syllable::Part> parts;
  // Many fonts place these marks only in text from the right.
  const bool is_placed = std::any_of(glyphs.begin() + 1, glyphs.end(), [&](const ShapedGlyph& mark) {
    // A mark that stands right where the letter's advance ends, at the same height, hasn't been
    // moved by the font. With the letter at 100 and an advance of 12, that is a mark at 112. One
    // mark that stands elsewhere is enough to take the places as they are.
    return mark.byte_count > 0 && (mark.x != letter.x + letter.advance || mark.y != letter.y);
  });
  if (!is_placed) {
    // Shapes the letter and its marks again, this time from the right, and refills the buffer. The
    // glyphs of the text have been copied out of it by then.
    parts = ShapeFromRight(font, buffer, text, letter.code_point, unit_scale);
    // In old fonts, a letter and its mark are one glyph.
    if (parts.count(0) == 1) letter.glyph_index = parts.begin()->second.glyph_index;
  }
  // Start and end follow the bytes of each mark within the text. After a letter of 2 bytes, a mark
  // of 2 bytes has 2 to 4, which are also the keys of its parts.
  std::uint32_t end = letter.byte_count;
  for (ShapedGlyph& mark : glyphs.subspan(1)) {
    const std::uint32_t start = std::exchange(end, end + mark.byte_count);
    // Records without bytes belong to a glyph before them, and ignorable characters draw nothing,
    // so neither gets a glyph. Their bytes are counted above all the same.
    if (mark.byte_count == 0 || IsIgnorable(mark.code_point)) continue;
    Syllable syllable;
    syllable.text = mark.code_point;
    if (is_placed) {
      // Places in the text are scaled for output. Dividing by that scale leads back to the
      // shaper's measure, and the other factor from there to the units of the font.
      syllable.parts = {{mark.glyph_index, Common::Round((mark.x - letter.x) * unit_scale / scale),
                         Common::Round((mark.y - letter.y) * unit_scale / scale)}};
    } else {
      const auto last = parts.lower_bound(end);
      // A mark that was merged into the letter has no parts under its own offset. Its syllable
      // then has text but draws nothing, as the letter's glyph shows the mark.
      for (auto part = parts.lower_bound(start); part != last; ++part) syllable.parts.push_back(part->second);
    }
    const std::uint32_t index = face.AddSyllable(syllable);
    // If the face gives no glyph, the mark stays as it was shaped.
    if (index == 0) continue;
    mark.glyph_index = index;
    // The offset is inside the new glyph, so the mark goes to the letter's origin and advances by
    // nothing. The glyphs after it have absolute places and don't move.
    mark.x = letter.x;
    mark.y = letter.y;
    mark.advance = 0;
  }
}

std::u32string Decompose(const std::u32string& text) {
  const HarfBuzz& hb = GetHarfBuzz();
  hb_unicode_funcs_t* const unicode = hb.hb_unicode_funcs_get_default();
  std::u32string parts;
  for (hb_codepoint_t part : text) {
    // The parts of a character are put in from the last to the first, each at this position, so
    // they end up in reading order. 0x1EA5 gives 0x301 and 0xE2, then 0xE2 gives 0x302 and 'a',
    // which makes 'a' 0x302 0x301.
    const std::size_t start = parts.size();
    // Some characters decompose to a single other one. The mark is 0 then, and just the letter is
    // followed further.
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

// Brings the marks between two letters into the order of their classes, so that equal letters get
// equal sequences: 'a' 0x301 0x323, with the classes 230 and 220, becomes 'a' 0x323 0x301.
std::u32string SortMarks(std::u32string text) {
  const auto is_letter = [](char32_t character) { return GetMarkClass(character) == 0; };
  for (auto start = text.begin(); start != text.end();) {
    start = std::find_if_not(start, text.end(), is_letter);
    const auto end = std::find_if(start, text.end(), is_letter);
    // Must be stable, because the order within one class has a meaning.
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
  // There are no combining marks below this one, so plain Latin text is answered without loading
  // HarfBuzz.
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

// 0 when there is no single character for the two. 'e' and 0x301 give 0xE9.
char32_t ComposeCharacter(char32_t letter, char32_t mark) {
  const HarfBuzz& hb = GetHarfBuzz();
  hb_codepoint_t composed = 0;
  return hb.hb_unicode_compose(hb.hb_unicode_funcs_get_default(), letter, mark, &composed) ? composed : 0;
}

// Takes the letter apart, sorts its marks and joins again what can be joined, so that different
// spellings give the same result. 'a' 0x302 0x323 is sorted to 'a' 0x323 0x302, then becomes
// 0x1EA1 and with the second mark 0x1EAD. The letter must not be empty.
void ComposeLetter(std::u32string& letter) {
  const std::u32string parts = SortMarks(Decompose(letter));
  letter.assign(1, parts.front());
  // Index of the character that the following marks may join.
  std::size_t base = 0;
  // Of the last part that has stayed a mark of its own. One of the same class keeps the next from the letter.
  int last_class = -1;
  for (const char32_t part : parts.substr(1)) {
    const int part_class = GetMarkClass(part);
    // With no mark kept since the base, the class is -1, so parts of class 0, such as Korean
    // vowels, can join as well. After a kept mark of class 220, one of 230 can still join, but
    // another of 220 can't.
    const char32_t composed = last_class < part_class ? ComposeCharacter(letter[base], part) : 0;
    if (composed) {
      letter[base] = composed;
      continue;
    }
    // A part of class 0 that didn't join becomes the new base. The size is its index, since it is
    // appended below.
    if (part_class == 0) base = letter.size();
    last_class = part_class == 0 ? -1 : part_class;
    letter += part;
  }
}

// Returns the text unchanged when it isn't valid UTF-8.
std::string ComposeMarkedLetters(std::string_view text) {
  // The mark 0x300 starts with this byte in UTF-8. Bytes that continue a character are below 0xC0,
  // so text without a byte from here up can't hold a mark and is passed through quickly.
  constexpr std::uint8_t first_byte_of_marks = 0xCC;
  const bool has_marks = std::any_of(
      text.begin(), text.end(), [](char c) { return static_cast<std::uint8_t>(c) >= first_byte_of_marks; });
  if (!has_marks || !IsValidUTF8(text)) return std::string(text);
  std::string composed;
  std::u32string letter;
  const auto add_letter = [&] {
    // A character that stands alone is left as it is and isn't taken apart.
    if (letter.size() > 1) ComposeLetter(letter);
    for (const char32_t character : letter) Uni::AppendUTF8(character, composed);
    letter.clear();
  };
  composed.reserve(text.size());
  while (const std::optional<char32_t> character = Uni::TakeUTF8(text)) {
    // What isn't a mark starts a new letter and so finishes the one before. Korean vowels and last
    // consonants are kept with the first consonant: 0x1100 and 0x1161 become 0xAC00. Marks at the
    // start of the text gather without a letter.
    if (!IsCombiningMark(*character) && !IsJoiningJamo(*character)) add_letter();
    letter += *character;
  }
  // The last letter has no successor that would finish it.
  add_letter();
  return composed;
}

// Characters that have no shape, such as control codes, the soft hyphen, joiners, direction marks
// and variation selectors. In Shape, they don't separate a letter from the marks after it.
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

// Counted in units of UTF-16. The letters 0x915 0x94D 0x937 0x93F give 4: 0x94D is a mark that
// joins the next consonant, 0x937 is let in by it, and 0x93F is a mark again. A further 0x915
// would end the syllable, as no joining mark stands before it.
std::size_t GetSyllableLength(std::u16string_view text) {
  constexpr char32_t zero_width_non_joiner = 0x200C, zero_width_joiner = 0x200D;
  // Longer than any that can be read.
  constexpr std::size_t max_length = 32;
  // Marks that take away the vowel of a consonant have this class, and most join it to the next.
  constexpr int virama = 9;
  const auto get_length = [](char32_t character) { return std::size_t{character > 0xFFFF ? 2U : 1U}; };
  const char32_t first = Uni::GetFirstCharacter(text);
  const std::size_t first_length = get_length(first);
  // Letters of other scripts stand alone, with 1 unit, or 2 for characters above 0xFFFF.
  if (!BelongsToSyllables(first) && !IsThaiOrLao(first)) return first_length;
  std::size_t length = first_length;
  bool joins_next = false, has_mark = false;
  while (length < std::min(text.size(), max_length)) {
    const char32_t next = Uni::GetFirstCharacter(text.substr(length));
    const bool is_joiner = next == zero_width_joiner || next == zero_width_non_joiner;
    const bool is_mark = is_joiner || IsCombiningMark(next);
    // Takes the vowel with a ring along after a mark, also in Thai and Lao: 0xE19 0xE49 0xE33 give
    // 3.
    if (has_mark && IsVowelWithRing(next)) return length + 1;
    if (!is_mark && !(joins_next && BelongsToSyllables(next))) break;
    // A joiner between the mark and the next consonant leaves this as it was, so the consonant is
    // still let in.
    if (!is_joiner) joins_next = is_mark && GetMarkClass(next) == virama;
    has_mark |= is_mark;
    length += get_length(next);
  }
  // For Thai and Lao, the loop has just looked for a vowel with a ring. Without one, the letter
  // stands alone and its marks aren't counted.
  return BelongsToSyllables(first) ? length : first_length;
}

// Shapes the text with the tables of a FreeType face, without a ShaperFont, and gives lengths in
// the units of the font. For fonts without such tables, the result has the text but no parts.
Syllable ShapeSyllable(FT_FaceRec_* face, std::u32string_view text) {
  Syllable syllable;
  syllable.text = text;
  if (!FT_IS_SFNT(face)) return syllable;
  const HarfBuzz& hb = GetHarfBuzz();
  // HarfBuzz calls this for a table when it needs one, so the face has to stay open as long as the
  // font below.
  const auto read_table = [](hb_face_t*, hb_tag_t tag, void* data) -> hb_blob_t* {
    const auto face = static_cast<FT_Face>(data);
    FT_ULong size = 0;
    // Called with a size of 0 and no memory, FreeType tells the length of the table.
    if (FT_Load_Sfnt_Table(face, tag, 0, nullptr, &size) != 0 || size == 0) return nullptr;
    auto* const bytes = new std::vector<FT_Byte>(size);
    // The blob owns the bytes and calls this when it is done with them, also when they can't be
    // used.
    const auto free = [](void* owned) { delete static_cast<std::vector<FT_Byte>*>(owned); };
    // A table that can't be read becomes an empty blob, and its bytes are still freed.
    if (FT_Load_Sfnt_Table(face, tag, 0, bytes->data(), &size) != 0) size = 0;
    return GetHarfBuzz().hb_blob_create(reinterpret_cast<const char*>(bytes->data()),
                                        static_cast<unsigned>(size), HB_MEMORY_MODE_READONLY, bytes, free);
  };
  std::string utf8;
  for (const char32_t character : text) Uni::AppendUTF8(character, utf8);
  hb_face_t* const tables = hb.hb_face_create_for_tables(read_table, face, nullptr);
  const std::unique_ptr<hb_font_t, ShaperFont::Deleter> font(hb.hb_font_create(tables));
  // The font holds a reference of its own to the tables, so this one is given back at once.
  hb.hb_face_destroy(tables);
  const std::unique_ptr<hb_buffer_t, ShaperFont::Deleter> buffer(hb.hb_buffer_create());
  // With the em as the scale, the positions come out in units of the font and need no conversion.
  hb.hb_font_set_scale(font.get(), face->units_per_EM, face->units_per_EM);
  hb.hb_buffer_add_utf8(buffer.get(), utf8.data(), static_cast<int>(utf8.size()), 0,
                        static_cast<int>(utf8.size()));
  std::string_view rest = utf8;
  // The whole text is shaped in the script of its first run.
  ShapeBuffer(font.get(), buffer.get(), TakeScriptRun(rest).script, 0);
  unsigned count = 0;
  const hb_glyph_info_t* const infos = hb.hb_buffer_get_glyph_infos(buffer.get(), &count);
  const hb_glyph_position_t* const positions = hb.hb_buffer_get_glyph_positions(buffer.get(), nullptr);
  for (unsigned i = 0; i < count; ++i) {
    // The advance so far serves as the pen, so it is raised after the part is placed.
    syllable.parts.push_back(
        {infos[i].codepoint, syllable.advance + positions[i].x_offset, positions[i].y_offset});
    syllable.advance += positions[i].x_advance;
  }
  return syllable;
}

// The deleters go through the loaded library, as its functions aren't linked.
void ShaperFont::Deleter::operator()(hb_buffer_t* buffer) const { GetHarfBuzz().hb_buffer_destroy(buffer); }

void ShaperFont::Deleter::operator()(hb_font_t* font) const { GetHarfBuzz().hb_font_destroy(font); }

// The buffer is made once and filled anew for each run, instead of one being allocated per text.
ShaperFont::ShaperFont(FT::FreeTypeFace& face) : m_face(face), m_buffer(GetHarfBuzz().hb_buffer_create()) {
  CreateImpl();
}

// HarfBuzz gets the bytes and not the face: the FreeType that it brings along may be another than ours.
void ShaperFont::CreateImpl() {
  const HarfBuzz& hb = GetHarfBuzz();
  const std::span<const std::uint8_t> bytes = m_face.GetBytes();
  // The bytes aren't copied, and there is no function to free them. They have to stay where they
  // are as long as the font is in use.
  hb_blob_t* const blob = hb.hb_blob_create(reinterpret_cast<const char*>(bytes.data()), bytes.size(),
                                            HB_MEMORY_MODE_READONLY, nullptr, nullptr);
  hb_face_t* const tables = hb.hb_face_create(blob, m_face.GetFaceIndex());
  m_font.reset(hb.hb_font_create(tables));
  // The font keeps the tables and these keep the blob, so the references held here can go.
  hb.hb_face_destroy(tables);
  hb.hb_blob_destroy(blob);
  FLX_CHECK(m_font, "Failed to Create hb_font object");
  const FT_FaceRec& face = *m_face.Get();
  // Taken from the size that the face has at this moment. The shaper's lengths are thus in 1/64
  // pixel, which GetUnitScale counts on, so a change of size needs a new scale.
  hb.hb_font_set_scale(m_font.get(),
                       static_cast<int>(FT_MulFix(face.units_per_EM, face.size->metrics.x_scale)),
                       static_cast<int>(FT_MulFix(face.units_per_EM, face.size->metrics.y_scale)));
}

void TextShaper::Shape(std::string_view& text, std::vector<ShapedGlyph>& glyphs, ShaperFont& font,
                       double scale, Offset origin, Offset spacing, std::uint64_t features) const {
  // The result replaces what the vector held, so empty text gives no glyphs.
  glyphs.clear();
  if (text.empty()) return;
  if (IsSymbolRun(font.m_face.Get(), text)) {
    glyphs = font.m_face.GetSymbolGlyphRun(text);
    PlaceSymbols(glyphs, scale, origin, spacing.x);
    return;
  }

  const std::string_view context = m_context.empty() ? text : m_context;
  // The text is expected to be a part of the context's own memory, and its place there is found
  // from the addresses. They are subtracted as integers, so text that lies before the context
  // gives a huge number and fails the next test.
  const std::size_t start =
      reinterpret_cast<std::uintptr_t>(text.data()) - reinterpret_cast<std::uintptr_t>(context.data());
  if (start > context.size()) return;
  // Cuts the text where the context ends. The caller's view is changed with it and shows what was
  // really shaped.
  text = context.substr(start, text.size());

  hb_buffer_t* const buffer = font.m_buffer.get();
  glyphs.reserve(text.size());
  const bool has_syllables = HasSyllables(text);
  Pen pen;
  for (std::string_view rest = text; !rest.empty();) {
    // Has to be read before the run is taken off the rest. With a start of 3, a text of 10 bytes
    // and 6 left, the run begins at 7 in the context.
    const std::size_t run_start = start + text.size() - rest.size();
    const ScriptRun run = has_syllables ? TakeScriptRun(rest) : ScriptRun{std::exchange(rest, {})};
    GetHarfBuzz().hb_buffer_clear_contents(buffer);
    // The whole context is handed over with the part to be shaped, so letters at the edges of a
    // run can take shapes that fit their neighbors.
    GetHarfBuzz().hb_buffer_add_utf8(buffer, context.data(), static_cast<int>(context.size()),
                                     static_cast<unsigned>(run_start), static_cast<int>(run.text.size()));
    ShapeBuffer(font.m_font.get(), buffer, run.script, features);
    // Clusters are joined just for scripts with syllables and for Thai and Lao. A Latin run gets
    // no face, so its glyphs stay single.
    PlaceGlyphs(buffer, run.text, run_start, scale, origin, spacing,
                run.script == HB_SCRIPT_LATIN ? nullptr : &font.m_face, pen, glyphs);
  }

  // The second pass goes over glyphs and text side by side, one letter with its marks at a time.
  std::string_view rest_of_text = text;
  for (std::span<ShapedGlyph> rest = glyphs; !rest.empty();) {
    std::size_t count = 1, size = rest[0].byte_count;
    bool has_marks = false;
    for (; count < rest.size(); ++count) {
      // One that the font lacks is a box beside the letter.
      const bool is_mark = rest[count].glyph_index != 0 && IsCombiningMark(rest[count].code_point);
      // The next real letter ends the group. Records without bytes and ignorable characters stay
      // in it, so that they don't part a mark from its letter.
      if (!is_mark && rest[count].byte_count > 0 && !IsIgnorable(rest[count].code_point)) break;
      has_marks |= is_mark;
      size += rest[count].byte_count;
    }
    if (has_marks && FontSupport::IsRightToLeftLetter(rest[0].code_point))
      AlignMarks(rest.first(count), rest_of_text.substr(0, size), scale, font.m_font.get(), buffer,
                 font.m_face);
    // Both move on by the same group, which keeps the text in step with the glyphs.
    rest_of_text.remove_prefix(size);
    rest = rest.subspan(count);
  }
}

}  // namespace flx
