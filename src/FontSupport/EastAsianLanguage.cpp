/*
 * Maps language tags to the East Asian languages whose character shapes differ, maps these to
 * names for fontconfig, and tests characters against Unicode ranges. The functions keep no state
 * and rest on small constant tables.
 */
#include "FontSupport/EastAsianLanguage.h"

#include <algorithm>
#include <iterator>
#include <utility>

#include "Common/Text/StringSlice.h"

namespace flx::FontSupport {

EastAsianLanguage FindEastAsianLanguage(std::string_view tag) {
  using enum EastAsianLanguage;
  // The longer ones first.
  constexpr std::pair<std::string_view, EastAsianLanguage> languages[] = {{"zh-hant-hk", e_hong_kong_chinese},
                                                                          {"zh-hant-mo", e_hong_kong_chinese},
                                                                          {"zh-hant", e_traditional_chinese},
                                                                          {"zh-tw", e_traditional_chinese},
                                                                          {"zh-hk", e_hong_kong_chinese},
                                                                          {"zh-mo", e_hong_kong_chinese},
                                                                          {"zh", e_simplified_chinese},
                                                                          {"ja", e_japanese},
                                                                          {"ko", e_korean}};
  for (const auto& [start, language] : languages) {
    // The match must end where the tag ends or at a hyphen, so "jav" isn't taken for "ja". A tag
    // shorter than the entry passes here but fails the comparison. "zh-Hant-TW" fails the first
    // two entries and matches "zh-hant"; "zh-CN" gets as far as "zh". With "zh" placed earlier, it
    // would catch them all.
    const bool is_whole = tag.size() <= start.size() || tag[start.size()] == '-';
    if (is_whole && StringSlice::EqualsNoCase(tag.substr(0, start.size()), start)) return language;
  }
  return e_unknown;
}

std::string_view GetFontconfigName(EastAsianLanguage language) {
  // Indexed by the enum's value, so both must keep the same order; the empty name belongs to
  // e_unknown.
  constexpr std::string_view names[] = {"", "ja", "ko", "zh-cn", "zh-tw", "zh-hk"};
  return names[static_cast<std::size_t>(language)];
}

bool IsEastAsian(char32_t character) {
  // Both ends are included. The hiragana letter U+3042, for example, lies in the second range.
  constexpr std::pair<char32_t, char32_t> ranges[] = {{0x1100, 0x11FF}, {0x2E80, 0xA4CF},  {0xA960, 0xA97F},
                                                      {0xAC00, 0xD7FF}, {0xF900, 0xFAFF},  {0xFE30, 0xFE4F},
                                                      {0xFF00, 0xFFEF}, {0x20000, 0x3FFFF}};
  return std::any_of(std::begin(ranges), std::end(ranges), [&](const auto& range) {
    return character >= range.first && character <= range.second;
  });
}

}  // namespace flx::FontSupport
