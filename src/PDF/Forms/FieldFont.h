#pragma once
#include <cstdint>
#include <string>
#include <string_view>
#include <unordered_map>
#include <vector>

#include "PDF/Annots/Drawing/TextEncoder.h"

namespace flx::PDF::acroforms {

// A font for the text of fields, which looks each character up once. Control characters become blanks.
class FieldFont {
public:
  // A font that the kit has made for any text, or one that came with the document and has codes of its own.
  enum Origin { e_substitute, e_embedded };

  FieldFont(const Font& font, Origin origin);

  const Font& GetFont() const { return m_encoder.GetFont(); }
  // How far letters reach below the baseline, at size 1.
  double GetDepth() const { return m_depth; }
  bool CanShow(std::u16string_view text);
  // Leaves out what the font lacks.
  std::string Encode(std::u16string_view line);
  // Of the first character, at size 1.
  double GetFirstWidth(std::u16string_view text) { return GetFirstGlyph(text).width; }

private:
  struct Glyph {
    // Empty when the font lacks it.
    std::string code;
    double width = 0;
  };

  const Glyph& GetFirstGlyph(std::u16string_view text);
  Glyph FindEmbeddedGlyph(char32_t character) const;
  void ReadCodes();

  Annots::TextEncoder m_encoder;
  Origin m_origin;
  double m_depth;
  // Of an embedded font: all that are said to stand for a character.
  std::unordered_map<char32_t, std::vector<std::uint16_t>> m_codes;
  std::unordered_map<char32_t, Glyph> m_glyphs;
  // Of letters that must be shaped together.
  std::unordered_map<std::u16string, Glyph> m_syllables;
};

}  // namespace flx::PDF::acroforms
