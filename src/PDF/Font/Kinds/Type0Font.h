#pragma once
#include <memory>
#include <string>

#include "PDF/Font/FontImpl.h"

namespace flx::PDF::Fnt {

// A composite font. Its CMap turns codes of one or more bytes into CIDs, and its descendant has their glyphs.
class Type0Font final : public FontImpl {
public:
  explicit Type0Font(SDF::Obj* font_dict);
  // For a dictionary that `IsGBKFont` accepts, which stays as it is.
  static std::unique_ptr<Type0Font> ForGBKFont(SDF::Obj* font_dict);
  // The character collection of a CID font, such as "Adobe-Japan1"; empty when it names none.
  static std::string GetOrdering(const SDF::Obj* descendant_dict);

  // What describes it as a Type 0 font: mostly its own dictionary.
  const SDF::Obj& GetEntries() const { return mp_entries ? *mp_entries : *mp_font_dict; }

  Font::Type GetType() const override { return Font::e_Type0; }
  Font GetDescendant() const override { return m_descendant; }
  bool IsHorizontalMode() const override;
  int MapToCID(const std::uint8_t* data, int size, std::uint32_t& code, std::uint32_t& cid) const override;
  std::uint32_t MapToCID(std::uint32_t code) const override;
  bool MapToUnicode(std::uint32_t code, char16_t* text, int capacity, int& count,
                    bool use_to_unicode) const override;
  const GlyphNameTable& GetEncoding() const override;
  bool GetGlyphPath(std::uint32_t code, GlyphOutline& outline, bool conics_to_cubics,
                    bool code_is_glyph_index, std::uint32_t* out_glyph_index) const override;

  double GetWidth(std::uint32_t code) const override { return m_descendant.GetWidth(MapToCID(code)); }
  double GetBuiltInWidth(std::uint32_t code) const override {
    return m_descendant.GetBuiltInWidth(MapToCID(code));
  }
  double GetVerticalAdvance(std::uint32_t code, double& origin_x, double& origin_y) const override {
    return m_descendant.GetVerticalAdvance(MapToCID(code), origin_x, origin_y);
  }

  void ReadFontDescriptor() override { m_descendant.ReadFontDescriptor(); }
  double GetMaxWidth() const override { return m_descendant.GetMaxWidth(); }
  double GetMissingWidth() const override { return m_descendant.GetMissingWidth(); }
  std::uint16_t GetUnitsPerEm() const override { return m_descendant.GetUnitsPerEm(); }
  bool IsEmbedded() const override { return m_descendant.IsEmbedded(); }
  bool IsCFF() const override { return m_descendant.IsCFF(); }
  bool IsTrickyFont(const char* name) const override { return GetGlyphSource().IsTrickyFont(name); }
  bool GetGlyphIndex(std::uint32_t cid, std::uint32_t& glyph_index) const override {
    return m_descendant.GetGlyphIndex(cid, glyph_index);
  }
  SDF::Obj* InitSubstFontDescriptor() override { return m_descendant.InitSubstFontDescriptor(); }
  double GetDescendantSubstGlyphWidth(std::uint32_t code) const {
    return m_descendant.GetSubstGlyphWidth(code);
  }

private:
  Type0Font(SDF::Obj* font_dict, std::unique_ptr<SDF::Obj> entries);

  const FontImpl& GetGlyphSource() const override;
  // From the CIDs of the character collection to their text; null for other collections than Adobe's four.
  const CMap* GetCollectionText() const;

  // Null unless the dictionary is that of another kind of font.
  std::unique_ptr<SDF::Obj> mp_entries;
  // Null when /Encoding is no CMap.
  std::shared_ptr<const CMap> mp_cmap;
  Font m_descendant;
  std::string m_ordering;
  Common::Lazy<std::shared_ptr<const CMap>> m_ucs2_cmap;
};

}  // namespace flx::PDF::Fnt
