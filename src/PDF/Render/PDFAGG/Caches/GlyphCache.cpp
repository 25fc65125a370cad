/*
 * Keeps glyph outlines in a table for each font, and for each glyph the flattened outlines of its
 * latest matrices. A request finds or adds the glyph, and only a new one runs the loader. Sizes
 * are charged to the current table and to the total, so GetKeptOutline must follow the request for
 * its glyph before another font is asked for.
 */
#include "PDF/Render/PDFAGG/Caches/GlyphCache.h"

#include <algorithm>

#include "PDF/Content/PathWalker.h"
#include "PDF/Font/Font.h"

namespace flx::PDF {
namespace {

// Text along a curve has another matrix for each glyph.
constexpr std::size_t s_max_sizes = 8;

}  // namespace

void GlyphCache::Clear() {
  m_fonts.clear();
  m_bytes = 0;
  m_current_serial = 0;
}

GlyphCache::Glyph& GlyphCache::GetCachedGlyph(const Font& font, std::uint32_t code) {
  return GetCachedGlyph(font.GetSerial(), code,
                        [&](GlyphOutline& outline) { return font.GetGlyphPath(code, outline, true); });
}

std::pair<GlyphCache::Glyph*, bool> GlyphCache::FindOrAdd(std::uint64_t font_serial, std::uint32_t code) {
  // Done before the lookup, so that the glyph returned can't be among those dropped.
  if (m_bytes > m_max_bytes) DropOldFonts();
  FontGlyphs& table = GetFontGlyphTable(font_serial);
  const bool is_low = code < table.low_codes.size();
  if (is_low && table.low_codes[code]) return {table.low_codes[code], false};
  const auto [entry, is_new] = table.glyphs.try_emplace(code);
  // The map doesn't move its elements when it grows, so the pointer stays good.
  if (is_low) table.low_codes[code] = &entry->second;
  if (is_new) AddBytes(sizeof(Glyph));
  return {&entry->second, is_new};
}

GlyphCache::FontGlyphs& GlyphCache::GetFontGlyphTable(std::uint64_t serial) {
  // Serial 0 means that there is no current table, so no font may have it.
  if (serial == m_current_serial) return *mp_current;
  mp_current = &m_fonts[serial];
  m_current_serial = serial;
  if (mp_current->bytes == 0) AddBytes(sizeof(FontGlyphs));
  // The clock moves only when the font changes, which still leaves the current one the latest.
  mp_current->last_use = ++m_clock;
  return *mp_current;
}

void GlyphCache::KeepLoaded(Glyph& glyph) {
  // A glyph without a box is valid too, but keeps no outline.
  glyph.m_is_valid = true;
  if (!GetPathBBox({m_loaded.operators, m_loaded.points}, glyph.m_bounds)) return;
  glyph.m_outline = m_loaded;
  AddBytes(m_loaded.operators.size() + m_loaded.points.size() * sizeof(double));
}

const KeptOutline& GlyphCache::GetKeptOutline(Glyph& glyph, const Common::Matrix2D& matrix) {
  const std::array key{matrix.m_a, matrix.m_b, matrix.m_c, matrix.m_d};
  std::vector<Glyph::Size>& sizes = glyph.m_sizes;
  for (const Glyph::Size& size : sizes) {
    if (size.matrix == key) return size.outline;
  }
  if (sizes.size() == s_max_sizes) {
    AddBytes(-static_cast<std::ptrdiff_t>(sizes.front().outline.byte_size()));
    sizes.erase(sizes.begin());
  }
  const Common::Matrix2D linear(key[0], key[1], key[2], key[3], 0, 0);
  m_lines.Assign(glyph.path(), {linear, {}});
  sizes.push_back({key, KeptOutline(m_lines, linear)});
  AddBytes(sizes.back().outline.byte_size());
  return sizes.back().outline;
}

void GlyphCache::AddBytes(std::ptrdiff_t bytes) {
  mp_current->bytes += bytes;
  m_bytes += bytes;
}

// Frees a quarter of the budget, so that the search is rare.
void GlyphCache::DropOldFonts() {
  std::vector<std::pair<std::uint64_t, std::uint64_t>> by_use;
  for (const auto& [serial, table] : m_fonts) by_use.emplace_back(table.last_use, serial);
  std::sort(by_use.begin(), by_use.end());
  for (const auto& [last_use, serial] : by_use) {
    // With a budget of 8 MB, fonts go until 6 MB or less are left.
    if (m_bytes <= m_max_bytes / 4 * 3) break;
    m_bytes -= m_fonts.extract(serial).mapped().bytes;
  }
  // The current table may be among those dropped.
  m_current_serial = 0;
}

}  // namespace flx::PDF
