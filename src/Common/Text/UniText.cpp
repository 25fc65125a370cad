#include <algorithm>
#include <initializer_list>
#include <iterator>

#include "Common/Text/Uni.h"

namespace flx::Uni {
namespace {

struct Ligature {
  char16_t unit;
  std::u16string_view letters;
};

constexpr Ligature ligatures[] = {
    {0xFB00, u"ff"},           {0xFB01, u"fi"},           {0xFB02, u"fl"},
    {0xFB03, u"ffi"},          {0xFB04, u"ffl"},          {0xFB05, u"\u017Ft"},
    {0xFB06, u"st"},           {0xFB13, u"\u0574\u0576"}, {0xFB14, u"\u0574\u0565"},
    {0xFB15, u"\u0574\u056B"}, {0xFB16, u"\u057E\u0576"}, {0xFB17, u"\u0574\u056D"},
};

struct Block {
  char16_t first;
  char16_t last;
};

// The Unicode blocks; callers know them by their position.
constexpr Block s_blocks[] = {
    {0x0000, 0x007F}, {0x0080, 0x00FF}, {0x0100, 0x017F}, {0x0180, 0x024F}, {0x0250, 0x02AF},
    {0x02B0, 0x02FF}, {0x0300, 0x036F}, {0x0370, 0x03FF}, {0x0400, 0x04FF}, {0x0500, 0x052F},
    {0x0530, 0x058F}, {0x0590, 0x05FF}, {0x0600, 0x06FF}, {0x0700, 0x074F}, {0x0780, 0x07BF},
    {0x0900, 0x097F}, {0x0980, 0x09FF}, {0x0A00, 0x0A7F}, {0x0A80, 0x0AFF}, {0x0B00, 0x0B7F},
    {0x0B80, 0x0BFF}, {0x0C00, 0x0C7F}, {0x0C80, 0x0CFF}, {0x0D00, 0x0D7F}, {0x0D80, 0x0DFF},
    {0x0E00, 0x0E7F}, {0x0E80, 0x0EFF}, {0x0F00, 0x0FFF}, {0x1000, 0x109F}, {0x10A0, 0x10FF},
    {0x1100, 0x11FF}, {0x1200, 0x137F}, {0x13A0, 0x13FF}, {0x1400, 0x167F}, {0x1680, 0x169F},
    {0x16A0, 0x16FF}, {0x1700, 0x171F}, {0x1720, 0x173F}, {0x1740, 0x175F}, {0x1760, 0x177F},
    {0x1780, 0x17FF}, {0x1800, 0x18AF}, {0x1900, 0x194F}, {0x1950, 0x197F}, {0x19E0, 0x19FF},
    {0x1D00, 0x1D7F}, {0x1E00, 0x1EFF}, {0x1F00, 0x1FFF}, {0x2000, 0x206F}, {0x2070, 0x209F},
    {0x20A0, 0x20CF}, {0x20D0, 0x20FF}, {0x2100, 0x214F}, {0x2150, 0x218F}, {0x2190, 0x21FF},
    {0x2200, 0x22FF}, {0x2300, 0x23FF}, {0x2400, 0x243F}, {0x2440, 0x245F}, {0x2460, 0x24FF},
    {0x2500, 0x257F}, {0x2580, 0x259F}, {0x25A0, 0x25FF}, {0x2600, 0x26FF}, {0x2700, 0x27BF},
    {0x27C0, 0x27EF}, {0x27F0, 0x27FF}, {0x2800, 0x28FF}, {0x2900, 0x297F}, {0x2980, 0x29FF},
    {0x2A00, 0x2AFF}, {0x2B00, 0x2BFF}, {0x2E80, 0x2EFF}, {0x2F00, 0x2FDF}, {0x2FF0, 0x2FFF},
    {0x3000, 0x303F}, {0x3040, 0x309F}, {0x30A0, 0x30FF}, {0x3100, 0x312F}, {0x3130, 0x318F},
    {0x3190, 0x319F}, {0x31A0, 0x31BF}, {0x31F0, 0x31FF}, {0x3200, 0x32FF}, {0x3300, 0x33FF},
    {0x3400, 0x4DBF}, {0x4DC0, 0x4DFF}, {0x4E00, 0x9FFF}, {0xA000, 0xA48F}, {0xA490, 0xA4CF},
    {0xAC00, 0xD7AF}, {0xD800, 0xDB7F}, {0xDB80, 0xDBFF}, {0xDC00, 0xDFFF}, {0xE000, 0xF8FF},
    {0xF900, 0xFAFF}, {0xFB00, 0xFB4F}, {0xFB50, 0xFDFF}, {0xFE00, 0xFE0F}, {0xFE20, 0xFE2F},
    {0xFE30, 0xFE4F}, {0xFE50, 0xFE6F}, {0xFE70, 0xFEFF}, {0xFF00, 0xFFEF}, {0xFFF0, 0xFFFF}};

// Positions in `blocks` that decide about the character set.
enum BlockIndex {
  e_basic_latin = 0,
  e_latin_1_supplement = 1,
  e_latin_extended_a = 2,
  e_latin_extended_b = 3,
  e_spacing_modifiers = 5,
  e_combining_marks = 6,
  e_greek = 7,
  e_cyrillic = 8,
  e_hebrew = 11,
  e_arabic = 12,
  e_thai = 25,
  e_general_punctuation = 48,
  e_currency = 50,
  e_letterlike = 52,
  e_kangxi_radicals = 73,
  e_cjk_punctuation = 75,
  e_hiragana = 76,
  e_katakana = 77,
  e_bopomofo = 78,
  e_hangul_compatibility_jamo = 79,
  e_bopomofo_extended = 81,
  e_katakana_extensions = 82,
  e_enclosed_cjk = 83,
  e_cjk_compatibility = 84,
  e_cjk_extension_a = 85,
  e_cjk_ideographs = 87,
  e_hangul_syllables = 90,
  e_private_use = 94,
  e_cjk_compatibility_ideographs = 95,
  e_cjk_compatibility_forms = 100,
  e_specials = 104,
};

constexpr std::u16string_view s_vietnamese = u"\u01A0\u01A1\u01AF\u01B0\u0300\u0301\u0303\u0309\u0323";
constexpr std::u16string_view s_central_european =
    u"\u010E\u010F\u011A\u011B\u0139\u013A\u013D\u013E\u0147\u0148\u0150\u0151\u0154\u0155"
    u"\u0158\u0159\u015A\u015B\u015E\u015F\u0162\u0163\u0164\u0165\u016E\u016F\u0170\u0171";
constexpr std::u16string_view s_turkish = u"\u011E\u011F\u0130\u0131\u015E\u015F";
constexpr std::u16string_view s_baltic =
    u"\u0100\u0101\u0112\u0113\u0116\u0117\u0122\u0123\u012A\u012B\u012E\u012F\u0136\u0137"
    u"\u013B\u013C\u0145\u0146\u014C\u014D\u0156\u0157\u015A\u015B\u016A\u016B\u0172\u0173";

CharSet ChooseCharSet(std::u16string_view text, const std::array<bool, 128>& found) {
  const auto any = [&found](std::initializer_list<BlockIndex> sought) {
    return std::any_of(sought.begin(), sought.end(), [&found](BlockIndex block) { return found[block]; });
  };
  const auto holds = [text](std::u16string_view letters) {
    return text.find_first_of(letters) != std::u16string_view::npos;
  };

  if (any({e_specials, e_private_use})) return e_ansi_charset;
  if (any({e_hangul_syllables, e_hangul_compatibility_jamo})) return e_hangul_charset;
  if (any({e_bopomofo, e_bopomofo_extended})) return e_big5_charset;
  if (any({e_kangxi_radicals, e_cjk_punctuation, e_hiragana, e_katakana, e_katakana_extensions,
           e_enclosed_cjk, e_cjk_compatibility, e_cjk_extension_a, e_cjk_ideographs,
           e_cjk_compatibility_ideographs, e_cjk_compatibility_forms})) {
    return e_shiftjis_charset;
  }
  if (found[e_hebrew]) return e_hebrew_charset;
  if (found[e_cyrillic]) return e_cyrillic_charset;
  if (found[e_arabic]) return e_arabic_charset;
  if (found[e_greek]) return e_greek_charset;
  if (found[e_thai]) return e_thai_charset;
  if (any({e_latin_extended_b, e_combining_marks}) && holds(s_vietnamese)) return e_vietnamese_charset;
  if (found[e_latin_extended_a]) {
    if (holds(s_central_european)) return e_central_european_charset;
    if (holds(s_turkish)) return e_turkish_charset;
    if (holds(s_baltic)) return e_baltic_charset;
  }
  const bool western = any({e_basic_latin, e_latin_1_supplement, e_latin_extended_a, e_spacing_modifiers,
                            e_general_punctuation, e_currency, e_letterlike});
  return western ? e_default_charset : e_ansi_charset;
}

}  // namespace

std::int32_t UpperToLowerOffset(char32_t code_point) {
  struct Run {
    char32_t first;
    char32_t last;
    char32_t step;
    std::int32_t offset;
  };
  static constexpr Run runs[] = {
#include "Common/Text/LowerCaseTable.inc"
  };
  if (code_point < 0x80) return code_point >= 'A' && code_point <= 'Z' ? 'A' - 'a' : 0;
  const Run* run =
      std::lower_bound(std::begin(runs), std::end(runs), code_point,
                       [](const Run& candidate, char32_t sought) { return candidate.last < sought; });
  if (run == std::end(runs) || code_point < run->first) return 0;
  return (code_point - run->first) % run->step == 0 ? run->offset : 0;
}

std::u16string_view DecomposeLigature(const char16_t* unit) {
  for (const Ligature& ligature : ligatures) {
    if (ligature.unit == *unit) return ligature.letters;
  }
  return {unit, 1};
}

char16_t ComposeLigature(std::u16string_view letters) {
  for (const Ligature& ligature : ligatures) {
    if (ligature.letters == letters) return ligature.unit;
  }
  return 0;
}

CharSetResult DetectCharSet(std::u16string_view text) {
  CharSetResult result;
  for (const char16_t unit : text) {
    const Block* block =
        std::lower_bound(std::begin(s_blocks), std::end(s_blocks), unit,
                         [](Block candidate, char16_t sought) { return candidate.last < sought; });
    if (block != std::end(s_blocks) && unit >= block->first) result.blocks[block - s_blocks] = true;
  }
  result.char_set = ChooseCharSet(text, result.blocks);
  return result;
}

}  // namespace flx::Uni
