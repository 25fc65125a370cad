/*
 * Splits a PDF font name into family, style and the flags for bold and italic, and builds a
 * suffixed name from such a result. NormalizeFontName removes the subset tag first, then splits
 * off the style, reads weight and slant from it and cleans what is left as the family. The words
 * for weight and slant are found through ContainsNoCase.
 */
#include "PDF/Font/FontName.h"

#include "Common/Text/StringSlice.h"

namespace flx::PDF {

namespace {

bool IsNameCharacter(char c) {
  return (c >= 'a' && c <= 'z') || (c >= 'A' && c <= 'Z') || (c >= '0' && c <= '9') || c == '_';
}

std::string CleanFamily(std::string_view name) {
  constexpr std::size_t max_length = 31;
  // The cut comes before the filter, so characters that the filter drops count towards the 31 too.
  std::string family(name.substr(0, max_length));
  std::erase_if(family, [](char c) { return !IsNameCharacter(c); });
  for (const std::string_view ending : {"MS", "PSMT"}) {
    if (family.ends_with(ending)) family.resize(family.size() - ending.size());
  }
  // "TrebuchetMS" has lost its ending in the loop and gets it back here.
  return ContainsNoCase(family, {"Trebuchet"}) ? "TrebuchetMS" : family;
}

}  // namespace

FontName NormalizeFontName(std::string_view name, bool bold, bool italic) {
  name = RemoveSubsetTag(name);
  std::size_t separator = name.find(',');
  // A comma wins over a hyphen: "Arial-Narrow,Bold" has the style "Bold" and the family
  // "ArialNarrow".
  if (separator == 0 || separator == name.npos) separator = name.find('-');
  const std::string_view style = separator == 0 || separator == name.npos ? "" : name.substr(separator + 1);
  bold = bold || SaysBold(style);
  italic = italic || SaysItalic(style);
  if (!style.empty() && (bold || italic)) name = name.substr(0, separator);
  return {CleanFamily(name), std::string(style), bold, italic};
}

std::string AppendStyleSuffix(const FontName& name) {
  if (!name.bold && !name.italic) return name.family;
  return name.family + '-' + (name.bold ? "Bold" : "") + (name.italic ? "Italic" : "");
}

std::string_view RemoveSubsetTag(std::string_view name) {
  return name.size() > 7 && name.find('+') == 6 ? name.substr(7) : name;
}

bool SaysBold(std::string_view text) { return ContainsNoCase(text, {"Bold", "Black", "Demi"}); }

bool SaysItalic(std::string_view text) { return ContainsNoCase(text, {"Italic", "Oblique"}); }

bool ContainsNoCase(std::string_view text, std::initializer_list<std::string_view> words) {
  for (const std::string_view word : words) {
    // Adding, rather than subtracting the sizes, keeps a word longer than the text from wrapping
    // around.
    for (std::size_t start = 0; start + word.size() <= text.size(); ++start) {
      if (StringSlice::EqualsNoCase(text.substr(start, word.size()), word)) return true;
    }
  }
  return false;
}

}  // namespace flx::PDF
