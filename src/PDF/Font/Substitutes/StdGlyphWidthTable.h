#pragma once
#include <cstdint>
#include <optional>
#include <span>
#include <string_view>

namespace flx::PDF::Fnt {

struct StdGlyphWidth {
  std::string_view name;
  // In thousandths of the font size.
  std::uint16_t width;
};

// How wide the glyphs of a standard font are. Such fonts are measured without a font program.
class StdGlyphWidthTable {
public:
  // The entries are in the byte order of their names, and outlive the table.
  constexpr explicit StdGlyphWidthTable(std::span<const StdGlyphWidth> entries) : m_entries(entries) {}
  // The table of a font such as "Helvetica-Bold"; null unless it is one of the 14 standard fonts.
  static const StdGlyphWidthTable* FindTable(std::string_view font_name);

  std::optional<std::uint16_t> FindWidth(std::string_view glyph_name) const;
  std::size_t Size() const { return m_entries.size(); }

private:
  std::span<const StdGlyphWidth> m_entries;
};

}  // namespace flx::PDF::Fnt
