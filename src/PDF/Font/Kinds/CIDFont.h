#pragma once
#include <atomic>
#include <cstdint>
#include <map>
#include <optional>
#include <set>
#include <string>
#include <vector>

#include "PDF/Font/FontImpl.h"
#include "PDF/Font/Kinds/CIDMetrics.h"

namespace flx::PDF::Fnt {

// The descendant of a Type 0 font: glyphs and their metrics by CID, which is what it takes for a code.
class CIDFont : public FontImpl {
public:
  bool IsHorizontalMode() const override { return m_horizontal; }
  void SetHMode(bool horizontal) override { m_horizontal = horizontal; }
  double GetWidth(std::uint32_t cid) const override;
  double GetMaxWidth() const override;
  double GetMissingWidth() const override { return m_default_width; }
  double GetVerticalAdvance(std::uint32_t cid, double& origin_x, double& origin_y) const override;
  bool IsCFF() const override;
  // The CIDs whose glyphs draw something and, unless they are to be skipped, those that are meant to be
  // blank.
  virtual std::set<std::uint16_t> GetPresentGlyphs(const Font& composite_font, bool skip_blanks) const;

  // Encoding and text are the Type 0 font's, so these refuse.
  bool MapToUnicode(std::uint32_t cid, char16_t* text, int capacity, int& count,
                    bool use_to_unicode) const override;
  const GlyphNameTable& GetEncoding() const override;

protected:
  explicit CIDFont(SDF::Obj* font_dict);

private:
  // The displacement, and x and y of the origin.
  using VerticalMetrics = CIDMetrics<3>;

  template <std::size_t N>
  CIDMetrics<N> ReadMetrics(const SDF::Obj* array) const;
  const CIDMetrics<1>& GetWidths() const;
  const VerticalMetrics& GetVerticalMetrics() const;
  std::int32_t MeasureSubstitute(std::uint32_t cid) const;
  double MeasureGlyph(std::uint32_t cid) const;

  std::int32_t m_default_width = 1000, m_default_origin_y = 880, m_default_displacement = -1000;
  std::atomic<bool> m_horizontal = true;
  Common::Lazy<CIDMetrics<1>> m_widths;
  Common::Lazy<VerticalMetrics> m_vertical_metrics;
  // Made by the kit from a font's name. Its CIDs are characters, and it has no /W until the document is
  // saved.
  const bool m_is_made_by_name;
  // Of such a font; the font mutex guards them.
  mutable std::map<std::uint32_t, std::int32_t> m_measured_widths;
};

// Has a CFF program.
class CIDType0Font final : public CIDFont {
public:
  explicit CIDType0Font(SDF::Obj* font_dict) : CIDFont(font_dict) {}

  Font::Type GetType() const override { return Font::e_CIDType0; }
  bool GetGlyphIndex(std::uint32_t cid, std::uint32_t& glyph_index) const override;

private:
  // By CID; empty when FreeType takes the CID itself.
  std::vector<std::uint16_t> FindGlyphs(const FontProgram& program) const;

  Common::Lazy<std::vector<std::uint16_t>> m_glyphs;
};

// Has a TrueType program.
class CIDType2Font final : public CIDFont {
public:
  explicit CIDType2Font(SDF::Obj* font_dict) : CIDFont(font_dict) {}

  Font::Type GetType() const override { return Font::e_CIDType2; }
  bool IsTrickyFont(const char* name) const override;
  bool GetGlyphIndex(std::uint32_t cid, std::uint32_t& glyph_index) const override;
  std::set<std::uint16_t> GetPresentGlyphs(const Font& composite_font, bool skip_blanks) const override;

private:
  // Empty for the identity.
  const std::vector<std::uint16_t>& GetCIDToGIDMap() const;

  Common::Lazy<std::vector<std::uint16_t>> m_cid_to_gid;
};

// The strings that name the character collection of a CID font, where it has them.
struct CIDSystemInfo {
  std::optional<std::string> registry, ordering;
};
CIDSystemInfo ReadCIDSystemInfo(const SDF::Obj* font_dict);

// The /CIDSet of a descriptor has a bit for each CID. Empty when there is none.
std::vector<std::uint8_t> ReadCIDSet(const FontImpl& font);
std::vector<std::uint8_t> BuildCIDSet(const std::set<std::uint16_t>& cids);

}  // namespace flx::PDF::Fnt
