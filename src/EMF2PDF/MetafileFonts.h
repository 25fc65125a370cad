#pragma once
#include <cstdint>
#include <map>
#include <memory>
#include <set>
#include <span>
#include <string>
#include <string_view>
#include <unordered_map>
#include <vector>

#include "PDF/Font/Font.h"

namespace flx::PDF::EMF {
struct LogFont;

// A face that text is written in. Measures are parts of the em.
class MetafileFont {
public:
  // What the units of a text are, for this font.
  enum class Units : std::uint8_t {
    e_utf16,
    // The low bytes are the font's codes.
    e_bytes,
    // The low bytes are the codes of Wingdings, for which other fonts stand in.
    e_wingdings,
    // The same with MT Extra, which holds the signs of formulas.
    e_formula_signs,
    // Glyph indices of a font whose letters stand in the order of ASCII.
    e_common_glyphs,
  };

  // False where the picture needs a font that isn't there. Its text takes room, but nothing is drawn.
  bool IsUsable() const { return static_cast<bool>(font); }
  char16_t GetCode(char16_t unit) const;
  // Whether the stand-in has nothing for it.
  bool LacksSign(char16_t unit) const;
  double GetWidth(char16_t code);

  Font font;
  Units units = Units::e_utf16;
  // The very font; otherwise others stand in for it, character by character.
  bool is_installed = false;
  double ascent = 0.905, descent = 0.212;
  double underline_position = -0.106, underline_thickness = 0.073;
  double strikeout_position = 0.259, strikeout_thickness = 0.05;

private:
  std::unordered_map<char16_t, double> m_widths;
};

// A character, and how many of the record's units it was written in.
struct TextUnit {
  char16_t unit = 0;
  std::uint32_t source_count = 1;
};

// The fonts of one picture.
class MetafileFonts {
public:
  explicit MetafileFonts(SDF::SDFDoc& doc);
  ~MetafileFonts();

  // With `has_glyph_indices` the text consists of numbers of glyphs.
  MetafileFont& Find(const LogFont& log_font, bool has_glyph_indices);
  // Takes down what of a text can't be shown.
  void NoteMissing(const LogFont& log_font, const MetafileFont& font, std::span<const TextUnit> text);
  // A sentence for each font whose text is missing, and one for letters that no font has.
  std::vector<std::string> DescribeMissing() const;
  // By the font's character set.
  std::vector<TextUnit> Decode(const LogFont& log_font, std::span<const std::uint8_t> text);

private:
  class CodePage;

  MetafileFont Create(const LogFont& log_font, const std::string& face_name, bool has_glyph_indices);

  SDF::SDFDoc& m_doc;
  std::map<std::string, MetafileFont> m_fonts;
  std::set<std::string> m_missing_fonts;
  // Whether an installed font has the character.
  std::unordered_map<char16_t, bool> m_characters;
  std::map<std::uint8_t, CodePage> m_code_pages;
};

}  // namespace flx::PDF::EMF
