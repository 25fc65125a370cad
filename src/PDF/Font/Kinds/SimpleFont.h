#pragma once
#include <array>
#include <cstdint>
#include <forward_list>
#include <string>
#include <string_view>

#include "PDF/Font/Encoding/GlyphNameText.h"
#include "PDF/Font/FontImpl.h"

namespace flx::PDF::Fnt {

// The glyph names of a font's codes: a base encoding, and names of the font's own on top.
class SimpleEncoding {
public:
  explicit SimpleEncoding(EncodingKind base) : m_base(base), m_names(GetEncodingTable(base)) {}
  SimpleEncoding(SimpleEncoding&&) = default;
  SimpleEncoding& operator=(SimpleEncoding&&) = default;

  EncodingKind GetBase() const { return m_base; }
  const GlyphNameTable& GetNames() const { return m_names; }
  void SetName(std::uint8_t code, std::string_view name) {
    m_names[code] = m_own_names.emplace_front(name).c_str();
  }
  // Names the codes that have no name yet.
  void FillFrom(EncodingKind kind);
  bool HasOwnNameLongerThan(std::size_t length) const;

private:
  EncodingKind m_base;
  GlyphNameTable m_names;
  std::forward_list<std::string> m_own_names;
};

// A font with codes of one byte, which its encoding turns into glyph names.
class SimpleFont : public FontImpl {
public:
  bool IsSimple() const override { return true; }
  bool IsHorizontalMode() const override { return true; }
  Font::StandardType1Font GetStandardType1FontType() const override { return m_base14_type; }
  double GetWidth(std::uint32_t code) const override { return code < 256 ? GetWidths()[code] : 0; }
  double GetMaxWidth() const override;
  const GlyphNameTable& GetEncoding() const override { return LoadEncoding().GetNames(); }
  bool MapToUnicode(std::uint32_t code, char16_t* text, int capacity, int& count,
                    bool use_to_unicode) const override;
  bool MapFromUnicode(char16_t character, std::uint32_t& code) const override;

protected:
  // The glyph index of each code; 0 where there is none.
  using GlyphTable = std::array<std::uint32_t, 256>;

  explicit SimpleFont(SDF::Obj* font_dict) : FontImpl(font_dict) {}
  // For constructors: a font may go by the name of a standard font, and then needs no descriptor.
  void RecognizeStandardFont();
  // For constructors: throws for flaws in the encoding and the widths, if those are errors.
  void CheckEncodingAndWidths() const;

  virtual const SimpleEncoding& LoadEncoding() const = 0;
  // What /Encoding names, itself or as its base.
  EncodingKind LoadBaseEncoding() const;
  // The own encoding of Symbol and ZapfDingbats, which holds whatever /Encoding names unless they are
  // embedded.
  EncodingKind GetSymbolFontEncoding() const;
  // False when there are none.
  bool AddEncodingDifferences(SimpleEncoding& encoding) const;
  GlyphNameText BuildUnicodeMap(const SimpleEncoding& encoding) const;
  const GlyphNameText& GetNameText() const;
  // Finds the codes that have no glyph yet by their names. Of glyphs with one name, the first or the last
  // counts.
  enum class Namesake { first, last };
  static void FindGlyphsByName(const FontProgram& program, const GlyphNameTable& names, Namesake winner,
                               GlyphTable& glyphs);

  Font::StandardType1Font m_base14_type = Font::e_null;

private:
  using WidthTable = std::array<double, 256>;

  const WidthTable& GetWidths() const {
    return m_widths.Get([this] { return InitWidths(); });
  }
  WidthTable InitWidths() const;
  void TakeStandardWidths(WidthTable& widths) const;
  void MeasureGlyphs(WidthTable& widths) const;

  Common::Lazy<WidthTable> m_widths;
  Common::Lazy<GlyphNameText> m_name_text;
};

}  // namespace flx::PDF::Fnt
