#pragma once
#include <cstdint>
#include <span>
#include <string>
#include <string_view>
#include <vector>

#include "FontSupport/EastAsianLanguage.h"

namespace flx::FontSupport {

// A font as layout and conversion ask for it: by family, style and the characters that it should have.
class FontRequest {
public:
  enum Style : std::uint32_t {
    e_bold = 1,
    e_italic = 2,
    // Of Chinese characters and the like, for which text has a font of its own.
    e_east_asian_serifs = 4
  };

  FontRequest() = default;
  // Through SetName when the name has a hyphen, otherwise through SetFamilyName.
  explicit FontRequest(std::string_view font_name);

  // For "Arial Bold Italic": the first word is the family, and of the others only styles count.
  void SetFamilyName(std::string_view name);
  // For "TimesNewRomanPS-BoldMT", which gives the bold family "Times New Roman".
  void SetName(std::string_view name);
  // Takes the family as it stands.
  void AssignName(std::string_view name) { m_name = name; }
  std::string_view GetRequestName() const { return m_name; }
  // The capitals that were last cut from the end of a word, such as "MT".
  std::string_view GetSuffix() const { return m_suffix; }
  // Such as "Arial Bold Italic": what faces are cached under and files are looked for by.
  std::string GetStyledName() const;

  // Leaves the code points in ascending order, each once. Throws for malformed text.
  void AddCodePoints(std::string_view utf8_text);
  void SetCodePoints(std::span<const char32_t> code_points);
  std::span<const char32_t> GetCodePoints() const { return m_code_points; }

  void SetStyle(std::uint32_t bits) { m_style |= bits; }
  void ClearStyle(std::uint32_t bits) { m_style &= ~bits; }
  // Whether any of them is set.
  bool HasStyle(std::uint32_t bits) const { return (m_style & bits) != 0; }

  // Counts for characters of these languages alone.
  void SetLanguage(EastAsianLanguage language) { m_language = language; }
  EastAsianLanguage GetLanguage() const { return m_language; }

  // By name, style, code points and language. Oblique counts as italic.
  bool operator==(const FontRequest& other) const;
  bool operator<(const FontRequest& other) const;

private:
  std::string_view StripCapitalSuffix(std::string_view word);
  void ParseStyleWords(std::span<const std::string_view> words);

  std::string m_name;
  std::vector<char32_t> m_code_points;
  std::string m_suffix;
  std::uint32_t m_style = 0;
  EastAsianLanguage m_language = EastAsianLanguage::e_unknown;
  bool m_is_oblique = false;
};

// A font as word processors name it.
struct FontStyleKey {
  std::string GetStyledName() const;

  std::string family;
  bool bold = false;
  bool italic = false;
};

}  // namespace flx::FontSupport
