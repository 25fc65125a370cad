#pragma once
#include <cstdint>
#include <memory>
#include <unordered_map>

namespace flx::PDF {
class Element;
class Font;
}  // namespace flx::PDF

namespace flx::PDF::PDFA {
class PDFACheckContext;

// The rules for the fonts and the characters of text. Each font is judged once, and so is each of its codes.
class TextCheck {
public:
  explicit TextCheck(const PDFACheckContext& context);
  ~TextCheck();

  // The colours of the text, and the procedures of Type 3 glyphs, are the caller's to check.
  void Check(const Element& text, bool is_in_actual_text);
  // With the width that the glyph's procedure declares.
  void CheckType3Width(const Font& font, std::uint32_t code, double declared_width) const;
  // Embeds the fonts that need it, with the codes that were seen. No text may follow.
  void EmbedFonts();

private:
  struct FontRecord;

  static bool KnowsCharacters(const FontRecord& record);
  FontRecord& GetRecord(const Font& font);
  void CheckCharacters(FontRecord& record, const Element& text, bool is_in_actual_text) const;
  bool CheckGlyph(FontRecord& record, std::uint32_t code) const;
  void CheckUnicodeMapping(const Font& font, std::uint32_t code, const Element& text,
                           bool is_in_actual_text) const;

  const PDFACheckContext& m_context;
  // By the font's serial number.
  std::unordered_map<std::uint64_t, std::unique_ptr<FontRecord>> m_fonts;
  FontRecord* mp_last_font = nullptr;
};

}  // namespace flx::PDF::PDFA
