/*
 * Breaks a font name into a family, style bits and a suffix of capitals, and makes requests
 * comparable. Both name setters split the name into words, take the first as the family and pass
 * the rest to ParseStyleWords, which ignores words it doesn't know. Styles add up: parsing another
 * name into the same request clears none that are set.
 */
#include "FontSupport/FontRequest.h"

#include <algorithm>
#include <tuple>

#include "Common/Text/StringSlice.h"
#include "Common/Text/Uni.h"

namespace flx::FontSupport {

namespace {

bool IsCapital(char c) { return c >= 'A' && c <= 'Z'; }

std::vector<std::string_view> SplitWords(std::string_view text, std::string_view separator) {
  std::vector<std::string_view> words;
  for (StringSplitter splitter(text, separator); splitter.Next();) {
    if (!splitter.Word().empty()) words.push_back(splitter.Word());
  }
  return words;
}

// Puts a space before a capital that follows something else, so "TimesNewRoman" becomes "Times New
// Roman" while the capitals in "ABCFont" stay together.
std::string SplitCamelCase(std::string_view name) {
  std::string words;
  for (const char c : name) {
    if (IsCapital(c) && !words.empty() && !IsCapital(words.back())) words += ' ';
    words += c;
  }
  return words;
}

}  // namespace

FontRequest::FontRequest(std::string_view font_name) {
  if (font_name.find('-') != font_name.npos)
    SetName(font_name);
  else
    SetFamilyName(font_name);
}

void FontRequest::SetFamilyName(std::string_view name) {
  const std::vector<std::string_view> words = SplitWords(name, " ");
  if (words.empty()) return;
  // The words point into the caller's text, which may be this request's own name. So the family is
  // copied here, and m_name changes last, when no word is needed any more.
  std::string family(words[0]);
  ParseStyleWords(std::span(words).subspan(1));
  m_name = std::move(family);
}

void FontRequest::SetName(std::string_view name) {
  const std::vector<std::string_view> words = SplitWords(name, "-");
  if (words.empty()) return;
  std::string family = SplitCamelCase(StripCapitalSuffix(words[0]));
  ParseStyleWords(std::span(words).subspan(1));
  m_name = std::move(family);
}

// A word such as "DIN" is all name.
std::string_view FontRequest::StripCapitalSuffix(std::string_view word) {
  constexpr std::size_t min_word_length = 3, max_suffix_length = 8;
  // Counts the characters up to the last one that is no capital: 13 for "TimesNewRomanPS", which
  // leaves the suffix "PS". 0 means that all are capitals, and the full size that there is no
  // suffix.
  const std::size_t length = word.rend() - std::find_if_not(word.rbegin(), word.rend(), IsCapital);
  if (word.size() < min_word_length || length == 0 || length == word.size()) return word;
  m_suffix = word.substr(length, max_suffix_length);
  return word.substr(0, length);
}

void FontRequest::ParseStyleWords(std::span<const std::string_view> words) {
  constexpr struct {
    std::string_view word;
    std::uint32_t style;
    bool is_oblique;
  } styles[] = {{"Bold", e_bold, false},
                {"Italic", e_italic, false},
                {"Oblique", e_italic, true},
                {"BoldItalic", e_bold | e_italic, false},
                {"BoldOblique", e_bold | e_italic, true}};
  for (std::size_t i = 0; i < words.size(); ++i) {
    // Cuts a suffix from the last word alone, so that "BoldMT" is known as "Bold".
    const std::string_view word = i + 1 == words.size() ? StripCapitalSuffix(words[i]) : words[i];
    for (const auto& known : styles) {
      if (!StringSlice::EqualsNoCase(word, known.word)) continue;
      SetStyle(known.style);
      m_is_oblique |= known.is_oblique;
    }
  }
}

std::string FontRequest::GetStyledName() const {
  // ClearStyle may have taken the italic bit away while m_is_oblique stayed, so both are asked.
  const bool is_oblique = m_is_oblique && HasStyle(e_italic);
  const FontStyleKey key = {m_name, HasStyle(e_bold), HasStyle(e_italic) && !is_oblique};
  return key.GetStyledName() + (is_oblique ? " Oblique" : "");
}

void FontRequest::AddCodePoints(std::string_view utf8_text) {
  // Works on a copy, so that malformed text, which throws midway, leaves the request as it was.
  std::vector<char32_t> all = m_code_points;
  while (const auto code_point = Uni::TakeUTF8(utf8_text)) all.push_back(*code_point);
  std::sort(all.begin(), all.end());
  m_code_points.assign(all.begin(), std::unique(all.begin(), all.end()));
}

// Stores the order as given. Since requests compare these lists element by element, equal sets
// count as equal only when both are ascending and without repeats.
void FontRequest::SetCodePoints(std::span<const char32_t> code_points) {
  m_code_points = std::vector(code_points.begin(), code_points.end());
}

bool FontRequest::operator==(const FontRequest& other) const {
  return m_name == other.m_name && m_style == other.m_style && m_code_points == other.m_code_points &&
         m_language == other.m_language;
}

// Compares the same members as operator==, so that two requests of which neither is less are equal
// too.
bool FontRequest::operator<(const FontRequest& other) const {
  return std::tie(m_name, m_style, m_code_points, m_language) <
         std::tie(other.m_name, other.m_style, other.m_code_points, other.m_language);
}

std::string FontStyleKey::GetStyledName() const {
  return family + (bold ? " Bold" : "") + (italic ? " Italic" : "");
}

}  // namespace flx::FontSupport
