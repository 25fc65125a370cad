#pragma once
#include <array>
#include <cstddef>
#include <cstdint>
#include <memory>
#include <unordered_map>
#include <utility>
#include <vector>

#include "PDF/Base/PathData.h"
#include "PDF/Base/Rect.h"
#include "PDF/Font/GlyphOutline.h"
#include "PDF/Render/PDFAGG/Coverage/KeptOutline.h"
#include "PDF/Render/PDFAGG/Coverage/Polylines.h"

namespace flx::PDF {
class Font;

// The outlines of the glyphs drawn lately, within a budget of bytes. For one thread.
class GlyphCache {
public:
  class Glyph {
  public:
    // In the font's units; without points for a glyph that is blank or missing.
    PathView path() const { return {m_outline.operators, m_outline.points}; }
    const Rect& bounds() const { return m_bounds; }
    // False when the loader had no outline to give, not even a blank one.
    bool is_valid() const { return m_is_valid; }

  private:
    friend class GlyphCache;
    struct Size {
      std::array<double, 4> matrix;
      KeptOutline outline;
    };

    GlyphOutline m_outline;
    Rect m_bounds;
    bool m_is_valid = false;
    std::vector<Size> m_sizes;  // the latest last
  };

  explicit GlyphCache(std::size_t max_bytes = std::size_t{8} << 20) : m_max_bytes(max_bytes) {}
  void Clear();
  std::size_t byte_size() const { return m_bytes; }

  // Valid until the next call.
  Glyph& GetCachedGlyph(const Font& font, std::uint32_t code);
  // A new glyph comes from `bool load(GlyphOutline&)`, which doesn't use the cache.
  template <class Loader>
  Glyph& GetCachedGlyph(std::uint64_t font_serial, std::uint32_t code, Loader&& load) {
    const auto [glyph, is_new] = FindOrAdd(font_serial, code);
    if (is_new && load(m_loaded)) KeepLoaded(*glyph);
    return *glyph;
  }
  // Of the glyph just asked for. The matrix leads from the font's units to pixels; its translation isn't
  // used.
  const KeptOutline& GetKeptOutline(Glyph& glyph, const Common::Matrix2D& matrix);

private:
  struct FontGlyphs {
    std::unordered_map<std::uint32_t, Glyph> glyphs;
    std::array<Glyph*, 256> low_codes{};  // a short cut into the map
    std::size_t bytes = 0;
    std::uint64_t last_use = 0;
  };

  FontGlyphs& GetFontGlyphTable(std::uint64_t serial);
  std::pair<Glyph*, bool> FindOrAdd(std::uint64_t font_serial, std::uint32_t code);
  void KeepLoaded(Glyph& glyph);
  void AddBytes(std::ptrdiff_t bytes);
  void DropOldFonts();

  std::size_t m_max_bytes, m_bytes = 0;
  // By the font's serial number: an address could be that of a font which is gone.
  std::unordered_map<std::uint64_t, FontGlyphs> m_fonts;
  std::uint64_t m_current_serial = 0, m_clock = 0;
  FontGlyphs* mp_current = nullptr;
  GlyphOutline m_loaded;
  Polylines m_lines;
};

}  // namespace flx::PDF
