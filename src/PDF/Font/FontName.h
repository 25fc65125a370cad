#pragma once
#include <string>
#include <string_view>

namespace flx::PDF {

// What the name of a font says about it.
struct FontName {
  // Only letters, digits and "_".
  std::string family;
  // What stands after the comma or hyphen.
  std::string style;
  bool bold = false;
  bool italic = false;
};

// "ABCDEF+Arial,Bold" and "ArialMS-Bold" both give the bold family "Arial". A style that says neither bold
// nor italic stays part of the family, unless the caller knows the font to be one of them.
FontName NormalizeFontName(std::string_view name, bool bold = false, bool italic = false);
// Such as "Arial-BoldItalic".
std::string AppendStyleSuffix(const FontName& name);

std::string_view RemoveSubsetTag(std::string_view name);
// Whether the text has one of the words that say so.
bool SaysBold(std::string_view text);
bool SaysItalic(std::string_view text);
// Whether one of the words is in the text, whatever the case of their ASCII letters.
bool ContainsNoCase(std::string_view text, std::initializer_list<std::string_view> words);

}  // namespace flx::PDF
